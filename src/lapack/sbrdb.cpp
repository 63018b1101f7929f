// Reduction of a symmetric or Hermitian band matrix to a real tridiagonal one.
//
// Sweep s clears row s beyond the first element beside the diagonal, in the upper case, or column s. Its
// first step makes a reflector that does so, and applies it from both sides. That fills in a block kd rows
// further down, whose first row the next step clears in turn, and so on to the end of the band.
//
// A step may follow the sweep before it at a distance of three. So a few sweeps go through the band together,
// in tiles of three times as many steps, and the next few sweeps follow two tiles behind. Whichever thread is
// free takes the next tile that is possible. All elements are changed in the same order for any number of
// threads, which so get the same numbers.
//
// Without memory info is -100 and nothing has been changed.

#include "src/lapack/sbrdb.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <mutex>

#include "common/core/blas.h"
#include "common/core/option_letters.h"
#include "common/core/progress.h"
#include "common/core/reflectors.h"
#include "common/core/services.h"
#include "common/share.h"
#include "common/workspace.h"
#include "src/lapack/run_jobs.h"
#include "src/lapack/work_array.h"
#include "src/runtime/budget.h"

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

  // A step of a sweep, with room for kd elements. The answer is what the reflector leaves beside
  // the diagonal.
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

  // Whether the vectors are so short that plain loops end before a call would begin.
  static constexpr std::int64_t most_in_loops = 16;
  bool is_narrow() const { return kd_ <= most_in_loops; }

  bool upper() const { return uplo_ == triangle::upper; }
  // Blocks of the band are matrices whose columns lie ldab - 1 apart.
  T* at(std::int64_t row, std::int64_t column) const { return first_ + row + column * ld_; }
  // Element (i, j) of the upper triangle, or its mirror image.
  T* beside(std::int64_t i, std::int64_t j) const { return upper() ? at(i, j) : at(j, i); }

  reflector make_reflector(std::int64_t line, std::int64_t begin, std::int64_t length) const {
    reflector h{length, beside(line, begin), upper() ? ld_ : 1, T(0), 0};
    if (upper())
      for (std::int64_t i = 0; i < length; ++i) h.v[i * h.stride] = conjugate(h.v[i * h.stride]);
    if (!is_narrow() || !larfg_in_loops(h))
      core::larfg(length, *h.v, h.v + (length > 1 ? h.stride : 0), h.stride, h.tau);
    h.beta = std::real(*h.v);
    *h.v = T(1);
    return h;
  }

  // The same as larfg. False when a sum of squares can't tell the length.
  static bool larfg_in_loops(reflector& h) {
    using R = real_of<T>;
    constexpr R least = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
    const auto square = [](T x) { return std::real(x) * std::real(x) + std::imag(x) * std::imag(x); };
    const T first = *h.v;
    R rest = 0;
    for (std::int64_t i = 1; i < h.length; ++i) rest += square(h.v[i * h.stride]);
    const R sum = rest + square(first);
    if (!(sum > least && sum < 1 / least)) return false;
    if (rest == 0 && std::imag(first) == 0) return true;  // there is nothing to clear
    const R beta = -std::copysign(std::sqrt(sum), std::real(first));
    const T scale = T(1) / (first - beta);
    for (std::int64_t i = 1; i < h.length; ++i) h.v[i * h.stride] *= scale;
    h.tau = (beta - first) / beta;
    *h.v = beta;
    return true;
  }

  // B := B H, for some rows.
  void reflect_right(const reflector& h, std::int64_t rows, T* b, T* product) const {
    if (rows <= 0) return;
    if (is_narrow()) {
      for (std::int64_t i = 0; i < rows; ++i) {
        T sum = 0;
        for (std::int64_t j = 0; j < h.length; ++j) sum += b[i + j * ld_] * h.v[j * h.stride];
        sum *= h.tau;
        for (std::int64_t j = 0; j < h.length; ++j) b[i + j * ld_] -= sum * conjugate(h.v[j * h.stride]);
      }
      return;
    }
    core::gemv(transpose::no, rows, h.length, T(1), b, ld_, h.v, h.stride, T(0), product, 1);
    core::gerc(rows, h.length, -h.tau, product, 1, h.v, h.stride, b, ld_);
  }

  // B := H^H B, for some columns.
  void reflect_left(const reflector& h, std::int64_t columns, T* b, T* product) const {
    if (columns <= 0) return;
    if (is_narrow()) {
      for (std::int64_t j = 0; j < columns; ++j) {
        T* const column = b + j * ld_;
        T sum = 0;
        for (std::int64_t i = 0; i < h.length; ++i) sum += conjugate(h.v[i * h.stride]) * column[i];
        sum *= conjugate(h.tau);
        for (std::int64_t i = 0; i < h.length; ++i) column[i] -= sum * h.v[i * h.stride];
      }
      return;
    }
    core::gemv(transpose::conjugate, h.length, columns, T(1), b, ld_, h.v, h.stride, T(0), product, 1);
    core::gerc(h.length, columns, -conjugate(h.tau), h.v, h.stride, product, 1, b, ld_);
  }

  // B := H^H B H, for a block on the diagonal.
  void reflect_both(const reflector& h, T* b, T* product) const {
    const T minus_tau = -conjugate(h.tau);
    if (is_narrow()) return reflect_both_in_loops(h, minus_tau, b, product);
    core::hemv(uplo_, h.length, b, ld_, h.v, h.stride, product);
    const T half = T(0.5) * minus_tau * core::dotc(h.length, h.v, h.stride, product, 1);
    core::axpy(h.length, half, h.v, h.stride, product, 1);
    core::her2(uplo_, h.length, minus_tau, h.v, h.stride, product, b, ld_);
  }

  void reflect_both_in_loops(const reflector& h, T minus_tau, T* b, T* product) const {
    const auto v = [&](std::int64_t i) { return h.v[i * h.stride]; };
    // Calls visit(i, j, element) for the stored triangle.
    const auto for_each = [&](const auto& visit) {
      for (std::int64_t j = 0; j < h.length; ++j)
        for (std::int64_t i = upper() ? 0 : j, end = upper() ? j + 1 : h.length; i < end; ++i)
          visit(i, j, b[i + j * ld_]);
    };
    std::fill_n(product, h.length, T(0));
    for_each([&](std::int64_t i, std::int64_t j, T element) {
      product[i] += element * v(j);
      if (i != j) product[j] += conjugate(element) * v(i);
    });
    T half = 0;
    for (std::int64_t i = 0; i < h.length; ++i) half += conjugate(v(i)) * product[i];
    half *= T(0.5) * minus_tau;
    for (std::int64_t i = 0; i < h.length; ++i) product[i] += half * v(i);
    for_each([&](std::int64_t i, std::int64_t j, T& element) {
      element += minus_tau * v(i) * conjugate(product[j]) + conjugate(minus_tau * v(j)) * product[i];
      if (i == j) element = std::real(element);
    });
  }

  const triangle uplo_;
  const std::int64_t n_, kd_, ld_;
  T* const first_;  // element (0, 0)
};

// Hands out the steps of all sweeps in tiles. Sweep i of a group does step t at time t + 3 i, so that its
// step depends on earlier times alone; a tile has 3 times for each sweep of a full group. It needs the tile
// before it and, of the group before, the tiles up to the one after its own number.
template <class T>
class tile_progress {
 public:
  struct job {
    std::int64_t thread, group = -1, tile;
  };

  tile_progress(const band<T>& a, std::int64_t together)
      : a_(a), together_(together), count_((a.sweeps() - 1) / together + 1), groups_(count_) {
    if (groups_) std::uninitialized_value_construct_n(groups_.data(), count_);
  }
  // False when the memory was refused.
  explicit operator bool() const { return static_cast<bool>(groups_); }

  // Groups are two tiles behind one another, so the band has room for so many.
  std::int64_t most_threads() const { return std::max<std::int64_t>(tiles(0) / 2, 1); }

  // Takes back the thread's finished tile and hands out the next, of the same group if that is possible.
  core::job_answer next(std::int64_t thread, job& mine) {
    const std::lock_guard guard(lock_);
    if (mine.group >= 0) {
      group& own = groups_[mine.group];
      own.busy = false;
      ++own.done;
      while (first_ < count_ && groups_[first_].done == tiles(first_)) ++first_;
      if (is_ready(mine.group)) return take(thread, mine.group, mine);
    }
    mine.group = -1;
    if (first_ == count_) return core::job_answer::all_done;
    // Behind a group that hasn't begun nothing is ready.
    for (std::int64_t number = first_; number < count_; ++number) {
      if (is_ready(number)) return take(thread, number, mine);
      if (groups_[number].done == 0) break;
    }
    return core::job_answer::none_ready;
  }

  // Calls visit(sweep, step) in an order that is possible.
  template <class Visit>
  void for_each_step(const job& of, const Visit& visit) const {
    const range own = sweeps(of.group);
    for (std::int64_t time = 3 * together_ * of.tile; time < 3 * together_ * (of.tile + 1); ++time) {
      for (std::int64_t sweep = own.begin; sweep < own.end; ++sweep) {
        const std::int64_t step = time - 3 * (sweep - own.begin);
        if (step >= 0 && step < a_.steps(sweep)) visit(sweep, step);
      }
    }
  }

 private:
  struct group {
    std::int64_t done;  // tiles
    bool busy;
  };

  range sweeps(std::int64_t number) const {
    return {number * together_, std::min((number + 1) * together_, a_.sweeps())};
  }
  std::int64_t tiles(std::int64_t number) const {
    const range own = sweeps(number);
    return (a_.steps(own.begin) + 3 * (own.size() - 1) - 1) / (3 * together_) + 1;
  }
  bool is_ready(std::int64_t number) const {
    const group& g = groups_[number];
    if (g.busy || g.done == tiles(number)) return false;
    return number == 0 || groups_[number - 1].done >= std::min(g.done + 2, tiles(number - 1));
  }
  core::job_answer take(std::int64_t thread, std::int64_t number, job& mine) {
    groups_[number].busy = true;
    mine = {thread, number, groups_[number].done};
    return core::job_answer::take;
  }

  const band<T>& a_;
  const std::int64_t together_, count_;
  const workspace<group> groups_;
  std::int64_t first_ = 0;  // group that isn't finished
  core::mutex lock_;
};

}  // namespace

template <class T>
std::int64_t reduce_band(char uplo, std::int64_t n, std::int64_t kd, T* ab, std::int64_t ldab, real_of<T>* d,
                         real_of<T>* e, T* work, std::int64_t lwork, std::int64_t sweeps_together) {
  work_array<T> array(work, lwork);
  if (!core::triangles.have(uplo)) return -1;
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
    constexpr std::int64_t long_enough = 56;  // sweeps times diagonals that make a tile worth its start
    tile_progress<T> progress(a, sweeps_together > 0 ? sweeps_together : long_enough / kd + 1);
    T* const products = progress ? array.take(length) : nullptr;
    if (!products) {
      array.tell(length);
      return -100;
    }
    a.clear_free_rows();
    const auto do_tile = [&](const typename tile_progress<T>::job& job) {
      progress.for_each_step(job, [&](std::int64_t sweep, std::int64_t step) {
        const real_of<T> beta = a.reduce(sweep, step, products + job.thread * kd);
        if (step > 0) return;
        d[sweep] = a.diagonal(sweep);
        e[sweep] = beta;
      });
      return true;
    };
    static_cast<void>(run_jobs(std::min(threads, progress.most_threads()), progress, do_tile));
  }
  for (std::int64_t i = sweeps; i < n; ++i) {
    d[i] = a.diagonal(i);
    if (i + 1 < n) e[i] = a.off_diagonal(i);
  }
  array.tell(length);
  return 0;
}

}  // namespace ozr::lapack

#define OZR_EXPORT_BAND(name, T)                                                                            \
  template decltype(ozr::lapack::reduce_band<T>) ozr::lapack::reduce_band<T>;                               \
  void ozr_lapack_##name(const char* uplo, const int64_t* n, const int64_t* kd, T* ab, const int64_t* ldab, \
                         ozr::real_of<T>* d, ozr::real_of<T>* e, T* work, const int64_t* lwork,             \
                         int64_t* info) {                                                                   \
    *info = ozr::lapack::reduce_band(*uplo, *n, *kd, ab, *ldab, d, e, work, *lwork);                        \
  }
OZR_EXPORT_BAND(ssbrdbn, float)
OZR_EXPORT_BAND(dsbrdbn, double)
OZR_EXPORT_BAND(chbrdbn, ozr_complex8)
OZR_EXPORT_BAND(zhbrdbn, ozr_complex16)
