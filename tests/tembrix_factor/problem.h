// A random matrix on a supernodal structure, handed over as the launchers of the factorisation want it.
#pragma once

#include <numeric>
#include <string>

#include "src/tembrix/factor_arguments.h"
#include "tests/support/supernodal.h"

namespace ozr::test {

using tembrix::factor_form;
using tembrix::factor_kind;

// Large entries lie where only the pivoting of the form finds them, so that the matrix is well conditioned
// and a factor without the right interchanges is not.
template <class T, class Int>
matrix<T> matrix_on(const supernodal_structure<Int>& structure, factor_form form, unsigned seed) {
  const std::int64_t n = structure.order();
  // Only the positions on the structure are taken from these numbers.
  const matrix<T> numbers = random_matrix<T>(n, n, seed);
  matrix<T> a(n, n);
  // For a symmetric form each write also fills the mirrored place, so the matrix stays symmetric
  // whatever the order of the writes. The mirrored one goes first: on the diagonal both hit the
  // same entry, and the second leaves a real value there for a Hermitian form.
  const auto set = [&](std::int64_t i, std::int64_t j, T value) {
    if (form.kind != factor_kind::lu) a(j, i) = tembrix::mirror(value, form.sign());
    a(i, j) = i == j && form.hermitian ? std::real(value) : value;
  };
  std::mt19937 source(seed);
  for (std::int64_t s = 1; s <= structure.supernodes(); ++s) {
    const auto p = structure.shape().shape(s);
    std::vector<std::int64_t> own(p.width);
    std::iota(own.begin(), own.end(), p.first_row);
    for (const std::int64_t j : own) {
      p.for_each_row(0, p.listed, [&](std::int64_t, std::int64_t i) {
        // About a fifth of the places is left out, so that add_entry meets zero blocks to drop.
        if ((i + j) % 5 != 0) set(i, j, numbers(i, j)), set(j, i, numbers(j, i));
      });
    }
    // Large entries off the diagonal stay among the supernode's own rows and columns. An LU gets
    // one in each row and column there: own rows in the order 3, 1, 2 put them at (3, 1), (1, 2)
    // and (2, 3). Bunch-Kaufman gets some pairs off the diagonal beside single diagonal entries,
    // the other forms diagonal entries alone.
    std::shuffle(own.begin(), own.end(), source);
    for (std::int64_t k = 0; k < p.width; ++k) {
      const double size = (2.0 + source() % 4) * n;
      const T large = form.kind == factor_kind::cholesky ? T(size) : make<T>(source() % 2 ? size : -size, n);
      if (form.kind == factor_kind::lu) {
        set(own[k], p.first_row + k, large);
      } else if (form.kind == factor_kind::bunch_kaufman && k + 1 < p.width && source() % 3 != 0) {
        set(own[k], own[k + 1], large);
        // The pair has used up two rows, so neither gets another large entry.
        ++k;
      } else {
        set(own[k], own[k], large);
      }
    }
  }
  return a;
}

// What Gauss's elimination of the first rows leaves of the others, by rows.
template <class T>
std::vector<T> schur_complement(matrix<T> a, std::int64_t first) {
  for (std::int64_t k = 0; k < first; ++k) {
    std::int64_t p = k;
    // The pivot is sought among the first rows alone. Exchanging those doesn't change what is left
    // of the others, while a row fetched from below would.
    for (std::int64_t i = k; i < first; ++i) p = std::abs(a(i, k)) > std::abs(a(p, k)) ? i : p;
    for (std::int64_t j = 0; j < a.columns; ++j) std::swap(a(k, j), a(p, j));
    for (std::int64_t i = k + 1; i < a.rows; ++i) {
      // j starts past k, so a(i, k) keeps its value while the whole row is reduced with it.
      for (std::int64_t j = k + 1; j < a.columns; ++j) a(i, j) -= a(i, k) / a(k, k) * a(k, j);
    }
  }
  std::vector<T> rest;
  for (std::int64_t i = first; i < a.rows; ++i) {
    for (std::int64_t j = first; j < a.columns; ++j) rest.push_back(a(i, j));
  }
  return rest;
}

// How the input is written down; the matrix that the factor must multiply out to stays the same.
// by_rows doesn't change the values of variable blocks, which go in by columns.
struct input_style {
  bool by_rows = false;  // of blocks
  bool scaled = false;
};

// One system with all that a launcher reads and writes. The constructor turns the matrix into
// input lists, arguments() lends pointers to them, and is_factorised() multiplies the factor out
// and compares. A run changes the object, so take a copy before it, and call arguments() on the
// copy, or the run would still work on the first one.
template <class T, class Int>
struct problem {
  supernodal_factor<T, Int> factor;
  matrix<T> a;  // in the factor's order, scaled
  input_style style;

  std::vector<T> values;
  std::vector<real_of<T>> scaling;
  std::vector<Int> unpermuted, entry_start{1}, upper_entry_start{1}, entry_value, entry_row_scale,
      value_column;
  std::vector<std::int64_t> entry_target, upper_entry_target, value_block_start;
  std::vector<Int> schedule, factored;
  // -7, like the 9s in factored, is a start value by which a test can tell that a run wrote
  // nothing.
  Int replaced = -7, positive = -7, negative = -7, error = -7;

  problem(const supernodal_structure<Int>& structure, factor_form form, input_style style = {})
      : problem(structure, form, matrix_on<T>(structure, form, 5), style) {}

  problem(const supernodal_structure<Int>& structure, factor_form form, matrix<T> given,
          input_style style = {})
      : factor(structure, form), a(std::move(given)), style(style), factored(structure.supernodes(), 9) {
    const std::int64_t n = structure.blocks();
    // The original order is the reverse of the factor's, counted from 1: for three blocks 3, 2, 1.
    for (std::int64_t j = 0; j < n; ++j) unpermuted.push_back(n - j);
    // The scales are 1, 2 or 4, powers of two, so that dividing by them and multiplying back is
    // exact. The second half of the list belongs to the rows of an LU.
    for (std::int64_t j = 0; j < 2 * n; ++j) scaling.push_back(style.scaled ? 1 << (j * j % 7 % 4) : 1);
    // Ascending, with every third number negated: 1, 2, -3, 4, 5, -6.
    for (Int s = 1; s <= structure.supernodes(); ++s) schedule.push_back(s % 3 == 0 ? -s : s);
    // The first mark carries the block style into the run, which later overwrites it. Without
    // supernodes there is no such entry.
    if (!factored.empty()) factored[0] = style.by_rows;

    for_each_column([&](std::int64_t j, const tembrix::panel_shape<Int>& p) {
      // An LU takes the column from the top of its supernode, a symmetric form from the diagonal
      // block down.
      for (std::int64_t k = factor.is_lu() ? 0 : j - p.first_block; k < p.listed; ++k) {
        const std::int64_t i = p.row_list[k], position = structure.lower_pointer[j - 1] + k;
        // A symmetric form may bring a block from either side. Block (4, 1) goes in as (1, 4),
        // because 4 + 2 divides by 3, and its target is negated to say so. Positions count from 1,
        // so the sign can't get lost on a zero.
        const bool mirrored = !factor.is_lu() && i != j && (i + 2 * j) % 3 == 0;
        if (mirrored ? add_entry(j, i, i) : add_entry(i, j, i))
          entry_target.push_back(mirrored ? -position : position);
      }
      entry_start.push_back(entry_target.size() + 1);
    });
    // The upper part comes after the whole lower one, because entry_value and the scale lists run
    // on through both while targets and starts are kept apart. Positions leave out the supernode's
    // own blocks, which sit in the lower part. A symmetric form adds no entries here but still
    // gets its starts, all 1.
    for_each_column([&](std::int64_t j, const tembrix::panel_shape<Int>& p) {
      for (std::int64_t k = p.blocks; factor.is_lu() && k < p.listed; ++k) {
        if (add_entry(j, p.row_list[k], j))
          upper_entry_target.push_back(structure.upper_pointer[j - 1] + k - p.blocks);
      }
      upper_entry_start.push_back(upper_entry_target.size() + 1);
    });
  }

  const supernodal_structure<Int>& structure() const { return factor.structure; }
  bool has_variable_blocks() const { return structure().block == variable_blocks; }

  // The pointers are lent from this object: they go stale when one of its vectors is reallocated
  // or the object goes away. Tests change single fields of the result before they launch.
  tembrix::factor_arguments<T, Int> arguments() {
    const supernodal_structure<Int>& laid_out = structure();
    tembrix::factor_arguments<T, Int> given;
    given.order = laid_out.blocks();
    given.matrix_values = values.data();
    given.entry_start = entry_start.data();
    given.entry_target = entry_target.data();
    given.entry_value = entry_value.data();
    given.upper_entry_start = upper_entry_start.data();
    given.upper_entry_target = upper_entry_target.data();
    given.lower_pointer = laid_out.lower_pointer.data();
    given.upper_pointer = laid_out.upper_pointer.data();
    // With variable blocks, 2 goes with entries that are whole blocks; the queue test that hands
    // over single values sets 1 instead.
    given.block_size = has_variable_blocks() ? 2 : laid_out.block;
    given.scaling_factors = scaling.data();
    given.entry_row_scale = entry_row_scale.data();
    given.value_scale_index = value_column.data();
    given.unpermuted_index = unpermuted.data();
    given.update_marker = laid_out.update_src_count.data();
    given.update_start = laid_out.update_src_ptr.data();
    given.update_source = laid_out.update_src_list.data();
    given.update_rows = laid_out.update_src_rows.data();
    given.supernode_count = laid_out.supernodes();
    given.supernode_first_column = laid_out.first_column.data();
    given.column_supernode = laid_out.column_supernode.data();
    given.row_index_start = laid_out.row_index_start.data();
    given.row_indices = laid_out.row_indices.data();
    if (has_variable_blocks()) use_variable_blocks(given);
    given.unsymmetric = factor.is_lu();
    // Three flags tell the kinds apart: unsymmetric stands for LU, pivoting 0 for Cholesky, and
    // missing row interchanges set Bunch-Kaufman off from diagonal pivots.
    given.pivoting = factor.form.kind == factor_kind::cholesky ? 0 : 2;
    given.row_interchanges = factor.form.kind != factor_kind::bunch_kaufman;
    given.conjugation_sign = factor.form.sign();
    given.scaling_enabled = style.scaled;
    given.lower_values = factor.lower.data();
    given.upper_values = factor.upper.data();
    given.row_pivots = factor.row_pivots.data();
    given.col_pivots = factor.col_pivots.data();
    given.factored = factored.data();
    given.bad_pivots = &replaced;
    given.positive_pivots = &positive;
    given.negative_pivots = &negative;
    given.error = &error;
    given.schedule = schedule.data();
    return given;
  }

  void use_variable_blocks(tembrix::factor_arguments<T, Int>& given) const {
    given.vbsr_lower_pointer = structure().lower_value_pointer.data();
    given.vbsr_point_start = structure().point_start.data();
    given.value_block_start = value_block_start.data();
  }

  testing::AssertionResult is_factorised() const {
    const std::int64_t n = structure().order();
    if (error != 0) return testing::AssertionFailure() << "error " << error;
    return close(factor.product().values, a.values, tolerance<T>(16, 6.0 * n));
  }

  testing::AssertionResult has_the_bits_of(const supernodal_factor<T, Int>& other) const {
    if (factor.row_pivots != other.row_pivots || factor.col_pivots != other.col_pivots)
      return testing::AssertionFailure() << "other pivots";
    const testing::AssertionResult lower = close(factor.lower, other.lower, 0);
    return lower ? close(factor.upper, other.upper, 0) : lower;
  }

 private:
  template <class Visit>
  void for_each_column(const Visit& visit) const {
    for (std::int64_t j = 1; j <= structure().blocks(); ++j)
      visit(j, structure().shape().shape(structure().column_supernode[j - 1]));
  }

  // Puts block (i, j) into the input, unless it is zero. One triangle holds only the upper half of a
  // diagonal block.
  bool add_entry(std::int64_t i, std::int64_t j, std::int64_t scaled_by) {
    const tembrix::block_rows rows = structure().shape().rows;
    const std::int64_t height = rows.size(i), width = rows.size(j);
    // The value handed over is the matrix entry divided by both scales, so the scaling in the run
    // must bring it back. Scales are looked up by original index, and an LU finds those of its
    // rows behind those of its columns.
    const real_of<T> scale = scaling[(factor.is_lu() ? structure().blocks() : 0) + unpermuted[i - 1] - 1] *
                             scaling[unpermuted[j - 1] - 1];
    std::vector<T> block(height * width);
    for (std::int64_t r = 0; r < height; ++r) {
      for (std::int64_t c = 0; c < width; ++c) {
        // 77 fills the half that isn't part of the input; a run that reads it gets a wrong
        // product.
        const bool hidden = !factor.is_lu() && i == j && r > c;
        block[style.by_rows && !has_variable_blocks() ? r * width + c : c * height + r] =
            hidden ? T(77) : a(rows.first_row(i) + r, rows.first_row(j) + c) / scale;
      }
    }
    // A diagonal block stays even when it is zero, so no column is without an entry.
    if (i != j && block == std::vector<T>(block.size())) return false;
    // The offset is noted before the values go in and counts from 0, while the number in
    // entry_value counts from 1. With blocks of four values the second gets offset 4 and number 2.
    value_block_start.push_back(values.size());
    values.insert(values.end(), block.begin(), block.end());
    entry_value.push_back(value_block_start.size());
    entry_row_scale.push_back(unpermuted[scaled_by - 1]);
    value_column.push_back(unpermuted[j - 1]);
    return true;
  }
};

using complex = std::complex<double>;
using structure = supernodal_structure<std::int64_t>;
template <class T>
using wide_problem = problem<T, std::int64_t>;

inline constexpr int block_forms[] = {1, 2, variable_blocks};

inline std::string describe(factor_form form, int block) {
  return "kind " + std::to_string(static_cast<int>(form.kind)) + (form.hermitian ? ", Hermitian" : "") +
         ", block " + std::to_string(block);
}

}  // namespace ozr::test
