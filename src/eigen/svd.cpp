// Singular values as roots of the eigenvalues of A A' or A' A. The interval method needs no factorisation here: it
// filters a block of vectors by a polynomial of that operator, unless a direct way is cheaper.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "common/core/blas.h"
#include "common/core/lapack.h"
#include "src/eigen/call.h"
#include "src/eigen/direct.h"
#include "src/eigen/interval.h"
#include "src/eigen/subspace.h"

namespace ozr::eigen {
namespace {

constexpr double spectrum_widening = 1.001;
constexpr std::int64_t moments = 512, random_vectors = 50;  // that estimate the interval

template <class T>
std::int64_t filter_terms(const request<T>& asked) {
  return asked.with.filter_terms == 0 ? 1024 : std::max<std::int64_t>(asked.with.filter_terms, 2);
}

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

// All eigenpairs in the interval, in rounds of the filter. The block of vectors is row-major where the operator works
// on it.
template <class T>
interval_answer search_by_filter(linear_operator<T>& op, const polynomial_filter<T>& filter,
                                 interval_search<T>& search) {
  const std::int64_t n = op.order, m = search.subspace;
  const workspace<T> rows(n * m), image(n * m), ax(n * m), projected(m * m), gains(m);
  if (!is_valid(search, n)) return interval_answer::invalid;
  if (!rows || !image || !ax || !projected || !gains) return interval_answer::no_memory;
  T* const x = search.vectors;
  const auto to_rows = [&] { core::transpose_copy(n, m, x, n, rows.data(), m); };
  const auto from_rows = [&](T* block) { core::transpose_copy(m, n, image.data(), m, block, n); };

  fill_with_noise(rows.data(), n * m);
  if (op.apply(rows.data(), image.data(), m) != status::success) return interval_answer::no_memory;
  const T seen = core::nrm2(n * m, image.data(), 1) / core::nrm2(n * m, rows.data(), 1);
  for (search.found = m;; to_rows()) {
    if (filter.apply(op, rows.data(), image.data(), m) != status::success) return interval_answer::no_memory;
    from_rows(x);
    if (!orthonormalise(n, m, x)) return interval_answer::no_memory;
    to_rows();
    if (op.apply(rows.data(), image.data(), m) != status::success) return interval_answer::no_memory;
    from_rows(ax.data());
    const interval_answer taken = take_ritz_pairs(search, n, x, ax.data(), projected.data());
    if (taken != interval_answer::success) return taken;
    std::transform(search.values, search.values + m, gains.begin(), std::cref(filter));
    const T norm = std::max({seen, -search.values[0], search.values[m - 1]});
    if (const auto verdict = judge_round(search, n, gains.data(), norm)) {
      keep_inside(search, n, m, x);
      return *verdict;
    }
  }
}

template <class T>
outcome search_for(std::int64_t target, linear_operator<T>& op, const request<T>& asked) {
  const std::optional<estimated_interval> estimated = estimate(
      op, asked.end,
      {.target = target, .widening = spectrum_widening, .moments = moments, .vectors = random_vectors});
  if (!estimated) return status::failed;
  const polynomial_filter<T> filter(*estimated, filter_terms(asked));
  if (!filter) return status::failed;
  interval_parameters parameters;
  parameters[interval_parameters::absolute_residuals] = asked.with.absolute;
  return search_interval(
      asked, op.order, *estimated, target + target / 3, parameters,
      [&](interval_search<T>& search) { search.answer = search_by_filter(op, filter, search); });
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

// About what an estimation and two rounds of the filter take, but for the products with A.
template <class T>
work_time filtering_time(std::int64_t order, const request<T>& asked) {
  const std::int64_t vectors = moments * random_vectors + 2 * filter_terms(asked) * asked.wanted;
  return static_cast<double>(vectors) * transfer_time<T>(8 * order);
}

// Rounding makes some eigenvalues negative that are 0. Others tell of a failure. Squares have taken half of the digits of
// small values, but not from their vectors x, so |A x| has more. Its order may differ.
template <class T, class I>
outcome take_roots(normal_operator<T, I>& op, const request<T>& asked, const outcome& eigenvalues) {
  const std::int64_t n = op.order, count = eigenvalues.found.value_or(0);
  const double rounding = std::max(0.001, 100 * std::numeric_limits<T>::epsilon() * eigenvalues.norm);
  T *const values = asked.values, *const residuals = asked.residuals, *const vectors = asked.vectors;
  for (std::int64_t i = 0; i < count; ++i) {
    if (values[i] < -rounding) return status::failed;
    if (asked.with.absolute) residuals[i] = residuals[i] / op.scale() / op.scale();
    if (!vectors) {
      values[i] = values[i] > 0 ? std::sqrt(values[i]) / op.scale() : 0;
    } else if (const status done = op.stretch(vectors + i * n, values[i]); done != status::success) {
      return done;
    }
  }
  for (std::int64_t i = 0; vectors && i < count; ++i) {
    const std::int64_t least = std::min_element(values + i, values + count) - values;
    if (least == i) continue;
    std::swap(values[i], values[least]);
    std::swap(residuals[i], residuals[least]);
    core::swap(n, vectors + i * n, 1, vectors + least * n, 1);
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
  return arguments.run(op.order, [&](request<T> asked) -> outcome {
    // Where A is scaled down, so are absolute residuals.
    if (asked.with.absolute && op.scale() < 1)
      asked.with.tolerance_exponent += static_cast<std::int64_t>(-2 * std::log10(op.scale())) + 1;
    // The filter takes many times as long as Krylov-Schur, so it is left to those who ask for it.
    const bool is_filter = arguments.chosen_method() == method::interval &&
                           arguments.parameters[OZR_EIGEN_METHOD] != OZR_EIGEN_AUTOMATIC;
    const status prepared = op.prepare(is_filter ? products_with::blocks_too : products_with::vectors);
    if (prepared != status::success) return prepared;
    direct_way<T> direct(op, [&op](upper_triangle<double>& triangle) { return op.multiply_out(triangle); });
    const auto find = [&]() -> outcome {
      if (!is_filter) return krylov_schur<T>(op, asked, &direct);
      outcome found = direct.take(asked, filtering_time(op.order, asked));
      if (found.done == status::failed) found = by_filter<T>(op, asked);
      return found.done == status::failed ? direct.take(asked) : found;
    };
    return take_roots(op, asked, find());
  });
}

}  // namespace
}  // namespace ozr::eigen

#define OZR_EXPORT(p, T, w, I)                                                                               \
  int ozr_sparse_##p##_svd_##w(const char* which, const char* side, I* parameters, ozr_sparse_matrix_##w* a, \
                               ozr_sparse_descriptor a_descriptor, I wanted, I* found, T* values,            \
                               T* left_vectors, T* right_vectors, T* residuals) {                            \
    return ozr::eigen::answer_of([&] {                                                                       \
      return ozr::eigen::svd<T, I>(                                                                          \
          {which, parameters, {a, a_descriptor}, wanted, found, values, nullptr, residuals}, side,           \
          left_vectors, right_vectors);                                                                      \
    });                                                                                                      \
  }
OZR_FOR_REAL_SPARSE(OZR_EXPORT)
