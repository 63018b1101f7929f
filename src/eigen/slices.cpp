// All eigenpairs of A x = value B x in an interval, for a positive definite B. The interval is cut into slices with
// some tens of eigenvalues. The Lanczos method finds those of a slice from a factor of A - shift B with a shift in its
// middle, and the inertia of such factors tells how many there are. More values than that may lie too close to be cut
// apart; blocks of vectors find them.
#include "src/eigen/krylov.h"
#include "src/eigen/projections.h"
#include "src/eigen/shifted_factor.h"
#include "src/eigen/subspace.h"

namespace ozr::eigen {
namespace {

template <class T>
T largest_entry(const triangle_view<T>& a) {
  T largest = 0;
  for_each_entry(a, [&](int64_t, int64_t, T value) { largest = std::max(largest, std::abs(value)); });
  return largest;
}

// Measures the residuals of pairs of a search. False when memory is refused.
template <class T>
[[nodiscard]] bool measure(const pencil<T>& matrices, ozr::range pairs, interval_search<T>& search) {
  constexpr int64_t at_once = 64;
  const int64_t n = matrices.order();
  const workspace<T> ax(n * at_once), bx(matrices.b ? ax.size() : 0);
  if (!ax || !bx) return false;
  for (int64_t first = pairs.begin; first < pairs.end; first += at_once) {
    const int64_t count = std::min(at_once, pairs.end - first);
    const T* const x = search.vectors + first * n;
    multiply(matrices.a, count, x, ax.data());
    if (matrices.b) multiply(*matrices.b, count, x, bx.data());
    measure_residuals(n, count, search.values + first, ax.data(), matrices.b ? bx.data() : x,
                      search.residuals + first);
  }
  return true;
}

template <class T>
interval_answer solve_dense(const pencil<T>& matrices, interval_search<T>& search) {
  const int64_t n = matrices.order();
  const workspace<T> a = as_dense(matrices.a), b = matrices.b ? as_dense(*matrices.b) : workspace<T>(),
                     values(n);
  if (!a || (matrices.b && !b) || !values) return interval_answer::no_memory;
  const interval_answer solved = answer_of(dense_eigenpairs(n, a.data(), values.data(), b.data()));
  if (solved != interval_answer::success) return solved;
  ozr::range found = inside(search, values.data(), n);
  if (search.end == spectrum_end::smallest) found = {0, search.subspace};
  if (search.end == spectrum_end::largest) found = {n - search.subspace, n};
  search.found = found.size();
  if (found.empty()) return interval_answer::none_found;
  if (found.size() > search.subspace) return interval_answer::subspace_too_small;
  std::copy_n(&values[found.begin], found.size(), search.values);
  std::copy_n(&a[found.begin * n], found.size() * n, search.vectors);
  return measure(matrices, {0, found.size()}, search) ? interval_answer::success : interval_answer::no_memory;
}

// inv(A - shift B) B, which has the eigenvalues 1 / (value - shift).
template <class T>
class inverse_operator final : public linear_operator<T> {
 public:
  inverse_operator(const pencil<T>& matrices, shifted_factor<T>& factor)
      : linear_operator<T>(matrices.order()),
        matrices_(matrices),
        factor_(factor),
        weighted_(matrices.b ? matrices.order() : 0) {}

  explicit operator bool() const { return static_cast<bool>(weighted_); }
  symmetry symmetric_in() const override { return matrices_.b ? symmetry::weighted : symmetry::plain; }

  status apply(const T* x, T* y, int64_t columns) override {
    if (matrices_.b) multiply(*matrices_.b, columns, x, weighted_.data());
    if (!factor_.solve(matrices_.b ? weighted_.data() : x, y, columns)) return status::failed;
    return weigh(y);
  }

  status weigh(const T* y) override {
    if (matrices_.b) multiply(*matrices_.b, 1, y, weighted_.data());
    return status::success;
  }
  const T* weighted(const T* y) const override { return matrices_.b ? weighted_.data() : y; }

 private:
  const pencil<T>& matrices_;
  shifted_factor<T>& factor_;
  workspace<T> weighted_;
};

// A point of the spectrum, and the number of eigenvalues above it.
struct mark {
  double value;
  int64_t above;
};

template <class T>
class slicer {
 public:
  slicer(const pencil<T>& matrices, interval_search<T>& search) : matrices_(matrices), search_(search) {}

  interval_answer run() {
    mark low, high;
    for (;;) {
      const T width = search_.high - search_.low;
      if (!find(search_.low, -width, low) || !find(search_.high, width, high))
        return interval_answer::factorisation_failed;
      if (!search_.end || (low.above == matrices_.order() && high.above == 0)) break;
      search_.low -= width;
      search_.high += width;
    }
    const int64_t held = low.above - high.above;
    if (held <= 0) return interval_answer::none_found;
    if (held > search_.subspace && !search_.end) return interval_answer::subspace_too_small;
    search_.found = std::min(held, search_.subspace);
    rounding_ = rounding_level();
    const interval_answer done =
        solve(low, high, search_.end == spectrum_end::largest ? search_.found - held : 0);
    if (done != interval_answer::success) return done;
    if (!take_overlaps_away(matrices_.order(), search_.found, search_.vectors, matrices_.b))
      return interval_answer::not_converged;
    if (!measure(matrices_, {0, search_.found}, search_)) return interval_answer::no_memory;
    const double rounding = 1000 * rounding_;  // of so many steps
    search_.low -= rounding;                   // for values that lie on the ends
    search_.high += rounding;
    return all_pass(rounding) ? interval_answer::success : interval_answer::not_converged;
  }

 private:
  static constexpr int64_t most_at_once = 64;

  // The least that rounding errors of a factor may come to in a value.
  double rounding_level() const {
    const double largest = std::max(std::abs(double{search_.low}), std::abs(double{search_.high}));
    const double entries = matrices_.b ? double{largest_entry(matrices_.a)} / largest_entry(*matrices_.b)
                                       : largest_entry(matrices_.a);
    return 10 * std::numeric_limits<T>::epsilon() * std::max(largest, entries);
  }

  bool all_pass(double rounding) const {
    using enum interval_parameters::position;
    const int64_t exponent =
        search_.parameters[sizeof(T) == sizeof(double) ? double_tolerance : single_tolerance];
    const double tolerance = std::pow(10.0, -static_cast<double>(exponent));
    for (int64_t j = 0; j < search_.found; ++j) {
      if (!(search_.residuals[j] <= std::max(tolerance * std::abs(search_.values[j]), rounding)))
        return false;
    }
    return true;
  }

  bool find(double value, double spacing, mark& found) const {
    shifted_factor<T> factor;
    if (!factor.make(matrices_, value, spacing)) return false;
    found = {factor.shift(), factor.values_above()};
    return true;
  }

  // Finds the pairs between two marks. The first of them gets the given place; those whose places don't exist
  // aren't wanted.
  interval_answer solve(const mark& low, const mark& high, int64_t place) {
    const int64_t count = low.above - high.above;
    const ozr::range wanted = {std::max<int64_t>(place, 0), std::min(place + count, search_.found)};
    if (wanted.size() <= 0) return interval_answer::success;
    const double width = high.value - low.value,
                 largest = std::max(std::abs(low.value), std::abs(high.value));
    const double clearance = 10 * rounding_;
    const bool can_be_cut = width > 20 * clearance;
    constexpr double closest = sizeof(T) == sizeof(double) ? 1e-8 : 1e-4;
    const bool is_tight = count > most_at_once && (!can_be_cut || width < closest * largest);
    if (is_tight) {
      const interval_answer done = solve_cluster(high, width, wanted);
      if (done != interval_answer::not_converged) return done;
    }
    mark middle;
    {
      shifted_factor<T> factor;
      // Right beside a multiple value there is none.
      if (!factor.make(matrices_, middle_of(low.value, high.value), width, can_be_cut ? clearance : 0))
        return is_tight ? interval_answer::factorisation_failed : solve_cluster(high, width, wanted);
      middle = {factor.shift(), factor.values_above()};
      const int64_t smaller = std::min(low.above - middle.above, middle.above - high.above);
      const bool is_lopsided = 10 * smaller < count && width > 0.001 * largest;
      if (!can_be_cut || (count <= most_at_once && !is_lopsided)) {
        const interval_answer done = solve_slice(factor, low, high, place, wanted);
        if (done != interval_answer::not_converged || !can_be_cut) return done;
      }
    }
    const interval_answer done = solve(low, middle, place);
    return done == interval_answer::success ? solve(middle, high, place + low.above - middle.above) : done;
  }

  interval_answer solve_slice(shifted_factor<T>& factor, const mark& low, const mark& high, int64_t place,
                              ozr::range wanted) {
    const int64_t n = matrices_.order(), count = low.above - high.above,
                  capacity = std::min(n, 4 * count + 60);
    inverse_operator<T> op(matrices_, factor);
    krylov_decomposition<T> krylov(op, capacity, start_vectors);
    symmetric_projection<T> projection(capacity, spectrum_end::smallest);
    workspace<T> chosen(capacity * count);
    workspace<std::pair<T, int64_t>> found(capacity);
    if (!op || !krylov || !projection || !chosen || !found) return interval_answer::no_memory;
    if (krylov.start() != status::success) return interval_answer::not_converged;
    for (int64_t size = 3 * count / 2 + 20;; size += count / 4 + 10) {
      size = std::min(size, capacity);
      while (krylov.size() < size) {
        if (krylov.step() != status::success) return interval_answer::not_converged;
      }
      if (projection.solve(krylov) != status::success) return interval_answer::projection_failed;
      // A rounding error of an inverse comes back multiplied by the square of the distance.
      const double reach = std::max(high.value - factor.shift(), factor.shift() - low.value);
      const double error = std::numeric_limits<T>::epsilon() * krylov.largest_coefficient() * reach * reach;
      if (error > rounding_) return interval_answer::not_converged;
      int64_t converged = 0, others = 0;
      for (int64_t i = 0; i < size; ++i) {
        const double inverse = projection.value(i), value = factor.shift() + 1 / inverse;
        if (!(value > low.value && value <= high.value)) continue;
        if (krylov.residual_of(projection.vector(i)) <= krylov.noise()) {
          found[converged++] = {static_cast<T>(value), i};
        } else {
          ++others;
        }
      }
      if (converged == count) break;
      // Where few have come near by now, the slice is too wide for its shift.
      if (converged > count || size == capacity || 2 * (converged + others) < count)
        return interval_answer::not_converged;
      if (others == 0 && krylov.start_anew() != status::success) return interval_answer::not_converged;
    }
    std::sort(&found[0], &found[count]);
    for (int64_t j = wanted.begin; j < wanted.end; ++j) {
      const auto [value, i] = found[j - place];
      search_.values[j] = value;
      std::copy_n(projection.vector(i), krylov.size(), &chosen[(j - wanted.begin) * krylov.size()]);
    }
    krylov.vectors().combine(krylov.size(), wanted.size(), chosen.data(), search_.vectors + wanted.begin * n);
    return polish(factor, wanted) ? interval_answer::success : interval_answer::not_converged;
  }

  // Finds copies of a multiple value below a mark. Each random vector has something of all, so as many as are
  // wanted will do.
  interval_answer solve_cluster(const mark& high, double width, ozr::range wanted) {
    // From nearby, rounding errors would make one copy larger than the others.
    shifted_factor<T> factor;
    const double distance = 10 * std::max(width, rounding_);
    if (!factor.make(matrices_, high.value + distance, distance))
      return interval_answer::factorisation_failed;
    const int64_t n = matrices_.order(), m = wanted.size();
    interval_search<T> cluster = search_;
    cluster.subspace = m;
    cluster.values += wanted.begin;
    cluster.residuals += wanted.begin;
    cluster.vectors += wanted.begin * n;
    T* const x = cluster.vectors;
    fill_with_noise(x, n * m);
    for (int round = 0; round < 2; ++round) {
      if (!polish(factor, wanted) || !polish(factor, wanted)) return interval_answer::not_converged;
      if (!orthonormalise(n, m, x)) return interval_answer::no_memory;
    }
    const workspace<T> ax(n * m), bx(matrices_.b ? n * m : 0), projected(m * m);
    if (!ax || !bx || !projected) return interval_answer::no_memory;
    multiply(matrices_.a, m, x, ax.data());
    if (matrices_.b) multiply(*matrices_.b, m, x, bx.data());
    const interval_answer done =
        take_ritz_pairs(cluster, n, x, ax.data(), projected.data(), matrices_.b ? bx.data() : nullptr);
    if (done != interval_answer::success) return done;
    return *std::max_element(cluster.residuals, cluster.residuals + m) <= 10 * rounding_
               ? interval_answer::success
               : interval_answer::not_converged;
  }

  // Applies the inverse once more. That takes away what rounding has left of eigenvectors far off.
  bool polish(shifted_factor<T>& factor, ozr::range pairs) {
    const int64_t n = matrices_.order();
    const workspace<T> polished(n * pairs.size()), product(matrices_.b ? polished.size() : 0);
    T* const x = search_.vectors + pairs.begin * n;
    if (!polished || !product) return false;
    const auto weighted = [&](const T* vectors) -> const T* {
      if (!matrices_.b) return vectors;
      multiply(*matrices_.b, pairs.size(), vectors, product.data());
      return product.data();
    };
    if (!factor.solve(weighted(x), polished.data(), pairs.size())) return false;
    const T* const bx = weighted(polished.data());
    for (int64_t j = 0; j < pairs.size(); ++j) {
      const T* const from = &polished[j * n];
      const T length = core::nrm2(n, from, 1);
      T* const to = x + j * n;
      std::transform(from, from + n, to, [=](T element) { return element / length; });
      // The squares of an inverse may leave the range.
      if (matrices_.b) core::scal(n, 1 / std::sqrt(core::dot(n, to, 1, bx + j * n, 1) / length), to, 1);
    }
    return true;
  }

  const pencil<T>& matrices_;
  interval_search<T>& search_;
  double rounding_ = 0;
};

// For the exported solvers, whose callers have no other way.
template <class T>
interval_answer solve(const pencil<T>& matrices, interval_search<T>& search) {
  const int64_t n = matrices.order();
  if (!is_valid(search, n)) return interval_answer::invalid;
  const work_time dense = dense_solution_time<T>(n);
  const bool is_small = n <= small_order && dense < never;
  interval_answer done = is_small ? solve_dense(matrices, search) : slicer<T>(matrices, search).run();
  const bool is_hard =
      done == interval_answer::factorisation_failed || done == interval_answer::not_converged;
  if (is_hard && dense < never) done = solve_dense(matrices, search);
  if (done == interval_answer::success) keep_inside(search, n, search.found, search.vectors);
  return done;
}

}  // namespace

interval_parameters default_interval_parameters() {
  using enum interval_parameters::position;
  interval_parameters defaults;
  defaults[contour_points] = 16;
  defaults[double_tolerance] = 12;
  defaults[single_tolerance] = 5;
  defaults[round_limit] = 20;
  return defaults;
}

template <class T>
void search_by_slices(const pencil<T>& matrices, interval_search<T>& search) {
  search.answer = slicer<T>(matrices, search).run();
  if (search.answer == interval_answer::success)
    keep_inside(search, matrices.order(), search.found, search.vectors);
}
template void search_by_slices(const pencil<float>&, interval_search<float>&);
template void search_by_slices(const pencil<double>&, interval_search<double>&);

}  // namespace ozr::eigen

extern "C" OZR_API void ozr_feast_feastinit(ozr::eigen::interval_parameters* parameters) {
  *parameters = ozr::eigen::default_interval_parameters();
}

#define OZR_EXPORT(p, T)                                                                                    \
  extern "C" OZR_API void ozr_feast_##p##feast_scsrev(const char* uplo, const int64_t* n, const T* a,       \
                                                      const int64_t* a_row_start,                           \
                                                      const int64_t* a_col_index, OZR_INTERVAL_SEARCH(T)) { \
    using namespace ozr::eigen;                                                                             \
    const pencil<T> matrices = {view_triangle(*n, a_row_start, a_col_index, a), {}};                        \
    with_search(*uplo, OZR_SEARCH_ARGUMENTS, [&](auto& search) { return solve(matrices, search); });        \
  }                                                                                                         \
  extern "C" OZR_API void ozr_feast_##p##feast_scsrgv(                                                      \
      const char* uplo, const int64_t* n, const T* a, const int64_t* a_row_start,                           \
      const int64_t* a_col_index, const T* b, const int64_t* b_row_start, const int64_t* b_col_index,       \
      OZR_INTERVAL_SEARCH(T)) {                                                                             \
    using namespace ozr::eigen;                                                                             \
    const pencil<T> matrices = {view_triangle(*n, a_row_start, a_col_index, a),                             \
                                view_triangle(*n, b_row_start, b_col_index, b)};                            \
    with_search(*uplo, OZR_SEARCH_ARGUMENTS, [&](auto& search) { return solve(matrices, search); });        \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT)
