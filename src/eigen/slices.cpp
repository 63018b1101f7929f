// All eigenpairs of A x = value B x in an interval, for a positive definite B. The interval is cut into slices with
// some tens of eigenvalues. The Lanczos method finds those of a slice from a factor of A - shift B with a shift in its
// middle, and the inertia of such factors tells how many there are. More values than that may lie too close to be cut
// apart; blocks of vectors find them. Up to 200 values at an end of the spectrum come from one shift just beyond it.
#include "src/eigen/inverse_run.h"
#include "src/eigen/subspace.h"

namespace ozr::eigen {
namespace {

// Measures the residuals of a search's pairs, whose vectors tell twice as many digits of the values as they hold
// themselves. False when memory is refused.
[[nodiscard]] bool measure(const pencil& matrices, interval_search<double>& search) {
  constexpr int64_t at_once = 64;
  const int64_t n = matrices.order();
  const workspace<double> ax(n * at_once), bx(matrices.b ? ax.size() : 0),
      dense = is_full(matrices.a) ? as_dense(matrices.a) : workspace<double>();
  if (!ax || !bx) return false;
  for (int64_t first = 0; first < search.found; first += at_once) {
    const int64_t count = std::min(at_once, search.found - first);
    const double* const x = search.vectors + first * n;
    if (dense)
      core::symm(side::left, triangle::upper, n, count, 1.0, dense.data(), n, x, n, 0.0, ax.data(), n);
    else
      multiply(matrices.a, count, x, ax.data());
    if (matrices.b) multiply(*matrices.b, count, x, bx.data());
    const double* const weighted = matrices.b ? bx.data() : x;
    double* const values = search.values + first;
    for (int64_t j = 0; j < count; ++j)
      values[j] = core::dot(n, x + j * n, 1, &ax[j * n], 1) / core::dot(n, x + j * n, 1, weighted + j * n, 1);
    measure_residuals(n, count, values, ax.data(), weighted, search.residuals + first);
  }
  // Those that lie nearer together than their errors were may have changed places.
  std::sort(search.values, search.values + search.found);
  return true;
}

// Makes pairs orthonormal, measures and judges them: each must meet the tolerance or leave just rounding errors.
interval_answer judge(const pencil& matrices, double size, interval_search<double>& search) {
  const int64_t n = matrices.order();
  if (!take_overlaps_away(n, search.found, search.vectors, matrices.b)) return interval_answer::not_converged;
  if (!measure(matrices, search)) return interval_answer::no_memory;
  const double largest = std::max(std::abs(search.values[0]), std::abs(search.values[search.found - 1]));
  for (int64_t j = 0; j < search.found; ++j)
    if (!(reported_residual(search, j) <= tolerance_of(search)) &&
        !matrices.is_rounding(search.residuals[j], search.vectors + j * n, largest, size))
      return interval_answer::not_converged;
  return interval_answer::success;
}

interval_answer solve_densely(const pencil& matrices, interval_search<double>& search) {
  const int64_t n = matrices.order();
  const workspace<double> a = as_dense(matrices.a),
                          b = matrices.b ? as_dense(*matrices.b) : workspace<double>(), values(n);
  if (!a || (matrices.b && !b) || !values) return interval_answer::no_memory;
  const interval_answer solved = answer_of(dense_eigenpairs(n, a.data(), values.data(), b.data()));
  if (solved != interval_answer::success) return solved;
  const ozr::range found = inside(search, values.data(), n);
  search.found = found.size();
  if (found.empty()) return interval_answer::none_found;
  if (found.size() > search.subspace) return interval_answer::subspace_too_small;
  std::copy_n(&values[found.begin], found.size(), search.values);
  std::copy_n(&a[found.begin * n], found.size() * n, search.vectors);
  return judge(matrices, matrices.size(search.found), search);
}

// A point of the spectrum, and the number of eigenvalues above it.
struct mark {
  double value;
  int64_t above;
};

class slicer {
 public:
  slicer(const pencil& matrices, shifted_factor& factor, interval_search<double>& search)
      : matrices_(matrices), factor_(factor), search_(search) {}

  interval_answer run() {
    size_ = matrices_.size(search_.end ? search_.subspace : 1);
    rounding_ = rounding_at(0);
    const interval_answer done = search_.end ? solve_end() : solve_interval();
    if (done != interval_answer::success) return done;
    const double rounding = 1000 * rounding_;  // of so many steps
    search_.low -= rounding;                   // for values that lie on the ends
    search_.high += rounding;
    return judge(matrices_, size_, search_);
  }

 private:
  static constexpr int64_t most_at_once = 64;
  // Values that lie nearer together, relative to their size, may be copies.
  static constexpr double closest = 1e-8;

  // The least that rounding errors of a factor may come to in a value. Values of a pencil may lie far beyond its norm.
  double rounding_at(double value) const {
    const double largest = std::max({std::abs(value), std::abs(search_.low), std::abs(search_.high)});
    return 10 * std::numeric_limits<double>::epsilon() * std::max(largest, size_);
  }

  // Of values from one shift, relative to their size: copies must look alike.
  double precision() const { return std::min(tolerance_of(search_), closest); }

  // Of a shift from the values beside it.
  double clearance() const { return 10 * rounding_; }

  bool find(double value, double spacing, mark& found, double least_clearance = 0) {
    if (!factor_.make(value, spacing, least_clearance)) return false;
    found = {factor_.shift(), factor_.values_above()};
    return true;
  }

  interval_answer solve_interval() {
    mark low, high;
    const double width = search_.high - search_.low;
    if (!find(search_.low, -width, low, clearance()) || !find(search_.high, width, high, clearance()))
      return interval_answer::factorisation_failed;
    search_.found = low.above - high.above;
    if (search_.found <= 0) return interval_answer::none_found;
    if (search_.found > search_.subspace) return interval_answer::subspace_too_small;
    return solve(low, high, 0);
  }

  // As many pairs as the subspace holds.
  interval_answer solve_end() {
    search_.found = search_.subspace;
    if (search_.found <= most_by_one_shift) {
      const interval_answer done = solve_by_one_shift();
      if (done != interval_answer::not_converged) return done;
    }
    mark low, high;
    for (double reach = 2 * (is_low() ? size_ : matrices_.norm());; reach *= 4) {
      if (!find(-reach, -reach, low) || !find(reach, reach, high))
        return interval_answer::factorisation_failed;
      const int64_t beyond = is_low() ? matrices_.order() - low.above : high.above;
      if (beyond == 0 && low.above - high.above >= search_.found) break;
    }
    return solve(low, high, is_low() ? 0 : search_.found - (low.above - high.above));
  }

  bool is_low() const { return search_.end == spectrum_end::smallest; }

  // A distance from the first value at the wanted end, outwards.
  struct place {
    double first, distance;
    double surely_beyond;  // a larger one; 0: none is known
  };

  // From a shift just beyond the end: not much farther from the first value than the values lie apart, or they look
  // alike, and not so near that the first one drowns the others.
  interval_answer solve_by_one_shift() {
    // A value of a third of their size isn't drowned by one next to the shift.
    const double near = 0.3 * size_ * std::numeric_limits<double>::epsilon() / precision();
    // Nothing lies beyond the norm of A alone, and few values of a pencil beyond twice its norm.
    const double norm = matrices_.norm(), beyond = matrices_.b ? 2 * norm : norm + near;
    // Most matrices have no negative eigenvalue. Where the first one is 0, rounding errors of the others have been
    // three times as large as estimated, so the shift keeps some more distance.
    place at = {0, !is_low() ? beyond : adds_up_to_zero() ? 10 * near : 0, 0};
    for (int shifts = 0; shifts < 12; ++shifts) {
      if (!factor_.make_beyond(is_low() ? at.first - at.distance : at.first + at.distance, *search_.end)) {
        at.distance = at.surely_beyond > 0 ? std::sqrt(at.distance * at.surely_beyond)
                                           : std::max(1000 * at.distance, near);
        continue;
      }
      const double tried = at.distance;
      const interval_answer done = solve_from_shift(at);
      if (done != interval_answer::not_converged || at.distance == tried) return done;
    }
    return interval_answer::not_converged;
  }

  // Whether the rows of A do so, as those of a graph and of a body that nothing holds: it's singular then.
  bool adds_up_to_zero() const {
    const int64_t n = matrices_.order();
    const workspace<double> ones = workspace<double>::filled(n, 1), sums(n);
    if (!ones || !sums) return false;
    multiply(matrices_.a, 1, ones.data(), sums.data());
    return std::all_of(sums.begin(), sums.end(), [&](double sum) { return std::abs(sum) <= 10 * rounding_; });
  }

  // By the present factor. Where another place would be better, it tells that.
  interval_answer solve_from_shift(place& at) {
    const int64_t wanted = search_.found, beyond = factor_.values_above();
    inverse_run run(matrices_, factor_, std::min(matrices_.order(), 3 * wanted + 100),
                    is_low() ? spectrum_end::largest : spectrum_end::smallest);
    if (!run) return interval_answer::no_memory;
    // Rounding errors of the first value are as large as the terms of its vector.
    if (!run.reach(std::min(run.krylov.capacity(), wanted + 10))) return interval_answer::not_converged;
    run.krylov.vectors().combine(run.krylov.size(), 1, run.coefficients(0), search_.vectors);
    if (!polish({0, 1})) return interval_answer::not_converged;
    size_ = std::max(size_, matrices_.size_of_terms(search_.vectors, run.value(0)));
    rounding_ = rounding_at(0);
    // What rounding may leave in the last value, and what it does in units of that.
    const auto allowed = [&] {
      const double last = run.value(wanted - 1);
      return std::max(rounding_at(last), precision() * std::abs(last));
    };
    const auto drowned = [&] { return run.rounding(run.distance(wanted - 1)) / allowed(); };
    const auto spread = [&] {
      return run.distance(std::min(wanted, run.krylov.size() - 1)) - run.distance(0);
    };
    const auto finds_better_place = [&] {
      // From a 16th of the spread, rounding leaves 18 epsilon of it: too much for a last value that is small beside the first.
      const bool would_drown = 18 * std::numeric_limits<double>::epsilon() * spread() > allowed();
      const double now = run.distance(0), better = std::max(run.error(0), spread() / (would_drown ? 3 : 16));
      // Copies look alike from everywhere.
      if (better <= 1000 * rounding_ || std::max(now / better, better / now) <= 4) return false;
      at = {run.value(0), better, now};
      return true;
    };
    // The first steps take the last value for some ten times as large.
    const auto is_misplaced = [&] {
      return (run.distance(0) > 8 * spread() || drowned() > 30) && finds_better_place();
    };
    if (!converge(run, {}, is_misplaced)) return interval_answer::not_converged;
    if (drowned() > 1) {
      finds_better_place();
      return interval_answer::not_converged;
    }
    // One start vector finds one copy of each value at first.
    for (;;) {
      const interval_answer done = take_end(run);
      census held;
      if (done != interval_answer::success || has_all(run, beyond, held)) return done;
      if (held.count == 0 || !factor_.make_beyond(run.shift(), *search_.end) ||
          !converge(run, held, [] { return false; }))
        return interval_answer::not_converged;
    }
  }

  // How many values lie within a distance from the shift of a run.
  struct census {
    double distance = 0;
    int64_t count = 0;
  };

  // Whether a run has found all values up to the last one that is wanted, whose further copies don't matter. If not, it
  // tells how many there are, or 0 where no factor does. `beyond` lie above its shift.
  bool has_all(const inverse_run& run, int64_t beyond, census& held) {
    int64_t last = search_.found - 1;
    while (last > 0 && run.distance(last) - run.distance(last - 1) <=
                           std::max(closest * run.distance(last), 100 * rounding_))
      --last;
    if (last == 0) return true;
    const double gap = (run.distance(last) - run.distance(last - 1)) / 4, before = run.distance(last) - gap;
    mark behind;
    if (!find(is_low() ? run.shift() + before : run.shift() - before, is_low() ? -gap : gap, behind))
      return false;
    const int64_t count = std::abs(beyond - behind.above);
    if (count > last) held = {std::abs(behind.value - run.shift()), count};
    return count == last;
  }

  // Lets a run grow until all wanted pairs have converged, and those of the census unless only copies of the first value
  // are wanted.
  template <class Hopeless>
  bool converge(inverse_run& run, const census& held, const Hopeless& is_hopeless) {
    const bool is_absolute = search_.parameters[interval_parameters::absolute_residuals] != 0;
    const auto allowed = [&](int64_t i) {
      const double part = precision() / 10, size = is_absolute ? 1 : std::abs(run.value(i));
      return std::min(part * run.distance(i), std::max(part * size, rounding_));
    };
    const int64_t capacity = run.krylov.capacity();
    int64_t converged_before = -1;
    for (int64_t size = std::max(run.krylov.size(), search_.found + 10);; size += size / 16 + 2) {
      size = std::min(size, capacity);
      if (!run.reach(size)) return false;
      int64_t converged = 0, within = 0;
      while (converged < size && run.error(converged) <= allowed(converged)) ++converged;
      while (within < converged && run.distance(within) < held.distance) ++within;
      const int64_t last = search_.found - 1;
      if (converged > last && (within >= std::min(held.count, search_.found) ||
                               run.distance(last) <= (1 + closest) * run.distance(0)))
        return true;
      if (is_hopeless()) return false;
      if (size < capacity) continue;
      if (converged <= std::exchange(converged_before, converged) || !run.cut((search_.found + size) / 2))
        return false;
      size = run.krylov.size();
    }
  }

  interval_answer take_end(inverse_run& run) {
    const found_values pairs(search_.found);
    if (!pairs) return interval_answer::no_memory;
    for (int64_t i = 0; i < search_.found; ++i) pairs[i] = {run.value(i), i};
    std::sort(pairs.begin(), pairs.end());  // copies come in any order
    return take(run, pairs, 0, {0, search_.found});
  }

  // Values of a run, with their places in it.
  using found_values = workspace<std::pair<double, int64_t>>;

  // Puts pairs of a run into the places of the search, the first of them from found[begin].
  interval_answer take(inverse_run& run, const found_values& found, int64_t begin, ozr::range places) {
    const int64_t m = run.krylov.size();
    const workspace<double> chosen(m * places.size());
    if (!chosen) return interval_answer::no_memory;
    for (int64_t j = 0; j < places.size(); ++j) {
      search_.values[places.begin + j] = found[begin + j].first;
      std::copy_n(run.coefficients(found[begin + j].second), m, &chosen[j * m]);
    }
    run.krylov.vectors().combine(m, places.size(), chosen.data(),
                                 search_.vectors + places.begin * matrices_.order());
    return polish(places) ? interval_answer::success : interval_answer::not_converged;
  }

  // Finds the pairs between two marks. The first of them gets the given place; those whose places don't exist
  // aren't wanted.
  interval_answer solve(const mark& low, const mark& high, int64_t place) {
    const int64_t count = low.above - high.above;
    const ozr::range wanted = {std::max<int64_t>(place, 0), std::min(place + count, search_.found)};
    if (wanted.size() <= 0) return interval_answer::success;
    const double width = high.value - low.value,
                 largest = std::max(std::abs(low.value), std::abs(high.value));
    const bool can_be_cut = width > 200 * rounding_at(largest);
    const bool is_tight = count > most_at_once && (!can_be_cut || width < closest * largest);
    if (is_tight) {
      const interval_answer done = solve_cluster(high, width, wanted);
      if (done != interval_answer::not_converged) return done;
    }
    // Right beside a multiple value there is no factor.
    if (!factor_.make(middle_of(low.value, high.value), width, can_be_cut ? clearance() : 0))
      return is_tight ? interval_answer::factorisation_failed : solve_cluster(high, width, wanted);
    const mark middle = {factor_.shift(), factor_.values_above()};
    const int64_t smaller = std::min(low.above - middle.above, middle.above - high.above);
    const bool is_lopsided = 10 * smaller < count && width > 0.001 * largest;
    if (!can_be_cut || (count <= most_at_once && !is_lopsided)) {
      const interval_answer done = solve_slice(low, high, place, wanted);
      if (done != interval_answer::not_converged || !can_be_cut) return done;
    }
    const interval_answer done = solve(low, middle, place);
    return done == interval_answer::success ? solve(middle, high, place + low.above - middle.above) : done;
  }

  // By the present factor.
  interval_answer solve_slice(const mark& low, const mark& high, int64_t place, ozr::range wanted) {
    const int64_t count = low.above - high.above, capacity = std::min(matrices_.order(), 4 * count + 60);
    const double largest = std::max(std::abs(low.value), std::abs(high.value));
    inverse_run run(matrices_, factor_, capacity, spectrum_end::smallest);
    found_values found(capacity);
    if (!run || !found) return interval_answer::no_memory;
    for (int64_t size = 3 * count / 2 + 20;; size += count / 4 + 10) {
      size = std::min(size, capacity);
      if (!run.reach(size)) return interval_answer::not_converged;
      // Ten times as much often passes the judge.
      if (run.rounding(std::max(high.value - factor_.shift(), factor_.shift() - low.value)) >
          10 * rounding_at(largest))
        return interval_answer::not_converged;
      int64_t converged = 0, others = 0;
      for (int64_t i = 0; i < size; ++i) {
        const double value = run.value(i);
        if (!(value > low.value && value <= high.value)) continue;
        run.has_converged(i) ? found[converged++] = {value, i}, 0 : ++others;
      }
      if (converged == count) break;
      // Where few have come near by now, the slice is too wide for its shift.
      if (converged > count || size == capacity || 2 * (converged + others) < count)
        return interval_answer::not_converged;
      if (others == 0 && run.krylov.start_anew() != status::success) return interval_answer::not_converged;
    }
    std::sort(&found[0], &found[count]);
    const interval_answer done = take(run, found, wanted.begin - place, wanted);
    if (done != interval_answer::success) return done;
    interval_search<double> slice = part_of_search(wanted);
    return judge(matrices_, size_, slice);
  }

  interval_search<double> part_of_search(ozr::range places) const {
    interval_search<double> part = search_;
    part.subspace = part.found = places.size();
    part.values += places.begin;
    part.residuals += places.begin;
    part.vectors += places.begin * matrices_.order();
    return part;
  }

  // Finds copies of a multiple value below a mark. Each random vector has something of all, so as many as are
  // wanted will do.
  interval_answer solve_cluster(const mark& high, double width, ozr::range wanted) {
    // From nearby, rounding errors would make one copy larger than the others.
    const double distance = 10 * std::max(width, rounding_);
    if (!factor_.make(high.value + distance, distance)) return interval_answer::factorisation_failed;
    const int64_t n = matrices_.order(), m = wanted.size();
    interval_search<double> cluster = part_of_search(wanted);
    double* const x = cluster.vectors;
    const workspace<double> ax(n * m), bx(matrices_.b ? n * m : 0), projected(m * m);
    if (!ax || !bx || !projected) return interval_answer::no_memory;
    fill_with_noise(x, n * m);
    interval_answer judged = interval_answer::not_converged;
    // So near to many copies, small pivots may cost solutions too many digits. Accurate ones go on from there.
    for (const bool accurately : {false, true}) {
      for (int round = 0; round < 2; ++round) {
        if (!polish(wanted, accurately) || !polish(wanted, accurately)) return interval_answer::not_converged;
        if (!orthonormalise(n, m, x)) return interval_answer::no_memory;
      }
      multiply(matrices_.a, m, x, ax.data());
      if (matrices_.b) multiply(*matrices_.b, m, x, bx.data());
      const interval_answer done =
          take_ritz_pairs(cluster, n, x, ax.data(), projected.data(), matrices_.b ? bx.data() : nullptr);
      // Where they aren't copies, values beyond the mark may lie nearer to the shift.
      const bool are_inside =
          done == interval_answer::success && cluster.values[m - 1] <= high.value + 10 * rounding_;
      if (!are_inside) return interval_answer::not_converged;
      judged = judge(matrices_, size_, cluster);
      if (judged != interval_answer::not_converged) break;
    }
    return judged;
  }

  // Applies the present inverse once more. That takes away what rounding has left of eigenvectors far off.
  bool polish(ozr::range pairs, bool accurately = false) {
    const int64_t n = matrices_.order();
    const workspace<double> polished(n * pairs.size()), product(matrices_.b ? polished.size() : 0);
    double* const x = search_.vectors + pairs.begin * n;
    if (!polished || !product) return false;
    const auto weighted = [&](const double* vectors) -> const double* {
      if (!matrices_.b) return vectors;
      multiply(*matrices_.b, pairs.size(), vectors, product.data());
      return product.data();
    };
    if (!factor_.solve(weighted(x), polished.data(), pairs.size(), accurately)) return false;
    const double* const bx = weighted(polished.data());
    for (int64_t j = 0; j < pairs.size(); ++j) {
      const double* const from = &polished[j * n];
      const double length = core::nrm2(n, from, 1);
      double* const to = x + j * n;
      std::transform(from, from + n, to, [=](double element) { return element / length; });
      // The squares of an inverse may leave the range.
      if (matrices_.b) core::scal(n, 1 / std::sqrt(core::dot(n, to, 1, bx + j * n, 1) / length), to, 1);
    }
    return true;
  }

  const pencil& matrices_;
  shifted_factor& factor_;
  interval_search<double>& search_;
  double size_ = 0, rounding_ = 0;  // of the values, and of a factor
};

// For the exported solvers, whose callers have no other way.
template <class T>
interval_answer solve(const triangle_view<T>& a, const std::optional<triangle_view<T>>& b,
                      interval_search<T>& search) {
  const int64_t n = a.lines;
  if (!is_valid(search, n)) return interval_answer::invalid;
  workspace<double> a_values, b_values;
  const auto wide_a = in_double(a, a_values), wide_b = b ? in_double(*b, b_values) : std::nullopt;
  if (!wide_a || (b && !wide_b)) return interval_answer::no_memory;
  const pencil matrices = {*wide_a, wide_b};
  shifted_factor factor(matrices);
  const bool may_be_dense = dense_solution_time<T>(n) < never, is_small = may_be_dense && n <= small_order;
  search_pencil(matrices, is_small ? nullptr : &factor, search);
  const bool is_hard = search.answer == interval_answer::factorisation_failed ||
                       search.answer == interval_answer::not_converged;
  if (is_hard && may_be_dense) search_pencil(matrices, is_small ? &factor : nullptr, search);
  return search.answer;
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

template <>
void search_pencil(const pencil& matrices, shifted_factor* factor, interval_search<double>& search) {
  search.answer = factor ? slicer(matrices, *factor, search).run() : solve_densely(matrices, search);
  if (search.answer != interval_answer::success) return;
  keep_inside(search, matrices.order(), search.found, search.vectors);
  if (search.found == 0) search.answer = interval_answer::none_found;
}

template <>
void search_pencil(const pencil& matrices, shifted_factor* factor, interval_search<float>& search) {
  const int64_t n = matrices.order(), m = search.subspace;
  const workspace<double> values(m), vectors(n * m), residuals(m);
  interval_search<double> found = {.parameters = search.parameters,
                                   .low = search.low,
                                   .high = search.high,
                                   .subspace = m,
                                   .values = values.data(),
                                   .vectors = vectors.data(),
                                   .residuals = residuals.data(),
                                   .answer = interval_answer::no_memory,
                                   .end = search.end};
  using enum interval_parameters::position;
  found.parameters[double_tolerance] = search.parameters[single_tolerance];
  if (values && vectors && residuals) search_pencil(matrices, factor, found);
  search.answer = found.answer;
  search.found = found.found;
  if (found.answer != interval_answer::success) return;
  std::copy_n(found.values, found.found, search.values);
  std::copy_n(found.vectors, n * found.found, search.vectors);
  // The residuals are those of what the caller gets.
  std::copy_n(search.vectors, n * found.found, found.vectors);
  if (!measure(matrices, found)) search.answer = interval_answer::no_memory;
  for (int64_t j = 0; j < found.found; ++j)
    search.residuals[j] = static_cast<float>(reported_residual(found, j));
}

}  // namespace ozr::eigen

extern "C" OZR_API void ozr_feast_feastinit(ozr::eigen::interval_parameters* parameters) {
  *parameters = ozr::eigen::default_interval_parameters();
}

#define OZR_EXPORT(p, T)                                                                                    \
  extern "C" OZR_API void ozr_feast_##p##feast_scsrev(const char* uplo, const int64_t* n, const T* a,       \
                                                      const int64_t* a_row_start,                           \
                                                      const int64_t* a_col_index, OZR_INTERVAL_SEARCH(T)) { \
    using namespace ozr::eigen;                                                                             \
    with_search(*uplo, OZR_SEARCH_ARGUMENTS, [&](auto& search) {                                            \
      return solve<T>(view_triangle(*n, a_row_start, a_col_index, a), {}, search);                          \
    });                                                                                                     \
  }                                                                                                         \
  extern "C" OZR_API void ozr_feast_##p##feast_scsrgv(                                                      \
      const char* uplo, const int64_t* n, const T* a, const int64_t* a_row_start,                           \
      const int64_t* a_col_index, const T* b, const int64_t* b_row_start, const int64_t* b_col_index,       \
      OZR_INTERVAL_SEARCH(T)) {                                                                             \
    using namespace ozr::eigen;                                                                             \
    with_search(*uplo, OZR_SEARCH_ARGUMENTS, [&](auto& search) {                                            \
      return solve<T>(view_triangle(*n, a_row_start, a_col_index, a),                                       \
                      view_triangle(*n, b_row_start, b_col_index, b), search);                              \
    });                                                                                                     \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT)
