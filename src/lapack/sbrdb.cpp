// Reduction of a symmetric or Hermitian band matrix to a real tridiagonal one.
//
// Sweep s clears row s beyond the first element beside the diagonal, in the upper case, or column s. Its
// first step makes a reflector that does so, and applies it from both sides. That fills in a block kd rows
// further down, whose first row the next step clears in turn, and so on to the end of the band.
//
// Sweeps follow one another at a distance of three steps, each on a thread of its own. Their steps touch the
// same elements in the same order for any number of threads, which so get the same numbers.
//
// Without memory info is -100 and nothing has been changed.

#include <algorithm>
#include <atomic>
#include <cmath>
#include <new>

#include "src/core/blas.h"
#include "src/core/reflectors.h"
#include "src/lapack/work_array.h"
#include "src/runtime/backoff.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/runtime/workspace.h"

namespace ozr::lapack {
namespace {

template <class T>
class band {
 public:
  band(triangle uplo, std::int64_t n, std::int64_t kd, T* ab, std::int64_t ldab)
      : uplo_(uplo),
        n_(n),
        kd_(kd),
        ld_(ldab - 1),
        first_(ab + (upper() ? std::max<std::int64_t>(2 * kd - 1, 0) : 0)) {}

  // Real numbers need no sweep for the last element.
  std::int64_t sweeps() const {
    return kd_ < 2 ? 0 : std::max<std::int64_t>(n_ - (is_complex<T> ? 1 : 2), 0);
  }
  std::int64_t steps(std::int64_t sweep) const { return (n_ - sweep - 2) / kd_ + 1; }

  // Beyond the band, where the steps fill in.
  void clear_free_rows() const {
    for (std::int64_t j = kd_; j < n_; ++j)
      for (std::int64_t i = std::max<std::int64_t>(j - 2 * kd_ + 1, 0); i < j - kd_; ++i)
        *beside(i, j) = T(0);
  }

  // A step of a sweep, with room for kd elements. The answer is what the reflector leaves beside the
  // diagonal.
  real_of<T> reduce(std::int64_t sweep, std::int64_t step, T* product) const {
    const std::int64_t begin = sweep + 1 + kd_ * step, length = std::min(n_ - begin, kd_);
    const std::int64_t line = step == 0 ? sweep : begin - kd_;
    const reflector h = make_reflector(line, begin, length);
    const std::int64_t between = begin - line - 1, behind = std::min(n_ - begin - kd_, kd_);
    if (upper()) {
      reflect_right(h, between, at(line + 1, begin), product);
      reflect_both(h, at(begin, begin), product);
      reflect_left(h, behind, at(begin, begin + kd_), product);
    } else {
      reflect_left(h, between, at(begin, line + 1), product);
      reflect_both(h, at(begin, begin), product);
      reflect_right(h, behind, at(begin + kd_, begin), product);
    }
    for (std::int64_t i = 1; i < length; ++i) h.v[i * h.stride] = T(0);
    *h.v = h.beta;
    return h.beta;
  }

  real_of<T> diagonal(std::int64_t i) const { return std::real(*at(i, i)); }
  // The element beside the diagonal. A complex one has been left alone in a band that was tridiagonal
  // already; its size gives the same eigenvalues.
  real_of<T> off_diagonal(std::int64_t i) const {
    if (kd_ == 0) return 0;
    const T element = *beside(i, i + 1);
    return std::imag(element) == 0 ? std::real(element) : std::abs(element);
  }

 private:
  // H = I - tau v v^H, with v where it has cleared the band.
  struct reflector {
    std::int64_t length;
    T* v;
    std::int64_t stride;
    T tau;
    real_of<T> beta;
  };

  bool upper() const { return uplo_ == triangle::upper; }
  // Blocks of the band are matrices whose columns lie ldab - 1 apart.
  T* at(std::int64_t row, std::int64_t column) const { return first_ + row + column * ld_; }
  // Element (i, j) of the upper triangle, or its mirror image.
  T* beside(std::int64_t i, std::int64_t j) const { return upper() ? at(i, j) : at(j, i); }

  reflector make_reflector(std::int64_t line, std::int64_t begin, std::int64_t length) const {
    reflector h{length, beside(line, begin), upper() ? ld_ : 1, T(0), 0};
    if (upper())
      for (std::int64_t i = 0; i < length; ++i) h.v[i * h.stride] = conjugate(h.v[i * h.stride]);
    core::larfg(length, *h.v, h.v + (length > 1 ? h.stride : 0), h.stride, h.tau);
    h.beta = std::real(*h.v);
    *h.v = T(1);
    return h;
  }

  // B := B H, for some rows.
  void reflect_right(const reflector& h, std::int64_t rows, T* b, T* product) const {
    if (rows <= 0) return;
    core::gemv(transpose::no, rows, h.length, T(1), b, ld_, h.v, h.stride, T(0), product, 1);
    core::gerc(rows, h.length, -h.tau, product, 1, h.v, h.stride, b, ld_);
  }

  // B := H^H B, for some columns.
  void reflect_left(const reflector& h, std::int64_t columns, T* b, T* product) const {
    if (columns <= 0) return;
    core::gemv(transpose::conjugate, h.length, columns, T(1), b, ld_, h.v, h.stride, T(0), product, 1);
    core::gerc(h.length, columns, -conjugate(h.tau), h.v, h.stride, product, 1, b, ld_);
  }

  // B := H^H B H, for a block on the diagonal.
  void reflect_both(const reflector& h, T* b, T* product) const {
    const T minus_tau = -conjugate(h.tau);
    core::hemv(uplo_, h.length, b, ld_, h.v, h.stride, product);
    const T half = T(0.5) * minus_tau * core::dotc(h.length, h.v, h.stride, product, 1);
    core::axpy(h.length, half, h.v, h.stride, product, 1);
    core::her2(uplo_, h.length, minus_tau, h.v, h.stride, product, b, ld_);
  }

  const triangle uplo_;
  const std::int64_t n_, kd_, ld_;
  T* const first_;  // element (0, 0)
};

// The answer is `info`.
template <class T>
std::int64_t reduce_band(char uplo, std::int64_t n, std::int64_t kd, T* ab, std::int64_t ldab, real_of<T>* d,
                         real_of<T>* e, T* work, std::int64_t lwork) {
  work_array<T> array(work, lwork);
  if (!is_letter(uplo, 'U') && !is_letter(uplo, 'L')) return -1;
  if (n < 0) return -2;
  if (kd < 0) return -3;
  if (ldab < std::max<std::int64_t>(2 * kd, 1)) return -5;
  if (!array.is_query() && kd > 1 && lwork <= 0) return -9;

  const std::int64_t threads = thread_budget(), length = std::max<std::int64_t>(kd * threads, 1);
  if (array.is_query() || n == 0) {
    array.tell(length);
    return 0;
  }
  const band<T> a(parse_triangle(uplo), n, kd, ab, ldab);
  const std::int64_t sweeps = a.sweeps();
  if (sweeps > 0) {
    const workspace<std::atomic<std::int64_t>> steps_done(sweeps);
    T* const products = array.take(length);
    if (!steps_done || !products) {
      array.tell(length);
      return -100;
    }
    std::uninitialized_value_construct_n(steps_done.data(), sweeps);
    a.clear_free_rows();
    // Sweeps begin in order and end in order. So one that waits has a thread at work on what it waits for,
    // and no two that are under way have the same place for their products.
    parallel_pieces(threads, sweeps, [&](std::int64_t sweep) {
      T* const product = products + sweep % threads * kd;
      for (std::int64_t step = 0; step < a.steps(sweep); ++step) {
        if (sweep > 0) {
          const std::int64_t needed = std::min(step + 3, a.steps(sweep - 1));
          for (backoff wait; steps_done[sweep - 1].load(std::memory_order_acquire) < needed;) wait.pause();
        }
        const real_of<T> beta = a.reduce(sweep, step, product);
        if (step == 0) {
          d[sweep] = a.diagonal(sweep);
          e[sweep] = beta;
        }
        steps_done[sweep].store(step + 1, std::memory_order_release);
      }
    });
  }
  for (std::int64_t i = sweeps; i < n; ++i) {
    d[i] = a.diagonal(i);
    if (i + 1 < n) e[i] = a.off_diagonal(i);
  }
  array.tell(length);
  return 0;
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_BAND(name, T)                                                                            \
  void ozr_lapack_##name(const char* uplo, const int64_t* n, const int64_t* kd, T* ab, const int64_t* ldab, \
                         ozr::real_of<T>* d, ozr::real_of<T>* e, T* work, const int64_t* lwork,             \
                         int64_t* info) {                                                                   \
    *info = ozr::lapack::reduce_band(*uplo, *n, *kd, ab, *ldab, d, e, work, *lwork);                        \
  }
OZR_EXPORT_BAND(ssbrdbn, float)
OZR_EXPORT_BAND(dsbrdbn, double)
OZR_EXPORT_BAND(chbrdbn, ozr_complex8)
OZR_EXPORT_BAND(zhbrdbn, ozr_complex16)
