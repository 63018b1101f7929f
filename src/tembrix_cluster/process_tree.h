// Which rank works on which supernodes, and with whom.
//
// The supernodes are cut into a perfect binary tree of ranges: subtrees at its leaves, level 0, and
// separators above them. Every node belongs to a group of consecutive ranks, which holds the groups of its
// children. At each level a rank owns one run of supernodes; the runs of a group follow each other in the
// order of its ranks.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#include "common/share.h"
#include "common/tembrix/factor_view.h"
#include "src/tembrix_cluster/communicator.h"

namespace ozr::tembrix {

// No tree whose leaves can be counted has more.
inline constexpr int most_levels = 64;

constexpr bool is_leaf_count(std::int64_t leaves) {
  return leaves > 0 && std::has_single_bit(static_cast<std::uint64_t>(leaves));
}
constexpr int levels_of(std::int64_t leaves) { return std::bit_width(static_cast<std::uint64_t>(leaves)); }

// Nodes count from 0, the root, level by level and from the left: the children of k are 2k + 1 and 2k + 2.
constexpr range nodes_at(int level, std::int64_t leaves) {
  const std::int64_t count = leaves >> level;
  return {count - 1, 2 * count - 1};
}

// Tables hold a range as a pair of its first and last number.
template <class Int>
supernode_range read_pair(const Int* table, std::int64_t pair) {
  return {table[2 * pair], table[2 * pair + 1]};
}
// Every empty range becomes (2, 1).
template <class Int>
void write_pair(Int* table, std::int64_t pair, supernode_range of) {
  table[2 * pair] = static_cast<Int>(of.empty() ? 2 : of.first);
  table[2 * pair + 1] = static_cast<Int>(of.empty() ? 1 : of.last);
}

// A view of the two tables that every rank has.
template <class Int>
struct process_tree {
  int ranks;
  std::int64_t leaves;     // a power of two
  const Int* range_table;  // pair rank * levels + level: the rank's supernodes at that level
  const Int* rank_tree;    // a pair for each node: its first and last rank

  int levels() const { return levels_of(leaves); }
  std::int64_t range_table_length() const { return std::int64_t{2} * ranks * levels(); }
  std::int64_t rank_tree_length() const { return 4 * leaves; }

  supernode_range own(std::int64_t rank, int level) const {
    return read_pair(range_table, rank * levels() + level);
  }
  range ranks_of(std::int64_t node) const { return {rank_tree[2 * node], rank_tree[2 * node + 1] + 1}; }

  // Whether any ranks work together at a level.
  bool has_groups(int level) const {
    const range nodes = nodes_at(level, leaves);
    for (std::int64_t node = nodes.begin; node < nodes.end; ++node)
      if (ranks_of(node).size() > 1) return true;
    return false;
  }
  // The ranks with whom a rank works at a level, itself among them.
  range group(int rank, int level) const {
    const range nodes = nodes_at(level, leaves);
    for (std::int64_t node = nodes.begin; node < nodes.end; ++node) {
      const range members = ranks_of(node);
      if (members.begin <= rank && rank < members.end) return members;
    }
    return {rank, rank + 1};
  }
};

// A level as one rank sees it. The members of its group are the ranks of `members`, from 0.
template <class Int>
struct tree_level {
  const communicator& members;
  const process_tree<Int>& tree;
  int number;
  int first_rank;

  bool is_shared() const { return members.size() > 1; }
  supernode_range of_member(int member) const { return tree.own(first_rank + member, number); }
  supernode_range own() const { return of_member(members.rank()); }
};

// The communicators of a rank's groups. Making them and letting them go are collective.
template <class Int>
class level_groups {
 public:
  level_groups(const communicator& ranks, const process_tree<Int>& tree) : tree_(tree), rank_(ranks.rank()) {
    for (int level = 0; level < tree.levels(); ++level) {
      const range group = tree.group(rank_, level);
      // Most levels need no messages for it: either all ranks work alone, or all together.
      if (group.size() == ranks.size()) {
        members_[level] = communicator(ranks.handle());
      } else if (tree.has_groups(level)) {
        members_[level] = ranks.split(static_cast<int>(group.begin));
      }
    }
  }

  int levels() const { return tree_.levels(); }
  tree_level<Int> operator[](int level) const {
    return {members_[level], tree_, level, rank_ - members_[level].rank()};
  }

 private:
  process_tree<Int> tree_;
  int rank_;
  std::array<communicator, most_levels> members_;
};

// Fills a rank tree. The sides of a node get ranks by their work, at least one each, so that the slower side
// is as fast as can be; a node with one rank stays whole. work(node) is that of all supernodes in and below
// a node.
template <class Int, class Work>
void share_ranks(int ranks, std::int64_t leaves, const Work& work, Int* rank_tree) {
  const auto give = [&](std::int64_t node, std::int64_t first, std::int64_t last) {
    rank_tree[2 * node] = static_cast<Int>(first);
    rank_tree[2 * node + 1] = static_cast<Int>(last);
  };
  give(0, 0, ranks - 1);
  for (std::int64_t node = 0; node < leaves - 1; ++node) {
    const std::int64_t first = rank_tree[2 * node], last = rank_tree[2 * node + 1], count = last - first + 1;
    std::int64_t on_left = 1;
    if (count > 2) {
      const double left = work(2 * node + 1), right = work(2 * node + 2);
      const auto time = [&](std::int64_t k) { return std::max(left / k, right / (count - k)); };
      while (on_left + 1 < count && time(on_left + 1) < time(on_left)) ++on_left;
    }
    give(2 * node + 1, first, first + on_left - 1);
    give(2 * node + 2, std::min(first + on_left, last), last);
  }
  give(2 * leaves - 1, 0, -1);  // the table has room for one node more
}

// Cuts supernodes into runs of about equal width, and calls take(member, run) for each member in turn. A run
// may be empty. The members factor their runs one after the other, while later ones update theirs. Later columns
// are lower but take more updates, so that equal widths are close to the best cut.
template <class Int, class Take>
void share_supernodes(supernode_range of, std::int64_t members, const Int* first_column, const Take& take) {
  const auto width = [&](std::int64_t s) -> double { return first_column[s] - first_column[s - 1]; };
  double left = of.empty() ? 0 : first_column[of.last] - first_column[of.first - 1];
  std::int64_t next = of.first;
  for (std::int64_t member = 0; member < members; ++member) {
    const std::int64_t first = next;
    const double due = left / static_cast<double>(members - member);
    double taken = 0;
    // A supernode goes to the member that has the larger half of it.
    while (next <= of.last && (member == members - 1 || taken + width(next) / 2 <= due))
      taken += width(next++);
    left -= taken;
    take(member, supernode_range{first, next - 1});
  }
}

}  // namespace ozr::tembrix
