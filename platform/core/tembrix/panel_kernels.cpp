// The kernels of one supernode: the map of its rows, an update by a source, and the factor of its panel.
//
// Interchanges stay inside the panel. With P A Q = L U on the diagonal block, the rows below become B Q U^-1
// and the U beside it L^-1 P C; with M D M' they become B M'^-1 D^-1.
#include "common/core/supernodes.h"
#include "platform/core/tembrix/diagonal_block.h"
#include "platform/core/tembrix/scattered_product.h"

namespace ozr_core::tembrix {
namespace {

using namespace ozr;
using namespace ozr::tembrix;

template <class Int>
void index_map(std::int64_t count, const Int* rows, std::int64_t* map) {
  for (std::int64_t k = 0; k < count; ++k) map[rows[k] - 1] = ~k;
}

template <class T, class Int>
void update(const panel_update<T, Int>& u) {
  const auto& [form, source, target, rows, columns, taken_rows, places, buffer, length] = u;
  const T* const l = source.lower_end - rows;
  const bool lu = form.kind == factor_kind::lu;
  scattered_product<T> product{.rows = rows,
                               .columns = columns,
                               .inner = source.width,
                               .a = l,
                               .lda = source.lower_ld,
                               .b = l,
                               .ldb = source.lower_ld,
                               .sign = form.sign(),
                               .lower_only = !lu,
                               .c = target.diagonal,
                               .ldc = target.height,
                               .row_places = places,
                               .column_places = places,
                               .taken = taken_rows};
  std::int64_t taken = 0;
  if (lu) {
    product.b = source.upper_end - rows;
    product.ldb = source.upper_ld;
  } else if (form.has_diagonal_step()) {
    const Int* const pairs = form.kind == factor_kind::bunch_kaufman ? source.pivots : nullptr;
    multiply_by_diagonal<T>({source.d, source.d_ld, source.width}, pairs, form.sign(), l, source.lower_ld,
                            columns, buffer);
    product.b = buffer;
    product.ldb = columns;
    taken = columns * source.width;
  }
  product.subtract(buffer + taken, length - taken);
  if (!lu || taken_rows.end <= columns) return;

  // The transpose of U takes the same product with the factors exchanged, from the rows behind the columns.
  std::swap(product.a, product.b);
  std::swap(product.lda, product.ldb);
  product.a += columns, product.row_places += columns, product.rows -= columns;
  product.taken = {std::max(taken_rows.begin - columns, std::int64_t{0}), taken_rows.end - columns};
  product.c = target.upper, product.ldc = target.below(), product.first_place = target.width;
  product.subtract(buffer, length);
}

// The rows below a diagonal block, or the transposed U beside it.
template <class T>
struct border {
  T* values;
  std::int64_t ld, rows;

  T* column(std::int64_t j) const { return values + j * ld; }
  void exchange(std::int64_t j, std::int64_t k) const {
    if (j != k) std::swap_ranges(column(j), column(j) + rows, column(k));
  }
  template <class Int>
  void interchange(const Int* pivots, std::int64_t width) const {
    for (std::int64_t k = 0; k < width; ++k) exchange(k, pivots[k] - 1);
  }
  void scale(std::int64_t j, T factor) const {
    for (T* x = column(j); x < column(j) + rows; ++x) *x *= factor;
  }

  // Multiplies from the right by the inverse of an upper triangle: that of the block, or the adjoint of its
  // lower one.
  void solve(diagonal_block<T> a, triangle half, int sign, diagonal diag) const {
    constexpr std::int64_t by_loops = 8;
    const bool upper = half == triangle::upper;
    if (a.order > by_loops) {
      return core::trsm(side::right, half, upper ? transpose::no : adjoint<T>(sign), diag, rows, a.order,
                        T(1), a.values, a.ld, values, ld);
    }
    for (std::int64_t j = 0; j < a.order; ++j) {
      for (std::int64_t k = 0; k < j; ++k)
        block_steps::subtract_multiple(column(j), column(k), upper ? a(k, j) : mirror(a(j, k), sign), rows);
      if (diag == diagonal::stored) scale(j, T(1) / a(j, j));
    }
  }
};

// M is a permutation times a unit triangle. The block holds that triangle while the interchanges reach the
// earlier columns too, and the entries of D below the diagonal are put aside above it.
template <class T, class Int>
void divide_by_bunch_kaufman(border<T> below, diagonal_block<T> a, int sign, const Int* pivots) {
  const auto toggle_step = [&](std::int64_t first, std::int64_t last) {
    const std::int64_t partner = std::abs(pivots[first]) - 1;
    for (std::int64_t j = 0; j < first; ++j) std::swap(a(last, j), a(partner, j));
    if (last > first) std::swap(a(last, first), a(first, last));
  };
  for (std::int64_t first = 0, last; first < a.order; first = last + 1) {
    last = first + (pivots[first] < 0);
    if (last > first) a(first, last) = 0;
    toggle_step(first, last);
    below.exchange(last, std::abs(pivots[first]) - 1);
  }
  below.solve(a, triangle::lower, sign, diagonal::unit);
  for (std::int64_t last = a.order - 1, first; last >= 0; last = first - 1) {
    first = last - (pivots[last] < 0);
    toggle_step(first, last);
    if (first == last) {
      below.scale(first, T(1) / a(first, first));
      continue;
    }
    const auto inverse = pivot_pair<T>::at(&a(first, first), a.ld, sign).inverse();
    T *const x = below.column(first), *const y = below.column(last);
    for (std::int64_t i = 0; i < below.rows; ++i) std::tie(x[i], y[i]) = inverse.times(x[i], y[i]);
  }
}

// Whether the rows below the block are eliminated with it. In a small panel that takes less time than a pass of their own.
// The block of an LU without column interchanges is somebody else's work.
template <class T, class Int>
bool goes_by_whole_columns(factor_form form, const panel<T, Int>& p) {
  constexpr std::int64_t few_elements = 512;
  return p.width * p.height <= few_elements && (form.kind != factor_kind::lu || p.col_pivots);
}

template <class T, class Int>
std::int64_t factor_block(const panel_factoring<T, Int>& f) {
  const panel<T, Int>& p = f.target;
  const int sign = f.form.sign();
  const diagonal_block<T> a{p.diagonal, p.height, p.width,
                            goes_by_whole_columns(f.form, p) ? p.height : p.width};
  const pivot_rule<T> rule{f.bounds, f.counts};
  if (f.form.kind == factor_kind::cholesky) return factor_cholesky(a, sign, f.counts);
  if (f.form.kind == factor_kind::diagonal_pivots) return factor_diagonal_pivots(a, sign, rule, p.row_pivots);
  if (f.form.kind == factor_kind::bunch_kaufman) return factor_bunch_kaufman(a, sign, rule, p.row_pivots);
  return factor_lu(a, f.pivoting, rule, p.row_pivots, p.col_pivots);
}

template <class T, class Int>
void finish_rows(factor_form form, const panel<T, Int>& p, range rows) {
  const bool is_done = goes_by_whole_columns(form, p);
  if (rows.empty() || (is_done && form.kind != factor_kind::lu)) return;
  const int sign = form.sign();
  const diagonal_block<T> a{p.diagonal, p.height, p.width};
  const border<T> below{p.lower() + rows.begin, p.height, rows.size()};
  switch (form.kind) {
    case factor_kind::cholesky:
      below.solve(a, triangle::lower, sign, diagonal::stored);
      break;
    case factor_kind::diagonal_pivots:
      below.interchange(p.row_pivots, p.width);
      below.solve(a, triangle::lower, sign, diagonal::unit);
      for (std::int64_t k = 0; k < p.width; ++k) below.scale(k, T(1) / a(k, k));
      break;
    case factor_kind::bunch_kaufman:
      divide_by_bunch_kaufman(below, a, sign, p.row_pivots);
      break;
    case factor_kind::lu:
      if (!is_done) {
        if (p.col_pivots) below.interchange(p.col_pivots, p.width);
        below.solve(a, triangle::upper, sign, diagonal::stored);
      }
      const border<T> beside{p.upper + rows.begin, p.below(), rows.size()};
      beside.interchange(p.row_pivots, p.width);
      beside.solve(a, triangle::lower, sign, diagonal::unit);
  }
}

template <class T, class Int>
std::int64_t factor(const panel_factoring<T, Int>& f) {
  const std::int64_t failed = factor_block(f);
  if (failed == 0) finish_rows(f.form, f.target, {0, f.target.below()});
  return failed;
}

}  // namespace

#define OZR_EXPORT_INDEX_MAP(mark, Int)                                                           \
  extern "C" OZR_API void ozr_pds_##mark##ldindx_tembrix_hvy(std::int64_t count, const Int* rows, \
                                                             std::int64_t* map) {                 \
    index_map(count, rows, map);                                                                  \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT_INDEX_MAP)

// Places count scalar rows, so variable blocks need no update of their own.
#define OZR_EXPORT_PANELS(mark, field, Int, T)                                                            \
  extern "C" {                                                                                            \
  OZR_API void ozr_pds_##mark##upd_##field##_block(const panel_update<T, Int>* u) { update(*u); }         \
  OZR_API void ozr_pds_##mark##upd_bsr_##field##_block(const panel_update<T, Int>* u) { update(*u); }     \
  OZR_API std::int64_t ozr_pds_##mark##fct_##field##_block(const panel_factoring<T, Int>* f) {            \
    return factor(*f);                                                                                    \
  }                                                                                                       \
  OZR_API std::int64_t ozr_pds_##mark##fct_##field##_diagonal(const panel_factoring<T, Int>* f) {         \
    return factor_block(*f);                                                                              \
  }                                                                                                       \
  OZR_API void ozr_pds_##mark##fct_##field##_rows(factor_form form, const panel<T, Int>* p, range rows) { \
    finish_rows(form, *p, rows);                                                                          \
  }                                                                                                       \
  }
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT_PANELS)

}  // namespace ozr_core::tembrix
