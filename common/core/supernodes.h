// The core's arithmetic on the panels of a supernodal factor.
#pragma once

#include <cstdint>
#include <span>

#include "common/tembrix/builds.h"
#include "common/tembrix/factor_form.h"

namespace ozr::tembrix {

// The three statistics words of a factorisation. Signs are counted for real symmetric and Hermitian matrices.
struct pivot_counts {
  std::int64_t replaced = 0, positive = 0, negative = 0;

  pivot_counts& operator+=(const pivot_counts& other) {
    replaced += other.replaced, positive += other.positive, negative += other.negative;
    return *this;
  }
  friend pivot_counts operator-(const pivot_counts& all, const pivot_counts& some) {
    return {all.replaced - some.replaced, all.positive - some.positive, all.negative - some.negative};
  }
};

// All that an update reads of its source: the end of a factored panel, and its D.
template <class T, class Int>
struct panel_tail {
  std::int64_t width;
  std::span<const Int> row_list;
  const T *lower_end, *upper_end;  // of their first columns
  std::int64_t lower_ld, upper_ld;
  const T* d;  // laid out as in the diagonal block
  std::int64_t d_ld;
  const Int* pivots;

  // From the last `listed` entries of the row list on.
  static panel_tail of(const panel<const T, Int>& p, std::int64_t listed) {
    return {.width = p.width,
            .row_list = {p.row_list + p.listed - listed, p.row_list + p.listed},
            .lower_end = p.diagonal + p.height,
            .upper_end = p.upper ? p.upper + p.below() : nullptr,
            .lower_ld = p.height,
            .upper_ld = p.below(),
            .d = p.diagonal,
            .d_ld = p.height,
            .pivots = p.row_pivots};
  }
};

// What a factored source contributes to a target. With R the source's last `rows` scalar rows, and C the
// first `columns` of them, which are columns of the target:
//
//   L(R, C) -= L(R) L(C)'   or   L(R) D L(C)'   or   L(R) U(C), and U(C, R) -= L(C) U(R) behind the columns
//
// `taken` are the rows of R that this call subtracts; threads may share an update by them.
// The diagonal block of a symmetric target is scratch above its diagonal.
template <class T, class Int>
struct panel_update {
  factor_form form;
  const panel_tail<T, Int>& source;
  const panel<T, Int>& target;
  std::int64_t rows, columns;
  range taken;
  const std::int64_t* places;  // the rows of the target's panel for the columns and the taken rows
  T* buffer;
  std::int64_t buffer_length;
};

// The least buffer for panels of up to `width` columns. Products go through it in strips: long enough to be
// fast, short enough to stay in the cache. Before them lies L(C) D.
constexpr std::int64_t update_buffer_length(factor_form form, std::int64_t width) {
  constexpr std::int64_t strip_rows = 384;
  return width * (strip_rows + (form.has_diagonal_step() ? width : 0));
}

// The largest that rounding leaves of an entry, for each row and column of a diagonal block: that of an entry
// is the product of the two. Interchanges reach them too.
template <class T>
struct rounding_bounds {
  real_of<T>*row, *column;

  real_of<T> at(std::int64_t i, std::int64_t j) const { return row[i] * column[j]; }
};

// Which entry of the diagonal block an LU takes as its next pivot: always the largest that is left, or the one
// on the diagonal, unless another in its row or column is over four times larger, or it would subtract more than itself
// elsewhere: along a chain such errors grow from row to row. The out-of-core drivers promise the first. In memory it would
// give no better solutions, and small panels would spend a fifth of their time on it.
enum class lu_pivoting { complete, diagonal_first };

// A panel that has taken all its updates. Except in Cholesky, pivots below their bound are replaced.
template <class T, class Int>
struct panel_factoring {
  factor_form form;
  lu_pivoting pivoting;
  const panel<T, Int>& target;
  rounding_bounds<T> bounds;
  pivot_counts& counts;
};

}  // namespace ozr::tembrix

namespace ozr::core {

// Stores ~k at map[row - 1] for the k-th row of the list, from 0.
#define OZR_CORE_INDEX_MAP(mark, Int)                                                               \
  extern "C" void core_ozr_pds_##mark##ldindx_tembrix_hvy(std::int64_t, const Int*, std::int64_t*); \
  inline void index_map(std::int64_t count, const Int* rows, std::int64_t* map) {                   \
    core_ozr_pds_##mark##ldindx_tembrix_hvy(count, rows, map);                                      \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_CORE_INDEX_MAP)
#undef OZR_CORE_INDEX_MAP

// factor_panel answers 0, or the panel's scalar column, from 1, for which there is no pivot. Its two
// halves are factor_block, for the diagonal block, and finish_rows, for some of the rows below it,
// counted from 0, and their columns of U. In a small panel the first eliminates all rows below, too, so that only
// those columns are left to the second. Several threads may finish rows of one panel, unless its pivots are
// Bunch-Kaufman's.
#define OZR_CORE_PANELS(mark, field, Int, T)                                                                 \
  extern "C" void core_ozr_pds_##mark##upd_##field##_block(const tembrix::panel_update<T, Int>*);            \
  extern "C" void core_ozr_pds_##mark##upd_bsr_##field##_block(const tembrix::panel_update<T, Int>*);        \
  inline void update_panel(const tembrix::panel_update<T, Int>& update) {                                    \
    if (update.target.rows.is_variable()) return core_ozr_pds_##mark##upd_bsr_##field##_block(&update);      \
    core_ozr_pds_##mark##upd_##field##_block(&update);                                                       \
  }                                                                                                          \
  extern "C" std::int64_t core_ozr_pds_##mark##fct_##field##_block(const tembrix::panel_factoring<T, Int>*); \
  inline std::int64_t factor_panel(const tembrix::panel_factoring<T, Int>& factoring) {                      \
    return core_ozr_pds_##mark##fct_##field##_block(&factoring);                                             \
  }                                                                                                          \
  extern "C" std::int64_t core_ozr_pds_##mark##fct_##field##_diagonal(                                       \
      const tembrix::panel_factoring<T, Int>*);                                                              \
  inline std::int64_t factor_block(const tembrix::panel_factoring<T, Int>& factoring) {                      \
    return core_ozr_pds_##mark##fct_##field##_diagonal(&factoring);                                          \
  }                                                                                                          \
  extern "C" void core_ozr_pds_##mark##fct_##field##_rows(tembrix::factor_form,                              \
                                                          const tembrix::panel<T, Int>*, range);             \
  inline void finish_rows(tembrix::factor_form form, const tembrix::panel<T, Int>& target, range rows) {     \
    core_ozr_pds_##mark##fct_##field##_rows(form, &target, rows);                                            \
  }
OZR_FOR_TEMBRIX_ELEMENTS(OZR_CORE_PANELS)
#undef OZR_CORE_PANELS

}  // namespace ozr::core
