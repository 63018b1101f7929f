// Packing and triangular solves in the compact format.
#include "platform/core/blas/compact.h"

#include <algorithm>

#include "ozr/blas.h"

namespace ozr_core::compact {
namespace {

// Calls copy(real of a caller's matrix, the same in the packed array) for the first places of the packed
// array. Places behind the last matrix belong to it too: kernels compute with them, and so find sound
// numbers there.
template <class Matrix, class Packed, class Copy>
void for_each_real(int32_t layout, int64_t m, int64_t n, Matrix* const* a, int64_t lda, Packed* packed,
                   int64_t ldp, int64_t width, int64_t count, int64_t places, const Copy& copy) {
  constexpr int64_t parts = element<std::remove_const_t<Matrix>>::parts;
  // A line is what lies contiguous in the caller's matrix, a row or a column by layout, so one
  // loop serves both.
  const int64_t lines = layout == by_rows ? m : n, length = layout == by_rows ? n : m;
  for (int64_t place = 0; place < places; ++place) {
    auto* const matrix = reals(a[std::min(place, count - 1)]);
    // Whole packs before this one, then the lane within it. With width 4, ldp 3 and 2 lines of
    // reals a pack takes 24, so place 5 starts at 24 + 1 = 25.
    auto* const pack = reals(packed) + place / width * width * ldp * lines * parts + place % width;
    for (int64_t j = 0; j < lines; ++j) {
      for (int64_t i = 0; i < length * parts; ++i) {
        // i counts reals, not elements. At width 4, complex element 1 of a line has its real part
        // at i = 2, from offset 8, and its imaginary part at i = 3, from offset 12: the parts end
        // up in separate vectors.
        copy(matrix[i + j * lda * parts], pack[(i + j * ldp * parts) * width]);
      }
    }
  }
}

template <class T>
void gepack(int32_t layout, int64_t m, int64_t n, const T* const* a, int64_t lda, T* packed, int64_t ldp,
            int32_t format, int64_t count) {
  // Rounds up to full packs: 5 matrices at width 4 fill 8 places, the last three with copies of
  // matrix 4. A count of 0 gives no places, so a is not read.
  const int64_t width = pack_width<T>(format), places = (count + width - 1) / width * width;
  for_each_real(layout, m, n, a, lda, packed, ldp, width, count, places,
                [](const auto& single, auto& in_pack) { in_pack = single; });
}

template <class T>
void geunpack(int32_t layout, int64_t m, int64_t n, T* const* a, int64_t lda, const T* packed, int64_t ldp,
              int32_t format, int64_t count) {
  // Here places equals count, so the filled-up lanes behind the last matrix are never copied back.
  for_each_real(layout, m, n, a, lda, packed, ldp, pack_width<T>(format), count, count,
                [](auto& single, const auto& in_pack) { single = in_pack; });
}

// op(A) X = alpha B from the left. Other cases are this one read another way: from the right both sides are
// transposed, and an upper triangle is a lower one with its order reversed.
template <class T>
void trsm(int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m, int64_t n,
          T alpha, const T* a, int64_t lda, T* b, int64_t ldb, int32_t format, int64_t count) {
  const int64_t order = side == left ? m : n, columns = side == left ? n : m;
  for_each_pack<T>(format, count, [&](auto pack) {
    // Views only swap steps and set a flag; no element moves. Writing through x therefore stores
    // straight into the caller's packed B.
    auto triangle = pack.matrix(a, layout, order, order, lda).op(transa);
    auto x = pack.matrix(b, layout, m, n, ldb);
    // X op(A) = alpha B becomes op(A)^T X^T = alpha B^T. Transposing keeps the conjugation flag,
    // so a conjugated A stays conjugated.
    if (side != left) {
      triangle = triangle.transposed();
      x = x.transposed();
    }
    // The left equality says that op(A) is lower: lower and plain, or upper and transposed.
    // Transposing for the right side flips that, so the whole condition holds just when the
    // triangle is now upper. Reversing both its orders makes it lower, and the rows of x must be
    // reversed with it to stay matched.
    if (((uplo == lower) == (transa == plain)) != (side == left)) {
      triangle = triangle.rows_reversed(order).columns_reversed(order);
      x = x.rows_reversed(order);
    }
    using number = typename decltype(x)::number;
    const number by_alpha = spread<number>(alpha);
    if (alpha == T(0)) {  // nothing is read
      for (int64_t j = 0; j < columns; ++j)
        for (int64_t i = 0; i < order; ++i) x.set(i, j, number{});
      // Leaves the body for this pack only; the loop over packs goes on and clears the others.
      return;
    }
    // Forward substitution in place: row i needs rows 0 to i - 1 already solved, so the rows must
    // run upwards. For rows (2, 0) and (1, 4) with right side (4, 10) and alpha 1, x0 = 4 / 2 = 2,
    // then x1 = (10 - 1 * 2) / 4 = 2.
    for (int64_t i = 0; i < order; ++i) {
      // A unit diagonal is not read, whatever is stored there. Otherwise one inverse for each row
      // serves all columns. Zeros on the diagonal are not reported; they give infinities or NaN in
      // the lanes of their own matrices.
      const number scale = diag == unit ? spread<number>(T(1)) : inverse(triangle(i, i));
      for (int64_t j = 0; j < columns; ++j) {
        // Alpha is applied when a row's turn comes, while it still holds B. The rows subtracted
        // below are already solutions and must not be scaled again.
        number value = by_alpha * x(i, j);
        for (int64_t l = 0; l < i; ++l) value = value - triangle(i, l) * x(l, j);
        x.set(i, j, value * scale);
      }
    }
  });
}

// The sizes of a matrix and the distances between its lines, here and in the packed array.
bool refuses_matrix(const char* routine, int32_t layout, int64_t m, int64_t n, int64_t lda, int64_t ldp) {
  using namespace ozr::core;
  // The numbers are argument positions, which gepack and geunpack share. Leading dimensions are
  // measured against m by columns and against n by rows.
  return refuses_extents(routine, size_at(2, m), size_at(3, n), line_at(5, lda, layout, plain, m, n),
                         line_at(7, ldp, layout, plain, m, n));
}

}  // namespace
}  // namespace ozr_core::compact

using namespace ozr_core::compact;
using namespace ozr::core;

// The option codes are checked before the sizes, because line_at takes every layout other than
// by_columns as by rows. The format is not refused: an unknown code means packs of one matrix.
#define OZR_COMPACT(p, T)                                                                                    \
  extern "C" OZR_API void ozr_blas_x##p##gepack_compact(int32_t layout, int64_t m, int64_t n,                \
                                                        const T* const* a, int64_t lda, T* packed,           \
                                                        int64_t ldp, int32_t format, int64_t count) {        \
    if (refuses(#p "gepack_compact", layout_of(layout)) ||                                                   \
        refuses_matrix(#p "gepack_compact", layout, m, n, lda, ldp))                                         \
      return;                                                                                                \
    gepack(layout, m, n, a, lda, packed, ldp, format, count);                                                \
  }                                                                                                          \
  extern "C" OZR_API void ozr_blas_x##p##geunpack_compact(int32_t layout, int64_t m, int64_t n, T* const* a, \
                                                          int64_t lda, const T* packed, int64_t ldp,         \
                                                          int32_t format, int64_t count) {                   \
    if (refuses(#p "geunpack_compact", layout_of(layout)) ||                                                 \
        refuses_matrix(#p "geunpack_compact", layout, m, n, lda, ldp))                                       \
      return;                                                                                                \
    geunpack(layout, m, n, a, lda, packed, ldp, format, count);                                              \
  }                                                                                                          \
  extern "C" OZR_API void ozr_blas_x##p##trsm_compact(                                                       \
      int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m, int64_t n,        \
      T alpha, const T* a, int64_t lda, T* b, int64_t ldb, int32_t format, int64_t count) {                  \
    if (refuses(#p "trsm_compact", layout_of(layout), code{side, left, right}, triangle_of(uplo),            \
                transposition_of(transa), code{diag, stored, unit}) ||                                       \
        refuses_extents(#p "trsm_compact", size_at(6, m), size_at(7, n),                                     \
                        leading_or_0_at(10, lda, side == left ? m : n),                                      \
                        line_at(12, ldb, layout, plain, m, n)))                                              \
      return;                                                                                                \
    trsm(layout, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb, format, count);                      \
  }
OZR_FOR_ALL_TYPES(OZR_COMPACT)
