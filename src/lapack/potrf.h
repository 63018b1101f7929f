// Cholesky factorisation of a positive definite matrix.
#pragma once

#include <cstdint>

namespace ozr::lapack {

// A = U^H U or L L^H in place, in the triangle that the letter names. The result is `info`.
template <class T>
std::int64_t potrf(const char* uplo, std::int64_t n, T* a, std::int64_t lda);

}  // namespace ozr::lapack
