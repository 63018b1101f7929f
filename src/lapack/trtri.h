// Inverse of a triangular matrix.
#pragma once

#include <cstdint>

namespace ozr::lapack {

// In place, with the arguments of the entry point in ozr/lapack.h. The result is `info`.
template <class T>
std::int64_t trtri(const char* uplo, const char* diag, std::int64_t n, T* a, std::int64_t lda);

}  // namespace ozr::lapack
