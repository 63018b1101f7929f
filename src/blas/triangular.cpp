// Products with a triangular matrix and their inverse, the triangular solve. With the triangle on the left
// the columns of B don't depend on each other, else its rows: each part works on its own.
//
// A large triangle with few such lines is halved instead. What one half of B contributes to the other is a
// general product, which uses all threads.

#include <utility>

#include "common/core/blas.h"
#include "common/core/extents.h"
#include "ozr/blas.h"
#include "src/blas/drivers.h"
#include "src/blas/pieces.h"

namespace ozr::blas {
namespace {

// Of a product or solve with a triangle of some order.
template <class T>
work_time triangle_time(std::int64_t order, std::int64_t lines) {
  return product_time<T>(order * order / 2 * lines);
}

// Calls kernel(m, n, b) for slices of B. A thread costs its `start`; and as slices of rows meet in a line of the cache in
// every column, `meeting` for each of these.
template <class T, class Kernel>
void run_on_slices(side where, std::int64_t m, std::int64_t n, T* b, std::int64_t ldb, work_time start,
                   work_time meeting, const Kernel& kernel) {
  const bool left = where == side::left;
  const std::int64_t lines = left ? n : m, order = left ? m : n;
  if (!left) start += static_cast<double>(order) * meeting;
  const work_time work = triangle_time<T>(order, lines) * (thread_start / start);
  constexpr std::int64_t least_rows = 16;  // kernels take fewer as long
  const auto run_slice = [&](std::int64_t piece, std::int64_t pieces) {
    if (left) {
      const range columns = slice_of_lines(piece, pieces, lines);
      kernel(m, columns.size(), b + columns.begin * ldb);
    } else {
      constexpr std::int64_t wide = 8;  // whole lines of the cache, where columns begin with one
      const range rows = slice_of_lines(piece, pieces, lines, wide);
      kernel(rows.size(), n, b + rows.begin);
    }
  };
  for_pieces(lines, work, run_slice, left ? least_lines : least_rows);
}

// The two halves of a triangle and of B. In op(A) B, or B op(A), the first half of B contributes to the
// second, but not the other way round.
template <class T>
class halves {
 public:
  halves(side where, triangle uplo, transpose trans, diagonal diag, std::int64_t m, std::int64_t n,
         const T* a, std::int64_t lda, T* b, std::int64_t ldb)
      : where_(where),
        uplo_(uplo),
        trans_(trans),
        diag_(diag),
        m_(m),
        n_(n),
        a_(a),
        lda_(lda),
        b_(b),
        ldb_(ldb) {
    const std::int64_t order = left() ? m : n, half = (order / 2 + 7) / 8 * 8;
    first = {0, half};
    second = {half, order};
    beside_ = uplo == triangle::lower ? a + half : a + half * lda;
    if (((uplo == triangle::lower) == (trans == transpose::no)) != left()) std::swap(first, second);
  }

  // Runs trmm or trsm on one half.
  void run(decltype(trmm<T>) routine, range half, T alpha) const {
    routine(where_, uplo_, trans_, diag_, left() ? half.size() : m_, left() ? n_ : half.size(), alpha,
            a_ + half.begin * (lda_ + 1), lda_, of_b(half), ldb_);
  }

  // B2 := alpha op(A21) B1 + beta B2, or alpha B1 op(A12) + beta B2.
  void contribute(T alpha, T beta) const {
    if (left()) {
      gemm(trans_, transpose::no, second.size(), n_, first.size(), alpha, beside_, lda_, of_b(first), ldb_,
           beta, of_b(second), ldb_);
    } else {
      gemm(transpose::no, trans_, m_, second.size(), first.size(), alpha, of_b(first), ldb_, beside_, lda_,
           beta, of_b(second), ldb_);
    }
  }

  range first, second;

 private:
  bool left() const { return where_ == side::left; }
  T* of_b(range half) const { return b_ + half.begin * (left() ? 1 : ldb_); }

  side where_;
  triangle uplo_;
  transpose trans_;
  diagonal diag_;
  std::int64_t m_, n_;
  const T *a_, *beside_;
  std::int64_t lda_;
  T* b_;
  std::int64_t ldb_;
};

// Halving pays where slices would be thin. With alpha 0 the triangle isn't read at all, which only the kernel knows to do.
template <class T>
bool worth_halving(side where, std::int64_t m, std::int64_t n, T alpha) {
  constexpr std::int64_t least_order = 512, thin_slice = 40;
  const std::int64_t order = where == side::left ? m : n, lines = where == side::left ? n : m;
  if (order < least_order || alpha == T(0)) return false;
  const std::int64_t threads = threads_to_cut_for(thread_budget());
  return threads > 1 && lines / threads <= thin_slice;
}

}  // namespace

template <class T>
void trmm(side where, triangle uplo, transpose trans, diagonal diag, std::int64_t m, std::int64_t n, T alpha,
          const T* a, std::int64_t lda, T* b, std::int64_t ldb) {
  if (!worth_halving(where, m, n, alpha)) {
    // Small products take longer than triangle_time says, so threads pay sooner.
    constexpr work_time start = thread_start / 2, meeting{0.005};
    return run_on_slices(where, m, n, b, ldb, start, meeting,
                         [&](std::int64_t rows, std::int64_t columns, T* slice) {
                           core::trmm(where, uplo, trans, diag, rows, columns, alpha, a, lda, slice, ldb);
                         });
  }
  const halves<T> cut(where, uplo, trans, diag, m, n, a, lda, b, ldb);
  cut.run(trmm<T>, cut.second, alpha);  // B2 := alpha A22 B2
  cut.contribute(alpha, T(1));          // B2 += alpha A21 B1
  cut.run(trmm<T>, cut.first, alpha);   // B1 := alpha A11 B1
}

template <class T>
void trsm(side where, triangle uplo, transpose trans, diagonal diag, std::int64_t m, std::int64_t n, T alpha,
          const T* a, std::int64_t lda, T* b, std::int64_t ldb) {
  if (!worth_halving(where, m, n, alpha)) {
    constexpr work_time meeting{0.03};  // it goes over its slice more often
    return run_on_slices(where, m, n, b, ldb, thread_start, meeting,
                         [&](std::int64_t rows, std::int64_t columns, T* slice) {
                           core::trsm(where, uplo, trans, diag, rows, columns, alpha, a, lda, slice, ldb);
                         });
  }
  const halves<T> cut(where, uplo, trans, diag, m, n, a, lda, b, ldb);
  cut.run(trsm<T>, cut.first, alpha);  // X1 := alpha inv(A11) B1
  cut.contribute(T(-1), alpha);        // B2 := alpha B2 - A21 X1
  cut.run(trsm<T>, cut.second, T(1));  // X2 := inv(A22) B2
}

}  // namespace ozr::blas

using namespace ozr::core;

#define OZR_EXPORT_TRIANGULAR(p, T, routine)                                                               \
  template decltype(ozr::blas::routine<T>) ozr::blas::routine<T>;                                          \
  void ozr_blas_##p##routine(const char* side, const char* uplo, const char* transa, const char* diag,     \
                             const int64_t* m, const int64_t* n, const T* alpha, const T* a,               \
                             const int64_t* lda, T* b, const int64_t* ldb) {                               \
    if (refuses(#p #routine, option{side, sides}, option{uplo, triangles}, option{transa, transpositions}, \
                option{diag, diagonals}) ||                                                                \
        refuses_triangular(#p #routine, *side, *m, *n, *lda, *ldb))                                        \
      return;                                                                                              \
    ozr::blas::routine<T>(ozr::parse_side(*side), ozr::parse_triangle(*uplo),                              \
                          ozr::parse_transpose<T>(*transa), ozr::parse_diagonal(*diag), *m, *n, *alpha, a, \
                          *lda, b, *ldb);                                                                  \
  }
#define OZR_EXPORT_BOTH(p, T) OZR_EXPORT_TRIANGULAR(p, T, trmm) OZR_EXPORT_TRIANGULAR(p, T, trsm)
OZR_FOR_ALL_TYPES(OZR_EXPORT_BOTH)
