// The order of the distributed solver: runs of alike rows become one vertex, and that graph is dissected with
// the bisection by levels. Rank 0 collects the graph and orders it alone, so the order is the same for any
// number of ranks. Without memory all ranks answer so, and nothing is written.
#include <bit>

#include "common/tembrix/builds.h"
#include "common/tembrix/level_bisection.h"
#include "ozr/types.h"
#include "src/runtime/guarded.h"
#include "src/tembrix/record/ranks.h"

namespace ozr::tembrix {
namespace {

// Whether two ascending lists agree to 99 %. An edge between the two vertices agrees in both lists.
template <class Int>
bool alike(const graph_view<Int>& graph, Int v, Int u) {
  const auto nearly_all = [most = std::max(graph.degree(v), graph.degree(u))](std::int64_t count) {
    return most == 0 || static_cast<double>(count) / static_cast<double>(most) >= 0.99;
  };
  if (!nearly_all(std::min(graph.degree(v), graph.degree(u)))) return false;
  const std::span<const Int> left = graph.around(v), right = graph.around(u);
  std::int64_t common = std::ranges::count(left, u) + std::ranges::count(right, v);
  auto other = right.begin();
  for (const Int x : left) {
    while (other != right.end() && *other < x) ++other;
    common += other != right.end() && *other == x;
  }
  return nearly_all(common);
}

// A run goes on while its vertices are like its first. The last vertex stays alone.
template <class Int>
grouping<Int> runs_of_alike_vertices(const graph_view<Int>& graph) {
  workspace<Int> run_of = needed<Int>(graph.vertices);
  Int count = 0;
  for (Int v = 0, first = 0; v < graph.vertices; ++v) {
    if (v == 0 || v == graph.vertices - 1 || !alike(graph, first, v)) first = v, ++count;
    run_of[v] = count - 1;
  }
  return group_by_sorting(std::move(run_of), count);
}

// A vertex that doesn't touch both sides leaves the separator.
template <class Int>
void thin_separator(const graph_view<Int>& graph, side* sides) {
  for (Int v = 0; v < graph.vertices; ++v) {
    if (sides[v] != separator) continue;
    bool touches[3] = {};
    for (const Int u : graph.around(v)) touches[sides[u]] = true;
    sides[v] = !touches[lower_side] ? upper_side : touches[upper_side] ? separator : lower_side;
  }
}

// The rows in each node of the top levels of the tree: the deepest level first, the root last. In a level the
// nodes that exist stand side by side from its beginning.
template <class Int>
class node_sizes {
 public:
  node_sizes(std::int64_t leaves, std::int64_t levels)
      : words_(needed<Int>(2 * leaves, 0)),
        taken_(needed<std::int64_t>(std::max<std::int64_t>(levels, 0), 0)) {}

  const workspace<Int>& words() const { return words_; }

  // The root is at level 0. A node of the deepest level stands for all below it.
  void add(int level, std::int64_t own_rows, std::int64_t all_rows) {
    if (level >= taken_.size() || words_.size() >> level < 2) return;
    words_[words_.size() - (std::int64_t{2} << level) + taken_[level]++] =
        static_cast<Int>(level == taken_.size() - 1 ? all_rows : own_rows);
  }

 private:
  workspace<Int> words_;
  workspace<std::int64_t> taken_;
};

// Each step takes a graph and, in `block`, what its vertices stand for. It puts the block in order.
template <class Int>
class level_dissection {
 public:
  explicit level_dissection(node_sizes<Int>& sizes) : sizes_(sizes) {}

  void dissect(owned_graph<Int> graph, Int* block, int level) const {
    // Every vertex counts once in a bisection, however many rows it has.
    const graph_view<Int> unweighted{graph.vertices, graph.start, graph.neighbours};
    const bisection sides = bisect_by_levels(unweighted);
    thin_separator(graph, sides.data());
    const side_weights rows = weigh(graph, sides.data());
    if (rows.lighter() == 0) {
      if (graph.vertices <= largest_leaf) order_leaf(graph, block);
      return;
    }
    sizes_.add(level, rows[separator], graph.total_weight());

    owned_graph<Int> halves[2];
    {
      const grouping<Int> groups = group_by_side(sides.data(), graph.vertices);
      for (const side half : {lower_side, upper_side})
        halves[half] = subgraph(graph, groups.members_of(half));
      for (Int& v : groups.members) v = block[v];
      std::ranges::copy(groups.members, block);
      graph = {};
    }
    for (const side half : {lower_side, upper_side}) {
      const Int vertices = halves[half].vertices;
      if (vertices > largest_leaf) {
        dissect(std::move(halves[half]), block, level + 1);
      } else {
        sizes_.add(level + 1, rows[half], rows[half]);
        order_leaf(halves[half], block);
      }
      block += vertices;
    }
  }

 private:
  static constexpr int largest_leaf = 25;
  using vertex_set = std::uint32_t;

  // Next comes the first vertex for which its neighbours and the ordered vertices that it reaches through
  // ordered ones are fewest together.
  static void order_leaf(const graph_view<Int>& graph, Int* block) {
    // For a vertex that has no place yet: the ordered ones that it reaches, and its neighbours and theirs.
    vertex_set reached[largest_leaf] = {}, beside[largest_leaf] = {}, ordered = 0;
    Int names[largest_leaf];
    for (Int v = 0; v < graph.vertices; ++v) {
      names[v] = block[v];
      for (const Int u : graph.around(v)) beside[v] |= vertex_set{1} << u;
    }
    const auto score = [&](Int v) { return graph.degree(v) + std::popcount(reached[v]); };
    for (Int place = 0; place < graph.vertices; ++place) {
      Int best = std::countr_one(ordered);
      for (Int v = best + 1; v < graph.vertices; ++v)
        if (!(ordered >> v & 1) && score(v) < score(best)) best = v;
      block[place] = names[best];
      ordered |= vertex_set{1} << best;
      for (Int v = 0; v < graph.vertices; ++v) {
        if (!(beside[v] >> best & 1)) continue;
        reached[v] |= reached[best] | vertex_set{1} << best;
        beside[v] |= beside[best];
      }
    }
  }

  node_sizes<Int>& sizes_;
};

// Writes its results last.
template <class Int>
void order_graph(const graph_view<Int>& graph, const pds_factor_record<Int>& record, Int* separator_sizes) {
  const grouping<Int> runs = runs_of_alike_vertices(graph);
  const workspace<Int> order = counting<Int>(runs.count);
  node_sizes<Int> sizes(record.level_pair_count, record.group_pair_count);
  level_dissection(sizes).dissect(quotient<edges::plain>(graph, runs), order.data(), 0);
  Int position = 0;
  for (const Int run : order)
    for (Int row = runs.start[run]; row < runs.start[run + 1]; ++row) record.perm[row] = position++;
  std::ranges::copy(sizes.words(), separator_sizes);
}

// Puts the graph of all ranks' rows together on rank 0. False on all ranks when one had no memory.
template <class Int>
bool collect_graph(const record_ranks<Int>& ranks, owned_graph<Int>& graph) {
  const pds_factor_record<Int>& record = ranks.record;
  const std::int64_t n = record.dimension, rows = record.local_rows, entries = record.graph_row_starts[rows];
  const std::int64_t all_entries = ranks.sum(entries), parts = ranks.size();
  const workspace<std::int64_t> table(4 * parts);
  if (ranks.is_root() && std::in_range<Int>(all_entries)) graph.block = workspace<Int>(n + 1 + all_entries);
  if (!ranks.all(table && (graph.block || !ranks.is_root()))) return false;

  std::int64_t *const row_counts = &table[0], *const first_rows = &table[parts];
  std::int64_t *const entry_counts = &table[2 * parts], *const first_entries = &table[3 * parts];
  ranks.gather_everywhere(&rows, 1, row_counts);
  ranks.gather_everywhere(&entries, 1, entry_counts);
  if (!ranks.all(true)) return false;
  std::exclusive_scan(row_counts, row_counts + parts, first_rows, std::int64_t{0});
  std::exclusive_scan(entry_counts, entry_counts + parts, first_entries, std::int64_t{0});
  Int* const row_end = ranks.is_root() ? &graph.block[1] : nullptr;
  Int* const neighbours = ranks.is_root() ? row_end + n : nullptr;
  ranks.gather(record.graph_row_starts + 1, rows, row_end, row_counts, first_rows);
  ranks.gather(record.graph_columns, entries, neighbours, entry_counts, first_entries);
  if (!ranks.all(true)) return false;
  if (!ranks.is_root()) return true;

  graph.block[0] = 0;
  for (std::int64_t part = 0; part < parts; ++part)
    for (Int& end : std::span(row_end + first_rows[part], row_counts[part])) end += first_entries[part];
  graph.vertices = record.dimension;
  graph.start = graph.block.data();
  graph.neighbours = neighbours;
  return true;
}

template <class Int>
std::int32_t order_on_root(const record_ranks<Int>& ranks, Int* separator_sizes) {
  const pds_factor_record<Int>& record = ranks.record;
  owned_graph<Int> graph;
  if (!collect_graph(ranks, graph)) return step_status::no_memory;
  const auto order = [&] { return order_graph(graph, record, separator_sizes), true; };
  if (!ranks.all(!ranks.is_root() || guarded(false, order))) return step_status::no_memory;
  ranks.broadcast(record.perm, record.dimension);
  ranks.broadcast(separator_sizes, 2 * std::int64_t{record.level_pair_count});
  return 0;
}

}  // namespace

#define OZR_EXPORT(b, Int, R)                                                           \
  extern "C" OZR_API int32_t ozr_cpds_##b##my_metis_omp(pds_factor_record<Int>* record, \
                                                        Int* separator_sizes) {         \
    return run_step(record, reach::distributed, order_on_root<Int>, separator_sizes);   \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
