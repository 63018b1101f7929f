// The Krylov-Schur method. A pass fills the basis, solves the projected problem and looks at the residuals of
// the wanted Ritz pairs; unless they pass, it keeps the better half of the basis for the next one. A pair passes
// by the caller's tolerance, or at the level of rounding errors once passes don't better it any more. Threads
// work inside the products and on the basis.
#include "src/eigen/krylov_schur.h"

#include <algorithm>
#include <cmath>

#include "src/eigen/costs.h"
#include "src/eigen/projections.h"

namespace ozr::eigen {
namespace {

// A cut must leave the wanted vectors, and room for two new ones.
constexpr std::int64_t basis_size(std::int64_t asked, std::int64_t wanted, std::int64_t order) {
  const std::int64_t usual =
      wanted < 200 ? std::max<std::int64_t>(2 * wanted + 10, 28) : wanted + wanted / 2 + wanted / 10;
  return std::min(asked >= wanted + 2 ? asked : usual, order);
}

// A run that a better way can't beat by then is left alone at first. Each product reaches one entry farther, and the
// smallest eigenvectors of a mesh are smooth over all of it: about so many products for each step of its depth find them.
// Where values have many copies, few are distinct: such a matrix isn't deep.
constexpr std::int64_t usual_passes = 8, products_of_depth = 14;

// Nobody knows how long a run goes on that lacks just copies. Where it ends for a way that takes half of its time so far, no
// more than that half is lost.
constexpr double part_for_copies = 0.5;

// A renewal takes about half as long as a pass.
constexpr std::int64_t passes_between_renewals = 32;

// Half of the basis at first, and more as pairs converge.
constexpr std::int64_t kept_size(std::int64_t size, std::int64_t converged) {
  return std::min(std::max<std::int64_t>(converged / 2, 1) + std::max(converged, size / 2), size - 2);
}

template <class T, class Projection>
class solver {
 public:
  solver(linear_operator<T>& op, const request<T>& asked, way_out<T>* other)
      : op_(op),
        asked_(asked),
        other_(other),
        may_leave_(other && asked.with.iteration_limit >= default_restarts && asked.with.ends_early),
        wanted_(asked.wanted),
        size_(basis_size(asked.with.basis_size, wanted_, op.order)),
        // A search needs one more place than the passes where a cut keeps a pair.
        krylov_(op, std::min(size_ + 1, op.order), start_vectors),
        projection_(size_, asked.end),
        values_(workspace<T>::filled(wanted_, std::numeric_limits<T>::infinity())),
        residuals_(wanted_),
        ritz_vectors_(op.order * (keeps_vectors() ? wanted_ + 1 : 2)) {}

  outcome run() {
    if (!krylov_ || !projection_ || !values_ || !residuals_ || !ritz_vectors_) return status::no_memory;
    if (const outcome found = take_other_way(usual_time(), false); found.done == status::success)
      return found;
    status done = krylov_.start();
    std::int64_t next_search = 0;  // until then some value is known or feared to be missing
    for (std::int64_t pass = 1; done == status::success; ++pass) {
      if (done = expand(); done != status::success) break;
      const std::int64_t converged = passing(is_stalled(estimated_));
      const bool all_pass = asked_.with.ends_early && converged == wanted_;
      // A basis of the whole space can't be bettered.
      const bool is_whole = size_ == op_.order, is_last = is_whole || pass == asked_.with.iteration_limit;
      if (all_pass && has_new_values()) next_search = pass;
      bool is_success = false, is_over = false;
      if (is_last || (all_pass && pass >= next_search)) {
        done = finish(all_pass);
        if (done == status::success && passing(true) == wanted_ && pass >= next_search)
          done = confirm(is_success);
        if (done != status::success) break;
        is_success |= !asked_.with.ends_early;
        is_over = is_last || is_success || is_stalled(measured_);
      }
      if (!is_success) {
        const double left = 2 * part_left();
        const bool has_copies = !is_over && left <= part_for_copies;
        const work_time most = std::max(left, part_for_copies) * pass * pass_time();
        const outcome found = take_other_way(is_over ? never : most, has_copies);
        if (found.done == status::success) return found;
      }
      if (is_success && asked_.with.ends_early && !is_whole) {
        // What the search finds has yet to come forth, or it needs more steps.
        next_search = 2 * pass;
        done = search_rest(pass * size_, is_success);
        is_over = is_success || is_last;
      } else if (!is_over) {
        done = projection_.keep(kept_size(size_, converged), krylov_);
      }
      if (done == status::success && is_over) return deliver(is_success);
      if (done == status::success && pass % passes_between_renewals == 0) done = krylov_.renew();
    }
    return done;
  }

 private:
  // Fills the basis, and finds the residuals of its Ritz pairs.
  status expand() {
    while (krylov_.size() < size_) {
      if (const status done = krylov_.step(); done != status::success) return done;
    }
    if (const status done = projection_.solve(krylov_); done != status::success) return done;
    rounding_level_ = krylov_.noise();
    for (std::int64_t i = 0; i < wanted_; ++i) {
      residuals_[i] = krylov_.residual_of(projection_.vector(i));
      if (!std::isfinite(residuals_[i])) return status::failed;
    }
    return asked_.with.measures ? measure_residuals() : status::success;
  }

  // Makes the vectors that are asked for. Their residuals are measured if the estimates pass.
  status finish(bool estimates_pass) {
    for (std::int64_t i = 0; i < wanted_; ++i) values_[i] = projection_.value(i);
    if (asked_.with.measures) return status::success;
    if (asked_.vectors && estimates_pass) return measure_residuals();
    if (asked_.vectors) form_ritz_vectors();
    for (std::int64_t i = 0; i < wanted_; ++i)
      residuals_[i] = std::hypot(residuals_[i], krylov_.dropped_residual_of(projection_.vector(i)));
    return status::success;
  }

  // Whether residuals that pass by the operator's norm are small beside their own values, too, or rounding errors of the
  // terms in A x - value B x.
  status confirm(bool& are_right) {
    const T largest = std::max(std::abs(values_[0]), std::abs(values_[wanted_ - 1]));
    are_right = true;
    for (std::int64_t i = 0; i < wanted_ && other_ && are_right; ++i) {
      if (!keeps_vectors()) {
        // Estimates know no rounding errors.
        if (meets_tolerance(residuals_[i] + krylov_.noise(), i)) continue;
        krylov_.vectors().combine(size_, 1, projection_.vector(i), ritz_vector(0));
      }
      const T* const x = ritz_vector(keeps_vectors() ? i : 0);
      T residual = 0;
      if (const status done = measure(x, values_[i], residual); done != status::success) return done;
      residual *= krylov_.vectors().length(x) / krylov_.vectors().length(op_.weighted(x));
      are_right = meets_tolerance(residual, i) || other_->is_rounding(asked_, residual, largest, x);
    }
    return status::success;
  }

  // A pass makes half of the basis anew.
  work_time pass_time() const {
    return size_ / 2 * (op_.product_time() + step_time<T>(op_.order, size_)) + dense_time<T>(size_);
  }

  // Of a run that hasn't begun.
  work_time usual_time() const {
    const work_time usual = usual_passes * pass_time();
    const std::int64_t depth = may_leave_ && asked_.end == spectrum_end::smallest ? other_->depth(usual) : 0;
    return depth == 0 ? usual : products_of_depth * depth * 2 * pass_time() / size_;
  }

  // Of the pairs. As long as none passes, a run takes twice as long again as it has taken.
  double part_left() const {
    return static_cast<double>(wanted_ - passing(false)) / static_cast<double>(wanted_);
  }

  // Fails unless the other way takes less than that. It judges what it finds; residuals are measured as callers know them.
  outcome take_other_way(work_time most, bool has_copies) {
    if (!may_leave_) return status::failed;
    request<T> passed_on = asked_;
    if (keeps_vectors() && !asked_.vectors) passed_on.vectors = ritz_vector(0);
    const outcome found = other_->take(passed_on, most, has_copies);
    if (found.done != status::success) return status::failed;
    for (std::int64_t i = 0; i < wanted_ && passed_on.vectors; ++i) {
      T residual = 0;
      if (measure(passed_on.vectors + i * op_.order, asked_.values[i], residual) == status::success)
        asked_.residuals[i] = reported_residual(residual, asked_.values[i], asked_.with.absolute);
    }
    return found;
  }

  T worst_residual() const { return *std::max_element(residuals_.begin(), residuals_.end()); }

  // Whether the residuals are no better than the last ones of their kind.
  bool is_stalled(T& last) const {
    return worst_residual() > T{0.75} * std::exchange(last, worst_residual());
  }

  bool meets_tolerance(T residual, std::int64_t i) const {
    const double reported = reported_residual(residual, projection_.value(i), asked_.with.absolute);
    return std::log10(reported) < -static_cast<double>(asked_.with.tolerance_exponent);
  }

  std::int64_t passing(bool at_rounding_level_too) const {
    std::int64_t count = 0;
    for (std::int64_t i = 0; i < wanted_; ++i) {
      count +=
          meets_tolerance(residuals_[i], i) || (at_rounding_level_too && residuals_[i] <= rounding_level_);
    }
    return count;
  }

  // Since it was last asked.
  bool has_new_values() {
    bool is_new = false;
    for (std::int64_t i = 0; i < wanted_; ++i) {
      const T value = projection_.value(i), change = std::abs(value - std::exchange(values_[i], value));
      is_new |= change > krylov_.residual_of(projection_.vector(i)) + krylov_.noise();
    }
    return is_new;
  }

  // Whether there are no other values among the wanted ones: one start vector finds one copy of each.
  status search_rest(std::int64_t most_steps, bool& is_empty) {
    is_empty = false;
    const std::int64_t last = wanted_ - 1;
    const T error = krylov_.residual_of(projection_.vector(last)) + krylov_.noise();
    const T bound = projection_.value(last) + (asked_.end == spectrum_end::largest ? error : -error);
    const status done = projection_.keep(wanted_, krylov_);
    return done == status::success ? krylov_.search_rest(bound, asked_.end, most_steps, is_empty) : done;
  }

  bool keeps_vectors() const { return asked_.vectors || asked_.with.measures; }
  T* ritz_vector(std::int64_t i) const { return &ritz_vectors_[i * op_.order]; }
  void form_ritz_vectors() {
    krylov_.vectors().combine(size_, wanted_, projection_.vector(0), ritz_vector(0));
  }

  status measure_residuals() {
    form_ritz_vectors();
    rounding_level_ = krylov_.noise() * op_.weight();
    for (std::int64_t i = 0; i < wanted_; ++i) {
      const status done = measure(ritz_vector(i), projection_.value(i), residuals_[i]);
      if (done != status::success) return done;
    }
    return status::success;
  }

  // The largest element of A x - value B x, for x of length 1.
  status measure(const T* x, T value, T& residual) {
    basis<T>& vectors = krylov_.vectors();
    T* const image = ritz_vector(keeps_vectors() ? wanted_ : 1);
    if (const status done = op_.sides(x, image); done != status::success) return done;
    residual = vectors.largest_difference(image, value, op_.weighted(x)) / vectors.length(x);
    return std::isfinite(residual) ? status::success : status::failed;
  }

  outcome deliver(bool is_success) const {
    if (!is_success && !asked_.with.gives_best) return status::failed;
    for (std::int64_t i = 0; i < wanted_; ++i) {
      const std::int64_t place = asked_.end == spectrum_end::smallest ? i : wanted_ - 1 - i;
      asked_.values[place] = values_[i];
      asked_.residuals[place] = reported_residual(residuals_[i], values_[i], asked_.with.absolute);
      if (asked_.vectors) std::copy_n(ritz_vector(i), op_.order, asked_.vectors + place * op_.order);
    }
    return {is_success ? status::success : status::failed, wanted_, krylov_.largest_coefficient()};
  }

  linear_operator<T>& op_;
  const request<T>& asked_;
  way_out<T>* const other_;
  const bool may_leave_;
  const std::int64_t wanted_, size_;
  krylov_decomposition<T> krylov_;
  Projection projection_;
  workspace<T> values_, residuals_;  // these aren't relative to the values yet
  T rounding_level_ = 0;
  // The worst ones, when last looked at.
  T estimated_ = std::numeric_limits<T>::infinity(), measured_ = estimated_;
  workspace<T> ritz_vectors_;  // where they are needed, with one more vector for products
};

}  // namespace

template <class T>
outcome krylov_schur(linear_operator<T>& op, const request<T>& asked, way_out<T>* other) {
  if (op.symmetric_in() == symmetry::none) return solver<T, general_projection<T>>(op, asked, other).run();
  return solver<T, symmetric_projection<T>>(op, asked, other).run();
}

template outcome krylov_schur(linear_operator<float>&, const request<float>&, way_out<float>*);
template outcome krylov_schur(linear_operator<double>&, const request<double>&, way_out<double>*);

}  // namespace ozr::eigen
