// Eigenvectors of a real symmetric tridiagonal matrix by inverse iteration, for eigenvalues that are known.
//
// Solves with the shifted matrix turn a random vector towards the eigenvector. Those of close eigenvalues
// would all turn the same way, so each is kept orthogonal to the ones before it in its group. All on the
// calling thread.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "common/core/blas.h"
#include "common/core/eigen.h"
#include "common/share.h"

namespace ozr {

template <class T>
class inverse_iteration {
 public:
  // `work` has 5 n elements and `pivots` n. The elements of a vector in Z are `step` numbers apart.
  inverse_iteration(std::int64_t n, const T* d, const T* e, T* z, std::int64_t step, std::int64_t ldz,
                    T* work, std::int64_t* pivots)
      : d_(d),
        e_(e),
        z_(z),
        step_(step),
        ldz_(ldz),
        x_(work),
        above_(work + n),
        below_(work + 2 * n),
        diagonal_(work + 3 * n),
        second_(work + 4 * n),
        pivots_(pivots) {}

  // The next block of the matrix.
  void begin(range rows) {
    rows_ = rows;
    norm_ = 0;
    for (std::int64_t i = rows.begin; i < rows.end; ++i) {
      T sum = std::abs(d_[i]);
      if (i > rows.begin) sum += std::abs(e_[i - 1]);
      if (i + 1 < rows.end) sum += std::abs(e_[i]);
      norm_ = std::max(norm_, sum);
    }
    first_vector_ = true;
  }

  // Computes vector j, for the next eigenvalue of the block. False when it didn't converge.
  bool find(std::int64_t j, T eigenvalue) {
    const std::int64_t size = rows_.size();
    if (size == 1) {
      *vector(j) = T(1);
      return true;
    }
    // Equal eigenvalues are moved apart a little, or the solves would all give the same vector.
    const T apart = 10 * std::abs(epsilon * eigenvalue);
    if (!first_vector_ && eigenvalue - last_eigenvalue_ < apart) eigenvalue = last_eigenvalue_ + apart;
    if (first_vector_ || std::abs(eigenvalue - last_eigenvalue_) > T(0.001) * norm_) group_ = j;
    first_vector_ = false;
    last_eigenvalue_ = eigenvalue;

    const bool converged = iterate(j, eigenvalue);
    const T largest = x_[core::iamax(size, x_, 1) - 1];
    const T length = core::nrm2(size, x_, 1);
    core::scal(size, (largest < 0 ? T(-1) : T(1)) / length, x_, 1);
    for (std::int64_t i = 0; i < size; ++i) vector(j)[i * step_] = x_[i];
    return converged;
  }

 private:
  static constexpr T epsilon = std::numeric_limits<T>::epsilon();
  static constexpr int most_iterations = 5;  // for a vector
  static constexpr int least_successes = 3;
  static constexpr int most_moves = 5;  // of an eigenvalue that looks like others

  bool iterate(std::int64_t j, T eigenvalue) {
    const std::int64_t size = rows_.size();
    const T large_enough = std::sqrt(T(0.1) / static_cast<T>(size));
    constexpr T most_growth = std::pow(std::numeric_limits<T>::max(), T(0.6));
    core::larnv(core::distribution::uniform, seed_, size, x_);
    factor(eigenvalue);

    T least_pivot = 0;
    int successes = 0, moves = 0;
    for (int iteration = 0; iteration < most_iterations; ++iteration) {
      // The last pivot tells how far the eigenvalue may be off. Where it tells nothing, a large x would soon overflow.
      const T last = std::clamp(std::abs(diagonal_[size - 1]), epsilon, T(0.001));
      const T scale = static_cast<T>(size) * norm_ * last / largest();
      core::scal(size, scale, x_, 1);
      core::lagts(size, diagonal_, above_, below_, second_, pivots_, x_, least_pivot);
      const T whole = largest();
      leave_others(j);
      const T left = j > group_ ? largest() : whole;
      if (left < T(0.7) * whole) leave_others(j);  // with what rounding left of them
      // Where rounding errors hide how this eigenvalue differs from others, solves give a vector of theirs, and
      // little but rounding errors is left; or solves leave the range of numbers. A little further off, all vectors of
      // such eigenvalues grow alike.
      const T least_left = iteration > 0 ? T(0.1) : 100 * epsilon;
      if (moves < most_moves && (!(whole <= most_growth) || left < least_left * whole)) {
        core::larnv(core::distribution::uniform, seed_, size, x_);
        factor(eigenvalue + 3 * ++moves * epsilon * norm_);
        iteration = -1;
        successes = 0;
        continue;
      }
      const bool success = left >= large_enough;
      if (success && ++successes == least_successes) return true;
    }
    return false;
  }

  // Takes the vectors of close eigenvalues out of x.
  void leave_others(std::int64_t j) {
    for (std::int64_t i = group_; i < j; ++i) {
      const T* const other = vector(i);
      core::axpy(rows_.size(), -core::dot(rows_.size(), x_, 1, other, step_), other, step_, x_, 1);
    }
  }

  void factor(T shift) {
    const std::int64_t size = rows_.size();
    std::copy_n(d_ + rows_.begin, size, diagonal_);
    std::copy_n(e_ + rows_.begin, size - 1, above_);
    std::copy_n(e_ + rows_.begin, size - 1, below_);
    core::lagtf(size, diagonal_, shift, above_, below_, second_, pivots_);
  }

  T* vector(std::int64_t j) const { return z_ + step_ * (rows_.begin + j * ldz_); }
  T largest() const { return std::abs(x_[core::iamax(rows_.size(), x_, 1) - 1]); }

  const T *const d_, *const e_;
  T* const z_;
  const std::int64_t step_, ldz_;
  T *const x_, *const above_, *const below_, *const diagonal_, *const second_;
  std::int64_t* const pivots_;
  std::int64_t seed_[4] = {1, 1, 1, 1};
  range rows_;
  T norm_ = 0;
  bool first_vector_ = true;
  T last_eigenvalue_ = 0;
  std::int64_t group_ = 0;  // the first vector of those with close eigenvalues
};

// The position of the first argument of stein that is invalid, or 0.
template <class T>
std::int64_t invalid_argument(std::int64_t n, std::int64_t m, const T* w, const std::int64_t* iblock,
                              std::int64_t ldz) {
  if (n < 0) return 1;
  if (m < 0 || m > n) return 4;
  if (ldz < std::max<std::int64_t>(n, 1)) return 9;
  for (std::int64_t j = 1; j < m; ++j) {
    if (iblock[j] < iblock[j - 1]) return 6;
    if (iblock[j] == iblock[j - 1] && w[j] < w[j - 1]) return 5;
  }
  return 0;
}

// The vectors of m eigenvalues, which stand block by block, in real or complex numbers. The answer is the number of those
// that didn't converge; their places, counted from 1, come into `ifail`.
template <class R, class T>
std::int64_t find_eigenvectors(std::int64_t n, const R* d, const R* e, std::int64_t m, const R* w,
                               const std::int64_t* iblock, const std::int64_t* isplit, T* z, std::int64_t ldz,
                               R* work, std::int64_t* iwork, std::int64_t* ifail) {
  if (n == 1) {
    std::fill_n(z, m, T(1));
    return 0;
  }
  for (std::int64_t j = 0; j < m; ++j) std::fill_n(z + j * ldz, n, T(0));
  inverse_iteration<R> iteration(n, d, e, reinterpret_cast<R*>(z), sizeof(T) / sizeof(R), ldz, work, iwork);
  std::int64_t failures = 0;
  for (std::int64_t j = 0; j < m; ++j) {
    const std::int64_t block = iblock[j] - 1;
    if (block < 0) continue;  // so bisection marks values that didn't converge: their vectors are 0
    if (j == 0 || iblock[j] != iblock[j - 1])
      iteration.begin({block == 0 ? 0 : isplit[block - 1], isplit[block]});
    if (!iteration.find(j, w[j])) ifail[failures++] = j + 1;
  }
  return failures;
}

}  // namespace ozr
