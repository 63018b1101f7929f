// How many entries the columns of the factor have. Row k of L has one in every node of the tree that lies
// between a neighbour of k and k itself, so rows are counted apart: by the rank that holds them, or by
// threads, each with counts of its own that are added up at the end.
#include "src/tembrix/column_counts.h"

#include <mutex>
#include <numeric>

#include "common/tembrix/builds.h"
#include "ozr/types.h"
#include "platform/wvt/wvt.h"
#include "src/runtime/budget.h"
#include "src/tembrix/record/ranks.h"

namespace ozr::tembrix {
// Each rank walks all positions but counts only the rows it holds, and the sum over the ranks then
// gives every one of them the full column counts, diagonal included.
template <class Int>
std::int32_t count_columns(const record_ranks<Int>& ranks) {
  const pds_factor_record<Int>& record = ranks.record;
  const Int n = record.dimension, first = record.first_local_row, last = record.last_local_row;
  // Without this scratch array the step ends before it touches the counts.
  const record_array<Int> mark = ranks.template array<Int>(n);
  if (!mark) return step_status::no_memory;
  Int* const counts = record.column_counts;
  std::fill_n(mark.data(), n, 0);
  // These start at 0 and not at 1, since a diagonal set by every rank would be added up once per
  // rank.
  std::fill_n(counts, n, 0);
  const ordered_graph<Int> ordered{{last - first + 1, n, 0, record.graph_row_starts, record.graph_columns},
                                   record.perm,
                                   record.iperm,
                                   record.tree_parent};
  for (Int k = 1; k < n; ++k) {
    const Int row = record.perm[k];
    // The order is that of the whole matrix, while the graph has local rows only, hence the shift
    // by `first` below.
    if (row < first || row > last) continue;
    count_row(ordered, k, row - first, mark.data(), counts);
    ++counts[k];
  }
  ranks.sum(counts, n);
  // The loop leaves out position 0, whose row has only its diagonal. Added before the sum, it
  // would count once for each rank.
  if (n > 0) ++counts[0];
  return 0;
}

namespace {

// Splits the one answer of count_factor into a total and an error, of which at least one is 0.
template <class Int>
void count_on_all_cores(const ordered_graph<Int>& ordered, std::int64_t& total, Int* row_counts,
                        Int* column_counts, Int& error) {
  // An empty matrix would give 0 parts, and a division by 0 in the grain size. Total and error
  // stay as they were.
  if (ordered.graph.lines <= 0) return;
  const std::int64_t entries = count_factor(ordered, machine_cores(), row_counts, column_counts);
  total = std::max<std::int64_t>(entries, 0);
  error = std::min<std::int64_t>(entries, 0);
}

}  // namespace

template <class Int>
std::int64_t count_factor(const ordered_graph<Int>& ordered, std::int64_t cores, Int* row_counts,
                          Int* column_counts) {
  const std::int64_t n = ordered.graph.lines, parts = counting_parts(cores, n);
  std::fill_n(row_counts, n, 0);
  // The diagonals are in from the start, so the parts add only what lies left of them.
  std::fill_n(column_counts, n, 1);
  wvt::mutex sums;
  bool refused = false;
  // Row 0 has nothing left of its diagonal and keeps its count of 0. With n = 10 and 4 parts the
  // grain is 13 / 4 = 3.
  wvt::parallel_for(1, n, (n + parts - 1) / parts, wvt::simple_partitioner{}, [&](Int begin, Int end) {
    // These rows reach no column from `end` on.
    const auto mark = workspace<Int>::zeroed(end), counts = workspace<Int>::zeroed(end);
    for (Int k = begin; mark && counts && k < end; ++k)
      row_counts[k] = count_row(ordered, k, ordered.perm[k] - ordered.graph.base, mark.data(), counts.data());
    // Row counts need no lock, as each row belongs to one part. The column sums and `refused` are
    // shared.
    const std::lock_guard lock(sums);
    if (mark && counts) {
      std::transform(counts.begin(), counts.end(), column_counts, column_counts, std::plus{});
    } else {
      // The other parts still run, but the sums now lack these rows, so the caller gets the status
      // instead of a total.
      refused = true;
    }
  });
  // Starting from n adds the diagonals, and keeps the sum in 64 bits. Row counts 0, 1, 2 give 3 +
  // 3 = 6, a full triangle of order 3.
  return refused ? step_status::no_memory : std::accumulate(row_counts, row_counts + n, n);
}

// The exported function takes indices that count from 1, hence the base of 1 in the graph. The
// instantiation serves callers that see only the declaration.
#define OZR_EXPORT_COUNTS(w, Int)                                                                          \
  template std::int64_t count_factor(const ordered_graph<Int>&, std::int64_t, Int*, Int*);                 \
  extern "C" OZR_API void ozr_pds_##w##lnnt_tembrix(                                                       \
      const Int* n, const Int* row_start, const Int* neighbours, const Int* perm, const Int* iperm,        \
      const Int* parent, int64_t* total, Int* row_counts, Int* column_counts, const void*, Int* error) {   \
    count_on_all_cores<Int>({{*n, *n, 1, row_start, neighbours}, perm, iperm, parent}, *total, row_counts, \
                            column_counts, *error);                                                        \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT_COUNTS)

#define OZR_EXPORT(b, Int, R)                                                       \
  OZR_EXPORT_STEP(ozr_pds_##b##pds_nnz_count_omp, in_core, Int, count_columns<Int>) \
  OZR_EXPORT_STEP(ozr_cpds_##b##nnz_count_omp, distributed, Int, count_columns<Int>)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
