// A factor of the direct solver, of a real symmetric matrix that needn't be definite.
#pragma once

#include <cstdint>

#include "common/core/eigen.h"
#include "ozr/tembrix.h"
#include "src/eigen/costs.h"
#include "src/eigen/triangle.h"
#include "src/tembrix/door/call_report.h"
#include "src/tembrix/door/door_call.h"

namespace ozr::eigen {

// The caller's progress handler has stopped a factorisation. Ends the whole call.
struct stopped {};

template <class T>
class direct_factor {
 public:
  direct_factor() {
    control_[OZR_TEMBRIX_PIVOTING] = 1;
    control_[OZR_TEMBRIX_NAN_TEST] = 1;
    control_[OZR_TEMBRIX_SINGLE_PRECISION] = sizeof(T) == sizeof(float);
  }
  direct_factor(const direct_factor&) = delete;
  ~direct_factor() { call(OZR_TEMBRIX_RELEASE, {}, 0, nullptr, nullptr); }

  // The pattern alone, which suits definite matrices and most others. False when memory is refused.
  [[nodiscard]] bool analyse(const triangle_view<T>& matrix) {
    n_ = matrix.lines;
    control_[OZR_TEMBRIX_MATCHING] = 0;
    return is_analysed_ = call(OZR_TEMBRIX_ANALYSE, matrix, 0, nullptr, nullptr);
  }

  // Takes the analysis of another factor, which must outlive this one and has room for one such guest. The matrices have one
  // pattern. False where the analysis went by values.
  [[nodiscard]] bool share_analysis(direct_factor& other) {
    if (other.control_[OZR_TEMBRIX_MATCHING] != 0) return false;
    n_ = other.n_;
    handle_ = other.handle_;
    return is_analysed_ = true;
  }

  // By the last analysis, if there is one: all matrices must have that pattern. The solver keeps its own copy of them.
  // False when there is no factor, when pivots had to be replaced, and when memory is refused; a definite matrix has one.
  [[nodiscard]] bool factorise_alike(const triangle_view<T>& matrix) {
    return (is_analysed_ || analyse(matrix)) && call(OZR_TEMBRIX_FACTORISE, matrix, 0, nullptr, nullptr) &&
           !has_replaced_pivots();
  }
  // By an analysis that pairs the rows by their values, which spares an indefinite matrix tiny pivots. False when that
  // doesn't lead to accurate solutions either.
  [[nodiscard]] bool factorise_anew(const triangle_view<T>& matrix) {
    n_ = matrix.lines;
    control_[OZR_TEMBRIX_MATCHING] = 1;
    is_analysed_ = call(OZR_TEMBRIX_ANALYSE_FACTORISE, matrix, 0, nullptr, nullptr);
    return is_analysed_ && (!has_replaced_pivots() || solves_accurately());
  }

  factor_size size() const {
    const auto figures = owner().figures();
    return {n_, figures.factor_entries, static_cast<std::int64_t>(figures.operations / 2)};
  }

  bool lacked_memory() const { return lacked_memory_; }

  // X := inv(A) B, for column-major blocks without gaps. False when that is not accurate. With a definite matrix it always
  // is.
  [[nodiscard]] bool solve(const T* b, T* x, std::int64_t columns) {
    return is_definite() ? solve_unjudged(b, x, columns) : call(OZR_TEMBRIX_SOLVE, {}, columns, b, x);
  }
  // The same for those who measure what they make of it: a look takes ten times as long as a solve where A is nearly
  // singular. Only a factor with replaced pivots, which may belong to another matrix, needs it.
  [[nodiscard]] bool solve_unjudged(const T* b, T* x, std::int64_t columns) {
    if (has_replaced_pivots()) return call(OZR_TEMBRIX_SOLVE, {}, columns, b, x);
    const int error = tembrix::error_of([&] {
      owner().solve_unjudged(factor_number(), columns, b, x);
      return OZR_TEMBRIX_SUCCESS;
    });
    lacked_memory_ |= error == OZR_TEMBRIX_NO_MEMORY;
    return error == OZR_TEMBRIX_SUCCESS;
  }

  bool is_definite() const { return !has_replaced_pivots() && positive_pivots() == n_; }
  // The number of positive eigenvalues.
  std::int64_t positive_pivots() const { return control_[OZR_TEMBRIX_POSITIVE_PIVOTS]; }

 private:
  bool has_replaced_pivots() const { return control_[OZR_TEMBRIX_REPLACED_PIVOTS] > 0; }

  // Whether a factor with replaced pivots is close to the matrix.
  bool solves_accurately() {
    const workspace<T> b(n_), x(n_);
    lacked_memory_ |= !b || !x;
    if (lacked_memory_) return false;
    std::int64_t seed[] = {0, 0, 0, 1};
    core::larnv(core::distribution::uniform, seed, n_, b.data());
    return solve(b.data(), x.data(), 1);
  }

  const tembrix::door::local_owner& owner() const {
    return *static_cast<const tembrix::door::local_owner*>(
        static_cast<tembrix::door::handle_owner*>(handle_[0]));
  }

  bool call(std::int64_t phase, const triangle_view<T>& matrix, std::int64_t columns, const T* b, T* x) {
    // Another's analysis is neither replaced nor released.
    if (phase != OZR_TEMBRIX_FACTORISE && phase != OZR_TEMBRIX_SOLVE) handle_ = own_handle_;
    const std::int64_t type = OZR_TEMBRIX_REAL_SYMMETRIC, kept = 2, number = factor_number(), silent = 0;
    std::int64_t error = 0;
    ozr_pds_tembrix(handle_, &kept, &number, &type, &phase, &n_, matrix.values, matrix.row_start,
                    matrix.col_index, nullptr, &columns, control_, &silent, const_cast<T*>(b), x, &error);
    if (error == OZR_TEMBRIX_STOPPED) throw stopped();
    lacked_memory_ |= error == OZR_TEMBRIX_NO_MEMORY;
    return error == OZR_TEMBRIX_SUCCESS;
  }

  std::int64_t factor_number() const { return handle_ == own_handle_ ? 1 : 2; }

  void* own_handle_[64] = {};
  void** handle_ = own_handle_;  // or that of the factor whose analysis this one shares
  std::int64_t control_[64] = {};
  std::int64_t n_ = 0;
  bool is_analysed_ = false, lacked_memory_ = false;
};

}  // namespace ozr::eigen
