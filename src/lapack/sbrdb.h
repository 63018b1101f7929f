// Reduction of a symmetric or Hermitian band matrix to a real tridiagonal one.
#pragma once

#include <cstdint>

#include "common/element.h"

namespace ozr::lapack {

// With the arguments of the entry points in ozr/lapack.h. The result is `info`. Tests set how many sweeps go
// together, to share small matrices among threads.
template <class T>
std::int64_t reduce_band(char uplo, std::int64_t n, std::int64_t kd, T* ab, std::int64_t ldab, real_of<T>* d,
                         real_of<T>* e, T* work, std::int64_t lwork, std::int64_t sweeps_together = 0);

}  // namespace ozr::lapack
