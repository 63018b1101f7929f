// Panels of a QR factorisation.
#pragma once

#include <cstdint>

#include "common/element.h"

namespace ozr::lapack {

// The tallest and widest panel that one thread factors whatever its budget is. Tests set them to reach the
// threaded road with small panels.
struct panel_sizes {
  std::int64_t rows = 5000, columns = 200;
};

// A = Q R with Q = I - V T V^H; the arguments are those of the entry point in ozr/lapack.h.
template <class T>
void geqrf_pf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* t, std::int64_t ldt, T* work,
              real_of<T> threshold, std::int64_t& info, const panel_sizes& sizes = {});

// The same for a tall panel whose columns are worth all threads, with a work array and a threshold of its
// own. Without memory the core's sequential routine does the work.
template <class T>
void factor_tall_panel(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* t,
                       std::int64_t ldt);

}  // namespace ozr::lapack
