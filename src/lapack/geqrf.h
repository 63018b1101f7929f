// QR factorisation.
#pragma once

#include <cstdint>

namespace ozr::lapack {

// The sizes from which threads share the work on a panel. Tests set them to reach all roads with small
// matrices.
struct qr_sizes {
  std::int64_t shared_panel = 1 << 19;  // elements
  std::int64_t narrow_panel = 16;       // columns that one thread factors alone
};

// A = Q R in place, with the arguments of the entry points in ozr/lapack.h. The result is `info`.
template <class T>
std::int64_t geqrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* work,
                   std::int64_t lwork, const qr_sizes& sizes = {});

}  // namespace ozr::lapack
