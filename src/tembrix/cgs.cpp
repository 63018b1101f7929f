// Conjugate gradients squared on M^-1 A x = M^-1 b, with a factor as M, for several columns side by side.
// Here stand the three steps, and the driver for complex matrices; callers with a real one run the steps
// themselves. All of it runs on the calling thread, in the caller's work array. A column whose residual is
// exactly zero stays as it is.
#include <algorithm>
#include <cmath>
#include <cstdint>

#include "common/core/blas.h"
#include "common/tembrix/scalars.h"
#include "src/tembrix/preconditioner.h"
#include "src/tembrix/products.h"

namespace ozr::tembrix {
namespace {

namespace cgs_status {
constexpr int rho_grew = 1, beta_vanished = 2, sigma_vanished = 3, alpha_vanished = 4;
constexpr int diverged = -1, stagnated = -2, out_of_iterations = -3, wrong_work_length = -4;
}  // namespace cgs_status

// The limits of the breakdown tests, in double for every precision.
constexpr double largest_quotient = 1e15, least_beta = 1e-45, least_alpha = 1e-10;

template <class T>
struct cgs_scalars {
  T rho, old_rho, beta, alpha, used_beta, used_alpha, sigma;
};

// Each vector has `columns` columns of n rows.
template <class T, class Int>
struct cgs_steps {
  std::int64_t columns, n;
  T *r, *x, *q, *p, *v;
  const T* shadow;
  Int &status, &iteration;
  cgs_scalars<T>* scalars;

  void start() const {
    status = iteration = 0;
    for (T* const vector : {q, p}) std::fill_n(vector, std::max<std::int64_t>(n * columns, 0), T(0));
    for (std::int64_t j = 0; j < columns; ++j) scalars[j].old_rho = 1;
  }

  // p = r + beta (2 q + beta p)
  void new_direction() const {
    ++iteration;
    for (std::int64_t j = 0; j < columns; ++j) scalars[j].rho = against_shadow(r, j);
    for (std::int64_t j = 0; j < columns; ++j) {
      cgs_scalars<T>& s = scalars[j];
      if (iteration == 1 || is_solved(j)) {
        s.beta = s.rho;
        std::copy_n(r + j * n, n, p + j * n);
        continue;
      }
      if (breaks(modulus(s.rho) > largest_quotient * modulus(s.old_rho), cgs_status::rho_grew)) return;
      const T beta = s.beta = divide(s.rho, s.old_rho);
      if (breaks(modulus(beta) < least_beta, cgs_status::beta_vanished)) return;
      for (std::int64_t i = j * n; i < (j + 1) * n; ++i) p[i] = r[i] + beta * (q[i] + q[i] + beta * p[i]);
    }
  }

  // With v = M^-1 A p:  u = r + beta q,  q = u - alpha v,  v = alpha (u + q),  x += v
  void advance() const {
    for (std::int64_t j = 0; j < columns; ++j) {
      if (is_solved(j)) {
        std::fill_n(v + j * n, n, T(0));
        continue;
      }
      cgs_scalars<T>& s = scalars[j];
      s.sigma = against_shadow(v, j);
      if (breaks(iteration > 1 && modulus(s.rho) > largest_quotient * modulus(s.sigma),
                 cgs_status::sigma_vanished))
        return;
      const T alpha = s.alpha = divide(s.rho, s.sigma), beta = s.beta;
      // One of 0 would leave x as it is, and pass for convergence.
      const bool vanished = iteration > 1 ? modulus(alpha) < least_alpha : alpha == T(0);
      if (breaks(vanished, cgs_status::alpha_vanished)) return;
      for (std::int64_t i = j * n; i < (j + 1) * n; ++i) {
        const T u = r[i] + beta * q[i];
        q[i] = u - alpha * v[i];
        x[i] += v[i] = alpha * (u + q[i]);
      }
      s.old_rho = s.rho;
      s.used_beta = beta;
      s.used_alpha = alpha;
    }
  }

 private:
  T against_shadow(const T* vector, std::int64_t j) const {
    return core::dotc(n, shadow + j * n, 1, vector + j * n, 1);
  }
  bool is_solved(std::int64_t j) const {
    return scalars[j].rho == T(0) &&
           std::all_of(r + j * n, r + (j + 1) * n, [](T value) { return value == T(0); });
  }
  bool breaks(bool broken, int why) const {
    if (broken) status = why;
    return broken;
  }
};

// x holds M^-1 b on entry. precondition(v, y) solves with M.
template <class R, class Int, class Precondition>
void iterate(const solver_matrix<std::complex<R>, Int>& matrix, Int columns, std::complex<R>* shadow,
             std::complex<R>* x, Int& status, solver_words& words, R tolerance, R* work,
             std::int64_t work_length, Int& iteration, bool copies_solution,
             const Precondition& precondition) {
  using T = std::complex<R>;
  const auto fail = [&](int why, std::int64_t error_flag) {
    status = why;
    words.iteration_failed = 1;
    words.error_flag = error_flag;
  };
  const std::int64_t n = matrix.n, values = n * columns;
  if (words.value_kind != 2 || work_length != 2 * columns * (5 * n + 9 + 2 * words.thread_count))
    return fail(cgs_status::wrong_work_length, -2);

  T *const r = reinterpret_cast<T*>(work), *const y = r + values, *const p = y + values,
           *const q = p + values, *const v = q + values;
  auto* const scalars = reinterpret_cast<cgs_scalars<T>*>(v + values);
  R* const first_norms = reinterpret_cast<R*>(scalars + columns);
  // Squares of very small or large ones would leave the range of numbers.
  const auto norm = [&](const T* vector, std::int64_t j) { return core::nrm2(n, vector + j * n, 1); };
  std::fill(work + 2 * values, work + work_length, R(0));
  std::copy_n(x, values, r);
  std::fill_n(x, values, T(0));
  for (std::int64_t j = 0; j < columns; ++j) first_norms[j] = norm(r, j);

  // v = M^-1 op(A) from
  const auto apply = [&](const T* from) {
    matrix.multiply(words.solve_op, columns, from, y);
    precondition(v, y);
    if (words.error_flag == 0) return true;
    fail(0, -3);
    return false;
  };
  const cgs_steps<T, Int> steps{columns, n, r, x, q, p, v, shadow, status, iteration, scalars};
  steps.start();
  for (R best = R(1e30);;) {
    steps.new_direction();
    if (status != 0) return fail(status, 0);
    if (!apply(p)) return;
    steps.advance();
    if (status != 0) return fail(status, 0);

    // The measure is the largest relative size of the last update. One that is no number stays so.
    R measure = 0;
    for (std::int64_t j = 0; j < columns; ++j) {
      const R size = first_norms[j] == 0 ? 0 : norm(v, j) / first_norms[j];
      if (size > measure || std::isnan(size)) measure = size;
    }
    report_iteration(words.message_level, iteration, measure);
    if (tolerance > measure) {
      if (copies_solution) std::copy_n(x, values, shadow);
      return;
    }

    if (!apply(v)) return;
    for (std::int64_t i = 0; i < values; ++i) r[i] -= v[i];
    if (measure > static_cast<R>(words.divergence_bound)) return fail(cgs_status::diverged, 0);
    best = std::min(best, measure);
    if (iteration >= words.stagnation_start && best > std::sqrt(tolerance))
      return fail(cgs_status::stagnated, 0);
    if (iteration >= words.iteration_limit) return fail(cgs_status::out_of_iterations, 0);
  }
}

constexpr int tolerance_word = 12;

}  // namespace

#define OZR_EXPORT_STEP(name, step, Int, R)                                                             \
  extern "C" OZR_API void name(const Int* columns, const Int* n, R* r, R* x, R* q, R* p, R* v,          \
                               const R* shadow, Int* status, Int* iteration, cgs_scalars<R>* scalars) { \
    cgs_steps<R, Int>{*columns, *n, r, x, q, p, v, shadow, *status, *iteration, scalars}.step();        \
  }
#define OZR_EXPORT(mark, Int, R)                                                                           \
  OZR_EXPORT_STEP(ozr_pds_##mark##cgs_i, start, Int, R)                                                    \
  OZR_EXPORT_STEP(ozr_pds_##mark##cgs_a, new_direction, Int, R)                                            \
  OZR_EXPORT_STEP(ozr_pds_##mark##cgs_b, advance, Int, R)                                                  \
  extern "C" OZR_API void ozr_pds_##mark##c_pre_cgs_tembrix(                                               \
      const Int* n, const Int* columns, const std::complex<R>* a, const Int* ia, const Int* ja,            \
      std::complex<R>* shadow, std::complex<R>* x, OZR_FACTOR_PARAMETERS(Int), Int* status,                \
      solver_words* words, const double* reals, void*, R* work, const Int* work_length, Int* iteration,    \
      const Int* copy, void* column, const Int* match_perm, const void* scaling, const Int* subtree_map,   \
      void*, void*, void*) {                                                                               \
    const auto factor =                                                                                    \
        solve_arguments<Int>::of(columns, OZR_FACTOR_ARGUMENTS, column, match_perm, scaling, subtree_map); \
    iterate<R, Int>({words->matrix_type, *n, ia, ja, a}, *columns, shadow, x, *status, *words,             \
                    static_cast<R>(reals[tolerance_word]), work, *work_length, *iteration, *copy != 0,     \
                    [&](void* v, void* y) { precondition<R>(factor, v, y, *words); });                     \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
