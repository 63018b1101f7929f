// About how long the parts of the methods take on one core. Every choice between methods rests on these times.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

#include "common/core/tuning.h"
#include "common/work_time.h"
#include "platform/os/resources.h"

namespace ozr::eigen {

inline constexpr work_time never{std::numeric_limits<double>::infinity()};

// Of data that is read once, as a basis or a factor is at every step: from memory where no cache holds it.
template <class T>
constexpr work_time reading_time(std::int64_t elements) {
  constexpr std::int64_t cached = 24'000'000 / sizeof(T);
  return (elements <= cached ? 2 : 6) * transfer_time<T>(elements);
}

// A new vector of a basis.
template <class T>
constexpr work_time step_time(std::int64_t order, std::int64_t vectors) {
  return 2 * reading_time<T>(order * vectors);
}

// A factor of the direct solver, by its entries and the multiplications that make them.
struct factor_size {
  std::int64_t rows = 0, entries = 0, multiplications = 0;

  // Separators of `front` rows leave about so many.
  static factor_size estimate(std::int64_t rows, double front) {
    const auto n = static_cast<double>(rows);
    return {rows, static_cast<std::int64_t>(4 * n * std::sqrt(front)),
            static_cast<std::int64_t>(3 * n * std::pow(front, 1.5))};
  }

  template <class T>
  work_time solve_time() const {
    return 2 * reading_time<T>(entries) + work_time(0.015 * static_cast<double>(rows));
  }
  // With its share of the analysis.
  template <class T>
  work_time factorisation_time() const {
    return 2 * product_time<T>(multiplications) + work_time(0.005 * static_cast<double>(entries));
  }
};

// Of a pattern, at most. An irregular graph takes a quarter to half of that, a mesh a tenth or less.
constexpr work_time analysis_time(std::int64_t rows) { return work_time(40 * static_cast<double>(rows)); }

// All eigenpairs of a dense problem.
template <class T>
work_time dense_time(std::int64_t n) {
  const auto order = static_cast<double>(n);
  return work_time(0.05 * order * order) + 4 * order * product_time<T>(n * n);
}

// Up to here a dense solution takes a moment, and some 40 megabytes.
inline constexpr std::int64_t small_order = 1000;

// The same, or never where that is minutes, or leaves no memory. The solution is in double precision, but its time counts as
// that of T, like those of the other ways: so both types choose alike.
template <class T>
work_time dense_solution_time(std::int64_t n) {
  constexpr std::int64_t largest_order = 10'000, matrices = 5;
  const bool is_allowed =
      n <= core::tuned("dense eigenproblem order", largest_order) &&
      (n <= small_order || matrices * n * n * static_cast<std::int64_t>(sizeof(double)) <= os::free_memory());
  return is_allowed ? dense_time<T>(n) : never;
}

}  // namespace ozr::eigen
