// One matrix on rank 0 from the rows that the ranks bring.
//
// Every rank sends its piece to rank 0. Disjoint pieces are laid one behind the other as they stand, in the
// order of their rows; when any two overlap, each row is merged. Rows that nobody brings are empty. After a
// failure nothing is written but the error word.
#include <algorithm>
#include <limits>
#include <numeric>

#include "common/tembrix/builds.h"
#include "common/workspace.h"
#include "ozr/types.h"
#include "src/tembrix_cluster/assembled/steps.h"
#include "src/tembrix_cluster/assembled/typed_step.h"
#include "src/tembrix_cluster/communicator.h"
#include "src/tembrix_cluster/entries.h"

namespace ozr::tembrix {
namespace {

using std::int64_t;

constexpr int piece_tag = 21;
constexpr int32_t alignment = 128;

// What a rank brings.
struct piece {
  range rows;
  int64_t entries;
  // Where rank 0 keeps it.
  int64_t first_start = 0, first_entry = 0;
};
constexpr int64_t piece_words = sizeof(piece) / sizeof(int64_t);

template <class T, class Int>
struct matrix {
  workspace<Int> row_start, col_index;
  workspace<T> values;  // false when they are left out

  bool allocate(int64_t starts, int64_t entries, int64_t values_an_entry) {
    row_start = workspace<Int>(starts, alignment);
    col_index = workspace<Int>(entries, alignment);
    if (values_an_entry > 0) values = workspace<T>(entries * values_an_entry, alignment);
    return row_start && col_index && (values || values_an_entry == 0);
  }
};

// The pieces on rank 0, as they came.
template <class T, class Int>
struct received : matrix<T, Int> {
  const workspace<piece>& pieces;

  range entries_of(const piece& from, int64_t row) const {
    if (row < from.rows.begin || row >= from.rows.end) return {};
    const Int* const start = &this->row_start[from.first_start];
    const int64_t shift = from.first_entry - start[0];
    return {start[row - from.rows.begin] + shift, start[row - from.rows.begin + 1] + shift};
  }
  // Calls visit(entry) for what the ranks from `first_rank` on bring for a row.
  template <class Visit>
  void for_each_entry(int64_t row, int first_rank, const Visit& visit) const {
    for (int64_t rank = first_rank; rank < pieces.size(); ++rank) {
      const range entries = entries_of(pieces[rank], row);
      for (int64_t k = entries.begin; k < entries.end; ++k) visit(k);
    }
  }
};

// Gives the pieces their places in the order of their rows, and tells whether any two overlap.
bool lay_out(const workspace<piece>& pieces, const workspace<int>& order) {
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int rank) { return std::pair(pieces[rank].rows.begin, rank); });
  int64_t starts = 0, entries = 0, covered = 0;
  bool overlap = false;
  for (const int rank : order) {
    piece& next = pieces[rank];
    if (next.rows.empty()) continue;
    overlap |= next.rows.begin < covered;
    covered = std::max(covered, next.rows.end);
    next.first_start = std::exchange(starts, starts + next.rows.size() + 1);
    next.first_entry = std::exchange(entries, entries + next.entries);
  }
  return overlap;
}

// The entries of disjoint pieces are in their places already.
template <class T, class Int>
bool join(received<T, Int>& in, int64_t n, matrix<T, Int>& whole) {
  whole.row_start = workspace<Int>(n + 1, alignment);
  if (!whole.row_start || in.col_index.size() >= std::numeric_limits<Int>::max()) return false;
  std::ranges::fill(whole.row_start, 0);
  for (const piece& from : in.pieces) {
    for (int64_t row = from.rows.begin; row < from.rows.end; ++row)
      whole.row_start[row + 1] = in.entries_of(from, row).size();
  }
  whole.row_start[0] = 1;
  std::partial_sum(whole.row_start.begin(), whole.row_start.end(), whole.row_start.begin());
  whole.col_index = std::move(in.col_index);
  whole.values = std::move(in.values);
  return true;
}

// A merged row has the entries of rank 0 as they stand. Each entry of another rank is added to the last one
// of its column; a new column stands behind the last smaller one. So sorted rows give a sorted row.
template <class T, class Int>
bool merge(const received<T, Int>& in, int64_t n, int64_t block_values, matrix<T, Int>& whole) {
  const auto seen = workspace<int64_t>::filled(n + 1, -1);  // by column, in either base
  const workspace<int64_t> place(n + 1);
  const workspace<Int> added(n);
  if (!seen || !place || !added) return false;

  const auto find_added = [&](int64_t row) {
    const range own = in.entries_of(in.pieces[0], row);
    for (int64_t k = own.begin; k < own.end; ++k) seen[in.col_index[k]] = row;
    int64_t count = 0;
    in.for_each_entry(row, 1, [&](int64_t k) {
      if (std::exchange(seen[in.col_index[k]], row) != row) added[count++] = in.col_index[k];
    });
    return count;
  };
  int64_t total = 0;
  for (int64_t row = 0; row < n; ++row) total += in.entries_of(in.pieces[0], row).size() + find_added(row);
  if (total >= std::numeric_limits<Int>::max() || !whole.allocate(n + 1, total, block_values)) return false;
  std::ranges::fill(seen, -1);
  std::ranges::fill(whole.values, T{});

  const auto add_values = [&](int64_t from, int64_t to) {
    for (int64_t i = 0; i < block_values; ++i)
      whole.values[to * block_values + i] += in.values[from * block_values + i];
  };
  whole.row_start[0] = 1;
  for (int64_t row = 0; row < n; ++row) {
    range own = in.entries_of(in.pieces[0], row);
    int64_t left = find_added(row);
    std::sort(added.begin(), added.begin() + left);
    const range merged{whole.row_start[row] - 1, whole.row_start[row] - 1 + own.size() + left};
    whole.row_start[row + 1] = merged.end + 1;
    for (int64_t to = merged.end - 1; to >= merged.begin; --to) {
      if (left > 0 && (own.empty() || in.col_index[own.end - 1] < added[left - 1])) {
        whole.col_index[to] = added[--left];
      } else {
        whole.col_index[to] = in.col_index[--own.end];
        add_values(own.end, to);
      }
    }
    for (int64_t to = merged.begin; to < merged.end; ++to) place[whole.col_index[to]] = to;
    in.for_each_entry(row, 1, [&](int64_t k) { add_values(k, place[in.col_index[k]]); });
  }
  return true;
}

// Zero-based input has its blocks by rows.
template <class T, class Int>
void make_one_based(matrix<T, Int>& whole, int64_t block) {
  for (Int& column : whole.col_index) ++column;
  for (T* values = whole.values.begin(); values != whole.values.end(); values += block * block) {
    for (int64_t j = 1; j < block; ++j)
      for (int64_t i = 0; i < j; ++i) std::swap(values[i + j * block], values[j + i * block]);
  }
}

}  // namespace

template <class T, class Int>
bool assemble_matrix(const communicator& ranks, int64_t n, const Int* control, int64_t phase,
                     const Int* row_start, const Int* col_index, const T* values, Int** whole_row_start,
                     Int** whole_col_index, void** whole_values) {
  const workspace<piece> pieces(ranks.size());
  const workspace<int> order(ranks.size());
  if (!ranks.all(pieces && order)) return false;
  const range rows = own_rows(control);
  const piece own{rows, rows.empty() ? 0 : row_start[rows.size()] - row_start[0]};
  ranks.gather_everywhere(&own.rows.begin, piece_words, &pieces[0].rows.begin);
  if (!ranks.all(true)) return false;
  const bool overlap = lay_out(pieces, order);

  // The analysis may do without values: it gets them when all ranks have some and adding them up is cheap.
  const int64_t block = block_size_of(control);
  const bool copies = block == 1 && n >= ranks.size() && std::ranges::all_of(pieces, [&](const piece& p) {
                        return p.rows == range{0, n};
                      });
  const bool with_values = phase > 11 || ((!overlap || copies) && ranks.all(values || own.entries == 0));
  const int64_t block_values = with_values ? block * block : 0;

  received<T, Int> in{{}, pieces};
  int64_t starts = 0, entries = 0;
  for (const piece& p : pieces) starts += p.rows.size() + 1, entries += p.entries;
  if (!ranks.all(!ranks.is_root() || in.allocate(starts, entries, block_values))) return false;

  const auto collect = [&](int rank, const auto* from, int64_t count, const auto& all, int64_t first) {
    if (!ranks.is_root()) {
      ranks.send(from, count, 0, piece_tag);
    } else if (rank == 0) {
      std::copy_n(from, count, all.data() + first);
    } else {
      ranks.receive(all.data() + first, count, rank, piece_tag);
    }
  };
  for (int rank = 0; rank < ranks.size(); ++rank) {
    const piece& p = pieces[rank];
    if (p.rows.empty() || (!ranks.is_root() && rank != ranks.rank())) continue;
    collect(rank, row_start, p.rows.size() + 1, in.row_start, p.first_start);
    collect(rank, col_index, p.entries, in.col_index, p.first_entry);
    collect(rank, values, p.entries * block_values, in.values, p.first_entry * block_values);
  }
  if (!ranks.all(true)) return false;

  matrix<T, Int> whole;
  if (!ranks.all(!ranks.is_root() || (overlap ? merge(in, n, block_values, whole) : join(in, n, whole))))
    return false;
  if (!ranks.is_root()) return true;
  if (control[control::zero_based] == 1) make_one_based(whole, block);
  *whole_row_start = whole.row_start.release_to_owner();
  *whole_col_index = whole.col_index.release_to_owner();
  if (with_values) *whole_values = whole.values.release_to_owner();
  return true;
}

#define OZR_INSTANTIATE(mark, field, Int, T)                                                               \
  template bool assemble_matrix(const communicator&, int64_t, const Int*, int64_t, const Int*, const Int*, \
                                const T*, Int**, Int**, void**);
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

#define OZR_EXPORT(mark, Int, Real)                                                                          \
  extern "C" OZR_API assemble_matrix_entry<Int> ozr_pds_##mark##assemble_csr_full;                           \
  void ozr_pds_##mark##assemble_csr_full(const void*, const Int* n, const Int* type, const Int* control,     \
                                         const Int* row_start, const Int* col_index, const void* values,     \
                                         Int** whole_row_start, Int** whole_col_index, void** whole_values,  \
                                         const void*, const void*, const void*, const Int* phase,            \
                                         int32_t handle, Int* error) {                                       \
    *error = run_typed_step<Real>(handle, *type, [&]<class T>(const communicator& ranks, T) {                \
      return assemble_matrix(ranks, *n, control, *phase, row_start, col_index,                               \
                             static_cast<const T*>(values), whole_row_start, whole_col_index, whole_values); \
    });                                                                                                      \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
