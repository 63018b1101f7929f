// The core's solvers for all eigenpairs in an interval: by contour integrals, and by a polynomial filter that
// the caller applies on request.
#pragma once

#include <complex>
#include <cstdint>

#include "common/eigen/triangle.h"
#include "ozr/types.h"

namespace ozr::core {

struct interval_parameters {
  enum position {
    messages = 0,
    contour_points = 1,    // on the upper half of the circle
    double_tolerance = 2,  // residuals end below 10^-this
    round_limit = 3,       // behind the first round
    convergence_test = 5,
    single_tolerance = 6,
    polynomial_mode = 10,  // both are 1 for the filter solver
    first_column = 23,     // of the block that a request concerns, from 1
    columns = 24,
    filter_by_caller = 29,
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

// What the filter solver wants of its caller, on row-major blocks of vectors.
enum class filter_request : std::int64_t {
  evaluate_filter = -101,  // the filter's values at the approximate eigenvalues
  apply_filter = -100,     // X := filter(A) work
  restarted = -2,
  start = -1,
  done = 0,  // work holds the vectors
  factorise = 10,
  solve = 11,
  multiply = 30,  // work := A X
  copy = 40       // work := X
};

// The arguments that all three solvers share. The arrays have room for `subspace` eigenpairs.
template <class T>
struct interval_search {
  interval_parameters parameters;
  T low, high;
  std::int64_t subspace = 0;
  T* values = nullptr;
  T* vectors = nullptr;
  T* residuals = nullptr;
  std::int64_t found = 0;
  std::int64_t round = 0;
  T error = 0;
  interval_answer answer = interval_answer::success;
};

// What the filter solver works with besides, and keeps between requests.
template <class T>
struct filter_state {
  filter_request request = filter_request::start;
  std::complex<T> shift;
  T* work;                        // order x subspace
  std::complex<T>* complex_work;  // the same
  T* projected[2];                // subspace x subspace
  T* filter_values;               // subspace
};

}  // namespace ozr::core

extern "C" OZR_API void ozr_feast_feastinit(ozr::core::interval_parameters* parameters);
extern "C" decltype(ozr_feast_feastinit) core_ozr_feast_feastinit;

#define OZR_INTERVAL_SEARCH(T)                                                                            \
  ozr::core::interval_parameters *parameters, T *error, std::int64_t *round, const T *low, const T *high, \
      const std::int64_t *subspace, T *values, T *vectors, std::int64_t *found, T *residuals,             \
      ozr::core::interval_answer *answer

#define OZR_CORE_INTERVAL_SOLVERS(p, T)                                                                      \
  extern "C" {                                                                                               \
  OZR_API void ozr_feast_##p##feast_scsrev(const char* uplo, const std::int64_t* n, const T* a,              \
                                           const std::int64_t* a_row_start, const std::int64_t* a_col_index, \
                                           OZR_INTERVAL_SEARCH(T));                                          \
  OZR_API void ozr_feast_##p##feast_scsrgv(const char* uplo, const std::int64_t* n, const T* a,              \
                                           const std::int64_t* a_row_start, const std::int64_t* a_col_index, \
                                           const T* b, const std::int64_t* b_row_start,                      \
                                           const std::int64_t* b_col_index, OZR_INTERVAL_SEARCH(T));         \
  OZR_API void ozr_feast_##p##feast_srci_pfilter(ozr::core::filter_request* request, const std::int64_t* n,  \
                                                 std::complex<T>* shift, T* work,                            \
                                                 std::complex<T>* complex_work, T* projected_a,              \
                                                 T* projected_b, OZR_INTERVAL_SEARCH(T), T* filter_values);  \
  decltype(ozr_feast_##p##feast_scsrev) core_ozr_feast_##p##feast_scsrev;                                    \
  decltype(ozr_feast_##p##feast_scsrgv) core_ozr_feast_##p##feast_scsrgv;                                    \
  decltype(ozr_feast_##p##feast_srci_pfilter) core_ozr_feast_##p##feast_srci_pfilter;                        \
  }                                                                                                          \
  namespace ozr::core {                                                                                      \
  inline void search_by_contour(const eigen::pencil<T>& matrices, interval_search<T>& s) {                   \
    const auto& [a, b] = matrices;                                                                           \
    if (b) {                                                                                                 \
      core_ozr_feast_##p##feast_scsrgv("U", &a.lines, a.values, a.row_start, a.col_index, b->values,         \
                                       b->row_start, b->col_index, &s.parameters, &s.error, &s.round,        \
                                       &s.low, &s.high, &s.subspace, s.values, s.vectors, &s.found,          \
                                       s.residuals, &s.answer);                                              \
    } else {                                                                                                 \
      core_ozr_feast_##p##feast_scsrev("U", &a.lines, a.values, a.row_start, a.col_index, &s.parameters,     \
                                       &s.error, &s.round, &s.low, &s.high, &s.subspace, s.values,           \
                                       s.vectors, &s.found, s.residuals, &s.answer);                         \
    }                                                                                                        \
  }                                                                                                          \
  /* Goes on up to the next request. */                                                                      \
  inline void search_by_filter(std::int64_t n, filter_state<T>& f, interval_search<T>& s) {                  \
    core_ozr_feast_##p##feast_srci_pfilter(&f.request, &n, &f.shift, f.work, f.complex_work, f.projected[0], \
                                           f.projected[1], &s.parameters, &s.error, &s.round, &s.low,        \
                                           &s.high, &s.subspace, s.values, s.vectors, &s.found, s.residuals, \
                                           &s.answer, f.filter_values);                                      \
  }                                                                                                          \
  }
OZR_FOR_REAL_TYPES(OZR_CORE_INTERVAL_SOLVERS)
#undef OZR_CORE_INTERVAL_SOLVERS

namespace ozr::core {

inline interval_parameters default_interval_parameters() {
  interval_parameters defaults;
  core_ozr_feast_feastinit(&defaults);
  return defaults;
}

}  // namespace ozr::core
