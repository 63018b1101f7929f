// Products with a triangle by halves, for callers that have chosen a way to multiply.
#pragma once

#include <cstdint>

namespace ozr_core {

// B := alpha op(A) B or alpha B op(A), for complex elements. The letters are capitals. Answers false when the product is
// one for OpenBLAS, as are small ones and those with invalid arguments.
template <class T>
bool multiply_by_halves(char side, char uplo, char trans, char diag, int64_t m, int64_t n, T alpha,
                        const T* a, int64_t lda, T* b, int64_t ldb);

}  // namespace ozr_core
