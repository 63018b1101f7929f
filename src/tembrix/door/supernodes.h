// From the elimination tree to supernodes that are fast to work with, and to their final order.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <ranges>
#include <span>

#include "common/tembrix/failure.h"
#include "common/tembrix/weighted_graph.h"
#include "src/tembrix/door/matrix_copy.h"
#include "src/tembrix/ordering.h"
#include "src/tembrix/symbolic.h"

namespace ozr::tembrix::door {

// Uncut, the top separator would keep one core busy while the others wait for it.
inline constexpr int64_t widest_panel = 192;

// The neighbours of each position of an order, those before it first. Several passes go from position to position, and
// in the graph itself they would wait for memory at each.
template <class Int>
class ordered_neighbours {
 public:
  ordered_neighbours() = default;
  // The positions from `first_full` on count as neighbours of each other. To say so of the first is enough.
  ordered_neighbours(const graph_view<Int>& graph, const Int* perm, const Int* iperm, int64_t first_full)
      : start_(needed<Int>(graph.vertices + int64_t{1})),
        first_later_(needed<Int>(graph.vertices)),
        listed_(needed<Int>(graph.entries() + 2 * (graph.vertices - first_full))) {
    start_[0] = 0;
    for (Int k = 0; k < graph.vertices; ++k) {
      const Int added = k > first_full ? 1 : k == first_full ? graph.vertices - 1 - k : 0;
      start_[k + 1] = start_[k] + graph.degree(perm[k]) + added;
    }
    // The graph is read as it lies in memory.
    for (Int vertex = 0; vertex < graph.vertices; ++vertex) {
      const Int k = iperm[vertex];
      Int next = start_[k], end = start_[k + 1];
      for (const Int v : graph.around(vertex)) {
        // Which of the two comes next can't be foreseen, so this has no branches.
        const Int j = iperm[v], is_earlier = j < k;
        end -= 1 - is_earlier;
        listed_[is_earlier ? next : end] = j;
        next += is_earlier;
      }
      if (k > first_full) listed_[next++] = static_cast<Int>(first_full);
      first_later_[k] = next;
      std::iota(&listed_[next], &listed_[end], k + 1);
    }
  }

  std::span<const Int> before(int64_t k) const { return {&listed_[start_[k]], &listed_[first_later_[k]]}; }
  std::span<const Int> after(int64_t k) const { return {&listed_[first_later_[k]], &listed_[start_[k + 1]]}; }

 private:
  workspace<Int> start_, first_later_, listed_;
};

// Columns by their positions, from 0. They may be blocks.
template <class Int>
struct planned_columns {
  int64_t count;
  int64_t leading;  // the columns from this one on keep their places, and share no supernode with the others
  const Int* scalars;  // how many scalar columns each stands for
  const bool* tied;    // whether a column must stay in one supernode with the next, its parent
  // Whether solves go first. Else supernodes are as wide as the choice of pivots wants them, and their order is a true
  // postorder, as a factor in a file wants it.
  bool solves_first;
  bool for_ranks;  // whether processes will share the supernodes, or threads
};

template <class Int>
struct supernode_plan {
  workspace<Int> column_at;  // the old position at each new one; the factor keeps its entries
  int64_t count = 0;
  workspace<Int> first_column;      // of each supernode and the end, new positions from 1
  workspace<Int> column_supernode;  // of each new position, from 1
  workspace<Int> subtree_map;       // none for a single leaf
};

// Merges columns while few zeros arise and cuts wide supernodes into panels. The tree is cut into `leaves`
// parts of about equal size, a power of two, and the nodes above them; supernodes are numbered leaves first,
// then level by level, about in postorder inside each.
template <class Int>
supernode_plan<Int> plan_supernodes(const planned_columns<Int>& columns,
                                    const ordered_neighbours<Int>& neighbours, int64_t leaves);

// The vertex at each position of the order in which the front doors eliminate. Partners count as one vertex and come
// side by side; marked vertices are left out and come last.
template <class Int, class Marked>
workspace<Int> pivot_order(const graph_view<Int>& graph, const workspace<Int>& partner,
                           const Marked& marked) {
  const int64_t n = graph.vertices;
  workspace<Int> order = needed<Int>(n);
  const workspace<Int> position = needed<Int>(n);
  const auto order_units = [&](Int units, const Int* start, const Int* neighbours, Int* unit_at) {
    fail_unless(order_to_factorise<Int>(units, start, neighbours, 0, unit_at, position.data()) == 0,
                OZR_TEMBRIX_NO_MEMORY);
  };
  const auto vertices = std::views::iota(Int{0}, graph.vertices);
  if (!partner && std::ranges::none_of(vertices, marked)) {
    order_units(graph.vertices, graph.start, graph.neighbours, order.data());
    return order;
  }

  const workspace<Int> unit_of = needed<Int>(n, no_node), leader = needed<Int>(n);
  const auto for_members = [&](Int unit, const auto& visit) {
    visit(leader[unit]);
    if (partner && partner[leader[unit]] != no_node) visit(partner[leader[unit]]);
  };
  Int units = 0;
  for (Int v = 0; v < n; ++v) {
    if (marked(v) || unit_of[v] != no_node) continue;
    leader[units] = v;
    for_members(units, [&](Int member) { unit_of[member] = units; });
    ++units;
  }

  Int* next = order.data();
  if (units > 0) {
    const auto joined = pattern<Int>::gather(units, units, graph.entries(), [&](Int unit, const auto& add) {
      for_members(unit, [&](Int member) {
        for (const Int v : graph.around(member)) {
          if (unit_of[v] != no_node && unit_of[v] != unit) add(unit_of[v]);
        }
      });
    });
    const workspace<Int> unit_at = needed<Int>(units);
    order_units(units, joined.row_start.data(), joined.col_index.data(), unit_at.data());
    for (const Int unit : unit_at) for_members(unit, [&](Int member) { *next++ = member; });
  }
  for (Int v = 0; v < n; ++v) {
    if (marked(v)) *next++ = v;
  }
  return order;
}

}  // namespace ozr::tembrix::door
