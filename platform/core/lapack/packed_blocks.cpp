// Blocks of a triangular matrix on their way into packed storage and out of it. Elements outside the triangle
// are neither read nor written.
#include <algorithm>

#include "common/options.h"
#include "ozr/types.h"

namespace {

// Calls copy(element in packed storage, element of the block) for what the block at row i and column j,
// counted from 1, has of the triangle.
template <class Packed, class Block, class Copy>
void for_each_in_triangle(const char* uplo, Packed* packed, int64_t n, int64_t i, int64_t j, int64_t rows,
                          int64_t columns, Block* block, int64_t ld, const Copy& copy) {
  const bool upper = ozr::is_letter(*uplo, 'U');
  for (int64_t c = j - 1; c < j - 1 + columns; ++c, block += ld) {
    // Column c of the packed triangle, as if its first row were 0.
    Packed* const column = packed + (upper ? c * (c + 1) / 2 : c * (2 * n - c - 1) / 2);
    const int64_t first = upper ? i - 1 : std::max(i - 1, c);
    const int64_t end = upper ? std::min(i - 1 + rows, c + 1) : i - 1 + rows;
    for (int64_t r = first; r < end; ++r) copy(column[r], block[r - (i - 1)]);
  }
}

}  // namespace

#define OZR_PACKED_BLOCKS(p, T)                                                                              \
  OZR_API void ozr_lapack_##p##pppack(const char* uplo, T* ap, const int64_t* n, const int64_t* i,           \
                                      const int64_t* j, const int64_t* rows, const int64_t* columns,         \
                                      const T* a, const int64_t* lda) {                                      \
    for_each_in_triangle(uplo, ap, *n, *i, *j, *rows, *columns, a, *lda,                                     \
                         [](T& packed, const T& element) { packed = element; });                             \
  }                                                                                                          \
  OZR_API void ozr_lapack_##p##ppunpack(const char* uplo, const T* ap, const int64_t* n, const int64_t* i,   \
                                        const int64_t* j, const int64_t* rows, const int64_t* columns, T* a, \
                                        const int64_t* lda) {                                                \
    for_each_in_triangle(uplo, ap, *n, *i, *j, *rows, *columns, a, *lda,                                     \
                         [](const T& packed, T& element) { element = packed; });                             \
  }
extern "C" {
OZR_FOR_ALL_TYPES(OZR_PACKED_BLOCKS)
}
