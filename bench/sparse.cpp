// Sparse handles. The last number of each name is the thread budget.
#include "ozr/sparse.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

#include "bench/first_calls.h"
#include "bench/sparse_matrices.h"
#include "bench/sums.h"
#include "ozr/service.h"
#include "platform/wvt/wvt.h"

namespace {

using namespace ozr::bench;

// Times operations on sparse handles: transposing, sorting rows, products, squares and sums, with
// a plain memory triad to judge the products by. Most benchmarks set the thread budget from their
// first argument, make a handle from the arrays of a csr_arrays, time the calls and then clear the
// budget. The large Laplacian is built once for each index width and shared, so no benchmark may
// change it. The last part registers calls on small matrices through helpers that take a function
// which prepares a matrix and returns the call to time.
void transpose(benchmark::State& state, csr_arrays<std::int64_t> (*make)()) {
  csr_arrays<std::int64_t> matrix = make();
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    state.PauseTiming();
    // Transposing works in place, so each pass starts from a new handle; making and destroying it
    // stays off the clock.
    ozr_sparse_matrix_i8* const handle = matrix.handle();
    state.ResumeTiming();
    ozr_sparse_transposeMatrix_i8(handle, OZR_SPARSE_TRANSPOSED);
    state.PauseTiming();
    ozr_sparse_destroy_i8(handle);
    state.ResumeTiming();
  }
  // Benchmarks follow one another on the same thread, so a budget left in place would carry over
  // to the next.
  ozr_serv_set_num_threads_local(0);
}

void order(benchmark::State& state, csr_arrays<std::int64_t> (*make)()) {
  csr_arrays<std::int64_t> matrix = make();
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  const std::vector<std::int64_t> unsorted = matrix.col_index;
  ozr_sparse_matrix_i8* const handle = matrix.handle();
  for (auto _ : state) {
    state.PauseTiming();
    // Without this, all passes but the first would sort rows that are sorted already. The values
    // need no such copy: in the scattered matrix they are all 1, so moving them changes nothing.
    std::copy(unsorted.begin(), unsorted.end(), matrix.col_index.begin());
    state.ResumeTiming();
    ozr_sparse_order_i8(handle);
  }
  ozr_sparse_destroy_i8(handle);
  ozr_serv_set_num_threads_local(0);
}

// Real time counts because the CPU time of the calling thread would leave out what the other
// threads do.
BENCHMARK_CAPTURE(transpose, laplacian, laplacian)
    ->Arg(1)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(transpose, scattered, scattered)
    ->Arg(1)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(order, scattered, scattered)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

// Products and sums of a matrix that no cache holds.
template <class I>
csr_arrays<I>& large_laplacian() {
  // 150 points a side give 3,375,000 rows and 7 * 3,375,000 - 6 * 22,500 = 23,490,000 entries.
  static csr_arrays<I> matrix = laplacian_of<I>(150);
  return matrix;
}

constexpr ozr_sparse_descriptor general = {OZR_SPARSE_GENERAL, 0, OZR_SPARSE_STORED_DIAGONAL};

// Bytes a second that a product moves, with each array counted once.
template <class I>
void count_bytes(benchmark::State& state, const csr_arrays<I>& matrix) {
  // An entry costs an index and a value, a row its start and one element each of x and y. With
  // 8-byte indices the large Laplacian comes to 23,490,000 * 16 + 3,375,000 * 24 = 456,840,000
  // bytes.
  const std::size_t bytes =
      matrix.col_index.size() * (sizeof(I) + sizeof(double)) + matrix.rows * (sizeof(I) + 2 * sizeof(double));
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * bytes));
}

// Overloads for the two handle types let one template measure both index widths. With a factor of
// 0 for y, passes don't build on each other's results.
int multiply(ozr_sparse_matrix_i8* matrix, const double* x, double* y) {
  return ozr_sparse_d_mv_i8(OZR_SPARSE_PLAIN, 1, matrix, general, x, 0, y);
}
int multiply(ozr_sparse_matrix_i4* matrix, const double* x, double* y) {
  return ozr_sparse_d_mv_i4(OZR_SPARSE_PLAIN, 1, matrix, general, x, 0, y);
}
int announce(ozr_sparse_matrix_i8* matrix, std::int64_t calls) {
  return ozr_sparse_set_mv_hint_i8(matrix, OZR_SPARSE_PLAIN, general, calls) | ozr_sparse_optimize_i8(matrix);
}
int announce(ozr_sparse_matrix_i4* matrix, std::int32_t calls) {
  return ozr_sparse_set_mv_hint_i4(matrix, OZR_SPARSE_PLAIN, general, calls) | ozr_sparse_optimize_i4(matrix);
}
void destroy(ozr_sparse_matrix_i8* matrix) { ozr_sparse_destroy_i8(matrix); }
void destroy(ozr_sparse_matrix_i4* matrix) { ozr_sparse_destroy_i4(matrix); }

template <class I>
void mv(benchmark::State& state) {
  csr_arrays<I>& matrix = large_laplacian<I>();
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  auto* const handle = matrix.handle();
  // The analysis comes before the loop and isn't timed, but it runs under the same budget as the
  // products.
  if (state.range(1) != 0) announce(handle, static_cast<I>(state.range(1)));
  const std::vector<double> x(matrix.rows, 1.0);
  std::vector<double> y(matrix.rows);
  for (auto _ : state) multiply(handle, x.data(), y.data());
  count_bytes(state, matrix);
  destroy(handle);
  ozr_serv_set_num_threads_local(0);
}

// 100 products, with and without an analysis before them.
template <class I>
void hundred_products(benchmark::State& state) {
  csr_arrays<I>& matrix = large_laplacian<I>();
  const std::vector<double> x(matrix.rows, 1.0);
  std::vector<double> y(matrix.rows);
  for (auto _ : state) {
    // An analysis belongs to its handle, so a handle kept over passes would give later ones the
    // analysis for nothing. Creating and destroying it are therefore timed too. No budget is set
    // here, unlike in mv.
    auto* const handle = matrix.handle();
    if (state.range(0) != 0) announce(handle, 100);
    for (int i = 0; i < 100; ++i) multiply(handle, x.data(), y.data());
    destroy(handle);
  }
}

void square(benchmark::State& state) {
  const csr_arrays<std::int64_t>& a = large_laplacian<std::int64_t>();
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    double* values = nullptr;
    std::int64_t *columns = nullptr, *starts = nullptr;
    // Row ends are passed as an array of their own; as the rows lie without gaps, it is the array
    // of starts moved by one. An inner row has 7 entries in the matrix and 25 in its square.
    ozr_sparse_d_csr__g_n_spmm_i8(a.rows, a.rows, 0, a.values.data(), a.col_index.data(), a.row_start.data(),
                                  a.row_start.data() + 1, 0, a.values.data(), a.col_index.data(),
                                  a.row_start.data(), a.row_start.data() + 1, 0, &values, &columns, &starts,
                                  OZR_SPARSE_WHOLE);
    state.PauseTiming();
    // The library allocates the three result arrays anew in each pass, so they are released in
    // each pass, off the clock.
    ozr_serv_free(values);
    ozr_serv_free(columns);
    ozr_serv_free(starts);
    state.ResumeTiming();
  }
  ozr_serv_set_num_threads_local(0);
}

void sum(benchmark::State& state) {
  csr_arrays<std::int64_t>& a = large_laplacian<std::int64_t>();
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  ozr_sparse_matrix_i8* const handle = a.handle();
  for (auto _ : state) {
    ozr_sparse_matrix_i8* result = nullptr;
    // Both operands are the same handle, so their patterns agree and the result has no more
    // entries than either. It is a new handle, which has to be destroyed in each pass.
    ozr_sparse_d_add_i8(OZR_SPARSE_PLAIN, handle, 2, handle, &result);
    state.PauseTiming();
    ozr_sparse_destroy_i8(result);
    state.ResumeTiming();
  }
  ozr_sparse_destroy_i8(handle);
  ozr_serv_set_num_threads_local(0);
}

// What the machine's memory gives to all cores: a := b + 2 c.
void triad(benchmark::State& state) {
  constexpr std::int64_t n = 20000000;
  std::vector<double> a(n), b(n, 1.0), c(n, 1.0);
  // Made outside the loop, so that all passes share one partitioner.
  wvt::affinity_partitioner places;
  for (auto _ : state) {
    wvt::parallel_for(0, n, 1, places, [&](std::int64_t begin, std::int64_t end) {
      for (std::int64_t i = begin; i < end; ++i) a[i] = b[i] + 2 * c[i];
    });
    // Nothing reads a, so this keeps the compiler from dropping the stores.
    benchmark::ClobberMemory();
  }
  // 24 bytes are three doubles, one for each array, the same way of counting as in count_bytes.
  // The arrays take 480 MB together.
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations()) * n * 24);
}

#define OZR_MEASURE(name) BENCHMARK(name)->Unit(benchmark::kMillisecond)->UseRealTime()
OZR_MEASURE(triad);
// Expected calls of 0 announce nothing.
OZR_MEASURE(mv<std::int64_t>)->ArgsProduct({{1, 8}, {0, 100, 199}});
OZR_MEASURE(mv<std::int32_t>)->ArgsProduct({{1, 8}, {0, 100, 199}});
OZR_MEASURE(hundred_products<std::int64_t>)->Arg(0)->Arg(1);
OZR_MEASURE(hundred_products<std::int32_t>)->Arg(0)->Arg(1);
OZR_MEASURE(square)->Arg(1)->Arg(8);
OZR_MEASURE(sum)->Arg(1)->Arg(8);
#undef OZR_MEASURE

// On one thread, as the plain loops run.
std::shared_ptr<ozr_sparse_matrix_i8> handle_of(std::int64_t order, std::vector<std::int64_t>& row_start,
                                                std::vector<std::int64_t>& column,
                                                std::vector<double>& values) {
  ozr_sparse_matrix_i8* handle = nullptr;
  ozr_sparse_d_create_csr_i8(&handle, 0, order, order, row_start.data(), row_start.data() + 1, column.data(),
                             values.data());
  ozr_serv_set_num_threads_local(1);
  // The deleter also clears the budget, so the limit of one thread lasts as long as the prepared
  // call that holds the pointer. It has to run on the thread that made the handle, as the budget
  // is local to it. Where a call holds two handles, the first to go clears the budget.
  return {handle, [](ozr_sparse_matrix_i8* matrix) {
            ozr_serv_set_num_threads_local(0);
            ozr_sparse_destroy_i8(matrix);
          }};
}
std::shared_ptr<ozr_sparse_matrix_i8> handle_of(stored_rows& a) {
  return handle_of(a.order, a.row_start, a.column, a.values);
}
std::shared_ptr<ozr_sparse_matrix_i8> handle_of(summands::matrix& a) {
  return handle_of(summands::order, a.row_start, a.column, a.values);
}

constexpr ozr_sparse_descriptor lower = {OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER, OZR_SPARSE_STORED_DIAGONAL};
// Works in three steps: the descriptor gives a function of the matrix, which gives the call to
// time. The descriptor is copied at each step, while the matrix is held by reference and has to
// outlive the call.
auto multiply_by(const ozr_sparse_descriptor& how) {
  return [=](stored_rows& a) {
    return [=, &a, handle = handle_of(a)] {
      ozr_sparse_d_mv_i8(OZR_SPARSE_PLAIN, 1, handle.get(), how, a.x.data(), 0, a.y.data());
    };
  };
}
auto solve_with_lower(stored_rows& a) {
  return [&a, handle = handle_of(a)] {
    ozr_sparse_d_trsv_i8(OZR_SPARSE_PLAIN, 1, handle.get(), lower, a.x.data(), a.y.data());
  };
}
// Initialising this constant registers the benchmarks. The chain stops at the first helper that
// returns false.
const bool added_first_calls =
    measure_first_calls<short_rows>("short_rows/mv", multiply_by(general)) &&
    measure_first_calls<short_rows>("short_rows/trsv", solve_with_lower) &&
    measure_first_calls<both_factors>("both_factors/trsv", solve_with_lower) &&
    measure_first_calls<unsorted_factor>("unsorted_factor/trsv", solve_with_lower) &&
    measure_first_calls<unsorted_factor>("unsorted_factor/mv", multiply_by(lower));

const bool added_sums = measure_sums([](summands& of) {
  return [a = handle_of(of.a), b = handle_of(of.b)] {
    ozr_sparse_matrix_i8* result = nullptr;
    // The result is destroyed inside the call, so its release counts here, unlike in sum above.
    ozr_sparse_d_add_i8(OZR_SPARSE_PLAIN, a.get(), 2, b.get(), &result);
    ozr_sparse_destroy_i8(result);
  };
});

}  // namespace
