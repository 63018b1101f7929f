// A rank's share of the factor: its runs of supernodes one behind the other, level by level from the leaves.
// Inside a run the panels lie as in the whole factor.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>

#include "common/tembrix/factor_view.h"
#include "src/tembrix_cluster/process_tree.h"

namespace ozr::tembrix {

// A rank may keep only the row lists of its own leaves, and behind them those of all supernodes above the
// leaves. This is how far the two pieces have moved from their places in the whole array.
struct row_list_shifts {
  std::int64_t leaves = 0;
  std::int64_t first_above = std::numeric_limits<std::int64_t>::max();  // supernode
  std::int64_t above = 0;
};

// The values of a run of panels, or room for them. `upper` is null unless the factor is LU.
template <class T>
struct run_values {
  T *lower = nullptr, *upper = nullptr;
};
struct run_lengths {
  std::int64_t lower = 0, upper = 0;

  // Grows until the other fits.
  void hold(const run_lengths& other) {
    lower = std::max(lower, other.lower), upper = std::max(upper, other.upper);
  }
  bool has_room_for(const run_lengths& other) const { return other.lower <= lower && other.upper <= upper; }
  friend run_lengths operator+(const run_lengths& a, const run_lengths& b) {
    return {a.lower + b.lower, a.upper + b.upper};
  }
  friend run_lengths operator*(std::int64_t count, const run_lengths& a) {
    return {count * a.lower, count * a.upper};
  }
};
// The place behind so many values.
template <class T>
run_values<T> operator+(const run_values<T>& from, const run_lengths& values) {
  return {from.lower + values.lower, from.upper + values.upper};
}

template <class Int>
run_lengths lengths_of(const factor_shape<Int>& shape, bool lu, supernode_range run) {
  if (run.empty()) return {};
  return {shape.lower_offset(run.last + 1) - shape.lower_offset(run.first),
          lu ? shape.upper_offset(run.last + 1) - shape.upper_offset(run.first) : 0};
}

// How many values a rank's share has.
template <class Int>
run_lengths share_lengths(const factor_shape<Int>& shape, bool lu, const process_tree<Int>& tree, int rank) {
  run_lengths sum;
  for (int level = 0; level < tree.levels(); ++level)
    sum = sum + lengths_of(shape, lu, tree.own(rank, level));
  return sum;
}

// `T` is const for those who solve.
template <class T, class Int>
class level_storage {
 public:
  // The view has the shape of the whole factor, and pivots for all its rows, but the values of this
  // rank only.
  level_storage(const factor_view<T, Int>& share, const process_tree<Int>& tree, int rank,
                row_list_shifts shifts = {})
      : share_(share), shifts_(shifts), levels_(tree.levels()) {
    run_values<T> next{share.lower, share.upper};
    for (int level = 0; level < levels_; ++level) {
      runs_[level] = tree.own(rank, level);
      values_[level] = next;
      next = next + lengths(runs_[level]);
    }
  }
  // A window: the view's values are those of one run, which counts as the only level.
  level_storage(const factor_view<T, Int>& window, supernode_range run)
      : share_(window), levels_(1), runs_{run}, values_{run_values<T>{window.lower, window.upper}} {}

  // Its row lists are to be had through the panels only.
  const factor_shape<Int>& shape() const { return share_; }
  bool is_lu() const { return share_.upper != nullptr; }
  run_lengths lengths(supernode_range run) const { return lengths_of(shape(), is_lu(), run); }

  int levels() const { return levels_; }
  supernode_range own(int level) const { return runs_[level]; }

  // The level at which this rank owns a supernode, or levels().
  int level_of(std::int64_t s) const {
    int level = 0;
    while (level < levels_ && (s < runs_[level].first || s > runs_[level].last)) ++level;
    return level;
  }

  // Of a supernode that this rank owns.
  tembrix::panel<T, Int> panel(std::int64_t s) const {
    const int level = level_of(s);
    return panel_in(values_[level], runs_[level].first, s);
  }
  // Where the values of some supernodes begin that this rank owns at one level.
  run_values<T> values(supernode_range of) const {
    const tembrix::panel<T, Int> first = panel(of.first);
    return {first.diagonal, first.upper};
  }
  // Of any supernode of this rank's groups, in the values of a run that begins with `first`.
  tembrix::panel<T, Int> panel_in(run_values<T> run, std::int64_t first, std::int64_t s) const {
    panel_shape<Int> shape = share_.shape(s);
    shape.row_list += s < shifts_.first_above ? shifts_.leaves : shifts_.above;
    const run_lengths before = lengths({first, s - 1});
    return {shape, run.lower + before.lower, share_.upper ? run.upper + before.upper : nullptr,
            share_.row_pivots ? share_.row_pivots + shape.first_row : nullptr,
            share_.col_pivots ? share_.col_pivots + shape.first_row : nullptr};
  }

 private:
  factor_view<T, Int> share_;
  row_list_shifts shifts_;
  int levels_;
  std::array<supernode_range, most_levels> runs_;
  std::array<run_values<T>, most_levels> values_;
};

}  // namespace ozr::tembrix
