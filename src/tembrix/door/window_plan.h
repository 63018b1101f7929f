// How a factorisation gets along with its memory: the lengths of the windows, and a tree of nodes that
// fit them.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <numeric>
#include <vector>

#include "common/tembrix/factor_view.h"
#include "common/tembrix/failure.h"

namespace ozr::tembrix::door {

// Elements of the row window, and of each window of values.
struct window_lengths {
  int64_t rows = 0, values = 0;

  template <class Int>
  static window_lengths of(const factor_shape<Int>& shape, supernode_range run) {
    return {shape.row_index_start[run.last] - shape.row_index_start[run.first - 1],
            shape.lower_offset(run.last + 1) - shape.lower_offset(run.first)};
  }
  friend bool operator==(const window_lengths&, const window_lengths&) = default;
  bool fits(window_lengths room) const { return rows <= room.rows && values <= room.values; }
};

struct window_plan {
  window_lengths windows;
  // The last supernode of each node of the tree that common/tembrix/ooc_context.h tells, or of the node
  // before it. Without a tree the schedule is the sequential one.
  std::vector<int64_t> node_end;
  std::vector<int64_t> group_start;

  int64_t levels() const { return std::bit_width(node_end.size()); }
};

// The node at a level above a leaf, when that leaf is the node's last. All three count from 1.
constexpr int64_t postorder_number(int64_t last_leaf, int64_t level) {
  return 2 * (last_leaf - 1) - std::popcount(static_cast<uint64_t>(last_leaf - 1)) + level;
}

// Each node takes as many of the last supernodes of its range as fit beside the stream of the others, and
// its two children share the rest. Every level of the tree reads all that lies below it once, so full nodes
// read least.
template <class Int>
class branch_cutter {
 public:
  // The tables of a tree double with each level.
  static constexpr int most_levels = 16;

  branch_cutter(const factor_shape<Int>& shape, const Int* parent, window_lengths window, window_lengths node)
      : shape_(shape), parent_(parent), window_(window), node_(node) {}

  // Empty when the tree would be too deep.
  std::vector<int64_t> node_ends() {
    if (!cut(shape_.all(), 0, 0)) return {};
    const int levels = std::ranges::max(nodes_, {}, &cut_node::depth).depth + 1;
    std::vector<int64_t> ends((int64_t{1} << levels) - 1);
    for (const auto& [depth, index, last] : nodes_)
      ends[postorder_number((index + 1) << (levels - depth - 1), levels - depth) - 1] = last;
    std::partial_sum(ends.begin(), ends.end(), ends.begin(), std::ranges::max);
    return ends;
  }

 private:
  struct cut_node {
    int depth;
    int64_t index, last;
  };

  window_lengths size(supernode_range run) const { return window_lengths::of(shape_, run); }

  bool cut(supernode_range run, int depth, int64_t index) {
    if (run.empty()) return true;
    if (depth == most_levels) return false;
    nodes_.push_back({depth, index, run.last});
    if (size(run).fits(window_)) return true;
    supernode_range rest = run;
    while (size({rest.last, run.last}).fits(node_)) --rest.last;
    const int64_t middle = evenest_end(rest);
    return cut({rest.first, middle}, depth + 1, 2 * index) &&
           cut({middle + 1, rest.last}, depth + 1, 2 * index + 1);
  }

  // The end of a head of the run that updates nothing of its tail.
  int64_t evenest_end(supernode_range run) const {
    const auto unevenness = [&](int64_t end) {
      return std::abs(2 * size({run.first, end}).values - size(run).values);
    };
    int64_t best = run.last;
    for (int64_t s = run.first, reach = 0; s < run.last; ++s) {
      if (parent_[s - 1] <= run.last) reach = std::max<int64_t>(reach, parent_[s - 1]);
      if (reach <= s && unevenness(s) < unevenness(best)) best = s;
    }
    return best;
  }

  const factor_shape<Int>& shape_;
  const Int* parent_;
  window_lengths window_, node_;
  std::vector<cut_node> nodes_;
};

// Windows of `bytes` together, or those that hold the largest panel twice. `value_bytes` is what a value
// takes in all windows of values. `parent` is 0 for a root.
template <class Int>
window_plan plan_windows(const factor_shape<Int>& shape, const Int* parent, int64_t value_bytes,
                         int64_t bytes) {
  window_lengths largest;
  for (int64_t s = 1; s <= shape.supernodes; ++s) {
    const window_lengths own = window_lengths::of(shape, {s, s});
    largest = {std::max(largest.rows, own.rows), std::max(largest.values, own.values)};
  }
  const window_lengths all = window_lengths::of(shape, shape.all()),
                       least{2 * largest.rows, 2 * largest.values};
  const double share =
      std::clamp(bytes / (double(all.rows) * sizeof(Int) + double(all.values) * value_bytes), 0.0, 1.0);
  const window_lengths window{std::max<int64_t>(share * all.rows, least.rows),
                              std::max<int64_t>(share * all.values, least.values)};
  // Each run of the stream costs a pass over the node.
  constexpr int64_t streamed_part = 8;
  const window_lengths node{window.rows - std::max(window.rows / streamed_part, largest.rows),
                            window.values - std::max(window.values / streamed_part, largest.values)};

  window_plan plan{window, branch_cutter<Int>(shape, parent, window, node).node_ends(), {}};
  if (plan.node_end.empty()) return {least, {}, {}};
  // A node fills the window, so each level is a group.
  plan.group_start.resize(plan.levels() + 1);
  std::iota(plan.group_start.begin(), plan.group_start.end(), 1);
  return plan;
}

}  // namespace ozr::tembrix::door
