// LQ factorisation.
#pragma once

#include <cstdint>

namespace ozr::lapack {

// A = L Q in place, with the arguments of the entry points in ozr/lapack.h. The result is `info`.
template <class T>
std::int64_t gelqf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* work,
                   std::int64_t lwork);

}  // namespace ozr::lapack
