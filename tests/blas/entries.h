// The exported routines of an element type, under their common names.
#pragma once

#include <gtest/gtest.h>

#include <complex>

#include "ozr/blas.h"
#include "tests/support/call.h"
#include "tests/support/matrix.h"
#include "tests/support/numbers.h"

namespace ozr::test {

template <class T>
struct entries;

#define OZR_ENTRIES(p, T)                              \
  template <>                                          \
  struct entries<T> {                                  \
    static constexpr auto gemm = ozr_blas_##p##gemm;   \
    static constexpr auto gemmt = ozr_blas_##p##gemmt; \
    static constexpr auto symm = ozr_blas_##p##symm;   \
    static constexpr auto syrk = ozr_blas_##p##syrk;   \
    static constexpr auto syr2k = ozr_blas_##p##syr2k; \
    static constexpr auto trmm = ozr_blas_##p##trmm;   \
    static constexpr auto trsm = ozr_blas_##p##trsm;   \
  };
OZR_FOR_ALL_TYPES(OZR_ENTRIES)
#undef OZR_ENTRIES

using all_types = testing::Types<float, double, std::complex<float>, std::complex<double>>;

}  // namespace ozr::test
