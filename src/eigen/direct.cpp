// Which direct way is taken follows from the work that each takes. A dense solution has every copy of a multiple
// value and orthonormal vectors, whatever the matrix, so it also stands in where slices fail.
#include "src/eigen/direct.h"

#include <algorithm>
#include <cmath>

#include "platform/os/resources.h"
#include "src/eigen/direct_factor.h"
#include "src/eigen/interval.h"
#include "src/eigen/subspace.h"

namespace ozr::eigen {
namespace {

// A search by slices factorises so often for a few values, and analyses the matrix each time.
constexpr double factorisations = 50;
// Slices take time that is hard to tell, and may fail after it.
constexpr double least_gain = 2;
constexpr work_time analysis_time(std::int64_t rows) { return work_time(3 * static_cast<double>(rows)); }

}  // namespace

template <class T>
bool direct_way<T>::costs_less_than(work_time spent, const request<T>& asked) {
  if (dense_time_ < spent) return true;
  return factorisations * analysis_time(op_.order) < spent && slicing_time(asked.wanted) < spent;
}

template <class T>
outcome direct_way<T>::take(const request<T>& asked) {
  // Inertia tells nothing about a pencil whose B is indefinite.
  if (op_.symmetric_in() == symmetry::none) return status::failed;
  if (dense_time_ < never && dense_time_ <= least_gain * slicing_time(asked.wanted))
    return solve_densely(asked);
  const outcome found = solve_by_slices(asked);
  return found.done == status::failed && dense_time_ < never ? solve_densely(asked) : found;
}

template <class T>
bool direct_way<T>::has_triangle() {
  if (!made_) made_ = make_triangle_(a_);
  return *made_ == status::success;
}

template <class T>
pencil<T> direct_way<T>::matrices() const {
  return {a_.view(), b_ ? std::optional(b_->view()) : std::nullopt};
}

template <class T>
work_time direct_way<T>::slicing_time(std::int64_t wanted) {
  if (!slicing_time_) slicing_time_ = find_slicing_time(wanted);
  return *slicing_time_;
}

template <class T>
work_time direct_way<T>::find_slicing_time(std::int64_t wanted) {
  const std::int64_t n = op_.order;
  if (dense_time_ < least_gain * factorisations * analysis_time(n)) return never;
  upper_triangle<T> shifted;
  direct_factor<T> factor;
  if (!has_triangle() || !matrices().shifted(T{1}, shifted)) return never;
  const auto figures = factor.figures(shifted.view());
  if (!figures) return never;
  const std::int64_t elements = 2 * figures->factor_entries + 4 * wanted * n;
  if (elements * static_cast<std::int64_t>(sizeof(T)) > os::free_memory()) return never;
  const auto multiplications = static_cast<std::int64_t>(figures->operations / 2);
  return factorisations * (analysis_time(n) + product_time<T>(multiplications)) +
         3 * wanted * transfer_time<T>(8 * figures->factor_entries);
}

// A product with each unit vector tells what no triangle does.
template <class T>
workspace<T> direct_way<T>::dense_a(status& done) {
  if (has_triangle()) return as_dense(a_.view());
  const std::int64_t n = op_.order;
  workspace<T> a(n * n);
  const workspace<T> unit = workspace<T>::zeroed(n);
  if (!a || !unit) return {};
  for (std::int64_t j = 0; j < n && done == status::success; ++j) {
    unit[j] = 1;
    done = op_.sides(unit.data(), &a[j * n]);
    unit[j] = 0;
  }
  return a;
}

template <class T>
outcome direct_way<T>::solve_densely(const request<T>& asked) {
  const std::int64_t n = op_.order, first = asked.end == spectrum_end::largest ? n - asked.wanted : 0;
  status done = status::success;
  const workspace<T> a = dense_a(done), b = b_ ? as_dense(b_->view()) : workspace<T>(), values(n),
                     residuals(n), image(n);
  if (!a || (b_ && !b) || !values || !residuals || !image) return status::no_memory;
  if (done != status::success) return done;
  if (!std::all_of(a.begin(), a.end(), [](T entry) { return std::isfinite(entry); })) return status::failed;
  if (done = dense_eigenpairs(n, a.data(), values.data(), b.data()); done != status::success) return done;
  if (!take_overlaps_away(n, asked.wanted, &a[first * n], b_ ? std::optional(b_->view()) : std::nullopt))
    return status::failed;
  for (std::int64_t j = first; j < first + asked.wanted; ++j) {
    const T* const x = &a[j * n];
    if (done = op_.sides(x, image.data()); done != status::success) return done;
    measure_residuals(n, 1, &values[j], image.data(), op_.weighted(x), &residuals[j]);
    residuals[j] = reported_residual(residuals[j], values[j], asked.with.absolute);
  }
  return deliver(asked, n, n, values.data(), a.data(), residuals.data(), std::max(-values[0], values[n - 1]));
}

template <class T>
outcome direct_way<T>::solve_by_slices(const request<T>& asked) {
  if (!has_triangle()) return *made_ == status::no_memory ? status::no_memory : status::failed;
  const std::optional<interval> spectrum = bound_spectrum(op_);
  if (!spectrum) return status::failed;
  interval_parameters parameters = default_interval_parameters();
  parameters[interval_parameters::absolute_residuals] = asked.with.absolute;
  return search_interval(asked, op_.order, {*spectrum, spectrum->widened(1.1)}, asked.wanted, parameters,
                         [&](interval_search<T>& search) {
                           search.end = asked.end;
                           search_by_slices(matrices(), search);
                         });
}

template class direct_way<float>;
template class direct_way<double>;

}  // namespace ozr::eigen
