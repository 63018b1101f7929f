// The exported routines of an element type, under their common names.
#pragma once

#include <gtest/gtest.h>

#include <complex>

#include "ozr/blas.h"
#include "tests/support/call.h"
#include "tests/support/matrix.h"
#include "tests/support/numbers.h"

namespace ozr::test {

// The letters in a name: p as a rule, with_reals where a complex vector meets a real factor, reduced where it
// gives a real result.
#define OZR_ENTRIES(p, with_reals, reduced)                                    \
  static constexpr auto axpy = ozr_blas_##p##axpy;                             \
  static constexpr auto axpby = ozr_blas_##p##axpby;                           \
  static constexpr auto copy = ozr_blas_##p##copy;                             \
  static constexpr auto swap = ozr_blas_##p##swap;                             \
  static constexpr auto scal = ozr_blas_##p##scal;                             \
  static constexpr auto real_scal = ozr_blas_##with_reals##scal;               \
  static constexpr auto rot = ozr_blas_##p##rot;                               \
  static constexpr auto real_rot = ozr_blas_##with_reals##rot;                 \
  static constexpr auto asum = ozr_blas_##reduced##asum;                       \
  static constexpr auto nrm2 = ozr_blas_##reduced##nrm2;                       \
  static constexpr auto iamax = ozr_blas_i##p##amax;                           \
  static constexpr auto iamin = ozr_blas_i##p##amin;                           \
  static constexpr auto gemm = ozr_blas_##p##gemm;                             \
  static constexpr auto gemm_direct = ozr_blas_##p##gemm_direct;               \
  static constexpr auto gemm_jit = ozr_blas_ozr_##p##gemm_direct_jit;          \
  static constexpr auto gemmt = ozr_blas_##p##gemmt;                           \
  static constexpr auto symm = ozr_blas_##p##symm;                             \
  static constexpr auto syrk = ozr_blas_##p##syrk;                             \
  static constexpr auto syr2k = ozr_blas_##p##syr2k;                           \
  static constexpr auto trmm = ozr_blas_##p##trmm;                             \
  static constexpr auto trsm = ozr_blas_##p##trsm;                             \
  static constexpr auto trsm_direct = ozr_blas_##p##trsm_direct;               \
  static constexpr auto axpy_batch = ozr_blas_##p##axpy_batch;                 \
  static constexpr auto axpy_batch_strided = ozr_blas_##p##axpy_batch_strided; \
  static constexpr auto gemm_batch = ozr_blas_##p##gemm_batch;                 \
  static constexpr auto gemm_batch_strided = ozr_blas_##p##gemm_batch_strided; \
  static constexpr auto trsm_batch = ozr_blas_##p##trsm_batch;                 \
  static constexpr auto trsm_batch_strided = ozr_blas_##p##trsm_batch_strided; \
  static constexpr auto gepack_compact = ozr_blas_##p##gepack_compact;         \
  static constexpr auto geunpack_compact = ozr_blas_##p##geunpack_compact;     \
  static constexpr auto gemm_compact = ozr_blas_##p##gemm_compact;             \
  static constexpr auto trsm_compact = ozr_blas_##p##trsm_compact;

// For real types the three name parts are one letter: with d, scal and real_scal are both
// ozr_blas_dscal, and asum is ozr_blas_dasum. rotm and dot stand here because this macro serves
// the two real types alone; a name placed in OZR_ENTRIES must exist for all four types, or the
// header does not compile.
#define OZR_REAL_ENTRIES(p)                        \
  OZR_ENTRIES(p, p, p)                             \
  static constexpr auto rotm = ozr_blas_##p##rotm; \
  static constexpr auto dot = ozr_blas_##p##dot;

// Pasting p and r both ways gives the mixed names: z and d make zd for real_scal, ozr_blas_zdscal,
// and dz for asum, ozr_blas_dzasum. The pasting is done before OZR_ENTRIES is expanded, so that
// macro receives each pair as one token.
#define OZR_COMPLEX_ENTRIES(p, r)                                    \
  OZR_ENTRIES(p, p##r, r##p)                                         \
  static constexpr auto dotu = ozr_blas_##p##dotu;                   \
  static constexpr auto dotc = ozr_blas_##p##dotc;                   \
  static constexpr auto gemm3m = ozr_blas_##p##gemm3m;               \
  static constexpr auto gemm3m_direct = ozr_blas_##p##gemm3m_direct; \
  static constexpr auto gemm3m_batch = ozr_blas_##p##gemm3m_batch;   \
  static constexpr auto hemm = ozr_blas_##p##hemm;

// Declared without a body, so an element type other than the four below stops the compiler at
// once. The members are constant pointers: decltype(entries<T>::gemm) carries a const, which must
// be taken off before such pointers go into a vector.
template <class T>
struct entries;

template <>
struct entries<float> {
  // Here iamax is ozr_blas_isamax: the i stands before the letter of the type.
  OZR_REAL_ENTRIES(s)
};
template <>
struct entries<double> {
  OZR_REAL_ENTRIES(d)
};
template <>
struct entries<std::complex<float>> {
  // c and s give ozr_blas_csrot for real_rot and ozr_blas_scnrm2 for nrm2.
  OZR_COMPLEX_ENTRIES(c, s)
};
// The macros end with this header, so a further element type needs its specialization above the
// #undef lines.
template <>
struct entries<std::complex<double>> {
  OZR_COMPLEX_ENTRIES(z, d)
};

#undef OZR_COMPLEX_ENTRIES
#undef OZR_REAL_ENTRIES
#undef OZR_ENTRIES

}  // namespace ozr::test
