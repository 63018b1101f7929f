// A random exact factor under a subtree map, in read-only memory, and the exported solves as a C caller
// sees them.
#pragma once

#include <bit>
#include <numeric>
#include <string>

#include "common/tembrix/builds.h"
#include "src/tembrix/solve_arguments.h"
#include "src/tembrix/symbolic.h"
#include "tests/support/fenced.h"
#include "tests/support/supernodal.h"

// All arguments are addresses.
#define OZR_DECLARE_ANY(name) extern "C" void name(...);
// The order must be that of the fields of solve_names, which is filled by position; a swapped pair
// would still compile, since all are of one type. `c` is empty for real elements and c_ for
// complex ones. Names that use neither `field` nor `c`, such as the threaded solve, are the same
// in both lists and so are declared twice, which is allowed.
#define OZR_SOLVE_NAMES(X, mark, field, c)       \
  X(ozr_pds_##mark##blkslv_ll_##field)           \
  X(ozr_pds_##mark##blkslv_ll_vbsr_##field)      \
  X(ozr_pds_##mark##blkslv_omp_hvy_##field)      \
  X(ozr_pds_##mark##blkslv_omp_hvy_vbsr_##field) \
  X(ozr_pds_##mark##sssslv_thr_tembrix)          \
  X(ozr_pds_##mark##c##psol_fwgath_tembrix)      \
  X(ozr_pds_##mark##c##psol_fwgath_tembrix_hvy)  \
  X(ozr_pds_##mark##c##psol_bwscat_tembrix)      \
  X(ozr_pds_##mark##c##psol_bwscat_tembrix_hvy)  \
  X(ozr_pds_##mark##c##amuxy_tembrix)            \
  X(ozr_pds_##mark##c_pre_cgs_tembrix)           \
  X(ozr_pds_##mark##cgs_i) X(ozr_pds_##mark##cgs_a) X(ozr_pds_##mark##cgs_b)
// Expanded ahead of the namespace, so the exported names stand at global scope.
#define OZR_DECLARE_BUILD(mark, Int, R) \
  OZR_SOLVE_NAMES(OZR_DECLARE_ANY, mark, real, ) OZR_SOLVE_NAMES(OZR_DECLARE_ANY, mark, cmplx, c_)
OZR_FOR_TEMBRIX_BUILDS(OZR_DECLARE_BUILD)

namespace ozr::test {

using namespace tembrix;
using routine = void (*)(...);

struct solve_names {
  routine ll, ll_vbsr, hvy, hvy_vbsr, threaded, gather, gather_hvy, scatter, scatter_hvy, product, cgs, cgs_i,
      cgs_a, cgs_b;
};
template <class T, class Int>
extern const solve_names names;
// The comma left after the last name is allowed in a braced list.
#define OZR_LISTED(name) name,
#define OZR_LIST_BUILD(mark, Int, R)                                                 \
  template <>                                                                        \
  inline const solve_names names<R, Int>{OZR_SOLVE_NAMES(OZR_LISTED, mark, real, )}; \
  template <>                                                                        \
  inline const solve_names names<std::complex<R>, Int>{OZR_SOLVE_NAMES(OZR_LISTED, mark, cmplx, c_)};
OZR_FOR_TEMBRIX_BUILDS(OZR_LIST_BUILD)

// Numbers go by the address of an `Int`, vectors by that of their elements.
template <class Int, class... Arguments>
void call_with(routine function, Arguments&&... arguments) {
  // Numbers, bools included, are converted to the build's integer, containers become the address
  // of their elements, and pointers, also null ones, stay as they are. A pointer to a number
  // therefore lets the routine write back to the caller, while a plain number is only a copy.
  const auto kept = []<class A>(A& argument) {
    if constexpr (std::is_arithmetic_v<A>) {
      return static_cast<Int>(argument);
    } else if constexpr (requires { argument.data(); }) {
      return argument.data();
    } else {
      return argument;
    }
  };
  const auto passed = []<class A>(A& argument) -> const void* {
    if constexpr (std::is_arithmetic_v<A>) {
      return &argument;
    } else {
      return argument;
    }
  };
  // The parameters `values` own the converted numbers, so their addresses hold until the routine
  // returns.
  [&](auto... values) { function(passed(values)...); }(kept(arguments)...);
}

// The base copies the values in before the memory is locked. From then on a solve that writes to
// its factor or map stops the test at once.
template <class T>
struct read_only : fenced<T> {
  explicit read_only(const std::vector<T>& values) : fenced<T>(values, fence::behind) {
    this->make_read_only();
  }
};

// Nodes are numbered leaves first, then level by level. Every fifth is empty, the others have
// `per_node` supernodes.
template <class Int>
struct mapped_structure {
  std::vector<Int> map;
  std::vector<int> widths;
  std::vector<std::set<Int>> below;

  // The map without memory serves only to ask for the length; the real one is laid over the vector
  // afterwards.
  mapped_structure(int leaves, int per_node, int widest) : map(subtree_map<Int>{nullptr, leaves}.length()) {
    const subtree_map<Int> tree{map.data(), leaves};
    std::mt19937 source(leaves);
    std::vector<int> first_column{1};
    for (int level = 0, node = 0; level < tree.levels(); ++level) {
      for (int leaf = 0; leaf < leaves; leaf += 1 << level, ++node) {
        // An empty node keeps a pair whose last is one less than its first. With four leaves and
        // two supernodes per node the leaves get 1-2, 3-4, 5-6 and 7-6, and the next node starts
        // again at 7.
        const Int first = widths.size() + 1;
        for (int k = 0; k < per_node && node % 5 != 3; ++k) {
          widths.push_back(1 + source() % widest);
          first_column.push_back(first_column.back() + widths.back());
        }
        const Int pair[] = {first, Int(widths.size())};
        // A node is entered once for each leaf under it, so that a walk from any leaf to the root
        // finds its pairs at the leaf's own place.
        for (int under = leaf; under < leaf + (1 << level); ++under)
          std::copy_n(pair, 2, tree.node_pair(under, level));
        if (level == 0) std::copy_n(pair, 2, tree.leaf_pair(leaf));
      }
    }
    below.resize(widths.size());
    for (int leaf = 0; leaf < leaves; ++leaf) {
      for (int level = 0; level < tree.levels(); ++level) {
        for (auto s = tree.node(leaf, level).first; s <= tree.node(leaf, level).last; ++s) {
          // Rows are drawn only from the node itself or from those above it on the same path.
          // Entries that tie two separate branches would break the independence on which the
          // threads rely.
          const supernode_range to = tree.node(leaf, level + source() % (tree.levels() - level));
          if (!to.empty())
            below[s - 1].insert(first_column[to.first - 1] +
                                source() % (first_column[to.last] - first_column[to.first - 1]));
        }
      }
    }
  }
};

// The members are built in the order of their declaration, and that order matters: the map's
// widths and rows shape the factor, and the factor yields the product and the read-only copies.
template <class T, class Int>
struct solved_system {
  Int leaves;
  mapped_structure<Int> mapped;
  supernodal_factor<T, Int> factor;
  matrix<T> a;  // in the factor's order
  const supernodal_structure<Int>& s = factor.structure;
  read_only<T> lower{factor.lower}, upper{factor.upper};
  read_only<Int> row_pivots{factor.row_pivots}, col_pivots{factor.col_pivots}, row_indices{s.row_indices},
      map{mapped.map};

  solved_system(factor_form form, int block, int leaves = 4, int per_node = 2, int widest = 3)
      : leaves(leaves),
        mapped(leaves, per_node, widest),
        factor(supernodal_factor<T, Int>::random({mapped.widths, mapped.below, block}, form, 3)),
        a(factor.product()) {}

  bool is_variable() const { return s.block == variable_blocks; }
  // Variable blocks differ in size, so their values are found through a pointer array of their
  // own.
  const std::int64_t* upper_pointer() const {
    return (is_variable() ? s.upper_value_pointer : s.upper_pointer).data();
  }
  // The number follows from the element and the form: a complex factor with diagonal pivots is -4
  // if hermitian and 6 if not, while a real one is -2.
  int type() const {
    if (factor.is_lu()) return is_complex<T> ? 13 : 11;
    if (factor.form.kind == factor_kind::cholesky) return is_complex<T> ? 4 : 2;
    return !is_complex<T> ? -2 : factor.form.hermitian ? -4 : 6;
  }

  // `op`: 0, 1 or 2 for A, its transpose and its conjugate transpose.
  static std::vector<T> times(const matrix<T>& a, int op, const std::vector<T>& x) {
    // Columns lie one behind the other, each a.rows long. For a transpose the entry (i, j) takes x
    // at i and adds to y at j, so the matrix is not copied.
    std::vector<T> y(x.size());
    for (std::size_t c = 0; c < x.size(); c += a.rows) {
      for (std::int64_t j = 0; j < a.rows; ++j) {
        for (std::int64_t i = 0; i < a.rows; ++i)
          y[c + (op ? j : i)] += (op == 2 ? conjugate(a(i, j)) : a(i, j)) * x[c + (op ? i : j)];
      }
    }
    return y;
  }

  // The defaults ask for a whole solve with A on one thread. Range, mode and diagonal_with_forward
  // have no effect over the map, and marks have none without it. A null nrhs means that the
  // columns are counted from the size of x.
  struct block_call {
    int op = 0, stage = 0;
    bool over_map = false;
    supernode_range range{1, -1};  // all
    int mode = 0;
    bool diagonal_with_forward = false;
    Int* marks = nullptr;
    const Int* nrhs = nullptr;
  };

  // Answers the error word.
  Int block_solve(std::vector<T>& x, block_call c) const {
    // The four routines share one argument list except in three places, which the callers fill in:
    // the range, the schedule and the last flag.
    const auto with = [&](routine function, const auto& range, const auto& schedule, const auto& last) {
      const Int columns = x.size() / s.order();
      // Starts at a value that is no expected answer, so a routine that forgets to set the error
      // word is noticed.
      Int error = 99;
      const auto arguments = std::tuple_cat(
          std::tuple(std::max<int>(s.block, 1), s.blocks(), nullptr, c.nrhs ? c.nrhs : &columns, nullptr,
                     s.supernodes()),
          range,
          std::tuple(s.first_column.data(), s.row_index_start.data(), row_indices.data(),
                     s.lower_pointer.data(), lower.data(), upper_pointer(), upper.data(), row_pivots.data(),
                     col_pivots.data(), x.data(), factor.form.kind != factor_kind::bunch_kaufman),
          schedule,
          std::tuple(factor.form.kind == factor_kind::cholesky ? 0 : 2, factor.is_lu(), factor.form.sign(),
                     c.stage, c.op),
          last, std::tuple(&error, s.lower_value_pointer.data(), s.row_offset.data(), s.point_start.data()));
      std::apply([&](auto... each) { call_with<Int>(function, each...); }, arguments);
      return error;
    };
    const solve_names& all = names<T, Int>;
    std::vector<Int> marks(s.supernodes());
    // The routine gets the address of the first number and finds the mode in the second.
    const Int mode[] = {0, c.mode};
    if (c.over_map) {
      return with(is_variable() ? all.hvy_vbsr : all.hvy, std::tuple(),
                  std::tuple(leaves, map.data(), c.marks ? c.marks : marks.data()), std::tuple());
    }
    // A negative last supernode stands for the end, so the default range becomes 1 to
    // s.supernodes().
    return with(is_variable() ? all.ll_vbsr : all.ll,
                std::tuple(c.range.first, c.range.last < 0 ? s.supernodes() : c.range.last),
                std::tuple(&mode[0]), std::tuple(c.diagonal_with_forward));
  }
};

// The same system as its caller has it: rows in another order, scaled and, for LU, matched.
template <class T, class Int>
struct callers_system : solved_system<T, Int> {
  using solved_system<T, Int>::s;
  std::vector<Int> perm, block_start{1}, match;
  std::vector<real_of<T>> scaling;
  matrix<T> given{s.order(), s.order()};
  solver_words words{};
  pds_partial_solve partial{};

  template <class... Shape>
  explicit callers_system(factor_form form, Shape... shape)
      : solved_system<T, Int>(form, shape...), perm(s.blocks()), match(s.order()) {
    const std::int64_t n = s.order();
    std::mt19937 source(1);
    for (std::vector<Int>* order : {&perm, &match}) {
      std::iota(order->begin(), order->end(), 1);
      // Only LU can have its rows matched to other columns. For the symmetric kinds match stays 1,
      // 2, 3 and so on, which keeps the given matrix symmetric.
      if (order == &perm || this->factor.is_lu()) std::ranges::shuffle(*order, source);
    }
    block_start.resize(s.blocks() + 1);
    // Sizes are stored one place late and then summed from the leading 1. Blocks of 2, 1 and 3
    // rows with perm 2, 3, 1 give 1, 3, 2, 1 and so the starts 1, 4, 6, 7.
    for (std::int64_t k = 0; k < s.blocks(); ++k)
      block_start[perm[k]] = s.point_start[k + 1] - s.point_start[k];
    std::partial_sum(block_start.begin(), block_start.end(), block_start.begin());
    std::vector<std::int64_t> row;
    for (const Int block : perm) {
      // Lists for each row of the factor the caller's row, counted from 0. The example above gives
      // 3, 4, 5, 0, 1, 2.
      for (std::int64_t i = block_start[block - 1]; i < block_start[block]; ++i) row.push_back(i - 1);
    }
    // The first half scales columns and the second rows. The factors are 0.5, 1 or 2, so scaling
    // causes no rounding. Outside LU both halves are equal, again for symmetry.
    for (std::int64_t i = 0; i < 2 * n; ++i)
      scaling.push_back(i < n || this->factor.is_lu() ? 0.5 * (1 << source() % 3) : scaling[i - n]);
    this->a.for_each([&](auto k, auto l, T value) {
      const std::int64_t i = match[row[k]] - 1, j = row[l];
      // Undoes in advance what the solve applies: with matching, order and both scalings put on,
      // the entry is `value` again.
      given(i, j) = value / (scaling[n + i] * scaling[j]);
    });

    words.block_rows = s.blocks();
    words.value_kind = is_complex<T> ? 2 : 1;
    words.matrix_type = this->type();
    // One thread by default; tests that want more raise it.
    words.thread_count = 1;
    words.supernode_count = s.supernodes();
    words.pivoting = form.kind == factor_kind::bunch_kaufman;
    words.tree_groups = this->leaves;
    words.matching_on = 1;
    words.components = s.block;
    words.vbsr = this->is_variable();
  }

  // Answers the error flag. Works on a copy of the words, which stay as they are.
  std::int64_t solve(std::vector<T>& b, std::vector<T>& x, solver_words used) const {
    std::vector<T> work(s.order());
    used.error_flag = 99;
    call_with<Int>(names<T, Int>.threaded, b.size() / s.order(), x, b, perm, nullptr, s.first_column,
                   s.row_index_start, this->row_indices, s.lower_pointer, this->lower, this->upper_pointer(),
                   this->upper, s.column_supernode, this->row_pivots, this->col_pivots, &used, &partial, work,
                   match, scaling, this->map, nullptr, s.lower_value_pointer, s.row_offset, s.point_start,
                   block_start);
    // The code must agree with the flag: -1 for any failure, otherwise 0.
    EXPECT_EQ(used.error_code, used.error_flag ? -1 : 0);
    return used.error_flag;
  }
  std::vector<T> solution(std::vector<T> b) const {
    // Not-a-number in x exposes every entry that the solve leaves unwritten. With overwrite_rhs
    // the answer is in b, a copy, so the caller's vector stays as it was.
    std::vector<T> x(b.size(), not_a_number<T>());
    EXPECT_EQ(solve(b, x, words), 0);
    return words.overwrite_rhs ? b : x;
  }
};

}  // namespace ozr::test
