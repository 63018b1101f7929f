// The same eigenvalues by ARPACK, with this library's products: the largest in the time of the best number of threads for
// its BLAS, the smallest by a factor of CHOLMOD.
#include <arpack/arpack.h>
#include <dlfcn.h>
#include <suitesparse/cholmod.h>

#include <algorithm>
#include <limits>
#include <thread>
#include <vector>

#include "bench/eigenproblem.h"
#include "bench/peers/one_core.h"

namespace {

using namespace ozr::bench::eigenproblem;

// dsaupd_c does no products with the matrix itself: it returns with a request, and the loop
// multiplies and calls again until the request is neither 1 nor -1. dseupd_c then reads the
// results from the same arrays, which must stay untouched in between.
double largest_eigenvalue(ozr_sparse_matrix_i4* a, a_int n) {
  constexpr a_int work_size = basis_size * (basis_size + 8), exact_shifts = 1, restarts = 10000,
                  standard_problem = 1;
  const double tolerance = std::pow(10.0, -tolerance_digits);
  std::vector<double> residual(n), basis(n * basis_size), vectors(3 * n), work(work_size), values(wanted);
  a_int parameters[11] = {exact_shifts, 0, restarts, 1, 0, 0, standard_problem}, places[14] = {},
        selected[basis_size] = {};
  a_int request = 0, info = 0;
  // Done here rather than once for the benchmark, so hint and optimisation count in the measured
  // time.
  ozr_sparse_set_mv_hint_i4(a, OZR_SPARSE_PLAIN, general, 100);
  ozr_sparse_optimize_i4(a);
  for (;;) {
    dsaupd_c(&request, "I", n, "LA", wanted, tolerance, residual.data(), basis_size, basis.data(), n,
             parameters, places, vectors.data(), work.data(), work_size, &info);
    if (request != 1 && request != -1) break;
    // places holds Fortran positions, counted from 1: n + 1 means vectors[n].
    ozr_sparse_d_mv_i4(OZR_SPARSE_PLAIN, 1, a, general, &vectors[places[0] - 1], 0, &vectors[places[1] - 1]);
  }
  dseupd_c(false, "A", selected, values.data(), basis.data(), n, 0, "I", n, "LA", wanted, tolerance,
           residual.data(), basis_size, basis.data(), n, parameters, places, vectors.data(), work.data(),
           work_size, &info);
  return std::ranges::max(values);
}

void largest_eigenvalues(benchmark::State& state) {
  auto arrays = matrix();
  ozr_sparse_matrix_i4* const a = arrays.handle();
  // The system's BLAS may be one without threads.
  const auto set_threads = reinterpret_cast<void (*)(int)>(dlsym(RTLD_DEFAULT, "openblas_set_num_threads"));
  // Without the OpenBLAS function the thread count cannot be set, so one try is enough; otherwise
  // 8 hardware threads give tries with 1, 2, 4 and 8.
  const int most_threads = set_threads ? static_cast<int>(std::thread::hardware_concurrency()) : 1;
  for (auto _ : state) {
    double best = std::numeric_limits<double>::infinity();
    for (int threads = 1; threads <= most_threads; threads *= 2) {
      if (set_threads) set_threads(threads);
      best = std::min(best, seconds_of(state, [&] { return largest_eigenvalue(a, arrays.rows); }));
    }
    state.SetIterationTime(best);
  }
  ozr_sparse_destroy_i4(a);
}
BENCHMARK(largest_eigenvalues)
    ->Name("largest_eigenvalues/all_cores")
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();

// inv(A + shift I), by a factor.
class inverse {
 public:
  // CHOLMOD stores columns. A is symmetric, so its CSR rows can serve as columns, and the entries
  // of row i up to the diagonal become the upper part of column i.
  explicit inverse(const smallest_values& problem) {
    cholmod_l_start(&common_);
    const auto& a = problem.a;
    cholmod_sparse* upper =
        cholmod_l_allocate_sparse(a.rows, a.rows, a.values.size(), true, true, 1, CHOLMOD_REAL, &common_);
    std::ranges::copy(a.row_start, static_cast<SuiteSparse_long*>(upper->p));
    std::ranges::copy(a.col_index, static_cast<SuiteSparse_long*>(upper->i));
    std::ranges::copy(a.values, static_cast<double*>(upper->x));
    // A complex number as real and imaginary part; the factorisation adds it to the diagonal, so
    // upper itself stays unchanged.
    double shift[] = {problem.shift, 0};
    factor_ = cholmod_l_analyze(upper, &common_);
    cholmod_l_factorize_p(upper, shift, nullptr, 0, factor_, &common_);
    cholmod_l_free_sparse(&upper, &common_);
    b_ = cholmod_l_zeros(a.rows, 1, CHOLMOD_REAL, &common_);
  }
  // common_ is finished last, because the calls that free the factor and the vectors still use it.
  ~inverse() {
    cholmod_l_free_factor(&factor_, &common_);
    for (cholmod_dense** vector : {&b_, &x_, &y_, &e_}) cholmod_l_free_dense(vector, &common_);
    cholmod_l_finish(&common_);
  }

  // b is copied in before x is written, so both may be the same array, as in apply(y, y). x_, y_
  // and e_ are kept from call to call, so that solve2 can reuse their memory.
  void apply(const double* b, double* x) {
    std::copy_n(b, b_->nrow, static_cast<double*>(b_->x));
    cholmod_l_solve2(CHOLMOD_A, factor_, b_, nullptr, &x_, nullptr, &y_, &e_, &common_);
    std::copy_n(static_cast<double*>(x_->x), b_->nrow, x);
  }

 private:
  cholmod_common common_;
  cholmod_factor* factor_;
  cholmod_dense *b_, *x_ = nullptr, *y_ = nullptr, *e_ = nullptr;
};

bool find_smallest(smallest_values& problem, std::vector<double>& values) {
  const a_int n = problem.a.rows, count = values.size(), size = std::max(2 * count, 20), shift_and_invert = 3;
  const a_int work_size = size * (size + 8);
  const char* const kind = problem.b ? "G" : "I";
  const double tolerance = std::pow(10.0, -tolerance_digits);
  // The size of the basis is formed in size_t, since it may exceed the range of a_int.
  std::vector<double> residual(n), basis(std::size_t(n) * size), vectors(3 * n), work(work_size);
  std::vector<a_int> selected(size);
  a_int parameters[11] = {1, 0, 10000, 1, 0, 0, shift_and_invert}, places[14] = {}, request = 0, info = 0;
  ozr_sparse_matrix_i8* const b = problem.b ? problem.b->handle() : nullptr;
  const auto weigh = [&](const double* x, double* y) {
    if (b)
      ozr_sparse_d_mv_i8(OZR_SPARSE_PLAIN, 1, b, general, x, 0, y);
    else
      std::copy_n(x, n, y);
  };
  // Without b, an eigenvalue v of A becomes 1 / (v + shift) for the inverse, so the smallest turn
  // into the largest, which "LM" asks for: with a shift of 0.5, the values 0 and 1.5 become 2 and
  // 0.5.
  inverse solver(problem);
  for (;;) {
    dsaupd_c(&request, kind, n, "LM", count, tolerance, residual.data(), size, basis.data(), n, parameters,
             places, vectors.data(), work.data(), work_size, &info);
    double *const x = &vectors[places[0] - 1], *const y = &vectors[places[1] - 1];
    // Request 1 comes with the product by b already at the third place, so it is not formed again.
    if (request == 1) {
      solver.apply(problem.b ? &vectors[places[2] - 1] : x, y);
    } else if (request == -1) {
      // Here no such product is ready: y takes it first and is then solved in place.
      weigh(x, y);
      solver.apply(y, y);
    } else if (request == 2) {
      weigh(x, y);
    } else {
      break;
    }
  }
  dseupd_c(false, "A", selected.data(), values.data(), basis.data(), n, -problem.shift, kind, n, "LM", count,
           tolerance, residual.data(), size, basis.data(), n, parameters, places, vectors.data(), work.data(),
           work_size, &info);
  ozr_sparse_destroy_i8(b);
  // parameters[4] is the number of converged values; fewer than count means failure.
  return info == 0 && parameters[4] == count;
}
const bool added = measure_smallest<ozr::bench::one_core>(find_smallest);

}  // namespace
