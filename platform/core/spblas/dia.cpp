// Products and solves with lists of diagonals.
#include <algorithm>
#include <utility>

#include "platform/core/sparse/kernels.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {
namespace {

using ozr::sparse::diagonal_list;
using ozr::sparse::diagonal_product;
using ozr::sparse::diagonal_solve;

// A distance is column minus row in A as stored, before any transposition, so negative ones lie in
// the lower triangle.
constexpr bool counts(const request& ask, int64_t distance) {
  return distance == 0 ? ask.on_diagonal : ask.off_diagonal && (distance < 0 ? ask.lower : ask.upper);
}

// The rows whose sums are formed together, one diagonal after the other: they stay in the fastest cache.
template <class T>
constexpr int64_t rows_at_once = 4096 / sizeof(T);

// Diagonals serve A and its transpose alike.
template <class T, class I>
void multiply_rows(const diagonal_list<T, I>& a, const request& ask, T alpha, const T* in, int64_t inputs,
                   T* out, range rows) {
  const value_signs<T> signs(ask);
  T sums[rows_at_once<T>] = {};
  const auto add = [&](int64_t d, bool transposed, const spblas::signs<T>& sign) {
    const int64_t shift = transposed ? -a.distances[d] : a.distances[d];  // from a row to its column
    // Both i and i + shift must stay inside. In a 4 by 4 matrix, distance 1 covers rows 0 to 2 of
    // A but rows 1 to 3 of its transpose, where the shift is -1.
    const int64_t begin = std::max(rows.begin, -shift),
                  end = std::min({rows.end, inputs - shift, transposed ? a.rows - shift : a.rows});
    // Values are stored by the row of A, which is i + shift when transposed; moving the pointer
    // lets i index both cases.
    const T* const values = a.values + d * a.ld + (transposed ? shift : 0);
    for (int64_t i = begin; i < end; ++i) sums[i - rows.begin] += ozr::times(sign(values[i]), in[i + shift]);
  };
  for (int64_t d = 0; d < a.count; ++d) {
    if (!counts(ask, a.distances[d])) continue;
    add(d, ask.transposed, signs.own);
    // The main diagonal is its own mirror image and would count twice.
    if (ask.mirrored && a.distances[d] != 0) add(d, !ask.transposed, signs.mirrored);
  }
  // Stored diagonal values were skipped for a unit diagonal. Its ones join before alpha is
  // applied, and rows beyond the last input have none.
  for (int64_t i = rows.begin; ask.unit && i < std::min(rows.end, inputs); ++i) sums[i - rows.begin] += in[i];
  for (int64_t i = rows.begin; i < rows.end; ++i) out[i] += ozr::times(alpha, sums[i - rows.begin]);
}

template <class T, class I>
void run(const diagonal_product<T, I>& p, int64_t begin, int64_t end) {
  const request ask = request_of(p.how, p.by_rows);
  int64_t rows = p.a.rows, inputs = p.a.columns;
  if (transposes(p.how.op)) std::swap(rows, inputs);
  // Blocks must not exceed what the sums can hold: 1200 rows of double become {0, 512}, {512,
  // 1024} and {1024, 1200}.
  for (int64_t column = begin; column < end; ++column)
    for (int64_t i = 0; i < rows; i += rows_at_once<T>)
      multiply_rows(p.a, ask, factor_for(p.how, p.alpha), p.in + column * p.ld_in, inputs,
                    p.out + column * p.ld_out, {i, std::min(i + rows_at_once<T>, rows)});
}

// The rows of A, or of its transpose: diagonals serve both alike.
template <class T, class I>
struct diagonal_rows {
  static constexpr bool hot = false;
  static constexpr int64_t base = 0;

  diagonal_list<T, I> a;
  bool transposed;
  int64_t columns;
  // Positions in a.distances, not rows.
  range diagonals;

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    for (int64_t d = diagonals.begin; d < diagonals.end; ++d) {
      const int64_t j = transposed ? i - a.distances[d] : i + a.distances[d];
      // Diagonals may reach beyond the matrix. Otherwise, at distance 1, row 2 visits column 3
      // with the value of row 2, or, transposed, column 1 with the value of row 1.
      if (j >= 0 && j < columns) visit(j, a.values[(transposed ? j : i) + d * a.ld]);
    }
  }
};

// From the first to the last diagonal that counts.
template <class T, class I>
range needed_diagonals(const diagonal_list<T, I>& a, const request& ask) {
  range needed{0, 0};
  for (int64_t d = 0; d < a.count; ++d) {
    if (!counts(ask, a.distances[d])) continue;
    // An end of 0 means that none was found yet. Diagonals between the first and last stay in,
    // even if they do not count: for a lower triangle, distances -1, 1, -2 give {0, 3}.
    if (needed.end == 0) needed.begin = d;
    needed.end = d + 1;
  }
  return needed;
}

template <class T, class I>
void run(const diagonal_solve<T, I>& s, int64_t begin, int64_t end) {
  const request ask = request_of(s.how, s.by_rows);
  // The diagonals are chosen with the original request, since distances are those of A. The matrix
  // then transposes by itself, so the system's request must have its triangles swapped and no
  // transposition left, or it would be applied twice.
  const diagonal_rows<T, I> matrix{s.a, ask.transposed, s.a.columns, needed_diagonals(s.a, ask)};
  solve_by_columns(triangular_system{without_transposition(ask), matrix, s.a.rows, s.y, s.ld_y},
                   {begin, end});
}

}  // namespace
}  // namespace ozr_core::spblas

#define OZR_EXPORT_KERNELS(a...)                                \
  OZR_EXPORT_KERNEL(diagonal_product, ozr_core::spblas::run, a) \
  OZR_EXPORT_KERNEL(diagonal_solve, ozr_core::spblas::run, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
