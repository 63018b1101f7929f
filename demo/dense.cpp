// Solves a dense system of linear equations, on one thread and on all cores.

#include <cmath>
#include <cstdint>
#include <cstdio>
#include <random>
#include <stdexcept>
#include <vector>

#include "demo/demo.h"
#include "ozr/blas.h"
#include "ozr/lapack.h"
#include "ozr/service.h"

namespace {

// The matrix lies column by column in n * n elements, so its leading dimension in the library
// calls is n.
struct system_of_equations {
  std::int64_t n;
  std::vector<double> matrix, right_side;
};

system_of_equations random_system(std::int64_t n) {
  // The seed is fixed, so both runs get the same system and a repeated demo does too.
  std::mt19937 source(1);
  std::uniform_real_distribution<double> value(-1, 1);
  system_of_equations system{n, std::vector<double>(n * n), std::vector<double>(n)};
  for (double& element : system.matrix) element = value(source);
  for (double& element : system.right_side) element = value(source);
  return system;
}

// Leaves the factors of the matrix, and the solution in place of the right side.
void solve(system_of_equations& system) {
  // dgetrf overwrites the matrix with its factors and notes its row exchanges here. dgetrs needs
  // both, unchanged.
  std::vector<std::int64_t> pivots(system.n);
  const std::int64_t one = 1;
  std::int64_t info = 0;
  ozr_lapack_dgetrf(&system.n, &system.n, system.matrix.data(), &system.n, pivots.data(), &info);
  // This has to come before dgetrs: a positive info means an exact zero on the diagonal of U, by
  // which the back substitution would divide.
  if (info != 0) throw std::runtime_error("the dense matrix is singular");
  ozr_lapack_dgetrs("N", &system.n, &one, system.matrix.data(), &system.n, pivots.data(),
                    system.right_side.data(), &system.n, &info);
}

// The largest component of b - A x.
double residual(const system_of_equations& system, const std::vector<double>& solution) {
  // Starts as b. With the factors -1 and 1, gemv then turns it into b - A x in place.
  std::vector<double> rest = system.right_side;
  const std::int64_t one = 1;
  const double minus = -1, plus = 1;
  ozr_blas_dgemv("N", &system.n, &system.n, &minus, system.matrix.data(), &system.n, solution.data(), &one,
                 &plus, rest.data(), &one);
  double largest = 0;
  for (const double element : rest) largest = std::fmax(largest, std::fabs(element));
  return largest;
}

void run(const system_of_equations& system, int threads) {
  ozr_serv_set_num_threads_local(threads);
  // solve overwrites the matrix and the right side, while the residual needs the originals. The
  // copy is made before the clock starts.
  system_of_equations copy = system;
  const double seconds = seconds_of([&] { solve(copy); });
  std::printf("%2d threads: %7.3f s, largest residual %.1e\n", ozr_serv_get_max_threads(), seconds,
              residual(system, copy.right_side));
}

}  // namespace

void solve_dense(std::int64_t n) {
  std::printf("Dense: %lld unknowns\n", static_cast<long long>(n));
  const system_of_equations system = random_system(n);
  run(system, 1);
  run(system, 0);
}
