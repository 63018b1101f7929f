// Copies of a block of a triangular matrix between packed storage and an ordinary array, which holds the
// block or its transpose. Only what lies in the stored triangle is copied.

#include <algorithm>

#include "common/core/lapack.h"
#include "common/core/option_letters.h"
#include "common/options.h"

namespace ozr::lapack {
namespace {

enum class direction { pack, unpack };

// The block has its first element at row i and column j of the matrix, counted from 1. The answer is `info`.
template <class T>
std::int64_t copy_block(direction way, char uplo, char trans, std::int64_t n, T* packed, std::int64_t i,
                        std::int64_t j, std::int64_t rows, std::int64_t columns, T* a, std::int64_t lda) {
  const bool upper = is_letter(uplo, 'U'), plain = is_letter(trans, 'N');
  if (!core::triangles.have(uplo)) return -1;
  if (!core::transpositions.have(trans)) return -2;
  if (n < 0) return -3;
  if (i < 1 || i > n) return -5;
  if (j < (upper ? i : 1) || j > (upper ? n : i)) return -6;
  if (rows < 0 || i + rows - 1 > n) return -7;
  if (columns < 0 || j + columns - 1 > n) return -8;
  if (lda < std::max<std::int64_t>(plain ? rows : columns, 1)) return -10;

  const triangle stored = parse_triangle(uplo);
  if (plain) {
    if (way == direction::pack) {
      core::pppack(stored, packed, n, i, j, rows, columns, a, lda);
    } else {
      core::ppunpack(stored, packed, n, i, j, rows, columns, a, lda);
    }
    return 0;
  }

  // Tile by tile, so that neither side is read or written across its lines for long.
  constexpr std::int64_t edge = 24;
  T tile[edge * edge];
  for (std::int64_t column = 0; column < columns; column += edge) {
    for (std::int64_t row = 0; row < rows; row += edge) {
      const std::int64_t height = std::min(edge, rows - row), width = std::min(edge, columns - column);
      const std::int64_t first_row = i + row, first_column = j + column;
      T* const transposed = a + column + row * lda;
      if (way == direction::unpack) {
        core::ppunpack(stored, packed, n, first_row, first_column, height, width, tile, edge);
      }
      for (std::int64_t c = 0; c < width; ++c) {
        const std::int64_t on_diagonal = std::clamp<std::int64_t>(first_column + c - first_row, -1, height);
        const std::int64_t begin = upper ? 0 : std::max<std::int64_t>(on_diagonal, 0);
        const std::int64_t end = upper ? std::min(on_diagonal + 1, height) : height;
        for (std::int64_t r = begin; r < end; ++r) {
          T& inside = tile[r + c * edge];
          T& outside = transposed[c + r * lda];
          const T value = way == direction::pack ? outside : inside;
          (way == direction::pack ? inside : outside) = is_letter(trans, 'C') ? conjugate(value) : value;
        }
      }
      if (way == direction::pack)
        core::pppack(stored, packed, n, first_row, first_column, height, width, tile, edge);
    }
  }
  return 0;
}

}  // namespace
}  // namespace ozr::lapack

// The direction says which of the two arrays is only read.
#define OZR_EXPORT_COPY(name, way, T, PACKED, ARRAY)                                                        \
  void ozr_lapack_##name(const char* uplo, const char* trans, const int64_t* n, PACKED* ap,                 \
                         const int64_t* i, const int64_t* j, const int64_t* rows, const int64_t* cols,      \
                         ARRAY* a, const int64_t* lda, int64_t* info) {                                     \
    *info = ozr::lapack::copy_block(ozr::lapack::direction::way, *uplo, *trans, *n, const_cast<T*>(ap), *i, \
                                    *j, *rows, *cols, const_cast<T*>(a), *lda);                             \
  }
#define OZR_EXPORT_BOTH(p, T)                     \
  OZR_EXPORT_COPY(p##tppack, pack, T, T, const T) \
  OZR_EXPORT_COPY(p##tpunpack, unpack, T, const T, T)
OZR_FOR_ALL_TYPES(OZR_EXPORT_BOTH)
