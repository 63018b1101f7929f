// A factor in the core's store, and the exported drivers called on it as a C caller would: with every
// argument at its own position, and null at those that aren't read.
#pragma once

#include <string>

#include "platform/core/tembrix/ooc/panel_store.h"
#include "src/tembrix/door/stored_factor.h"
#include "tests/tembrix_factor/launchers.h"
#include "tests/tembrix_factor/problem.h"

namespace ozr::test {

using ozr::tembrix::door::window_plan;
using tembrix::ooc_family;
using tembrix::panel_kind;

// The drivers differ in their argument lists, so they are kept as untyped functions. The family
// tells `stored` which positions to fill, and call_driver casts back before the call.
struct driver_pair {
  ooc_family family;
  factor_form form;
  void (*factorise)(), (*solve)();

  std::string name() const {
    return "family " + std::to_string(static_cast<int>(family)) + ", " + describe(form, 1);
  }
};

// Those of L D L' twice, for both rules of pivoting.
template <class T, class Int>
std::vector<driver_pair> drivers();

// clang-format off
#define OZR_NAMES(b, factorise, solve) ozr_pds_##b##factorise##_ooc_omp_tembrix, ozr_pds_##b##solve##_ooc_tembrix
// The empty parameter lists serve only to take the addresses. C linkage leaves the parameters out
// of the symbol's name, so the declarations still link.
#define OZR_DECLARE(b, factorise, solve) \
  extern "C" void ozr_pds_##b##factorise##_ooc_omp_tembrix(), ozr_pds_##b##solve##_ooc_tembrix();
// The first five entries of both lists must follow the enum below, and the complex list adds the
// two Hermitian forms of L D L' at 5 and 6. Mind the names: blkl is Cholesky in the real list,
// while c_blkl is the complex symmetric L D L'. The specialisations are inline because several
// sources may include this header.
#define OZR_DRIVERS(b, Int, R)                                                                                   \
  OZR_DECLARE(b, blkl, blkslvs) OZR_DECLARE(b, ch_blkl, ch_blkslvs) OZR_DECLARE(b, blkldl, blkldlslvs)           \
  OZR_DECLARE(b, c_blkl, c_blkslvs) OZR_DECLARE(b, ch_blkldl, ch_blkldlslvs) OZR_DECLARE(b, blklu, blkslv)       \
  OZR_DECLARE(b, c_blklu, c_blkslv) OZR_DECLARE(b, blklu_unsym, blkslv_unsym)                                    \
  OZR_DECLARE(b, c_blklu_unsym, c_blkslv_unsym)                                                                  \
  template <>                                                                                                    \
  inline std::vector<driver_pair> drivers<R, Int>() {                                                            \
    return {{ooc_family::cholesky, {factor_kind::cholesky}, OZR_NAMES(b, blkl, blkslvs)},                        \
            {ooc_family::indefinite, {factor_kind::diagonal_pivots}, OZR_NAMES(b, blkldl, blkldlslvs)},          \
            {ooc_family::indefinite, {factor_kind::bunch_kaufman}, OZR_NAMES(b, blkldl, blkldlslvs)},            \
            {ooc_family::lu_partial, {factor_kind::lu}, OZR_NAMES(b, blklu, blkslv)},                            \
            {ooc_family::lu_complete, {factor_kind::lu}, OZR_NAMES(b, blklu_unsym, blkslv_unsym)}};              \
  }                                                                                                              \
  template <>                                                                                                    \
  inline std::vector<driver_pair> drivers<std::complex<R>, Int>() {                                              \
    return {{ooc_family::cholesky, {factor_kind::cholesky, true}, OZR_NAMES(b, ch_blkl, ch_blkslvs)},            \
            {ooc_family::indefinite, {factor_kind::diagonal_pivots}, OZR_NAMES(b, c_blkl, c_blkslvs)},           \
            {ooc_family::indefinite, {factor_kind::bunch_kaufman}, OZR_NAMES(b, c_blkl, c_blkslvs)},             \
            {ooc_family::lu_partial, {factor_kind::lu}, OZR_NAMES(b, c_blklu, c_blkslv)},                        \
            {ooc_family::lu_complete, {factor_kind::lu}, OZR_NAMES(b, c_blklu_unsym, c_blkslv_unsym)},           \
            {ooc_family::indefinite, {factor_kind::diagonal_pivots, true}, OZR_NAMES(b, ch_blkldl, ch_blkldlslvs)}, \
            {ooc_family::indefinite, {factor_kind::bunch_kaufman, true}, OZR_NAMES(b, ch_blkldl, ch_blkldlslvs)}};  \
  }
// clang-format on
OZR_FOR_TEMBRIX_BUILDS(OZR_DRIVERS)
#undef OZR_DRIVERS
#undef OZR_DECLARE
#undef OZR_NAMES

// Places in that list.
enum { cholesky, plain_pivots, paired_pivots, lu_partial, lu_complete };

// A perfect tree of four levels in postorder, whose nodes have one to three supernodes; the fourth has none.
template <class Int>
struct tree_structure {
  static constexpr int levels = 4;
  // The last supernode of each node, counted from 1. An empty node repeats the number of the node
  // before it.
  std::vector<std::int64_t> node_end;
  // Must stay below node_end: grow() fills that vector while this member is being initialised.
  supernodal_structure<Int> structure;

  explicit tree_structure(int widest = 5) : structure(grow(widest)) {}

  // Windows for the longest branch of each group, and so many of the largest panels beside it.
  window_plan plan(std::vector<std::int64_t> group_start, std::int64_t panels) const {
    using ozr::tembrix::door::postorder_number;
    using ozr::tembrix::door::window_lengths;
    // Rows and values are maximised separately, so the two may come from different supernodes.
    const auto widen = [](window_lengths& most, window_lengths next) {
      most = {std::max(most.rows, next.rows), std::max(most.values, next.values)};
    };
    window_lengths panel, branch;
    for (std::int64_t s = 1; s <= structure.supernodes(); ++s)
      widen(panel, window_lengths::of(structure.shape(), {s, s}));
    // Without groups the window holds two of the largest panels, and the empty tables stand for a
    // plan without branches.
    if (group_start.empty()) return {{2 * panel.rows, 2 * panel.values}, {}, {}};
    for (int leaf = 0; leaf < 1 << (levels - 1); ++leaf) {
      window_lengths sum;
      for (int level = 1; level <= levels; ++level) {
        // The sum starts again at the first level of a group, as a branch needs room only for its
        // part within one group. With {1, 3, 4, 5} levels 1 and 2 are added up, and 3 and 4 stand
        // alone; 5 is just the end.
        if (std::ranges::count(group_start, level) > 0) sum = {};
        // The first argument is the last leaf, counted from 1, below the ancestor at this level.
        // Leaf 5 gives 6, 6, 8, 8 on its way up, which are the nodes 9, 10, 14 and 15.
        const std::int64_t node = postorder_number(((leaf >> (level - 1)) + 1) << (level - 1), level);
        // A node starts after the end of the one before, and node 1 has none before it. For an
        // empty node the range ends one before it starts.
        const auto own = window_lengths::of(structure.shape(),
                                            {node == 1 ? 1 : node_end[node - 2] + 1, node_end[node - 1]});
        widen(branch, sum = {sum.rows + own.rows, sum.values + own.values});
      }
    }
    return {
        {branch.rows + panels * panel.rows, branch.values + panels * panel.values}, node_end, group_start};
  }
  window_plan in_sequence() const { return plan({}, 0); }
  window_plan by_branches() const { return plan({1, 3, 4, 5}, 1); }

 private:
  supernodal_structure<Int> grow(int widest) {
    // The seed is fixed, and the standard prescribes this generator's numbers but not those of its
    // distributions. With plain remainders the tree is the same everywhere.
    std::mt19937 source(3);
    std::vector<int> widths, first{1};
    std::vector<std::set<Int>> below;
    const auto add_subtree = [&](const auto& self, int level) -> void {
      // Whatever is added from here on, by the children or by this node itself, lies below the
      // supernodes that follow in this node.
      const std::size_t first_descendant = widths.size();
      for (int child = 0; child < 2 && level > 1; ++child) self(self, level - 1);
      // Three finished nodes mean that this is the fourth, which stays empty.
      for (int count = node_end.size() == 3 ? 0 : 1 + source() % 3; count > 0; --count) {
        const int width = source() % 4 == 0 ? 1 : 1 + source() % widest;
        // Each column of the new supernode becomes a row of an earlier one with a chance of one in
        // four. Only supernodes of the same subtree are considered, so separate branches never get
        // a row in common.
        for (std::size_t s = first_descendant; s < widths.size(); ++s) {
          for (int k = 0; k < width; ++k) {
            if (source() % 4 == 0) below[s].insert(first.back() + k);
          }
        }
        // These grow after the loop, which still needs first.back() as the new supernode's first
        // column and must not meet the supernode itself.
        widths.push_back(width);
        first.push_back(first.back() + width);
        below.emplace_back();
      }
      node_end.push_back(widths.size());
    };
    add_subtree(add_subtree, levels);
    return {widths, below};
  }
};

// Here k only repeats the element type, once for each parameter. Arguments count from 1, so at[0]
// is never passed on.
template <class Result, std::size_t... k>
Result call_driver(void (*driver)(), const positions& at, std::index_sequence<k...>) {
  return reinterpret_cast<Result (*)(std::tuple_element_t<k, positions>...)>(driver)(at[k + 1]...);
}

template <class T, class Int>
struct stored : problem<T, Int> {
  driver_pair pair;
  ozr::tembrix::door::stored_factor<T, Int> file;
  tembrix::pds_ooc_context<Int>& context = file.context;
  // An index into "NTC". The drivers get its address and right_hand_sides reads it too, so a test
  // that changes it changes both sides alike.
  Int op = 0;

  ozr_core::tembrix::panel_store& store() const {
    return *static_cast<ozr_core::tembrix::panel_store*>(file.store.handle());
  }

  stored(const supernodal_structure<Int>& structure, driver_pair pair, const window_plan& plan,
         bool scaled = false)
      : stored(structure, pair, plan, matrix_on<T>(structure, pair.form, 5), scaled) {}
  // The base is built first because `file` takes its arguments. The column pivots are then set to
  // no interchange, counted from 1 within each supernode: if one starts at column 8, j = 9 gets 9
  // + 2 - 8 = 3.
  stored(const supernodal_structure<Int>& structure, driver_pair pair, const window_plan& plan, matrix<T> a,
         bool scaled = false)
      : problem<T, Int>(structure, pair.form, std::move(a), {.scaled = scaled}),
        pair(pair),
        file(this->arguments()) {
    file.use(plan);
    // What the drivers without these interchanges amount to.
    for (std::int64_t j = 0; j < structure.order(); ++j)
      this->factor.col_pivots[j] = j + 2 - structure.first_column[structure.column_supernode[j] - 1];
  }

  auto factorisation() {
    auto call = file.factorisation(this->arguments());
    call.given.solve_op = &op;
    return call;
  }

  // The temporary call lives until the driver has returned, so what `given` refers to in it stays
  // valid.
  Int factorise() { return factorise(factorisation().given); }
  Int factorise(const tembrix::ooc_factor_arguments<T, Int>& a) {
    positions at{};
    const auto from = [&](int first, auto... arguments) { ((at[first++] = arguments), ...); };
    // A schedule of 2 is the plain sequence, for which position 9 stays null.
    const bool by_branches = context.schedule != 2;
    from(3, a.matrix_values, &a.supernode_count, nullptr, &a.order, &a.factor_size);
    from(9, by_branches ? a.row_index_start : nullptr, a.row_window, a.lower_pointer, a.lower_window,
         op_if_read());
    from(16, &a.update_work_size, a.update_work, a.updater_count, a.updater_next, a.column_supernode);
    from(21, a.supernode_first_column, a.row_pivots, a.entry_start, a.entry_target, a.entry_value,
         a.unpermuted_index);
    from(28, a.node_range, nullptr, &a.message_level, a.error, nullptr, a.input_diagonal, a.factor_diagonal,
         &a.diagonal_option, &a.matrix_type);
    if (this->style.scaled) at[2] = a.value_scale_index;
    if (this->factor.is_lu())
      from(38, a.upper_pointer, a.upper_window, a.upper_entry_start, a.upper_entry_target);
    // The closing arguments sit at fixed distances from the end, whatever the family puts before
    // them. For n = 50 they fill 37 to 49, for n = 60 they fill 47 to 59, right after the five at
    // 42; the last position stays null. n has to be a constant because it sets the number of
    // parameters in the cast.
    const auto call = [&]<int n>(std::integral_constant<int, n>) {
      from(n - 13, a.entry_row_scale, a.updater_start, nullptr, nullptr, a.ancestor_start, a.ancestor_row,
           a.ancestor_rows);
      from(n - 6, a.updater_col, a.updater_rows, &context, nullptr, &a.nrhs, a.rhs);
      const Int result = call_driver<Int>(pair.factorise, at, std::make_index_sequence<n>());
      // The driver tells its error twice, as its result and through the pointer, and the two must
      // agree.
      EXPECT_EQ(result, *a.error);
      return result;
    };
    if (pair.family == ooc_family::cholesky) return call(std::integral_constant<int, 50>());
    if (pair.family == ooc_family::lu_partial) return call(std::integral_constant<int, 55>());
    if (pair.family == ooc_family::lu_complete) {
      from(42, a.col_pivots, a.bad_pivots, &a.pivot_threshold, a.scaling_factors, &a.scaling_enabled);
      return call(std::integral_constant<int, 60>());
    }
    from(37, a.bad_pivots, &a.pivot_threshold, a.scaling_factors, &a.row_interchanges, &a.scaling_enabled,
         a.negative_pivots, a.positive_pivots);
    return call(std::integral_constant<int, 57>());
  }

  // Answers the context's error word.
  std::int64_t solve(matrix<T>& x, std::int64_t stage = 0) {
    const auto call = file.solve({x.data(), x.ld, x.columns});
    const auto& a = call.given;
    // The star belongs to row_pivots alone: `plain` is an integer, 1 unless the pivoting is
    // Bunch-Kaufman, and only the indefinite solver is passed it.
    const Int *const row_pivots = this->factor.row_pivots.data(),
                     plain = pair.form.kind != factor_kind::bunch_kaufman;
    positions at{};
    const auto from = [&](int first, auto... arguments) { ((at[first++] = arguments), ...); };
    from(1, &a.rhs_ld, &a.nrhs, &a.work_ld, nullptr, &a.supernode_count, nullptr, a.supernode_first_column);
    from(8, a.row_index_start, a.row_window, a.lower_pointer, a.lower_window);
    if (this->factor.is_lu()) from(12, a.upper_pointer, a.upper_window, &op, row_pivots);
    // Stage and context are the last two arguments in each family. The solvers return nothing, so
    // the outcome is read from the context.
    const auto run = [&]<int n>(std::integral_constant<int, n>) {
      from(n - 1, &stage, &context);
      call_driver<void>(pair.solve, at, std::make_index_sequence<n>());
      return context.error;
    };
    switch (pair.family) {
      case ooc_family::cholesky:
        from(12, op_if_read(), nullptr, a.rhs, a.work);
        return run(std::integral_constant<int, 19>());
      case ooc_family::indefinite:
        from(12, op_if_read(), row_pivots, a.rhs, a.work, &plain);
        return run(std::integral_constant<int, 20>());
      case ooc_family::lu_partial:
        from(16, a.rhs, a.work);
        return run(std::integral_constant<int, 21>());
      default:
        from(16, this->factor.col_pivots.data(), a.rhs, a.work);
        return run(std::integral_constant<int, 22>());
    }
  }

  // Copies the panels that have been written into `factor`, and answers how many those are. What lies above a
  // symmetric diagonal block is scratch, and becomes zero.
  int read_back() {
    int written = 0;
    for (std::int64_t s = 1; s <= this->structure().supernodes(); ++s) {
      const auto p = this->factor.view().panel(s);
      // A panel that was never written is no error here and leaves the values in `factor` as they
      // were. Any other refusal fails the test.
      const auto read = [&](panel_kind kind, std::int64_t height, T* to) {
        const int error = ozr::tembrix::error_of(
            [&] { return store().read_tail(static_cast<int>(kind), s, height, height, p.width, to), 0; });
        EXPECT_TRUE(error == 0 || error == OZR_TEMBRIX_PANEL_NOT_WRITTEN) << error;
        // An upper panel with no rows below the diagonal block can be read as well, but doesn't
        // count as written.
        written += error == 0 && height > 0;
      };
      read(panel_kind::lower, p.height, p.diagonal);
      if (p.upper) read(panel_kind::upper, p.below(), p.upper);
    }
    clear_scratch(this->factor);
    return written;
  }

  static void clear_scratch(supernodal_factor<T, Int>& factor) {
    // In LU the part above the diagonal belongs to the factor, so the loop doesn't start.
    // Otherwise column j loses its first j values, which makes comparisons of bits meaningful.
    for (std::int64_t s = 1; s <= factor.structure.supernodes() && !factor.is_lu(); ++s) {
      const auto p = factor.view().panel(s);
      for (std::int64_t j = 0; j < p.width; ++j) std::fill_n(p.diagonal + j * p.height, j, T(0));
    }
  }

  matrix<T> right_hand_sides(const matrix<T>& solution) const {
    matrix<T> b(solution.rows, solution.columns);
    // The qualification is needed, as the member `op` hides the function of that name.
    add_product(T(1), test::op("NTC"[op], this->a), solution, T(0), b);
    return b;
  }

 private:
  // For a real symmetric matrix the transposes are the matrix itself, so the position stays null.
  const Int* op_if_read() const { return is_complex<T> || this->factor.is_lu() ? &op : nullptr; }
};

}  // namespace ozr::test
