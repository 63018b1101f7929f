// The nested dissection, through its exported names.
#include <gtest/gtest.h>

#include <array>

#include "ozr/service.h"
#include "src/tembrix/ordering.h"
#include "tests/support/failures.h"
#include "tests/tembrix_order/graphs.h"

namespace ozr::test {
namespace {

using i64 = std::int64_t;
using i32 = std::int32_t;

using option_words = std::array<int, 8>;
// The words at 5 and 6 are the flags and the pruning, as the trace below calls them.
constexpr option_words defaults{}, plain{1, 3, 1, 2, 0, 0, -1, 1}, pruning{1, 3, 1, 2, 0, 1, 200, 1},
    apart{1, 3, 1, 2, 0, 3, -1, 0};

template <class Int>
struct ordering {
  // The tree holds pairs of first and last position, both included, with the leaves in front and
  // the separators after them.
  std::vector<Int> perm, iperm, tree;
  Int parts, error = 0;

  std::pair<Int, Int> node(int k) const { return {tree[2 * k], tree[2 * k + 1]}; }
};

template <class Int>
ordering<Int> order(adjacency<Int>& graph, int parts, const option_words& words = defaults,
                    Int numbering = 0) {
  const Int n = graph.vertices(), unused = 1;
  const std::vector<Int> options(words.begin(), words.end());
  // The 99s make words of the tree that the routine leaves unwritten stand out.
  ordering<Int> result{std::vector<Int>(n), std::vector<Int>(n),
                       std::vector<Int>(4 * tembrix::leaves_for(parts), 99), parts};
  // The two routines have different types, so a conditional expression can't choose between them.
  // A width of 4 bytes gives index 1, the lp64 name, and 8 bytes give index 0.
  const auto routine = std::get<sizeof(Int) == 4>(
      std::pair(&ozr_pds_metis_nodend_tembrix_hvy, &ozr_pds_lp64_metis_nodend_tembrix_hvy));
  // The number of parts goes in by address and may come back larger: 7 becomes 8.
  routine(&n, graph.start.data(), graph.neighbours.data(), &numbering, options.data(), result.perm.data(),
          result.iperm.data(), &unused, result.tree.data(), &result.parts, &result.error);
  return result;
}

// The ranges follow each other as side, side, separator, and edges lead only to a node above or below.
void expect_dissection(const adjacency<i64>& graph, const ordering<i64>& result) {
  ASSERT_EQ(result.error, 0);
  ASSERT_TRUE(is_permutation(result.perm));
  for (i64 v = 0; v < graph.vertices(); ++v) ASSERT_EQ(result.perm[result.iperm[v]], v);

  std::vector<i64> subtree_begin;  // of the node that holds each position
  // Leaves stand at their own number and separators in preorder from slot + 1. For four parts the
  // top one is pair 5, those of its sides are 6 and 7, and pair 4 belongs to no node.
  const auto visit = [&](const auto& self, int leaf, int leaves, int slot) -> void {
    const i64 begin = std::ssize(subtree_begin);
    if (leaves > 1) {
      self(self, leaf, leaves / 2, slot + 1);
      self(self, leaf + leaves / 2, leaves / 2, slot + leaves / 2);
    }
    const auto [first, last] = result.node(leaves > 1 ? slot + 1 : leaf);
    EXPECT_LT(last, graph.vertices());
    // A separator may be missing as -1, -1, and any node may be empty with its first one past its
    // last. A leaf of -1, -1 is not accepted and fails below.
    if ((leaves > 1 && first == -1 && last == -1) || first == last + 1) return;
    // Starting where the nodes so far have ended rules out both gaps and overlaps.
    EXPECT_EQ(first, std::ssize(subtree_begin));
    subtree_begin.resize(last + 1, begin);
  };
  visit(visit, 0, result.parts, result.parts);
  ASSERT_EQ(std::ssize(subtree_begin), graph.vertices());
  // Edges stand in the lists of both ends, so looking in one direction is enough. With sides 0 to
  // 49 and 50 to 99, a vertex at 60 has the begin 50, and a neighbour at 10 would fail.
  for (i64 v = 0; v < graph.vertices(); ++v)
    for (i64 e = graph.start[v]; e < graph.start[v + 1]; ++e)
      ASSERT_GE(result.iperm[graph.neighbours[e]], subtree_begin[result.iperm[v]]) << v;
}

TEST(Dissection, TreeSeparatesEveryShapeOfGraph) {
  for (const auto& [name, edges] : graphs_of_all_shapes()) {
    adjacency<i64> graph = edges.lists<i64>();
    for (const option_words& options : {defaults, plain, pruning}) {
      for (const int parts : {2, 7}) {
        SCOPED_TRACE(testing::Message() << name << ", flags " << options[5] << ", pruning " << options[6]);
        const ordering<i64> result = order(graph, parts, options);
        EXPECT_EQ(result.parts, parts == 2 ? 2 : 8);
        expect_dissection(graph, result);
      }
    }
    SCOPED_TRACE(name);
    expect_dissection(graph, order(graph, 0));
    const ordering<i64> whole = order(graph, 4, apart);
    expect_dissection(graph, whole);
    // With these options the first leaf takes the entire graph.
    EXPECT_EQ(whole.node(0), std::pair(i64{0}, graph.vertices() - 1));
  }
}

TEST(Dissection, OrderDependsOnNeitherWidthNorThreadsNorParts) {
  const edge_list edges = grid(20, 19, 18) + random_edges(2000, 5000);
  adjacency<i64> wide = edges.lists<i64>();
  adjacency<i32> narrow = edges.lists<i32>();
  const ordering<i32> expected = order(narrow, 8);
  for (const int budget : {1, 3, 8}) {
    // The call answers the former setting, which is put back before anything is checked, so that
    // later tests aren't affected.
    const int before = ozr_serv_set_num_threads_local(budget);
    const ordering<i64> result = order(wide, 8);
    ozr_serv_set_num_threads_local(before);
    // The element types differ in width, so the vectors can't be compared with ==.
    EXPECT_TRUE(std::ranges::equal(result.perm, expected.perm));
    EXPECT_TRUE(std::ranges::equal(result.tree, expected.tree));
  }
  // The number of parts changes what the tree reports, but not the order itself.
  EXPECT_EQ(order(narrow, 1).perm, expected.perm);
}

TEST(Dissection, FactorsStaySmall) {
  const auto cost = [](const edge_list& edges, const option_words& options = defaults) {
    adjacency<i32> graph = edges.lists<i32>();
    return cost_of(graph, order(graph, 1, options).iperm);
  };
  // Row after row these cost 1.0e8 and 4.5e9.
  EXPECT_LT(cost(grid(100, 100)).operations, 1.2e7);
  EXPECT_LT(cost(grid(24, 24, 24)).operations, 4.2e8);  // only with diagonal planes
  // A dense row costs its own entries, and graphs that need no fill get none.
  EXPECT_LT(cost(with_hub(grid(100, 100))).operations, 1.3e7);
  // A star has one entry for each of its 5000 edges if the hub comes last. With the hub first, all
  // others would be joined and the count would be 12502500.
  EXPECT_EQ(cost(with_hub({5000})).entries, 5000);
  // A clique of five has 10 entries below the diagonal, and 400 of them make 4000.
  for (const option_words& options : {defaults, plain, apart})
    EXPECT_EQ(cost(copies(clique(5), 400), options).entries, 4000);
}

TEST(Dissection, SmallSidesStandInThePairsOfTheirSeparators) {
  adjacency<i32> graph = grid(101).lists<i32>();
  const ordering<i32> result = order(graph, 3);
  // The path is cut at one vertex, which goes to position 100 in pair 5. Its sides of 50 are not
  // cut further: they stand in pairs 6 and 7, and the four leaves are empty.
  EXPECT_EQ(result.tree, (std::vector<i32>{1, 0, 1, 0, 1, 0, 1, 0, -1, -1, 100, 100, 0, 49, 50, 99}));
}

TEST(Dissection, PrunedVerticesEndTheTopSeparator) {
  // The two squares need no separator of their own.
  adjacency<i32> graph = with_hub(with_hub(copies(grid(20, 20), 2))).lists<i32>();
  const ordering<i32> result = order(graph, 2, pruning);
  // The two hubs, vertices 0 and 1, follow the 800 others and make up the top separator in pair 3.
  EXPECT_EQ(result.tree, (std::vector<i32>{0, 399, 400, 799, -1, -1, 800, 801}));
  EXPECT_EQ(result.perm[800], 0);
  EXPECT_EQ(result.perm[801], 1);
  // A single leaf has no separator above it, so the second pair gives just the last position of
  // the pruned vertices.
  EXPECT_EQ(order(graph, 1, pruning).tree, (std::vector<i32>{0, 799, -1, 801}));

  adjacency<i64> all_dense = clique(6).lists<i64>();
  expect_dissection(all_dense, order(all_dense, 4, {1, 3, 1, 2, 0, 1, 1, 1}));
}

TEST(Dissection, AlikeVerticesStayTogether) {
  adjacency<i32> graph = with_unknowns(grid(20, 20), 3).lists<i32>();
  const ordering<i32> result = order(graph, 4);
  // Vertices 3i to 3i + 2 are alike and must stand side by side in their own order: 7 comes right
  // after 6.
  for (i32 v = 0; v < graph.vertices(); ++v) ASSERT_EQ(result.iperm[v], result.iperm[v - v % 3] + v % 3);
}

TEST(Dissection, CountsFromOneAndRestoresTheGraphAlsoWithoutMemory) {
  for (const option_words& options : {defaults, plain, pruning, apart}) {
    adjacency<i32> graph = with_hub(with_unknowns(grid(15, 15), 2)).lists<i32>();
    ordering<i32> expected = order(graph, 4, options);
    // The results counted from 0 are shifted to serve as the expected ones from 1. This turns the
    // -1 of missing nodes into 0, which the routine has to give as well.
    for (auto* array : {&graph.start, &graph.neighbours, &expected.perm, &expected.iperm, &expected.tree})
      for (i32& word : *array) ++word;
    const adjacency<i32> before = graph;
    int failures = 0, successes = 0;
    for_each_refused_allocation([&] {
      const ordering<i32> result = order(graph, 4, options, 1);
      // The routine works on the caller's arrays, so they must be as before whether it succeeds or
      // runs out of memory.
      ASSERT_EQ(graph.start, before.start);
      ASSERT_EQ(graph.neighbours, before.neighbours);
      if (result.error) return void(++failures);
      ++successes;
      EXPECT_EQ(result.perm, expected.perm);
      EXPECT_EQ(result.iperm, expected.iperm);
      EXPECT_EQ(result.tree, expected.tree);
    });
    EXPECT_GT(failures, 0);
    EXPECT_EQ(successes, 1);
  }
}

TEST(Dissection, PrintsItsTimeOnlyWhenAsked) {
  adjacency<i64> graph = grid(20, 20).lists<i64>();
  const ozr_core::captured_output output;
  order(graph, 1);
  EXPECT_EQ(output.text(), "");
  // The word at 4 is set here and in no other options of these tests. The text is captured from
  // the start, so the earlier call must have left it empty.
  order(graph, 1, {1, 3, 1, 2, 1, 1, -1, 1});
  EXPECT_TRUE(output.text().starts_with("Ordering: ")) << output.text();
}

TEST(Dissection, RecursionWorksOnRecordsWithBothKindsOfBisection) {
  namespace partitioner = core::partitioner;
  using control_record = tembrix::metis_control_record<i64>;
  for (const edge_list& edges : {grid(40, 30), clique(300)}) {
    const adjacency<i64> graph = edges.lists<i64>();
    const i64 n = graph.vertices();
    // The 7 is no known operation and has to end in an error.
    for (const i64 operation : {control_record::edge_bisection, control_record::vertex_bisection, i64{7}}) {
      const ozr_core::allocation_watch watch;
      control_record control{};
      control.operation = operation;
      tembrix::metis_graph_record<i64> record{};
      // The tree starts at -1 because the recursion doesn't touch leaves without vertices. Setting
      // their first word to 0 below turns -1, -1 into 0, -1, an empty range that expect_dissection
      // accepts.
      ordering<i64> result{std::vector<i64>(n), std::vector<i64>(n), std::vector<i64>(8, -1), 2};
      partitioner::set_up(&record, operation, n, 1, graph.start.data(), graph.neighbours.data(), nullptr,
                          nullptr, 0, &result.error);
      partitioner::allocate_workspace(&control, &record, 2, &result.error);
      ozr_pds_metis_mlevelnesteddissection_tembrix(&control, &record, result.iperm.data(), 1.1f, n,
                                                   result.tree.data(), 0, 2, 1, 1, 2, &result.error);
      partitioner::free_workspace(&control, &record);
      // This stands before the branch for the unknown operation, so that a failed run must give
      // back its memory too.
      EXPECT_EQ(watch.live_blocks(), 0);
      if (operation == 7) {
        EXPECT_NE(result.error, 0);
        continue;
      }
      // The recursion is handed only iperm, so perm is made here as its inverse.
      for (i64 v = 0; v < n; ++v) result.perm[result.iperm[v]] = v;
      // Only the whole ordering fills in the leaves that got no vertices.
      for (const int leaf : {0, 1})
        if (result.tree[2 * leaf] < 0) result.tree[2 * leaf] = 0;
      expect_dissection(graph, result);
    }
  }
}

}  // namespace
}  // namespace ozr::test
