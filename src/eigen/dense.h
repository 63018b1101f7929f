// The small dense problem that is left when a large one has been projected on a subspace.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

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

// A residual as callers get it: relative to its eigenvalue, unless that is as good as 0.
template <class T>
T reported_residual(T residual, T value, bool absolute) {
  return absolute || std::abs(value) <= std::numeric_limits<float>::min() ? residual
                                                                          : residual / std::abs(value);
}

}  // namespace ozr::eigen
