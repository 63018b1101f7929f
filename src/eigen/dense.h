// The small dense problem that is left when a large one has been projected on a subspace.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

#include "common/core/blas.h"
#include "common/core/eigen.h"
#include "common/sparse/records.h"
#include "common/workspace.h"

namespace ozr::eigen {

using sparse::status;

// The ascending eigenvalues of A x = value B x, from the upper triangles of matrices without gaps. The
// vectors replace A. B is positive definite and is overwritten; null stands for the identity.
template <class T>
status dense_eigenpairs(std::int64_t n, T* a, T* values, T* b = nullptr) {
  const workspace<T> work(1 + 6 * n + 2 * n * n);
  const workspace<std::int64_t> indices(3 + 5 * n);
  if (!work || !indices) return status::no_memory;
  const std::int64_t info =
      b ? core::sygvd(n, a, b, values, work.data(), work.size(), indices.data(), indices.size())
        : core::syevd(n, a, values, work.data(), work.size(), indices.data(), indices.size());
  return info == 0 ? status::success : status::failed;
}

// The length of A x - value B x over that of B x, for columns without gaps. Overwrites A X.
template <class T>
void measure_residuals(std::int64_t n, std::int64_t count, const T* values, T* ax, const T* bx,
                       T* residuals) {
  for (std::int64_t j = 0; j < count; ++j) {
    core::axpy(n, -values[j], bx + j * n, 1, ax + j * n, 1);
    residuals[j] = core::nrm2(n, ax + j * n, 1) / core::nrm2(n, bx + j * n, 1);
  }
}

// A residual as callers get it: relative to its eigenvalue, unless that is as good as 0.
template <class T>
T reported_residual(T residual, T value, bool absolute) {
  return absolute || std::abs(value) <= std::numeric_limits<T>::min() ? residual : residual / std::abs(value);
}

}  // namespace ozr::eigen
