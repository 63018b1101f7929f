// A factor of the direct solver, of a real or complex symmetric matrix that needn't be definite.
#pragma once

#include <cstdint>
#include <optional>

#include "common/core/eigen.h"
#include "common/element.h"
#include "ozr/tembrix.h"
#include "src/eigen/triangle.h"
#include "src/tembrix/door/call_report.h"
#include "src/tembrix/door/door_call.h"

namespace ozr::eigen {

template <class T>
class direct_factor {
 public:
  direct_factor() = default;
  direct_factor(const direct_factor&) = delete;
  ~direct_factor() { release(); }

  // About what a factor takes, whatever the values are.
  std::optional<tembrix::door::matrix_figures> figures(const triangle_view<T>& matrix) {
    n_ = matrix.lines;
    if (!call(OZR_TEMBRIX_ANALYSE, matrix, 0, nullptr, nullptr)) return {};
    return static_cast<const tembrix::door::handle_owner*>(handle_[0])->figures();
  }

  // The solver keeps its own copy of the matrix. False when there is no factor that can be trusted, or no memory.
  [[nodiscard]] bool factorise(const triangle_view<T>& matrix) {
    n_ = matrix.lines;
    // Without matching and 2 x 2 pivots, indefinite matrices get pivots of the wrong sign.
    control_[OZR_TEMBRIX_MATCHING] = control_[OZR_TEMBRIX_PIVOTING] = 1;
    control_[OZR_TEMBRIX_NAN_TEST] = 1;
    control_[OZR_TEMBRIX_SINGLE_PRECISION] = sizeof(real_of<T>) == sizeof(float);
    if (!call(OZR_TEMBRIX_ANALYSE_FACTORISE, matrix, 0, nullptr, nullptr)) return false;
    if constexpr (!is_complex<T>) {
      if (control_[OZR_TEMBRIX_REPLACED_PIVOTS] > 0) return solves_accurately();
    }
    return true;
  }

  bool lacked_memory() const { return lacked_memory_; }

  // X := inv(A) B, for column-major blocks without gaps. False when that is not accurate.
  [[nodiscard]] bool solve(const T* b, T* x, std::int64_t columns) {
    return call(OZR_TEMBRIX_SOLVE, {}, columns, b, x);
  }

  // Of a real matrix: the number of its positive eigenvalues.
  std::int64_t positive_pivots() const { return control_[OZR_TEMBRIX_POSITIVE_PIVOTS]; }

  void release() { call(OZR_TEMBRIX_RELEASE, {}, 0, nullptr, nullptr); }

 private:
  bool call(std::int64_t phase, const triangle_view<T>& matrix, std::int64_t columns, const T* b, T* x) {
    const std::int64_t type = is_complex<T> ? OZR_TEMBRIX_COMPLEX_SYMMETRIC : OZR_TEMBRIX_REAL_SYMMETRIC;
    const std::int64_t one = 1, silent = 0;
    std::int64_t error = 0;
    ozr_pds_tembrix(handle_, &one, &one, &type, &phase, &n_, matrix.values, matrix.row_start,
                    matrix.col_index, nullptr, &columns, control_, &silent, const_cast<T*>(b), x, &error);
    lacked_memory_ |= error == OZR_TEMBRIX_NO_MEMORY;
    return error == OZR_TEMBRIX_SUCCESS;
  }

  // Where pivots were replaced, their signs count only if the factor is close to the matrix.
  bool solves_accurately() {
    const workspace<T> b(n_), x(n_);
    lacked_memory_ |= !b || !x;
    if (lacked_memory_) return false;
    std::int64_t seed[] = {0, 0, 0, 1};
    core::larnv(core::distribution::uniform, seed, n_, b.data());
    return solve(b.data(), x.data(), 1);
  }

  void* handle_[64] = {};
  std::int64_t control_[64] = {};
  std::int64_t n_ = 0;
  bool lacked_memory_ = false;
};

}  // namespace ozr::eigen
