// The order that keeps a sparse factor small: by minimum degree or a nested dissection of the matrix's graph.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "common/core/partitioner.h"
#include "ozr/types.h"

namespace ozr::tembrix {

// Words 1 to 7 of the exported call's options, with their defaults.
template <class Int>
struct ordering_options {
  Int coarsening_scheme = 3, initial_scheme = 1, refinement_scheme = 2;
  Int debug_level = 0;                              // bit 0 prints the time taken
  Int flags = metis_control_record<Int>::compress;  // and `components_apart`
  // Above 0, vertices with more than so many tenths of the mean number of neighbours come last, and the
  // others aren't compressed.
  Int pruning_factor = -1;
  Int separator_tries = 1;
  Int leaf_vertices = most_leaf_vertices;  // no word: larger sides are cut again
};

// The leaves of the separator tree when `parts` are asked for.
template <class Int>
constexpr Int leaves_for(Int parts) {
  return static_cast<Int>(std::bit_ceil(static_cast<std::uint64_t>(std::max<Int>(parts, 1))));
}

// Orders a graph of n vertices: symmetric lists without loops or repeats, all counted from 0. Writes the
// vertex at each position to `perm` and the position of each vertex to `iperm`. The order depends on the
// graph and the options alone. Answers 0, or the core's error word when memory was refused.
//
// `tree` receives 2 f pairs (first position, last position), f being leaves_for(parts):
// - Pairs 0 to f - 1 are the leaves, by rising positions; pair f isn't used.
// - From pair f + 1 on stand the separators in preorder: the top one, those of its lower side, then those of
//   its upper side. A separator comes behind both its sides, and pruned vertices belong to the top one.
// - A side of at most `most_leaf_vertices` stands whole in the pair of its separator. The separators below it
//   stay (-1, -1), and the leaves below it are empty.
// - An empty range is (x + 1, x), where x may be any position.
// With `components_apart`, leaf 0 holds all.
template <class Int>
Int nested_dissection(Int n, const Int* start, const Int* neighbours, const ordering_options<Int>& options,
                      Int parts, Int* perm, Int* iperm, Int* tree);

// The order that a factorisation takes when it needs no such tree: by minimum degree, or by a dissection
// where the smaller factor repays it. Graph, order and answer are as above; a dissection in space takes the
// pruning factor.
template <class Int>
Int order_to_factorise(Int n, const Int* start, const Int* neighbours, Int pruning_factor, Int* perm,
                       Int* iperm);

}  // namespace ozr::tembrix

// The same with all arguments by address. With `numbering` 1 all arrays count from 1, and the graph is
// shifted for the time of the call. Word 0 of the eight options is 0 for the defaults. `parts` becomes f.
//
// The second name is the recursion on a graph record, whose blocks it releases. The vertices get the
// positions below `top`; its `leaves` leaves begin at pair `first_leaf`, and its separator goes to pair
// `slot` + 1.
#define OZR_DECLARE_ORDERING(mark, Int)                                                                 \
  extern "C" OZR_API void ozr_pds_##mark##metis_nodend_tembrix_hvy(                                     \
      const Int* n, Int* start, Int* neighbours, const Int* numbering, const Int* options, Int* perm,   \
      Int* iperm, const Int*, Int* tree, Int* parts, Int* error);                                       \
  extern "C" OZR_API void ozr_pds_##mark##metis_mlevelnesteddissection_tembrix(                         \
      ozr::tembrix::metis_control_record<Int>* control, ozr::tembrix::metis_graph_record<Int>* graph,   \
      Int* position, float balance, Int top, Int* tree, Int first_leaf, Int leaves, Int, Int, Int slot, \
      Int* error);
OZR_FOR_TEMBRIX_WIDTHS(OZR_DECLARE_ORDERING)
#undef OZR_DECLARE_ORDERING
