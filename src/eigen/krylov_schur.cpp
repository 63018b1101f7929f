// The Krylov-Schur method. A pass fills the basis, solves the projected problem and looks at the residuals of
// the wanted Ritz pairs; unless they pass, it keeps the better half of the basis for the next one. Threads
// work inside the products and on the basis.
#include "src/eigen/krylov_schur.h"

#include <algorithm>
#include <cmath>

#include "src/eigen/projections.h"

namespace ozr::eigen {
namespace {

constexpr random_source start_vectors = {core::distribution::uniform, {1254, 234, 154, 2001}};

// A cut must leave the wanted vectors, and room for two new ones.
constexpr std::int64_t basis_size(std::int64_t asked, std::int64_t wanted, std::int64_t order) {
  const std::int64_t usual =
      wanted < 200 ? std::max<std::int64_t>(2 * wanted + 10, 28) : wanted + wanted / 2 + wanted / 10;
  return std::min(asked >= wanted + 2 ? asked : usual, order);
}

// Half of the basis at first, and more as pairs converge.
constexpr std::int64_t kept_size(std::int64_t size, std::int64_t converged) {
  return std::min(std::max<std::int64_t>(converged / 2, 1) + std::max(converged, size / 2), size - 2);
}

template <class T, class Projection>
class solver {
 public:
  solver(linear_operator<T>& op, const request<T>& asked)
      : op_(op),
        asked_(asked),
        wanted_(asked.wanted),
        size_(basis_size(asked.with.basis_size, wanted_, op.order)),
        krylov_(op, size_, start_vectors),
        projection_(size_, asked.end),
        residuals_(wanted_),
        earlier_values_(workspace<T>::filled(wanted_, std::numeric_limits<T>::infinity())),
        ritz_vectors_(asked.with.vectors != 0 || asked.with.measure == 1 ? op.order * (wanted_ + 1) : 0) {}

  outcome run() {
    if (!krylov_ || !projection_ || !residuals_ || !earlier_values_ || !ritz_vectors_)
      return status::no_memory;
    const settings& with = asked_.with;
    status done = krylov_.start();
    for (std::int64_t pass = 1; done == status::success; ++pass) {
      if (done = expand(); done != status::success) break;
      const std::int64_t converged = passing();
      const bool measured = with.measure == 1 || (converged == wanted_ && with.vectors == 1);
      if (measured && (done = measure_residuals()) != status::success) break;
      const bool may_end = measured || (with.measure == 0 && with.vectors == 0);
      const bool settled = values_have_settled();
      // A basis of the whole space can't be bettered.
      if ((may_end && settled && passing() == wanted_) || size_ == op_.order ||
          pass == with.iteration_limit) {
        if (with.vectors != 0 && !measured) form_ritz_vectors();
        return deliver();
      }
      done = projection_.keep(kept_size(size_, converged), krylov_);
    }
    return done;
  }

 private:
  // Fills the basis, and estimates the residuals of its Ritz pairs.
  status expand() {
    while (krylov_.size() < size_) {
      if (const status done = krylov_.step(); done != status::success) return done;
    }
    status done = projection_.solve(krylov_);
    for (std::int64_t i = 0; i < wanted_ && done == status::success; ++i) {
      done = set_residual(i, krylov_.residual_of(projection_.vector(i)));
    }
    return done;
  }

  status set_residual(std::int64_t i, T residual) {
    residuals_[i] = reported_residual(residual, projection_.value(i), asked_.with.absolute);
    return std::isfinite(residual) ? status::success : status::failed;
  }

  std::int64_t passing() const {
    const double limit = 1 - static_cast<double>(asked_.with.tolerance_exponent);
    return std::count_if(residuals_.begin(), residuals_.end(),
                         [=](double residual) { return std::log10(residual) < limit; });
  }

  // An invariant subspace holds exact pairs, but one copy of each value: more turn up as long as passes go
  // on.
  bool values_have_settled() {
    bool unchanged = true;
    for (std::int64_t i = 0; i < wanted_; ++i) {
      const T value = projection_.value(i);
      unchanged &= std::abs(value - std::exchange(earlier_values_[i], value)) <= krylov_.noise();
    }
    return unchanged || !krylov_.met_invariant_subspace();
  }

  T* ritz_vector(std::int64_t i) const { return &ritz_vectors_[i * op_.order]; }
  void form_ritz_vectors() {
    krylov_.vectors().combine(size_, wanted_, projection_.vector(0), ritz_vector(0));
  }

  // The largest element of A x - value B x, for x of length 1.
  status measure_residuals() {
    form_ritz_vectors();
    basis<T>& vectors = krylov_.vectors();
    T* const image = ritz_vector(wanted_);
    for (std::int64_t i = 0; i < wanted_; ++i) {
      const T* const x = ritz_vector(i);
      if (const status done = op_.sides(x, image); done != status::success) return done;
      const T largest = vectors.largest_difference(image, projection_.value(i), op_.weighted(x));
      if (const status done = set_residual(i, largest / vectors.length(x)); done != status::success)
        return done;
    }
    return status::success;
  }

  outcome deliver() const {
    for (std::int64_t i = 0; i < wanted_; ++i) {
      const std::int64_t place = asked_.end == spectrum_end::smallest ? i : wanted_ - 1 - i;
      asked_.values[place] = projection_.value(i);
      asked_.residuals[place] = residuals_[i];
      if (asked_.with.vectors != 0)
        std::copy_n(ritz_vector(i), op_.order, asked_.vectors + place * op_.order);
    }
    return {wanted_, krylov_.largest_coefficient()};
  }

  linear_operator<T>& op_;
  const request<T>& asked_;
  const std::int64_t wanted_, size_;
  krylov_decomposition<T> krylov_;
  Projection projection_;
  workspace<T> residuals_, earlier_values_;
  workspace<T> ritz_vectors_;  // where they are needed, with one more vector for products
};

}  // namespace

template <class T>
outcome krylov_schur(linear_operator<T>& op, const request<T>& asked) {
  if (op.symmetric_in() == symmetry::none) return solver<T, general_projection<T>>(op, asked).run();
  return solver<T, symmetric_projection<T>>(op, asked).run();
}

template outcome krylov_schur(linear_operator<float>&, const request<float>&);
template outcome krylov_schur(linear_operator<double>&, const request<double>&);

}  // namespace ozr::eigen
