// Nested dissection over the core's partitioner: cut the graph, number the separator last, and go on with
// both sides. The sides share nothing, so large ones run side by side. After a failure all memory is released
// and the caller's graph is as it was. A factorisation takes such an order for large meshes in space; else only where
// minimum degree leaves so much to do that a dissection repays, and has less to do by it. Large regular meshes in the
// plane are cut in a simpler way (mesh_levels.h).
#include "src/tembrix/ordering.h"

#include <functional>
#include <numeric>
#include <utility>

#include "common/core/services.h"
#include "common/tembrix/preparation_steps.h"
#include "common/tembrix/weighted_graph.h"
#include "common/work_time.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/tembrix/mesh_levels.h"
#include "src/tembrix/row_lists.h"
#include "src/tembrix/symbolic.h"

namespace ozr::tembrix {
namespace {

namespace partitioner = core::partitioner;

constexpr float usual_balance = 1.1f;
constexpr std::int64_t large_mesh = 50'000;

// How long a vertex takes: in a dissection of a mesh, and by minimum degree.
constexpr work_time dissected_vertex{5}, vertex_by_degree{0.3};

// A graph record that releases its blocks.
template <class Int>
struct held_graph : metis_graph_record<Int> {
  held_graph() : metis_graph_record<Int>{} {}
  held_graph(const held_graph&) = delete;
  ~held_graph() { release(*this); }

  static void release(metis_graph_record<Int>& graph) {
    for (void*& block : graph.blocks) core::release(std::exchange(block, nullptr));
    core::release(std::exchange(graph.labels, nullptr));
  }
};

template <class Int>
struct separator_tree {
  static constexpr Int unset = -1;
  Int* words;

  Int& first(std::int64_t node) const { return words[2 * node]; }
  Int& last(std::int64_t node) const { return words[2 * node + 1]; }
  void set(std::int64_t node, Int begin, Int end) const {
    first(node) = begin;
    last(node) = end - 1;
  }
};

// Where a graph stands in the order and in the tree.
template <class Int>
struct place {
  Int top;  // its positions end below this
  Int first_leaf;
  Int leaves;  // 0 inside a leaf
  Int slot;    // its separator's node less 1, if above 0
};

template <class Int>
class dissection {
  using control_record = metis_control_record<Int>;
  using graph_record = metis_graph_record<Int>;

 public:
  dissection(control_record& control, float balance, Int* position, Int* tree,
             Int leaf_vertices = most_leaf_vertices)
      : control_(control),
        balance_(balance),
        position_(position),
        tree_{tree},
        leaf_vertices_(leaf_vertices) {}

  // Orders the graph and releases its blocks. Answers the error word.
  Int run(graph_record& graph, const place<Int>& at) const {
    // Sides differ in size. So whoever may use all threads offers every side to them, and a smaller budget is
    // shared out. The timers are for one thread.
    const int budget = timed() ? 1 : thread_budget();
    return dissect(graph, at, budget > 1 && budget >= wvt::max_concurrency() ? any_threads : budget);
  }

 private:
  static constexpr int any_threads = 0;

  bool timed() const { return control_.debug_level & control_record::timing; }

  Int dissect(graph_record& graph, const place<Int>& at, int threads) const {
    if (at.leaves == 1 && graph.vertices > 0) tree_.set(at.first_leaf, at.top - graph.vertices, at.top);
    held_graph<Int> lower, upper;
    Int error = bisect(graph), below = at.top;
    if (!error) {
      for (Int i = 0; i < graph.separator_size; ++i) position_[graph.labels[graph.separator[i]]] = --below;
      partitioner::split(&control_, &graph, &lower, &upper, &error);
    }
    held_graph<Int>::release(graph);
    if (error) return error;

    const Int half = at.leaves / 2;
    if (at.slot > 0 && half > 0) tree_.set(at.slot + 1, below, at.top);
    const place<Int> upper_at{below, at.first_leaf + half, half, half > 1 ? at.slot + half : -1};
    const place<Int> lower_at{below - upper.vertices, at.first_leaf, half, half > 1 ? at.slot + 1 : -1};
    if (threads == 1 || !is_worth_threads(vertex_by_degree * std::min(lower.vertices, upper.vertices))) {
      error = order_side(upper, upper_at, threads);
      return error ? error : order_side(lower, lower_at, threads);
    }
    Int errors[2];
    parallel_run(2, [&](std::int64_t part) {
      errors[part] = part == 0 ? order_side(upper, upper_at, threads - threads / 2)
                               : order_side(lower, lower_at, threads / 2);
    });
    return errors[0] ? errors[0] : errors[1];
  }

  Int bisect(graph_record& graph) const {
    const Int weight = partitioner::sum(graph.vertices, graph.vertex_weights);
    const Int targets[2] = {weight / 2, weight - weight / 2};
    Int error = 0;
    if (control_.operation == control_record::vertex_bisection) {
      partitioner::bisect_vertices(&control_, &graph, targets, balance_, &error);
    } else if (control_.operation == control_record::edge_bisection) {
      partitioner::bisect_edges(&control_, &graph, targets, balance_, &error);
      if (error) return error;
      double& timer = control_.timers[control_record::separator_timer];
      if (timed()) timer -= partitioner::seconds<Int>();
      partitioner::cover_cut_edges(&control_, &graph, balance_, &error);
      if (timed()) timer += partitioner::seconds<Int>();
    }
    return error;
  }

  Int order_side(graph_record& graph, const place<Int>& at, int threads) const {
    if (graph.vertices > leaf_vertices_) return dissect(graph, at, threads);
    Int error = 0;
    partitioner::order_by_degree(&control_, &graph, position_, at.top, &error);
    if (at.leaves > 0 && graph.vertices > 0)
      tree_.set(at.leaves == 1 ? at.first_leaf : at.slot + 1, at.top - graph.vertices, at.top);
    return error;
  }

  control_record& control_;
  const float balance_;
  Int* const position_;
  const separator_tree<Int> tree_;
  const Int leaf_vertices_;
};

// The graph that is dissected: the caller's, that without its dense vertices, or that of its groups of alike
// vertices. Knows the way back.
template <class Int>
class reduced_graph {
  using control_record = metis_control_record<Int>;

 public:
  held_graph<Int> graph;

  ~reduced_graph() { partitioner::release(kept_first_, group_start_, members_); }

  // Answers the error word.
  Int make(control_record& control, Int n, const Int* start, const Int* neighbours) {
    Int error = 0;
    if (control.pruning_factor > 0) {
      kept_first_ = partitioner::allocate_indices(n, "ONMETIS: piperm", &error);
      if (error) return error;
      const auto factor = static_cast<float>(0.1 * static_cast<double>(control.pruning_factor));
      partitioner::prune(&control, &graph, n, start, neighbours, kept_first_, factor, &error);
    } else if (control.flags & control_record::compress) {
      group_start_ = partitioner::allocate_indices(n + 1, "ONMETIS: cptr", &error);
      if (!error) members_ = partitioner::allocate_indices(n, "ONMETIS: cind", &error);
      if (error) return error;
      partitioner::compress(&control, &graph, n, start, neighbours, group_start_, members_, &error);
      if (!compression_pays(graph.vertices, n)) {
        control.flags -= control_record::compress;
        partitioner::release(kept_first_, group_start_, members_);
      } else if (graph.vertices < n - graph.vertices && control.separator_tries == 1) {
        control.separator_tries = 2;
      }
    } else {
      partitioner::set_up(&graph, control.operation, n, Int{1}, start, neighbours, nullptr, nullptr, Int{0},
                          &error);
    }
    return error;
  }

  // Turns positions and tree into those of the caller's n vertices. `scratch` has n words.
  void expand(Int n, Int* position, Int* scratch, const separator_tree<Int>& tree, Int leaves) const {
    if (kept_first_) return append_pruned(n, position, scratch, tree, leaves);
    if (members_) expand_groups(n, position, scratch, tree, leaves);
  }

 private:
  void append_pruned(Int n, Int* position, Int* scratch, const separator_tree<Int>& tree, Int leaves) const {
    const Int kept = graph.vertices;
    std::copy_n(position, kept, scratch);
    for (Int i = 0; i < n; ++i) position[kept_first_[i]] = i < kept ? scratch[i] : i;
    const Int top = leaves > 1 ? leaves + 1 : 1;
    if (tree.first(top) <= tree.last(top)) {
      tree.last(top) = n - 1;
    } else if (kept < n) {  // an empty range doesn't say where it stands
      tree.set(top, kept, n);
    }
  }

  void expand_groups(Int n, Int* position, Int* scratch, const separator_tree<Int>& tree, Int leaves) const {
    // The group at each position; then, where its members begin.
    const Int groups = graph.vertices;
    for (Int group = 0; group < groups; ++group) scratch[position[group]] = group;
    for (Int at = 0, next = 0; at < groups; ++at) {
      const Int group = std::exchange(scratch[at], next);
      for (Int i = group_start_[group]; i < group_start_[group + 1]; ++i) position[members_[i]] = next++;
    }
    scratch[groups] = n;
    for (std::int64_t node = 0; node < 2 * std::int64_t{leaves}; ++node)
      if (tree.first(node) >= 0) tree.set(node, scratch[tree.first(node)], scratch[tree.last(node) + 1]);
  }

  Int* kept_first_ = nullptr;
  Int* group_start_ = nullptr;
  Int* members_ = nullptr;
};

// Leaves without vertices become empty ranges, and no range names a position beyond the graph.
template <class Int>
void complete(const separator_tree<Int>& tree, Int leaves, Int vertices) {
  Int highest = 0;
  for (Int leaf = 0; leaf < leaves; ++leaf) {
    if (tree.first(leaf) == tree.unset) {
      tree.set(leaf, highest + 1, highest + 1);
    } else {
      highest = std::max({highest, tree.first(leaf), tree.last(leaf)});
    }
  }
  for (std::int64_t node = 0; node < 2 * std::int64_t{leaves}; ++node)
    if (tree.first(node) >= vertices || tree.last(node) >= vertices) --tree.first(node), --tree.last(node);
}

template <class Int>
metis_control_record<Int> control_for(const ordering_options<Int>& options) {
  metis_control_record<Int> control{};
  control.coarsening_target = 100;
  control.debug_level = options.debug_level;
  control.coarsening_scheme = options.coarsening_scheme;
  control.initial_scheme = options.initial_scheme;
  control.refinement_scheme = options.refinement_scheme;
  control.operation = control.vertex_bisection;
  control.pruning_factor = options.pruning_factor;
  control.separator_tries = std::max<Int>(options.separator_tries, 1);
  control.flags = options.flags;
  return control;
}

// Positions and tree of the reduced graph.
template <class Int>
Int order(metis_control_record<Int>& control, metis_graph_record<Int>& graph, Int leaves, Int leaf_vertices,
          Int* position, const separator_tree<Int>& tree) {
  const Int vertices = graph.vertices;
  const Int hundredth = partitioner::sum(vertices, graph.vertex_weights) / control.coarsening_target;
  control.largest_vertex_weight = hundredth + hundredth / 2;
  Int error = 0;
  partitioner::allocate_workspace(&control, &graph, Int{2}, &error);
  if (error) return error;
  if (control.flags & control.components_apart) {
    partitioner::order_components(&control, &graph, position, usual_balance, vertices, &error);
    tree.set(0, 0, vertices);
  } else {
    error = dissection(control, usual_balance, position, tree.words, leaf_vertices)
                .run(graph, {vertices, 0, leaves, leaves});
  }
  partitioner::free_workspace(&control, &graph);
  complete(tree, leaves, vertices);
  return error;
}

template <class Int>
void order_by_address(Int n, Int* start, Int* neighbours, bool from_1, const Int* words, Int* perm,
                      Int* iperm, Int* tree, Int& parts, Int& error) {
  ordering_options<Int> options;
  if (words[0] != 0) options = {words[1], words[2], words[3], words[4], words[5], words[6], words[7]};
  if (from_1) partitioner::count_from_0(n, start, neighbours);
  if (const Int failure = nested_dissection(n, start, neighbours, options, parts, perm, iperm, tree)) {
    error = failure;
    // They are shifted with the graph.
    std::iota(perm, perm + n, Int{0});
    std::iota(iperm, iperm + n, Int{0});
  } else {
    parts = leaves_for(parts);
    if (from_1) std::for_each_n(tree, 4 * std::int64_t{parts}, [](Int& word) { ++word; });
  }
  if (from_1) partitioner::count_from_1(n, start, neighbours, perm, iperm);
}

}  // namespace

template <class Int>
Int nested_dissection(Int n, const Int* start, const Int* neighbours, const ordering_options<Int>& options,
                      Int parts, Int* perm, Int* iperm, Int* tree_words) {
  const Int leaves = leaves_for(parts);
  const separator_tree<Int> tree{tree_words};
  std::fill_n(tree_words, 4 * std::int64_t{leaves}, tree.unset);
  metis_control_record<Int> control = control_for(options);
  const bool timed = control.debug_level & control.timing;
  if (timed) {
    partitioner::clear_timers(&control);
    control.timers[control.total_timer] -= partitioner::seconds<Int>();
  }
  partitioner::seed_random(Int{-1});

  reduced_graph<Int> reduced;
  if (const Int error = reduced.make(control, n, start, neighbours)) return error;
  if (const Int error = order(control, reduced.graph, leaves, options.leaf_vertices, iperm, tree))
    return error;
  reduced.expand(n, iperm, perm, tree, leaves);
  for (Int v = 0; v < n; ++v) perm[iperm[v]] = v;

  if (timed) {
    control.timers[control.total_timer] += partitioner::seconds<Int>();
    partitioner::print_timers(&control);
  }
  return 0;
}

namespace {

// The sum of the squares of the columns' lengths in the factor. `work` has room for 6 n nodes.
template <class Int>
double operations_of(const graph_view<Int>& graph, const Int* perm, const Int* iperm, Int* work) {
  const std::int64_t n = graph.vertices;
  const auto neighbours = [&](std::int64_t k, const auto& visit) {
    for (const Int v : graph.around(perm[k])) visit(iperm[v]);
  };
  Int *const parent = work, *const counts = work + n, *const rest = work + 2 * n;
  elimination_tree(n, neighbours, parent, rest);
  count_columns(n, neighbours, parent, counts, rest);
  return std::transform_reduce(counts, counts + n, 0.0, std::plus(),
                               [](double length) { return length * length; });
}

// Whether a dissection is likely to save more time than it takes. Both gain about as much from more threads.
bool dissection_pays(std::int64_t vertices, double operations) {
  constexpr double saved = 0.6;         // of the operations for a mesh in space; in the plane there are few
  constexpr double factorisations = 4;  // that an analysis serves
  return factorisations * saved * product_time<double>(1) * operations > vertices * dissected_vertex;
}

// A dissection for a factorisation. Indices of half the width take less time, above all on several threads.
template <class Int>
Int dissect_to_factorise(Int n, const Int* start, const Int* neighbours, Int pruning_factor, Int* perm,
                         Int* iperm) {
  using narrow = std::int32_t;
  if constexpr (sizeof(Int) > sizeof(narrow)) {
    if (fits<narrow>(n + start[n])) {
      const workspace<narrow> words(3 * n + 1 + start[n]);
      if (!words) return step_status::no_memory;
      narrow *const starts = words.data(), *const vertex_at = starts + n + 1, *const position = vertex_at + n,
                    *const lists = position + n;
      std::copy_n(start, n + 1, starts);
      std::copy_n(neighbours, start[n], lists);
      const narrow error = dissect_to_factorise<narrow>(
          static_cast<narrow>(n), starts, lists, static_cast<narrow>(pruning_factor), vertex_at, position);
      std::copy_n(vertex_at, n, perm);
      std::copy_n(position, n, iperm);
      return error;
    }
  }
  // Minimum degree keeps up with a dissection that far. What it loses in small parts of a large graph is next to
  // nothing beside the work above them.
  constexpr Int most_leaves = 256;
  ordering_options<Int> options;
  options.leaf_vertices = std::max<Int>(2 * most_leaf_vertices, n / most_leaves);
  options.pruning_factor = pruning_factor;
  Int unused_tree[4];
  return nested_dissection(n, start, neighbours, options, Int{1}, perm, iperm, unused_tree);
}

}  // namespace

template <class Int>
Int order_to_factorise(Int n, const Int* start, const Int* neighbours, Int pruning_factor, Int* perm,
                       Int* iperm) {
  const graph_view<Int> graph{n, start, neighbours};
  if (n >= large_mesh) {
    mesh_levels<Int> levels(graph, perm, iperm);
    if (!levels) return step_status::no_memory;
    if (levels.are_regular_in_plane()) return levels.order();
    // Nobody need order these by degree to know that a dissection repays.
    if (levels.are_in_space()) return dissect_to_factorise(n, start, neighbours, pruning_factor, perm, iperm);
  }

  Int error = 0;
  double operations = 0;
  partitioner::minimum_degree(n, start, neighbours, perm, &operations, &error);
  if (error) return error;
  for (Int k = 0; k < n; ++k) iperm[perm[k]] = k;
  if (!dissection_pays(n, operations)) return 0;

  const workspace<Int> dissected(2 * std::int64_t{n}), work(6 * std::int64_t{n});
  if (!dissected || !work) return step_status::no_memory;
  Int *const row_at = dissected.data(), *const position = row_at + n;
  error = dissect_to_factorise(n, start, neighbours, pruning_factor, row_at, position);
  if (error) return error;
  if (operations_of<Int>(graph, row_at, position, work.data()) < operations) {
    std::copy_n(row_at, n, perm);
    std::copy_n(position, n, iperm);
  }
  return 0;
}

#define OZR_EXPORT_ORDERING(mark, Int)                                                                       \
  template Int nested_dissection(Int, const Int*, const Int*, const ordering_options<Int>&, Int, Int*, Int*, \
                                 Int*);                                                                      \
  template Int order_to_factorise(Int, const Int*, const Int*, Int, Int*, Int*);                             \
  extern "C" OZR_API void ozr_pds_##mark##metis_nodend_tembrix_hvy(                                          \
      const Int* n, Int* start, Int* neighbours, const Int* numbering, const Int* options, Int* perm,        \
      Int* iperm, const Int*, Int* tree, Int* parts, Int* error) {                                           \
    order_by_address(*n, start, neighbours, *numbering == 1, options, perm, iperm, tree, *parts, *error);    \
  }                                                                                                          \
  extern "C" OZR_API void ozr_pds_##mark##metis_mlevelnesteddissection_tembrix(                              \
      metis_control_record<Int>* control, metis_graph_record<Int>* graph, Int* position, float balance,      \
      Int top, Int* tree, Int first_leaf, Int leaves, Int, Int, Int slot, Int* error) {                      \
    *error = dissection(*control, balance, position, tree).run(*graph, {top, first_leaf, leaves, slot});     \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT_ORDERING)

}  // namespace ozr::tembrix
