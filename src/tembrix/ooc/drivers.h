// The out-of-core factorisation and solve, and what both make of their arguments.
#pragma once

#include <cstdint>

#include "src/blas/drivers.h"
#include "src/tembrix/ooc/arguments.h"
#include "src/tembrix/sweeps.h"

namespace ozr::tembrix {

// Neither throws. The factorisation answers its error word.
template <class T, class Int>
Int factorise_out_of_core(const ooc_factor_arguments<T, Int>& given, ooc_family family, bool hermitian);
template <class T, class Int>
void solve_out_of_core(const ooc_solve_arguments<T, Int>& given, ooc_family family, bool hermitian);

template <class T, class Int>
factor_form form_of(const ooc_factor<T, Int>& factor, ooc_family family, bool hermitian) {
  return form_of_flags(family == ooc_family::lu_partial || family == ooc_family::lu_complete,
                       family == ooc_family::indefinite ? 2 : 0, factor.row_interchanges != 0,
                       hermitian ? -1 : 1);
}

template <class T, class Int>
operation operation_of(const ooc_factor<T, Int>& factor, factor_form form) {
  return is_complex<T> || form.kind == factor_kind::lu ? solve_operation(form, *factor.solve_op)
                                                       : operation::plain;
}

// A solve with the conjugate of a factor leaves the panels alone: the vectors are conjugated while
// this lives.
template <class T>
class conjugation_scope {
 public:
  conjugation_scope(operation op, vectors<T> x, std::int64_t rows)
      : x_(x), rows_{0, conjugates(op) ? rows : 0} {
    conjugate_rows(x_, rows_);
  }
  ~conjugation_scope() { conjugate_rows(x_, rows_); }
  conjugation_scope(const conjugation_scope&) = delete;

 private:
  vectors<T> x_;
  range rows_;
};

// The store's diagonal, read as if it were the diagonal blocks that it was taken from: with a leading
// dimension of 0, entry (k, k) is word k; with 1 it is word 2k, and the entry below it the next.
template <class T>
struct packed_diagonal {
  T* words;
  std::int64_t ld;

  packed_diagonal(T* words, factor_form form) : words(words), ld(form.kind == factor_kind::bunch_kaufman) {}
  T* from_column(std::int64_t column) const { return words + column * (ld + 1); }
};

// Supernodes come one at a time, so threads are found inside the steps of a sweep.
template <class T>
struct threaded_blas {
  static constexpr auto* gemv = blas::gemv<T>;
  static constexpr auto* gemm = blas::gemm<T>;
  static constexpr auto* trsm = blas::trsm<T>;
};

}  // namespace ozr::tembrix
