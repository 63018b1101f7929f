// Solves a sparse system with the direct solver, phase by phase.
#include <algorithm>
#include <cstdio>
#include <type_traits>

#include "demo/demo.h"
#include "ozr/tembrix.h"

namespace {

using complex = std::complex<double>;
using symmetry = sparse_matrix::symmetry;

// Calls visit(i, j, value), for mirrored entries too.
template <class Visit>
void for_each_entry(const sparse_matrix& a, const Visit& visit) {
  for (std::int64_t i = 0; i < a.n; ++i) {
    for (std::int64_t k = a.row_start[i]; k < a.row_start[i + 1]; ++k) {
      const std::int64_t j = a.col_index[k];
      visit(i, j, a.values[k]);
      // A diagonal entry is its own mirror image and must be visited just once, or products would
      // count it double.
      if (a.kind != symmetry::general && i != j)
        visit(j, i, a.kind == symmetry::hermitian ? conj(a.values[k]) : a.values[k]);
    }
  }
}

// The largest |b - A x|(i) / (sum of |A| over row i * largest |x| + |b(i)|).
template <class T>
double backward_error(const sparse_matrix& a, const std::vector<complex>& b, const std::vector<T>& x) {
  std::vector<complex> rest = b;
  // Gathers the sum of |A| in each row, which sets the scale for the residual there. With a sum of
  // 12, a largest |x| of 7 and |b| of 10, a residual of 9.4e-14 is divided by 94 and gives 1e-15.
  std::vector<double> sums(a.n);
  for_each_entry(a, [&](auto i, auto j, complex value) {
    rest[i] -= value * x[j];
    sums[i] += abs(value);
  });
  double largest = 0, error = 0;
  for (const T element : x) largest = std::max(largest, std::abs(element));
  for (std::int64_t i = 0; i < a.n; ++i)
    error = std::max(error, abs(rest[i]) / (sums[i] * largest + abs(b[i])));
  return error;
}

// For a real T this drops the imaginary parts. They are 0 then, since solve_any takes double only
// for matrices that aren't marked complex.
template <class T>
std::vector<T> elements(const std::vector<complex>& values) {
  std::vector<T> result(values.size());
  std::ranges::transform(values, result.begin(), [](complex value) {
    if constexpr (std::is_same_v<T, complex>)
      return value;
    else
      return value.real();
  });
  return result;
}

// Answers the solver's error word.
template <class T>
std::int64_t solve_as(const sparse_matrix& matrix, std::int64_t type) {
  std::vector<complex> rhs(matrix.n);
  // The right side is A times a known vector whose components run from 1 to 7 and start over, so a
  // solution exists even for a singular matrix.
  for_each_entry(matrix, [&](auto i, auto j, complex value) { rhs[i] += value * (1.0 + j % 7); });
  std::vector<T> a = elements<T>(matrix.values), b = elements<T>(rhs), x(matrix.n);

  void* handle[64] = {};
  std::int64_t control[64] = {}, error = 0;
  // The row starts and columns are counted from 0 here, which the solver has to be told.
  control[OZR_TEMBRIX_ZERO_BASED] = control[OZR_TEMBRIX_MATCHING] = control[OZR_TEMBRIX_PIVOTING] = 1;
  // All phases share the handle, the control words and the arrays, so they have to run in this
  // order. Each call gets the same error word.
  const auto run = [&](std::int64_t phase) {
    const std::int64_t one = 1, silent = 0;
    ozr_pds_tembrix(handle, &one, &one, &type, &phase, &matrix.n, a.data(), matrix.row_start.data(),
                    matrix.col_index.data(), nullptr, &one, control, &silent, b.data(), x.data(), &error);
  };
  const double analysis = seconds_of([&] { run(OZR_TEMBRIX_ANALYSE); });
  // A failed analysis skips the factorisation, and a failure of either skips the solve and its
  // report.
  const double factorisation = error ? 0 : seconds_of([&] { run(OZR_TEMBRIX_FACTORISE); });
  if (error == 0) {
    const double solve = seconds_of([&] { run(OZR_TEMBRIX_SOLVE); });
    std::printf("analysis %.3f s, factorisation %.3f s, solve %.3f s\n", analysis, factorisation, solve);
    std::printf("backward error %.1e, %d pivots replaced, %d steps of refinement\n",
                backward_error(matrix, rhs, x), int(control[OZR_TEMBRIX_REPLACED_PIVOTS]),
                int(control[OZR_TEMBRIX_STEPS_MADE]));
  }
  // The release gets the same error word as the other phases, so their answer is saved first. It
  // runs after failures too, as the handle may still hold memory.
  const std::int64_t result = error;
  run(OZR_TEMBRIX_RELEASE);
  return result;
}

// A file doesn't tell whether its matrix is positive definite: Cholesky finds that out.
std::int64_t solve_any(const sparse_matrix& a) {
  const auto solve = a.is_complex ? solve_as<complex> : solve_as<double>;
  if (a.kind == symmetry::general)
    return solve(a, a.is_complex ? OZR_TEMBRIX_COMPLEX_UNSYMMETRIC : OZR_TEMBRIX_REAL_UNSYMMETRIC);
  if (a.kind == symmetry::symmetric && a.is_complex) return solve(a, OZR_TEMBRIX_COMPLEX_SYMMETRIC);
  // Tries Cholesky first. Only the answer "singular" leads to a second attempt, which starts over
  // with a new handle and the type for indefinite matrices. Other errors go straight to the
  // caller.
  const std::int64_t error =
      solve(a, a.is_complex ? OZR_TEMBRIX_HERMITIAN_DEFINITE : OZR_TEMBRIX_REAL_DEFINITE);
  return error != OZR_TEMBRIX_SINGULAR
             ? error
             : solve(a, a.is_complex ? OZR_TEMBRIX_HERMITIAN : OZR_TEMBRIX_REAL_SYMMETRIC);
}

}  // namespace

// Builds the upper triangle alone: the diagonal, then the neighbours at higher numbers, in rising
// order of columns. for_each_entry supplies the lower half.
sparse_matrix cube(std::int64_t edge) {
  sparse_matrix a;
  a.n = edge * edge * edge;
  a.kind = symmetry::symmetric;
  const auto add = [&](std::int64_t column, double value) {
    a.col_index.push_back(column);
    a.values.push_back(value);
  };
  for (std::int64_t i = 0; i < a.n; ++i) {
    add(i, 6);
    for (const std::int64_t step : {std::int64_t{1}, edge, edge * edge}) {
      // i / step % edge is the coordinate of the point in this direction, and the last point has
      // no further neighbour. With edge 3, point 5 has the coordinates 2, 1 and 0: none follows at
      // step 1, but columns 8 and 14 do at steps 3 and 9.
      if (i / step % edge + 1 < edge) add(i + step, -1);
    }
    // The vector already holds the 0 of the first row, so it ends with n + 1 elements.
    a.row_start.push_back(a.col_index.size());
  }
  return a;
}

void solve_sparse(const sparse_matrix& matrix) {
  std::printf("Sparse: %lld unknowns, %zu entries\n", static_cast<long long>(matrix.n), matrix.values.size());
  const std::int64_t error = solve_any(matrix);
  // For real symmetric and for hermitian matrices this is the answer of the second attempt, so a
  // matrix that merely isn't positive definite doesn't end here.
  if (error == OZR_TEMBRIX_SINGULAR)
    throw std::runtime_error("the matrix is singular: some rows depend on others, whatever their values");
  if (error == OZR_TEMBRIX_NOT_ACCURATE)
    throw std::runtime_error("no accurate solution was found: the matrix is singular, or nearly so");
  if (error != 0)
    throw std::runtime_error("the solver answers " + std::to_string(error) + ": see ozr/tembrix.h");
}
