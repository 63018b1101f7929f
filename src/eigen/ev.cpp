// Eigenvalues of a symmetric matrix, and of a pencil whose B is factorised once. The interval method works
// on upper triangles.
#include <algorithm>
#include <limits>

#include "platform/os/resources.h"
#include "src/eigen/call.h"
#include "src/eigen/interval.h"
#include "src/eigen/krylov_schur.h"
#include "src/eigen/pencil_operator.h"
#include "src/sparse/convert.h"

namespace ozr::eigen {
namespace {

// The matrix as the interval method and the direct solver read it: a general one by its upper triangle.
template <class T, class I>
described_matrix<T, I> by_triangle(described_matrix<T, I> matrix) {
  if (matrix.codes.type == OZR_SPARSE_GENERAL) matrix.codes = by_upper_triangle;
  return matrix;
}

// Reads the caller's arrays as they are: a conversion could answer from copies of older values.
template <class T, class I>
status extract_triangle(const described_matrix<T, I>& matrix, upper_triangle<T>& result) {
  using sparse::fill_mode;
  const sparse::descriptor how = by_triangle(matrix).how();
  const sparse::operand<T, I> a(matrix.handle->format, *matrix.handle->storage);
  if (how.type != sparse::matrix_type::symmetric ||
      (how.fill != fill_mode::lower && how.fill != fill_mode::upper) || a.is_pattern()) {
    return status::unsupported;
  }
  const bool is_unit = how.diagonal == sparse::diagonal_kind::unit;
  const bool gathered = result.gather(matrix.shape().rows, [&](const auto& add) {
    std::int64_t row = 0;
    sparse::cut_blocks<I>(
        a, a.block_size,
        [&](std::int64_t position, std::int64_t r, std::int64_t c, std::int64_t column) {
          const bool counts = column == row ? !is_unit : (column < row) == (how.fill == fill_mode::lower);
          if (counts)
            add(std::min(row, column), std::max(row, column),
                a.values[position * a.entry_size + a.steps().at(r, c)]);
        },
        [&] {
          if (is_unit) add(row, row, 1);
          ++row;
        });
  });
  return gathered ? status::success : status::no_memory;
}

template <class T>
outcome by_interval(linear_operator<T>& op, const pencil<T>& matrices, const request<T>& asked,
                    const interval_parameters& parameters = default_interval_parameters()) {
  // Inertia tells nothing about a pencil whose B is indefinite.
  if (op.symmetric_in() == symmetry::none) return status::failed;
  const std::optional<interval> spectrum = bound_spectrum(op);
  if (!spectrum) return status::failed;
  return search_interval(asked, op.order, {*spectrum, spectrum->widened(1.1)}, asked.wanted, parameters,
                         [&](interval_search<T>& search) {
                           search.end = asked.end;
                           search_by_slices(matrices, search);
                         });
}

// Makes A ready for a method: its products, and for the interval method its triangle.
template <class T, class I>
class prepared_matrix {
 public:
  prepared_matrix(const described_matrix<T, I>& a, method chosen)
      : op(chosen == method::interval ? by_triangle(a) : a) {
    if (chosen == method::interval) done = extract_triangle(a, triangle);
    if (done == status::success) done = op.prepare(products_of(chosen));
  }

  matrix_operator<T, I> op;
  upper_triangle<T> triangle;
  status done = status::success;
};

// The interval method, for Krylov-Schur runs on values that lie too close together beside the width of the spectrum.
template <class T, class I>
class by_factors final : public way_out<T> {
 public:
  // B is null where there is none.
  by_factors(const described_matrix<T, I>& a, const upper_triangle<T>* b, linear_operator<T>& op,
             const request<T>& asked)
      : a_(a), b_(b), op_(op), asked_(asked) {}

  bool is_cheaper_than(work_time spent) override {
    return spent >= factorisations * analysis_time(op_.order) && spent >= price();
  }

  outcome take(const request<T>& asked) override {
    if (price() == unavailable) return status::failed;
    interval_parameters parameters = default_interval_parameters();
    parameters[interval_parameters::absolute_residuals] = asked.with.absolute;
    return by_interval<T>(op_, matrices(), asked, parameters);
  }

 private:
  static constexpr work_time unavailable{std::numeric_limits<double>::infinity()};
  static constexpr double factorisations = 50;  // that the interval method makes for a few values
  static constexpr work_time analysis_time(std::int64_t rows) {
    return work_time(3 * static_cast<double>(rows));
  }

  pencil<T> matrices() const { return {triangle_.view(), b_ ? std::optional(b_->view()) : std::nullopt}; }

  work_time price() {
    if (!price_) price_ = find_price();
    return *price_;
  }

  work_time find_price() {
    const bool is_allowed = asked_.with.iteration_limit >= default_restarts;
    upper_triangle<T> shifted;
    direct_factor<T> factor;
    if (!is_allowed || op_.symmetric_in() == symmetry::none ||
        extract_triangle(a_, triangle_) != status::success || !matrices().shifted(T{1}, shifted))
      return unavailable;
    const auto figures = factor.figures(shifted.view());
    if (!figures) return unavailable;
    const std::int64_t elements = 2 * figures->factor_entries + 4 * asked_.wanted * op_.order;
    if (elements * static_cast<std::int64_t>(sizeof(T)) > os::free_memory()) return unavailable;
    const auto multiplications = static_cast<std::int64_t>(figures->operations / 2);
    return factorisations * (analysis_time(op_.order) + product_time<T>(multiplications)) +
           3 * asked_.wanted * transfer_time<T>(8 * figures->factor_entries);
  }

  described_matrix<T, I> a_;
  const upper_triangle<T>* b_;
  linear_operator<T>& op_;
  const request<T>& asked_;
  upper_triangle<T> triangle_;
  std::optional<work_time> price_;
};

template <class T, class I>
status ev(const call<T, I>& arguments) {
  if (const status checked = arguments.check(arguments.a, shapes::square); checked != status::success)
    return checked;
  return arguments.run(arguments.a.shape().rows, [&](const request<T>& asked) -> outcome {
    const method chosen = arguments.chosen_method();
    prepared_matrix<T, I> a(arguments.a, chosen);
    if (a.done != status::success) return a.done;
    if (chosen == method::krylov_schur) {
      by_factors<T, I> other(arguments.a, nullptr, a.op, asked);
      return krylov_schur<T>(a.op, asked, &other);
    }
    return by_interval<T>(a.op, {a.triangle.view(), {}}, asked);
  });
}

template <class T, class I>
status gv(call<T, I> arguments, const described_matrix<T, I>& b_matrix) {
  if (const status checked = arguments.check(b_matrix, shapes::square); checked != status::success)
    return checked;
  const std::int64_t n = b_matrix.shape().rows;
  upper_triangle<T> b;
  direct_factor<T> factor;
  if (const status done = extract_triangle(b_matrix, b); done != status::success) return done;
  if (n > 0 && !factor.factorise(b.view())) return status::unsupported;
  arguments.a.layout = sparse::dense_layout::column_major;
  return arguments.run(n, [&](const request<T>& asked) -> outcome {
    const method chosen = arguments.chosen_method();
    prepared_matrix<T, I> a(arguments.a, chosen);
    if (a.done != status::success) return a.done;
    pencil_operator<T> op(a.op, b, factor);
    if (const status done = op.prepare(); done != status::success) return done;
    if (chosen == method::krylov_schur) {
      by_factors<T, I> other(arguments.a, &b, op, asked);
      return krylov_schur<T>(op, asked, &other);
    }
    return by_interval<T>(op, {a.triangle.view(), b.view()}, asked);
  });
}

}  // namespace
}  // namespace ozr::eigen

#define OZR_EXPORT(p, T, w, I)                                                                               \
  int ozr_sparse_##p##_ev_##w(const char* which, I* parameters, ozr_sparse_matrix_##w* a,                    \
                              ozr_sparse_descriptor a_descriptor, I wanted, I* found, T* values, T* vectors, \
                              T* residuals) {                                                                \
    return static_cast<int>(ozr::eigen::ev<T, I>(                                                            \
        {which, parameters, {a, a_descriptor}, wanted, found, values, vectors, residuals}));                 \
  }                                                                                                          \
  int ozr_sparse_##p##_gv_##w(const char* which, I* parameters, ozr_sparse_matrix_##w* a,                    \
                              ozr_sparse_descriptor a_descriptor, ozr_sparse_matrix_##w* b,                  \
                              ozr_sparse_descriptor b_descriptor, I wanted, I* found, T* values, T* vectors, \
                              T* residuals) {                                                                \
    return static_cast<int>(ozr::eigen::gv<T, I>(                                                            \
        {which, parameters, {a, a_descriptor}, wanted, found, values, vectors, residuals},                   \
        {b, b_descriptor}));                                                                                 \
  }
OZR_FOR_REAL_SPARSE(OZR_EXPORT)
