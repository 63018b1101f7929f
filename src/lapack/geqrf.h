// QR factorisation.
#pragma once

#include <cstdint>

#include "common/work_time.h"

namespace ozr::lapack {

// The panels of which threads share the work. Tests set them to reach all roads with small matrices.
struct qr_sizes {
  work_time shared_panel{8};       // to read its real elements once
  std::int64_t narrow_panel = 16;  // columns that are taken one by one
};

// A = Q R in place, with the arguments of the entry points in ozr/lapack.h. The result is `info`.
template <class T>
std::int64_t geqrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* work,
                   std::int64_t lwork, const qr_sizes& sizes = {});

}  // namespace ozr::lapack
