// Y = A X for a matrix that every rank has, with X and Y on rank 0. For one column the ranks share the rows;
// for several they share the columns, and nothing can fail.
#include <algorithm>
#include <complex>

#include "common/tembrix/builds.h"
#include "common/tembrix/scalars.h"
#include "common/workspace.h"
#include "ozr/types.h"
#include "src/spblas/csr.h"
#include "src/tembrix_cluster/assembled/product_split.h"
#include "src/tembrix_cluster/communicator.h"
#include "src/tembrix_cluster/entries.h"

namespace ozr::tembrix {
namespace {

using sparse::matrix_type;
using std::int64_t;

// Multiplies a sparse matrix by one or more columns, with all ranks calling the same entry. One
// column is broadcast, and each rank's rows are then gathered, or summed if only a triangle is
// stored. Several columns are sent out in runs, multiplied locally and sent back by the same walk.
// The ranks must agree on n, the type and the number of columns, because these decide which
// messages they exchange.
constexpr int columns_tag = 22;

template <class T, class Int>
struct matrix {
  Int n;
  matrix_type type;
  const Int *row_start, *col_index;
  const T* values;
};

// Odd types are general. An even type is symmetric for real values; for complex ones it is
// hermitian, except 6, which stays symmetric.
template <class T>
matrix_type type_of(int64_t type) {
  if (type % 2 != 0) return matrix_type::general;
  return is_complex<T> && type != 6 ? matrix_type::hermitian : matrix_type::symmetric;
}

// y = what these rows of the upper triangle, and their mirror images, add to A x.
template <class T, class Int>
void multiply_both_ways(const matrix<T, Int>& a, range rows, const T* x, T* y) {
  const int sign = a.type == matrix_type::hermitian ? -1 : 1;
  // The whole of y is cleared, not just this rank's rows: mirrored entries land in any later row,
  // and the caller sums full vectors.
  std::fill_n(y, a.n, T{});
  for (int64_t i = rows.begin; i < rows.end; ++i) {
    T sum{};
    for (int64_t k = a.row_start[i] - 1; k < a.row_start[i + 1] - 1; ++k) {
      const int64_t j = a.col_index[k] - 1;
      sum += a.values[k] * x[j];
      // A diagonal entry is its own mirror image and must count once.
      if (j != i) y[j] += mirror(a.values[k], sign) * x[i];
    }
    // Added, not assigned: an entry at (0, 2) has already put its mirrored part into y[2] before
    // row 2 is reached.
    y[i] += sum;
  }
}

template <class T, class Int>
bool multiply_by_rows(const communicator& ranks, const matrix<T, Int>& a, T* x, T* y) {
  const workspace<int64_t> bounds(ranks.size() + 1), counts(ranks.size());
  if (!ranks.all(bounds && counts)) return false;
  // Every rank has all row pointers, so each finds the same bounds without a message.
  split_rows(a.n, a.row_start, ranks.size(), bounds.data());
  const range rows{bounds[ranks.rank()], bounds[ranks.rank() + 1]};
  ranks.broadcast(x, a.n);
  if (a.type != matrix_type::general) {
    multiply_both_ways(a, rows, x, y);
    ranks.sum_to(0, y, a.n);
    return true;
  }
  // Values and column indices are moved to the rank's first entry while the row pointers keep
  // their numbers, so positions count from start[0].
  const Int* const start = a.row_start + rows.begin;
  spblas::csr_mv<T, Int>(operation::plain, rows.size(), a.n, 1, {}, a.values + start[0] - 1,
                         a.col_index + start[0] - 1, start, start + 1, x, 0, y);
  for (int r = 0; r < ranks.size(); ++r) counts[r] = bounds[r + 1] - bounds[r];
  // Rank 0 sends nothing, since its rows begin at 0 and already stand in place. The others have
  // theirs at the front of y, and bounds gives the place of each.
  ranks.gather(y, ranks.is_root() ? 0 : rows.size(), y, counts.data(), bounds.data());
  return true;
}

template <class T, class Int>
void multiply_by_columns(const communicator& ranks, const matrix<T, Int>& a, int64_t columns, T* x, T* y) {
  // Calls move(offset, length, other rank) for the runs that travel. Ranks other than 0 pack theirs.
  const auto for_each_run = [&](const auto& move) {
    // Both sides walk the same runs in the same order, which pairs each send with its receive,
    // even for empty runs.
    for (int r = 1; r < ranks.size(); ++r) {
      int64_t packed = 0;
      for (const range run : split_columns(r, ranks.size(), columns)) {
        if (ranks.is_root()) move(run.begin * a.n, run.size() * a.n, r);
        if (ranks.rank() == r) move(packed * a.n, run.size() * a.n, 0);
        // With 3 ranks and 8 columns, rank 1 gets columns 2, 3 and 6 and keeps them as its columns
        // 0, 1 and 2.
        packed += run.size();
      }
    }
  };
  for_each_run([&](int64_t offset, int64_t length, int other) {
    ranks.is_root() ? ranks.send(x + offset, length, other, columns_tag)
                    : ranks.receive(x + offset, length, other, columns_tag);
  });
  const auto [run, extra] = split_columns(ranks.rank(), ranks.size(), columns);
  // Without a run there is no extra column either: 2 columns on 4 ranks leave ranks 2 and 3 idle.
  // Rank 0's run starts at column 0, so it works directly in the caller's arrays.
  if (!run.empty()) {
    spblas::csr_mm<T, Int>(operation::plain, a.n, run.size() + extra.size(), a.n, 1, {.type = a.type},
                           a.values, a.col_index, a.row_start, a.row_start + 1, x, a.n, 0, y, a.n);
  }
  for_each_run([&](int64_t offset, int64_t length, int other) {
    ranks.is_root() ? ranks.receive(y + offset, length, other, columns_tag)
                    : ranks.send(y + offset, length, other, columns_tag);
  });
}

template <class T, class Int>
bool multiply_together(const communicator& ranks, const matrix<T, Int>& a, int64_t columns, T* x, T* y) {
  if (columns == 1) return multiply_by_rows(ranks, a, x, y);
  multiply_by_columns(ranks, a, columns, x, y);
  return true;
}

}  // namespace

// The last agreement gives all ranks the same error word. On ranks other than 0, x and y are
// working room that gets overwritten.
#define OZR_EXPORT_PRODUCT(name, T, Int)                                                                   \
  extern "C" OZR_API product_entry<T, Int> name;                                                           \
  void name(Int* error, const Int* n, const Int* nrhs, const Int* type, const Int*, const void*,           \
            const Int* row_start, const Int* col_index, const T* values, T* x, T* y, T*, int32_t handle) { \
    const communicator ranks = communicator::of_caller(handle);                                            \
    const matrix<T, Int> a{*n, type_of<T>(*type), row_start, col_index, values};                           \
    const bool done = ranks && ranks.all(multiply_together(ranks, a, *nrhs, x, y));                        \
    *error = done ? 0 : cluster_without_memory;                                                            \
  }
#define OZR_EXPORT(mark, Int, Real)                             \
  OZR_EXPORT_PRODUCT(ozr_pds_##mark##amuxy_ctembrix, Real, Int) \
  OZR_EXPORT_PRODUCT(ozr_pds_##mark##c_amuxy_ctembrix, std::complex<Real>, Int)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
