// The entries in each row and column of the factor, from the graph and its elimination tree.
//
// Rank 0 sends both to all ranks. They take the rows in turn, a hundred at a time, since late rows cost
// the most; their counts are summed on rank 0. After a failure, on whichever rank, rank 0 has only its
// error word.
#include <algorithm>
#include <numeric>

#include "common/tembrix/builds.h"
#include "common/workspace.h"
#include "ozr/types.h"
#include "src/tembrix/column_counts.h"
#include "src/tembrix_cluster/assembled/steps.h"
#include "src/tembrix_cluster/communicator.h"
#include "src/tembrix_cluster/entries.h"

namespace ozr::tembrix {
namespace {

using std::int64_t;

// Counts the factor's entries row by row on all ranks and adds the results up on rank 0. Both
// exported entries run the same function: rank 0 comes with the caller's arrays, the others with
// an empty problem and buffers that broadcasts fill. Since the steps are collective, every rank
// must make the same calls in the same order, and a failure is agreed on before any rank leaves.
// The caller's row and column counts are written last.
constexpr int64_t rows_a_turn = 100;

}  // namespace

template <class Int>
bool count_together(const communicator& ranks, int64_t n, const counts_problem<Int>& given) {
  if (!ranks) return false;
  if (ranks.is_root()) *given.total = 0;
  // Returns before any message, so all ranks must be called with the same n. The total is then 0.
  if (n < 1) return true;

  // Row pointers count from 1: row_start {1, 3, 4} means 3 entries. Only rank 0 may read them, as
  // the pointers of the others are null.
  const int64_t entries = ranks.value_of<int64_t>(0, ranks.is_root() ? given.row_start[n] - 1 : 0);
  const workspace<Int> row_start(n + 1), col_index(entries), perm(n), inverse_perm(n), parent(n);
  const auto mark = workspace<Int>::zeroed(n);
  const auto in_rows = workspace<Int>::zeroed(n), in_columns = workspace<Int>::zeroed(n);
  // All ranks must agree on their memory before the first broadcast; otherwise some would wait for
  // a rank that has already returned.
  if (!ranks.all(row_start && col_index && perm && inverse_perm && parent && mark && in_rows && in_columns))
    return false;
  const auto share = [&](const Int* on_root, const workspace<Int>& copy) {
    if (ranks.is_root()) std::copy_n(on_root, copy.size(), copy.begin());
    ranks.broadcast(copy.data(), copy.size());
    return copy.data();
  };
  // The braces matter: they evaluate the share calls from left to right, so each rank enters the
  // broadcasts in the same order.
  const ordered_graph<Int> ordered{
      {n, n, 1, share(given.row_start, row_start), share(given.col_index, col_index)},
      share(given.perm, perm),
      share(given.inverse_perm, inverse_perm),
      share(given.parent, parent)};
  for (Int row = 1; row < n; ++row) {
    // With two ranks, rank 0 counts rows 1 to 98, rank 1 rows 99 to 198, rank 0 rows 199 to 298,
    // and so on.
    if ((row + 1) / rows_a_turn % ranks.size() == ranks.rank())
      in_rows[row] = count_row(ordered, row, perm[row] - 1, mark.data(), in_columns.data());
  }

  ranks.sum_to(0, in_rows.data(), n);
  // A row is counted by one rank and is zero elsewhere, but rows of different ranks can add to the
  // same column.
  ranks.sum_to(0, in_columns.data(), n);
  if (!ranks.all(true)) return false;
  if (!ranks.is_root()) return true;
  std::ranges::copy(in_rows, given.row_counts);
  // Column counts include the diagonal, row counts do not, so the total starts from n. A full
  // factor of order 3 has row counts 0, 1, 2, column counts 3, 2, 1 and a total of 6.
  std::ranges::transform(in_columns, given.column_counts, [](Int below) { return below + 1; });
  *given.total = std::accumulate(in_rows.begin(), in_rows.end(), n);
  return true;
}

// The error word is written only on failure. The helping entry has none and drops its result,
// since a shortage there reaches rank 0 through the agreement.
#define OZR_EXPORT(mark, Int)                                                                          \
  template bool count_together(const communicator&, int64_t, const counts_problem<Int>&);              \
  extern "C" OZR_API factor_counts_entry<Int> ozr_pds_##mark##lnnt_ctembrix;                           \
  void ozr_pds_##mark##lnnt_ctembrix(const Int* n, const Int* row_start, const Int* col_index,         \
                                     const Int* perm, const Int* inverse_perm, const Int* parent,      \
                                     int64_t* total, Int* row_counts, Int* column_counts, const void*, \
                                     Int* error, int32_t handle) {                                     \
    if (!count_together<Int>(                                                                          \
            communicator::of_caller(handle), *n,                                                       \
            {row_start, col_index, perm, inverse_perm, parent, total, row_counts, column_counts}))     \
      *error = cluster_without_memory;                                                                 \
  }                                                                                                    \
  extern "C" OZR_API help_factor_counts_entry<Int> ozr_pds_##mark##lnnt_ctembrix_slave;                \
  void ozr_pds_##mark##lnnt_ctembrix_slave(const Int* n, int32_t handle) {                             \
    count_together<Int>(communicator::of_caller(handle), *n, {});                                      \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT)

}  // namespace ozr::tembrix
