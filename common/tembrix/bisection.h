// A graph cut into two sides that no edge joins, and the separator between them.
#pragma once

#include <array>

#include "common/tembrix/weighted_graph.h"

namespace ozr::tembrix {

// In an ordering the lower side comes first, then the upper one, then the separator.
enum side : std::uint8_t { lower_side, upper_side, separator };

constexpr side opposite(side one) { return one == lower_side ? upper_side : lower_side; }

// The side of each vertex.
using bisection = workspace<side>;

// What the sides and the separator weigh.
struct side_weights : std::array<std::int64_t, 3> {
  side lighter_side() const { return (*this)[lower_side] > (*this)[upper_side] ? upper_side : lower_side; }
  std::int64_t lighter() const { return (*this)[lighter_side()]; }
  std::int64_t heavier() const { return (*this)[opposite(lighter_side())]; }
};

template <class Int>
side_weights weigh(const graph_view<Int>& graph, const side* sides) {
  side_weights weights{};
  for (Int v = 0; v < graph.vertices; ++v) weights[sides[v]] += graph.weight(v);
  return weights;
}

// The vertices of each side, ascending.
template <class Int>
grouping<Int> group_by_side(const side* sides, Int vertices) {
  workspace<Int> group_of = needed<Int>(vertices);
  std::copy_n(sides, vertices, group_of.data());
  return group_by(std::move(group_of), Int{3});
}

// Each vertex takes the side of its group.
template <class Int>
bisection project(const bisection& of_groups, const grouping<Int>& groups) {
  bisection sides = needed<side>(groups.group_of.size());
  for (std::int64_t v = 0; v < sides.size(); ++v) sides[v] = of_groups[groups.group_of[v]];
  return sides;
}

// Cuts between the components: they go, heaviest first, to the lighter side. One that weighs more than
// `most_whole` is itself cut by bisect(its graph).
template <class Int, class Bisect>
bisection share_components(const graph_view<Int>& graph, const grouping<Int>& parts, std::int64_t most_whole,
                           const Bisect& bisect) {
  const workspace<Int> weight = needed<Int>(parts.count, 0), order = counting<Int>(parts.count);
  for (Int v = 0; v < graph.vertices; ++v) weight[parts.group_of[v]] += graph.weight(v);
  std::ranges::sort(order, {}, [&](Int part) { return std::pair(-weight[part], part); });

  bisection sides = needed<side>(graph.vertices);
  side_weights weights{};
  for (const Int part : order) {
    const std::span<const Int> members = parts.members_of(part);
    const bisection own = weight[part] > most_whole ? bisect(subgraph(graph, members)) : bisection();
    const side lighter = weights.lighter_side();
    for (std::int64_t i = 0; i < std::ssize(members); ++i) {
      const side taken = sides[members[i]] = own ? own[i] : lighter;
      weights[taken] += graph.weight(members[i]);
    }
  }
  return sides;
}

}  // namespace ozr::tembrix
