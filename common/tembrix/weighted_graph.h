// Undirected graphs as the orderings see them, and the graphs that are made from one: of its groups, and of
// some of its vertices.
//
// A dissection asks for memory at every step and can do nothing without it. So all that builds on this header
// throws std::bad_alloc, and the entry points turn that into their status.
#pragma once

#include <cstdint>
#include <numeric>
#include <span>

#include "common/workspace.h"

namespace ozr::tembrix {

// 0, 1, 2 and so on.
template <class Int>
workspace<Int> counting(std::int64_t count) {
  workspace<Int> made = needed<Int>(count);
  std::iota(made.begin(), made.end(), Int{0});
  return made;
}

// Lists of neighbours, counted from 0. Each edge stands once in the lists of both its ends; no vertex is its
// own neighbour.
template <class Int>
struct graph_view {
  Int vertices = 0;
  const Int* start = nullptr;
  const Int* neighbours = nullptr;
  const Int* vertex_weights = nullptr;  // null: all are 1
  const Int* edge_weights = nullptr;    // likewise

  Int entries() const { return start[vertices]; }
  Int degree(Int v) const { return start[v + 1] - start[v]; }
  std::span<const Int> around(Int v) const { return {neighbours + start[v], neighbours + start[v + 1]}; }
  Int weight(Int v) const { return vertex_weights ? vertex_weights[v] : 1; }
  Int edge_weight(Int entry) const { return edge_weights ? edge_weights[entry] : 1; }
  Int total_weight() const {
    return vertex_weights ? std::accumulate(vertex_weights, vertex_weights + vertices, Int{0}) : vertices;
  }

  // Of the neighbours that are `eligible`, the first at the heaviest edge; v itself if there is none.
  template <class Eligible>
  Int heaviest_neighbour(Int v, const Eligible& eligible) const {
    Int best = v, heaviest = 0;
    for (Int e = start[v]; e < start[v + 1]; ++e) {
      if (edge_weight(e) <= heaviest || !eligible(neighbours[e])) continue;
      best = neighbours[e];
      heaviest = edge_weight(e);
    }
    return best;
  }
};

// A graph and the one block in which its arrays lie.
template <class Int>
struct owned_graph : graph_view<Int> {
  workspace<Int> block;
};

// Vertices in groups: those of group g are members[start[g]] to members[start[g + 1] - 1].
template <class Int>
struct grouping {
  Int count = 0;
  workspace<Int> group_of, start, members;

  std::span<const Int> members_of(Int g) const { return {&members[start[g]], &members[start[g + 1]]}; }
};

// The members of each group come in ascending order.
template <class Int>
grouping<Int> group_by(workspace<Int> group_of, Int count) {
  const std::int64_t vertices = group_of.size();
  grouping<Int> groups{count, std::move(group_of), needed<Int>(count + std::int64_t{1}, 0),
                       needed<Int>(vertices)};
  for (const Int g : groups.group_of) ++groups.start[g];
  std::partial_sum(groups.start.begin(), groups.start.end(), groups.start.begin());
  for (std::int64_t v = vertices - 1; v >= 0; --v)
    groups.members[--groups.start[groups.group_of[v]]] = static_cast<Int>(v);
  return groups;
}

enum class edges { plain, weighted };

// The graph of the groups. A group weighs what its members do, and lists the other groups in the order in
// which its members meet them. A weighted edge weighs what the edges between its two groups do.
template <edges Edges, class Int>
owned_graph<Int> quotient(const graph_view<Int>& graph, const grouping<Int>& groups) {
  constexpr bool weighted = Edges == edges::weighted;
  const std::int64_t count = groups.count, room = graph.entries();
  workspace<Int> block = needed<Int>(2 * count + 1 + (weighted ? 2 : 1) * room);
  Int* const start = block.data();
  Int* const vertex_weights = start + count + 1;
  Int* const neighbours = vertex_weights + count;
  Int* const edge_weights = weighted ? neighbours + room : nullptr;

  const workspace<Int> last_entry = needed<Int>(count, -1);  // that names a group
  Int end = start[0] = 0;
  for (Int g = 0; g < count; ++g) {
    const Int begin = end;
    Int weight = 0;
    for (const Int v : groups.members_of(g)) {
      weight += graph.weight(v);
      for (Int e = graph.start[v], last = graph.start[v + 1]; e < last; ++e) {
        const Int other = groups.group_of[graph.neighbours[e]];
        if (other == g) continue;
        if (last_entry[other] < begin) {
          if constexpr (weighted) edge_weights[end] = graph.edge_weight(e);
          neighbours[end] = other;
          last_entry[other] = end++;
        } else if constexpr (weighted) {
          edge_weights[last_entry[other]] += graph.edge_weight(e);
        }
      }
    }
    vertex_weights[g] = weight;
    start[g + 1] = end;
  }
  return {{groups.count, start, neighbours, vertex_weights, edge_weights}, std::move(block)};
}

// The graph of the `kept` vertices, numbered as they stand there, with their weights and plain edges.
// index_of(v) is the new number of a neighbour of a kept vertex, or negative when it isn't kept.
template <class Int, class IndexOf>
owned_graph<Int> subgraph(const graph_view<Int>& graph, std::span<const Int> kept, const IndexOf& index_of) {
  const std::int64_t count = std::ssize(kept);
  std::int64_t room = 0;
  for (const Int v : kept) room += graph.degree(v);
  workspace<Int> block = needed<Int>(2 * count + 1 + room);
  Int* const start = block.data();
  Int* const vertex_weights = start + count + 1;
  Int* const neighbours = vertex_weights + count;

  Int end = start[0] = 0;
  for (std::int64_t i = 0; i < count; ++i) {
    for (const Int u : graph.around(kept[i]))
      if (const Int index = index_of(u); index >= 0) neighbours[end++] = index;
    vertex_weights[i] = graph.weight(kept[i]);
    start[i + 1] = end;
  }
  return {{static_cast<Int>(count), start, neighbours, vertex_weights}, std::move(block)};
}

template <class Int>
owned_graph<Int> subgraph(const graph_view<Int>& graph, std::span<const Int> kept) {
  const workspace<Int> index = needed<Int>(graph.vertices, -1);
  for (Int i = 0; i < std::ssize(kept); ++i) index[kept[i]] = i;
  return subgraph(graph, kept, [&](Int v) { return index[v]; });
}

// The connected components, numbered by their first vertices.
template <class Int>
grouping<Int> components(const graph_view<Int>& graph) {
  // A forest in which each vertex points to a lower one of its component. Unlike a search, this reads the
  // lists in their order.
  workspace<Int> link = counting<Int>(graph.vertices);
  const auto root = [&](Int v) {
    while (link[v] != v) v = link[v] = link[link[v]];
    return v;
  };
  for (Int v = 0; v < graph.vertices; ++v) {
    Int own = v;
    for (const Int u : graph.around(v)) {
      if (u > v) continue;
      const Int other = root(u);
      link[std::max(own, other)] = std::min(own, other);
      own = std::min(own, other);
    }
  }
  Int count = 0;
  for (Int v = 0; v < graph.vertices; ++v) link[v] = link[v] == v ? count++ : link[link[v]];
  return group_by(std::move(link), count);
}

}  // namespace ozr::tembrix
