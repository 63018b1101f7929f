// All eigenpairs of A x = value B x in an interval, for a positive definite B. Small problems are solved as
// dense ones. For the others the filter is an integral over a circle through the ends of the interval, by the
// midpoint rule: each point of its upper half costs a complex factorisation.
#include <numbers>

#include "common/core/tuning.h"
#include "src/eigen/direct_factor.h"
#include "src/eigen/subspace.h"
#include "src/tembrix/door/instance.h"

namespace ozr::eigen {
namespace {

// The first is the default for callers who set nothing. The second caps what they may ask for,
// since the filter holds an array of that many factors.
constexpr int64_t usual_points = 16, most_points = 64;

// Y := A X
template <class T>
void multiply(const triangle_view<T>& a, int64_t columns, const T* x, T* y) {
  // Y is cleared before X is read, so the two must not overlap.
  std::fill_n(y, a.lines * columns, T{0});
  for (int64_t j = 0; j < columns; ++j, x += a.lines, y += a.lines) {
    for_each_entry(a, [=](int64_t row, int64_t column, T value) {
      y[row] += value * x[column];
      // Only one triangle is stored, so an entry off the diagonal also acts in its mirrored place.
      // Without the test a diagonal entry would count twice.
      if (row != column) y[column] += value * x[row];
    });
  }
}

template <class T>
T largest_entry(const triangle_view<T>& a) {
  T largest = 0;
  for_each_entry(a, [&](int64_t, int64_t, T value) { largest = std::max(largest, std::abs(value)); });
  return largest;
}

// A X and B X for the vectors X of a search. Without a B the second is X itself.
template <class T>
class products {
 public:
  products(const pencil<T>& matrices, const interval_search<T>& search)
      : matrices_(matrices),
        x_(search.vectors),
        ax_(matrices.order() * search.subspace),
        bx_(matrices.b ? ax_.size() : 0) {}

  // Without a B, bx_ has size 0, and this relies on such a workspace testing true.
  explicit operator bool() const { return ax_ && bx_; }
  T* ax() const { return ax_.data(); }
  T* bx() const { return matrices_.b ? bx_.data() : x_; }

  void form(int64_t columns) {
    multiply(matrices_.a, columns, x_, ax());
    if (matrices_.b) multiply(*matrices_.b, columns, x_, bx());
  }

 private:
  const pencil<T>& matrices_;
  T* x_;
  workspace<T> ax_, bx_;
};

template <class T>
workspace<T> as_dense(const triangle_view<T>& a) {
  // Entries are added by columns: for n = 3, row 0 of column 2 is element 2 * 3 + 0 = 6. Entries
  // stored twice add up, as they do in multiply. The mirrored places stay zero. The result tests
  // false when memory is refused.
  workspace<T> dense = workspace<T>::zeroed(a.lines * a.lines);
  if (dense)
    for_each_entry(a, [&](int64_t row, int64_t column, T value) { dense[column * a.lines + row] += value; });
  return dense;
}

template <class T>
interval_answer solve_dense(const pencil<T>& matrices, interval_search<T>& search) {
  const int64_t n = matrices.order();
  const workspace<T> a = as_dense(matrices.a), b = matrices.b ? as_dense(*matrices.b) : workspace<T>(),
                     values(n);
  products<T> made(matrices, search);
  if (!a || (matrices.b && !b) || !values || !made) return interval_answer::no_memory;
  // The eigenvectors replace the matrix in a, so the products for the residuals come from the
  // sparse matrices later.
  const interval_answer solved = answer_of(dense_eigenpairs(n, a.data(), values.data(), b.data()));
  if (solved != interval_answer::success) return solved;
  const ozr::range found = inside(search, values.data(), n);
  if (found.empty()) return interval_answer::none_found;
  // The caller's arrays have room for subspace pairs, so this test must come before the copies.
  if (found.size() > search.subspace) return interval_answer::subspace_too_small;
  std::copy_n(&values[found.begin], found.size(), search.values);
  std::copy_n(&a[found.begin * n], found.size() * n, search.vectors);
  made.form(found.size());
  measure_residuals(search, n, found.size(), made.ax(), made.bx());
  keep_inside(search, n, found.size(), search.vectors);
  return interval_answer::success;
}

template <class T>
class contour_filter {
  using complex = std::complex<T>;

 public:
  contour_filter(const pencil<T>& matrices, const interval_search<T>& search)
      : matrices_(matrices),
        points_(std::clamp<int64_t>(search.parameters[interval_parameters::contour_points], 1, most_points)),
        centre_((double{search.low} + search.high) / 2),
        radius_((double{search.high} - search.low) / 2),
        sides_(matrices.order() * std::min(search.subspace, solved_at_once)),
        solutions_(sides_.size()) {}

  explicit operator bool() const { return sides_ && solutions_; }

  // What the filter makes of an eigenvector.
  T gain(T value) const {
    return static_cast<T>(1 / (1 + std::pow((value - centre_) / radius_, 2 * points_)));
  }

  // Y := sum over the points z = centre + radius e^(i t) of radius / points Re[e^(i t) inv(z B - A) B X]
  interval_answer apply(int64_t columns, const T* bx, T* y) {
    const int64_t n = matrices_.order();
    std::fill_n(y, n * columns, T{0});
    for (int64_t point = 0; point < points_; ++point) {
      // The half step keeps the points off the real axis, where the eigenvalues are, so no A - z B
      // is singular. With 16 points the first angle is pi / 32.
      const std::complex<double> spoke = std::polar(radius_, (point + 0.5) * std::numbers::pi / points_);
      const complex weight(-spoke / static_cast<double>(points_));  // the factor is that of A - z B
      direct_factor<complex>& factor = factors_[point];
      if (point >= kept_) {
        upper_triangle<complex> shifted;
        if (!matrices_.shifted(complex(centre_ + spoke), shifted)) return interval_answer::no_memory;
        if (!factor.factorise(shifted.view())) return interval_answer::factorisation_failed;
        // The kept factors are the first ones without a gap, and each is taken to be as large as
        // this one. At 1 GiB each and a limit of 4 GiB, points 0 to 3 are kept and the others are
        // factorised anew in each round.
        if (point == kept_ &&
            (kept_ + 1) * bytes_of(factor) <= core::tuned("kept contour factor bytes", int64_t{4} << 30))
          ++kept_;
      }
      // 300 columns go as 128, 128 and 44. The copy below also turns the real columns into complex
      // ones.
      for (int64_t first = 0; first < columns; first += solved_at_once) {
        const int64_t count = std::min(solved_at_once, columns - first);
        std::copy_n(bx + first * n, count * n, sides_.data());
        if (!factor.solve(sides_.data(), solutions_.data(), count))
          return interval_answer::factorisation_failed;
        for (int64_t i = 0; i < count * n; ++i) y[first * n + i] += (weight * solutions_[i]).real();
      }
      // At most one factor beyond the kept ones is held at a time.
      if (point >= kept_) factor.release();
    }
    return interval_answer::success;
  }

 private:
  // Enough columns for the speed of matrix products, and few enough for complex copies of them.
  static constexpr int64_t solved_at_once = 128;

  // Reads the handle's owner, so it is called only once factorise has succeeded.
  static int64_t bytes_of(const direct_factor<complex>& factor) {
    const auto& handle = *static_cast<const ozr::tembrix::pds_handle<int64_t>*>(factor.handle());
    return tembrix::door::owner_of<tembrix::door::handle_owner>(handle)->factor_bytes();
  }

  const pencil<T>& matrices_;
  int64_t points_;
  double centre_, radius_;
  workspace<complex> sides_, solutions_;
  // Kept factors stay valid because the matrices and the circle do not change during the life of a
  // filter.
  direct_factor<complex> factors_[most_points];
  int64_t kept_ = 0;  // factors of the first points, which later rounds use again
};

// What the rounding errors of the residuals are relative to.
template <class T>
T residual_scale(const pencil<T>& matrices, const interval_search<T>& search, const T* bx) {
  const int64_t n = matrices.order();
  T stretch = 0;
  for (int64_t j = 0; j < search.subspace; ++j) {
    stretch = std::max(stretch, core::nrm2(n, search.vectors + j * n, 1) / core::nrm2(n, bx + j * n, 1));
  }
  const T value = std::max(std::abs(search.low), std::abs(search.high));
  return stretch * (largest_entry(matrices.a) + value * (matrices.b ? largest_entry(*matrices.b) : 1));
}

template <class T>
interval_answer solve_by_contour(const pencil<T>& matrices, interval_search<T>& search) {
  const int64_t n = matrices.order(), m = search.subspace;
  T* const x = search.vectors;
  contour_filter<T> filter(matrices, search);
  products<T> made(matrices, search);
  const workspace<T> projected_a(m * m), projected_b(m * m), gains(m);
  if (!filter || !made || !projected_a || !projected_b || !gains) return interval_answer::no_memory;
  fill_with_noise(x, n * m);
  // The first round already needs B X.
  made.form(m);
  for (search.round = 0;;) {
    // The filter cannot write to x, which is its input when there is no B. The space of A X is
    // free, since form fills it again below.
    T* const filtered = made.ax();
    if (const interval_answer done = filter.apply(m, made.bx(), filtered); done != interval_answer::success)
      return done;
    std::copy_n(filtered, n * m, x);
    if (!orthonormalise(n, m, x)) return interval_answer::no_memory;
    // Filtering and orthonormalising changed x, so the old products no longer belong to it.
    made.form(m);
    const interval_answer taken =
        take_ritz_pairs(search, n, x, made.ax(), made.bx(), projected_a.data(), projected_b.data());
    if (taken != interval_answer::success) return taken;
    // The gains belong to the new Ritz values, so they are worked out again in each round.
    std::transform(search.values, search.values + m, gains.begin(),
                   [&](T value) { return filter.gain(value); });
    if (const auto verdict =
            judge_round(search, n, gains.data(), residual_scale(matrices, search, made.bx()))) {
      keep_inside(search, n, m, x);
      return *verdict;
    }
  }
}

template <class T>
interval_answer solve(const pencil<T>& matrices, interval_search<T>& search) {
  // Both methods size their memory and copies by the subspace, so the check comes first.
  if (!is_valid(search, matrices.order())) return interval_answer::invalid;
  const bool is_small = matrices.order() <= core::tuned("dense eigenproblem order", 1000);
  return is_small ? solve_dense(matrices, search) : solve_by_contour(matrices, search);
}

}  // namespace

// Positions not named here keep what the constructor gives them.
interval_parameters default_interval_parameters() {
  using enum interval_parameters::position;
  interval_parameters defaults;
  defaults[contour_points] = usual_points;
  defaults[double_tolerance] = 12;
  defaults[single_tolerance] = 5;
  defaults[round_limit] = 20;
  return defaults;
}

template <class T>
void search_by_contour(const pencil<T>& matrices, interval_search<T>& search) {
  search.answer = solve(matrices, search);
}
// The template is defined in this source file, so callers elsewhere can link only to the types
// instantiated here.
template void search_by_contour(const pencil<float>&, interval_search<float>&);
template void search_by_contour(const pencil<double>&, interval_search<double>&);

}  // namespace ozr::eigen

// Overwrites the whole set, so a caller changes single parameters after this call.
extern "C" OZR_API void ozr_feast_feastinit(ozr::eigen::interval_parameters* parameters) {
  *parameters = ozr::eigen::default_interval_parameters();
}

// Both functions differ only in the second matrix of the pencil, which the first leaves empty.
// They return nothing: the answer of solve goes to with_search.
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
