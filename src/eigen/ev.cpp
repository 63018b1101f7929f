// Eigenvalues of a symmetric matrix, and of a pencil whose B is factorised once. Krylov-Schur reads all of a general
// matrix, the direct ways its upper triangle.
#include <algorithm>
#include <cmath>
#include <limits>

#include "src/eigen/call.h"
#include "src/eigen/direct.h"
#include "src/eigen/krylov.h"
#include "src/eigen/pencil_operator.h"

namespace ozr::eigen {
namespace {

// The matrix as the interval method and the direct solver read it: a general one by its upper triangle.
template <class T, class I>
described_matrix<T, I> by_triangle(described_matrix<T, I> matrix) {
  // Works on its own copy, so the caller keeps the original codes; check_symmetry needs those to
  // see that a matrix is general.
  if (matrix.codes.type == OZR_SPARSE_GENERAL) matrix.codes = by_upper_triangle;
  return matrix;
}

// The triangles of a general matrix must agree up to rounding errors, and so must its products with a random vector
// from both sides. Who reads just the upper one needs no other.
template <class T, class I>
status check_symmetry(const described_matrix<T, I>& matrix, bool needs_both) {
  // Of any other type just one reading of the entries exists, so no two triangles could disagree.
  if (matrix.codes.type != OZR_SPARSE_GENERAL) return status::success;
  const std::int64_t n = matrix.shape().rows;
  workspace<T> x(n), difference = workspace<T>::zeroed(n), size = workspace<T>::zeroed(n);
  if (!x || !difference || !size) return status::no_memory;
  // The seed is fixed, so the same matrix gets the same verdict at every call.
  random_source({core::distribution::uniform, {1, 2, 3, 5}}).fill(x.data(), n);
  bool has_both = needs_both;
  for_each_element(
      matrix,
      [&](std::int64_t row, std::int64_t column, T value) {
        // Sums up A x - A^T x in one pass. Entries of 3 at (0, 1) and (1, 0) add 3 x[1] and -3
        // x[1] to difference[0], which cancel; without the second one, 3 x[1] stays. The diagonal
        // cancels itself.
        difference[row] += value * x[column];
        difference[column] -= value * x[row];
        size[row] += std::abs(value);
        // A stored zero below the diagonal doesn't make a lower triangle, so an upper one padded
        // with zeros still counts as alone.
        has_both |= column < row && value != 0;
      },
      [](std::int64_t) {});
  // The largest row sum of absolute values sets the scale for rounding errors. An empty matrix has
  // no largest element to read, hence the 0.
  const T norm = n > 0 ? *std::max_element(size.begin(), size.end()) : 0;
  const bool is_symmetric = std::all_of(difference.begin(), difference.end(), [=](T part) {
    return std::abs(part) <= 100 * std::numeric_limits<T>::epsilon() * norm;
  });
  // A lone upper triangle differs from its transpose as a matter of course, so the difference
  // counts only where both triangles are there or needed.
  return is_symmetric || !has_both ? status::success : status::failed;
}

template <class T, class I>
bool tells_triangle(const described_matrix<T, I>& matrix) {
  // A general matrix is judged by the codes it would be read with. A pattern has no values to hand
  // out, whatever its codes.
  const ozr_sparse_descriptor codes = by_triangle(matrix).codes;
  return codes.type == OZR_SPARSE_SYMMETRIC &&
         (codes.fill == OZR_SPARSE_LOWER || codes.fill == OZR_SPARSE_UPPER) &&
         !sparse::operand<T, I>(matrix.handle->format, *matrix.handle->storage).is_pattern();
}

template <class T, class I, class R>
status extract_triangle(const described_matrix<T, I>& matrix, upper_triangle<R>& result) {
  // For A, this answer makes direct_way multiply out the matrix with unit vectors before a dense
  // solution; for B, it ends gv.
  if (!tells_triangle(matrix)) return status::unsupported;
  const sparse::descriptor how = by_triangle(matrix).how();
  const bool is_unit = how.diagonal == sparse::diagonal_kind::unit;
  return result.gather(matrix.shape().rows, [&](const auto& add) {
    for_each_element(
        matrix,
        [&](std::int64_t row, std::int64_t column, T value) {
          // Keeps the triangle that the descriptor names and mirrors a lower one: its entry (5, 2)
          // is added as (2, 5), while a stray (2, 5) is dropped. With a unit diagonal, stored
          // diagonal entries are skipped and the 1 of each row is added below instead, or they
          // would count twice.
          const bool counts =
              column == row ? !is_unit : (column < row) == (how.fill == sparse::fill_mode::lower);
          if (counts) add(std::min(row, column), std::max(row, column), value);
        },
        [&](std::int64_t row) {
          if (is_unit) add(row, row, 1);
        });
  });
}

// The problem of ev, or that of gv with a B and its factor.
template <class T, class I>
status solve(const call<T, I>& arguments, upper_triangle<T>* b = nullptr,
             direct_factor<T>* factor = nullptr) {
  return arguments.run(arguments.a.shape().rows, [&](request<T> asked) -> outcome {
    const method chosen = arguments.chosen_method();
    const bool is_interval = chosen == method::interval;
    const described_matrix<T, I> matrix = is_interval ? by_triangle(arguments.a) : arguments.a;
    if (is_interval && !tells_triangle(matrix)) return status::unsupported;
    // Asks about the matrix as it was passed, since by_triangle has already made `matrix` pass for
    // symmetric. The interval method reads the upper triangle alone, so only the other methods
    // insist on both.
    if (const status done = check_symmetry(arguments.a, !is_interval); done != status::success) return done;
    matrix_operator<T, I> a(matrix);
    if (const status done = a.prepare(); done != status::success) return done;
    // Declared out here because `op` and `direct` refer to it until the end. `b` and `factor` are
    // null together or not at all.
    std::optional<pencil_operator<T>> weighted;
    if (b) {
      if (const status done = weighted.emplace(a, *b, *factor).prepare(); done != status::success)
        return done;
    }
    linear_operator<T>& op = b ? static_cast<linear_operator<T>&>(*weighted) : a;
    // The triangle is extracted only when direct_way first needs entries, so a run that gets by
    // with products doesn't pay for it.
    direct_way<T> direct(
        op, [&matrix](upper_triangle<double>& triangle) { return extract_triangle(matrix, triangle); }, b,
        factor);
    if (!is_interval) return krylov_schur<T>(op, asked, &direct);
    // The interval method reports residuals relative to their eigenvalues, whatever was asked.
    // Without a time limit in the call below, only the order and the free memory can rule out a
    // dense solution.
    asked.with.absolute = false;
    return direct.take(asked);
  });
}

template <class T, class I>
status ev(const call<T, I>& arguments) {
  const status checked = arguments.check(arguments.a, shapes::square);
  return checked == status::success ? solve(arguments) : checked;
}

template <class T, class I>
status gv(const call<T, I>& arguments, const described_matrix<T, I>& b_matrix) {
  if (const status checked = arguments.check(b_matrix, shapes::square); checked != status::success)
    return checked;
  upper_triangle<T> b;
  direct_factor<T> factor;
  if (const status done = extract_triangle(b_matrix, b); done != status::success) return done;
  // Only the upper triangle of a general B has been read, so one that stores no other is accepted.
  if (const status done = check_symmetry(b_matrix, false); done != status::success) return done;
  const auto factorise = [&] {
    // The cheap analysis by pattern is enough for a definite B. With 3 positive pivots out of 4,
    // or with replaced ones, the rows are paired by value instead, and that factor may be
    // indefinite.
    return (factor.factorise_alike(b.view()) && factor.is_definite()) || factor.factorise_anew(b.view());
  };
  // An empty B needs no factor. The memory flag stays set once either attempt has raised it, so a
  // refusal in the first is reported even if the second fails otherwise.
  if (b_matrix.shape().rows > 0 && !factorise())
    return factor.lacked_memory() ? status::no_memory : status::unsupported;
  // Both locals are passed by address and must live until solve returns.
  return solve(arguments, &b, &factor);
}

}  // namespace
}  // namespace ozr::eigen

// Defines the ev and gv entry points for one value type T and one integer type I; p and w only
// form the names. The braces fill the fields of `call` by position, so their order must follow
// that struct.
#define OZR_EXPORT(p, T, w, I)                                                                               \
  int ozr_sparse_##p##_ev_##w(const char* which, I* parameters, ozr_sparse_matrix_##w* a,                    \
                              ozr_sparse_descriptor a_descriptor, I wanted, I* found, T* values, T* vectors, \
                              T* residuals) {                                                                \
    return ozr::eigen::answer_of([&] {                                                                       \
      return ozr::eigen::ev<T, I>(                                                                           \
          {which, parameters, {a, a_descriptor}, wanted, found, values, vectors, residuals});                \
    });                                                                                                      \
  }                                                                                                          \
  int ozr_sparse_##p##_gv_##w(const char* which, I* parameters, ozr_sparse_matrix_##w* a,                    \
                              ozr_sparse_descriptor a_descriptor, ozr_sparse_matrix_##w* b,                  \
                              ozr_sparse_descriptor b_descriptor, I wanted, I* found, T* values, T* vectors, \
                              T* residuals) {                                                                \
    return ozr::eigen::answer_of([&] {                                                                       \
      return ozr::eigen::gv<T, I>(                                                                           \
          {which, parameters, {a, a_descriptor}, wanted, found, values, vectors, residuals},                 \
          {b, b_descriptor});                                                                                \
    });                                                                                                      \
  }
OZR_FOR_REAL_SPARSE(OZR_EXPORT)
