/*
 * Carries out a triangular solve on several threads, a batch of columns at a time. The constructor
 * decides how many columns a batch has and sizes the scratch and spill vectors for it; run cuts x
 * into batches, and run_at_once puts the forward, diagonal and backward steps in order. Each step
 * goes through run_level, which hands out the tasks of one level and returns when they are done,
 * so a level can rely on the one before.
 */
#include "src/tembrix/schedules.h"

#include <algorithm>
#include <atomic>
#include <functional>

#include "common/tembrix/builds.h"
#include "src/runtime/parallel.h"
#include "src/tembrix/sweeps.h"

namespace ozr::tembrix {

namespace {

// The rows below a panel in strips that depend on its shape alone. Each is at least as tall as the panel
// is wide.
template <class Int>
class panel_strips {
 public:
  // The width divides here, so it must not be 0. With width 16 a strip has 2048 rows, and 10000
  // rows below make 4 strips, if the list has as many entries. A panel with nothing below still
  // has one strip, an empty one.
  explicit panel_strips(const panel_shape<Int>& p) : p_(p) {
    constexpr std::int64_t least_rows = 256, least_values = 32768;  // a strip outlasts the start of a thread
    // As a strip counts for at least the width, count times width stays within the rows below. The
    // sums in backward_task need that to fit their scratch.
    const std::int64_t rows = std::max({least_rows, p.width, least_values / p.width});
    count_ = std::clamp<std::int64_t>(p.below() / rows, 1, std::max<std::int64_t>(p.listed - p.blocks, 1));
  }

  std::int64_t count() const { return count_; }
  // Entries index the row list; places count scalar rows from the first one below the diagonal
  // block, and give each strip its own piece of scratch.
  rows_below operator[](std::int64_t strip) const {
    const range own = share(strip, count_, p_.listed - p_.blocks),
                entries{p_.blocks + own.begin, p_.blocks + own.end};
    const std::int64_t first = scalar_rows({p_.blocks, entries.begin});
    return {entries, {first, first + scalar_rows(entries)}};
  }

 private:
  std::int64_t scalar_rows(range entries) const {
    std::int64_t rows = entries.size() * p_.rows.uniform_size();
    for (std::int64_t k = entries.begin; p_.rows.is_variable() && k < entries.end; ++k)
      rows += p_.rows.size(p_.row_list[k]);
    return rows;
  }

  const panel_shape<Int>& p_;
  std::int64_t count_;
};

// So many elements, and what fills their last line of the cache. Threads that write to one line wait for each other.
template <class T>
constexpr std::int64_t whole_lines(std::int64_t elements) {
  constexpr std::int64_t line = 64 / sizeof(T);
  return (elements + line - 1) / line * line;
}

}  // namespace

// A node of the tree, or without one a share of the columns.
template <class T, class Int>
struct solve_schedule<T, Int>::task {
  // Level 0 is that of the leaves. The leftmost leaf under a node tells which spill vector and
  // scratch are its own.
  std::int64_t level, first_leaf;
  supernode_range supernodes;
  std::int64_t threads;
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
      at_once_(columns),
      threads_(threads),
      scratch_rows_(whole_lines<T>(factor.most_rows_below(factor.all()))),
      spilt_rows_{factor.order(), factor.order()} {
  const std::int64_t leaves = tree.map.leaves;
  // The range starts out empty and grows down to the lowest row that a node above the leaves owns.
  for (std::int64_t level = 1; level < tree.map.levels(); ++level) {
    for (std::int64_t leaf = 0; leaf < leaves; leaf += std::int64_t{1} << level) {
      const supernode_range above = tree.map.node(leaf, level);
      if (!above.empty()) spilt_rows_.begin = std::min(spilt_rows_.begin, factor.first_row(above.first));
    }
  }
  // The leaves' vectors are never longer than the factor; their rows outside a leaf's own branch stay untouched.
  if (leaves > 1) {
    constexpr std::int64_t most_at_once = 64;
    const std::int64_t a_column = std::max<std::int64_t>(leaves * spilt_rows_.size(), 1);
    // If the factor has 1000000 values, 4 leaves with 10000 spilt rows need 40000 for a column, so
    // 25 columns go together.
    at_once_ = std::clamp<std::int64_t>(factor.lower_offset(factor.supernodes + 1) / a_column, 1,
                                        std::min(columns, most_at_once));
  }
  scratch_ = workspace<T>(leaves * at_once_ * scratch_rows_);
  spill_ = workspace<T>(leaves * at_once_ * spilt_rows_.size());
}

template <class T, class Int>
supernode_range solve_schedule<T, Int>::node(std::int64_t leaf, std::int64_t level,
                                             supernode_range without_tree) const {
  if (tree_.map.leaves == 1) return without_tree;
  if (level > 0 || !tree_.leaf_table) return tree_.map.node(leaf, level);
  // The table has a pair for each level, of which the first is read: with 3 levels, leaf 2 has its
  // pair at 12 and 13.
  const Int* const pair = tree_.leaf_table + 2 * leaf * tree_.map.levels();
  return {pair[0], pair[1]};
}

template <class T, class Int>
template <class Step>
void solve_schedule<T, Int>::run_level(std::int64_t level, supernode_range without_tree, vectors<T> x,
                                       std::int64_t& status, const Step& step) const {
  const bool by_tree = tree_.map.leaves > 1;
  const std::int64_t parts = by_tree ? tree_.map.leaves >> level : std::min(threads_, x.count);
  std::atomic<std::int64_t> first{status};  // the region orders everything else
  parallel_pieces(threads_, parts, [&](std::int64_t part) {
    const std::int64_t leaf = by_tree ? part << level : 0;
    const range columns = by_tree ? range{0, x.count} : share(part, parts, x.count);
    // One term of the scratch index is always 0: by the tree a part begins at column 0, by columns
    // the leaf is 0.
    const std::int64_t answer =
        step(task{level, leaf, node(leaf, level, without_tree), std::max<std::int64_t>(threads_ / parts, 1),
                  x.columns(columns), &scratch_[(leaf * at_once_ + columns.begin) * scratch_rows_]});
    std::int64_t none = 0;
    // The exchange succeeds only from 0, so the status of an earlier level stays. A failure does
    // not stop the steps that follow.
    if (answer != 0) first.compare_exchange_strong(none, answer, std::memory_order_relaxed);
  });
  status = first.load(std::memory_order_relaxed);
}

template <class T, class Int>
vectors<T> solve_schedule<T, Int>::spill_of(std::int64_t leaf) const {
  return {&spill_[leaf * at_once_ * spilt_rows_.size()], spilt_rows_.size(), at_once_};
}

template <class T, class Int>
std::int64_t solve_schedule<T, Int>::forward_task(const task& mine) const {
  const bool transposed = transposes(op_);
  if (tree_.map.leaves == 1)
    return forward(factor_, form_, transposed, mine.supernodes, mine.x, mine.scratch);
  const range rows = factor_.rows_of(mine.supernodes);
  const vectors<T> own = spill_of(mine.first_leaf);
  const spill_target<T> spill{rows.end, own.values, spilt_rows_.begin, own.ld};
  if (mine.level == 0) {
    // Clears what the last batch left, but only in the rows of nodes above this leaf, as no others
    // are read. Higher nodes spill into the same vector later and must add to it, so they clear
    // nothing.
    for (std::int64_t level = 1; level < tree_.map.levels(); ++level) {
      const range above = factor_.rows_of(tree_.map.node(mine.first_leaf, level));
      for (std::int64_t j = 0; j < mine.x.count && !above.empty(); ++j)
        std::fill_n(own.column(j) + above.begin - spilt_rows_.begin, above.size(), T(0));
    }
    return forward(factor_, form_, transposed, mine.supernodes, mine.x, mine.scratch, spill);
  }

  // Spilling subtracts, so what waits is added. At level 2 each column takes in the vectors of 4
  // leaves, in the order of k whatever the threads.
  parallel_pieces(mine.threads, mine.x.count, [&](std::int64_t j) {
    for (std::int64_t k = 0; k < std::int64_t{1} << mine.level; ++k) {
      const T* const waiting = spill_of(mine.first_leaf + k).column(j);
      for (std::int64_t i = rows.begin; i < rows.end; ++i)
        mine.x.column(j)[i] += waiting[i - spilt_rows_.begin];
    }
  });
  std::int64_t status = 0;
  for (std::int64_t s = mine.supernodes.first; s <= mine.supernodes.last; ++s) {
    const panel<const T, Int> p = factor_.panel(s);
    if (p.width == 0) continue;
    // The strips multiply by this panel's unknowns, so these must be found first.
    keep_first(status, forward_block(p, form_, transposed, mine.x));
    const panel_strips<Int> strips(p);
    parallel_pieces(mine.threads, strips.count(), [&](std::int64_t k) {
      const rows_below strip = strips[k];
      forward_update(p, strip, form_, transposed, mine.x, mine.scratch + strip.places.begin * mine.x.count,
                     spill);
    });
  }
  return status;
}

// A node above the leaves has the scratch of two or more of them. The second takes the strips' sums.
template <class T, class Int>
std::int64_t solve_schedule<T, Int>::backward_task(const task& mine) const {
  const bool transposed = transposes(op_);
  if (mine.level == 0) return backward(factor_, form_, transposed, mine.supernodes, mine.x, mine.scratch);
  std::int64_t status = 0;
  for (std::int64_t s = mine.supernodes.last; s >= mine.supernodes.first; --s) {
    const panel<const T, Int> p = factor_.panel(s);
    if (p.width == 0) continue;
    const panel_strips<Int> strips(p);
    const vectors<T> own = mine.x.from_row(p.first_row);
    // All strips update the panel's own rows, so each but the first needs a sum apart. With width
    // 300 and 1000 rows below there are at most 3 strips, and the sums end within 900 rows of the
    // second leaf's scratch.
    const auto sum_of = [&](std::int64_t k) {
      return vectors<T>{mine.scratch + (scratch_rows_ + k * p.width) * mine.x.count, p.width, mine.x.count};
    };
    parallel_pieces(mine.threads, strips.count(), [&](std::int64_t k) {
      const rows_below strip = strips[k];
      if (k > 0) std::fill_n(sum_of(k).values, p.width * mine.x.count, T(0));
      backward_update(p, strip, form_, transposed, mine.x, mine.scratch + strip.places.begin * mine.x.count,
                      k == 0 ? own : sum_of(k));
    });
    // Folded in by rising k, so that rounding does not depend on which strip ended first.
    for (std::int64_t k = 1; k < strips.count(); ++k) {
      for (std::int64_t j = 0; j < mine.x.count; ++j)
        std::transform(own.column(j), own.column(j) + p.width, sum_of(k).column(j), own.column(j),
                       std::plus());
    }
    keep_first(status, backward_block(p, form_, transposed, mine.x));
  }
  return status;
}

// Though const, this writes the scratch and spill vectors, so one schedule can serve only one
// solve at a time.
template <class T, class Int>
std::int64_t solve_schedule<T, Int>::run(vectors<T> x) const {
  std::int64_t status = 0;
  for (std::int64_t first = 0; first < x.count; first += at_once_)
    keep_first(status, run_at_once(x.columns({first, std::min(first + at_once_, x.count)})));
  return status;
}

template <class T, class Int>
std::int64_t solve_schedule<T, Int>::run_at_once(vectors<T> x) const {
  const std::int64_t top = tree_.map.levels() - 1;
  const solve_steps runs = ranges_.runs;
  std::int64_t status = 0;
  // Without a tree the interchanges are those of all supernodes up to the range's end.
  const auto convert_between = [&](bool before, bool after) {
    // Needed only where one of two neighbouring steps runs without the other: a forward step alone
    // converts after it, a diagonal step alone on both sides, a full solve not at all.
    for (std::int64_t level = 0; level <= top && form_.has_diagonal_step() && before != after; ++level) {
      run_level(level, {1, ranges_.diagonal.last}, x, status, [&](const task& mine) {
        convert(factor_, factor_.row_pivots, form_, before, after, mine.supernodes, mine.x);
        return 0;
      });
    }
  };
  const auto conjugate_all = [&] {
    if (!is_complex<T> || !conjugates(op_)) return;
    // The sweeps learn only whether op transposes, so conjugation falls to the vectors, before and
    // after. Each column must be taken by one part alone, as a second would undo the first.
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
    run_level(level, ranges_.diagonal, x, status, [&](const task& mine) {
      solve_diagonal(factor_, form_, mine.supernodes, mine.x);
      return 0;
    });
  }
  convert_between(runs.diagonal, runs.backward);
  // From the top down, since a node's unknowns depend on those of the nodes above it.
  for (std::int64_t level = top; level >= 0 && runs.backward; --level) {
    run_level(level, ranges_.backward, x, status, [&](const task& mine) { return backward_task(mine); });
  }
  conjugate_all();
  return status;
}

// The members are defined here, so other files can link only the types in this list.
#define OZR_INSTANTIATE(mark, field, Int, T) template class solve_schedule<T, Int>;
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix
