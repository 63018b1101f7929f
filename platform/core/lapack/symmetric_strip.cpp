// One thread's part of the product of a symmetric or Hermitian matrix S with a vector, for the reduction to
// tridiagonal form. S is what a panel has not reduced yet, of which one triangle is stored.
//
// Each part owns neighbouring columns of the triangle, cut so that all have about as many elements. Those
// above or below its diagonal block count twice: as they are, and mirrored. They are taken in tiles that stay
// in the cache from the first use to the second.
#include <algorithm>
#include <cmath>

#include "common/options.h"
#include "ozr/blas.h"

namespace {

constexpr int64_t tile_columns = 32, tile_rows = 1024;

// The first column of a part, and its end as the next one's.
int64_t first_column(bool upper, int64_t part, int64_t parts, int64_t order) {
  if (!upper) return order - first_column(true, parts - part, parts, order);
  const double fraction = static_cast<double>(part) / static_cast<double>(parts);
  return std::llround(static_cast<double>(order) * std::sqrt(fraction));
}

// result := the part's share of S v
template <class T, class Gemv, class Symv>
void multiply_strip(const Gemv& gemv, const Symv& symv, bool upper, int64_t part, int64_t parts,
                    int64_t order, const T* s, int64_t lds, const T* v, T* result) {
  const int64_t step = 1, begin = first_column(upper, part, parts, order),
                end = first_column(upper, part + 1, parts, order);
  const T one = 1;
  std::fill_n(result, order, T(0));
  for (int64_t column = begin; column < end; column += tile_columns) {
    const int64_t width = std::min(tile_columns, end - column);
    symv(upper ? "U" : "L", &width, &one, s + column * (lds + 1), &lds, v + column, &step, &one,
         result + column, &step);
    const int64_t last_row = upper ? column : order;
    for (int64_t row = upper ? 0 : column + width; row < last_row; row += tile_rows) {
      const int64_t height = std::min(tile_rows, last_row - row);
      const T* const tile = s + row + column * lds;
      gemv("N", &height, &width, &one, tile, &lds, v + column, &step, &one, result + row, &step);
      gemv("C", &height, &width, &one, tile, &lds, v + row, &step, &one, result + column, &step);
    }
  }
}

}  // namespace

// The vector stands in column i of A, above the diagonal or below it, and S on its left or right. Part 0
// writes into W, in column iw or i, and the others into their slices of `work`.
#define OZR_LATRD_COMPUTE_W(p, T, symv)                                                                      \
  decltype(ozr_blas_##p##gemv) ozr_blas_x##p##gemv;                                                          \
  decltype(ozr_blas_##p##symv) ozr_blas_x##p##symv;                                                          \
  OZR_API void ozr_lapack_##p##latrd_compute_w(                                                              \
      const char* uplo, const int64_t* n, const T* a, const int64_t* lda, T* w, const int64_t* ldw, T* work, \
      const int64_t* i, const int64_t* iw, const int64_t* part, const int64_t* parts) {                      \
    const bool upper = ozr::is_letter(*uplo, 'U');                                                           \
    const int64_t first = upper ? 0 : *i, order = upper ? *i - 1 : *n - *i;                                  \
    T* const result = *part > 0 ? work + *part * *n : w + ((upper ? *iw : *i) - 1) * *ldw;                   \
    multiply_strip(ozr_blas_x##p##gemv, ozr_blas_x##p##symv, upper, *part, *parts, order,                    \
                   a + first * (*lda + 1), *lda, a + first + (*i - 1) * *lda, result + first);               \
  }

extern "C" {
OZR_LATRD_COMPUTE_W(s, float, symv)
OZR_LATRD_COMPUTE_W(d, double, symv)
OZR_LATRD_COMPUTE_W(c, ozr_complex8, hemv)
OZR_LATRD_COMPUTE_W(z, ozr_complex16, hemv)
}
