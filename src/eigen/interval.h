// The interval method: an interval at the wanted end of the spectrum is estimated, and a
// solver of intervals finds all eigenpairs in it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "src/eigen/chebyshev.h"
#include "src/eigen/interval_solvers.h"

namespace ozr::eigen {

// How an interval is estimated.
struct estimation_policy {
  std::int64_t target;  // eigenvalues that it should hold, at most the operator's order
  double widening;      // of the bounds of the spectrum
  std::int64_t moments;
  std::int64_t vectors;
};

struct estimated_interval {
  interval spectrum;
  interval wanted;
};

// Holds all eigenvalues but those of which a random vector has next to nothing. Nothing comes back when a step fails.
// The operator is symmetric in its inner product.
template <class T>
std::optional<interval> bound_spectrum(linear_operator<T>& op);

// An interval at that end. The operator and failures are as above, and no eigenvalue is negative.
template <class T>
std::optional<estimated_interval> estimate(linear_operator<T>& op, spectrum_end end,
                                           const estimation_policy& policy);

// Hands the wanted end of the pairs that were found to the caller.
template <class T>
outcome deliver(const request<T>& asked, std::int64_t order, std::int64_t found, const T* values,
                const T* vectors, const T* residuals, double norm) {
  const std::int64_t count = std::min(found, asked.wanted);
  const std::int64_t first = asked.end == spectrum_end::largest ? found - count : 0;
  std::copy_n(values + first, count, asked.values);
  std::copy_n(residuals + first, count, asked.residuals);
  if (asked.vectors) std::copy_n(vectors + first * order, count * order, asked.vectors);
  return {status::success, count, norm};
}

// Calls solve(search) with a subspace that doubles as long as the core finds it too small, and delivers the
// wanted end of what was found. Writes the request's arrays only when it succeeds.
template <class T, class Solve>
outcome search_interval(const request<T>& asked, std::int64_t order, const estimated_interval& estimated,
                        std::int64_t subspace, interval_parameters parameters, const Solve& solve) {
  using enum interval_parameters::position;
  parameters[double_tolerance] = parameters[single_tolerance] = asked.with.tolerance_exponent;
  parameters[round_limit] = asked.with.filter_rounds;
  for (subspace = std::min(subspace, order);; subspace = std::min(2 * subspace, order)) {
    const workspace<T> values(subspace), vectors(subspace * order), residuals(subspace);
    if (!values || !vectors || !residuals) return status::no_memory;
    interval_search<T> search = {.parameters = parameters,
                                 .low = static_cast<T>(estimated.wanted.low),
                                 .high = static_cast<T>(estimated.wanted.high),
                                 .subspace = subspace,
                                 .values = values.data(),
                                 .vectors = vectors.data(),
                                 .residuals = residuals.data(),
                                 .found = asked.wanted};
    solve(search);
    if (search.answer == interval_answer::subspace_too_small && subspace < order) continue;
    if (search.answer != interval_answer::success) return status::failed;
    return deliver(asked, order, search.found, values.data(), vectors.data(), residuals.data(),
                   std::max(-estimated.spectrum.low, estimated.spectrum.high));
  }
}

}  // namespace ozr::eigen
