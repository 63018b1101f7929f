// The sizes and leading dimensions that BLAS routines take. Others are reported as invalid arguments.
//
// The core's kernels refuse them too, but the pieces of a large problem may each fit a leading dimension that is
// too small for the whole.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/core/option_letters.h"
#include "common/options.h"

namespace ozr::core {

// An argument, by its position, and the least that it may be.
struct extent {
  std::int64_t position, value, least;
};
constexpr extent size_at(std::int64_t position, std::int64_t value) { return {position, value, 0}; }
constexpr extent increment_at(std::int64_t position, std::int64_t value) { return {position, value != 0, 1}; }
// Of a matrix with so many rows.
constexpr extent leading_at(std::int64_t position, std::int64_t value, std::int64_t rows) {
  return {position, value, std::max<std::int64_t>(rows, 1)};
}
// Of an A for which op(A) is m by n.
constexpr extent leading_at(std::int64_t position, std::int64_t value, char trans, std::int64_t m,
                            std::int64_t n) {
  return leading_at(position, value, is_letter(trans, 'N') ? m : n);
}
// The same in general products. An empty matrix may have 0 there, as OpenBLAS takes that, too.
constexpr extent leading_or_0_at(std::int64_t position, std::int64_t value, std::int64_t rows) {
  return {position, value, rows};
}
constexpr extent leading_or_0_at(std::int64_t position, std::int64_t value, char trans, std::int64_t m,
                                 std::int64_t n) {
  return leading_or_0_at(position, value, is_letter(trans, 'N') ? m : n);
}

// Whether one of them is too small. Then the first such has been reported.
template <class... Extents>
bool refuses_extents(const char* routine, const Extents&... extents) {
  std::int64_t position = 0;
  if (((position = extents.position, extents.value >= extents.least) && ...)) [[likely]]
    return false;
  report_option(routine, position);
  return true;
}

// Those of gemm, and of routines that have the same arguments at other positions.
struct product_places {
  std::int64_t m = 3, lda = 8, ldb = 10, ldc = 13;
};
inline bool refuses_product(const char* routine, char transa, char transb, std::int64_t m, std::int64_t n,
                            std::int64_t k, std::int64_t lda, std::int64_t ldb, std::int64_t ldc,
                            const product_places& at = {}) {
  return refuses_extents(routine, size_at(at.m, m), size_at(at.m + 1, n), size_at(at.m + 2, k),
                         leading_or_0_at(at.lda, lda, transa, m, k),
                         leading_or_0_at(at.ldb, ldb, transb, k, n), leading_or_0_at(at.ldc, ldc, m));
}

// Those of symm and hemm.
inline bool refuses_symmetric(const char* routine, char side, std::int64_t m, std::int64_t n,
                              std::int64_t lda, std::int64_t ldb, std::int64_t ldc) {
  return refuses_extents(routine, size_at(3, m), size_at(4, n),
                         leading_at(7, lda, is_letter(side, 'L') ? m : n), leading_at(9, ldb, m),
                         leading_at(12, ldc, m));
}

// Those of trmm and trsm.
inline bool refuses_triangular(const char* routine, char side, std::int64_t m, std::int64_t n,
                               std::int64_t lda, std::int64_t ldb, std::int64_t position_of_ldb = 11) {
  return refuses_extents(routine, size_at(5, m), size_at(6, n),
                         leading_at(9, lda, is_letter(side, 'L') ? m : n),
                         leading_at(position_of_ldb, ldb, m));
}

// Those of syrk and herk, for an op(A) of n rows and k columns.
inline bool refuses_update(const char* routine, char trans, std::int64_t n, std::int64_t k, std::int64_t lda,
                           std::int64_t ldc) {
  return refuses_extents(routine, size_at(3, n), size_at(4, k), leading_at(7, lda, trans, n, k),
                         leading_at(10, ldc, n));
}

}  // namespace ozr::core
