// Estimates an interval that holds a given number of eigenvalues. A short Krylov run bounds the spectrum.
// Traces of Chebyshev polynomials, estimated from random vectors, give the number of eigenvalues between the
// wanted end and any point.
//
// Blocks of vectors have the element type; moments and points are double for both.
#include "src/eigen/interval.h"

#include <cmath>
#include <complex>
#include <numbers>
#include <numeric>

#include "src/dft/steps.h"
#include "src/eigen/projections.h"

namespace ozr::eigen {
namespace {

using std::numbers::pi;

constexpr random_source normal_vectors = {core::distribution::normal, {0, 0, 0, 1}};
constexpr std::int64_t bounding_steps = 100;

// Moment k is the mean of v' T_k(Op) v over random vectors v, an estimate of the trace.
template <class T>
class moments {
 public:
  moments(linear_operator<T>& op, chebyshev_axis axis, std::int64_t vectors, std::int64_t count)
      : vectors_(vectors),
        terms_(op, vectors, axis),
        v_(op.order * vectors),
        sums_(terms_.pieces()),
        values_(count) {
    if (v_) random_source(normal_vectors).fill(v_.data(), v_.size());
  }

  std::int64_t size() const { return values_.size(); }
  double operator[](std::int64_t k) const { return values_[k]; }

  // False when memory is refused, or a moment isn't finite.
  [[nodiscard]] bool find() {
    if (!terms_ || !v_ || !sums_ || !values_) return false;
    const auto multiply = [&](std::int64_t piece, range elements, const T* term) {
      sums_[piece] = core::dot(elements.size(), &v_[elements.begin], 1, term + elements.begin, 1);
    };
    for (std::int64_t k = 0; k < size(); ++k) {
      if (terms_.make(k, v_.data(), multiply) != status::success) return false;
      values_[k] = std::accumulate(sums_.begin(), sums_.end(), 0.0) / static_cast<double>(vectors_);
      if (!std::isfinite(values_[k])) return false;
    }
    return true;
  }

 private:
  std::int64_t vectors_;
  chebyshev_terms<T> terms_;
  workspace<T> v_;
  workspace<double> sums_, values_;
};

// The point x of the Chebyshev axis with `target` eigenvalues between it and 0, as far as the moments tell.
//
// With x = -sin(angle), their number is the real part of the sum of p[k] exp(-i k angle), where p[k] is
// moment k times the coefficient of a window that is a quarter turn wide. One transform gives it on a grid of
// angles, and a bisection goes on between two of these.
template <class T>
std::optional<double> find_point(const moments<T>& mu, std::int64_t target) {
  const std::int64_t m = mu.size();
  const workspace<std::complex<double>> p(m), on_grid = workspace<std::complex<double>>::zeroed(4 * m);
  if (!p || !on_grid) return {};
  p[0] = mu[0] / 2;
  for (std::int64_t k = 1; k < m; ++k) {
    p[k] = mu[k] * 2 / (k * pi) * std::complex(std::sin(k * pi / 2), std::cos(k * pi / 2) - 1);
  }
  std::copy(p.begin(), p.end(), on_grid.begin());
  if (!dft::transform_forward(on_grid.size(), on_grid.data())) return {};
  std::int64_t node = m - 1;
  while (node >= 0 && on_grid[node].real() >= target) --node;
  if (node < 0) return {};  // too many lie closer to the end than the moments resolve

  const auto count_at = [&](double angle) {
    double sum = 0;
    for (std::int64_t k = 0; k < m; ++k) sum += (p[k] * std::polar(1.0, -k * angle)).real();
    return std::trunc(sum);
  };
  // The far end always holds at least the target, or is the end of the spectrum.
  double near = node * pi / (2 * m), far = (node + 1) * pi / (2 * m), far_count = count_at(far);
  for (int halving = 0; halving < std::numeric_limits<double>::digits && far_count > target; ++halving) {
    const double middle = (near + far) / 2, count = count_at(middle);
    if (count < target) {
      near = middle;
    } else {
      far = middle;
      far_count = count;
    }
  }
  return -std::sin(far);
}

}  // namespace

// The extreme Ritz values lie inside of the spectrum. Each is moved outwards by its residual and by rounding errors,
// or the very values that are wanted could lie beyond it.
template <class T>
std::optional<interval> bound_spectrum(linear_operator<T>& op) {
  const std::int64_t steps = std::min(op.order, bounding_steps);
  krylov_decomposition<T> krylov(op, steps, normal_vectors);
  symmetric_projection<T> projection(steps, spectrum_end::smallest);
  if (!krylov || !projection || krylov.start() != status::success) return {};
  while (krylov.size() < steps) {
    if (krylov.step() != status::success) return {};
  }
  if (projection.solve(krylov) != status::success) return {};
  const std::int64_t last = steps - 1;
  const double rounding =
      krylov.largest_coefficient() > 0 ? krylov.noise() : std::sqrt(std::numeric_limits<T>::min());
  return interval{projection.value(0) - krylov.residual_of(projection.vector(0)) - rounding,
                  projection.value(last) + krylov.residual_of(projection.vector(last)) + rounding};
}

template <class T>
std::optional<estimated_interval> estimate(linear_operator<T>& op, spectrum_end end,
                                           const estimation_policy& policy) {
  std::optional<interval> bounds = bound_spectrum(op);
  if (!bounds) return {};
  bounds->low = std::max(bounds->low, 0.0);
  const interval spectrum = bounds->widened(policy.widening);
  if (policy.target == op.order) return estimated_interval{spectrum, spectrum};
  const chebyshev_axis axis = chebyshev_axis::from(end, spectrum);
  moments<T> mu(op, axis, policy.vectors, policy.moments);
  if (!mu.find()) return {};
  const std::optional<double> point = find_point(mu, policy.target);
  if (!point) return {};
  const double inner_end = axis.value_at(*point), outer_end = axis.centre;
  return estimated_interval{spectrum, {std::min(inner_end, outer_end), std::max(inner_end, outer_end)}};
}

#define OZR_INSTANTIATE(p, T)                                                            \
  template std::optional<interval> bound_spectrum(linear_operator<T>&);                  \
  template std::optional<estimated_interval> estimate(linear_operator<T>&, spectrum_end, \
                                                      const estimation_policy&);
OZR_FOR_REAL_TYPES(OZR_INSTANTIATE)

}  // namespace ozr::eigen
