/*
 * Turns a caller's matrix into what a factorisation reads. The constructor copies the pattern,
 * matches rows and columns if asked, and analyses the result once. For each set of values,
 * take_values or take_changes gathers them into a kept_factor, maps them to their scaled or
 * blocked form and then measures the lines, in that order, as each step reads what the one before
 * wrote. Arrays in a kept_factor stay for the next factorisation. The launcher's arguments are
 * pointers into the problem and the kept_factor, so both must outlive their use.
 */
#include "src/tembrix/door/problem.h"

#include <algorithm>
#include <numeric>

#include "common/tembrix/builds.h"
#include "src/tembrix/door/line_sizes.h"

namespace ozr::tembrix::door {
namespace {

template <class T, class Int>
pivot_aids<Int> aids_for(const settings& chosen, const matrix_copy<Int>& copy, const T* a) {
  if (!chosen.matching) return {};
  // A quarter of the range is left for the right-hand sides and solutions, which are scaled too.
  constexpr int most_exponent = std::numeric_limits<real_of<T>>::max_exponent * 3 / 4;
  const pattern<Int>& rows = copy.rows();
  const int64_t n = rows.rows;
  const workspace<T> values = needed<T>(rows.entries());
  copy.gather(a, values.data());
  const auto exponent = [](T value) { return exponent_of(modulus(value)); };
  if (chosen.unsymmetric()) {
    const workspace<int64_t> row_start = needed<int64_t>(n + 1);
    const workspace<std::int16_t> exponents = needed<std::int16_t>(rows.entries());
    std::ranges::copy(rows.row_start, row_start.begin());
    std::ranges::transform(values, exponents.begin(), exponent);
    // For double most_exponent is 1024 * 3 / 4 = 768, for float 128 * 3 / 4 = 96.
    return match_rows<Int>({n, row_start.data(), rows.col_index.data(), exponents.data()}, most_exponent);
  }

  // Exponents come from the modulus alone, so a hermitian matrix can go with the sign of a
  // symmetric one.
  const sparse_matrix<T, Int> matrix{rows, values.data(), false, 1};
  // Word i + 1 is the start of row i until that row is filled, and then its end.
  const workspace<int64_t> row_start = needed<int64_t>(n + 2, 0);
  // Row i is counted two words on, so that the sums leave its start at word i + 1. Two rows of 2
  // and 3 entries give 0 0 2 3, then 0 0 2 5, and the last word is the total.
  matrix.for_each_entry(ozr::operation::plain, [&](int64_t i, int64_t, T) { ++row_start[i + 2]; });
  std::partial_sum(row_start.begin(), row_start.end(), row_start.begin());
  const workspace<Int> col_index = needed<Int>(row_start[n + 1]);
  const workspace<std::int16_t> exponents = needed<std::int16_t>(col_index.size());
  // Filling moves each start to its row's end: 0 0 2 5 becomes 0 2 5 5, whose first n + 1 words
  // are the usual row starts. This pass must meet the same entries as the one that counted them.
  matrix.for_each_entry(ozr::operation::plain, [&](int64_t i, int64_t j, T value) {
    const int64_t k = row_start[i + 1]++;
    col_index[k] = static_cast<Int>(j);
    exponents[k] = exponent(value);
  });
  return match_pairs<Int>({n, row_start.data(), col_index.data(), exponents.data()}, most_exponent);
}

// Calls moved(k) for each row and each column k of the factor whose size was another before.
template <class T, class Int, class Moved>
void take_line_sizes(const problem<T, Int>& given, const kept_factor<T, Int>& kept, const Moved& moved) {
  // A definite matrix has no room for sizes, so the pointers below must not be formed for it.
  if (given.chosen.definite()) return;
  using exponent = std::int16_t;
  const int64_t n = given.order();
  const std::span<exponent> found = kept.line_sizes();
  // The 6n words are three parts of 2n: the sizes in the factor's order, those in the matrix's
  // order, and working room. For n = 3 they begin at 0, 6 and 12.
  exponent *const size = found.data() + 2 * n, *const largest = size + 2 * n;

  sparse_matrix<T, Int> matrix = given.matrix(kept);
  // Scaled values lie as the pattern has them. Values in blocks don't, so there the given ones are
  // measured.
  if (given.scaling) matrix.values = kept.mapped_values.data();
  if (!find_sizes_by_diagonal(matrix, size, largest)) {
    find_line_sizes(
        n, matrix, given.by_length, [] {}, size, largest);
  }

  const Int* const matched_row = given.structure.aids.matched_row.data();
  for (int64_t k = 0; k < n; ++k) {
    const int64_t column = given.structure.scalar_row(k);
    // Position k holds a column and the row matched to it. If scalar_row(k) is 4 and
    // matched_row[4] is 7, the row's size is size[7] and the column's size[n + 4].
    const exponent of_row = size[matched_row ? matched_row[column] : column], of_column = size[n + column];
    // The new size is stored in any case. If both sizes differ, moved(k) is called twice, so it
    // must bear repeating.
    if (std::exchange(found[k], of_row) != of_row) moved(k);
    if (std::exchange(found[n + k], of_column) != of_column) moved(k);
  }
}

}  // namespace

template <class T, class Int>
problem<T, Int>::problem(const settings& chosen, const Int* ia, const Int* ja, const T* a, const Int* marks,
                         int64_t leaves)
    : chosen(chosen),
      copy(chosen, ia, ja),
      by_length(copy.rows()),
      structure(chosen, copy.rows(), marks, aids_for(chosen, copy, a), leaves) {
  // An empty scaling tells the other methods that values go unscaled. Otherwise the factors of the
  // columns come first and those of the rows from n on.
  if (!structure.aids.scaling) return;
  scaling = needed<real_of<T>>(2 * order());
  std::ranges::copy(structure.aids.scaling, scaling.begin());
}

template <class T, class Int>
solver_words problem<T, Int>::words(factor_form form) const {
  solver_words words{};
  words.block_rows = structure.n;
  words.value_kind = ozr::is_complex<T> ? 2 : 1;
  words.matrix_type = chosen.type;
  words.supernode_count = structure.supernode_count;
  words.pivoting = form.kind == factor_kind::bunch_kaufman;
  words.tree_groups = structure.leaves;
  // A matching brings its scaling with it, so one test answers for both words.
  words.matching_on = words.scaling_on = scaling ? 1 : 0;
  words.trailing_mode = chosen.schur_mode;
  words.trailing_rows = structure.trailing_size;
  words.components = chosen.block_size;
  words.vbsr = structure.vbsr_point_start ? 1 : 0;
  return words;
}

template <class T, class Int>
void problem<T, Int>::take_values(const T* a, const Int* control, kept_factor<T, Int>& kept) const {
  take_values(a, form_of_type(chosen.type, control[control::pivoting]), kept);
  if (control[control::nan_test] != 0) copy.check_numbers(a);
}

template <class T, class Int>
void problem<T, Int>::take_values(const T* a, factor_form form, kept_factor<T, Int>& kept) const {
  // This comes first, so that a step that fails below can't leave the old factor marked as ready.
  // The counts and null vectors belonged to that factor and go with it.
  kept.ready = false;
  kept.form = form;
  kept.counts = {};
  kept.left_null = {};
  kept.counts_of_supernode = {};
  make_room_for_values(kept);
  copy.gather(a, kept.matrix_values.data());
  map_values(kept);
  take_line_sizes(*this, kept, [](int64_t) {});
}

template <class T, class Int>
workspace<Int> problem<T, Int>::take_changes(const T* a, kept_factor<T, Int>& kept) const {
  const pattern<Int>& rows = copy.rows();
  // The old values move out to be compared, and the new ones get an array of their own. The number
  // must therefore have taken values before.
  const workspace<T> before = std::exchange(kept.matrix_values, needed<T>(rows.entries()));
  kept.left_null = {};
  copy.gather(a, kept.matrix_values.data());
  map_values(kept);

  const workspace<Int>& matched_row = structure.aids.matched_row;
  // matched_row leads from a column to its row, but the entries below are met by row, so the
  // inverse is needed.
  const workspace<Int> column_of_row = matched_row ? inverse_of(matched_row) : workspace<Int>();
  const workspace<bool> reached = needed<bool>(structure.supernode_count + 1, false);  // from 1
  for (int64_t i = 0; i < rows.rows; ++i) {
    for (int64_t e = rows.row_start[i]; e < rows.row_start[i + 1]; ++e) {
      // The caller's values are compared, before any scaling. A NaN differs from itself and so
      // always counts as changed.
      if (kept.matrix_values[e] == before[e]) continue;
      const Int k = structure.iperm[column_of_row ? column_of_row[i] : i];
      // An entry belongs to whichever of its two lines is eliminated first: at positions 7 and 3
      // it reaches the supernode of column 3.
      reached[structure.column_supernode[std::min(k, structure.iperm[rows.col_index[e]])]] = true;
    }
  }
  take_line_sizes(*this, kept, [&](int64_t k) { reached[structure.column_supernode[k]] = true; });
  int64_t count = 0;
  // One pass is enough as long as parents have higher numbers than their children. If 2 has parent
  // 4 and 4 has parent 5, a mark on 2 brings in both and count is 3. Word 0 takes the marks of
  // roots and isn't counted.
  for (int64_t s = 1; s <= structure.supernode_count; ++s) {
    count += reached[s];
    if (reached[s]) reached[structure.supernode_parent[s - 1]] = true;  // that of a root is 0
  }
  workspace<Int> scheduled = needed<Int>(count);
  std::ranges::copy_if(structure.schedule, scheduled.begin(), [&](Int s) { return reached[s]; });
  return scheduled;
}

template <class T, class Int>
void problem<T, Int>::make_room_for_values(kept_factor<T, Int>& kept) const {
  const int64_t entries = copy.rows().entries();
  if (!kept.matrix_values) kept.matrix_values = needed<T>(entries);
  // Where neither scaling nor blocks apply, mapped_values stays empty, and arguments() then hands
  // out matrix_values.
  if (!kept.mapped_values && (scaling || structure.block_partition))
    kept.mapped_values =
        needed<T>(scaling ? entries : structure.value_block_start[structure.blocks.entries()]);
  if (kept.sizes) return;
  kept.sizes = needed<std::int16_t>(chosen.definite() ? 0 : 6 * order(), 0);
}

// A matching, which scales, goes with single rows only.
template <class T, class Int>
void problem<T, Int>::map_values(const kept_factor<T, Int>& kept) const {
  const pattern<Int>&rows = copy.rows(), &blocks = structure.blocks;
  const T* const given = kept.matrix_values.data();
  T* const mapped = kept.mapped_values.data();
  // Rows write to separate places, so the order of by_length has no effect on the result.
  for (int64_t place = 0; scaling && place < rows.rows; ++place) {
    const int64_t i = by_length[place];
    for (int64_t k = rows.row_start[i]; k < rows.row_start[i + 1]; ++k)
      mapped[k] = scaling[rows.rows + i] * given[k] * scaling[rows.col_index[k]];
  }
  if (!structure.block_partition) return;
  const Int* const first = structure.block_partition.data();
  // A block may have places that no entry fills, and these must not keep values from an earlier
  // call.
  std::ranges::fill(kept.mapped_values, T(0));
  for (int64_t b = 0; b < blocks.rows; ++b) {
    for (int64_t i = first[b]; i < first[b + 1]; ++i) {
      // The block moves forward only, so the columns of a row must ascend, and each must lie in
      // some block of the row.
      for (int64_t k = rows.row_start[i], block = blocks.row_start[b]; k < rows.row_start[i + 1]; ++k) {
        while (first[blocks.col_index[block] + 1] <= rows.col_index[k]) ++block;
        const int64_t column = rows.col_index[k] - first[blocks.col_index[block]];
        // Blocks are stored by columns. In a block of 3 rows, row 1 of column 2 is 1 + 2 * 3 = 7
        // places behind the start.
        mapped[structure.value_block_start[block] + i - first[b] + column * (first[b + 1] - first[b])] =
            given[k];
      }
    }
  }
}

template <class T, class Int>
void problem<T, Int>::make_room(kept_factor<T, Int>& kept) const {
  const factor_shape<Int> shape = structure.shape();
  const int64_t stored_values = chosen.suits_fused_drivers() ? copy.given_entries() : 0;
  // The offset one past the last supernode is the length of L. Any stored values follow from
  // there.
  if (!kept.lower) kept.lower = needed<T>(shape.lower_offset(shape.supernodes + 1) + stored_values);
  // Without an upper part, view() gives no column pivots, though pivots has room for both kinds.
  if (!kept.upper && chosen.unsymmetric()) kept.upper = needed<T>(shape.upper_offset(shape.supernodes + 1));
  if (!kept.pivots) kept.pivots = needed<Int>(2 * order());
}

template <class T, class Int>
factor_arguments<T, Int> problem<T, Int>::tables() const {
  // The pointers borrow from the analysis and own nothing. What isn't set here is left as
  // factor_arguments begins.
  const analysis<Int>& s = structure;
  factor_arguments<T, Int> given;
  given.order = static_cast<Int>(s.n);
  given.entry_start = s.entry_start.data();
  given.entry_target = s.entry_target.data();
  given.entry_value = s.entry_value.data();
  given.upper_entry_start = s.upper_entry_start.data();
  given.upper_entry_target = s.upper_entry_target.data();
  given.block_size = static_cast<Int>(s.largest_block);
  given.value_block_start = s.value_block_start.data();
  given.unpermuted_index = s.unpermuted_index.data();

  given.update_marker = s.update_count.data();
  given.update_start = s.update_start.data();
  given.update_source = s.update_source.data();
  given.update_rows = s.update_rows.data();
  given.supernode_parent = s.supernode_parent.data();

  given.supernode_count = static_cast<Int>(s.supernode_count);
  given.supernode_first_column = s.supernode_first_column.data();
  given.column_supernode = s.column_supernode.data();
  given.row_index_start = s.row_index_start.data();
  given.row_indices = s.row_indices.data();
  given.lower_pointer = s.lower_pointer.data();
  given.upper_pointer = s.upper_pointer.data();
  given.vbsr_lower_pointer = s.vbsr_lower_pointer.data();
  given.vbsr_point_start = s.vbsr_point_start.data();

  given.total_work = s.total_work;
  given.unsymmetric = chosen.unsymmetric();
  given.pivoting = chosen.definite() ? 0 : 2;
  return given;
}

template <class T, class Int>
factor_arguments<T, Int> problem<T, Int>::arguments(kept_factor<T, Int>& kept) const {
  factor_arguments<T, Int> given = tables();
  given.matrix_values = (kept.mapped_values ? kept.mapped_values : kept.matrix_values).data();
  given.row_interchanges = kept.form.kind != factor_kind::bunch_kaufman;
  given.conjugation_sign = kept.form.sign();
  // A definite matrix has an empty sizes array, so it gets no threshold or sizes.
  if (!chosen.definite()) {
    given.pivot_threshold = rounding_left<T>;
    given.row_sizes = kept.line_sizes().data();
    given.column_sizes = given.row_sizes + order();
  }

  const factor_view<T, Int> factor = view(kept);
  given.lower_values = factor.lower;
  given.upper_values = factor.upper;
  given.row_pivots = factor.row_pivots;
  given.col_pivots = factor.col_pivots;
  // The launcher writes its counts straight into kept, which must stay in place until the launcher
  // is done.
  given.bad_pivots = &kept.counts.replaced;
  given.positive_pivots = &kept.counts.positive;
  given.negative_pivots = &kept.counts.negative;
  return given;
}

#define OZR_INSTANTIATE(mark, field, Int, T) template struct problem<T, Int>;
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix::door
