// A Krylov decomposition Op V = V H + v b', which grows by a column at a time and can be cut back to the part
// that matters. V and the next vector v are orthonormal in the operator's inner product.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <limits>

#include "common/core/eigen.h"
#include "src/eigen/basis.h"
#include "src/eigen/linear_operator.h"

namespace ozr::eigen {

struct random_source {
  core::distribution distribution;
  std::array<std::int64_t, 4> seed;

  template <class T>
  void fill(T* x, std::int64_t n) {
    core::larnv(distribution, seed.data(), n, x);
  }
};

inline constexpr random_source start_vectors = {core::distribution::uniform, {1254, 234, 154, 2001}};

template <class T>
class krylov_decomposition {
 public:
  // The capacity is at most the operator's order.
  krylov_decomposition(linear_operator<T>& op, std::int64_t capacity, random_source random)
      : op_(op),
        ld_(capacity + 1),
        random_(random),
        basis_(op.order, capacity + 1),
        h_(workspace<T>::zeroed(ld_ * capacity)),
        dropped_(workspace<T>::zeroed(ld_)),
        scratch_(2 * ld_) {}

  explicit operator bool() const { return basis_ && h_ && dropped_ && scratch_; }
  std::int64_t size() const { return size_; }
  std::int64_t capacity() const { return ld_ - 1; }
  basis<T>& vectors() { return basis_; }

  // Copies H into a matrix without gaps.
  void copy_projection(T* h) const {
    for (std::int64_t j = 0; j < size_; ++j) std::copy_n(&h_at(0, j), size_, h + j * size_);
  }

  // The residual of the Ritz vector V y, for an eigenvector y of H of length 1.
  T residual_of(const T* y) const { return std::abs(coupling() * y[size_ - 1]); }
  // What that leaves out since the work has gone on from other vectors.
  T dropped_residual_of(const T* y) const { return core::dot(size_, dropped_.data(), 1, y, 1); }

  // A lower bound of the operator's norm.
  T largest_coefficient() const { return largest_; }
  // What rounding errors may come to in values and residuals.
  T noise() const { return 100 * epsilon * largest_; }

  status start() { return draw_next_vector(); }

  // Goes on from another random vector, as if a cut had left an invariant subspace.
  status start_anew() {
    for (std::int64_t j = 0; j < size_; ++j)
      dropped_[j] = std::hypot(dropped_[j], std::exchange(h_at(size_, j), T{0}));
    return draw_next_vector();
  }

  // Whether what is orthogonal to the basis has no eigenvalue beyond the bound, by the Lanczos method from another random
  // vector. If it has, or if so many steps don't tell, the decomposition goes on from where they led.
  //
  // A step multiplies the first vector by a polynomial, whose value at the bound follows from the coefficients. The part
  // of an eigenvector beyond the bound grows by that much at least, but no part of a unit vector is larger than 1. So
  // whatever hasn't shown had next to no part in the first vector, where most have 1 / sqrt(order).
  status search_rest(T bound, spectrum_end end, std::int64_t most_steps, bool& is_empty) {
    const double next_to_none = 0.001 / std::sqrt(static_cast<double>(op_.order));
    if (const status done = start_anew(); done != status::success) return done;
    T growth = 1, coupled = 0;  // in the last step; growth turns negative once a value lies beyond
    double largest_part = 1;
    for (std::int64_t steps = 0; largest_part > next_to_none && steps < most_steps; ++steps) {
      if (size_ == kept_ + 2) forget_columns(1);
      if (const status done = step(); done != status::success) return done;
      const std::int64_t j = size_ - 1;
      const T distance = end == spectrum_end::largest ? bound - h_at(j, j) : h_at(j, j) - bound;
      growth = distance - coupled / growth * h_at(j - 1, j);  // products may leave the range
      coupled = coupling();
      largest_part = coupled == 0 ? 0 : largest_part * coupled / growth;
    }
    is_empty = growth >= 0 && largest_part <= next_to_none;
    forget_columns(size_ - kept_);
    return status::success;
  }

  // Takes the next vector into the basis, and makes a new one.
  status step() {
    const std::int64_t j = size_++;
    if (const status done = op_.apply(basis_.column(j), basis_.column(size_), 1); done != status::success) {
      return done;
    }
    // With a symmetric operator all but two coefficients are rounding errors, except right after a cut.
    const bool has_three_terms = op_.symmetric_in() != symmetry::none && j > kept_;
    T& length = h_at(size_, j);
    if (const status done = orthonormalise(has_three_terms ? j - 1 : 0, &h_at(0, j), length);
        done != status::success) {
      return done;
    }
    for (std::int64_t i = 0; i <= size_; ++i) largest_ = std::max(largest_, std::abs(h_at(i, j)));
    // A breakdown. Dropping any more than a rounding error would pass wrong values off as converged.
    if (length > epsilon * largest_ && size_ < op_.order) return status::success;
    length = 0;
    return size_ < op_.order ? draw_next_vector() : status::success;
  }

  // Keeps V Q for the first `kept` Schur vectors Q of H. `form` is the Schur form. Both have no gaps.
  status cut(std::int64_t kept, const T* q, const T* form) {
    if (!basis_.rotate(size_, kept, q)) return status::no_memory;
    const T last_coupling = coupling();
    std::fill(h_.begin(), h_.end(), T{0});
    for (std::int64_t j = 0; j < kept; ++j) {
      std::copy_n(form + j * size_, kept, &h_at(0, j));
      h_at(kept, j) = last_coupling * q[j * size_ + size_ - 1];
      scratch_[j] = core::dot(size_, dropped_.data(), 1, q + j * size_, 1);
    }
    std::copy_n(scratch_.data(), kept, dropped_.data());
    std::fill(dropped_.begin() + kept, dropped_.end(), T{0});
    size_ = kept_ = kept;
    return status::success;
  }

  // Makes the vectors that a cut has left orthonormal again, and forms H anew from them. Each cut leads both a
  // rounding error away from the operator.
  status renew() {
    T length = 0;
    for (size_ = 0; size_ <= kept_; ++size_) {
      status done = weigh(basis_.column(size_));
      if (done == status::success) done = orthonormalise(0, scratch_.data() + ld_, length);
      if (done != status::success) return done;
    }
    size_ = kept_;
    T* const image = basis_.column(kept_ + 1);
    for (std::int64_t j = 0; j < kept_; ++j) {
      if (const status done = op_.apply(basis_.column(j), image, 1); done != status::success) return done;
      basis_.coefficients({0, kept_ + 1}, weighted(image), &h_at(0, j));
    }
    return status::success;
  }

 private:
  static constexpr T epsilon = std::numeric_limits<T>::epsilon();

  T& h_at(std::int64_t i, std::int64_t j) const { return h_[j * ld_ + i]; }
  T coupling() const { return h_at(size_, size_ - 1); }
  bool is_weighted() const { return op_.symmetric_in() == symmetry::weighted; }
  const T* weighted(const T* w) const { return is_weighted() ? op_.weighted(w) : w; }
  status weigh(const T* w) { return is_weighted() ? op_.weigh(w) : status::success; }

  // The first ones behind the last cut. H is left to later steps.
  void forget_columns(std::int64_t count) {
    for (std::int64_t j = kept_ + count; j <= size_; ++j) basis_.copy(j, j - count);
    size_ -= count;
  }

  status draw_next_vector() {
    T* const w = basis_.column(size_);
    random_.fill(w, op_.order);
    T length = 0;
    status done = weigh(w);
    if (done == status::success) done = orthonormalise(0, scratch_.data() + ld_, length);
    return done == status::success && length == 0 ? status::failed : done;
  }

  // Makes the column w behind the basis a unit vector that is orthogonal to it: old w = V h + length new w.
  // The first pass of Gram-Schmidt takes the columns from `first` on, the second all. A length of 0 means
  // that nothing of w was left.
  status orthonormalise(std::int64_t first, T* h, T& length) {
    T* const w = basis_.column(size_);
    T* const rest = scratch_.data();
    const range near = {first, size_}, all = {0, size_};
    std::fill_n(h, first, T{0});
    basis_.coefficients(near, weighted(w), h + first);
    if (is_weighted()) {
      basis_.subtract(near, h + first, w);
      if (const status done = weigh(w); done != status::success) return done;
      basis_.coefficients(all, weighted(w), rest);
    } else {
      basis_.project(near, h + first, w, all, rest);
    }
    length = 1;
    // A pass that takes away more than it leaves has left its own rounding errors, and needs another
    // behind it.
    for (int pass = 2; pass <= 3; ++pass) {
      core::axpy(size_, length, rest, 1, h, 1);
      T left = basis_.subtract(all, rest, w);
      if (left == 0) break;
      if (const status done = normalise(w, left); done != status::success) return done;
      length *= left;
      if (left >= core::nrm2(size_, rest, 1)) return status::success;
      if (const status done = weigh(w); done != status::success) return done;
      basis_.coefficients(all, weighted(w), rest);
    }
    length = 0;
    return status::success;
  }

  // `length` comes in as the plain one and leaves as that of the inner product, which is formed from a vector
  // of length 1 so that no square leaves the range.
  status normalise(T* w, T& length) {
    basis_.divide(w, length);
    if (is_weighted()) {
      if (const status done = weigh(w); done != status::success) return done;
      T square = 0;
      basis_.coefficients({size_, size_ + 1}, weighted(w), &square);
      basis_.divide(w, std::sqrt(square));
      length *= std::sqrt(square);
    }
    return std::isfinite(length) ? status::success : status::failed;
  }

  linear_operator<T>& op_;
  std::int64_t ld_;  // of H, whose row behind the last holds b'
  random_source random_;
  basis<T> basis_;
  workspace<T> h_;
  workspace<T> dropped_;  // what b' held of each column when the work went on from another vector
  workspace<T> scratch_;
  std::int64_t size_ = 0;
  std::int64_t kept_ = 0;  // by the last cut
  T largest_ = 0;
};

}  // namespace ozr::eigen
