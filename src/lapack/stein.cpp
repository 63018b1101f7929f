// Eigenvectors of a real symmetric tridiagonal matrix by inverse iteration, for eigenvalues that are known.
//
// Solves with the shifted matrix turn a random vector towards the eigenvector. Those of close eigenvalues
// would all turn the same way, so each is kept orthogonal to the ones before it in its group. All on the
// calling thread.

#include <algorithm>
#include <cmath>
#include <limits>

#include "common/core/blas.h"
#include "common/core/eigen.h"
#include "common/core/lapack.h"
#include "common/share.h"
#include "src/lapack/invalid.h"

namespace ozr::lapack {
namespace {

constexpr int most_iterations = 5;  // for a vector
constexpr int least_successes = 3;

template <class T>
class inverse_iteration {
 public:
  // `work` has 5 n elements and `pivots` n.
  inverse_iteration(std::int64_t n, const T* d, const T* e, T* z, std::int64_t ldz, T* work,
                    std::int64_t* pivots)
      : d_(d),
        e_(e),
        z_(z),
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
      z_[rows_.begin + j * ldz_] = T(1);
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
    std::copy_n(x_, size, z_ + rows_.begin + j * ldz_);
    return converged;
  }

 private:
  static constexpr T epsilon = std::numeric_limits<T>::epsilon();

  bool iterate(std::int64_t j, T eigenvalue) {
    const std::int64_t size = rows_.size();
    const T large_enough = std::sqrt(T(0.1) / static_cast<T>(size));
    core::larnv(core::distribution::uniform, seed_, size, x_);
    std::copy_n(d_ + rows_.begin, size, diagonal_);
    std::copy_n(e_ + rows_.begin, size - 1, above_);
    std::copy_n(e_ + rows_.begin, size - 1, below_);
    core::lagtf(size, diagonal_, eigenvalue, above_, below_, second_, pivots_);

    T least_pivot = 0;
    int successes = 0;
    for (int iteration = 0; iteration < most_iterations; ++iteration) {
      const T largest = std::abs(x_[core::iamax(size, x_, 1) - 1]);
      const T scale =
          static_cast<T>(size) * norm_ * std::max(epsilon, std::abs(diagonal_[size - 1])) / largest;
      core::scal(size, scale, x_, 1);
      core::lagts(size, diagonal_, above_, below_, second_, pivots_, x_, least_pivot);
      for (std::int64_t i = group_; i < j; ++i) {
        const T* const other = z_ + rows_.begin + i * ldz_;
        core::axpy(size, -core::dot(size, x_, 1, other, 1), other, 1, x_, 1);
      }
      const bool success = std::abs(x_[core::iamax(size, x_, 1) - 1]) >= large_enough;
      if (success && ++successes == least_successes) return true;
    }
    return false;
  }

  const T *const d_, *const e_;
  T* const z_;
  const std::int64_t ldz_;
  T *const x_, *const above_, *const below_, *const diagonal_, *const second_;
  std::int64_t* const pivots_;
  std::int64_t seed_[4] = {1, 1, 1, 1};
  range rows_;
  T norm_ = 0;
  bool first_vector_ = true;
  T last_eigenvalue_ = 0;
  std::int64_t group_ = 0;  // the first vector of those with close eigenvalues
};

// The position of the first argument that is invalid, or 0.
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

// The answer is `info`.
template <class T>
std::int64_t stein(std::int64_t n, const T* d, const T* e, std::int64_t m, const T* w,
                   const std::int64_t* iblock, const std::int64_t* isplit, T* z, std::int64_t ldz, T* work,
                   std::int64_t* iwork, std::int64_t* ifail) {
  std::fill_n(ifail, std::max<std::int64_t>(m, 0), 0);
  if (const std::int64_t position = invalid_argument(n, m, w, iblock, ldz))
    return refuse<T>("STEIN", position);
  if (n == 1) {
    std::fill_n(z, m, T(1));
    return 0;
  }
  for (std::int64_t j = 0; j < m; ++j) std::fill_n(z + j * ldz, n, T(0));
  inverse_iteration<T> iteration(n, d, e, z, ldz, work, iwork);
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

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_STEIN(p, T)                                                                       \
  void ozr_lapack_##p##stein(const int64_t* n, const T* d, const T* e, const int64_t* m, const T* w, \
                             const int64_t* iblock, const int64_t* isplit, T* z, const int64_t* ldz, \
                             T* work, int64_t* iwork, int64_t* ifail, int64_t* info) {               \
    *info = ozr::lapack::stein(*n, d, e, *m, w, iblock, isplit, z, *ldz, work, iwork, ifail);        \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT_STEIN)
