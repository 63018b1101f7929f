// Small products in which only A is transposed.
#pragma once

#include <cstdint>

namespace ozr_core {

// OpenBLAS sums up longer inner dimensions piece by piece.
inline constexpr int64_t longest_inner = 320;

// C := alpha A' B + beta C, with the bits that OpenBLAS gives. Answers false when the product is one for OpenBLAS.
template <class R>
bool multiply_transposed(int64_t m, int64_t n, int64_t k, R alpha, const R* a, int64_t lda, const R* b,
                         int64_t ldb, R beta, R* c, int64_t ldc);

}  // namespace ozr_core
