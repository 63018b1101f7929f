// What the three entry points do first: they check their arguments and choose a method.
#pragma once

#include <algorithm>
#include <cstdint>

#include "ozr/eigen.h"
#include "src/eigen/direct_factor.h"
#include "src/eigen/krylov_schur.h"
#include "src/eigen/operators.h"

namespace ozr::eigen {

enum class method { krylov_schur, interval };

// Krylov-Schur's work grows with the square of the number of values, the interval method's with the matrix.
constexpr method choose_method(std::int64_t code, std::int64_t wanted, std::int64_t rows) {
  if (code != OZR_EIGEN_AUTOMATIC)
    return code == OZR_EIGEN_KRYLOV_SCHUR ? method::krylov_schur : method::interval;
  const bool are_few =
      wanted < 1000 || rows == 0 || static_cast<double>(wanted) / static_cast<double>(rows) < 0.005;
  return are_few ? method::krylov_schur : method::interval;
}

enum class shapes { square, any };

// Whether two matrices go together. Calls with one matrix give it twice.
template <class T, class I>
status check_matrices(const described_matrix<T, I>& a, const described_matrix<T, I>& b, shapes allowed) {
  using enum sparse::storage_format;
  if (!a.handle || !b.handle) return status::null_argument;
  const sparse::handle<I>&first = *a.handle, &second = *b.handle;
  if (first.index_base != second.index_base || first.format != second.format ||
      (first.format != csr && first.format != bsr)) {
    return status::unsupported;
  }
  if (!first.storage || !second.storage) return status::failed;
  if (first.elements != sparse::code_of<T> || second.elements != sparse::code_of<T>) return status::invalid;
  const std::int64_t n = a.shape().rows;
  if (allowed == shapes::square &&
      (a.shape().columns != n || b.shape().rows != n || b.shape().columns != n)) {
    return status::invalid;
  }
  const bool read_alike = a.codes.type == b.codes.type &&
                          (a.codes.type == OZR_SPARSE_GENERAL ||
                           (a.codes.fill == b.codes.fill && a.codes.diagonal == b.codes.diagonal));
  return read_alike && !has_odd_blocks(first) && !has_odd_blocks(second) ? status::success
                                                                         : status::unsupported;
}

// The arguments that all entry points have.
template <class T, class I>
struct call {
  const char* which;
  I* parameters;
  described_matrix<T, I> a;
  I wanted;
  I* found;
  T* values;
  T* vectors;
  T* residuals;

  // B is A again where there is none.
  status check(const described_matrix<T, I>& b, shapes allowed) const {
    if (!which) return status::null_argument;
    if (*which != 'L' && *which != 'S') return status::invalid;
    if (!parameters || !found || !values || !residuals) return status::null_argument;
    if (const status checked = check_matrices(a, b, allowed); checked != status::success) return checked;
    if (wanted < 1 || parameters[OZR_EIGEN_ITERATION_LIMIT] < 0) return status::invalid;
    return wants_vectors() && !vectors ? status::null_argument : status::success;
  }

  method chosen_method() const { return choose_method(parameters[OZR_EIGEN_METHOD], wanted, a.shape().rows); }

  // Calls solve(request) for a problem of this order, unless it is empty, and tells the caller what came of it.
  template <class Solve>
  status run(std::int64_t order, const Solve& solve) const {
    const request<T> asked = {.end = *which == 'L' ? spectrum_end::largest : spectrum_end::smallest,
                              .wanted = std::min<std::int64_t>(wanted, order),
                              .with = read_settings(),
                              .values = values,
                              .vectors = wants_vectors() ? vectors : nullptr,
                              .residuals = residuals};
    const outcome result = order > 0 ? solve(asked) : outcome(status::success, 0, 0);
    if (result.found) *found = static_cast<I>(*result.found);
    return result.done;
  }

 private:
  bool wants_vectors() const {
    return chosen_method() == method::interval ? vectors != nullptr : parameters[OZR_EIGEN_VECTORS] != 0;
  }

  // Reads the other parameters as the header says for the chosen method, and writes the default limit.
  settings read_settings() const {
    I& limit = parameters[OZR_EIGEN_ITERATION_LIMIT];
    const std::int64_t tolerance = parameters[OZR_EIGEN_TOLERANCE];
    const bool absolute = parameters[OZR_EIGEN_ABSOLUTE] != 0;
    if (chosen_method() == method::interval) {
      constexpr I default_rounds = 60;
      if (limit == 0) limit = default_rounds;
      return {.tolerance_exponent = tolerance,
              .iteration_limit = default_restarts,
              .absolute = absolute,
              .filter_rounds = limit,
              .filter_terms = parameters[OZR_EIGEN_FILTER_TERMS]};
    }
    if (limit == 0) limit = default_restarts;
    const I with_vectors = parameters[OZR_EIGEN_VECTORS], measure = parameters[OZR_EIGEN_MEASURE];
    return {.tolerance_exponent = tolerance - 1,
            .basis_size = parameters[OZR_EIGEN_BASIS_SIZE],
            .iteration_limit = limit,
            .absolute = absolute,
            .ends_early = measure == 1 || with_vectors == 1 || (measure == 0 && with_vectors == 0),
            .measures = measure == 1,
            .gives_best = true};
  }
};

// What an entry point answers.
template <class Body>
int answer_of(const Body& body) {
  try {
    return static_cast<int>(body());
  } catch (const stopped&) {
    return OZR_SPARSE_FAILED;
  }
}

}  // namespace ozr::eigen
