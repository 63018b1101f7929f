// Graphs to order, and what an order costs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <random>
#include <string>
#include <vector>

namespace ozr::test {

// Ascending lists of neighbours.
template <class Int>
struct adjacency {
  // The neighbours of v stand at start[v] to start[v + 1] - 1. The 0 at the front is there from
  // the beginning, so a graph without vertices is valid too and vertices() gives 0 for it.
  std::vector<Int> start{0}, neighbours;
  Int vertices() const { return static_cast<Int>(start.size() - 1); }
};

// Edges may stand in either direction, twice, or from a vertex to itself; lists() puts that right.
// With a number alone, as in edge_list{80}, it is that many vertices without edges.
struct edge_list {
  int vertices = 0;
  std::vector<std::pair<int, int>> edges = {};

  // Enters each edge at both ends, then sorts and thins out the rows. For 3 vertices and the edges
  // {1, 0}, {0, 1}, {2, 2}, the starts are {0, 1, 2, 2} and the neighbours {1, 0}.
  template <class Int>
  adjacency<Int> lists() const {
    std::vector<std::vector<Int>> rows(vertices);
    for (const auto& [a, b] : edges)
      if (a != b) rows[a].push_back(b), rows[b].push_back(a);
    adjacency<Int> graph;
    for (std::vector<Int>& row : rows) {
      // std::unique removes only equal numbers that stand side by side, so the row has to be
      // sorted first.
      std::ranges::sort(row);
      graph.neighbours.insert(graph.neighbours.end(), row.begin(), std::unique(row.begin(), row.end()));
      graph.start.push_back(static_cast<Int>(graph.neighbours.size()));
    }
    return graph;
  }
};

// Vertex (x, y, z) has the number x + nx * (y + ny * z). Each vertex is joined only to those
// before it, so no edge appears twice: in grid(3, 2), vertex 4 gets the edges to 3 and 1. With nx
// alone it is a path.
inline edge_list grid(int nx, int ny = 1, int nz = 1) {
  edge_list graph{nx * ny * nz};
  for (int v = 0; v < graph.vertices; ++v) {
    if (v % nx > 0) graph.edges.push_back({v, v - 1});
    if (v / nx % ny > 0) graph.edges.push_back({v, v - nx});
    if (v >= nx * ny) graph.edges.push_back({v, v - nx * ny});
  }
  return graph;
}

inline edge_list clique(int n) {
  edge_list graph{n};
  for (int v = 0; v < n; ++v)
    for (int u = 0; u < v; ++u) graph.edges.push_back({v, u});
  return graph;
}

// Draws may repeat an edge or join a vertex to itself, so `edges` is an upper bound. The remainder
// is taken straight from the generator, whose sequence the standard fixes, so a seed gives the
// same graph with every library.
inline edge_list random_edges(int n, int edges, unsigned seed = 1) {
  std::mt19937 random(seed);
  edge_list graph{n};
  while (edges-- > 0) {
    const int v = random() % n;
    graph.edges.push_back({v, random() % n});
  }
  return graph;
}

// Both graphs, with no edge between them.
inline edge_list operator+(edge_list left, const edge_list& right) {
  // The right graph's numbers are shifted by the left's count, which therefore may grow only after
  // this loop.
  for (const auto& [a, b] : right.edges) left.edges.push_back({left.vertices + a, left.vertices + b});
  left.vertices += right.vertices;
  return left;
}

// Copy k has the vertices from k * graph.vertices on. Moving the sum along keeps the time linear
// in the result, which matters for the 20000 copies of one test.
inline edge_list copies(const edge_list& graph, int count) {
  edge_list all;
  while (count-- > 0) all = std::move(all) + graph;
  return all;
}

// A new vertex 0 is the neighbour of all.
inline edge_list with_hub(const edge_list& graph) {
  // The single vertex on the left pushes the given graph up by one, which frees number 0 for the
  // hub.
  edge_list all = edge_list{1} + graph;
  for (int v = 1; v < all.vertices; ++v) all.edges.push_back({0, v});
  return all;
}

// Each vertex becomes `unknowns` vertices, as in a system of equations on a mesh.
inline edge_list with_unknowns(const edge_list& mesh, int unknowns) {
  // Unknown k of vertex v has the number v * unknowns + k, and the unknowns of one vertex form a
  // clique. Along an edge of the mesh, i runs through all pairs: for 2 unknowns, (0, 0), (0, 1),
  // (1, 0), (1, 1).
  edge_list graph = copies(clique(unknowns), mesh.vertices);
  for (const auto& [a, b] : mesh.edges)
    for (int i = 0; i < unknowns * unknowns; ++i)
      graph.edges.push_back({a * unknowns + i / unknowns, b * unknowns + i % unknowns});
  return graph;
}

struct named_graph {
  std::string name;
  edge_list graph;
};

// The known sums in distributed.cpp are looked up by these names. Changing a listed graph changes
// its sum, and renaming one means that its sum is no longer compared.
inline std::vector<named_graph> graphs_of_all_shapes() {
  return {{"one vertex", {1}},
          {"one edge", grid(2)},
          {"no edges", {700}},
          {"path", grid(3000)},
          {"small square", grid(9, 9)},
          {"cube", grid(14, 13, 12)},
          {"three unknowns", with_unknowns(grid(25, 24), 3)},
          {"clique", clique(260)},
          {"star", with_hub({3000})},
          {"dense row", with_hub(grid(40, 40))},
          {"two squares", grid(30, 30) + grid(28, 28)},
          {"many blocks", copies(grid(3, 2), 300)},
          {"square among dust", edge_list{150} + grid(45, 45) + copies(grid(2), 80)},
          {"random", random_edges(2500, 5000)},
          {"nearly complete", random_edges(300, 120000)}};
}

// True for exactly the numbers 0 to n - 1, in any order. A repeated number or a left-over -1 puts
// some sorted place out of step. The list is taken by value because it is sorted.
template <class Int>
bool is_permutation(std::vector<Int> numbers) {
  std::ranges::sort(numbers);
  for (std::size_t i = 0; i < numbers.size(); ++i)
    if (numbers[i] != static_cast<Int>(i)) return false;
  return true;
}

struct factor_cost {
  double entries = 0;     // below the diagonal
  double operations = 0;  // the sum of the squares of the columns' lengths
};

// Of the Cholesky factor, when vertex v stands at position[v].
template <class Int>
factor_cost cost_of(const adjacency<Int>& graph, const std::vector<Int>& position) {
  // Walks each row of the factor up the elimination tree. Take the path 0-1-2 with its middle
  // vertex first: row 1 reaches column 0, and row 2 reaches column 0 and climbs to column 1. The
  // lengths are 3, 2 and 1, hence 3 entries, one of them fill, and 9 + 4 + 1 = 14 operations.
  const Int n = graph.vertices();
  // `length` counts the diagonal, so it starts at 1. A parent of -1 marks a column that no later
  // row has reached yet.
  std::vector<Int> vertex(n), parent(n, -1), seen(n, -1), length(n, 1);
  for (Int v = 0; v < n; ++v) vertex[position[v]] = v;
  for (Int row = 0; row < n; ++row) {
    for (Int e = graph.start[vertex[row]]; e < graph.start[vertex[row] + 1]; ++e) {
      // Only columns before the row count. The climb ends at a column already seen in this row,
      // because everything above it has been counted as well. Each step counts one entry, so the
      // time grows with the fill of the order under test.
      for (Int column = position[graph.neighbours[e]]; column < row && seen[column] != row;
           column = parent[column]) {
        seen[column] = row;
        ++length[column];
        // The first row to reach a column is its parent. The loop then steps to `row` itself and
        // stops.
        if (parent[column] < 0) parent[column] = row;
      }
    }
  }
  factor_cost cost;
  for (const Int entries : length) {
    cost.entries += entries - 1;
    cost.operations += static_cast<double>(entries) * entries;
  }
  return cost;
}

}  // namespace ozr::test
