// Which direct way is taken follows from the work that each takes. Where it fails, the other one stands in: a dense solution
// has every copy of a multiple value, and factors keep small values beside huge ones.
#include "src/eigen/direct.h"

#include "src/eigen/interval.h"

namespace ozr::eigen {

template <class T>
const graph_search& direct_way<T>::graph() {
  if (!graph_ && !search_graph(matrices(), graph_.emplace()))
    graph_ = {.width = static_cast<double>(op_.order), .core = op_.order};
  return *graph_;
}

template <class T>
std::int64_t direct_way<T>::depth(work_time most) {
  if (op_.entries_time() > most || !has_triangle()) return 0;
  return is_full(a_.view()) ? 2 : graph().depth;
}

template <class T>
bool direct_way<T>::is_rounding(const request<T>& asked, T residual, T largest, const T* x) {
  // Squares take longer to tell, and keep half of their digits anyway.
  if (op_.entries_time() > 20 * op_.product_time() || !has_triangle()) return true;
  if (!size_) size_ = matrices().size(asked.wanted);
  return matrices().is_rounding(residual, x, largest, *size_);
}

template <class T>
outcome direct_way<T>::take(const request<T>& asked, work_time most, bool has_copies) {
  // Inertia tells nothing about a pencil whose B is indefinite.
  if (op_.symmetric_in() == symmetry::none) return status::failed;
  const auto solve_by_factors = [&]() -> outcome {
    may_factorise_ = false;
    return has_factor() ? search(asked, &*factor_) : outcome(*made_);
  };
  outcome found = status::failed;
  if (may_factorise_ && pays_by_factors(asked, most, has_copies)) found = solve_by_factors();
  if (found.done != status::failed || dense_time_ >= most) return found;
  dense_time_ = never;
  if (!has_triangle() && *made_ == status::unsupported) made_ = multiply_out();
  found = has_triangle() ? search(asked, nullptr) : outcome(*made_);
  // Rounding errors of the largest values drown the others there, but not in factors.
  return found.done == status::failed && may_factorise_ ? solve_by_factors() : found;
}

// Where factors gain too little, the dense way is taken.
template <class T>
bool direct_way<T>::pays_by_factors(const request<T>& asked, work_time most, bool has_copies) {
  const auto is_cheap = [&](const factor_size& size) {
    constexpr double least_gain = 4;  // factors may fail after their time, a dense solution doesn't
    const work_time time = time_by_factors(size, asked, has_copies);
    return time <= most && least_gain * time <= dense_time_;
  };
  const std::int64_t n = op_.order;
  if (op_.entries_time() > most || !is_cheap(factor_size::estimate(n, 1)) || !has_triangle() ||
      (is_full(a_.view()) && dense_time_ < never))
    return false;
  // Edges that lead far away widen fronts more than separators, so in the end an analysis tells. It may be in vain.
  const auto is_affordable = [&](std::int64_t rows) { return 2 * analysis_time(rows) <= most; };
  const factor_size least = {n, a_.col_index.size()};  // a factor has all entries of the matrix, too
  if (!factor_ && !is_affordable(n) &&
      (!is_cheap(least) ||
       (!is_affordable(graph().core) && !is_cheap(factor_size::estimate(n, graph().width)))))
    return false;
  // The system takes longer to tell its memory than a small problem takes, so it is asked last.
  return (factor_ || has_room(least, asked.wanted)) && has_factor() && is_cheap(factor_->size()) &&
         has_room(factor_->size(), asked.wanted);
}

template <class T>
bool direct_way<T>::has_triangle() {
  if (!made_) {
    if (b_) b_in_double_ = in_double(b_->view(), b_values_);
    made_ = b_ && !b_in_double_ ? status::no_memory : make_triangle_(a_);
  }
  return *made_ == status::success;
}

template <class T>
pencil direct_way<T>::matrices() const {
  return {a_.view(), b_in_double_};
}

// Whether the pattern of A - shift B could be analysed.
template <class T>
bool direct_way<T>::has_factor() {
  if (!factor_ && has_triangle() && !factor_.emplace(matrices()).analyse(b_factor_))
    made_ = status::no_memory;
  return has_triangle();
}

// Two factors and a run of the Lanczos method for each shift, of which the upper end takes some more to find. Where values
// have copies, the spectrum is cut around them, by some ten shifts.
template <class T>
work_time direct_way<T>::time_by_factors(const factor_size& size, const request<T>& asked,
                                         bool has_copies) const {
  const std::int64_t n = op_.order, wanted = asked.wanted;
  const std::int64_t at_once = wanted <= most_by_one_shift ? wanted : 50, steps = 2 * at_once + 20;
  constexpr int looks = 10;  // at the projected problem, while it grows
  const work_time run = 2 * size.template factorisation_time<T>() +
                        steps * (size.template solve_time<T>() + step_time<T>(n, steps / 2)) +
                        looks * dense_time<T>(steps);
  const double shifts = has_copies ? 10 : asked.end == spectrum_end::largest ? 5 : 1;
  return shifts * static_cast<double>(wanted) / static_cast<double>(at_once) * run;
}

// For the factor, the basis and what is found.
template <class T>
bool direct_way<T>::has_room(const factor_size& size, std::int64_t wanted) const {
  const std::int64_t elements = 2 * size.entries + (6 * wanted + 20) * op_.order;
  return elements * static_cast<std::int64_t>(sizeof(double)) <= os::free_memory();
}

// A product with each unit vector tells what no triangle does.
template <class T>
status direct_way<T>::multiply_out() {
  const std::int64_t n = op_.order;
  const workspace<T> a(n * n), unit = workspace<T>::zeroed(n);
  if (!a || !unit) return status::no_memory;
  for (std::int64_t j = 0; j < n; ++j) {
    unit[j] = 1;
    if (const status done = op_.sides(unit.data(), &a[j * n]); done != status::success) return done;
    unit[j] = 0;
  }
  return a_.gather(n, [&](const auto& add) {
    for (std::int64_t j = 0; j < n; ++j)
      for (std::int64_t i = 0; i <= j; ++i) add(i, j, a[j * n + i]);
  });
}

// By factors, or densely where there is none.
template <class T>
outcome direct_way<T>::search(const request<T>& asked, shifted_factor* factor) {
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
  search_pencil(matrices(), factor, search);
  if (search.answer != interval_answer::success) return status::failed;
  return deliver(asked, n, search.found, values.data(), vectors.data(), residuals.data(), matrices().norm());
}

template class direct_way<float>;
template class direct_way<double>;

}  // namespace ozr::eigen
