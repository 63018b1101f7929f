// The first step of the reduction of a symmetric or Hermitian matrix to tridiagonal form: some of its
// columns, from the end of an upper triangle or from the start of a lower one.
//
// Nearly all of the time goes into one product for each column, of what isn't reduced yet with the column's
// reflector. Each part computes the share of its own strip of the triangle, and the calling thread adds the
// shares in order, so that the result depends on the number of threads alone. The rest are products with the
// columns that are done.
//
// Without memory, and where one thread is as good, the core's sequential routine does the work.

#include <algorithm>

#include "common/core/blas.h"
#include "common/core/eigen.h"
#include "common/core/lapack.h"
#include "common/core/reflectors.h"
#include "common/share.h"
#include "common/workspace.h"
#include "src/blas/drivers.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

// A column of W has room beside its result. In the upper case callers find one of two products there: that of
// the reflector with the columns of W, or else with those of A. In the order s, d, c, z.
constexpr bool leaves_product_with_w[] = {true, false, false, true};

// Whether the strips are faster than the core's way on one thread too. In the order s, d, c, z.
constexpr bool faster_alone[] = {false, false, false, true};

template <class T>
class tridiagonal_panel {
 public:
  tridiagonal_panel(triangle uplo, std::int64_t n, std::int64_t nb, T* a, std::int64_t lda, T* w,
                    std::int64_t ldw, T* slices, std::int64_t threads)
      : uplo_(uplo), n_(n), nb_(nb), a_(a), lda_(lda), w_(w), ldw_(ldw), slices_(slices), threads_(threads) {}

  void reduce(real_of<T>* e, T* tau) {
    for (std::int64_t step = 0; step < nb_; ++step) {
      const std::int64_t i = upper() ? n_ - 1 - step : step;
      const columns at = columns_of(i, step);
      update_column(i, at);
      if (at.rest.empty()) continue;
      const std::int64_t head = upper() ? i - 1 : i + 1, number = std::min(head, i);
      T& alpha = *a(head, i);
      core::larfg(at.rest.size(), alpha, a(upper() ? 0 : std::min(i + 2, n_ - 1), i), 1, tau[number]);
      e[number] = std::real(alpha);
      alpha = T(1);
      make_w(i, at, tau[number]);
    }
  }

 private:
  // Where things are in step i.
  struct columns {
    range rest;           // rows that aren't reduced yet
    std::int64_t done;    // columns that are
    std::int64_t done_a;  // the first of them in A
    std::int64_t done_w;  // and in W
    std::int64_t own_w;   // the column of W that this step makes
  };

  bool upper() const { return uplo_ == triangle::upper; }
  T* a(std::int64_t row, std::int64_t column) const { return a_ + row + column * lda_; }
  T* w(std::int64_t row, std::int64_t column) const { return w_ + row + column * ldw_; }

  columns columns_of(std::int64_t i, std::int64_t done) const {
    if (!upper()) return {{i + 1, n_}, done, 0, 0, i};
    return {{0, i}, done, i + 1, nb_ - done, nb_ - done - 1};
  }

  // What the columns before it do to column i.
  void update_column(std::int64_t i, const columns& at) const {
    const std::int64_t first = std::min(at.rest.begin, i), rows = at.rest.size() + 1;
    T* const row = slices_;
    const auto subtract = [&](const T* matrix, std::int64_t ld, const T* line, std::int64_t step) {
      for (std::int64_t j = 0; j < at.done; ++j) row[j] = conjugate(line[j * step]);
      blas::gemv(transpose::no, rows, at.done, T(-1), matrix, ld, row, 1, T(1), a(first, i), 1);
    };
    T& diagonal = *a(i, i);
    diagonal = std::real(diagonal);
    subtract(a(first, at.done_a), lda_, w(i, at.done_w), ldw_);
    subtract(w(first, at.done_w), ldw_, a(i, at.done_a), lda_);
    diagonal = std::real(diagonal);
  }

  // W(i) := tau (S v - A W^H v - W A^H v), and then what makes it orthogonal to v.
  void make_w(std::int64_t i, const columns& at, T tau) {
    const std::int64_t rows = at.rest.size(), first = at.rest.begin;
    const T* const v = a(first, i);
    T* const result = w(first, at.own_w);
    parallel_run(threads_, places_, [&](std::int64_t part) {
      core::latrd_compute_w(uplo_, n_, a_, lda_, w_, ldw_, slices_, i + 1, at.own_w + 1, part, threads_);
    });
    for (std::int64_t part = 1; part < threads_; ++part)
      core::axpy(rows, T(1), slices_ + part * n_ + first, 1, result, 1);

    const T* const done_a = a(first, at.done_a);
    const T* const done_w = w(first, at.done_w);
    T* with_a = w(upper() ? i + 1 : 0, at.own_w);
    T* with_w = slices_;
    if (upper() && leaves_product_with_w[type_index<T>]) std::swap(with_a, with_w);
    blas::gemv(transpose::conjugate, rows, at.done, T(1), done_w, ldw_, v, 1, T(0), with_w, 1);
    blas::gemv(transpose::conjugate, rows, at.done, T(1), done_a, lda_, v, 1, T(0), with_a, 1);
    blas::gemv(transpose::no, rows, at.done, T(-1), done_a, lda_, with_w, 1, T(1), result, 1);
    blas::gemv(transpose::no, rows, at.done, T(-1), done_w, ldw_, with_a, 1, T(1), result, 1);

    core::scal(rows, tau, result, 1);
    const T half = T(-0.5) * tau * core::dotc(rows, result, 1, v, 1);
    core::axpy(rows, half, v, 1, result, 1);
  }

  const triangle uplo_;
  const std::int64_t n_, nb_;
  T* const a_;
  const std::int64_t lda_;
  T* const w_;
  const std::int64_t ldw_;
  T* const slices_;  // n elements for each part; those of part 0 are free for other use
  const std::int64_t threads_;
  affinity places_;
};

template <class T>
void latrd(const char* uplo, std::int64_t n, std::int64_t nb, T* a, std::int64_t lda, real_of<T>* e, T* tau,
           T* w, std::int64_t ldw) {
  if (n < 1) return;
  nb = std::min(nb, n);
  constexpr core::routine_name<T> name("LATRD");
  const char option[] = {*uplo, 0};
  const bool shared = n <= core::tuning(core::query::largest_shared, name, option, n, -1, -1, -1);
  const std::int64_t threads = shared ? thread_budget() : 1;
  const workspace<T> slices(threads > 1 || faster_alone[type_index<T>] ? n * threads : -1, 128);
  if (!slices) return core::latrd(uplo, n, nb, a, lda, e, tau, w, ldw);
  tridiagonal_panel<T>(parse_triangle(*uplo), n, nb, a, lda, w, ldw, slices.data(), threads).reduce(e, tau);
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_LATRD(p, T)                                                                           \
  void ozr_lapack_##p##latrd(const char* uplo, const int64_t* n, const int64_t* nb, T* a,                \
                             const int64_t* lda, ozr::real_of<T>* e, T* tau, T* w, const int64_t* ldw) { \
    ozr::lapack::latrd(uplo, *n, *nb, a, *lda, e, tau, w, *ldw);                                         \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_LATRD)
