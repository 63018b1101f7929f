// Singular values as roots of the eigenvalues of A A' or A' A. The interval method needs no factorisation
// here: it filters blocks of vectors by a polynomial of that operator, whenever the core's solver asks
// for it.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "common/core/blas.h"
#include "common/core/lapack.h"
#include "src/eigen/call.h"
#include "src/eigen/interval.h"
#include "src/eigen/krylov_schur.h"

namespace ozr::eigen {
namespace {

constexpr double spectrum_widening = 1.001;

// The first terms of the Chebyshev series of the function that is 1 in the wanted interval and 0 elsewhere.
template <class T>
class polynomial_filter {
 public:
  polynomial_filter(const estimated_interval& estimated, std::int64_t terms)
      : axis_(chebyshev_axis::from(spectrum_end::largest, estimated.spectrum.widened(spectrum_widening))),
        coefficients_(terms) {
    if (!coefficients_) return;
    const double from = angle_of(estimated.wanted.high), to = angle_of(estimated.wanted.low);
    coefficients_[0] = (to - from) / std::numbers::pi;
    for (std::int64_t k = 1; k < terms; ++k) {
      coefficients_[k] = 2 * (std::sin(k * to) - std::sin(k * from)) / (k * std::numbers::pi);
    }
  }

  explicit operator bool() const { return static_cast<bool>(coefficients_); }

  T operator()(T value) const {
    const double angle = angle_of(value);
    double sum = 0;
    for (std::int64_t k = 0; k < coefficients_.size(); ++k) sum += coefficients_[k] * std::cos(k * angle);
    return static_cast<T>(sum);
  }

  // Y := filter(Op) X
  status apply(linear_operator<T>& op, const T* x, T* y, std::int64_t columns) const {
    chebyshev_terms<T> terms(op, columns, axis_);
    if (!terms) return status::no_memory;
    std::fill_n(y, op.order * columns, T{0});
    status done = status::success;
    for (std::int64_t k = 0; k < coefficients_.size() && done == status::success; ++k) {
      done = terms.make(k, x, [&](std::int64_t, range elements, const T* term) {
        core::axpy(elements.size(), static_cast<T>(coefficients_[k]), term + elements.begin, 1,
                   y + elements.begin, 1);
      });
    }
    return done;
  }

 private:
  double angle_of(double value) const { return std::acos(std::clamp(axis_.place_of(value), -1.0, 1.0)); }

  chebyshev_axis axis_;
  workspace<double> coefficients_;
};

// Serves the core's solver until it is done. Its requests concern whole blocks, which are row-major. False
// when one can't be met.
template <class T>
bool serve_requests(linear_operator<T>& op, const polynomial_filter<T>& filter, interval_search<T>& search) {
  const std::int64_t n = op.order, m = search.subspace;
  const workspace<T> work(n * m), projected(2 * m * m), filter_values(m);
  const workspace<std::complex<T>> complex_work(n * m);
  if (!work || !projected || !filter_values || !complex_work) return false;
  filter_state<T> state = {.shift = {},
                           .work = work.data(),
                           .complex_work = complex_work.data(),
                           .projected = {&projected[0], &projected[m * m]},
                           .filter_values = filter_values.data()};
  T* const x = search.vectors;
  std::fill_n(x, n * m, T{0});
  search.found = m;
  for (;;) {
    search_by_filter(n, state, search);
    switch (state.request) {
      using enum filter_request;
      case multiply:
        if (op.apply(x, work.data(), m) != status::success) return false;
        break;
      case copy:
        std::copy_n(x, n * m, work.data());
        break;
      case apply_filter:
        if (filter.apply(op, work.data(), x, m) != status::success) return false;
        break;
      case evaluate_filter:
        std::transform(search.values, search.values + m, state.filter_values, std::cref(filter));
        break;
      case restarted:
      case factorise:
      case solve:
        break;
      case done:
        if (search.answer == interval_answer::success) core::transpose_copy(m, n, work.data(), m, x, n);
        return true;
      default:
        return false;
    }
  }
}

template <class T>
outcome search_for(std::int64_t target, linear_operator<T>& op, const request<T>& asked) {
  const std::optional<estimated_interval> estimated = estimate(op, asked.end,
                                                               {.target = target,
                                                                .widening = spectrum_widening,
                                                                .moments = 512,
                                                                .vectors = 50,
                                                                .is_semidefinite = true});
  if (!estimated) return status::failed;
  const std::int64_t terms = asked.with.filter_terms;
  const polynomial_filter<T> filter(*estimated, terms == 0 ? 1024 : std::max<std::int64_t>(terms, 2));
  if (!filter) return status::failed;

  using enum interval_parameters::position;
  interval_parameters parameters;
  parameters[contour_points] = 8;
  parameters[polynomial_mode] = parameters[filter_by_caller] = 1;
  parameters[absolute_residuals] = asked.with.absolute;
  return search_interval(asked, op.order, *estimated, target + target / 3, parameters,
                         [&](interval_search<T>& search) {
                           if (!serve_requests(op, filter, search))
                             search.answer = interval_answer::no_memory;
                         });
}

// The estimates are rough, so the interval may turn out to hold too few values.
template <class T>
outcome by_filter(linear_operator<T>& op, const request<T>& asked) {
  for (std::int64_t target = asked.wanted + asked.wanted / 10;; target += target / 4 + 1) {
    target = std::min(target, op.order);
    const outcome result = search_for(target, op, asked);
    if (result.found.value_or(asked.wanted) == asked.wanted || target == op.order) return result;
  }
}

// Rounding makes some eigenvalues negative that are 0. Others tell of a failure.
template <class T>
outcome take_roots(T* values, const outcome& eigenvalues) {
  const double rounding = std::max(0.001, 100 * std::numeric_limits<T>::epsilon() * eigenvalues.norm);
  for (std::int64_t i = 0; i < eigenvalues.found.value_or(0); ++i) {
    if (values[i] < -rounding) return status::failed;
    values[i] = values[i] > 0 ? std::sqrt(values[i]) : 0;
  }
  return eigenvalues;
}

template <class T, class I>
status svd(call<T, I> arguments, const char* side_letter, T* left_vectors, T* right_vectors) {
  if (!side_letter) return status::null_argument;
  if (*side_letter != 'L' && *side_letter != 'R') return status::invalid;
  const side vectors = parse_side(*side_letter);
  arguments.vectors = vectors == side::left ? left_vectors : right_vectors;
  if (const status checked = arguments.check(arguments.a, shapes::any); checked != status::success)
    return checked;
  normal_operator<T, I> op(arguments.a, vectors);
  return arguments.run(op.order, [&](const request<T>& asked) -> outcome {
    const method chosen = arguments.chosen_method();
    if (const status prepared = op.prepare(products_of(chosen)); prepared != status::success) return prepared;
    return take_roots(asked.values,
                      chosen == method::krylov_schur ? krylov_schur<T>(op, asked) : by_filter<T>(op, asked));
  });
}

}  // namespace
}  // namespace ozr::eigen

#define OZR_EXPORT(p, T, w, I)                                                                               \
  int ozr_sparse_##p##_svd_##w(const char* which, const char* side, I* parameters, ozr_sparse_matrix_##w* a, \
                               ozr_sparse_descriptor a_descriptor, I wanted, I* found, T* values,            \
                               T* left_vectors, T* right_vectors, T* residuals) {                            \
    return static_cast<int>(ozr::eigen::svd<T, I>(                                                           \
        {which, parameters, {a, a_descriptor}, wanted, found, values, nullptr, residuals}, side,             \
        left_vectors, right_vectors));                                                                       \
  }
OZR_FOR_REAL_SPARSE(OZR_EXPORT)
