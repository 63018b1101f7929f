// Plan, gather, run a schedule, scatter. All memory is had before the gather, so a failure leaves both
// vectors alone. The columns cross in the same shares on both ways.
#include "src/tembrix/threaded_solve.h"

#include <algorithm>
#include <numeric>

#include "src/runtime/parallel.h"
#include "src/tembrix/right_hand_sides.h"

namespace ozr::tembrix {
namespace {

// The caller's scalar row at each position, from 1.
template <class Int>
workspace<Int> scalar_row_map(const solve_arguments<Int>& given, std::int64_t blocks) {
  const block_rows& rows = given.shape.rows;
  // Uniform blocks start at the same places in either order, but variable ones have sizes of their
  // own, so the caller's order needs its own list of starts.
  const block_rows callers = rows.is_variable() ? block_rows::variable(given.callers_block_start) : rows;
  // When this allocation fails the loop below does nothing, and the caller finds out by testing
  // the map.
  workspace<Int> map(rows.first_row(blocks + 1));
  for (std::int64_t k = 1; map && k <= blocks; ++k) {
    // perm counts blocks from 1 and first_row counts rows from 0, hence the 1 added. With uniform
    // blocks of 3 and perm[0] = 2, first_row(2) is 3, so map[0] to map[2] become 4, 5 and 6.
    std::iota(&map[rows.first_row(k)], &map[rows.first_row(k + 1)],
              static_cast<Int>(callers.first_row(given.perm[k - 1]) + 1));
  }
  return map;
}

}  // namespace

// Needs at least one column, and a shape whose supernodes and rows are filled in. T has to agree
// with words.value_kind, because plan checks the matrix type against that word and not against T.
template <class T, class Int>
bool solve_on_threads(const solve_arguments<Int>& given, const solver_words& words,
                      const pds_partial_solve& partial) {
  const solve_plan planned = plan(words, partial, given.columns, given.column_supernode, given.subtree_map);
  if (!planned.is_possible) return false;
  const block_rows& rows = given.shape.rows;
  // n counts scalar rows, not block rows. No more parts than columns, so no part of a crossing is
  // idle; the schedule itself still gets all planned threads.
  const std::int64_t n = rows.first_row(words.block_rows + 1),
                     parts = std::min(planned.threads, given.columns);
  const bool is_lu = planned.form.kind == factor_kind::lu,
             in_place = words.overwrite_rhs == scatter_into::same_array;

  // Scalar rows use perm directly. The empty workspace stands for nothing needed and has to pass
  // the test for failure below.
  const workspace<Int> expanded =
      rows.is_scalar() ? workspace<Int>(0) : scalar_row_map(given, words.block_rows);
  // Part 0 uses the caller's scatter_work, which holds just one column, so the others need theirs
  // here. With 4 threads, 3 columns and n = 5000 there are 3 parts and 10000 elements; part 2
  // starts at element 5000.
  const workspace<T> more_work(in_place ? (parts - 1) * n : 0);
  const solve_schedule<T, Int> schedule(
      {given.shape, static_cast<const T*>(given.lower), is_lu ? static_cast<const T*>(given.upper) : nullptr,
       given.row_pivots, given.col_pivots},
      planned.form, planned.op, planned.ranges,
      {{given.subtree_map, planned.by_tree ? words.tree_groups : 1}}, given.columns, planned.threads);
  // The last way out before anything is written to a vector. The schedule is tested too, so it has
  // to be built before the gather.
  if (!expanded || !more_work || !schedule) return false;

  const vector_sides<real_of<T>, Int> sides{n,
                                            words.matrix_type,
                                            words.solve_op,
                                            rows.is_scalar() ? given.perm : expanded.data(),
                                            given.match_perm,
                                            static_cast<const real_of<T>*>(given.scaling)};
  // For a partial solve of the last 3 of 10 scalar rows that cuts the way in, first_block is 8 and
  // its first row is 7.
  const auto in = sides.way_in(planned.in.scaled, planned.in.inverse, rows.first_row(planned.in.first_block));
  const auto out =
      sides.way_out(planned.out.scaled, planned.out.inverse, rows.first_row(planned.out.first_block));
  // One column is solved in the work array: its way out then begins there, without a copy.
  const bool aside = in_place && given.columns == 1 && out.first == 0;
  const vectors<T> x{static_cast<T*>(aside ? given.scatter_work : given.rhs), n, given.columns},
      callers{static_cast<T*>(given.user_rhs), n, given.columns};
  const auto for_each_column = [&](const auto& visit) {
    // Parts own separate columns, so they need no locks; the part's number is passed on to pick
    // its scratch column.
    parallel_run(parts, [&](std::int64_t part) {
      const range columns = share(part, parts, given.columns);
      for (std::int64_t j = columns.begin; j < columns.end; ++j) visit(part, j);
    });
  };

  for_each_column([&](std::int64_t, std::int64_t j) {
    // Positions before the first gathered row would otherwise keep old contents of the array, and
    // the schedule would take them for right-hand sides.
    std::fill_n(x.column(j), in.first, T(0));
    in.gather(callers.column(j), x.column(j));
  });
  const std::int64_t status = schedule.run(x);
  for_each_column([&](std::int64_t part, std::int64_t j) {
    // There is a single column here, so x.values is all of it. The return leaves this visit only,
    // and rhs gets its first write.
    if (aside) return out.scatter(x.values, static_cast<T*>(given.rhs));
    if (in_place)
      out.scatter_in_place(x.column(j),
                           part == 0 ? static_cast<T*>(given.scatter_work) : &more_work[(part - 1) * n]);
    // In this case rhs keeps the solution in the factor's order as well.
    if (words.overwrite_rhs == scatter_into::callers_array) out.scatter(x.column(j), callers.column(j));
  });
  return status == 0;
}

// The arguments come by value, so completing the shape here doesn't reach the caller's copy.
template <class R, class Int>
void solve_by_words(solve_arguments<Int> given, solver_words& words, const pds_partial_solve& partial) {
  given.shape.supernodes = words.supernode_count;
  // Variable rows were set before the call and must not be overwritten.
  if (words.vbsr != 1) given.shape.rows = block_rows::uniform(words.components);
  // No columns counts as success without planning, which also keeps the number of parts below from
  // becoming 0.
  const bool solved = given.columns < 1 ||
                      (words.value_kind == 1 ? solve_on_threads<R, Int>
                                             : solve_on_threads<std::complex<R>, Int>)(given, words, partial);
  words.error_flag = solved ? 0 : 1;
  // Written on failure only: after a success the word still has whatever it held before.
  if (!solved) words.error_code = -1;
}

// The exported call gathers `user_rhs` into `rhs` in the factor's order, runs the stage of `words`, and scatters the
// result into `rhs`, or with words->overwrite_rhs 1 into `user_rhs`. Values are real or complex as `words` says;
// `scatter_work` holds a column of them. words->error_flag is 0 or 1; a failure leaves both vectors alone and sets
// words->error_code to -1.
#define OZR_EXPORT(mark, Int, R)                                                                         \
  template void solve_by_words<R>(solve_arguments<Int>, solver_words&, const pds_partial_solve&);        \
  extern "C" OZR_API void ozr_pds_##mark##sssslv_thr_tembrix(                                            \
      const Int* nrhs, void* rhs, void* user_rhs, OZR_FACTOR_PARAMETERS(Int), solver_words* words,       \
      const pds_partial_solve* partial, void* scatter_work, const Int* match_perm, const void* scaling,  \
      const Int* subtree_map, Int*, const std::int64_t* vbsr_lower_pointer, const std::int64_t*,         \
      const std::int64_t* vbsr_point_start, const Int* callers_block_start) {                            \
    auto given = solve_arguments<Int>::of(nrhs, OZR_FACTOR_ARGUMENTS, scatter_work, match_perm, scaling, \
                                          subtree_map);                                                  \
    given.rhs = rhs;                                                                                     \
    given.user_rhs = user_rhs;                                                                           \
    given.callers_block_start = callers_block_start;                                                     \
    if (words->vbsr == 1) {                                                                              \
      given.shape.rows = block_rows::variable(vbsr_point_start);                                         \
      given.shape.lower_pointer = vbsr_lower_pointer;                                                    \
    }                                                                                                    \
    solve_by_words<R>(given, *words, *partial);                                                          \
  }
// The header only declares solve_by_words, so each build is instantiated here for callers
// elsewhere, next to its exported call.
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

#define OZR_INSTANTIATE(mark, field, Int, T)                                          \
  template bool solve_on_threads<T>(const solve_arguments<Int>&, const solver_words&, \
                                    const pds_partial_solve&);
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix
