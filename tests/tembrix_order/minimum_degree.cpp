// The order by minimum degree, and the choice between it and a dissection.
#include <gtest/gtest.h>

#include "src/tembrix/ordering.h"
#include "tests/support/failures.h"
#include "tests/support/numbers.h"
#include "tests/tembrix_order/graphs.h"

namespace ozr::test {
namespace {

using i64 = std::int64_t;
using i32 = std::int32_t;

template <class Int>
struct ordering {
  // `vertex_at[k]` is the vertex that is eliminated k-th, the inverse of the positions that
  // cost_of() takes.
  std::vector<Int> vertex_at;
  double operations = 0;
  Int error = 0;
};

template <class Int>
ordering<Int> by_degree(const adjacency<Int>& graph) {
  // The list must have its full length before the call, which writes through a bare pointer.
  ordering<Int> result{std::vector<Int>(graph.vertices())};
  core::partitioner::minimum_degree(graph.vertices(), graph.start.data(), graph.neighbours.data(),
                                    result.vertex_at.data(), &result.operations, &result.error);
  return result;
}

template <class Int>
factor_cost cost_in_order(const adjacency<Int>& graph, const std::vector<Int>& vertex_at) {
  std::vector<Int> position(vertex_at.size());
  // Turns the order round: if vertex 7 stands at place 2, position[7] becomes 2.
  for (std::size_t k = 0; k < vertex_at.size(); ++k) position[vertex_at[k]] = static_cast<Int>(k);
  return cost_of(graph, position);
}

TEST(MinimumDegree, OrdersEveryShapeOfGraphAlikeInBothWidths) {
  for (const auto& [name, edges] : graphs_of_all_shapes()) {
    SCOPED_TRACE(name);
    const adjacency<i32> graph = edges.lists<i32>();
    const ordering<i32> result = by_degree(graph);
    ASSERT_EQ(result.error, 0);
    ASSERT_TRUE(is_permutation(result.vertex_at));
    // The widths must agree vertex for vertex, not just in cost.
    EXPECT_TRUE(std::ranges::equal(by_degree(edges.lists<i64>()).vertex_at, result.vertex_at));
  }
}

TEST(MinimumDegree, FactorsStaySmall) {
  // The limits for the path, the star and the blocks equal their numbers of edges (400 blocks of
  // 10 edges make 4000), so a single entry of fill fails. The others leave some fill.
  const struct {
    const char* name;
    edge_list edges;
    double entries;
  } cases[] = {{"path", grid(3000), 2999},
               {"star", with_hub({3000}), 3000},
               {"blocks without fill", copies(clique(5), 400), 4000},
               {"square", grid(100, 100), 2.0e5},  // row after row: 1.0e6
               {"cube", grid(16, 16, 16), 3.1e5},  // 1.0e6
               {"three unknowns", with_unknowns(grid(25, 24), 3), 5.4e4},
               {"dense row", with_hub(grid(40, 40)), 2.4e4}};
  for (const auto& [name, edges, entries] : cases) {
    const adjacency<i32> graph = edges.lists<i32>();
    const ordering<i32> result = by_degree(graph);
    const factor_cost cost = cost_in_order(graph, result.vertex_at);
    EXPECT_LE(cost.entries, entries) << name;
    // The operations that the ordering reports may be an estimate, but it must be within 30 per
    // cent of the exact count.
    EXPECT_NEAR(result.operations / cost.operations, 1, 0.3) << name;
  }
}

// With a vertex beside it, it's no longer a full band, and none of its steps are left out.
TEST(MinimumDegree, OrdersAFullBandAsInSteps) {
  // Width 0 is a graph without edges, width 1 a path.
  for (const int width : {0, 1, 2, 5, 40}) {
    SCOPED_TRACE(width);
    edge_list band{300};
    for (int v = 0; v < band.vertices; ++v)
      for (int u = std::max(v - width, 0); u < v; ++u) band.edges.push_back({v, u});
    const ordering<i32> result = by_degree(band.lists<i32>());
    ordering<i32> in_steps = by_degree((band + grid(1)).lists<i32>());
    // Vertex 300 is the lone one beside the band. Without it the two orders must be the same. Its
    // column has only the diagonal, which costs 1 * 1 operation, hence the 1 in the comparison of
    // the costs.
    std::erase(in_steps.vertex_at, band.vertices);
    EXPECT_EQ(result.vertex_at, in_steps.vertex_at);
    EXPECT_EQ(result.operations + 1, in_steps.operations);
  }
}

// The third graph is worth a try, but has no small separators. The last is a plane where a few far vertices are
// neighbours, which makes its levels as wide as those in space.
TEST(MinimumDegree, GivesWayToADissectionWhereThatPays) {
  edge_list short_cuts = grid(230, 230);
  for (const auto& edge : random_edges(short_cuts.vertices, 100).edges) short_cuts.edges.push_back(edge);
  // The flag says whether a dissection should win over minimum degree.
  for (const auto& [edges, dissected] : {std::pair(grid(50, 50), false),
                                         std::pair(grid(28, 28, 28), true),
                                         std::pair(random_edges(4000, 14000), false),
                                         {short_cuts, false}}) {
    const adjacency<i64> graph = edges.lists<i64>();
    const i64 n = graph.vertices();
    std::vector<i64> perm(n), iperm(n);
    ASSERT_EQ(tembrix::order_to_factorise<i64>(n, graph.start.data(), graph.neighbours.data(), 0, perm.data(),
                                               iperm.data()),
              0);
    ASSERT_TRUE(is_permutation(perm));
    // perm[k] is the vertex at place k and iperm[v] the place of v, so the latter is what
    // cost_of() needs.
    for (i64 k = 0; k < n; ++k) ASSERT_EQ(iperm[perm[k]], k);
    const ordering<i64> other = by_degree(graph);
    // Minimum degree was kept exactly when its own order comes back unchanged.
    EXPECT_EQ(perm != other.vertex_at, dissected);
    // A dissection has to halve the work. Otherwise both orders are the same, and 1.3 only allows
    // for the difference between the exact count and the reported one.
    EXPECT_LE(cost_of(graph, iperm).operations, (dissected ? 0.5 : 1.3) * other.operations);
  }
}

// Quadrilateral elements: neighbours stand also across corners. Where each has but one diagonal, drawn at random, levels
// are no good separators. Beside the mesh stand vertices that nothing connects.
TEST(MinimumDegree, FollowsCutsThroughLargeRegularMeshesInThePlane) {
  constexpr int edge = 230;
  for (const bool regular : {true, false}) {
    edge_list mesh = grid(edge, edge) + edge_list{50};
    std::mt19937 random(1);
    // Vertex v is one corner of an element, with v - 1, v - edge and v - edge - 1 as the others.
    // The first row and the first column have no such element, so they are passed over.
    for (int v = edge; v < edge * edge; ++v) {
      if (v % edge == 0) continue;
      const bool rising = random() % 2 == 0;
      // One diagonal joins v - 1 with v - edge, the other v with v - edge - 1. A regular mesh gets
      // both, otherwise the draw decides on one.
      if (regular || rising) mesh.edges.push_back({v - 1, v - edge});
      if (regular || !rising) mesh.edges.push_back({v, v - edge - 1});
    }
    const adjacency<i32> graph = mesh.lists<i32>();
    std::vector<i32> perm(mesh.vertices), iperm(mesh.vertices), first;
    const auto order = [&] {
      return tembrix::order_to_factorise<i32>(mesh.vertices, graph.start.data(), graph.neighbours.data(), 0,
                                              perm.data(), iperm.data());
    };
    // The order must not depend on the budget: the first run's is kept, and the next is compared
    // with it.
    for (const int budget : {1, 3}) {
      const budget_scope scope(budget);
      ASSERT_EQ(order(), 0);
      ASSERT_TRUE(is_permutation(perm));
      for (i32 k = 0; k < mesh.vertices; ++k) ASSERT_EQ(iperm[perm[k]], k);
      if (first.empty()) first = perm;
      EXPECT_EQ(perm, first);
    }
    const ordering<i32> other = by_degree(graph);
    // The regular mesh must be dissected, and the one with random diagonals must keep the order by
    // minimum degree.
    EXPECT_EQ(perm != other.vertex_at, regular);
    if (!regular) continue;
    EXPECT_LE(cost_of(graph, iperm).operations, 0.7 * other.operations);
    int runs = 0, failures = 0;
    // Counts the runs that report an error. A refusal that is passed over in silence would make
    // the two counts differ by more than one.
    for_each_refused_allocation([&] { ++runs, failures += order() != 0; });
    EXPECT_GT(failures, 0);
    EXPECT_EQ(failures, runs - 1);  // nothing is refused in the last
  }
}

TEST(MinimumDegree, SaysThatMemoryWasRefused) {
  const adjacency<i32> graph = grid(9, 9).lists<i32>();
  int failures = 0;
  for_each_refused_allocation([&] { failures += by_degree(graph).error != 0; });
  EXPECT_GT(failures, 0);
}

}  // namespace
}  // namespace ozr::test
