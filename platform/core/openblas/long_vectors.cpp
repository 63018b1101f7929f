// OpenBLAS copies vectors with gaps into its buffer, without a look at how much that holds. Long ones go through it in
// pieces here. This concerns the routines whose matrices are small beside their vectors: bands, and those of rank 1. The
// linker sends calls of them through here. Seen in OpenBLAS 0.3.21.
#include <algorithm>

#include "common/options.h"
#include "common/share.h"
#include "ozr/blas_core.h"
#include "ozr/lapack_core.h"
#include "platform/core/core.h"

namespace {

using ozr::range;

// Two pieces of the largest elements take a quarter of the buffer.
int64_t longest_piece() { return ozr_core::tuned("longest vector with gaps", 1 << 20); }
// A length equal to the limit still counts as short: at 1 << 20, 1048576 elements go on whole and
// 1048577 are split. One gap is enough, in either vector. Callers with a single vector to watch
// leave `incy` at 1, so that it doesn't count.
bool is_long(int64_t length, int64_t incx, int64_t incy = 1) {
  return (incx != 1 || incy != 1) && length > longest_piece();
}

// With a negative step the last element stands first in memory.
template <class T>
struct strided {
  // The pointer as BLAS takes it, to the lowest address, which is element 0 only if the step is
  // positive.
  T* data;
  int64_t length, step;

  // A part is again in BLAS form, so it can be handed to a routine or split further. With length
  // 10 and step -2, the part {0, 4} starts at (4 - 10) * -2 = 12. Its last element, 3, lies there,
  // and element 0 at 18.
  strided part(range of) const {
    return {data + (step > 0 ? of.begin : of.end - length) * step, of.size(), step};
  }
  T& operator[](int64_t i) const { return *part({i, i + 1}).data; }
};

// Lets the templates below find the original by element type. `sbmv` and `ger` take theirs as an
// argument instead, since a complex type has two of each.
template <class T>
struct original;
#define OZR_BAND_ROUTINES(p, T)                              \
  extern "C" decltype(ozr_blas_##p##gbmv) __real_##p##gbmv_; \
  extern "C" decltype(ozr_blas_##p##tbmv) __real_##p##tbmv_; \
  extern "C" decltype(ozr_blas_##p##tbsv) __real_##p##tbsv_; \
  template <>                                                \
  struct original<T> {                                       \
    static constexpr auto gbmv = __real_##p##gbmv_;          \
    static constexpr auto tbmv = __real_##p##tbmv_;          \
    static constexpr auto tbsv = __real_##p##tbsv_;          \
  };
OZR_FOR_ALL_TYPES(OZR_BAND_ROUTINES)

// An m by n matrix with kl diagonals below its own one and ku above.
template <class T>
struct band {
  int64_t m, n, kl, ku;
  // Element (i, j) is at a[ku + i - j + j * lda], so each column takes kl + ku + 1 places and
  // `lda` must be at least that.
  const T* a;
  int64_t lda;
};

// y := alpha op(A) x + beta y.
template <class T>
void gbmv(const char* trans, const band<T>& a, T alpha, const strided<const T>& x, T beta,
          const strided<T>& y) {
  const auto multiply = [&](const band<T>& piece, T factor, const T* from, T old, T* to) {
    original<T>::gbmv(trans, &piece.m, &piece.n, &piece.kl, &piece.ku, &factor, piece.a, &piece.lda, from,
                      &x.step, &old, to, &y.step);
  };
  // The longer side is cut into pieces, and the band then tells which part of the shorter side
  // goes with each.
  const int64_t longer = std::max(a.m, a.n), length = longest_piece();
  // Such arguments must reach the original whole. A piece has other sizes and diagonals than the
  // caller gave, and might hide the error.
  const bool is_refused =
      std::min({a.m, a.n, a.kl, a.ku}) < 0 || a.lda <= a.kl + a.ku || x.step == 0 || y.step == 0;
  if (is_refused || !is_long(longer, x.step, y.step)) return multiply(a, alpha, x.data, beta, y.data);
  // With a factor of 0 this just applies beta to all of y. The pieces then add with a beta of 1:
  // their parts of y can overlap when y is along the shorter side, and beta would count twice
  // there.
  multiply(a, T(0), x.data, beta, y.data);
  const bool plain = ozr::is_letter(*trans, 'N'), by_rows = a.m >= a.n;
  for (int64_t begin = 0; begin < longer; begin += length) {
    // The band limits how far a piece reaches into the shorter side.
    range rows{begin, std::min(begin + length, longer)}, columns = rows;
    // Row i has elements in columns i - kl to i + ku. With kl = 1 and ku = 2, rows 100 to 199 need
    // columns 99 to 201, that is the range {99, 202}, cut off at the matrix's edge.
    if (by_rows)
      columns = {std::max<int64_t>(rows.begin - a.kl, 0), std::min(rows.end + a.ku, a.n)};
    else
      rows = {std::max<int64_t>(columns.begin - a.ku, 0), std::min(columns.end + a.kl, a.m)};
    // From here on the longer side has left the band, and later pieces would be empty too.
    if (rows.empty() || columns.empty()) break;
    // The piece's own diagonal starts at its corner, so the counts shift by the distance between
    // the two beginnings. In the example above, `lower` is 1, and the piece has 0 diagonals below
    // and 3 above. The sum stays the same, so the columns keep their layout and `a` moves by whole
    // columns. Neither count gets negative, as the ranges reach no further than kl or ku.
    const int64_t lower = rows.begin - columns.begin;
    multiply({rows.size(), columns.size(), a.kl - lower, a.ku + lower, a.a + columns.begin * a.lda, a.lda},
             alpha, x.part(plain ? columns : rows).data, T(1), y.part(plain ? rows : columns).data);
  }
}

// The same for a symmetric or Hermitian matrix, of which one triangle is stored: its diagonal, then the band beside it
// and the transpose of that.
template <class T, class Original>
void sbmv(Original* original, bool hermitian, const char* uplo, int64_t n, int64_t k, T alpha, const T* a,
          int64_t lda, const strided<const T>& x, T beta, const strided<T>& y) {
  const auto call = [&](T factor) {
    original(uplo, &n, &k, &factor, a, &lda, x.data, &x.step, &beta, y.data, &y.step);
  };
  // Checked before the split, since the code below reads the matrix and the vectors itself.
  if (k < 0 || lda <= k || x.step == 0 || y.step == 0) return call(alpha);  // which is refused
  // Applies beta to y once; all that follows adds to it.
  call(T(0));
  const bool lower = ozr::is_letter(*uplo, 'L');
  for (int64_t i = 0; i < n; ++i) {
    // The diagonal is the first stored row of a lower triangle, and row k of an upper one.
    const T element = a[i * lda + (lower ? 0 : k)];
    // The diagonal of a Hermitian matrix counts as real, whatever is stored as its imaginary part.
    y[i] += alpha * (hermitian ? T(std::real(element)) : element) * x[i];
  }
  // Without this, the band beside the diagonal would get -1 diagonals and be refused.
  if (k == 0) return;
  // Without its diagonal, the triangle is a square of order n - 1, moved by one row (lower) or one
  // column (upper). The nearest diagonal beside the old one becomes its own, which leaves k - 1
  // others.
  const range first{0, n - 1}, second{1, n}, rows = lower ? second : first, columns = lower ? first : second;
  const band<T> beside{n - 1, n - 1, lower ? k - 1 : 0, lower ? 0 : k - 1, a + (lower ? 1 : lda), lda};
  gbmv("N", beside, alpha, x.part(columns), T(1), y.part(rows));
  // The mirrored triangle takes the same elements, with the parts of x and y exchanged.
  gbmv(hermitian ? "C" : "T", beside, alpha, x.part(rows), T(1), y.part(columns));
}

// x := op(A) x, or inv(op(A)) x, for a triangle with k diagonals beside its own one. One half of x contributes to the
// other, by the corner of the band between them.
template <class T>
void triangular_band(bool solve, const char* uplo, const char* trans, const char* diag, int64_t k, const T* a,
                     int64_t lda, const strided<T>& x) {
  // Ends the recursion: halves are split again until they are short enough. Refused arguments also
  // go straight to the original.
  if (k < 0 || lda <= k || x.step == 0 || !is_long(x.length, x.step))
    return (solve ? original<T>::tbsv : original<T>::tbmv)(uplo, trans, diag, &x.length, &k, a, &lda, x.data,
                                                           &x.step);
  // Only the last `reach` elements before the middle and the first k after it meet in the corner.
  const int64_t half = x.length / 2, reach = std::min(k, half);
  const range before{half - reach, half}, after{half, std::min(half + k, x.length)};
  // True for a lower triangle as it stands and for an upper one transposed: there the second half
  // of the result depends on the first half of x.
  const bool lower = ozr::is_letter(*uplo, 'L'), into_second = lower == ozr::is_letter(*trans, 'N');
  const auto run = [&](bool second) {
    const range part = second ? range{half, x.length} : range{0, half};
    triangular_band(solve, uplo, trans, diag, k, a + part.begin * lda, lda, x.part(part));
  };
  // The order matters, as x is overwritten. A product first finishes the half that receives, while
  // the other still has its old values. A solve first finishes the half that contributes, because
  // its solution is what the other needs.
  run(solve ? !into_second : into_second);
  if (k > 0) {
    // The corner's diagonals are counted from its own first element. For a lower band with k = 3
    // and a half of 100, it has rows 100 to 102 and columns 97 to 99, with 0 diagonals below and 2
    // above. The + 1 skips the stored main diagonal. In an upper band that comes last in a column,
    // so no offset is needed.
    const band<T> corner =
        lower ? band<T>{after.size(), reach, k - reach, reach - 1, a + before.begin * lda + 1, lda}
              : band<T>{reach, after.size(), reach - 1, k - reach, a + half * lda, lda};
    const strided<T> from = x.part(into_second ? before : after);
    gbmv(trans, corner, T(solve ? -1 : 1), {from.data, from.length, from.step}, T(1),
         x.part(into_second ? after : before));
  }
  run(solve ? into_second : !into_second);
}

// A := alpha x y^T + A. Only x is copied.
template <class T, class Original>
void ger(Original* original, int64_t m, int64_t n, T alpha, const strided<const T>& x, const T* y,
         int64_t incy, T* a, int64_t lda) {
  // `lda` must be compared with all of m here, since a piece with fewer rows could pass with an
  // `lda` that is too small.
  const bool is_refused = n < 0 || x.step == 0 || incy == 0 || lda < m;  // as a whole
  const int64_t length = is_refused ? m : longest_piece();
  for (int64_t begin = 0; begin < m; begin += length) {
    const strided<const T> piece = x.part({begin, std::min(begin + length, m)});
    // Pieces are sets of rows, so `a` moves down by `begin` while `lda` stays. No element is
    // updated twice.
    original(&piece.length, &n, &alpha, piece.data, &piece.step, y, &incy, a + begin, &lda);
  }
}

}  // namespace

// Other calls go on as they came, by a jump.
#define OZR_BANDS(p, T)                                                                                 \
  extern "C" decltype(ozr_blas_##p##gbmv) __wrap_##p##gbmv_;                                            \
  void __wrap_##p##gbmv_(const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl,      \
                         const int64_t* ku, const T* alpha, const T* a, const int64_t* lda, const T* x, \
                         const int64_t* incx, const T* beta, T* y, const int64_t* incy) {               \
    if (!is_long(std::max(*m, *n), *incx, *incy))                                                       \
      return __real_##p##gbmv_(trans, m, n, kl, ku, alpha, a, lda, x, incx, beta, y, incy);             \
    const bool plain = ozr::is_letter(*trans, 'N');                                                     \
    gbmv<T>(trans, {*m, *n, *kl, *ku, a, *lda}, *alpha, {x, plain ? *n : *m, *incx}, *beta,             \
            {y, plain ? *m : *n, *incy});                                                               \
  }                                                                                                     \
  extern "C" decltype(ozr_blas_##p##tbmv) __wrap_##p##tbmv_, __wrap_##p##tbsv_;                         \
  void __wrap_##p##tbmv_(const char* uplo, const char* trans, const char* diag, const int64_t* n,       \
                         const int64_t* k, const T* a, const int64_t* lda, T* x, const int64_t* incx) { \
    if (!is_long(*n, *incx)) return __real_##p##tbmv_(uplo, trans, diag, n, k, a, lda, x, incx);        \
    triangular_band<T>(false, uplo, trans, diag, *k, a, *lda, {x, *n, *incx});                          \
  }                                                                                                     \
  void __wrap_##p##tbsv_(const char* uplo, const char* trans, const char* diag, const int64_t* n,       \
                         const int64_t* k, const T* a, const int64_t* lda, T* x, const int64_t* incx) { \
    if (!is_long(*n, *incx)) return __real_##p##tbsv_(uplo, trans, diag, n, k, a, lda, x, incx);        \
    triangular_band<T>(true, uplo, trans, diag, *k, a, *lda, {x, *n, *incx});                           \
  }
// The lengths passed with x and y must be their true ones, since `strided` counts from the end
// when a step is negative. Transposing a general band exchanges them.
OZR_FOR_ALL_TYPES(OZR_BANDS)

#define OZR_SYMMETRIC_BAND(library, name, T, hermitian)                                                   \
  extern "C" decltype(ozr_##library##_##name) __real_##name##_, __wrap_##name##_;                         \
  void __wrap_##name##_(const char* uplo, const int64_t* n, const int64_t* k, const T* alpha, const T* a, \
                        const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,         \
                        const int64_t* incy) {                                                            \
    if (!is_long(*n, *incx, *incy))                                                                       \
      return __real_##name##_(uplo, n, k, alpha, a, lda, x, incx, beta, y, incy);                         \
    sbmv<T>(__real_##name##_, hermitian, uplo, *n, *k, *alpha, a, *lda, {x, *n, *incx}, *beta,            \
            {y, *n, *incy});                                                                              \
  }
OZR_SYMMETRIC_BAND(blas, ssbmv, float, false)
OZR_SYMMETRIC_BAND(blas, dsbmv, double, false)
OZR_SYMMETRIC_BAND(lapack, csbmv, ozr_complex8, false)
OZR_SYMMETRIC_BAND(lapack, zsbmv, ozr_complex16, false)
OZR_SYMMETRIC_BAND(blas, chbmv, ozr_complex8, true)
OZR_SYMMETRIC_BAND(blas, zhbmv, ozr_complex16, true)

#define OZR_RANK_1(name, T)                                                                                  \
  extern "C" decltype(ozr_blas_##name) __real_##name##_, __wrap_##name##_;                                   \
  void __wrap_##name##_(const int64_t* m, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, \
                        const T* y, const int64_t* incy, T* a, const int64_t* lda) {                         \
    if (!is_long(*m, *incx)) return __real_##name##_(m, n, alpha, x, incx, y, incy, a, lda);                 \
    ger<T>(__real_##name##_, *m, *n, *alpha, {x, *m, *incx}, y, *incy, a, *lda);                             \
  }
OZR_RANK_1(sger, float)
OZR_RANK_1(dger, double)
OZR_RANK_1(cgeru, ozr_complex8)
OZR_RANK_1(zgeru, ozr_complex16)
OZR_RANK_1(cgerc, ozr_complex8)
OZR_RANK_1(zgerc, ozr_complex16)
