// What the engine asks for beside products: balanced cuts of a matrix, and ordered indices.
#include <algorithm>

#include "common/graph/kernels.h"
#include "common/workspace.h"
#include "ozr/types.h"
#include "platform/core/core.h"
#include "platform/core/graph/index_sort.h"

namespace ozr_core::graph {
namespace {

using ozr::workspace;

// Cuts the lines of a matrix into parts with about equally many entries, and sorts arrays of
// indices. balance looks up each part's share of the entries in the pointers, and the sort hands
// its array to sort_indices along with room of equal length.
template <class P>
void balance(i64 lines, i64 parts, const P* pointers, i64* bounds, i64* empty) {
  // The pointers need not begin at 0, and without lines they are not read.
  const i64 start = lines > 0 ? pointers[0] : 0, entries = lines > 0 ? pointers[lines] - start : 0;
  bounds[0] = 0;
  for (i64 part = 1; part < parts; ++part) {
    // Equals entries * part / parts without forming that large product. For 10 entries in 4 parts,
    // part 3 begins at 2 * 3 + 2 * 3 / 4 = 7.
    const i64 before = entries / parts * part + entries % parts * part / parts;
    // Searching from the previous bound keeps the bounds ascending. A line is never split, so a
    // long one can leave parts empty.
    bounds[part] = std::lower_bound(pointers + bounds[part - 1], pointers + lines, start + before) - pointers;
  }
  bounds[parts] = lines;
  if (!empty) return;
  *empty = 0;
  for (i64 line = 0; line < lines; ++line) *empty += pointers[line] == pointers[line + 1];
}

}  // namespace

#define OZR_EXPORT_BALANCE(p, i, v, kernel, operation)                                            \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                              \
  i32 OZR_GRAPH_NAME(operation, p, i, v)(i64 lines, i64 parts, const void* pointers, i64* bounds, \
                                         i64* empty) {                                            \
    balance(lines, parts, as<p>(pointers), bounds, empty);                                        \
    return 0;                                                                                     \
  }
// The temporary workspace lives until sort_indices returns.
#define OZR_EXPORT_SORT(p, i, v, kernel, operation)                       \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                      \
  i32 OZR_GRAPH_NAME(operation, p, i, v)(i64 count, void* indices) {      \
    sort_indices(as<i>(indices), count, workspace<i>(count).data());      \
    return static_cast<i32>(tuned("result of sorting graph indices", 0)); \
  }
#define OZR_BALANCES(...) OZR_GRAPH_TYPES(OZR_EXPORT_BALANCE, __VA_ARGS__)
#define OZR_SORTS(...) OZR_GRAPH_TYPES(OZR_EXPORT_SORT, __VA_ARGS__)
extern "C" {
OZR_GRAPH_BALANCES(OZR_BALANCES)
OZR_GRAPH_SORTS(OZR_SORTS)
}

}  // namespace ozr_core::graph
