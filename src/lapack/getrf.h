// LU factorisation with partial pivoting.
#pragma once

#include <cstdint>

#include "common/work_time.h"

namespace ozr::lapack {

// The sizes at which the factorisation takes another road. Tests set them to reach all roads with
// small matrices.
struct lu_sizes {
  // The shorter side of the matrix from which the core may keep panels packed.
  std::int64_t packed_panels = 8000;
  work_time shared_panel{10};      // to read its elements once: threads share the work of longer ones
  std::int64_t narrow_panel = 24;  // columns that one of them factors alone
};

// A = P L U in place. The result is `info`.
template <class T>
std::int64_t getrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, std::int64_t* ipiv,
                   const lu_sizes& sizes = {});

}  // namespace ozr::lapack
