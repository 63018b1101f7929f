// Bisection by levels. Neighbours are joined in pairs until the graph is small; that graph is cut between the
// levels of a search (level_structure.h), and the cut edges are covered by a separator, which is carried back
// and refined on each finer graph (one_sided_refinement.h). No random numbers take part.
//
// The order of the distributed solver rests on this alone, and callers see it: every tie is broken
// on purpose.
#pragma once

#include "common/sparse/row_sort.h"
#include "common/tembrix/level_structure.h"
#include "common/tembrix/one_sided_refinement.h"

namespace ozr::tembrix {

// As group_by, but the members of a group come as sort_pairs leaves them. That decides the order of the
// neighbours in the quotient.
template <class Int>
grouping<Int> group_by_sorting(workspace<Int> group_of, Int count) {
  grouping<Int> groups = group_by(std::move(group_of), count);
  const workspace<Int> keys = needed<Int>(groups.group_of.size());
  std::ranges::copy(groups.group_of, keys.data());
  std::iota(groups.members.begin(), groups.members.end(), Int{0});
  sparse::sort_pairs(keys.data(), keys.size(), sparse::companion<Int>{groups.members.data()});
  return groups;
}

// Joins each vertex with the first free neighbour at its heaviest edge. Every tenth vertex has its turn
// first, so that pairs form all over the graph.
template <class Int>
grouping<Int> pairs_at_heavy_edges(const graph_view<Int>& graph) {
  constexpr std::int64_t stride = 10, heaviest_pair = 8191;
  constexpr Int single = -1;
  workspace<Int> pair_of = needed<Int>(graph.vertices, single);
  Int count = 0;
  for (std::int64_t first = 0; first < stride; ++first) {
    for (std::int64_t next = first; next < graph.vertices; next += stride) {
      const Int v = static_cast<Int>(next);
      if (pair_of[v] != single) continue;
      const Int partner = graph.heaviest_neighbour(v, [&](Int u) {
        return pair_of[u] == single && graph.weight(v) + graph.weight(u) <= heaviest_pair;
      });
      pair_of[v] = pair_of[partner] = count++;
    }
  }
  return group_by_sorting(std::move(pair_of), count);
}

// Takes vertices into the separator until no edge joins the sides: first those with the most such edges, the
// last of equals; of lone edges the end whose side has given fewer.
template <class Int>
void cover_cut_edges(const graph_view<Int>& graph, side* sides) {
  const auto across = [&](Int v, Int u) { return sides[u] == opposite(sides[v]); };
  const workspace<Int> cut_edges = needed<Int>(graph.vertices);
  // The last vertex stands first.
  maximum_tree<Int> most_cut(graph.vertices);
  const auto place = [&](Int v) { return graph.vertices - 1 - v; };
  for (Int v = 0; v < graph.vertices; ++v) {
    cut_edges[v] =
        static_cast<Int>(std::ranges::count_if(graph.around(v), [&](Int u) { return across(v, u); }));
    if (cut_edges[v] > 0) most_cut.set(place(v), cut_edges[v]);
  }
  Int given[2] = {};
  const auto take = [&](Int v) {
    for (const Int u : graph.around(v))
      if (across(v, u)) most_cut.set(place(u), --cut_edges[u]);
    most_cut.set(place(v), cut_edges[v] = 0);
    ++given[std::exchange(sides[v], separator)];
  };
  while (most_cut.maximum() > 0) {
    const Int most = most_cut.maximum();
    take(place(most_cut.first_reaching(most)));
    if (most == 1) break;
  }
  for (Int v = 0; v < graph.vertices; ++v) {
    if (cut_edges[v] == 0) continue;
    const side giving = given[upper_side] > given[lower_side] ? lower_side : upper_side;
    take(sides[v] == giving ? v
                            : *std::ranges::find_if(graph.around(v), [&](Int u) { return across(v, u); }));
  }
}

// Without pairs or refinement. The graph has vertices; the other arguments are those of level_structure.
template <class Int>
bisection cut_by_levels(const graph_view<Int>& graph, std::int64_t effort, std::int64_t widest_level) {
  bisection sides = level_structure(graph, effort, widest_level).cut();
  if (sides) cover_cut_edges(graph, sides.data());
  return sides;
}

template <class Int>
bisection cut_coarsely_and_refine(const graph_view<Int>& graph, int coarsenings) {
  constexpr int coarsest = 1000, most_coarsenings = 7;
  // Only a large graph that pairs don't make smaller, as one of hubs, uses this up. There the search for an
  // outlying vertex would take the square of its size.
  constexpr std::int64_t effort = std::int64_t{1} << 25;
  bisection sides;
  if (graph.vertices > coarsest && coarsenings < most_coarsenings) {
    if (const grouping<Int> pairs = pairs_at_heavy_edges(graph); pairs.count < graph.vertices)
      sides =
          project(cut_coarsely_and_refine(quotient<edges::weighted>(graph, pairs), coarsenings + 1), pairs);
  }
  if (!sides) sides = cut_by_levels(graph, effort, graph.vertices);
  one_sided_refinement(graph, coarsenings == 0).refine(sides);
  return sides;
}

// A side may be empty; without edges the upper one is.
template <class Int>
bisection bisect_by_levels(const graph_view<Int>& graph) {
  // Levels split components off one at a time, which takes the square of their number.
  constexpr int most_components = 64;
  if (graph.entries() == 0) return needed<side>(graph.vertices, lower_side);
  const auto by_levels = [](const graph_view<Int>& part) { return cut_coarsely_and_refine(part, 0); };
  const grouping<Int> parts = components(graph);
  if (parts.count <= most_components) return by_levels(graph);
  return share_components(graph, parts, graph.total_weight() / 2, by_levels);
}

}  // namespace ozr::tembrix
