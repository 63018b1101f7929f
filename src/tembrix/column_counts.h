// The entries of a Cholesky factor, counted on several threads from the graph, its order and its tree.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/sparse/row_view.h"
#include "src/tembrix/symbolic.h"

namespace ozr::tembrix {

// Every part has two arrays as long as the matrix: their memory limits the parts, and so does adding them up.
constexpr std::int64_t counting_parts(std::int64_t cores, std::int64_t n) {
  constexpr std::int64_t most_elements = 64'000'000, most_parts = 16;
  std::int64_t parts = std::max<std::int64_t>(cores, 1);
  while (parts > 1 && n > most_elements / parts) parts /= 2;
  return std::min({parts, most_parts, n});
}

// All contents count from the graph's base.
template <class Int>
struct ordered_graph {
  sparse::row_view<Int> graph;
  const Int *perm, *iperm, *parent;
};

// Adds the row at position k, which is `line` of the graph, to the counts of the columns left of the
// diagonal, and answers how many these are. Marks start as 0.
template <class Int>
Int count_row(const ordered_graph<Int>& ordered, Int k, std::int64_t line, Int* mark, Int* counts) {
  const sparse::row_view<Int>& graph = ordered.graph;
  const auto neighbours = [&](Int, const auto& visit) {
    for (std::int64_t p = graph.begin(line); p < graph.end(line); ++p)
      visit(ordered.iperm[graph.column(p)] - graph.base);
  };
  const struct {
    const Int* parent;
    std::int64_t base;
    std::int64_t operator[](std::int64_t node) const { return parent[node] - base; }
  } parents{ordered.parent, graph.base};
  Int found = 0;
  climb_row_subtree(k, neighbours, parents, mark, [&](std::int64_t column) { ++counts[column], ++found; });
  return found;
}

// Answers the entries in all, or a negative status. Row counts leave the diagonal out, column counts don't.
template <class Int>
std::int64_t count_factor(const ordered_graph<Int>& ordered, std::int64_t cores, Int* row_counts,
                          Int* column_counts);

}  // namespace ozr::tembrix
