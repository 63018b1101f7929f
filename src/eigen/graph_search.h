// What a look at the graph of a matrix tells of a factor and of a Krylov run, before either begins.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "src/eigen/triangle.h"

namespace ozr::eigen {

struct graph_search {
  std::int64_t depth = 0;  // the fronts of a search through a component, at most
  double width = 0;        // of the fronts, as the vertices see them on average: about that of the separators
  std::int64_t core = 0;   // vertices that are left when leaves fall off, one by one: those fill no factor
};

// False when memory is refused.
[[nodiscard]] inline bool search_graph(const pencil& matrices, graph_search& found) {
  const std::int64_t n = matrices.order();
  upper_triangle<double> both;
  const workspace<std::int64_t> queue(n), degree(n);
  const workspace<bool> is_reached(n);
  const auto add_edges = [&](const auto& add) {
    const auto add_edge = [&](std::int64_t i, std::int64_t j, double value) {
      if (i == j) return;
      add(i, j, value);
      add(j, i, value);
    };
    for_each_entry(matrices.a, add_edge);
    if (matrices.b) for_each_entry(*matrices.b, add_edge);
  };
  if (!queue || !degree || !is_reached || both.gather(n, add_edges) != sparse::status::success) return false;
  const triangle_view<double> graph = both.view();
  const auto for_each_neighbour = [&](std::int64_t v, const auto& visit) {
    for (std::int64_t p = graph.begin(v); p < graph.end(v); ++p) visit(graph.column(p));
  };

  std::int64_t root = 0;
  for (int search = 0; search < 2; ++search) {  // the second one starts from afar
    found = {};
    std::fill(is_reached.begin(), is_reached.end(), false);
    std::int64_t end = 0, next_root = 0, fronts = 0;
    const auto reach = [&](std::int64_t v) {
      if (!std::exchange(is_reached[v], true)) queue[end++] = v;
    };
    reach(root);
    for (std::int64_t next = 0; next < n;) {
      const std::int64_t front_end = end;
      found.width += std::pow(front_end - next, 2) / static_cast<double>(n);
      found.depth = std::max(found.depth, ++fronts);
      while (next < front_end) for_each_neighbour(queue[next++], reach);
      if (end == next) fronts = 0;
      while (end == next && next_root < n) reach(next_root++);
    }
    root = queue[n - 1];
  }

  std::int64_t leaves = 0;
  for (std::int64_t v = 0; v < n; ++v) {
    degree[v] = graph.length(v);
    if (degree[v] <= 1) queue[leaves++] = v;
  }
  for (std::int64_t next = 0; next < leaves; ++next) {
    for_each_neighbour(queue[next], [&](std::int64_t v) {
      if (--degree[v] == 1) queue[leaves++] = v;
    });
  }
  found.core = n - leaves;
  return true;
}

}  // namespace ozr::eigen
