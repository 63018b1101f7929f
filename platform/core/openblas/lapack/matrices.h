// What the mends ask about matrices, and how they change their unit.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstdint>
#include <limits>

#include "common/core/blas.h"
#include "common/options.h"
#include "common/workspace.h"
#include "ozr/lapack_core.h"

namespace ozr_core {

template <class R>
bool are_numbers(int64_t n, const R* x, R most = std::numeric_limits<R>::max()) {
  return std::all_of(x, x + n, [=](R value) { return std::abs(value) <= most; });
}
// The parts of complex numbers one by one.
template <class R, class... Most>
bool are_numbers(int64_t n, const std::complex<R>* x, Most... most) {
  return are_numbers(2 * n, reinterpret_cast<const R*>(x), most...);
}

// The same for a matrix, as far down as some diagonals below its own.
template <class T, class... Most>
bool has_numbers(int64_t n, const T* a, int64_t lda, int64_t below, Most... most) {
  for (int64_t j = 0; j < n; ++j)
    if (!are_numbers(std::min(j + 1 + below, n), a + j * lda, most...)) return false;
  return true;
}

// Whether columns are orthogonal, up to so much of their lengths. It is false when there is no memory for the answer.
template <class T>
bool are_orthogonal(int64_t m, int64_t count, const T* a, int64_t lda, ozr::real_of<T> most) {
  constexpr int64_t width = 32;
  const ozr::workspace<T> units(m * count), products(count * width);
  if (!units || !products) return false;
  for (int64_t j = 0; j < count; ++j) {  // squares of their lengths may be infinite
    const ozr::real_of<T> length = ozr::core::nrm2(m, a + j * lda, 1);
    for (int64_t i = 0; i < m; ++i) units[i + j * m] = length == 0 ? T(0) : a[i + j * lda] / length;
  }
  for (int64_t first = 0; first < count; first += width) {
    const int64_t columns = std::min(width, count - first);
    ozr::core::gemm(ozr::transpose::conjugate, ozr::transpose::no, first + columns, columns, m, T(1),
                    units.data(), m, &units[first * m], m, T(0), products.data(), count);
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < first + j; ++i)
        if (!(std::abs(products[i + j * count]) <= most)) return false;
  }
  return true;
}

// LAPACK looks at the sizes first: where it refuses one, the data may be missing. These are the rows that a matrix of
// vectors needs, and whether an iteration's other sizes are refused, or leave nothing to do.
inline int64_t rows_for(const char* option, int64_t n) { return ozr::is_letter(*option, 'N') ? 1 : n; }
inline bool is_idle(int64_t n, int64_t ilo, int64_t ihi, int64_t lwork, int64_t ldh) {
  return ilo < 1 || ihi < ilo || ihi > n || std::min(lwork, ldh) < n;
}

// What an iteration leaves that hasn't begun.
template <class T>
void leave_unknown(int64_t n, T* values) {
  std::fill_n(values, n, T(std::numeric_limits<ozr::real_of<T>>::quiet_NaN()));
}
template <class T>
void leave_identity(const char* option, int64_t n, T* q, int64_t ldq) {
  for (int64_t j = 0; ozr::is_letter(*option, 'I') && j < n; ++j)
    for (int64_t i = 0; i < n; ++i) q[i + j * ldq] = T(i == j);
}

// The largest element of a symmetric tridiagonal matrix by its absolute value.
#define OZR_LARGEST_OF_TRIDIAGONAL(p, T)                               \
  inline T largest_of_tridiagonal(int64_t n, const T* d, const T* e) { \
    return ozr_lapack_##p##lanst("M", &n, d, e);                       \
  }
OZR_FOR_REAL_TYPES(OZR_LARGEST_OF_TRIDIAGONAL)
#undef OZR_LARGEST_OF_TRIDIAGONAL

// The power of two that brings a number near 2^exponent, or as close as such a factor and its reciprocal can. Products with
// it round nothing above the smallest normal number.
template <class R>
R power_towards(int exponent, R number) {
  constexpr int most = std::numeric_limits<R>::max_exponent - 2;
  if (number == 0 || !std::isfinite(number)) return 1;
  return std::ldexp(R(1), std::clamp(exponent - std::ilogb(number), -most, most));
}

// The ends of an interval of eigenvalues or singular values in another unit, if one is asked for. It stays one.
template <class R>
std::array<R, 2> ends_in_unit(R unit, const char* range, const R* vl, const R* vu) {
  constexpr R most = std::numeric_limits<R>::max();
  if (!ozr::is_letter(*range, 'V')) return {};
  if (!(*vl < *vu)) return {*vl, *vu};
  const R lower = std::clamp(*vl * unit, -most / 2, most / 2);
  return {lower, std::clamp(*vu * unit, std::nextafter(lower, most), most)};
}

}  // namespace ozr_core
