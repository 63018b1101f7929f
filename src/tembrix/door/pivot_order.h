// The order in which the front doors eliminate, around what must keep its place.
#pragma once

#include <algorithm>
#include <cstdint>
#include <ranges>

#include "common/tembrix/weighted_graph.h"
#include "src/tembrix/door/pattern.h"
#include "src/tembrix/ordering.h"
#include "src/tembrix/tree.h"

namespace ozr::tembrix::door {

// The vertex at each position. Partners count as one vertex and come side by side; marked vertices are left
// out and come last.
template <class Int, class Marked>
workspace<Int> pivot_order(const graph_view<Int>& graph, const workspace<Int>& partner,
                           const Marked& marked) {
  const int64_t n = graph.vertices;
  workspace<Int> order = needed<Int>(n);
  const workspace<Int> position = needed<Int>(n);
  const auto order_units = [&](Int units, const Int* start, const Int* neighbours, Int* unit_at) {
    fail_unless(order_to_factorise<Int>(units, start, neighbours, {}, unit_at, position.data()) == 0,
                OZR_TEMBRIX_NO_MEMORY);
  };
  const auto vertices = std::views::iota(Int{0}, graph.vertices);
  // With no partners and no marks, each vertex is its own unit, so the ordering's answer needs no
  // unfolding.
  if (!partner && std::ranges::none_of(vertices, marked)) {
    order_units(graph.vertices, graph.start, graph.neighbours, order.data());
    return order;
  }

  // A marked vertex keeps no_node here, which is how the gathering below passes over it.
  const workspace<Int> unit_of = needed<Int>(n, no_node), leader = needed<Int>(n);
  const auto for_members = [&](Int unit, const auto& visit) {
    visit(leader[unit]);
    if (partner && partner[leader[unit]] != no_node) visit(partner[leader[unit]]);
  };
  Int units = 0;
  for (Int v = 0; v < n; ++v) {
    // A vertex that has a unit came in as the partner of a lower one. The partner of an unmarked
    // vertex must be unmarked too, or it would be placed twice.
    if (marked(v) || unit_of[v] != no_node) continue;
    leader[units] = v;
    for_members(units, [&](Int member) { unit_of[member] = units; });
    ++units;
  }

  Int* next = order.data();
  if (units > 0) {
    // No entry of the graph is visited twice, so graph.entries() bounds what is added.
    const auto joined = pattern<Int>::gather(units, units, graph.entries(), [&](Int unit, const auto& add) {
      for_members(unit, [&](Int member) {
        for (const Int v : graph.around(member)) {
          if (unit_of[v] != no_node && unit_of[v] != unit) add(unit_of[v]);
        }
      });
    });
    const workspace<Int> unit_at = needed<Int>(units);
    order_units(units, joined.row_start.data(), joined.col_index.data(), unit_at.data());
    // If 0 and 3 are partners and 2 is marked, the units are {0, 3} and {1}. A unit_at of 1, 0
    // then gives 1, 0, 3, and the loop below adds 2.
    for (const Int unit : unit_at) for_members(unit, [&](Int member) { *next++ = member; });
  }
  for (Int v = 0; v < n; ++v) {
    if (marked(v)) *next++ = v;
  }
  return order;
}

}  // namespace ozr::tembrix::door
