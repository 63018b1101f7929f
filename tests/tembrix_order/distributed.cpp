// The order of the distributed solver, and the bisection by levels on which it rests.
#include <gtest/gtest.h>

#include <map>

#include "common/share.h"
#include "common/tembrix/builds.h"
#include "common/tembrix/level_bisection.h"
#include "common/tembrix/records.h"
#include "tests/support/ranks.h"
#include "tests/tembrix_order/graphs.h"

// Declares one entry point for each build: `b` is pasted into the middle of the name and `Int` is
// the width of its integers. `R` is not used here, as the order depends on no element type.
#define OZR_DECLARE(b, Int, R) \
  extern "C" int32_t ozr_cpds_##b##my_metis_omp(ozr::tembrix::pds_factor_record<Int>*, Int*);
OZR_FOR_TEMBRIX_BUILDS(OZR_DECLARE)

namespace ozr::test {
namespace {

using namespace tembrix;
using i64 = std::int64_t;
using i32 = std::int32_t;

// All that a call leaves behind. The defaulted comparison covers the status and each word of both
// lists, so one EXPECT_EQ between two results compares everything.
struct distributed_order {
  int status;
  // `position[v]` is the new place of vertex v. `sizes` has 2^levels words. Both are widened to 64
  // bits, so that builds of either width can be compared.
  std::vector<i64> position, sizes;

  bool operator==(const distributed_order&) const = default;
};

// This rank holds the rows `own`.
template <class Int>
distributed_order order_rows(i32 (*routine)(pds_factor_record<Int>*, Int*), const adjacency<Int>& graph,
                             range own, const communicator& ranks, int levels) {
  // One start more than there are rows, so that the last row has its end; an empty range still
  // gives one. With starts {0, 2, 5, 7} and rows 1 and 2, this copies {2, 5, 7}, the columns are
  // entries 2 to 6, and the starts then become {0, 3, 5}. The columns must be cut out first, while
  // the starts still count from the beginning of the whole graph.
  std::vector<Int> start(&graph.start[own.begin], &graph.start[own.end] + 1);
  std::vector<Int> columns(graph.neighbours.begin() + start.front(), graph.neighbours.begin() + start.back());
  for (Int& entry : start) entry -= graph.start[own.begin];
  // The fill of -1 shows later whether the routine wrote at all. `position` has room for the whole
  // graph on each rank, however few rows the rank holds.
  std::vector<Int> position(graph.vertices(), -1), sizes(1 << levels, -1);
  pds_factor_record<Int> record{};
  record.communicator = ranks.handle();
  // Three levels give 4 here, 3 in the next field, and 8 words of sizes.
  record.level_pair_count = 1 << (levels - 1);
  record.group_pair_count = levels;
  record.dimension = graph.vertices();
  record.local_rows = own.size();
  record.graph_row_starts = start.data();
  record.graph_columns = columns.data();
  record.perm = position.data();
  const int status = routine(&record, sizes.data());
  return {status, {position.begin(), position.end()}, {sizes.begin(), sizes.end()}};
}

// One caller holds all the rows. The tests of several ranks take this result as the one to expect.
distributed_order order_alone(const edge_list& edges, int levels = 4) {
  return order_rows(ozr_cpds_my_metis_omp, edges.lists<i64>(), {0, edges.vertices}, {}, levels);
}

// The view only points into the graph. A temporary graph may be passed if the view is used up
// within the same full expression, as the tests below do.
graph_view<i32> view_of(const adjacency<i32>& graph) {
  return {graph.vertices(), graph.start.data(), graph.neighbours.data()};
}

TEST(LevelBisection, NoEdgeJoinsTheSides) {
  for (const auto& [name, edges] : graphs_of_all_shapes()) {
    const bisection sides = bisect_by_levels(view_of(edges.lists<i32>()));
    for (const auto& [a, b] : edges.edges)
      ASSERT_TRUE(sides[a] == sides[b] || sides[a] == separator || sides[b] == separator) << name;
  }
}

TEST(LevelBisection, CutsBetweenManyComponents) {
  // Vertices on the lower side, on the upper side and in the separator, in this order.
  const auto weights = [](const edge_list& edges) {
    const adjacency<i32> graph = edges.lists<i32>();
    return std::array<i64, 3>(weigh(view_of(graph), bisect_by_levels(view_of(graph)).data()));
  };
  // There are 64 paths of 3 and one path of 100, 292 vertices in all. The long path with 15 short
  // ones makes 145, the other 49 make 147, and nothing has to be cut.
  EXPECT_EQ(weights(copies(grid(3), 64) + grid(100)), (std::array<i64, 3>{145, 147, 0}));
  // A component of more than half is cut itself, and the others even the sides out.
  EXPECT_EQ(weights(edge_list{80} + grid(301)), (std::array<i64, 3>{190, 190, 1}));
}

TEST(LevelBisection, CoverTakesTheMostCutEdgesFirst) {
  // Each string has one letter per vertex, before and after. In the second case the hub touches
  // all three cut edges, so moving it alone to the separator covers them. In the clique, vertex 2
  // has two cut edges and the others one each, so it is the one that goes. Without a cut edge
  // nothing changes.
  const std::tuple<edge_list, std::string, std::string> cases[] = {
      {grid(2), "lu", "ls"},
      {with_hub({3}), "luuu", "suuu"},
      {grid(3), "lll", "lll"},
      {copies(grid(2), 3), "lululu", "sulsls"},  // lone edges: the sides take turns
      {clique(3), "llu", "lls"}};
  for (const auto& [edges, before, after] : cases) {
    // The place of a letter in this string is the value of its side, so the order of the letters
    // must follow the enumeration.
    const std::string letters = "lus";
    std::vector<side> sides;
    for (const char letter : before) sides.push_back(side(letters.find(letter)));
    cover_cut_edges(view_of(edges.lists<i32>()), sides.data());
    std::string result;
    for (const side one : sides) result += letters[one];
    EXPECT_EQ(result, after);
  }
}

// Callers see the order. These sums come from a plain program that rescans where ours keeps lists and trees.
TEST(DistributedOrder, IsTheKnownOne) {
  // Sums by the names that graphs_of_all_shapes() gives. A graph whose name is not listed is still
  // checked for its status and for being a permutation.
  const std::map<std::string, std::uint64_t> sums = {
      {"one edge", 2205457682549662529u},       {"no edges", 7774177465032073230u},
      {"path", 9923898841938929658u},           {"small square", 1255648183131401949u},
      {"cube", 17871028397834317790u},          {"three unknowns", 8523665541925202620u},
      {"clique", 13593447457048496402u},        {"star", 2015733727035369268u},
      {"dense row", 18330282472677617889u},     {"two squares", 11660494912614936334u},
      {"nearly complete", 6738504183283509894u}};
  for (const auto& [name, edges] : graphs_of_all_shapes()) {
    const distributed_order result = order_alone(edges);
    EXPECT_EQ(result.status, 0) << name;
    EXPECT_TRUE(is_permutation(result.position)) << name;
    // A polynomial in 1000003, modulo 2^64. Each word's weight depends on its place, so two
    // vertices that change places change the sum. The 16 sizes for the default of 4 levels are
    // part of it, hence another default needs other sums.
    std::uint64_t sum = 0;
    for (const auto& words : {result.position, result.sizes})
      for (const i64 word : words) sum = sum * 1000003 + word;
    if (sums.contains(name)) {
      EXPECT_EQ(sum, sums.at(name)) << name;
    }
  }
}

TEST(DistributedOrder, SizesTellSidesThatNoEdgeJoins) {
  // A mesh of 300 vertices with two unknowns each, thus 600 rows.
  const edge_list edges = with_unknowns(grid(20, 15), 2);
  const distributed_order result = order_alone(edges, 2);
  // With two levels the words are the lower side, the upper side, the separator and a 0. Positions
  // run in the same order: the lower side fills [0, lower), the upper side the next `upper`
  // places, and the separator the rest.
  const i64 lower = result.sizes[0], upper = result.sizes[1];
  EXPECT_GT(std::min(lower, upper), 200);
  EXPECT_EQ(lower + upper + result.sizes[2], 600);
  EXPECT_EQ(result.sizes[3], 0);
  for (const auto& [a, b] : edges.edges) {
    // Sorting the two ends leaves one case to rule out: the earlier in the lower side and the
    // later in the upper. An end in the separator is allowed.
    const auto [first, second] = std::minmax(result.position[a], result.position[b]);
    ASSERT_FALSE(first < lower && second >= lower && second < lower + upper);
  }
  // One level means no cut, so the first word counts all the rows. A clique has no two sides
  // without an edge between them, and its sizes come back as zeros, not as the -1 put there before
  // the call.
  EXPECT_EQ(order_alone(edges, 1).sizes, (std::vector<i64>{600, 0}));
  EXPECT_EQ(order_alone(clique(30), 2).sizes, std::vector<i64>(4, 0));
}

TEST(DistributedOrder, HubsAndDustCostNeitherFillNorTime) {
  // Pendant rows that no run joins, around hubs that no pairs make smaller.
  edge_list hubs = clique(5) + edge_list{60000};
  // Vertices from 5 on hang on the five of the clique in turn, 12000 on each.
  for (int v = 5; v < hubs.vertices; ++v) hubs.edges.push_back({v, v % 5});
  // Each of these would take minutes with the square of its size.
  for (const edge_list& edges : {with_hub({100000}), hubs, copies(grid(2) + edge_list{1}, 20000)}) {
    const distributed_order result = order_alone(edges);
    // None of these lists repeats an edge, so an order without fill gives exactly one entry per
    // edge. The limit leaves room for one per cent of fill.
    EXPECT_LE(cost_of(edges.lists<i64>(), result.position).entries, 1.01 * edges.edges.size());
  }
  EXPECT_TRUE(is_permutation(order_alone(grid(100000)).position));
}

TEST(DistributedOrder, IsTheSameForEveryCutOfTheRowsAndEveryBuild) {
  // Two components, 1295 and 200 vertices, the second irregular and with repeated edges and loops
  // that lists() drops.
  const edge_list edges = grid(37, 35) + random_edges(200, 500);
  const distributed_order expected = order_alone(edges, 3);
  on_1_to_4_ranks([&](const communicator& ranks) {
    const range even = share(ranks.rank(), ranks.size(), edges.vertices);
    // The first rank has no rows.
    const range late = ranks.size() == 1 ? even
                       : ranks.is_root() ? range{}
                                         : share(ranks.rank() - 1, ranks.size() - 1, edges.vertices);
    // Each build is paired with one of the two cuts. All four must agree with the result of one
    // rank, so neither the width of the integers nor the bounds between ranks may influence a
    // choice.
    EXPECT_EQ(order_rows(ozr_cpds_my_metis_omp, edges.lists<i64>(), even, ranks, 3), expected);
    EXPECT_EQ(order_rows(ozr_cpds_sp_my_metis_omp, edges.lists<i64>(), late, ranks, 3), expected);
    EXPECT_EQ(order_rows(ozr_cpds_lp64_my_metis_omp, edges.lists<i32>(), late, ranks, 3), expected);
    EXPECT_EQ(order_rows(ozr_cpds_lp64_sp_my_metis_omp, edges.lists<i32>(), even, ranks, 3), expected);
  });
}

TEST(DistributedOrder, WithoutMemoryNoRankWrites) {
  const edge_list edges = grid(9, 8);
  const distributed_order expected = order_alone(edges, 2);
  // What a refused call must leave: status -2, and the -1 with which order_rows() fills 72
  // positions and 2^2 sizes.
  const distributed_order untouched{-2, std::vector<i64>(72, -1), std::vector<i64>(4, -1)};
  with_each_request_refused(2, [&](const communicator& ranks, const auto& starved) {
    distributed_order result;
    const bool refused = starved([&] {
      result = order_rows(ozr_cpds_my_metis_omp, edges.lists<i64>(), share(ranks.rank(), 2, 72), ranks, 2);
    });
    // Either the whole result or nothing. A status of -2 with some positions already written would
    // fail here too.
    EXPECT_EQ(result, refused ? untouched : expected);
  });
}

}  // namespace
}  // namespace ozr::test
