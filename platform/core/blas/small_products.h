// Small products in which only A is transposed, or is a triangle.
#pragma once

#include <cstdint>

#include "common/options.h"

namespace ozr_core {

// OpenBLAS sums up longer inner dimensions piece by piece.
inline constexpr int64_t longest_inner = 320;

// C := alpha A' B + beta C, with the bits that OpenBLAS gives. Answers false when the product is one for OpenBLAS.
template <class R>
bool multiply_transposed(int64_t m, int64_t n, int64_t k, R alpha, const R* a, int64_t lda, const R* b,
                         int64_t ldb, R beta, R* c, int64_t ldc);

// B := alpha op(A) B or alpha B op(A) for a triangle A of an order up to this one, on a processor with 512-bit vectors.
// `lower` is what op(A) is.
inline constexpr int64_t largest_triangle = 320;
template <class T>
void multiply_by_small_triangle(bool left, bool lower, ozr::transpose trans, bool unit, int64_t m, int64_t n,
                                T alpha, const T* a, int64_t lda, T* b, int64_t ldb);

}  // namespace ozr_core
