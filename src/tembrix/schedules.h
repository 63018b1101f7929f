// Runs the steps of a solve on several threads, in one of two ways.
//
// By columns: each part takes a share of them through all supernodes.
// By the tree: one parallel loop for each level of the subtree map, from the leaves up for the forward sweep
// and down again for the backward one. A node's updates to rows behind its range go to the spill vector of
// its first leaf, and the node that owns those rows folds in the vectors of the leaves under it. So no two
// parts write the same memory, and the sums of one column depend on the map alone, however many threads take
// the nodes. Where a level has fewer nodes than there are threads, these share the strips of each panel.
#pragma once

#include <bit>
#include <cstdint>

#include "common/tembrix/factor_form.h"
#include "common/workspace.h"
#include "src/tembrix/symbolic.h"

namespace ozr::tembrix {

// Which steps run, and over which supernodes.
struct solve_ranges {
  solve_steps runs;
  supernode_range forward, diagonal, backward;

  // Partial mode 3 takes all of b in, and mode 2 gives all of x back.
  static constexpr solve_ranges of(std::int64_t stage, bool diagonal_with_forward, supernode_range named,
                                   std::int64_t partial_mode, supernode_range all) {
    solve_steps runs = steps_of(stage);
    runs.diagonal |= runs.forward && diagonal_with_forward;
    return {runs, partial_mode == 3 ? all : named, named, partial_mode == 2 ? all : named};
  }
};

constexpr bool makes_tree(std::int64_t leaves) {
  return leaves > 1 && std::has_single_bit(static_cast<std::uint64_t>(leaves));
}

// A tree covers all supernodes, whatever the ranges say.
template <class Int>
struct solve_tree {
  subtree_map<const Int> map{nullptr, 1};  // one leaf: no tree
  const Int* leaf_table = nullptr;         // in place of the map's rows, for the leaves
};

template <class T, class Int>
class solve_schedule {
 public:
  // False when memory was refused. Nothing fails after that.
  solve_schedule(const factor_view<const T, Int>& factor, factor_form form, operation op,
                 const solve_ranges& ranges, const solve_tree<Int>& tree, std::int64_t columns,
                 std::int64_t threads);
  explicit operator bool() const { return scratch_ && spill_; }

  // Solves in place; answers the first status of a kernel that is not 0.
  std::int64_t run(vectors<T> x) const;

 private:
  struct task;
  std::int64_t run_at_once(vectors<T> x) const;
  supernode_range node(std::int64_t leaf, std::int64_t level, supernode_range without_tree) const;
  template <class Step>
  void run_level(std::int64_t level, supernode_range without_tree, vectors<T> x, std::int64_t& status,
                 const Step& step) const;
  vectors<T> spill_of(std::int64_t leaf) const;
  std::int64_t forward_task(const task& mine) const;
  std::int64_t backward_task(const task& mine) const;

  factor_view<const T, Int> factor_;
  factor_form form_;
  operation op_;
  solve_ranges ranges_;
  solve_tree<Int> tree_;
  std::int64_t at_once_, threads_, scratch_rows_;  // the columns that take part in a pass
  range spilt_rows_;                               // all that belong to nodes above the leaves
  workspace<T> scratch_, spill_;
};

}  // namespace ozr::tembrix
