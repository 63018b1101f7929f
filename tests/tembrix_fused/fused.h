// A handle that the front door has analysed, and the fused drivers called on it by their names.
#pragma once

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

#include "platform/core/test_hooks.h"
#include "src/tembrix/fused/arguments.h"
#include "tests/support/door.h"
#include "tests/support/failures.h"
#include "tests/support/supernodal.h"

namespace ozr::test {

using ozr_core::tuned_answer;
using double_builds = testing::Types<build<double, std::int64_t>, build<std::complex<double>, std::int64_t>,
                                     build<double, std::int32_t>, build<std::complex<double>, std::int32_t>>;

struct driver {
  std::string kind, mark;
  int type, pivoting, op;  // as in the control array

  // The mark sits between the fixed part and the form: kind unsym with mark _t gives
  // pds_unsym_fct_slv_t. fused_door::run() adds the library prefix and the _real or _cmplx ending.
  std::string name(const std::string& form = "") const { return "pds_" + kind + "_fct_slv" + mark + form; }
};

// The order matters: real_lu, real_cholesky and real_indefinite are taken from the real list by
// index 0, 2 and 3, so an entry put in before them would silently change what they mean. Mark _t
// goes with operation 2 and _c with operation 1.
template <class T>
std::vector<driver> drivers() {
  if (!is_complex<T>) {
    return {{"unsym", "", 11, 0, 0},
            {"unsym", "_t", 11, 0, 2},
            {"sym_pos", "", 2, 0, 0},
            {"sym_indef_diag", "", -2, 2, 0},
            {"sym_indef_bk", "", -2, 5, 0}};
  }
  // A Hermitian matrix is its own conjugate transpose and a complex symmetric one its own
  // transpose, so the former needs just _t beside the plain driver and the latter just _c.
  return {{"unsym", "", 13, 0, 0},
          {"unsym", "_t", 13, 0, 2},
          {"unsym", "_c", 13, 0, 1},
          {"her_pos", "", 4, 0, 0},
          {"her_pos", "_t", 4, 0, 2},
          {"her_indef_diag", "", -4, 0, 0},
          {"her_indef_diag", "_t", -4, 2, 2},
          {"her_indef_bk", "", -4, 1, 0},
          {"her_indef_bk", "_t", -4, 5, 2},
          {"sym_indef_diag", "", 6, 2, 0},
          {"sym_indef_diag", "_c", 6, 0, 1},
          {"sym_indef_bk", "", 6, 3, 0},
          {"sym_indef_bk", "_c", 6, 5, 1}};
}

inline const driver real_lu = drivers<double>()[0], real_cholesky = drivers<double>()[2],
                    real_indefinite = drivers<double>()[3];

// A grid that needs what the matching brings: its rows and columns are of different sizes, the rows of an
// unsymmetric one are out of place, and for Bunch-Kaufman pivots some pairs have no diagonal.
template <class T>
typed_matrix<T> awkward_grid(const driver& which, int nx, int ny) {
  typed_matrix<T> a = typed_matrix<T>::grid(which.type, nx, ny, 1, 1, 3);
  const std::int64_t n = a.order();
  // Rows 0, 7, 14 and so on start a 2 by 2 block with a zero diagonal and a nonzero coupling; i +
  // 1 < n keeps the block inside the matrix.
  for (std::int64_t i = 0; !tembrix::plain_pivots(which.pivoting) && i + 1 < n; i += 7) {
    a.set(i, i, 0);
    a.set(i + 1, i + 1, 0);
    a.set(i, i + 1, make<T>(12, 5));
  }
  for (std::int64_t i = 0; i < n; ++i) {
    // Powers of two scale without rounding. Symmetric types use modulus 4 on both sides, so (5, 6)
    // and (6, 5) both get 2 * 4 = 8 and symmetry survives.
    for (auto& [j, value] : a.rows[i]) value *= (1 << i % 4) * (1 << j % (is_unsymmetric(a.type) ? 3 : 4));
  }
  // Row 2 becomes the first and rows 0 and 1 the last, so the old diagonal entries now lie two
  // columns right of the diagonal.
  if (is_unsymmetric(a.type)) std::rotate(a.rows.begin(), a.rows.begin() + 2, a.rows.end());
  return a;
}

template <class T, class Int>
struct fused_door : door<T, Int> {
  static constexpr Int unwritten = 99;

  fused_door(const typed_matrix<T>& matrix, const driver& which, int leaves = 1, int base = 1,
             int factors = 1)
      : door<T, Int>(matrix, base) {
    // Both answers end with the constructor, so they shape the analysis and not the drivers called
    // later.
    const tuned_answer cut("leaves of the fused drivers", leaves), narrow("widest panel", 12);
    this->factors_kept = factors;
    this->control[OZR_TEMBRIX_MATCHING] = 1;
    this->control[OZR_TEMBRIX_PIVOTING] = which.pivoting;
    this->control[OZR_TEMBRIX_OPERATION] = which.op;
    // An ASSERT cannot leave a constructor, hence the exception.
    if (this->call(OZR_TEMBRIX_ANALYSE) != 0) throw std::runtime_error("no analysis");
  }

  // Reads the handle array in place, so a field changed through here is seen by the next driver,
  // which gets the same array.
  tembrix::pds_handle<Int>& slots() {
    return *reinterpret_cast<tembrix::pds_handle<Int>*>(this->handle.data());
  }
  tembrix::pds_solver_record<Int>& record() { return *slots().solver; }

  // Writes the count and then two numbers for each row: rows 4 and 9 give 2, 4, -7, 9, -7.
  void list_rows(const std::vector<std::int64_t>& rows) {
    this->control[OZR_TEMBRIX_CHANGED_ROWS] = 1;
    this->perm = {static_cast<Int>(rows.size())};
    for (const std::int64_t row : rows) this->perm.insert(this->perm.end(), {static_cast<Int>(row), -7});
  }

  // Calls ozr_pds_NAME_FIELD with x and b as they are, and answers its error word.
  Int run(const std::string& name, Int phase) {
    const std::string symbol =
        (sizeof(Int) == 8 ? "ozr_pds_" : "ozr_pds_lp64_") + name + (is_complex<T> ? "_cmplx" : "_real");
    void* const function = dlsym(RTLD_DEFAULT, symbol.c_str());
    if (!function) throw std::runtime_error("no " + symbol);
    // The length of x decides the number of columns, so x must be sized before the call.
    record().rhs_count = this->x.size() / this->n;
    const std::int64_t word = 0;
    Int error = unwritten;
    const auto call = [&]<class Result>(Result (*step)(OZR_FUSED_PARAMETERS(Int))) {
      return step(&this->factor_number, &phase, this->control.data(), this->ia.data(), this->ja.data(),
                  this->a.data(), &word, this->perm.data(), this->x.data(), this->b.data(), &slots(),
                  &this->message_level, &error);
    };
    // The drivers answer their error word; the others answer nothing.
    if (name.find("fct_slv") == name.npos) {
      // The pointer must have the true return type, as reading a result from a void function is
      // undefined.
      call(reinterpret_cast<void (*)(OZR_FUSED_PARAMETERS(Int))>(function));
    } else {
      const Int result = call(reinterpret_cast<Int (*)(OZR_FUSED_PARAMETERS(Int))>(function));
      // A driver may return 0 without writing the word; run() then answers 99, which no caller can
      // take for success.
      EXPECT_EQ(result, error == unwritten ? 0 : error);
    }
    return error;
  }

  // The same for a new b, and an x without numbers.
  Int run(const std::string& name, Int phase, std::vector<T> rhs) {
    this->b = std::move(rhs);
    // NaN marks the entries that a driver does not write, for x_is_untouched() and for
    // comparisons, which then fail.
    this->x.assign(this->b.size(), not_a_number<T>());
    return run(name, phase);
  }

  std::vector<T> solution(const std::string& name, Int phase, std::vector<T> rhs) {
    EXPECT_EQ(run(name, phase, std::move(rhs)), 0) << name << " phase " << phase;
    return this->x;
  }

  bool x_is_untouched() const {
    // NaN is the one value that differs from itself.
    return std::ranges::all_of(this->x, [](T value) { return value != value; });
  }
};

inline constexpr double accurate = 1e-12;

}  // namespace ozr::test
