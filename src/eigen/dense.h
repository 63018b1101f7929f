// The small dense problem that is left when a large one has been projected on a subspace.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

#include "common/core/blas.h"
#include "common/core/eigen.h"
#include "common/core/tuning.h"
#include "common/sparse/records.h"
#include "common/work_time.h"
#include "common/workspace.h"
#include "platform/os/resources.h"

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

// About what that takes.
template <class T>
constexpr work_time dense_time(std::int64_t n) {
  const auto order = static_cast<double>(n);
  return work_time(0.05 * order * order) + 4 * order * product_time<T>(n * n);
}

inline constexpr work_time never{std::numeric_limits<double>::infinity()};

// Up to here a dense solution takes a moment, and some 40 megabytes.
inline constexpr std::int64_t small_order = 1000;

// The same, or never where that is minutes, or leaves no memory.
template <class T>
work_time dense_solution_time(std::int64_t n) {
  constexpr std::int64_t largest_order = 10'000, matrices = 5;
  const bool is_allowed =
      n <= core::tuned("dense eigenproblem order", largest_order) &&
      (n <= small_order || matrices * n * n * static_cast<std::int64_t>(sizeof(T)) <= os::free_memory());
  return is_allowed ? dense_time<T>(n) : never;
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
