// The core's graph partitioner, which the nested dissection drives: its two records, and one overload a width
// for each routine.
//
// A routine that fails sets the error word to something other than 0. Routines may run at the same time on
// different graphs with one control record.
#pragma once

#include <cstdint>

#include "common/tembrix/builds.h"

namespace ozr::tembrix {

template <class Int>
struct metis_control_record {
  // Bits of `flags` and of `debug_level`; values of `operation`; places in `timers`.
  static constexpr Int compress = 1, components_apart = 2;
  static constexpr Int timing = 1;
  static constexpr Int edge_bisection = 3, vertex_bisection = 4;
  static constexpr int total_timer = 0, separator_timer = 6;

  Int coarsening_target;
  Int debug_level;
  Int coarsening_scheme, initial_scheme, refinement_scheme;
  Int largest_vertex_weight;
  Int unused;
  Int operation;
  Int pruning_factor;
  Int separator_tries;
  Int flags;
  void* workspace;  // the core's
  double timers[16];
};

// The core fills it. Both blocks and the labels come from its allocator, and whoever is done with the graph
// releases them.
template <class Int>
struct metis_graph_record {
  void* blocks[2];  // of the graph, and of its bisection
  Int* labels;      // of each vertex, its number in the graph that the dissection began with
  Int vertices;
  const Int* vertex_weights;
  Int separator_size;
  const Int* separator;

  // The core's own.
  const Int* start;
  const Int* neighbours;
  void* sides;
  std::uint64_t seed;
};

// Graphs of up to so many vertices are ordered by minimum degree.
constexpr std::int64_t most_leaf_vertices = 200;

// Whether merging vertices of equal neighbours saves enough. If not, the core hands back the graph as it is.
constexpr bool compression_pays(std::int64_t groups, std::int64_t vertices) {
  return static_cast<double>(groups) < 0.85 * static_cast<double>(vertices);
}

}  // namespace ozr::tembrix

// X(mark, result, name, overload, parameters, arguments) for each routine whose parameters tell its
// width. C and G are the two records.
//
// minimum_degree takes a graph of symmetric lists without loops or repeats, counted from 0. It answers the
// vertex at each position, and about the sum of the squares of the columns' lengths in the factor.
// clang-format off
#define OZR_PARTITIONER_ROUTINES(X, m, Int, C, G)                                                            \
  X(m, void, change2cnumbering, count_from_0, (Int n, Int* start, Int* neighbours), (n, start, neighbours))  \
  X(m, void, change2fnumberingorder, count_from_1,                                                           \
    (Int n, Int* start, Int* neighbours, Int* perm, Int* iperm), (n, start, neighbours, perm, iperm))        \
  X(m, void, inittimers, clear_timers, (C* control), (control))                                              \
  X(m, void, printtimers, print_timers, (const C* control), (control))                                       \
  X(m, void, initrandom, seed_random, (Int seed), (seed))                                                    \
  X(m, Int*, idxmalloc, allocate_indices, (Int count, const char* name, Int* error), (count, name, error))   \
  X(m, Int, idxsum, sum, (Int count, const Int* terms), (count, terms))                                      \
  X(m, void, prunegraph, prune,                                                                              \
    (const C* control, G* graph, Int n, const Int* start, const Int* neighbours, Int* kept_first,            \
     float factor, Int* error),                                                                              \
    (control, graph, n, start, neighbours, kept_first, factor, error))                                       \
  X(m, void, compressgraph, compress,                                                                        \
    (const C* control, G* graph, Int n, const Int* start, const Int* neighbours, Int* group_start,           \
     Int* members, Int* error),                                                                              \
    (control, graph, n, start, neighbours, group_start, members, error))                                     \
  X(m, void, setupgraph, set_up,                                                                             \
    (G* graph, Int operation, Int n, Int constraints, const Int* start, const Int* neighbours,               \
     const Int* vertex_weights, const Int* edge_weights, Int weight_flags, Int* error),                      \
    (graph, operation, n, constraints, start, neighbours, vertex_weights, edge_weights, weight_flags,        \
     error))                                                                                                 \
  X(m, void, allocateworkspace, allocate_workspace, (C* control, const G* graph, Int parts, Int* error),     \
    (control, graph, parts, error))                                                                          \
  X(m, void, freeworkspace, free_workspace, (C* control, const G* graph), (control, graph))                  \
  X(m, void, mlevelnesteddissectioncc, order_components,                                                     \
    (const C* control, G* graph, Int* position, float balance, Int top, Int* error),                         \
    (control, graph, position, balance, top, error))                                                         \
  X(m, void, mleveledgebisection, bisect_edges,                                                              \
    (const C* control, G* graph, const Int* targets, float balance, Int* error),                             \
    (control, graph, targets, balance, error))                                                               \
  X(m, void, constructmincoverseparator, cover_cut_edges,                                                    \
    (const C* control, G* graph, float balance, Int* error), (control, graph, balance, error))               \
  X(m, void, mlevelnodebisectionmultiple, bisect_vertices,                                                   \
    (const C* control, G* graph, const Int* targets, float balance, Int* error),                             \
    (control, graph, targets, balance, error))                                                               \
  X(m, void, splitgraphorder, split, (const C* control, const G* graph, G* lower, G* upper, Int* error),     \
    (control, graph, lower, upper, error))                                                                   \
  X(m, void, mmdorder, order_by_degree,                                                                      \
    (const C* control, const G* graph, Int* position, Int top, Int* error),                                  \
    (control, graph, position, top, error))                                                                  \
  X(m, void, mindegree, minimum_degree,                                                                      \
    (Int n, const Int* start, const Int* neighbours, Int* order, double* operations, Int* error),            \
    (n, start, neighbours, order, operations, error))
// clang-format on

namespace ozr::core::partitioner {

// The wall clock.
template <class Int>
double seconds();

// Releases up to three arrays and sets their pointers to null.
template <class Int>
void release(Int*& first, Int*& second, Int*& third);

#define OZR_OVERLOAD(mark, Result, name, overload, parameters, arguments) \
  extern "C" Result core_ozr_pds_##mark##metis_##name parameters;         \
  inline Result overload parameters { return core_ozr_pds_##mark##metis_##name arguments; }
#define OZR_OVERLOADS(mark, Int)                                                             \
  OZR_PARTITIONER_ROUTINES(OZR_OVERLOAD, mark, Int, tembrix::metis_control_record<Int>,      \
                           tembrix::metis_graph_record<Int>)                                 \
  extern "C" double core_ozr_pds_##mark##metis_seconds();                                    \
  extern "C" void core_ozr_pds_##mark##metis_gkfree(Int** first, ...);                       \
  template <>                                                                                \
  inline double seconds<Int>() {                                                             \
    return core_ozr_pds_##mark##metis_seconds();                                             \
  }                                                                                          \
  template <>                                                                                \
  inline void release(Int*& first, Int*& second, Int*& third) {                              \
    core_ozr_pds_##mark##metis_gkfree(&first, &second, &third, static_cast<Int**>(nullptr)); \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_OVERLOADS)
#undef OZR_OVERLOADS
#undef OZR_OVERLOAD

}  // namespace ozr::core::partitioner
