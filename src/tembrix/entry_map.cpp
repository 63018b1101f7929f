// Where each entry of a symmetric matrix goes in its factor.
//
// First the full pattern of P A P' is written, each entry with its position in the input; then the lower part
// of every column is looked up in the row list of its supernode. All of it runs on the calling thread, in the
// caller's arrays, whose contents count from 1.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <numeric>

#include "common/sparse/row_sort.h"
#include "common/sparse/row_view.h"
#include "common/tembrix/builds.h"
#include "ozr/types.h"

namespace ozr::tembrix {
namespace {

// Both triangles of P A P', rows ascending.
template <class Int>
struct permuted_pattern {
  Int* row_start;
  Int* col_index;
  Int* source;  // position in the input; negative where the input holds the entry in this very row
};

// `upper` has the diagonal first in each row.
template <class Int>
void permute(const sparse::row_view<Int>& upper, const Int* iperm, const permuted_pattern<Int>& to,
             Int* next) {
  const std::int64_t n = upper.lines;
  const auto position = [&](std::int64_t row) { return iperm[row] - 1; };
  std::fill_n(next, n, 0);
  for (std::int64_t row = 0; row < n; ++row) {
    next[position(row)] += upper.length(row);
    for (std::int64_t p = upper.begin(row) + 1; p < upper.end(row); ++p) ++next[position(upper.column(p))];
  }
  to.row_start[0] = 1;
  std::inclusive_scan(next, next + n, to.row_start + 1, std::plus{}, Int{1});
  std::copy_n(to.row_start, n, next);

  const auto append = [&](std::int64_t row, std::int64_t column, std::int64_t source) {
    const std::int64_t place = next[position(row)]++ - 1;
    to.col_index[place] = iperm[column];
    to.source[place] = source;
  };
  for (std::int64_t row = 0; row < n; ++row) {
    append(row, row, upper.begin(row) + 1);
    for (std::int64_t p = upper.begin(row) + 1; p < upper.end(row); ++p) {
      append(row, upper.column(p), -(p + 1));
      append(upper.column(p), row, p + 1);
    }
  }
  for (std::int64_t row = 0; row < n; ++row) {
    const std::int64_t begin = to.row_start[row] - 1;
    sparse::sort_row(to.col_index + begin, to.row_start[row + 1] - 1 - begin,
                     sparse::companion<Int>{to.source + begin});
  }
}

template <class Int>
struct supernodes {
  std::int64_t count;
  const Int* first_column;
  const std::int64_t* row_index_start;
  const Int* row_indices;
  const std::int64_t* lower_pointer;
};

template <class Int>
struct entry_map {
  Int* column_start;
  std::int64_t* target;  // signed like the source in the permuted pattern
  Int* source;
  Int* input_row;  // null unless asked for
};

template <class Int>
void map_entries(const permuted_pattern<Int>& pattern, const Int* perm, const supernodes<Int>& factor,
                 const entry_map<Int>& map, Int* place_in_panel) {
  std::int64_t next = 0;
  map.column_start[0] = 1;
  for (std::int64_t s = 0; s < factor.count; ++s) {
    const Int* const rows = factor.row_indices + factor.row_index_start[s] - 1;
    const std::int64_t height = factor.row_index_start[s + 1] - factor.row_index_start[s];
    for (std::int64_t k = 0; k < height; ++k) place_in_panel[rows[k] - 1] = k;

    const std::int64_t first = factor.first_column[s];
    for (std::int64_t column = first; column < factor.first_column[s + 1]; ++column) {
      const std::int64_t top = factor.lower_pointer[first - 1] + (column - first) * height;
      for (std::int64_t p = pattern.row_start[column - 1] - 1; p < pattern.row_start[column] - 1; ++p) {
        const std::int64_t row = pattern.col_index[p];
        if (row < column) continue;
        const std::int64_t target = top + place_in_panel[row - 1];
        map.target[next] = pattern.source[p] < 0 ? -target : target;
        map.source[next] = std::abs(pattern.source[p]);
        if (map.input_row) map.input_row[next] = perm[row - 1];
        ++next;
      }
      map.column_start[column] = next + 1;
    }
  }
}

template <class Int>
void make_entry_map(const sparse::row_view<Int>& upper, const Int* perm, const Int* iperm,
                    const supernodes<Int>& factor, const permuted_pattern<Int>& pattern,
                    const entry_map<Int>& map, Int* work) {
  permute(upper, iperm, pattern, work);
  map_entries(pattern, perm, factor, map, work);
}

}  // namespace
}  // namespace ozr::tembrix

#define OZR_EXPORT(w, Int)                                                                              \
  extern "C" OZR_API void ozr_pds_##w##invs_perm_mod_tembrix(                                           \
      const Int* n, const Int* ia, const Int* ja, const Int* perm, const Int* iperm,                    \
      const Int* supernode_count, const Int* first_column, const void*, const int64_t* row_index_start, \
      const Int* row_indices, const int64_t* lower_pointer, Int* source, Int* pattern_start,            \
      Int* pattern_columns, Int* pattern_source, Int* work, void*, void*, Int* column_start,            \
      int64_t* target, Int* input_row, const Int* wants_rows) {                                         \
    ozr::tembrix::make_entry_map<Int>(                                                                  \
        {*n, *n, 1, ia, ja}, perm, iperm,                                                               \
        {*supernode_count, first_column, row_index_start, row_indices, lower_pointer},                  \
        {pattern_start, pattern_columns, pattern_source},                                               \
        {column_start, target, source, *wants_rows ? input_row : nullptr}, work);                       \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT)
