// Symmetric products of sparse matrices. The last number of each name is the thread budget.
#include <benchmark/benchmark.h>

#include "bench/sparse_matrices.h"
#include "ozr/service.h"
#include "platform/core/services.h"

namespace {

using namespace ozr::bench;

// Rows of eight entries with columns anywhere, and the transpose.
struct matrix_and_transpose {
  // In matrix each row has a single entry, and transposed holds the same entries listed by coarse
  // unknown. aggregation fills the two separately, so a change to the grouping rule must be made
  // in both of its loops.
  csr_arrays<std::int64_t> matrix{0}, transposed{0};
};

// Each group of eight neighbours becomes one unknown.
matrix_and_transpose aggregation(std::int64_t fine) {
  // Needs fine to be at least 8, or there is no coarse unknown to map to.
  matrix_and_transpose pair;
  const std::int64_t coarse = fine / 8;
  pair.matrix.rows = fine;
  for (std::int64_t row = 0; row < fine; ++row) {
    // The minimum puts leftover rows into the last group. With fine = 20 there are 2 groups, and
    // rows 16 to 19 would give 2 but are held at 1.
    pair.matrix.col_index.push_back(std::min(row / 8, coarse - 1));
    pair.matrix.end_row();
  }
  pair.matrix.values.resize(fine, 1.0);
  pair.transposed.rows = coarse;
  for (std::int64_t row = 0; row < coarse; ++row) {
    // Mirrors the minimum above: the last group runs to the end. With fine = 20, row 0 gets
    // columns 0 to 7 and row 1 gets columns 8 to 19.
    const std::int64_t end = row + 1 == coarse ? fine : 8 * row + 8;
    for (std::int64_t column = 8 * row; column < end; ++column) pair.transposed.col_index.push_back(column);
    pair.transposed.end_row();
  }
  // Every fine row belongs to one group, so the transpose also has exactly fine entries. All are
  // 1, so their order does not matter.
  pair.transposed.values.resize(fine, 1.0);
  return pair;
}

// Owns the three arrays that a product call hands back. It is declared inside the timed loops, so
// freeing them counts in the time and memory does not grow with the iterations. Do not copy it, as
// both copies would free the same arrays.
struct result {
  std::int64_t *row_start = nullptr, *col_index = nullptr;
  double* values = nullptr;
  ~result() {
    ozr_serv_free(row_start);
    ozr_serv_free(col_index);
    ozr_serv_free(values);
  }
};

// Multiplies A by its transpose. The transpose is exported once, before the loop, so only the
// product is timed.
void rank_k(benchmark::State& state) {
  csr_arrays<std::int64_t> a = scattered();
  auto* const handle = a.handle();
  std::int64_t rows, columns, is_view, *row_start, *col_index;
  double* values;
  ozr_sparse_d_export_csr_data_i8(handle, OZR_SPARSE_TRANSPOSED, &rows, &columns, &row_start, &col_index,
                                  &values, &is_view);
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    result c;
    ozr_sparse_d_csr__g_n_syrk_i8(OZR_SPARSE_WHOLE, OZR_SPARSE_PLAIN, a.rows, a.rows, 0, a.values.data(),
                                  a.col_index.data(), a.row_start.data(), a.row_start.data() + 1, 0, values,
                                  col_index, row_start, row_start + 1, 0, &c.values, &c.col_index,
                                  &c.row_start);
  }
  // Resets the budget, so that the 1 or 8 set above does not stay with this thread for the next
  // benchmark.
  ozr_serv_set_num_threads_local(0);
  // Destroyed only now because the loop reads the arrays exported from this handle.
  ozr_sparse_destroy_i8(handle);
}
// Wall time is needed here: by default the library counts the CPU time of the main thread, which
// misses work done on other threads.
BENCHMARK(rank_k)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

// Forms the coarse operator from the transposed aggregation, the symmetric fine matrix and the
// aggregation. The result has one row for each group.
void coarse_matrix(benchmark::State& state) {
  csr_arrays<std::int64_t> fine = laplacian();
  const matrix_and_transpose p = aggregation(fine.rows);
  auto* const handle = fine.handle();
  const csr_arrays<std::int64_t>&a = p.matrix, &t = p.transposed;
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    result c;
    // The descriptor says that the middle matrix is symmetric and is read from its upper triangle
    // with the diagonal.
    ozr_sparse_d_csr__g_n_sypr_i8(OZR_SPARSE_WHOLE, OZR_SPARSE_TRANSPOSED, a.rows, t.rows, 0, a.values.data(),
                                  a.col_index.data(), a.row_start.data(), a.row_start.data() + 1, 0,
                                  t.values.data(), t.col_index.data(), t.row_start.data(),
                                  t.row_start.data() + 1,
                                  {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_UPPER, OZR_SPARSE_STORED_DIAGONAL},
                                  handle, 0, &c.values, &c.col_index, &c.row_start);
  }
  ozr_serv_set_num_threads_local(0);
  ozr_sparse_destroy_i8(handle);
}
BENCHMARK(coarse_matrix)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
