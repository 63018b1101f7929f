// The partitioner's routines (common/core/partitioner.h): covers of dissection.h and minimum_degree.h over
// the two records. There is one scheme of coarsening, of first cuts and of refinement, with a balance of
// its own, so the words that choose among them aren't read. After a failure a graph record owns what it
// did before.
#include "common/core/partitioner.h"

#include <atomic>
#include <cstdarg>

#include "platform/core/services.h"
#include "platform/core/tembrix/dissection.h"
#include "platform/core/tembrix/minimum_degree.h"

namespace ozr_core::tembrix {
namespace {

// What new graphs start with; sides take theirs from the graph that they were cut from. It orders nothing.
std::atomic<std::uint64_t> first_seed{0};

// Serves one index width. Each routine that allocates builds its results in workspaces, which free
// themselves when an allocation throws, and hands them to a record once the allocations are done.
// A graph record owns blocks[0], blocks[1] and labels; its start and neighbours may instead point
// into the caller's lists.
template <class Int>
struct routines {
  using control_record = metis_control_record<Int>;
  using graph_record = metis_graph_record<Int>;

  // Success writes nothing to the error word, so an earlier code stays there until the caller
  // clears it.
  static constexpr Int no_memory = -2, not_bisected = -1;

  // Keeps std::bad_alloc from leaving the extern "C" functions. Other exceptions pass through, so
  // a step should touch the caller's records only after its last allocation.
  template <class Step>
  static void reporting(Int* error, const Step& step) {
    try {
      step();
    } catch (const std::bad_alloc&) {
      *error = no_memory;
    }
  }

  static graph_view<Int> view(const graph_record& graph) {
    return {graph.vertices, graph.start, graph.neighbours, graph.vertex_weights};
  }

  // Takes over both owners and allocates nothing itself. The null sides mark the graph as not yet
  // bisected, which cover_cut_edges() and split() test.
  static graph_record record_of(owned_graph<Int> graph, workspace<Int> labels, std::uint64_t seed) {
    return {.blocks = {graph.block.release_to_owner(), nullptr},
            .labels = labels.release_to_owner(),
            .vertices = graph.vertices,
            .vertex_weights = graph.vertex_weights,
            .separator_size = 0,
            .separator = nullptr,
            .start = graph.start,
            .neighbours = graph.neighbours,
            .sides = nullptr,
            .seed = seed};
  }

  static graph_record first_record(owned_graph<Int> graph) {
    // Made in a statement of its own because graph.vertices must be read before the graph is moved
    // from, and the order in which arguments are evaluated isn't fixed.
    workspace<Int> labels = counting<Int>(graph.vertices);
    return record_of(std::move(graph), std::move(labels), first_seed.load(std::memory_order_relaxed));
  }

  // Over the caller's lists.
  static owned_graph<Int> with_unit_weights(Int n, const Int* start, const Int* neighbours) {
    // The braces below evaluate from left to right, so data() is read before the workspace is
    // moved.
    workspace<Int> weights = needed<Int>(n, 1);
    return {{n, start, neighbours, weights.data()}, std::move(weights)};
  }

  // Puts the separator's list and the side of each vertex into one block, which becomes blocks[1].
  static void keep_bisection(graph_record& graph, const bisection& sides) {
    const Int size = static_cast<Int>(std::ranges::count(sides, separator));
    // The sides follow the list as bytes, and the extra element covers the remainder of the
    // division. With 4-byte indices, 10 vertices and 3 of them in the separator, 3 + 2 + 1 = 6
    // elements hold 12 + 10 bytes.
    workspace<Int> block = needed<Int>(size + sides.size() / std::int64_t{sizeof(Int)} + 1);
    for (Int v = 0, listed = 0; v < graph.vertices; ++v)
      if (sides[v] == separator) block[listed++] = v;
    graph.separator_size = size;
    graph.separator = block.data();
    graph.sides = std::memcpy(&block[size], sides.data(), sides.size());
    // The old block goes last, so a failed allocation above leaves the earlier bisection in place.
    ozr_serv_free(std::exchange(graph.blocks[1], block.release_to_owner()));
  }

  // Carries the labels over to a subgraph, whose vertex i is vertices[i] here. Labels 7, 4, 9 and
  // vertices 0, 2 give 7, 9.
  static workspace<Int> labels_of(std::span<const Int> vertices, const Int* labels) {
    workspace<Int> taken = needed<Int>(std::ssize(vertices));
    std::ranges::transform(vertices, taken.data(), [&](Int v) { return labels[v]; });
    return taken;
  }

  // The work space is a copy of the first graph, from which the leaves read what lies around them: the number
  // of vertices, the starts, the lists.
  static graph_view<Int> whole_graph(const control_record& control) {
    const Int* const words = static_cast<const Int*>(control.workspace);
    return {words[0], words + 1, words + 2 + words[0]};
  }

  // Gives the vertices the positions below `top`. bisect() cuts between components where it can.
  static void dissect(const control_record& control, const graph_view<Int>& graph, const Int* labels,
                      std::uint64_t seed, Int* position, Int top) {
    // Fills the positions from top - graph.vertices up to top - 1. The separator gets the highest
    // ones, then the upper side, then the lower. With top = 10, a separator of 2, an upper side of
    // 3 and a lower side of 5, they get 9 and 8, then 5 to 7, then 0 to 4.
    if (graph.vertices <= most_leaf_vertices) {
      return order_leaf<Int>(whole_graph(control), {labels, labels + graph.vertices}, top - graph.vertices,
                             position);
    }
    const grouping<Int> sides =
        group_by_side(bisect(graph, control.separator_tries, seed).data(), graph.vertices);
    for (const Int v : sides.members_of(separator)) position[labels[v]] = --top;
    for (const side half : {upper_side, lower_side}) {
      const std::span<const Int> members = sides.members_of(half);
      // The temporary subgraph and labels live until the recursive call returns. Adding the side
      // before scrambling gives the halves different inputs, formed just as in split().
      dissect(control, subgraph(graph, members), labels_of(members, labels).data(), scramble(seed + half),
              position, top);
      top -= static_cast<Int>(members.size());
    }
  }

  // The starts go first: start[n] then equals the number of entries, which bounds the second loop.
  // Starts 1, 3, 5 become 0, 2, 4, and 4 neighbours are lowered. The 64-bit counter lets v pass n
  // even when n is the largest Int.
  static void count_from_0(Int n, Int* start, Int* neighbours) {
    for (std::int64_t v = 0; v <= n; ++v) --start[v];
    for (Int e = 0; e < start[n]; ++e) --neighbours[e];
  }

  // Undoes count_from_0() in the opposite order, since start[n] is the number of entries only
  // until it is raised. The values in perm and iperm are raised too.
  static void count_from_1(Int n, Int* start, Int* neighbours, Int* perm, Int* iperm) {
    for (Int e = 0; e < start[n]; ++e) ++neighbours[e];
    for (std::int64_t v = 0; v <= n; ++v) ++start[v];
    for (Int v = 0; v < n; ++v) ++perm[v], ++iperm[v];
  }

  static void clear_timers(control_record* control) { std::ranges::fill(control->timers, 0.0); }

  static void print_timers(const control_record* control) {
    ozr_serv_printf_s("Ordering: %.3f s, separators from edge cuts: %.3f s\n",
                      control->timers[control_record::total_timer],
                      control->timers[control_record::separator_timer]);
  }

  // The sum is unsigned and wraps, so a seed of -1 stores 0, the initial value. Graph records made
  // earlier keep the seed they have.
  static void seed_random(Int seed) { first_seed.store(seed + std::uint64_t{1}, std::memory_order_relaxed); }

  // Reports a failure through the error word without an exception. The caller owns the array.
  static Int* allocate_indices(Int count, const char*, Int* error) {
    workspace<Int> indices(count);
    if (!indices) *error = no_memory;
    return indices.release_to_owner();
  }

  static Int sum(Int count, const Int* terms) { return std::accumulate(terms, terms + count, Int{0}); }

  // Leaves out the vertices with more than `factor` times the mean number of neighbours.
  static void prune(const control_record*, graph_record* graph, Int n, const Int* start,
                    const Int* neighbours, Int* kept_first, float factor, Int* error) {
    reporting(error, [&] {
      const graph_view<Int> all{n, start, neighbours};
      // Compares degree * n with factor * entries, which avoids dividing, and in doubles, which
      // avoids overflow of Int. With 100 vertices, 400 entries and a factor of 10, degree 41 is
      // dense (4100 > 4000) and degree 40 isn't. A factor of at least 1 always keeps some vertex,
      // as the smallest degree can't exceed the mean.
      const auto dense = [&](Int v) { return double(all.degree(v)) * n > double(factor) * all.entries(); };
      Int* end = kept_first;
      for (Int v = 0; v < n; ++v)
        if (!dense(v)) *end++ = v;
      *graph = first_record(subgraph<Int>(all, {kept_first, end}));
      // Only now do the dense vertices join the list, because the subgraph above takes everything
      // before `end`. kept_first finishes as a permutation of all n vertices, both parts
      // ascending.
      for (Int v = 0; v < n; ++v)
        if (dense(v)) *end++ = v;
    });
  }

  static void compress(const control_record*, graph_record* graph, Int n, const Int* start,
                       const Int* neighbours, Int* group_start, Int* members, Int* error) {
    reporting(error, [&] {
      const graph_view<Int> all{n, start, neighbours};
      const grouping<Int> groups = alike_vertices(all);
      if (!compression_pays(groups.count, n)) {
        *graph = first_record(with_unit_weights(n, start, neighbours));
        // group_start and members stay unwritten here. The graph then has n vertices and points
        // into the caller's lists, which must outlive it.
        return;
      }
      *graph = first_record(quotient<edges::plain>(all, groups));
      std::ranges::copy(groups.start, group_start);
      std::ranges::copy(groups.members, members);
    });
  }

  // The unnamed arguments, weights among them, have no effect: each vertex weighs 1. The record
  // borrows start and neighbours.
  static void set_up(graph_record* graph, Int, Int n, Int, const Int* start, const Int* neighbours,
                     const Int*, const Int*, Int, Int* error) {
    reporting(error, [&] { *graph = first_record(with_unit_weights(n, start, neighbours)); });
  }

  static void allocate_workspace(control_record* control, const graph_record* graph, Int, Int* error) {
    reporting(error, [&] {
      const std::int64_t n = graph->vertices, entries = view(*graph).entries();
      // One word for n, n + 1 for the starts, then the lists. With n = 3 and 4 entries that is 9
      // words: the starts in words 1 to 4, the lists in 5 to 8. whole_graph() relies on this
      // layout.
      workspace<Int> words = needed<Int>(n + 2 + entries);
      words[0] = graph->vertices;
      // The inner copy returns the end of the starts, which is where the lists begin.
      std::copy_n(graph->neighbours, entries, std::copy_n(graph->start, n + 1, &words[1]));
      control->workspace = words.release_to_owner();
    });
  }

  static void free_workspace(control_record* control, const graph_record*) {
    ozr_serv_free(std::exchange(control->workspace, nullptr));
  }

  // Needs the work space of allocate_workspace(), since the leaves read it. Each component gets
  // its own run of positions: with 7 vertices, parts starting at 0 and 4, and top = 7, the first
  // gets 0 to 3 and the second 4 to 6.
  static void order_components(const control_record* control, graph_record* graph, Int* position, float,
                               Int top, Int* error) {
    reporting(error, [&] {
      const grouping<Int> parts = components(view(*graph));
      const workspace<Int> index = needed<Int>(graph->vertices);
      // The place of each vertex within its component. One array serves all the parts, as no
      // vertex is in two and no edge joins two.
      for (Int i = 0; i < graph->vertices; ++i)
        index[parts.members[i]] = i - parts.start[parts.group_of[parts.members[i]]];
      for (Int part = 0; part < parts.count; ++part) {
        const std::span<const Int> members = parts.members_of(part);
        dissect(*control, subgraph(view(*graph), members, [&](Int v) { return index[v]; }),
                labels_of(members, graph->labels).data(), graph->seed, position,
                top - graph->vertices + parts.start[part + 1]);
      }
    });
  }

  static void bisect_vertices(const control_record* control, graph_record* graph, const Int*, float,
                              Int* error) {
    reporting(error,
              [&] { keep_bisection(*graph, bisect(view(*graph), control->separator_tries, graph->seed)); });
  }

  // The cut runs through a small separator, whose vertices even the sides out. So neither stays empty.
  static void bisect_edges(const control_record* control, graph_record* graph, const Int*, float,
                           Int* error) {
    reporting(error, [&] {
      const bisection sides = bisect(view(*graph), control->separator_tries, graph->seed);
      side_weights weights = weigh(view(*graph), sides.data());
      // The weights change with each vertex moved, so the next one sees the new balance. Sides of
      // 5 and 7 take three vertices of weight 1 as 6 and 7, 7 and 7, then 8 and 7 in some order.
      // No separator remains, so keep_bisection() stores a size of 0.
      for (Int v = 0; v < graph->vertices; ++v)
        if (sides[v] == separator) weights[sides[v] = weights.lighter_side()] += graph->vertex_weights[v];
      keep_bisection(*graph, sides);
    });
  }

  static void cover_cut_edges(const control_record*, graph_record* graph, float, Int* error) {
    if (!graph->sides) return void(*error = not_bisected);
    reporting(error, [&] {
      // Works on a copy, so that the record's sides stay intact if an allocation fails, and
      // because keep_bisection() frees the block they lie in.
      const bisection sides = needed<side>(graph->vertices);
      std::memcpy(sides.data(), graph->sides, sides.size());
      // Qualified, because the member of the same name hides the function of the namespace.
      tembrix::cover_cut_edges(view(*graph), sides.data());
      keep_bisection(*graph, sides);
    });
  }

  // The separator's vertices go into neither half; their labels remain in the graph's own record.
  static void split(const control_record*, const graph_record* graph, graph_record* lower,
                    graph_record* upper, Int* error) {
    if (!graph->sides) return void(*error = not_bisected);
    reporting(error, [&] {
      const grouping<Int> sides = group_by_side(static_cast<const side*>(graph->sides), graph->vertices);
      // Both halves and their labels are complete before either output is written, so running out
      // of memory leaves both records untouched. The sides serve as indices here.
      owned_graph<Int> halves[2];
      workspace<Int> labels[2];
      for (const side half : {lower_side, upper_side}) {
        halves[half] = subgraph(view(*graph), sides.members_of(half));
        labels[half] = labels_of(sides.members_of(half), graph->labels);
      }
      for (const side half : {lower_side, upper_side}) {
        *(half == lower_side ? lower : upper) =
            record_of(std::move(halves[half]), std::move(labels[half]), scramble(graph->seed + half));
      }
    });
  }

  // Orders the graph as a single leaf, at positions top - vertices to top - 1. The labels must be
  // vertices of the graph that allocate_workspace() copied.
  static void order_by_degree(const control_record* control, const graph_record* graph, Int* position,
                              Int top, Int* error) {
    reporting(error, [&] {
      order_leaf<Int>(whole_graph(*control), {graph->labels, graph->labels + graph->vertices},
                      top - graph->vertices, position);
    });
  }

  static void minimum_degree(Int n, const Int* start, const Int* neighbours, Int* order, double* operations,
                             Int* error) {
    reporting(error, [&] { *operations = order_by_minimum_degree<Int>({n, start, neighbours}, order); });
  }

  // The list ends with a null.
  static void release(Int** array, std::va_list others) {
    // Each argument is the address of an array pointer, which is set to null as its array is
    // freed. The closing null must have pointer width, because va_arg reads it as Int**.
    for (; array; array = va_arg(others, Int**)) ozr_serv_free(std::exchange(*array, nullptr));
  }
};

}  // namespace

#define OZR_EXPORT(mark, Result, name, overload, parameters, arguments) \
  extern "C" OZR_API Result ozr_pds_##mark##metis_##name parameters {   \
    return mark##cover::overload arguments;                             \
  }
// The alias gives each width a name that OZR_EXPORT can form by pasting the mark.
#define OZR_EXPORT_WIDTH(mark, Int)                                                                   \
  using mark##cover = routines<Int>;                                                                  \
  OZR_PARTITIONER_ROUTINES(OZR_EXPORT, mark, Int, metis_control_record<Int>, metis_graph_record<Int>) \
  extern "C" OZR_API double ozr_pds_##mark##metis_seconds() { return ozr_serv_dsecnd(); }             \
  extern "C" OZR_API void ozr_pds_##mark##metis_gkfree(Int** first, ...) {                            \
    std::va_list others;                                                                              \
    va_start(others, first);                                                                          \
    mark##cover::release(first, others);                                                              \
    va_end(others);                                                                                   \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT_WIDTH)

}  // namespace ozr_core::tembrix
