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

// What direct ways may leave of a residual, in units of the operator's norm.
template <class T>
constexpr T most_rounding = 1e4 * std::numeric_limits<T>::epsilon();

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
        other_(asked.with.iteration_limit >= default_restarts && asked.with.ends_early ? other : nullptr),
        wanted_(asked.wanted),
        size_(basis_size(asked.with.basis_size, wanted_, op.order)),
        // A search needs one more place than the passes where a cut keeps a pair.
        krylov_(op, std::min(size_ + 1, op.order), start_vectors),
        projection_(size_, asked.end),
        values_(workspace<T>::filled(wanted_, std::numeric_limits<T>::infinity())),
        residuals_(wanted_),
        ritz_vectors_(asked.vectors || asked.with.measures ? op.order * (wanted_ + 1) : 0) {}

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
        if (done = finish(all_pass); done != status::success) break;
        is_success = !asked_.with.ends_early || (passing(true) == wanted_ && pass >= next_search);
        is_over = is_last || is_success || is_stalled(measured_);
      }
      if (!is_success) {
        const outcome found = take_other_way(is_over ? never : time_left(pass), true);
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

  // A pass makes half of the basis anew.
  work_time pass_time() const {
    return size_ / 2 * (op_.product_time() + step_time<T>(op_.order, size_)) + dense_time<T>(size_);
  }

  // Of a run that hasn't begun.
  work_time usual_time() const {
    const work_time usual = usual_passes * pass_time();
    const std::int64_t depth = other_ && asked_.end == spectrum_end::smallest ? other_->depth(usual) : 0;
    return depth == 0 ? usual : products_of_depth * depth * 2 * pass_time() / size_;
  }

  // As long as no pair passes, a run takes twice as long again as it has taken.
  work_time time_left(std::int64_t passes) const {
    const auto left = static_cast<double>(wanted_ - passing(false)) / static_cast<double>(wanted_);
    return left * 2 * passes * pass_time();
  }

  // Fails unless the other way takes less than that, and finds pairs that pass.
  outcome take_other_way(work_time most, bool has_begun) {
    if (!other_) return status::failed;
    const workspace<T> values(wanted_), residuals(wanted_);
    if (!values || !residuals) return status::no_memory;
    request<T> passed_on = asked_;
    passed_on.values = values.data();
    passed_on.residuals = residuals.data();
    passed_on.vectors = ritz_vectors_.size() > 0 ? ritz_vectors_.data() : nullptr;
    const outcome found = other_->take(passed_on, most, has_begun);
    if (found.done != status::success) return status::failed;
    other_ = nullptr;
    if (found.found != wanted_) return status::failed;
    for (std::int64_t i = 0; i < wanted_ && passed_on.vectors; ++i) {
      T residual = 0;
      if (const status done = measure(i, values[i], residual); done != status::success) return done;
      const bool is_rounding = residual <= most_rounding<T> * static_cast<T>(found.norm) * op_.weight();
      residuals[i] = reported_residual(residual, values[i], asked_.with.absolute);
      if (!is_rounding && !meets_tolerance(residuals[i])) return status::failed;
    }
    std::copy_n(values.data(), wanted_, asked_.values);
    std::copy_n(residuals.data(), wanted_, asked_.residuals);
    if (asked_.vectors) std::copy_n(ritz_vectors_.data(), wanted_ * op_.order, asked_.vectors);
    return found;
  }

  T worst_residual() const { return *std::max_element(residuals_.begin(), residuals_.end()); }

  // Whether the residuals are no better than the last ones of their kind.
  bool is_stalled(T& last) const {
    return worst_residual() > T{0.75} * std::exchange(last, worst_residual());
  }

  T reported(T residual, std::int64_t i) const {
    return reported_residual(residual, projection_.value(i), asked_.with.absolute);
  }
  bool meets_tolerance(T reported) const {
    return std::log10(double{reported}) < -static_cast<double>(asked_.with.tolerance_exponent);
  }
  bool meets_tolerance(T residual, std::int64_t i) const { return meets_tolerance(reported(residual, i)); }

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

  T* ritz_vector(std::int64_t i) const { return &ritz_vectors_[i * op_.order]; }
  void form_ritz_vectors() {
    krylov_.vectors().combine(size_, wanted_, projection_.vector(0), ritz_vector(0));
  }

  status measure_residuals() {
    form_ritz_vectors();
    rounding_level_ = krylov_.noise() * op_.weight();
    for (std::int64_t i = 0; i < wanted_; ++i) {
      const status done = measure(i, projection_.value(i), residuals_[i]);
      if (done != status::success) return done;
    }
    return status::success;
  }

  // The largest element of A x - value B x, for x of length 1.
  status measure(std::int64_t i, T value, T& residual) {
    basis<T>& vectors = krylov_.vectors();
    const T* const x = ritz_vector(i);
    T* const image = ritz_vector(wanted_);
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
  way_out<T>* other_;
  const std::int64_t wanted_, size_;
  krylov_decomposition<T> krylov_;
  Projection projection_;
  workspace<T> values_, residuals_;  // these aren't relative to the values yet
  // The worst ones, when last looked at.
  T estimated_ = std::numeric_limits<T>::infinity(), measured_ = estimated_;
  T rounding_level_ = 0;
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
