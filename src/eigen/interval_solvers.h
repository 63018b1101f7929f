// What the solvers for all eigenpairs in an interval share with their callers.
#pragma once

#include <cstdint>
#include <optional>

#include "ozr/types.h"
#include "src/eigen/request.h"
#include "src/eigen/triangle.h"

namespace ozr::eigen {

struct interval_parameters {
  enum position {
    messages = 0,
    contour_points = 1,    // not read, like the convergence test
    double_tolerance = 2,  // residuals end below 10^-this
    round_limit = 3,       // behind the first round
    convergence_test = 5,
    single_tolerance = 6,
    first_column = 23,  // of the block that a request concerns, from 1
    columns = 24,
    absolute_residuals = 30
  };
  std::int64_t words[128] = {};

  std::int64_t& operator[](position at) { return words[at]; }
  std::int64_t operator[](position at) const { return words[at]; }
};

enum class interval_answer : std::int64_t {
  factorisation_failed = -2,
  no_memory = -1,
  success = 0,
  none_found = 1,
  not_converged = 2,
  subspace_too_small = 3,
  projection_failed = 4,
  invalid = 200  // an order, subspace or interval that is empty, or a lower triangle
};

// The arguments that all three solvers share. The arrays have room for `subspace` eigenpairs.
template <class T>
struct interval_search {
  interval_parameters parameters;
  T low = 0, high = 0;
  std::int64_t subspace = 0;
  T* values = nullptr;
  T* vectors = nullptr;
  T* residuals = nullptr;
  std::int64_t found = 0;
  std::int64_t round = 0;
  T error = 0;
  interval_answer answer = interval_answer::success;
  // If set, a search by slices fills the subspace from this end of the spectrum, whatever the interval is.
  std::optional<spectrum_end> end = {};
};

// Pairs at an end of the spectrum that one shift finds. More would need too long a basis.
inline constexpr std::int64_t most_by_one_shift = 200;

// As callers without wishes have them.
interval_parameters default_interval_parameters();

class shifted_factor;

// By factors, or densely where there is none. Both work in double precision, and round what they find for the search.
template <class T>
void search_pencil(const pencil& matrices, shifted_factor* factor, interval_search<T>& search);

}  // namespace ozr::eigen

// The arguments that all exported solvers end with.
#define OZR_INTERVAL_SEARCH(T)                                                                             \
  ozr::eigen::interval_parameters *parameters, T *error, std::int64_t *round, const T *low, const T *high, \
      const std::int64_t *subspace, T *values, T *vectors, std::int64_t *found, T *residuals,              \
      ozr::eigen::interval_answer *answer
