// B := alpha op(A) B or alpha B op(A), with a triangle A in packed storage: its columns one after the other.
// The ordinary product takes a copy of it.
#include <algorithm>

#include "common/core/blas.h"
#include "common/core/extents.h"
#include "common/workspace.h"

// Multiplies a general matrix in place by a packed real triangle. The entry points at the end
// check their arguments and call multiply, which spreads the triangle over a square workspace and
// passes that to core::trmm. If the workspace cannot be had, multiply_lines runs tpmv on B line by
// line instead, so the call still gives its result.
#define OZR_TPMV(p, T)                                                                                   \
  extern "C" void ozr_blas_##p##tpmv(const char* uplo, const char* trans, const char* diag,              \
                                     const int64_t* n, const T* ap, T* x, const int64_t* incx);          \
  static void tpmv(ozr::triangle uplo, ozr::transpose trans, ozr::diagonal diag, int64_t n, const T* ap, \
                   T* x, int64_t incx) {                                                                 \
    ozr_blas_##p##tpmv(ozr::letter(uplo), ozr::letter(trans), ozr::letter(diag), &n, ap, x, &incx);      \
  }
OZR_FOR_REAL_TYPES(OZR_TPMV)

namespace {

using namespace ozr;

// Without memory for the copy each column of B is a product of its own; from the right each row is one with
// the transposed triangle.
template <class T>
void multiply_lines(side where, triangle uplo, transpose trans, diagonal diag, int64_t m, int64_t n, T alpha,
                    const T* ap, T* b, int64_t ldb) {
  // A row x times op(A) is, as a column, op(A)' x. So from the right the flag flips: no
  // transposition becomes one, and a transposed triangle is used as stored.
  const bool left = where == side::left, transposed = (trans != transpose::no) == left;
  const int64_t order = left ? m : n, lines = left ? n : m;
  // A column of B has its elements side by side, a row has them ldb apart.
  const int64_t along = left ? 1 : ldb, across = left ? ldb : 1;
  for (int64_t line = 0; line < lines; ++line) {
    T* const x = b + line * across;
    tpmv(uplo, transposed ? transpose::yes : transpose::no, diag, order, ap, x, along);
    // tpmv takes no factor, so alpha follows in a second pass.
    for (int64_t i = 0; i < order; ++i) x[i * along] *= alpha;
  }
}

template <class T>
void multiply(side where, triangle uplo, transpose trans, diagonal diag, int64_t m, int64_t n, T alpha,
              const T* ap, T* b, int64_t ldb) {
  // An empty triangle still gets a leading dimension of 1.
  const int64_t order = where == side::left ? m : n, ld = std::max<int64_t>(order, 1);
  const auto multiply_by = [&](const T* a) {
    core::trmm(where, uplo, trans, diag, m, n, alpha, a, ld, b, ldb);
  };
  if (alpha == T(0)) return multiply_by(ap);  // nobody reads it
  const workspace<T> a(ld * ld);
  if (!a) return multiply_lines(where, uplo, trans, diag, m, n, alpha, ap, b, ldb);
  for (int64_t j = 0; j < order; ++j) {
    // For order 3 the upper columns have lengths 1, 2, 3 and go to a[0], a[3], a[6]. The lower
    // ones have lengths 3, 2, 1 and go to a[0], a[4], a[8], each starting on the diagonal. The
    // other triangle is left unwritten, as trmm does not read it.
    const int64_t first = uplo == triangle::upper ? 0 : j,
                  length = uplo == triangle::upper ? j + 1 : order - j;
    std::copy_n(ap, length, &a[first + j * ld]);
    ap += length;
  }
  multiply_by(a.data());
}

}  // namespace

using namespace ozr::core;

// The numbers are argument positions: m is the fifth, n the sixth, ldb the tieth.
#define OZR_PACKED_TRMM(p, T)                                                                              \
  extern "C" OZR_API decltype(ozr_blas_##p##ptrmm) ozr_blas_x##p##ptrmm;                                   \
  void ozr_blas_x##p##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag,      \
                            const int64_t* m, const int64_t* n, const T* alpha, const T* ap, T* b,         \
                            const int64_t* ldb) {                                                          \
    if (refuses(#p "ptrmm", option{side, sides}, option{uplo, triangles}, option{transa, transpositions},  \
                option{diag, diagonals}) ||                                                                \
        refuses_extents(#p "ptrmm", size_at(5, *m), size_at(6, *n), leading_at(10, *ldb, *m)))             \
      return;                                                                                              \
    multiply(parse_side(*side), parse_triangle(*uplo), parse_transpose<T>(*transa), parse_diagonal(*diag), \
             *m, *n, *alpha, ap, b, *ldb);                                                                 \
  }
OZR_FOR_REAL_TYPES(OZR_PACKED_TRMM)
