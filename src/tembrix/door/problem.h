// An analysed matrix and its factors: what every road behind the front doors starts from.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "common/element.h"
#include "common/tembrix/factor_form.h"
#include "src/tembrix/door/analysis.h"
#include "src/tembrix/door/matrix_copy.h"
#include "src/tembrix/door/measure.h"
#include "src/tembrix/factor_arguments.h"

namespace ozr::tembrix::door {

// The pivots of a whole factor, as the launchers write them.
template <class Int>
struct pivot_words {
  Int replaced = 0, positive = 0, negative = 0;
};

// What rounding may leave of a number of size 1.
template <class T>
inline constexpr real_of<T> rounding_left = sizeof(real_of<T>) == sizeof(double) ? 1e-13 : 1e-6;

// For each operation of the control array, once a solve has asked.
template <class T>
using null_vectors = std::array<std::optional<null_vector<in_double<T>>>, 3>;

// What a handle keeps for one factor number.
template <class T, class Int>
struct kept_factor {
  bool ready = false;
  factor_form form{};
  pivot_words<Int> counts;
  null_vectors<T> left_null;
  workspace<pivot_counts> counts_of_supernode;  // only while changes are followed
  workspace<T> matrix_values;                   // for the door's copy of the pattern
  workspace<T> mapped_values;     // the same scaled or by blocks, where the entry map takes them so
  workspace<std::int16_t> sizes;  // the line sizes, and room to find them; empty for a definite matrix
  workspace<T> lower, upper;      // stay for the next factorisation
  workspace<Int> pivots;          // of the rows, then of the columns

  // Of the factor's rows, then of its columns, as a pivot_threshold has them.
  std::span<std::int16_t> line_sizes() const { return {sizes.data(), sizes.data() + sizes.size() / 3}; }
};

template <class T, class Int>
struct problem {
  // Analyses a matrix that was checked. `a` is read for the matching alone.
  problem(const settings& chosen, const Int* ia, const Int* ja, const T* a, const Int* marks, int64_t leaves);

  settings chosen;
  matrix_copy<Int> copy;
  rows_by_length by_length;  // for all that goes through the matrix
  analysis<Int> structure;
  workspace<real_of<T>> scaling;  // that of the analysis, in the matrix's precision

  int64_t order() const { return copy.rows().rows; }
  sparse_matrix<T, Int> matrix(const kept_factor<T, Int>& kept) const {
    return {copy.rows(), kept.matrix_values.data(), chosen.unsymmetric(), chosen.hermitian() ? -1 : 1};
  }
  factor_view<T, Int> view(const kept_factor<T, Int>& kept) const {
    return {structure.shape(), kept.lower.data(), kept.upper.data(), kept.pivots.data(),
            kept.upper ? kept.pivots.data() + order() : nullptr};
  }

  // What analysis and factor say of the words of a solve.
  solver_words words(factor_form form) const;

  // The beginning of every factorisation: the number has no factor, and the caller's values and pivot rule.
  void take_values(const T* a, const Int* control, kept_factor<T, Int>& kept) const;
  void take_values(const T* a, factor_form form, kept_factor<T, Int>& kept) const;
  // Takes the values for a number that has a factor. Answers the supernodes that the changes reach, as they
  // are scheduled.
  workspace<Int> take_changes(const T* a, kept_factor<T, Int>& kept) const;
  // The memory that these need.
  void make_room_for_values(kept_factor<T, Int>& kept) const;
  // Gives the number its arrays in memory, unless it has them. Behind L the fused drivers keep the values.
  void make_room(kept_factor<T, Int>& kept) const;
  // What the analysis alone says of a launcher's arguments.
  factor_arguments<T, Int> tables() const;
  // All that analysis and factor say of a launcher's arguments: not the flags, error word and Schur block.
  factor_arguments<T, Int> arguments(kept_factor<T, Int>& kept) const;

 private:
  void map_values(const kept_factor<T, Int>& kept) const;
};

// The end of every factorisation that succeeded.
template <class Counts, class Int>
void report_pivots(const settings& chosen, const Counts& counts, Int* control) {
  control[control::bad_pivots] = static_cast<Int>(counts.replaced);
  if (!chosen.has_inertia()) return;
  control[control::positive_pivots] = static_cast<Int>(counts.positive);
  control[control::negative_pivots] = static_cast<Int>(counts.negative);
}

// The door's error for a launcher's error word.
constexpr int error_of_launcher(int64_t word) {
  if (word == factorisation_stopped) return OZR_TEMBRIX_STOPPED;
  if (word == factorisation_without_memory) return OZR_TEMBRIX_NO_MEMORY;
  return word == 0 ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_SINGULAR;
}

}  // namespace ozr::tembrix::door
