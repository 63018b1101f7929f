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
#include "src/tembrix/symbolic.h"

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
void make_entry_map(const sparse::row_view<Int>& upper, const Int* perm, const Int* iperm,
                    const factor_shape<Int>& factor, const permuted_pattern<Int>& pattern,
                    const half_map<Int>& map, Int* work) {
  permute(upper, iperm, pattern, work);
  const auto lower_entries = [&](const auto& visit) {
    for (Int column = upper.lines; column-- > 0;) {
      for (std::int64_t p = pattern.row_start[column + 1] - 1; p-- > pattern.row_start[column] - 1;) {
        const Int row = pattern.col_index[p] - 1, source = pattern.source[p];
        if (row < column) break;
        visit(factor_entry<Int>{false, column, source < 0 ? ~row : row, std::abs(source), perm[row]});
      }
    }
  };
  count_entries<Int>(upper.lines, 1, lower_entries, map.start, nullptr);
  map_entries<Int>(factor, 1, lower_entries, map, {}, work);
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
        {*supernode_count, first_column, row_index_start, row_indices, lower_pointer, nullptr, {}},     \
        {pattern_start, pattern_columns, pattern_source},                                               \
        {lower_pointer, column_start, target, source, *wants_rows ? input_row : nullptr}, work);        \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT)
