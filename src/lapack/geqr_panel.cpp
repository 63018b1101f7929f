// Panels of a QR factorisation, with the triangular factor T of their reflectors or without it, and LQ and QL
// panels, which the core factors.
//
// A column takes one pass over the panel: the products of what it has below the diagonal with all columns
// give its norm, its column of T and the coefficients by which the columns on its right are updated. For
// large panels the rows are cut into slices. Each part computes the products of its own slice and, once the
// calling thread has made a reflector of their sums, updates it. All rows of R and T lie in part 0's slice,
// so that the others never touch them.

#include "src/lapack/geqr_panel.h"

#include <algorithm>
#include <limits>

#include "common/core/blas.h"
#include "common/core/reflectors.h"
#include "common/share.h"
#include "common/workspace.h"
#include "src/lapack/work_array.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

// Squares of norms from here on are as precise as others.
template <class T>
constexpr real_of<T> least_precise_square = std::numeric_limits<real_of<T>>::min() /
                                            (std::numeric_limits<real_of<T>>::epsilon() / 2);

template <class T>
struct panel {
  std::int64_t m, n;
  T* a;
  std::int64_t lda;
  real_of<T> threshold;

  T* at(std::int64_t row, std::int64_t column) const { return a + row + column * lda; }

  // The products of column j, in some rows below the diagonal, with the columns from `first` on.
  void multiply(std::int64_t j, range rows, std::int64_t first, T* products) const {
    std::fill_n(products, n - first, T(0));  // they stay so when there are no rows
    core::gemv(transpose::conjugate, rows.size(), n - first, T(1), at(rows.begin, first), lda,
               at(rows.begin, j), 1, T(1), products, 1);
  }

  // What stands on the diagonal while column j is in work is 1, the head of its reflector.
  struct reflector {
    T diagonal;   // to be put back
    bool scaled;  // whether the vector is final, or still lacks its scale
  };

  // Makes the reflector of column j. The products become the coefficients of the update, -tau A^H v; the one
  // of column j itself becomes the vector's scale.
  reflector eliminate(std::int64_t j, std::int64_t first, T* products, T& tau) const {
    T& norm = products[j - first];
    bool useful = core::checkvec(n - j, &norm, threshold);
    core::larfgn(m - j, *at(j, j), at(j + 1, j), norm, tau, useful);
    const T scale = norm;
    const reflector result{*at(j, j), !useful};
    *at(j, j) = T(1);
    if (useful) {
      core::dfirstval(n - first, products, at(j, first), lda, scale, tau);
    } else {
      core::gemv(transpose::conjugate, m - j, n - first, -tau, at(j, first), lda, at(j, j), 1, T(0), products,
                 1);
    }
    norm = scale;
    return result;
  }

  // Finishes the vector and updates the columns on its right, in some rows from the diagonal down.
  void update(std::int64_t j, const reflector& made, range rows, const T* coefficients) const {
    core::larfser(!made.scaled, j, rows.begin, rows.size(), n, at(rows.begin, j), lda, coefficients);
  }
};

template <class T>
void factor_by_slices(const panel<T>& p, std::int64_t parts, T* tau, T* t, std::int64_t ldt, T* work) {
  affinity places;
  typename panel<T>::reflector last{};
  // Puts back the diagonal, and completes a column of T with what the columns before it make of it.
  const auto finish = [&](std::int64_t j) {
    *p.at(j, j) = last.diagonal;
    t[j + j * ldt] = tau[j];
    if (j > 0) core::trmv(j, t, ldt, t + j * ldt);
  };
  for (std::int64_t j = 0; j < p.n; ++j) {
    T* const products = t + j * ldt;
    parallel_run(parts, places, [&](std::int64_t part) {
      if (part == 0 && j > 0) finish(j - 1);
      const range rows = share(part, parts, p.m);
      p.multiply(j, {std::max(rows.begin, j + 1), rows.end}, 0,
                 part == 0 ? products : work + (part - 1) * p.n);
    });
    for (std::int64_t part = 1; part < parts; ++part)
      core::axpy(p.n, T(1), work + (part - 1) * p.n, 1, products, 1);
    last = p.eliminate(j, 0, products, tau[j]);
    parallel_run(parts, places, [&](std::int64_t part) {
      const range rows = share(part, parts, p.m);
      p.update(j, last, {std::max(rows.begin, j), rows.end}, products + j);
    });
  }
  finish(p.n - 1);
}

// Into how many slices a panel is cut: part 0 must hold the n rows of R.
constexpr std::int64_t slices(std::int64_t m, std::int64_t n, std::int64_t threads) {
  if (threads == 1 || m <= n || n <= 0) return 1;
  if (m / threads > n) return threads;
  const std::int64_t most = (m - 1) / n;
  return most < threads ? most : 1;
}

// Without T, on the calling thread.
template <class T>
void geqrf_pfnr(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* work) {
  const panel<T> p{m, n, a, lda, least_precise_square<T>};
  for (std::int64_t j = 0; j < std::min(m, n); ++j) {
    if (j + 1 == m) {  // nothing below: this only makes a complex number real
      core::larfg(1, *p.at(j, j), nullptr, 1, tau[j]);
      if (j + 1 < n) core::scal(n - j - 1, T(1) - conjugate(tau[j]), p.at(j, j + 1), lda);
      return;
    }
    p.multiply(j, {j + 1, m}, j, work);
    const auto made = p.eliminate(j, j, work, tau[j]);
    p.update(j, made, {j, m}, work);
    *p.at(j, j) = made.diagonal;
  }
}

// LQ and QL panels.
template <class T>
void factor_panel(core::q_form form, const std::int64_t* m, const std::int64_t* n, T* a,
                  const std::int64_t* lda, T* tau, T* t, const std::int64_t* ldt, T* work,
                  const std::int64_t* lwork, std::int64_t* info) {
  *info = *m < 0 ? -1 : *n < 0 ? -2 : *lda < std::max<std::int64_t>(*m, 1) ? -4 : 0;
  if (*info != 0 || *m == 0 || *n == 0) return;
  const work_array<T> array(work, *lwork);
  if (!array.is_query()) return core::panel_factor(form, m, n, a, lda, tau, t, ldt, work, lwork, info);
  if (form == core::q_form::lq) {
    array.tell(*m * thread_budget() + (is_complex<T> ? *n : 0));
  } else {
    array.tell(*n * thread_budget());
  }
}

}  // namespace

template <class T>
void geqrf_pf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* t, std::int64_t ldt, T* work,
              real_of<T> threshold, std::int64_t& info, const panel_sizes& sizes) {
  const auto sequential = [&] { core::geqrf_pf(m, n, a, lda, tau, t, ldt, threshold); };
  if (n < m && m <= sizes.rows && n <= sizes.columns) return sequential();
  if (m == 0 || n == 0) return;
  info = 0;
  const std::int64_t parts = slices(m, n, thread_budget());
  if (parts == 1) return sequential();
  factor_by_slices<T>({m, n, a, lda, threshold}, parts, tau, t, ldt, work);
}

template <class T>
void factor_tall_panel(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* t,
                       std::int64_t ldt) {
  const std::int64_t parts = slices(m, n, thread_budget());
  // A complex panel is faster this way on one thread too.
  const workspace<T> work(parts > 1 || (is_complex<T> && m > n) ? (parts - 1) * n : -1);
  if (!work) return core::laqrf(m, n, a, lda, tau, t, ldt);
  factor_by_slices<T>({m, n, a, lda, least_precise_square<T>}, parts, tau, t, ldt, work.data());
}

}  // namespace ozr::lapack

#define OZR_EXPORT_PANELS(p, T)                                                                             \
  template decltype(ozr::lapack::factor_tall_panel<T>) ozr::lapack::factor_tall_panel<T>;                   \
  template decltype(ozr::lapack::geqrf_pf<T>) ozr::lapack::geqrf_pf<T>;                                     \
  void ozr_lapack_##p##geqrf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* t, \
                                const int64_t* ldt, T* work, const ozr::real_of<T>* threshold,              \
                                int64_t* info) {                                                            \
    ozr::lapack::geqrf_pf(*m, *n, a, *lda, tau, t, *ldt, work, *threshold, *info);                          \
  }                                                                                                         \
  void ozr_lapack_##p##geqrf_pfnr(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau,     \
                                  T* work) {                                                                \
    ozr::lapack::geqrf_pfnr(*m, *n, a, *lda, tau, work);                                                    \
  }                                                                                                         \
  void ozr_lapack_##p##gelqf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* t, \
                                const int64_t* ldt, T* work, const int64_t* lwork, int64_t* info) {         \
    ozr::lapack::factor_panel(ozr::core::q_form::lq, m, n, a, lda, tau, t, ldt, work, lwork, info);         \
  }                                                                                                         \
  void ozr_lapack_##p##geqlf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* t, \
                                const int64_t* ldt, T* work, const int64_t* lwork, int64_t* info) {         \
    ozr::lapack::factor_panel(ozr::core::q_form::ql, m, n, a, lda, tau, t, ldt, work, lwork, info);         \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_PANELS)
