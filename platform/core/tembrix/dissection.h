// The steps of a nested dissection on one thread: which vertices are alike, and where to cut a graph.
//
// A cut is found on many levels. Neighbours are joined in pairs until the graph is small; there halves are
// grown from several vertices; the best separator is carried back and refined on every second level. A cut
// between the levels of a search competes with it, and wins on regular meshes. All depends on the graph and
// a seed.
#pragma once

#include "common/tembrix/level_bisection.h"
#include "platform/core/tembrix/separator_refinement.h"

namespace ozr_core::tembrix {

// A number that looks random, the same on every machine.
constexpr std::uint64_t scramble(std::uint64_t x) {
  x += 0x9e3779b97f4a7c15;
  x = (x ^ x >> 30) * 0xbf58476d1ce4e5b9;
  x = (x ^ x >> 27) * 0x94d049bb133111eb;
  return x ^ x >> 31;
}

// Groups of vertices that are neighbours of each other and of the same others.
template <class Int>
grouping<Int> alike_vertices(const graph_view<Int>& graph) {
  const workspace<std::uint64_t> key = needed<std::uint64_t>(graph.vertices);
  for (Int v = 0; v < graph.vertices; ++v) {
    key[v] = scramble(v);
    for (const Int u : graph.around(v)) key[v] += scramble(u);
  }
  workspace<Int> group_of = needed<Int>(graph.vertices, -1);
  const workspace<Int> seen_from = needed<Int>(graph.vertices, -1);
  Int count = 0;
  for (Int v = 0; v < graph.vertices; ++v) {
    if (group_of[v] >= 0) continue;
    group_of[v] = count++;
    seen_from[v] = v;
    for (const Int u : graph.around(v)) seen_from[u] = v;
    for (const Int u : graph.around(v)) {
      if (key[u] == key[v] && group_of[u] < 0 && graph.degree(u) == graph.degree(v) &&
          std::ranges::all_of(graph.around(u), [&](Int x) { return seen_from[x] == v; }))
        group_of[u] = group_of[v];
    }
  }
  return group_by(std::move(group_of), count);
}

// A side may weigh 1.4 times half the graph. Separators that must lie nearer to the middle are larger: with
// 1.1 the factor of a cube costs 40 % more.
constexpr std::int64_t heaviest_side(std::int64_t total_weight) { return total_weight * 7 / 10; }

template <class Int>
class multilevel_bisection {
 public:
  multilevel_bisection(const graph_view<Int>& graph, std::uint64_t seed)
      : total_weight_(graph.total_weight()),
        refinement_(graph.vertices, heaviest_side(total_weight_)),
        seed_(seed) {}

  // Of the graph, or of a coarser form of it. Each call takes other random numbers.
  bisection bisect(const graph_view<Int>& graph, int level = 0) {
    if (graph.vertices <= coarsest) return best_grown_half(graph);
    const grouping<Int> pairs = pair_up(graph);
    if (pairs.count > graph.vertices - graph.vertices / 20) return best_grown_half(graph);
    bisection sides = project(bisect(quotient<edges::weighted>(graph, pairs), level + 1), pairs);
    // On every level it would find no smaller separators, in more time.
    if (level % 2 == 0) refinement_.refine(graph, sides.data());
    return sides;
  }

  void refine(const graph_view<Int>& graph, side* sides) { refinement_.refine(graph, sides); }

 private:
  static constexpr Int coarsest = 120;
  static constexpr int grown_halves = 4;
  static constexpr Int single = -1;

  Int random_below(Int bound) {
    return static_cast<Int>(static_cast<unsigned __int128>(scramble(seed_++)) * bound >> 64);
  }

  // By rising degree, so that vertices with little choice find a partner. Equal ones are shuffled, but only
  // with those nearby in memory.
  workspace<Int> visiting_order(const graph_view<Int>& graph) {
    constexpr Int window = 256, most_degree = 64;
    const workspace<Int> shuffled = counting<Int>(graph.vertices);
    for (Int v = 1; v < graph.vertices; ++v)
      std::swap(shuffled[v], shuffled[v - random_below(v % window + 1)]);
    workspace<Int> degree = needed<Int>(graph.vertices);
    for (Int i = 0; i < graph.vertices; ++i) degree[i] = std::min(graph.degree(shuffled[i]), most_degree);
    workspace<Int> order = group_by(std::move(degree), Int{most_degree + 1}).members;
    for (Int& i : order) i = shuffled[i];
    return order;
  }

  // Joins each vertex with the free neighbour at its heaviest edge.
  grouping<Int> pair_up(const graph_view<Int>& graph) {
    const std::int64_t heaviest_pair = std::max<std::int64_t>(2, 3 * total_weight_ / (2 * coarsest));
    const workspace<Int> partner = needed<Int>(graph.vertices, single);
    Int singles = graph.vertices;
    const auto fit = [&](Int v, Int u) { return graph.weight(v) + graph.weight(u) <= heaviest_pair; };
    const auto join = [&](Int v, Int u) {
      partner[v] = u;
      partner[u] = v;
      singles -= 2;
    };
    for (const Int v : visiting_order(graph)) {
      if (partner[v] != single) continue;
      const Int best = graph.heaviest_neighbour(v, [&](Int u) { return partner[u] == single && fit(v, u); });
      if (best != v) join(v, best);
    }
    // Around a hub only one vertex finds a partner so. The others are joined with each other.
    if (singles > graph.vertices / 3) {
      for (Int hub = 0; hub < graph.vertices; ++hub) {
        Int waiting = single;
        for (const Int u : graph.around(hub)) {
          if (partner[u] != single) continue;
          if (waiting != single && fit(waiting, u)) {
            join(std::exchange(waiting, single), u);
          } else {
            waiting = u;
          }
        }
      }
    }
    workspace<Int> pair_of = needed<Int>(graph.vertices);
    Int count = 0;
    for (Int v = 0; v < graph.vertices; ++v)
      pair_of[v] = partner[v] == single || partner[v] > v ? count++ : pair_of[partner[v]];
    return group_by(std::move(pair_of), count);
  }

  bisection best_grown_half(const graph_view<Int>& graph) {
    const workspace<Int> queue = needed<Int>(graph.vertices);
    bisection best = needed<side>(graph.vertices), sides = needed<side>(graph.vertices);
    side_weights best_weights{};
    for (int attempt = 0; attempt < grown_halves; ++attempt) {
      // The queue's vertices that aren't taken yet are the border.
      std::ranges::fill(sides, upper_side);
      Int taken = 0, reached = 0;
      const auto reach = [&](Int v) {
        sides[v] = separator;
        queue[reached++] = v;
      };
      reach(random_below(graph.vertices));
      for (std::int64_t weight = 0; taken < reached; ++taken) {
        const Int v = queue[taken];
        if (2 * (weight += graph.weight(v)) > total_weight_) break;
        sides[v] = lower_side;
        for (const Int u : graph.around(v))
          if (sides[u] == upper_side) reach(u);
      }
      const side_weights weights = refinement_.refine(graph, sides.data());
      if (attempt == 0 || better(weights, best_weights, heaviest_side(total_weight_))) {
        best_weights = weights;
        std::swap(best, sides);
      }
    }
    return best;
  }

  const std::int64_t total_weight_;
  separator_refinement<Int> refinement_;
  std::uint64_t seed_;
};

// Whether many vertices have the same number of neighbours, as in a grid and in its parts.
template <class Int>
bool is_regular(const graph_view<Int>& graph) {
  constexpr Int most_degree = 64;
  std::array<Int, most_degree + 1> with_degree{};
  for (Int v = 0; v < graph.vertices; ++v) ++with_degree[std::min(graph.degree(v), most_degree)];
  return *std::ranges::max_element(with_degree) > 2 * (graph.vertices / 5);
}

// The best of `tries` bisections of a connected graph on many levels, and on regular meshes of one by the
// levels of a search, which would lose on others.
template <class Int>
bisection bisect_connected(const graph_view<Int>& graph, Int tries, std::uint64_t seed) {
  constexpr double most_refined = 1.4;      // times the best separator: heavier ones seldom catch up
  constexpr std::int64_t widest_level = 5;  // the same: in meshes up to 4, with many far edges up to 60
  multilevel_bisection<Int> multilevel(graph, seed);
  bisection best = multilevel.bisect(graph);
  const auto keep_better = [&](bisection other) {
    if (better(weigh(graph, other.data()), weigh(graph, best.data()), heaviest_side(graph.total_weight())))
      best = std::move(other);
  };
  for (Int attempt = 1; attempt < tries; ++attempt) keep_better(multilevel.bisect(graph));
  if (!is_regular(graph)) return best;
  // The levels are those of the graph itself, from the first outlying vertex that is found. Pairs would bend
  // them: on a cube of 60^3 they then miss the diagonal plane, and the factor costs 1.7 times as much.
  const auto weight = [&](const bisection& sides) { return weigh(graph, sides.data())[separator]; };
  bisection by_levels = cut_by_levels(graph, 0, widest_level * weight(best));
  if (!by_levels || weight(by_levels) > most_refined * weight(best)) return best;
  one_sided_refinement(graph, true).refine(by_levels);
  multilevel.refine(graph, by_levels.data());
  keep_better(std::move(by_levels));
  return best;
}

// No side weighs more than heaviest_side(), so a dissection always gets on. A side may be empty, as in
// a clique.
template <class Int>
bisection bisect(const graph_view<Int>& graph, Int tries, std::uint64_t seed) {
  const auto connected = [&](const graph_view<Int>& part) { return bisect_connected(part, tries, seed); };
  const grouping<Int> parts = components(graph);
  if (parts.count == 1) return connected(graph);
  return share_components(graph, parts, heaviest_side(graph.total_weight()), connected);
}

}  // namespace ozr_core::tembrix
