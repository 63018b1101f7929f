// Singular values and vectors of a matrix.
//
// For some of them, bdsvdx and gesvdx search an interval around those that are wanted. Where values repeat or lie near 0
// there are more in it, and LAPACK keeps the wrong ones, leaves columns of the vectors unset, writes behind its arrays, or
// returns vectors that aren't orthogonal. So all values are found, and those that are wanted get vectors.
#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"
#include "platform/core/openblas/lapack/matrices.h"

namespace {

using namespace ozr;
using namespace ozr_core;

template <class T>
struct bidiagonal {
  const char* uplo;
  int64_t n;
  const T *d, *e;
};

// LAPACK's routine for one real type or the other.
template <class T>
constexpr auto* choose(auto* single, auto* twice) {
  if constexpr (std::is_same_v<T, float>)
    return single;
  else
    return twice;
}

// Vectors from the place `first` on, by inverse iteration. The tridiagonal matrix that has zeros on its diagonal and d1, e1,
// d2, ... beside it has the eigenvalues s and -s, and the elements of v and u take turns in its vectors. Where s is small,
// these may be a mixture of both, and the answer is false. Bisection needs a matrix of moderate size.
template <class T>
bool iterate(const bidiagonal<T>& b, T largest, int64_t first, int64_t count, T* z, int64_t ldz, T* spare,
             T* work, int64_t* iwork) {
  const int64_t order = 2 * b.n, from = first + 1, to = first + count;
  const T unused = 0, tolerance = 2 * std::numeric_limits<T>::min();
  T* const beside = work + order;
  std::fill_n(work, 2 * order, T(0));
  for (int64_t i = 0; i < b.n; ++i) beside[2 * i] = b.d[i] / largest;
  for (int64_t i = 0; i < b.n - 1; ++i) beside[2 * i + 1] = b.e[i] / largest;
  int64_t found = 0, info = 0;
  choose<T>(ozr_lapack_sstevx, ozr_lapack_dstevx)("V", "I", &order, work, beside, &unused, &unused, &from,
                                                  &to, &tolerance, &found, spare, z, &ldz, beside + order,
                                                  iwork + order, iwork, &info);
  if (info != 0 || found != count) return false;
  for (T* column = z; column != z + count * ldz; column += ldz) {
    std::copy_n(column, order, work);
    for (const bool is_u : {false, true}) {
      T squares = 0;
      for (int64_t i = is_u; i < order; i += 2) squares += work[i] * work[i];
      if (!(squares > T(0.1))) return false;
      const T scale = (is_u ? 1 : -1) / std::sqrt(squares);
      T* const part = column + (is_u == is_letter(*b.uplo, 'U') ? 0 : b.n);
      for (int64_t i = 0; i < b.n; ++i) part[i] = scale * work[2 * i + is_u];
    }
  }
  const T most = 8 * b.n * std::numeric_limits<T>::epsilon();
  return are_orthogonal(b.n, count, z, ldz, most) && are_orthogonal(b.n, count, z + b.n, ldz, most);
}

// The same out of all vectors.
template <class T>
int64_t select(const bidiagonal<T>& b, int64_t first, int64_t count, T* z, int64_t ldz, T* work,
               int64_t* iwork) {
  const int64_t n = b.n, square = n * n;
  const workspace<T> vectors(5 * square + 4 * n);
  if (!vectors) return core::kernel_failed;
  T *const u = vectors.data(), *const vt = u + square, *const unused = nullptr;
  std::copy_n(b.d, n, work);
  std::copy_n(b.e, n - 1, work + n);
  int64_t info = 0;
  choose<T>(ozr_lapack_sbdsdc, ozr_lapack_dbdsdc)(b.uplo, "I", &n, work, work + n, u, &n, vt, &n, unused,
                                                  nullptr, vt + square, iwork, &info);
  for (int64_t k = 0; k < count; ++k)
    for (int64_t i = 0; i < n; ++i) {
      z[i + k * ldz] = u[i + (first + k) * n];
      z[i + n + k * ldz] = vt[first + k + i * n];
    }
  return info;
}

// The routine's own work, with arguments that it takes. The result is its info.
template <class T>
int64_t find(const bidiagonal<T>& b, const char* jobz, const char* range, const T* vl, const T* vu,
             const int64_t* il, const int64_t* iu, int64_t& ns, T* s, T* z, int64_t ldz, T* work,
             int64_t* iwork) {
  const int64_t n = b.n, none = 0, one = 1;
  const workspace<T> values(3 * n);
  if (!values) return core::kernel_failed;
  T *const spare = values.data() + n, *const unused = nullptr;
  std::copy_n(b.d, n, values.data());
  std::copy_n(b.e, n - 1, spare);
  int64_t info = 0;
  choose<T>(ozr_lapack_sbdsqr, ozr_lapack_dbdsqr)(b.uplo, &n, &none, &none, &none, values.data(), spare,
                                                  unused, &one, unused, &one, unused, &one, work, &info);
  if (info != 0) return 2 * n + 1;

  // LAPACK gives two that are alike in either order. An interval contains its lower end.
  std::sort(values.data(), spare, std::greater<T>());
  const auto count_above = [&](auto is_above) {
    return std::partition_point(values.data(), spare, is_above) - values.data();
  };
  int64_t first = 0, end = n;
  if (is_letter(*range, 'I')) {
    first = *il - 1;
    end = *iu;
  } else if (is_letter(*range, 'V')) {
    first = count_above([=](T value) { return value >= *vu; });
    end = count_above([=](T value) { return value >= *vl; });
  }
  ns = end - first;
  std::copy_n(values.data() + first, ns, s);
  if (ns == 0 || !is_letter(*jobz, 'V')) return 0;
  const bool is_iterated =
      ns <= n / 16 && values[0] > 0 && iterate(b, values[0], first, ns, z, ldz, spare, work, iwork);
  if (!is_iterated) info = select(b, first, ns, z, ldz, work, iwork);
  std::fill_n(iwork, ns, 0);
  return info;
}

constinit thread_local int64_t failure = 0;  // of this thread's last bdsvdx, which gesvdx forgets

}  // namespace

#define OZR_SOME_OF_A_BIDIAGONAL(p, T)                                                                   \
  OZR_ORIGINAL(p##bdsvdx)                                                                                \
  void __wrap_##p##bdsvdx_(const char* uplo, const char* jobz, const char* range, const int64_t* n,      \
                           const T* d, const T* e, const T* vl, const T* vu, const int64_t* il,          \
                           const int64_t* iu, int64_t* ns, T* s, T* z, const int64_t* ldz, T* work,      \
                           int64_t* iwork, int64_t* info) {                                              \
    const bool has_vectors = is_letter(*jobz, 'V');                                                      \
    const bool is_refused = !(is_letter(*uplo, 'U') || is_letter(*uplo, 'L')) ||                         \
                            !(has_vectors || is_letter(*jobz, 'N')) ||                                   \
                            !(is_letter(*range, 'V')   ? *vl >= 0 && *vl < *vu                           \
                              : is_letter(*range, 'I') ? *il >= 1 && *il <= *iu && *iu <= *n             \
                                                       : is_letter(*range, 'A')) ||                      \
                            *ldz < (has_vectors ? 2 * *n : 1);                                           \
    if (*n <= 0 || is_refused)                                                                           \
      return call(__real_##p##bdsvdx_, uplo, jobz, range, n, d, e, vl, vu, il, iu, ns, s, z, ldz, work,  \
                  iwork, info);                                                                          \
    *ns = 0;                                                                                             \
    *info = failure = find({uplo, *n, d, e}, jobz, range, vl, vu, il, iu, *ns, s, z, *ldz, work, iwork); \
  }
OZR_FOR_REAL_TYPES(OZR_SOME_OF_A_BIDIAGONAL)

// gesvdx scales a matrix whose elements are all very small, or some very large, but not the ends of an interval.
#define OZR_SOME_OF_A_MATRIX(p, T, ...)                                                                     \
  OZR_ORIGINAL(p##gesvdx)                                                                                   \
  void __wrap_##p##gesvdx_(                                                                                 \
      const char* jobu, const char* jobvt, const char* range, const int64_t* m, const int64_t* n, T* a,     \
      const int64_t* lda, const real_of<T>* vl, const real_of<T>* vu, const int64_t* il, const int64_t* iu, \
      int64_t* ns, real_of<T>* s, T* u, const int64_t* ldu, T* vt, const int64_t* ldvt, T* work,            \
      const int64_t* lwork, __VA_OPT__(real_of<T>* __VA_ARGS__, ) int64_t* iwork, int64_t* info) {          \
    const bool is_idle = !is_letter(*range, 'V') || std::min({*m, *n, *lwork}) <= 0 || *lda < *m;           \
    const real_of<T> largest = is_idle ? 0 : core::largest(*m, *n, a, *lda),                                \
                     least = std::sqrt(std::numeric_limits<real_of<T>>::min()) /                            \
                             std::numeric_limits<real_of<T>>::epsilon(),                                    \
                     unit = largest > 0 ? std::clamp(largest, least, 1 / least) / largest : 1;              \
    const auto ends = ends_in_unit(unit, range, vl, vu);                                                    \
    failure = 0;                                                                                            \
    call(__real_##p##gesvdx_, jobu, jobvt, range, m, n, a, lda, &ends[0], &ends[1], il, iu, ns, s, u, ldu,  \
         vt, ldvt, work, lwork, __VA_OPT__(__VA_ARGS__, ) iwork, info);                                     \
    if (*info == 0) *info = failure;                                                                        \
  }
OZR_SOME_OF_A_MATRIX(s, float)
OZR_SOME_OF_A_MATRIX(d, double)
OZR_SOME_OF_A_MATRIX(c, ozr_complex8, rwork)
OZR_SOME_OF_A_MATRIX(z, ozr_complex16, rwork)

// The iteration for a bidiagonal matrix doesn't end when an element or a sum of some isn't a number.
#define OZR_BIDIAGONAL(p, T)                                                                                 \
  OZR_ORIGINAL(p##bdsqr)                                                                                     \
  void __wrap_##p##bdsqr_(const char* uplo, const int64_t* n, const int64_t* ncvt, const int64_t* nru,       \
                          const int64_t* ncc, real_of<T>* d, real_of<T>* e, T* vt, const int64_t* ldvt,      \
                          T* u, const int64_t* ldu, T* c, const int64_t* ldc, real_of<T>* rwork,             \
                          int64_t* info) {                                                                   \
    constexpr auto most = std::numeric_limits<real_of<T>>::max() / 16;                                       \
    const bool is_refused = std::min({*ncvt, *nru, *ncc}) < 0 || *ldvt < (*ncvt > 0 ? *n : 1) ||             \
                            *ldu < std::max<int64_t>(*nru, 1) || *ldc < (*ncc > 0 ? *n : 1);                 \
    if (*n <= 1 || is_refused || (are_numbers(*n, d, most) && are_numbers(*n - 1, e, most)))                 \
      return call(__real_##p##bdsqr_, uplo, n, ncvt, nru, ncc, d, e, vt, ldvt, u, ldu, c, ldc, rwork, info); \
    *info = *n - 1;                                                                                          \
  }
OZR_FOR_ALL_TYPES(OZR_BIDIAGONAL)

// On the way over the transposed factor, when half the rank is missing, real gesvdq leaves out the last step for the right
// vectors, and complex gesvdq writes behind the left ones. So they always take the other way.
#define OZR_PIVOTED(p, T)                                                                                    \
  OZR_ORIGINAL(p##gesvdq)                                                                                    \
  void __wrap_##p##gesvdq_(const char* joba, const char* jobp, const char* jobr, const char* jobu,           \
                           const char* jobv, const int64_t* m, const int64_t* n, T* a, const int64_t* lda,   \
                           real_of<T>* s, T* u, const int64_t* ldu, T* v, const int64_t* ldv,                \
                           int64_t* numrank, int64_t* iwork, const int64_t* liwork, T* work, int64_t* lwork, \
                           real_of<T>* rwork, const int64_t* lrwork, int64_t* info) {                        \
    call(__real_##p##gesvdq_, joba, jobp, is_letter(*jobr, 'T') ? "N" : jobr, jobu, jobv, m, n, a, lda, s,   \
         u, ldu, v, ldv, numrank, iwork, liwork, work, lwork, rwork, lrwork, info);                          \
  }
OZR_FOR_ALL_TYPES(OZR_PIVOTED)
