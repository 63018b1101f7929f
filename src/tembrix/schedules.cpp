#include "src/tembrix/schedules.h"

#include <algorithm>
#include <atomic>

#include "common/tembrix/builds.h"
#include "src/runtime/parallel.h"

namespace ozr::tembrix {

// A node with a share of the columns.
template <class T, class Int>
struct solve_schedule<T, Int>::task {
  std::int64_t level, first_leaf;
  supernode_range supernodes;
  range columns;
  vectors<T> x;
  T* scratch;
};

template <class T, class Int>
solve_schedule<T, Int>::solve_schedule(const factor_view<const T, Int>& factor, factor_form form,
                                       operation op, const solve_ranges& ranges, const solve_tree<Int>& tree,
                                       std::int64_t columns, std::int64_t threads)
    : factor_(factor),
      form_(form),
      op_(op),
      ranges_(ranges),
      tree_(tree),
      columns_(columns),
      threads_(threads),
      scratch_rows_(factor.most_rows_below(factor.all())),
      spilt_rows_{factor.order(), factor.order()} {
  const std::int64_t leaves = tree.map.leaves;
  for (std::int64_t level = 1; level < tree.map.levels(); ++level) {
    for (std::int64_t leaf = 0; leaf < leaves; leaf += std::int64_t{1} << level) {
      const supernode_range above = tree.map.node(leaf, level);
      if (!above.empty()) spilt_rows_.begin = std::min(spilt_rows_.begin, factor.first_row(above.first));
    }
  }
  scratch_ = workspace<T>(leaves * columns * scratch_rows_);
  spill_ = workspace<T>(leaves * columns * spilt_rows_.size());
}

template <class T, class Int>
supernode_range solve_schedule<T, Int>::node(std::int64_t leaf, std::int64_t level,
                                             supernode_range without_tree) const {
  if (tree_.map.leaves == 1) return without_tree;
  if (level > 0 || !tree_.leaf_table) return tree_.map.node(leaf, level);
  const Int* const pair = tree_.leaf_table + 2 * leaf * tree_.map.levels();
  return {pair[0], pair[1]};
}

template <class T, class Int>
template <class Step>
void solve_schedule<T, Int>::run_level(std::int64_t level, supernode_range without_tree, vectors<T> x,
                                       std::int64_t& status, const Step& step) const {
  const std::int64_t nodes = tree_.map.leaves >> level,
                     shares = std::clamp<std::int64_t>(threads_ / nodes, 1, columns_);
  std::atomic<std::int64_t> first{status};  // the region orders everything else
  parallel_run(nodes * shares, [&](std::int64_t part) {
    const std::int64_t index = part / shares, leaf = index << level;
    const range columns = share(part % shares, shares, columns_);
    const std::int64_t answer =
        step(task{level, leaf, node(leaf, level, without_tree), columns, x.columns(columns),
                  &scratch_[(index * columns_ + columns.begin) * scratch_rows_]});
    std::int64_t none = 0;
    if (answer != 0) first.compare_exchange_strong(none, answer, std::memory_order_relaxed);
  });
  status = first.load(std::memory_order_relaxed);
}

template <class T, class Int>
vectors<T> solve_schedule<T, Int>::spill_of(std::int64_t leaf, range columns) const {
  return vectors<T>{&spill_[leaf * columns_ * spilt_rows_.size()], spilt_rows_.size(), columns_}.columns(
      columns);
}

template <class T, class Int>
std::int64_t solve_schedule<T, Int>::forward_task(const task& mine) const {
  if (tree_.map.leaves == 1)
    return forward(factor_, form_, transposes(op_), mine.supernodes, mine.x, mine.scratch);
  const range rows = factor_.rows_of(mine.supernodes);
  const vectors<T> spill = spill_of(mine.first_leaf, mine.columns);
  if (mine.level == 0) {
    std::fill_n(spill.values, spill.ld * spill.count, T(0));
  } else {
    for (std::int64_t k = 0; k < std::int64_t{1} << mine.level; ++k) {
      const vectors<T> waiting = spill_of(mine.first_leaf + k, mine.columns);
      for (std::int64_t j = 0; j < waiting.count; ++j) {
        for (std::int64_t i = rows.begin; i < rows.end; ++i)
          mine.x.column(j)[i] += waiting.column(j)[i - spilt_rows_.begin];
      }
    }
  }
  return forward(factor_, form_, transposes(op_), mine.supernodes, mine.x, mine.scratch,
                 {rows.end, spill.values, spilt_rows_.begin, spill.ld});
}

template <class T, class Int>
std::int64_t solve_schedule<T, Int>::run(vectors<T> x) const {
  const std::int64_t top = tree_.map.levels() - 1;
  const solve_steps runs = ranges_.runs;
  std::int64_t status = 0;
  // Without a tree the interchanges are those of all supernodes up to the range's end.
  const auto convert_between = [&](bool before, bool after) {
    for (std::int64_t level = 0; level <= top && form_.has_diagonal_step() && before != after; ++level) {
      run_level(level, {1, ranges_.diagonal.last}, x, status, [&](const task& mine) {
        convert(factor_, factor_.row_pivots, form_, before, after, mine.supernodes, mine.x);
        return 0;
      });
    }
  };
  const auto conjugate_all = [&] {
    if (!is_complex<T> || !conjugates(op_)) return;
    run_level(top, {}, x, status, [&](const task& mine) {
      conjugate_rows(mine.x, {0, factor_.order()});
      return 0;
    });
  };

  conjugate_all();
  for (std::int64_t level = 0; level <= top && runs.forward; ++level) {
    run_level(level, ranges_.forward, x, status, [&](const task& mine) { return forward_task(mine); });
  }
  convert_between(runs.forward, runs.diagonal);
  for (std::int64_t level = 0; level <= top && runs.diagonal && form_.has_diagonal_step(); ++level) {
    run_level(level, ranges_.diagonal, x, status,
              [&](const task& mine) { return solve_diagonal(factor_, form_, mine.supernodes, mine.x); });
  }
  convert_between(runs.diagonal, runs.backward);
  for (std::int64_t level = top; level >= 0 && runs.backward; --level) {
    run_level(level, ranges_.backward, x, status, [&](const task& mine) {
      return backward(factor_, form_, transposes(op_), mine.supernodes, mine.x, mine.scratch);
    });
  }
  conjugate_all();
  return status;
}

#define OZR_INSTANTIATE(mark, field, Int, T) template class solve_schedule<T, Int>;
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix
