// Which direct way is taken follows from the work that each takes. A dense solution has every copy of a multiple
// value and orthonormal vectors, whatever the matrix, so it also stands in where factors fail.
#include "src/eigen/direct.h"

#include <algorithm>
#include <utility>

#include "src/eigen/interval.h"
#include "src/eigen/subspace.h"

namespace ozr::eigen {
namespace {

// Factors may fail after their time, a dense solution doesn't.
constexpr double least_gain = 4;

}  // namespace

template <class T>
const graph_search& direct_way<T>::graph() {
  if (!graph_ && !search_graph(matrices(), graph_.emplace()))
    graph_ = {.width = static_cast<double>(op_.order), .core = op_.order};
  return *graph_;
}

// Where rows are a third full, most of them have an entry in common, and a factor is dense.
template <class T>
bool direct_way<T>::is_full() const {
  return 6 * a_.col_index.size() > op_.order * op_.order;
}

template <class T>
std::int64_t direct_way<T>::depth(work_time most) {
  if (op_.entries_time() > most || !has_triangle()) return 0;
  return is_full() ? 2 : graph().depth;
}

template <class T>
outcome direct_way<T>::take(const request<T>& asked, work_time most, bool has_begun) {
  // Inertia tells nothing about a pencil whose B is indefinite.
  if (op_.symmetric_in() == symmetry::none) return status::failed;
  // The values at the upper end may lie well apart, and a good shift isn't known there.
  const bool may_factorise = may_factorise_ && (has_begun || asked.end == spectrum_end::smallest);
  outcome found = status::failed;
  if (may_factorise && pays_by_factors(asked, most)) {
    found = solve_by_factors(asked);
    may_factorise_ = false;
  }
  if (found.done == status::failed && dense_time_ < most) {
    found = solve_densely(asked);
    dense_time_ = never;
  }
  return found;
}

// Where factors gain too little, the dense way is taken.
template <class T>
bool direct_way<T>::pays_by_factors(const request<T>& asked, work_time most) {
  const auto is_cheap = [&](const factor_size& size) {
    const work_time time = time_by_factors(size, asked);
    return time <= most && least_gain * time <= dense_time_;
  };
  const std::int64_t n = op_.order;
  if (op_.entries_time() > most || !is_cheap(factor_size::estimate(n, 1)) || !has_triangle() ||
      (is_full() && dense_time_ < never))
    return false;
  // Edges that lead far away widen fronts more than separators, so in the end an analysis tells. It may be in vain.
  const auto is_affordable = [&](std::int64_t rows) { return 2 * analysis_time(rows) <= most; };
  if (!factor_ && !is_affordable(n) && !is_affordable(graph().core) &&
      !is_cheap(factor_size::estimate(n, graph().width)))
    return false;
  return has_factor() && is_cheap(factor_->size());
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

// Whether the pattern of A - shift B could be analysed.
template <class T>
bool direct_way<T>::has_factor() {
  if (!factor_ && has_triangle() && !factor_.emplace(matrices()).analyse()) made_ = status::no_memory;
  return has_triangle();
}

// Two factors and a run of the Lanczos method for each shift, of which the upper end takes some more to find.
template <class T>
work_time direct_way<T>::time_by_factors(const factor_size& size, const request<T>& asked) const {
  const std::int64_t n = op_.order, wanted = asked.wanted;
  const std::int64_t at_once = wanted <= most_by_one_shift ? wanted : 50, steps = 2 * at_once + 20;
  const std::int64_t elements = 2 * size.entries + (steps + 4 * wanted) * n;
  if (elements * static_cast<std::int64_t>(sizeof(T)) > os::free_memory()) return never;
  constexpr int looks = 10;  // at the projected problem, while it grows
  const work_time run = 2 * size.template factorisation_time<T>() +
                        steps * (size.template solve_time<T>() + step_time<T>(n, steps / 2)) +
                        looks * dense_time<T>(steps);
  const double shifts = asked.end == spectrum_end::largest ? 5 : 1;
  return shifts * static_cast<double>(wanted) / static_cast<double>(at_once) * run;
}

// A product with each unit vector tells what no triangle does.
template <class T>
workspace<T> direct_way<T>::dense_a(status& done) {
  if (has_triangle()) return as_dense(a_.view());
  if (*made_ == status::failed) done = *made_;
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
outcome direct_way<T>::solve_by_factors(const request<T>& asked) {
  if (!has_factor()) return *made_ == status::no_memory ? status::no_memory : status::failed;
  const std::int64_t n = op_.order, wanted = asked.wanted;
  const workspace<T> values(wanted), vectors(wanted * n), residuals(wanted);
  if (!values || !vectors || !residuals) return status::no_memory;
  interval_search<T> search = {.parameters = default_interval_parameters(),
                               .subspace = wanted,
                               .values = values.data(),
                               .vectors = vectors.data(),
                               .residuals = residuals.data(),
                               .end = asked.end};
  using enum interval_parameters::position;
  search.parameters[absolute_residuals] = asked.with.absolute;
  search.parameters[double_tolerance] = search.parameters[single_tolerance] = asked.with.tolerance_exponent;
  search_by_slices(matrices(), *factor_, search);
  if (search.answer != interval_answer::success) return status::failed;
  return deliver(asked, n, search.found, values.data(), vectors.data(), residuals.data(), matrices().norm());
}

template class direct_way<float>;
template class direct_way<double>;

}  // namespace ozr::eigen
