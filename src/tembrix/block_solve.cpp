// Solves in place with a factor that is given as arrays, for vectors in the factor's order. `blkslv_ll` works
// on a range of supernodes, on the calling thread. `blkslv_omp_hvy` takes one column through the tree of the
// subtree map, whatever the budget, and shares several among the threads. Without memory the error is 2 and
// nothing has changed.
#include <algorithm>
#include <cstdint>

#include "common/tembrix/builds.h"
#include "ozr/types.h"
#include "src/runtime/budget.h"
#include "src/tembrix/schedules.h"

namespace ozr::tembrix {
namespace {

// In the first mark: the leaves' ranges stand where the number of columns does, which is the first of them.
constexpr int table_behind_nrhs = 777;

// OZR_SOLVE builds one for each call by listing the members in order, so their order here and in
// that macro must change together. Except for nrhs, the single numbers are read from the caller's
// arguments at that moment.
template <class T, class Int>
struct block_solve {
  factor_view<const T, Int> factor;
  // Counted in blocks. run turns it into scalar rows by asking factor.rows for the first row of
  // the block behind the last.
  std::int64_t block_rows_in_x;
  // Stays a pointer because over_map may pass its address on as the start of a table; a copy of
  // the number would lose the entries behind it.
  const Int* nrhs;
  T* rhs;
  Int row_interchanges, kind, unsymmetric, symmetry, stage, op;

  // Gives run an empty tree, one thread and no marks, so the named range is worked off by the
  // caller alone.
  Int in_range(supernode_range named, std::int64_t partial_mode, bool diagonal_with_forward) const {
    return run(solve_ranges::of(stage, diagonal_with_forward, named, partial_mode, factor.all()), {}, 1);
  }

  // Only a single column gets a tree, and with it as many threads as the tree has leaves. Any
  // other number of columns runs without one on the thread budget, and then marks is neither read
  // nor written.
  Int over_map(std::int64_t leaves, const Int* map, Int* marks) const {
    const solve_ranges all = solve_ranges::of(stage, false, factor.all(), 0, factor.all());
    if (*nrhs != 1) return run(all, {}, thread_budget());
    solve_tree<Int> tree;
    // marks[0] has to be looked at here, since run overwrites it with -1. It is read only once
    // there is a tree and at least one supernode.
    if (makes_tree(leaves) && factor.supernodes > 0)
      tree = {{map, leaves}, marks[0] == table_behind_nrhs ? nrhs : nullptr};
    return run(all, tree, tree.map.leaves, marks);
  }

 private:
  Int run(const solve_ranges& ranges, const solve_tree<Int>& tree, std::int64_t threads,
          Int* marks = nullptr) const {
    if (*nrhs < 1) return 0;
    const factor_form form = form_of_flags(unsymmetric != 0, kind, row_interchanges != 0, symmetry);
    // An unsymmetric factor takes op as it comes. Otherwise op counts only as 1 or 2 with symmetry
    // 1 or -1: symmetry -1 with op 2 solves with 2, while symmetry 2 with op 1 solves with 0.
    const bool op_matters = unsymmetric != 0 || ((symmetry == 1 || symmetry == -1) && (op == 1 || op == 2));
    factor_view<const T, Int> read = factor;
    // Without an unsymmetric factor the caller's upper array is ignored, whatever its pointer
    // holds.
    if (unsymmetric == 0) read.upper = nullptr;
    const solve_schedule<T, Int> schedule(read, form, solve_operation(form, op_matters ? op : 0), ranges,
                                          tree, *nrhs, threads);
    // Has to come before the marks are filled and rhs is touched, or a failure would leave changes
    // behind.
    if (!schedule) return 2;
    if (marks) std::fill_n(marks, factor.supernodes, Int{-1});
    return static_cast<Int>(schedule.run({rhs, factor.rows.first_row(block_rows_in_x + 1), *nrhs}));
  }
};

}  // namespace

// Arguments without a name aren't read. FORM is UNIFORM or VARIABLE.
#define OZR_UNIFORM_PARAMETERS
#define OZR_UNIFORM_BLOCKS lower_pointer, upper_pointer, block_rows::uniform(*block_size)
// Starts with a comma because it is appended behind the last parameter, error; the uniform form
// appends nothing. Its value_pointer takes the place of lower_pointer, which this form leaves
// unread along with block_size.
#define OZR_VARIABLE_PARAMETERS \
  , const std::int64_t *value_pointer, const std::int64_t *, const std::int64_t *point_start
#define OZR_VARIABLE_BLOCKS value_pointer, upper_pointer, block_rows::variable(point_start)

#define OZR_SIZES(Int)                                                                                \
  [[maybe_unused]] const Int *block_size, const Int *rows, const Int *, const Int *nrhs, const Int *, \
      const Int *supernodes
#define OZR_FACTOR(Int, T)                                                                                   \
  const Int *first_column, const std::int64_t *row_index_start, const Int *row_indices,                      \
      [[maybe_unused]] const std::int64_t *lower_pointer, const T *lower, const std::int64_t *upper_pointer, \
      const T *upper, const Int *row_pivots, const Int *col_pivots, T *rhs, const Int *row_interchanges
#define OZR_CODES(Int) \
  const Int *kind, const Int *unsymmetric, const Int *symmetry, const Int *stage, const Int *op
// The inner braces follow factor_view: first the layout of the supernodes, then the values and
// pivots. nrhs alone among the counts goes in without being dereferenced.
#define OZR_SOLVE(Int, T, FORM)                                                          \
  block_solve<T, Int> {                                                                  \
    {{*supernodes, first_column, row_index_start, row_indices, OZR_##FORM##_BLOCKS},     \
     lower,                                                                              \
     upper,                                                                              \
     row_pivots,                                                                         \
     col_pivots},                                                                        \
        *rows, nrhs, rhs, *row_interchanges, *kind, *unsymmetric, *symmetry, *stage, *op \
  }

// Of range_mode only the second entry is read, as the partial mode.
#define OZR_EXPORT_FORM(mark, suffix, Int, T, FORM)                                                         \
  extern "C" OZR_API void ozr_pds_##mark##blkslv_ll_##suffix(                                               \
      OZR_SIZES(Int), const Int* first, const Int* last, OZR_FACTOR(Int, T), const Int* range_mode,         \
      OZR_CODES(Int), const Int* diagonal_with_forward, Int* error OZR_##FORM##_PARAMETERS) {               \
    *error = OZR_SOLVE(Int, T, FORM).in_range({*first, *last}, range_mode[1], *diagonal_with_forward != 0); \
  }                                                                                                         \
  extern "C" OZR_API void ozr_pds_##mark##blkslv_omp_hvy_##suffix(                                          \
      OZR_SIZES(Int), OZR_FACTOR(Int, T), const Int* leaves, const Int* map, Int* marks, OZR_CODES(Int),    \
      Int* error OZR_##FORM##_PARAMETERS) {                                                                 \
    *error = OZR_SOLVE(Int, T, FORM).over_map(*leaves, map, marks);                                         \
  }
// Makes four functions for an element type: both solves with uniform blocks, and both with
// variable ones under vbsr_ names.
#define OZR_EXPORT(mark, field, Int, T)         \
  OZR_EXPORT_FORM(mark, field, Int, T, UNIFORM) \
  OZR_EXPORT_FORM(mark, vbsr_##field, Int, T, VARIABLE)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)

}  // namespace ozr::tembrix
