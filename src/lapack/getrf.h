// LU factorisation with partial pivoting.
#pragma once

#include <cstdint>

namespace ozr::lapack {

// The sizes at which the factorisation takes another road. Tests set them to reach all roads with
// small matrices.
struct lu_sizes {
  // The shorter side of the matrix from which the core may keep panels packed.
  std::int64_t packed_panels = 8000;
  // Elements of a panel from which threads share its work, and columns that one of them factors alone.
  std::int64_t shared_panel = 1 << 17;
  std::int64_t narrow_panel = 24;
};

// A = P L U in place. The result is `info`.
template <class T>
std::int64_t getrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, std::int64_t* ipiv,
                   const lu_sizes& sizes = {});

}  // namespace ozr::lapack
