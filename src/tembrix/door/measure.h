// The front doors' look at a solution. Pivots are chosen inside a supernode and tiny ones are replaced, so a
// factor may belong to a slightly different matrix, or be useless; only the residual tells.
//
// Each element of r = b - op(A) x counts beside the terms that it was made of. So every unknown is judged by its
// own size, whatever the units of the others.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <utility>
#include <vector>

#include "common/tembrix/scalars.h"
#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix/door/krylov.h"
#include "src/tembrix/door/matrix_copy.h"

namespace ozr::tembrix::door {

using ozr::tembrix::modulus;

// What an element of b is worth beside the terms that its row adds up.
struct precision {
  double epsilon;
  double buried;   // below this part of them it may be all rounding errors
  double nothing;  // and below this one it surely is

  constexpr double accurate_enough() const { return 1000 * epsilon; }
  // Refinement goes on to here as long as it helps.
  constexpr double well_solved() const { return 100 * epsilon; }
};
template <class T>
inline constexpr precision precision_of = sizeof(real_of<T>) == sizeof(double)
                                              ? precision{0x1p-52, 1e-8, 1e-12}
                                              : precision{0x1p-23, 1e-5, 1e-6};
inline constexpr int most_mending_steps = 20;
// With more of them there is little hope for the Krylov method.
inline constexpr int64_t most_replaced_pivots = 50;

// The error of a column that looks solved but isn't.
inline constexpr double refused = 1;

struct factor_quality {
  int64_t replaced_pivots;
  double epsilon;  // of its numbers
};

struct measured {
  int steps;
  double error;  // the largest of all columns
};

// Measures the columns of x and refines those that need it, while their errors halve. Each keeps its best. What
// refinement can't solve goes to the Krylov method, if few pivots were replaced. The functions are the judge's.
template <class T, class Residual, class Solve>
measured measure_and_mend(int64_t n, int64_t columns, factor_quality factor, const T* b, T* x,
                          const Residual& residual, const Solve& solve);

// Judges and mends single columns.
//   residual(count, b, x, r, terms)   r = b - op(A) x for so many columns, and the sums of its terms' magnitudes
//   solve(count, r, d)                d = op(A)^-1 r, as well as the factor can
template <class T, class Residual, class Solve>
class solution_judge {
 public:
  using real = real_of<T>;

  solution_judge(int64_t n, factor_quality factor, const Residual& residual, const Solve& solve,
                 const precision& numbers = precision_of<T>)
      : n_(n), factor_(factor), residual_(residual), solve_(solve), precision_(numbers) {}

  // The largest |r(i)| / terms(i); infinite when that is no number.
  double error(const T* x, const T* r, const real* terms) const {
    const double error = error_above(std::numeric_limits<real>::min(), x, r, terms);
    if (error <= precision_.well_solved() || !std::isfinite(error)) return error;
    // Unknowns that should be 0 are rounding errors, of which each correction leaves less. Below this they count as 0.
    return error_above(std::min(largest_of(terms), greatest) * factor_.epsilon * factor_.epsilon, x, r,
                       terms);
  }

  // Whether b, or an element of it, hardly stands out from the rounding errors of the terms, or from what is left of it.
  // Either x is ill-determined, or the matrix is singular and b has no solution.
  bool is_doubtful(const T* b, const T* r, const real* terms) const {
    // Many sound systems have some element that is next to nothing. Without a replaced pivot, all must be.
    if (factor_.replaced_pivots == 0) return largest_of(b) < precision_.nothing * largest_of(terms);
    int64_t doubtful = 0;
    for (int64_t i = 0; i < n_; ++i) doubtful += is_buried(b[i], r[i], terms[i]);
    return doubtful > 0;
  }

  // Leaves of r what asks for a correction. Rounding errors of large unknowns would spoil the small ones.
  void forget_rounding(T* r, const real* terms) const {
    for (int64_t i = 0; i < n_; ++i)
      if (modulus(r[i]) <= 4 * precision_.epsilon * terms[i]) r[i] = T(0);
  }

  // Goes on where refinement has left a column in doubt, or with too large an error. Answers the one that remains.
  double settle(const T* b, T* x, double error, int& steps) const {
    if constexpr (!std::is_same_v<T, in_double<T>>) {
      return settle_in_double(b, x, steps);
    } else {
      if (error > precision_.accurate_enough()) {
        if (factor_.replaced_pivots <= most_replaced_pivots) {
          if (std::isfinite(error) && is_hopeless(b, x)) return refused;
          error = mend_by_krylov(b, x, steps);
        }
        if (std::isfinite(error)) error = refine_patiently(b, x, error, steps);
        if (error > precision_.accurate_enough()) return error;
      }
      return is_made_of_nothing(b, x, true, 1) ? refused : error;
    }
  }

  // Whether rounding the matrix may have made most of x.
  bool is_made_by_rounding(const T* b, const T* x, bool factor_is_good) const {
    return is_made_of_nothing(b, x, factor_is_good, n_ / 2);
  }

  // Whether A x is b, in the units of b and of the rows.
  bool solves(const T* b, const T* x) const {
    const workspace<T> r = needed<T>(n_);
    const workspace<real> terms = needed<real>(n_);
    residual_(1, b, x, r.data(), terms.data());
    const auto is_small = [&](double rest, double whole) { return rest <= precision_.well_solved() * whole; };
    if (!is_small(largest_of(r.data()), largest_of(b))) return false;
    const row_weights<T> alike = equal_rows();
    return is_small(alike.length(r.data()), alike.length(b));
  }

 private:
  static constexpr real greatest = std::numeric_limits<real>::max();

  // Single precision can't tell ill-conditioned matrices from singular ones, nor mend the former. Double precision can,
  // with the same factor. But where rounding to single precision may have made the matrix regular, any x will do that
  // gives b again.
  double settle_in_double(const T* b, T* x, int& steps) const {
    using wide = in_double<T>;
    const workspace<wide> wide_b = needed<wide>(n_), wide_x = needed<wide>(n_);
    const workspace<T> r = needed<T>(n_), d = needed<T>(n_);
    const workspace<real> terms = needed<real>(n_);
    const auto narrow = [](wide value) { return static_cast<T>(value); };
    // The range of T is narrow, too, so the largest element becomes about 1.
    const auto solve = [&](int64_t columns, const wide* from, wide* to) {
      for (; columns > 0; --columns, from += n_, to += n_) {
        const double largest = largest_of(from);
        const double unit = std::isnormal(largest) ? std::exp2(std::ilogb(largest)) : 1;
        std::transform(from, from + n_, r.data(), [&](wide value) { return narrow(value / unit); });
        solve_(1, r.data(), d.data());
        std::transform(d.begin(), d.end(), to, [&](T value) { return wide(value) * unit; });
      }
    };
    std::copy_n(b, n_, wide_b.data());
    std::copy_n(x, n_, wide_x.data());
    const solution_judge<wide, Residual, decltype(solve)> judge(n_, factor_, residual_, solve, precision_);
    bool is_certain = !judge.is_made_by_rounding(wide_b.data(), wide_x.data(), false);
    if (is_certain) {
      const measured found = measure_and_mend(n_, 1, factor_, wide_b.data(), wide_x.data(), residual_, solve);
      steps += found.steps;
      // Errors that rounding the matrix would outdo are none.
      is_certain = found.error <= 10 * precision_.epsilon &&
                   !judge.is_made_by_rounding(wide_b.data(), wide_x.data(), true);
      if (found.error <= precision_.accurate_enough()) std::ranges::transform(wide_x, x, narrow);
    }
    const workspace<wide> rounded = needed<wide>(n_);
    std::copy_n(x, n_, rounded.data());
    if (!is_certain && !judge.solves(wide_b.data(), rounded.data())) {
      std::ranges::transform(wide_x, x, narrow);  // the best that was found
      return refused;
    }
    residual_(1, b, x, r.data(), terms.data());
    return error(x, r.data(), terms.data());
  }

  // Weights that make up for the units of the rows.
  row_weights<T> equal_rows() const {
    const workspace<T> zeros = needed<T>(n_, T(0)), ones = needed<T>(n_, T(1)), r = needed<T>(n_);
    const workspace<real> terms = needed<real>(n_);
    residual_(1, zeros.data(), ones.data(), r.data(), terms.data());
    return {n_, terms.data()};
  }

  // The same for rows with larger terms than `nothing`.
  double error_above(double nothing, const T* x, const T* r, const real* terms) const {
    const auto exceeds = [&](int64_t i, double error) {
      return modulus(r[i]) > error * std::min(terms[i], greatest);
    };
    double error = 0;
    int64_t endless = 0;
    // Few rows have a larger error than all before them, so most runs need no more than a count.
    constexpr int64_t run = 64;
    for (int64_t begin = 0; begin < n_; begin += run) {
      const int64_t end = std::min(begin + run, n_);
      int64_t larger = 0;
      for (int64_t i = begin; i < end; ++i) {
        endless += int64_t{!(modulus(r[i]) <= greatest)} | int64_t{!(modulus(x[i]) <= greatest)};
        larger += exceeds(i, error);
      }
      for (int64_t i = begin; larger > 0 && i < end; ++i)
        if (exceeds(i, error) && terms[i] > nothing) error = modulus(r[i]) / std::min(terms[i], greatest);
    }
    return endless > 0 ? std::numeric_limits<double>::infinity() : error;
  }

  // For an element of b, what is left of it, and its terms: whether these may hide it, or much is left.
  int64_t is_buried(T b, T r, real terms) const {
    constexpr real little = 100;
    const real size = magnitude(b);
    return int64_t{b != T(0)} & (int64_t{size < static_cast<real>(precision_.buried) * terms} |
                                 int64_t{size < little * magnitude(r)});
  }

  // In lanes, or each comparison would wait for the one before it.
  template <class Element>
  real_of<Element> largest_of(const Element* elements) const {
    constexpr int lanes = 8;
    std::array<real_of<Element>, lanes> largest{};
    int64_t i = 0;
    for (; i + lanes <= n_; i += lanes)
      for (int k = 0; k < lanes; ++k) largest[k] = std::max(largest[k], magnitude(elements[i + k]));
    for (; i < n_; ++i) largest[0] = std::max(largest[0], magnitude(elements[i]));
    return std::ranges::max(largest);
  }

  static T random_error(uint32_t& random, double most) {
    random = random * 1664525 + 1013904223;
    return static_cast<real>((random * 0x1p-31 - 1) * most);
  }

  // Whether the factor makes more of b than a search can measure, or all that x leaves of b leads to some v with A v = 0. A
  // step beyond every use shows the latter.
  bool is_hopeless(const T* b, const T* x) const {
    constexpr real far = 1e4, most_growth = 0x1p511;  // whose square is a number
    const workspace<T> r = needed<T>(n_), beyond = needed<T>(n_);
    const workspace<real> terms = needed<real>(n_);
    residual_(1, b, x, r.data(), terms.data());
    if (largest_of(r.data()) > most_growth * largest_of(b)) return true;
    forget_rounding(r.data(), terms.data());
    solve_(1, r.data(), beyond.data());
    for (int64_t i = 0; i < n_; ++i) beyond[i] = x[i] + far * beyond[i];
    return is_made_of_nothing(b, beyond.data(), false, 1);
  }

  // Whether some v solves A v = 0 as well as any x solves its system, and makes up x in so many rows, also where b is
  // buried. So A is singular, and rounding alone has made x. A factor that has led to a good x also tells whether v
  // only errs by rounding.
  bool is_made_of_nothing(const T* b, const T* x, bool factor_is_good, int64_t least_rows) const {
    constexpr int most_looks = 3;
    constexpr double most_unknowns = 0.75;
    const workspace<T> rest = needed<T>(n_);
    const workspace<real> terms_of_x = needed<real>(n_);
    residual_(1, b, x, rest.data(), terms_of_x.data());
    if (!is_doubtful(b, rest.data(), terms_of_x.data())) return false;
    const workspace<T> v = needed<T>(n_), r = needed<T>(2 * n_), d = needed<T>(2 * n_),
                       zeros = needed<T>(n_, 0);
    const workspace<real> terms = needed<real>(n_);
    // What the factor makes of A x lacks what A takes to 0.
    std::transform(rest.begin(), rest.end(), b, r.begin(), std::minus());
    solve_(1, r.data(), d.data());
    std::transform(x, x + n_, d.begin(), v.begin(), std::plus());
    uint32_t random = 1;
    for (int look = 0; look < most_looks; ++look) {
      residual_(1, zeros.data(), v.data(), r.data(), terms.data());
      int64_t made = 0, buried = 0;
      for (int64_t i = 0; i < n_; ++i) {
        const int64_t by_v = terms[i] > terms_of_x[i] / 2;
        made += by_v;
        buried += by_v & is_buried(b[i], rest[i], terms_of_x[i]);
      }
      if (buried == 0 || made < least_rows) return false;
      if (error(v.data(), r.data(), terms.data()) <= precision_.accurate_enough()) return true;
      forget_rounding(r.data(), terms.data());
      for (int64_t i = 0; i < n_; ++i) r[i + n_] = random_error(random, precision_.epsilon * terms[i]);
      solve_(2, r.data(), d.data());
      int64_t by_rounding = 0;
      for (int64_t i = 0; i < n_; ++i) by_rounding += modulus(d[i]) <= modulus(d[i + n_]);
      if (factor_is_good && by_rounding > most_unknowns * n_) return true;
      std::transform(v.begin(), v.end(), d.begin(), v.begin(), std::plus());
    }
    return false;
  }

  // Unknowns that should be 0 are all error until a correction leaves nothing of them, and a factor with many replaced
  // pivots corrects slowly.
  double refine_patiently(const T* b, T* x, double error, int& steps) const {
    constexpr int patience = 5;
    constexpr double gain = 0.9;
    const workspace<T> trial = needed<T>(n_), r = needed<T>(n_), d = needed<T>(n_);
    const workspace<real> terms = needed<real>(n_);
    std::copy_n(x, n_, trial.data());
    residual_(1, b, trial.data(), r.data(), terms.data());
    for (int tried = 0, in_vain = 0;
         error > precision_.accurate_enough() && tried < most_mending_steps && in_vain < patience; ++tried) {
      forget_rounding(r.data(), terms.data());
      solve_(1, r.data(), d.data());
      ++steps;
      std::transform(trial.begin(), trial.end(), d.begin(), trial.begin(), std::plus());
      residual_(1, b, trial.data(), r.data(), terms.data());
      const double now = this->error(trial.data(), r.data(), terms.data());
      in_vain = now < gain * error ? 0 : in_vain + 1;
      if (now < error) {
        error = now;
        std::copy_n(trial.data(), n_, x);
      }
    }
    return error;
  }

  // Leaves the best x, and answers its error.
  double mend_by_krylov(const T* b, T* x, int& steps) const {
    const workspace<T> given = needed<T>(n_), trial = needed<T>(n_), r = needed<T>(n_);
    const workspace<real> terms = needed<real>(n_);
    double error = 1;
    std::copy_n(x, n_, given.data());
    row_weights<T> alike = equal_rows();
    residual_(1, b, x, r.data(), terms.data());
    // A useless factor may have left an x so large that it hides every error. Then the search begins at 0, where all
    // unknowns count alike. And where b is nothing beside the rest of it, x is no place to begin at.
    const double size = alike.length(b), rest = alike.length(r.data());
    if (!(rest < size)) {
      std::fill_n(trial.data(), n_, T(0));
      residual_(1, b, trial.data(), r.data(), terms.data());
      search(b, x, trial.data(), r.data(), terms.data(), std::move(alike), error, steps);
    }
    if (error > precision_.accurate_enough() && precision_.epsilon * rest < size) {
      residual_(1, b, given.data(), r.data(), terms.data());
      if (const double now = this->error(given.data(), r.data(), terms.data()); now < error) {
        error = now;
        std::ranges::copy(given, x);
      }
      search(b, x, given.data(), r.data(), terms.data(), row_weights<T>(n_, terms.data()), error, steps);
    }
    return error;
  }

  // From a trial with such a residual and terms. Each replaced pivot takes a step or two; when some more bring nothing,
  // there is nothing to find. But a step that reaches far beyond the rest takes away a direction in which the factor is of
  // no use. That pays in the end, so there may be more of these. Rounding spoils the directions, so it begins anew while
  // that halves the error.
  void search(const T* b, T* x, T* trial, T* r, real* terms, row_weights<T> metric, double& error,
              int& steps) const {
    constexpr int64_t most_bytes = int64_t{1} << 28, most_steps = 200;
    constexpr double far = 10;
    const int64_t vain_steps = 2 * factor_.replaced_pivots + 3, vain_far_steps = factor_.replaced_pivots + 15;
    const int64_t steps_of_a_start =
        std::clamp<int64_t>(most_bytes / (2 * n_ * int64_t{sizeof(T)}), vain_far_steps, most_steps);
    const workspace<T> asked = needed<T>(n_);
    const auto solve = [&](int64_t, const T* rest, T* d) {
      std::copy_n(rest, n_, asked.data());
      forget_rounding(asked.data(), terms);
      solve_(1, asked.data(), d);
    };
    int tried = 0;
    double before;
    do {
      krylov_space<T> space(n_, metric);
      before = error;
      double halved = error, rest = metric.length(r);
      int64_t in_vain = 0, far_in_vain = 0;
      for (int k = 0;
           k < steps_of_a_start && in_vain < vain_steps && far_in_vain < vain_far_steps && tried < most_steps;
           ++k, ++tried) {
        if (error <= precision_.well_solved() || !space.correct(trial, r, residual_, solve)) break;
        ++steps;
        residual_(1, b, trial, r, terms);
        const double length = metric.length(r), now = this->error(trial, r, terms);
        ++(space.reach() <= far * length ? in_vain : far_in_vain);
        if (length < rest / 2) rest = length, in_vain = far_in_vain = 0;
        if (now < halved / 2) halved = now, in_vain = far_in_vain = 0;
        if (now < error) {
          error = now;
          std::copy_n(trial, n_, x);
        }
      }
      metric = row_weights<T>(n_, terms);
    } while (error < before / 2 && tried < most_steps);
  }

  const int64_t n_;
  const factor_quality factor_;
  const Residual& residual_;
  const Solve& solve_;
  const precision& precision_;
};

template <class T, class Residual, class Solve>
measured measure_and_mend(int64_t n, int64_t columns, factor_quality factor, const T* b, T* x,
                          const Residual& residual, const Solve& solve) {
  struct open_column {
    int64_t number;
    double error;
  };
  const solution_judge<T, Residual, Solve> judge(n, factor, residual, solve);
  // The residuals of the open columns stand one behind the other.
  const workspace<T> r = needed<T>(n * columns);
  const workspace<real_of<T>> terms = needed<real_of<T>>(n * columns);
  const workspace<open_column> open = needed<open_column>(columns);
  int64_t count = 0;
  measured result{0, 0};
  std::vector<open_column> unsolved;
  const auto sort = [&](int64_t column, double error, bool promising, const T* rest) {
    if (error <= precision_of<T>.well_solved() || !promising) {
      if (error <= precision_of<T>.accurate_enough() &&
          !judge.is_doubtful(b + column * n, rest, &terms[column * n])) {
        result.error = std::max(result.error, error);
      } else {
        unsolved.push_back({column, error});
      }
      return;
    }
    if (rest != &r[count * n]) std::copy_n(rest, n, &r[count * n]);
    judge.forget_rounding(&r[count * n], &terms[column * n]);
    open[count++] = {column, error};
  };

  residual(columns, b, x, r.data(), terms.data());
  for_each_column(columns, n,
                  [&](int64_t j) { open[j].error = judge.error(x + j * n, &r[j * n], &terms[j * n]); });
  for (int64_t j = 0; j < columns; ++j) sort(j, open[j].error, std::isfinite(open[j].error), &r[j * n]);

  const workspace<T> trials = needed<T>(n * count);
  while (count > 0) {
    solve(count, r.data(), trials.data());
    ++result.steps;
    for (int64_t k = 0, tried = std::exchange(count, 0); k < tried; ++k) {
      const auto [j, before] = open[k];
      T *const trial = &trials[k * n], *const rest = &r[k * n];
      for (int64_t i = 0; i < n; ++i) trial[i] += x[i + j * n];
      residual(1, b + j * n, trial, rest, &terms[j * n]);
      const double error = judge.error(trial, rest, &terms[j * n]);
      if (!(error < before)) {
        unsolved.push_back({j, before});  // the terms and the rest of x are gone
        continue;
      }
      std::copy_n(trial, n, x + j * n);
      sort(j, error, error <= before / 2 && result.steps < most_mending_steps, rest);
    }
  }
  for (const auto& [j, error] : unsolved)
    result.error = std::max(result.error, judge.settle(b + j * n, x + j * n, error, result.steps));
  return result;
}

// The error word for what can't be measured.
constexpr int unmeasured(int64_t replaced_pivots) {
  return replaced_pivots == 0 ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

// Makes the steps that the caller asked for, then those that the measure asks for, and counts them in the control
// array. The functions are the judge's. Answers the error word, and stores the backward error.
template <class T, class Int, class Residual, class Solve>
int refine(int64_t n, int64_t replaced_pivots, const solve_request<T>& request, Int* control,
           const Residual& residual, const Solve& correction, double* backward_error) {
  Int& steps = control[control::refinement_steps];
  if (steps < control[control::refinement_limit]) {
    const workspace<T> r = needed<T>(n * request.columns), d = needed<T>(n * request.columns);
    const workspace<real_of<T>> sizes = needed<real_of<T>>(n * request.columns);
    for (; steps < control[control::refinement_limit]; ++steps) {
      residual(request.columns, request.b, request.x, r.data(), sizes.data());
      correction(request.columns, r.data(), d.data());
      std::transform(d.begin(), d.end(), request.x, request.x, std::plus());
    }
  }
  const measured found = measure_and_mend(n, request.columns, {replaced_pivots, precision_of<T>.epsilon},
                                          request.b, request.x, residual, correction);
  steps += found.steps;
  *backward_error = found.error;
  return found.error <= precision_of<T>.accurate_enough() ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

}  // namespace ozr::tembrix::door
