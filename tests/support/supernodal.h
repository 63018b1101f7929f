// Random supernodal factors, and the matrices that they are factors of.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <set>
#include <vector>

#include "common/tembrix/factor_form.h"
#include "tests/support/matrix.h"

namespace ozr::test {

// The block size that stands for blocks of 1 to 3 rows.
inline constexpr int variable_blocks = 0;

// The index arrays of a factor, as the analysis would make them: the rows below a supernode are rows of its
// parent too. Contents count from 1, but for `update_src_ptr` and `row_offset`.
template <class Int>
struct supernodal_structure {
  // Scalar rows in each block, or `variable_blocks` for sizes that the constructor works out from
  // the block's position.
  std::int64_t block;
  std::vector<Int> first_column{1}, column_supernode, row_indices;
  std::vector<std::int64_t> row_index_start{1};
  std::vector<std::int64_t> lower_pointer{1}, upper_pointer{1};              // in blocks
  std::vector<std::int64_t> point_start{1}, row_offset;                      // scalar rows
  std::vector<std::int64_t> lower_value_pointer{1}, upper_value_pointer{1};  // in values
  std::vector<std::int64_t> update_src_ptr{0};
  std::vector<Int> update_src_count, update_src_list, update_src_rows;

  // Supernodes of the given numbers of block columns. below[s] lists block rows under supernode s + 1; those
  // that elimination adds are added.
  supernodal_structure(const std::vector<int>& widths, std::vector<std::set<Int>> below, int block_size = 1)
      : block(block_size) {
    // Both arrays hold numbers from 1, and `first_column` ends with one entry past the last
    // column. Widths {2, 1} give first_column {1, 3, 4} and column_supernode {1, 1, 2}.
    for (std::size_t s = 0; s < widths.size(); ++s) {
      first_column.push_back(first_column.back() + widths[s]);
      column_supernode.insert(column_supernode.end(), widths[s], Int(s + 1));
    }
    // The variable sizes depend on the position alone, so a structure can be built again exactly.
    // They begin 1, 2, 3, 2, which makes point_start 1, 2, 4, 7, 9.
    for (std::int64_t j = 0; j < blocks(); ++j) {
      point_start.push_back(point_start.back() +
                            (block == variable_blocks ? 1 + (j * j + j / 2) % 3 : block));
    }
    std::vector<std::vector<std::pair<Int, Int>>> sources(widths.size());
    for (std::int64_t s = 0; s < supernodes(); ++s) {
      // Rows inside or before the supernode are dropped. They come from a random choice, or from a
      // child that handed over all its rows, some of which lie in this supernode.
      below[s].erase(below[s].begin(), below[s].lower_bound(first_column[s + 1]));
      // The parent is the supernode that owns the first row left, so it always comes later. Its
      // set is complete when the loop reaches it, which is why the supernodes must be taken in
      // ascending order.
      if (!below[s].empty())
        below[column_supernode[*below[s].begin() - 1] - 1].insert(below[s].begin(), below[s].end());
      add_panel(s, below[s]);
      // A target is recorded at its first row, with the number of rows from there to the end of
      // the list. If supernode 1 has rows {3, 4, 7}, with 3 and 4 in supernode 2 and 7 in
      // supernode 3, then 2 receives (1, 3) and 3 receives (1, 1).
      Int left = below[s].size(), last_target = 0;
      for (const Int row : below[s]) {
        const Int target = column_supernode[row - 1];
        if (target != last_target) sources[target - 1].emplace_back(s + 1, left);
        last_target = target;
        --left;
      }
      // Nothing can be added to this list any more, since sources come before their targets. So it
      // can be flattened here, with its sources in ascending order.
      for (const auto& [source, rows] : sources[s]) {
        update_src_list.push_back(source);
        update_src_rows.push_back(rows);
      }
      update_src_count.push_back(sources[s].size());
      update_src_ptr.push_back(update_src_list.size());
    }
  }

  // `count` supernodes of up to `widest` block columns, each with up to three rows of its own choice.
  static supernodal_structure random(int count, int widest, int block_size, unsigned seed) {
    // Numbers are taken straight from the generator and reduced by remainders, without a
    // distribution of the library, so a seed means the same structure everywhere.
    std::mt19937 source(seed);
    std::vector<int> widths(count);
    int total = 0;
    for (int& width : widths) total += width = source() % 3 == 0 ? 1 : 1 + source() % widest;
    std::vector<std::set<Int>> below(count);
    for (auto& rows : below) {
      // Fewer than three rows may remain: equal ones merge in the set, and the constructor drops
      // those that aren't below the supernode.
      for (int k = 0; k < 3; ++k) rows.insert(1 + source() % total);
    }
    return supernodal_structure(widths, below, block_size);
  }

  std::int64_t supernodes() const { return first_column.size() - 1; }
  std::int64_t blocks() const { return first_column.back() - 1; }
  std::int64_t order() const { return point_start.back() - 1; }

  // The result is built from pointers into these vectors, so the structure must stay alive and
  // unchanged while it is used. Variable blocks need the pointers that count values, because a
  // count of blocks doesn't tell where a column starts.
  tembrix::factor_shape<Int> shape() const {
    const bool variable = block == variable_blocks;
    return {
        supernodes(),
        first_column.data(),
        row_index_start.data(),
        row_indices.data(),
        (variable ? lower_value_pointer : lower_pointer).data(),
        (variable ? upper_value_pointer : upper_pointer).data(),
        variable ? tembrix::block_rows::variable(point_start.data()) : tembrix::block_rows::uniform(block)};
  }

 private:
  // Appends one supernode to all row and pointer arrays. Each new pointer continues from the last
  // one, so the calls must come in the order of the supernodes.
  void add_panel(std::int64_t s, const std::set<Int>& below) {
    std::int64_t height = 0;
    // The offset is the number of scalar rows above the block row in its own panel, so it starts
    // from 0 again in each supernode.
    const auto add_row = [&](Int row) {
      row_indices.push_back(row);
      row_offset.push_back(height);
      height += point_start[row] - point_start[row - 1];
    };
    for (Int j = first_column[s]; j < first_column[s + 1]; ++j) add_row(j);
    // At this point only the supernode's own rows are counted, so the height equals the panel's
    // width in scalar columns. The rows below must not be added before it is taken.
    const std::int64_t width = height;
    for (const Int row : below) add_row(row);
    const std::int64_t listed = row_indices.size() + 1 - row_index_start.back();
    row_index_start.push_back(row_indices.size() + 1);
    // L keeps a full rectangle per block column, the diagonal block included, and U keeps just the
    // part beyond the diagonal block. For blocks of 2, two block columns and one row below, the
    // height is 6 and the width 4: each block column adds 3 blocks or 12 values to L, and 1 block
    // or 4 values to U.
    for (Int j = first_column[s]; j < first_column[s + 1]; ++j) {
      const std::int64_t columns = point_start[j] - point_start[j - 1];
      lower_pointer.push_back(lower_pointer.back() + listed);
      upper_pointer.push_back(upper_pointer.back() + below.size());
      lower_value_pointer.push_back(lower_value_pointer.back() + height * columns);
      upper_value_pointer.push_back(upper_value_pointer.back() + (height - width) * columns);
    }
  }
};

// The values and pivots of a factor.
template <class T, class Int>
struct supernodal_factor {
  // The order of the members matters: the sizes of the arrays below are read from `structure`, and
  // `is_lu()` reads `form`, so both must be initialised first.
  supernodal_structure<Int> structure;
  tembrix::factor_form form;
  std::vector<T> lower, upper;
  std::vector<Int> row_pivots, col_pivots;

  // All values are NaN, until somebody factorises.
  supernodal_factor(supernodal_structure<Int> laid_out, tembrix::factor_form form)
      : structure(std::move(laid_out)),
        form(form),
        lower(structure.lower_value_pointer.back() - 1, not_a_number<T>()),
        upper(is_lu() ? structure.upper_value_pointer.back() : 0, not_a_number<T>()),
        row_pivots(structure.order()),
        col_pivots(structure.order()) {}

  // A valid factor with interchanges, of small whole numbers with powers of two to divide by: solves whose
  // solution is whole are exact. What no solve may read stays NaN.
  static supernodal_factor random(supernodal_structure<Int> laid_out, tembrix::factor_form form,
                                  unsigned seed) {
    supernodal_factor factor(std::move(laid_out), form);
    std::mt19937 source(seed);
    for (std::int64_t s = 1; s <= factor.structure.supernodes(); ++s)
      factor.fill(factor.view().panel(s), source);
    return factor;
  }

  bool is_lu() const { return form.kind == tembrix::factor_kind::lu; }

  // Without LU there is no separate U, and its pointer is null. The view points into this factor's
  // vectors and mustn't outlive them.
  tembrix::factor_view<T, Int> view() {
    return {structure.shape(), lower.data(), is_lu() ? upper.data() : nullptr, row_pivots.data(),
            col_pivots.data()};
  }
  tembrix::factor_view<const T, Int> view() const {
    return const_cast<supernodal_factor*>(this)->view().read_only();
  }

  // The matrix that this is the factor of: the sum over the supernodes of their columns of L times their rows
  // of U, or of D L'.
  matrix<T> product() const {
    matrix<T> sum(structure.order(), structure.order());
    for (std::int64_t s = 1; s <= structure.supernodes(); ++s) {
      const auto p = view().panel(s);
      const auto [left, right] = sides(p);
      // Both loops run over all rows listed in the panel, so a supernode adds to a height x height
      // set of entries. Panels overlap in the rows they share, hence the sum.
      p.for_each_row(0, p.listed, [&](std::int64_t j, std::int64_t column) {
        p.for_each_row(0, p.listed, [&](std::int64_t i, std::int64_t row) {
          for (std::int64_t k = 0; k < p.width; ++k) sum(row, column) += left(i, k) * right(j, k);
        });
      });
    }
    return sum;
  }

 private:
  // Writes through the panel's pointers, which is why it can be const. The order of the draws
  // decides what a seed yields.
  void fill(const tembrix::panel<T, Int>& p, std::mt19937& source) const {
    const auto digit = [&] { return int(source() % 3) - 1; };
    // The real part is drawn in a statement of its own, because C++ doesn't fix the order in which
    // arguments are evaluated.
    const auto number = [&] {
      const int re = digit();
      return make<T>(re, digit());
    };
    for (std::int64_t j = 0; j < p.width; ++j) {
      T* const column = p.diagonal + j * p.height;
      // Without LU the column is filled from its diagonal down. What lies above stays NaN, so a
      // solve that reads it spoils its result visibly.
      for (std::int64_t i = is_lu() ? 0 : j; i < p.height; ++i) column[i] = number();
      for (std::int64_t i = 0; is_lu() && i < p.below(); ++i) p.upper[i + j * p.below()] = number();
      // The pivot's size is 1 or 2, so dividing by it is exact. Cholesky keeps it positive; other
      // forms may turn it by -1, or by i if the element is complex and the form isn't hermitian,
      // as a hermitian diagonal must be real.
      const T size = T(1 + source() % 2);
      const T turn = is_complex<T> && !form.hermitian && source() % 2 ? make<T>(0, 1) : T(-1);
      column[j] = form.kind == tembrix::factor_kind::cholesky || source() % 2 ? size : size * turn;
      // Counts from 1 and never points above the column itself: for j = 1 and a width of 4 it is
      // 2, 3 or 4.
      p.row_pivots[j] = j + 1 + source() % (p.width - j);
      p.col_pivots[j] = j + 1 + source() % (p.width - j);
    }
    // About half of the candidates become 2 x 2 pivots, marked by the same negative number in both
    // places. For real values the block is {0, 2; 2, d} with determinant -4, again a power of two.
    // The extra step of j keeps pairs from overlapping.
    for (std::int64_t j = 0; form.kind == tembrix::factor_kind::bunch_kaufman && j + 1 < p.width; ++j) {
      if (source() % 2) continue;
      p.row_pivots[j] = p.row_pivots[j + 1] = -p.row_pivots[j + 1];
      p.diagonal[j + j * p.height] = 0;
      p.diagonal[j + 1 + j * p.height] = is_complex<T> ? make<T>(0, 2) : T(2);
      ++j;
    }
  }

  // The supernode adds left times the plain transpose of right, both height x width.
  std::pair<matrix<T>, matrix<T>> sides(const tembrix::panel<const T, Int>& p) const {
    using tembrix::factor_kind;
    const auto at = [&](std::int64_t i, std::int64_t j) { return p.diagonal[i + j * p.height]; };
    const auto swap_rows = [](matrix<T>& m, std::int64_t i, std::int64_t k, std::int64_t from_column) {
      for (std::int64_t j = from_column; j < m.columns; ++j) std::swap(m(i, j), m(k, j));
    };
    const bool paired = form.kind == factor_kind::bunch_kaufman, unit = form.kind != factor_kind::cholesky;
    matrix<T> left(p.height, p.width), right(p.height, p.width), d(p.width, p.width);
    left.for_each([&](auto i, auto j, T& l) { l = i < j ? T(0) : i == j && unit ? T(1) : at(i, j); });
    // Interchanges were made from the first column on, so they are undone from the last.
    // Bunch-Kaufman swaps start at the pivot's own column, since its earlier columns were left as
    // they were; the other forms swap whole rows.
    for (std::int64_t k = p.width - 1; k >= 0; --k) {
      d(k, k) = form.has_diagonal_step() ? at(k, k) : T(1);
      if (!unit) continue;
      const std::int64_t second = k, partner = std::abs(p.row_pivots[k]) - 1;
      // The entry under the first pivot of a pair belongs to D, so it moves there and leaves a
      // zero in L. `second` keeps the row to swap, while k steps back to the pair's first column.
      if (paired && p.row_pivots[k] < 0) {
        d(k - 1, k - 1) = at(k - 1, k - 1);
        d(k, k - 1) = std::exchange(left(k, k - 1), T(0));
        d(k - 1, k) = tembrix::mirror(d(k, k - 1), form.sign());
        --k;
      }
      swap_rows(left, second, partner, paired ? k : 0);
    }
    // Row i of `right` is column i of the second factor. For LU it comes from the diagonal block
    // first and then from the separate U; otherwise it is D times the mirrored L, for which `left`
    // must already have its interchanges.
    right.for_each([&](auto i, auto j, T& r) {
      if (is_lu()) r = i < j ? T(0) : i < p.width ? at(j, i) : p.upper[i - p.width + j * p.below()];
      for (std::int64_t k = 0; !is_lu() && k < p.width; ++k)
        r += d(j, k) * tembrix::mirror(left(i, k), form.sign());
    });
    // Column interchanges of the matrix are row swaps here, because `right` is transposed.
    for (std::int64_t k = p.width - 1; is_lu() && k >= 0; --k) swap_rows(right, k, p.col_pivots[k] - 1, 0);
    return {left, right};
  }
};

// Every form that a factor of this element type can have.
template <class T>
std::vector<tembrix::factor_form> factor_forms() {
  using enum tembrix::factor_kind;
  if (!is_complex<T>) return {{cholesky}, {diagonal_pivots}, {bunch_kaufman}, {lu}};
  return {{cholesky, true}, {diagonal_pivots},     {diagonal_pivots, true},
          {bunch_kaufman},  {bunch_kaufman, true}, {lu}};
}

// Carries an element type and an index type as one parameter for typed tests.
template <class T, class Int>
struct build {
  using element = T;
  using integer = Int;
};
using all_builds =
    testing::Types<build<float, std::int64_t>, build<double, std::int64_t>,
                   build<std::complex<float>, std::int64_t>, build<std::complex<double>, std::int64_t>,
                   build<float, std::int32_t>, build<double, std::int32_t>,
                   build<std::complex<float>, std::int32_t>, build<std::complex<double>, std::int32_t>>;

}  // namespace ozr::test
