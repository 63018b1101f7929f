// The graphs that the library and its peer work on: 100,000 vertices, or fewer, with ten random edges of whole weights
// for each.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

struct random_graph {
  std::int64_t vertices;
  std::vector<std::int64_t> row_start = std::vector<std::int64_t>(vertices + 1);
  std::vector<std::int32_t> column;
  std::vector<float> weight;

  // With `lower` only edges that lead to a vertex of a lower number.
  explicit random_graph(bool lower = false, std::int64_t vertices = 100000) : vertices(vertices) {
    std::mt19937 source(1);
    std::uniform_int_distribution<std::int64_t> vertex(0, vertices - 1);
    std::vector<std::pair<std::int64_t, std::int64_t>> edges(10 * vertices);
    for (auto& [from, to] : edges) {
      from = vertex(source);
      to = vertex(source);
    }
    std::sort(edges.begin(), edges.end());
    edges.erase(std::unique(edges.begin(), edges.end()), edges.end());
    for (const auto& [from, to] : edges) {
      if (lower && to >= from) continue;
      ++row_start[from + 1];
      column.push_back(static_cast<std::int32_t>(to));
      weight.push_back(static_cast<float>(source() % 9 + 1));
    }
    for (std::int64_t i = 0; i < vertices; ++i) row_start[i + 1] += row_start[i];
  }
};
