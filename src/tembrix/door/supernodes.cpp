#include "src/tembrix/door/supernodes.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <tuple>
#include <vector>

#include "common/core/tuning.h"
#include "src/tembrix/symbolic.h"

namespace ozr::tembrix::door {
namespace {

template <class Int>
struct column_tree : planned_columns<Int> {
  workspace<Int> parent;  // as in src/tembrix/symbolic.h
  workspace<Int> counts;  // the entries of each column of L, with the diagonal

  column_tree(const planned_columns<Int>& columns, const ordered_neighbours<Int>& neighbours)
      : planned_columns<Int>(columns),
        parent(needed<Int>(columns.count)),
        counts(needed<Int>(columns.count)) {
    const workspace<Int> work = needed<Int>(4 * columns.count);
    elimination_tree(
        columns.count,
        [&](int64_t k, const auto& visit) { std::ranges::for_each(neighbours.before(k), visit); },
        parent.data(), work.data());
    count_columns(
        columns.count,
        [&](int64_t k, const auto& visit) { std::ranges::for_each(neighbours.after(k), visit); },
        parent.data(), counts.data(), work.data());
  }
};

// Columns that will be one dense trapezoid. Sizes count columns of the tree.
struct group {
  int64_t first, width, below;
  double zeros;

  double entries() const { return width * ((width + 1) / 2.0 + below); }
  // The child's columns get all rows of this group.
  double zeros_for(const group& child) const { return double(child.width) * (width + below - child.below); }
  void take(const group& child) {
    zeros += child.zeros + zeros_for(child);
    width += child.width;
    first = std::min(first, child.first);
  }
};

// In columns. A narrower supernode costs more in calls and indices than its zeros would in arithmetic.
constexpr int64_t least_width = 4;

bool worth_merging(const group& child, group parent, double scalars_a_column, bool solves_first) {
  const double added = parent.zeros_for(child), kept = child.entries();
  parent.take(child);
  const double width = parent.width * scalars_a_column, share = parent.zeros / parent.entries();
  if (width <= least_width) return true;
  // In a tree, where one row is below, a solve takes another supernode as soon as the zeros.
  if (width <= 16 && parent.below <= 1 && solves_first) return false;
  if (width <= 16) return share < 0.65;  // with 0.5 a cube has three times the supernodes
  if (width <= 48) return share < 0.1;
  // Any small child would vanish in the share of a large parent, and gain nothing there.
  return share < 0.05 && added < kept / 4;
}

// Groups by rising last columns, which puts children before their parents.
struct group_tree {
  int64_t count = 0;
  int64_t leading = 0;
  workspace<int64_t> group_of;  // each column
  workspace<int64_t> parent;
  workspace<double> entries;
};

template <class Int>
group_tree merge_columns(const column_tree<Int>& tree) {
  const int64_t n = tree.count;
  // A group stands at its last column; `into` leads there from the others.
  const workspace<group> groups = needed<group>(n);
  workspace<int64_t> into = needed<int64_t>(n, no_node);
  for (int64_t j = 0; j < n; ++j) groups[j] = {j, 1, tree.counts[j] - 1, 0};
  const auto last_of = [&](int64_t j) {
    int64_t last = j;
    while (into[last] != no_node) last = into[last];
    while (j != last) j = std::exchange(into[j], last);
    return last;
  };
  const auto merge = [&](int64_t child, int64_t last) {
    groups[last].take(groups[child]);
    into[child] = last;
  };
  const auto merge_if = [&](const auto& wanted, int64_t child, int64_t last) {
    const bool possible = child < tree.leading ? last < tree.leading : groups[last].first == child + 1;
    if (possible && wanted(child, groups[child], groups[last])) merge(child, last);
  };
  const auto merge_where = [&](const auto& wanted) {
    for (int64_t j = 0; j < n; ++j)
      if (into[j] == no_node && tree.parent[j] != no_node) merge_if(wanted, j, last_of(tree.parent[j]));
  };
  merge_where([&](int64_t j, const group&, const group&) { return tree.tied[j]; });
  merge_where([](int64_t, const group& child, const group& parent) { return parent.zeros_for(child) == 0; });
  const double scalars_a_column = std::accumulate(tree.scalars, tree.scalars + n, 0.0) / n;
  const auto worthwhile = [&](int64_t, const group& child, const group& parent) {
    return worth_merging(child, parent, scalars_a_column, tree.solves_first);
  };
  // Narrow roots, as all columns of a diagonal are, go together though nothing joins them. So do narrow siblings with
  // one row below them: the last one waits for the next, and then for the parent.
  const workspace<int64_t> waiting = needed<int64_t>(n + 1, no_node);
  for (int64_t j = 0; j < n; ++j) {
    if (into[j] != no_node) continue;
    if (waiting[j] != no_node) merge_if(worthwhile, waiting[j], j);
    const int64_t last = tree.parent[j] == no_node ? n : last_of(tree.parent[j]);
    const bool waits = last == n || (groups[j].below == 1 && tree.solves_first);
    int64_t child = j;
    if (waits && j < tree.leading && groups[j].width < least_width) {
      child = std::exchange(waiting[last], j);
      if (child == no_node) continue;
      if (groups[child].width + groups[j].width <= least_width) {
        merge(child, j);
        continue;
      }
    }
    if (last != n) merge_if(worthwhile, child, last);
  }

  group_tree merged;
  merged.group_of = needed<int64_t>(n);
  for (int64_t j = 0; j < n; ++j) {
    if (into[j] == no_node) merged.group_of[j] = merged.count++;
    if (j < tree.leading) merged.leading = merged.count;
  }
  merged.parent = needed<int64_t>(merged.count);
  merged.entries = needed<double>(merged.count);
  for (int64_t j = n - 1; j >= 0; --j) {
    if (into[j] != no_node) {
      merged.group_of[j] = merged.group_of[into[j]];
      continue;
    }
    // The trailing groups are no part of the tree: they stay where they are.
    const bool has_parent = tree.parent[j] != no_node && tree.parent[j] < tree.leading;
    merged.parent[merged.group_of[j]] = has_parent ? merged.group_of[tree.parent[j]] : no_node;
    merged.entries[merged.group_of[j]] = groups[j].entries();
  }
  return merged;
}

// The nodes of a perfect binary tree are numbered leaves first, then level by level.
constexpr int64_t node_number(int64_t leaves, int64_t level, int64_t index) {
  return 2 * leaves - (2 * leaves >> level) + index;
}

// Gives each leading group a node of such a tree, so that a group's ancestors lie in its node or above it.
class tree_cutter {
 public:
  tree_cutter(const group_tree& tree, int64_t leaves, bool for_ranks)
      : tree_(tree),
        leaves_(leaves),
        for_ranks_(for_ranks),
        node_(needed<int64_t>(tree.leading, no_node)),
        first_child_(needed<int64_t>(tree.leading, no_node)),
        sibling_(needed<int64_t>(tree.leading)),
        weight_(needed<double>(tree.leading, 0)) {
    forest roots;
    for (int64_t g = 0; g < tree.leading; ++g) {
      weight_[g] += tree.entries[g];
      if (tree.parent[g] == no_node) {
        roots.push_back(g);
        continue;
      }
      weight_[tree.parent[g]] += weight_[g];
      sibling_[g] = std::exchange(first_child_[tree.parent[g]], g);
    }
    std::ranges::sort(roots, lighter());
    cut(std::move(roots), std::countr_zero(static_cast<uint64_t>(leaves)), 0);
    for (int64_t g = tree.leading - 1; g >= 0; --g) {
      if (node_[g] == no_node) node_[g] = node_[tree.parent[g]];
    }
  }

  int64_t node_of(int64_t g) const { return node_[g]; }

 private:
  using forest = std::vector<int64_t>;  // roots, the heaviest last

  struct by_weight {
    const double* weight;
    bool operator()(int64_t a, int64_t b) const { return std::pair(weight[a], a) < std::pair(weight[b], b); }
  };
  by_weight lighter() const { return {weight_.data()}; }

  struct halves {
    forest roots[2];
    double weight[2] = {0, 0};
  };
  halves halve(const forest& roots) const {
    halves two;
    const auto take = [&](int side, auto first, auto end) {
      two.roots[side].insert(two.roots[side].end(), first, end);
      for (; first != end; ++first) two.weight[side] += weight_[*first];
    };
    // Equal ones, as all of a diagonal are, stay side by side: else every leaf would reach over all of a vector.
    for (auto root = roots.rbegin(); root != roots.rend();) {
      const double weight = weight_[*root];
      const auto end = std::find_if(root, roots.rend(), [&](int64_t g) { return weight_[g] != weight; });
      const int lighter = two.weight[1] < two.weight[0];
      const double behind = (two.weight[1 - lighter] - two.weight[lighter]) / weight;
      const auto middle = root + std::min<int64_t>(end - root, std::ceil((end - root + behind) / 2));
      take(lighter, root, middle);
      take(1 - lighter, middle, end);
      root = end;
    }
    for (forest& side : two.roots) std::ranges::reverse(side);
    return two;
  }

  // Takes heaviest roots into the node, where they go slower than in the halves, as long as evener halves
  // repay that.
  void cut(forest roots, int64_t level, int64_t index) {
    const int64_t node = node_number(leaves_, level, index);
    if (level == 0) {
      for (const int64_t root : roots) node_[root] = node;
      return;
    }
    constexpr int most_branchings = 64;  // bounds the search on trees that have no good cut
    // Those who share a node, threads or ranks, wait for each other, and a side that has several of them is faster.
    // Each rank has about four leaves, and its messages for a supernode take as long as some entries.
    const int64_t ranks = for_ranks_ ? (int64_t{1} << level) / 4 : 0;
    const double speed_of_side = for_ranks_ ? std::max<int64_t>(ranks / 2, 1) : level > 1 ? 2 : 1;
    const double messages = ranks > 1 ? 1000 : 0;
    forest taken;
    halves best;
    double alone = 0, best_time = std::numeric_limits<double>::infinity();
    for (int branchings = 0;; branchings += roots.size() > 1) {
      halves two = halve(roots);
      const double evenly = alone + (two.weight[0] + two.weight[1]) / 2 / speed_of_side;
      const double time = alone + std::max(two.weight[0], two.weight[1]) / speed_of_side;
      if (time < best_time) {
        best_time = time;
        best = std::move(two);
        for (const int64_t g : std::exchange(taken, {})) node_[g] = node;
      }
      if (roots.empty() || best_time <= 1.01 * evenly || branchings == most_branchings) break;

      const int64_t heaviest = roots.back();
      roots.pop_back();
      taken.push_back(heaviest);
      alone += tree_.entries[heaviest] + messages;
      const int64_t others = roots.size();
      for (int64_t child = first_child_[heaviest]; child != no_node; child = sibling_[child])
        roots.push_back(child);
      std::sort(roots.begin() + others, roots.end(), lighter());
      std::inplace_merge(roots.begin(), roots.begin() + others, roots.end(), lighter());
    }
    for (const int side : {0, 1}) cut(std::move(best.roots[side]), level - 1, 2 * index + side);
  }

  const group_tree& tree_;
  int64_t leaves_;
  bool for_ranks_;
  workspace<int64_t> node_, first_child_, sibling_;
  workspace<double> weight_;  // of each subtree
};

// Sorts short runs of an order that has children before their parents, so that groups alike come side by side and the
// processor foresees the loops over them. Longer runs would scatter the rows of the matrix.
template <class NodeOf>
void bring_alike_together(const group_tree& tree, const NodeOf& node_of, int64_t* order) {
  constexpr int64_t run = 128;
  const workspace<int64_t> height = needed<int64_t>(tree.leading, 0);
  for (int64_t g = 0; g < tree.leading; ++g) {
    if (tree.parent[g] == no_node) continue;
    int64_t& above = height[tree.parent[g]];
    above = std::max(above, height[g] + 1);
  }
  const auto place = [&](int64_t g) { return std::tuple(node_of(g), height[g], tree.entries[g]); };
  for (int64_t begin = 0; begin < tree.leading; begin += run)
    std::ranges::stable_sort(order + begin, order + std::min(begin + run, tree.leading), {}, place);
}

// Appends the panels of the group in new positions `begin` to `end` - 1, of about equal width.
template <class Int>
void cut_into_panels(const column_tree<Int>& tree, int64_t begin, int64_t end, int64_t widest,
                     supernode_plan<Int>& plan) {
  int64_t width = 0;
  for (int64_t k = begin; k < end; ++k) width += tree.scalars[plan.column_at[k]];
  const int64_t panels = (width + widest - 1) / widest;
  for (int64_t k = begin, passed = 0, next = 0; k < end; passed += tree.scalars[plan.column_at[k++]]) {
    if (passed * panels < next * width || (k > begin && tree.tied[plan.column_at[k - 1]])) continue;
    plan.first_column[plan.count++] = static_cast<Int>(k + 1);
    next = passed * panels / width + 1;
  }
}

// node_end holds the last supernode of each node, or of the one before it.
template <class Int>
workspace<Int> map_of(const workspace<int64_t>& node_end, int64_t leaves) {
  workspace<Int> words = needed<Int>(subtree_map<Int>{nullptr, leaves}.length(), 0);
  const subtree_map<Int> map{words.data(), leaves};
  const auto write = [&](Int* pair, int64_t first_node, int64_t last_node) {
    pair[0] = static_cast<Int>(first_node == 0 ? 1 : node_end[first_node - 1] + 1);
    pair[1] = static_cast<Int>(node_end[last_node]);
  };
  write(map.top_pair(), leaves, 2 * leaves - 2);
  for (int64_t leaf = 0; leaf < leaves; ++leaf) {
    write(map.leaf_pair(leaf), leaf, leaf);
    for (int64_t level = 0; level < map.levels(); ++level) {
      const int64_t node = node_number(leaves, level, leaf >> level);
      write(map.node_pair(leaf, level), node, node);
    }
  }
  return words;
}

}  // namespace

template <class Int>
supernode_plan<Int> plan_supernodes(const planned_columns<Int>& columns,
                                    const ordered_neighbours<Int>& neighbours, int64_t leaves) {
  const column_tree<Int> tree(columns, neighbours);
  const group_tree groups = merge_columns(tree);
  std::optional<tree_cutter> cutter;
  if (leaves > 1) cutter.emplace(groups, leaves, columns.for_ranks);
  const int64_t root = 2 * leaves - 2;
  const auto node_of = [&](int64_t g) { return cutter && g < groups.leading ? cutter->node_of(g) : root; };

  const workspace<int64_t> order = needed<int64_t>(groups.count), rank = needed<int64_t>(groups.leading);
  postorder(groups.leading, groups.parent.data(), rank.data(), order.data());
  for (int64_t g = 0; g < groups.leading; ++g) order[rank[g]] = g;
  std::iota(order.begin() + groups.leading, order.end(), groups.leading);
  if (cutter)
    std::stable_sort(order.begin(), order.begin() + groups.leading,
                     [&](int64_t a, int64_t b) { return node_of(a) < node_of(b); });

  if (columns.solves_first) bring_alike_together(groups, node_of, order.data());

  // The columns of a group keep their order. `next` goes from its first new position to its end.
  const workspace<int64_t> next = needed<int64_t>(groups.count, 0);
  for (const int64_t g : groups.group_of) ++next[g];
  int64_t placed = 0;
  for (const int64_t g : order) placed += std::exchange(next[g], placed);
  supernode_plan<Int> plan;
  plan.column_at = needed<Int>(columns.count);
  for (Int j = 0; j < columns.count; ++j) plan.column_at[next[groups.group_of[j]]++] = j;

  plan.first_column = needed<Int>(columns.count + 1);
  const workspace<int64_t> node_end = needed<int64_t>(root + 1, 0);
  const int64_t widest = core::tuned("widest panel", widest_panel);
  int64_t begin = 0;
  for (const int64_t g : order) {
    cut_into_panels(tree, begin, next[g], widest, plan);
    begin = next[g];
    node_end[node_of(g)] = plan.count;
  }
  plan.first_column[plan.count] = static_cast<Int>(columns.count + 1);
  plan.column_supernode = needed<Int>(columns.count);
  for (Int s = 0; s < plan.count; ++s)
    std::fill(&plan.column_supernode[plan.first_column[s] - 1],
              &plan.column_supernode[plan.first_column[s + 1] - 1], s + 1);
  for (int64_t node = 1; node <= root; ++node) node_end[node] = std::max(node_end[node], node_end[node - 1]);
  if (leaves > 1) plan.subtree_map = map_of<Int>(node_end, leaves);
  return plan;
}

template supernode_plan<int64_t> plan_supernodes(const planned_columns<int64_t>&,
                                                 const ordered_neighbours<int64_t>&, int64_t);
template supernode_plan<int32_t> plan_supernodes(const planned_columns<int32_t>&,
                                                 const ordered_neighbours<int32_t>&, int64_t);

}  // namespace ozr::tembrix::door
