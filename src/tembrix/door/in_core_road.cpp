#include "src/tembrix/door/in_core_road.h"

#include "common/tembrix/builds.h"
#include "common/work_time.h"
#include "src/runtime/budget.h"
#include "src/tembrix/queue_factorisation.h"
#include "src/tembrix/threaded_solve.h"

namespace ozr::tembrix::door {

template <class T, class Int>
void factorise_in_core(const problem<T, Int>& given, kept_factor<T, Int>& kept, T* schur_block,
                       const workspace<Int>& reached) {
  given.make_room(kept);
  const workspace<Int> factored = needed<Int>(given.structure.supernode_count, 0);
  Int error = 0;
  factor_arguments<T, Int> arguments = given.arguments(kept);
  arguments.factored = factored.data();
  arguments.error = &error;
  arguments.schur_mode = static_cast<Int>(given.chosen.schur_mode);
  arguments.schur_size = static_cast<Int>(given.structure.trailing_size);
  arguments.schur_block = schur_block;
  arguments.counts_of_supernode = kept.counts_of_supernode.data();
  const int64_t team = given.structure.suits_team ? thread_budget() : 1;
  const Int one_group[] = {0, static_cast<Int>(given.structure.supernode_count)};
  if (reached) {
    if (reached.size() == 0) return;
    arguments.schedule = reached.data();
    arguments.scheduled = reached.size();
  } else if (team == 1) {
    arguments.group_start = one_group;
    arguments.groups = 1;
  } else {
    arguments.schedule = given.structure.schedule.data();
    arguments.group_start = given.structure.group_start.data();
    arguments.groups = given.structure.groups;
  }
  factorise_by_queue(arguments, team);
  fail_unless(error == 0, error_of_launcher(error));
  if (arguments.scheduled == 0) return;
  pivot_counts all;
  for (const pivot_counts& counts : kept.counts_of_supernode) all += counts;
  kept.counts = {static_cast<Int>(all.replaced), static_cast<Int>(all.positive),
                 static_cast<Int>(all.negative)};
}

namespace {

// Whether each thread takes some of the columns, in place of branches of the tree. Then none waits for others, but each
// goes through all supernodes, and reads the whole factor, which must lie in a cache for that.
template <class T, class Int>
bool shares_columns(const analysis<Int>& s, int64_t columns) {
  constexpr int64_t most_supernodes = 1000, most_bytes = 10'000'000;  // of L, a block as one value; measured
  return columns > 1 && s.supernode_count <= most_supernodes &&
         s.lower_pointer[s.n] * int64_t{sizeof(T)} <= most_bytes;
}

// The threads that a solve is worth. By the tree they meet on every level, on both ways. A meeting takes as long as the
// start of six, as they also hand over what they have added up; measured.
template <class T, class Int>
int64_t solving_threads(const analysis<Int>& s, int64_t columns) {
  const factor_shape<Int> factor = s.shape();
  const int64_t entries = 2 * factor.lower_offset(factor.supernodes + 1),  // read in all
      meetings = shares_columns<T>(s, columns) ? 1 : 2 * s.subtrees().levels();
  return threads_worth(columns * lines_time<T>(2 * factor.order(), entries), thread_budget(),
                       meetings * 6 * thread_start);
}

}  // namespace

template <class T, class Int>
void solve_in_core(const problem<T, Int>& given, const kept_factor<T, Int>& kept,
                   const solve_request<T>& request) {
  const analysis<Int>& s = given.structure;
  const factor_view<T, Int> factor = given.view(kept);
  solver_words words = given.words(kept.form);
  words.thread_count = solving_threads<T>(s, request.columns);
  words.serial_switch = shares_columns<T>(s, request.columns);
  words.solve_stage = request.stage;
  words.solve_op = op_of_control(request.op);
  const pds_partial_solve partial{{}, request.partial_mode, request.partial_mode != 0 ? s.trailing_size : 0};
  const workspace<T> work = needed<T>(given.order());
  const solve_arguments<Int> arguments{request.columns,
                                       request.x,
                                       const_cast<T*>(request.b),
                                       work.data(),
                                       s.unpermuted_index.data(),
                                       s.callers_block_start.data(),
                                       s.match_perm.data(),
                                       s.column_supernode.data(),
                                       s.subtree_words.data(),
                                       given.scaling.data(),
                                       s.shape(),
                                       factor.lower,
                                       factor.upper,
                                       factor.row_pivots,
                                       factor.col_pivots};
  fail_unless(solve_on_threads<T>(arguments, words, partial), OZR_TEMBRIX_NO_MEMORY);
}

#define OZR_INSTANTIATE(mark, field, Int, T)                                                                \
  template void factorise_in_core(const problem<T, Int>&, kept_factor<T, Int>&, T*, const workspace<Int>&); \
  template void solve_in_core(const problem<T, Int>&, const kept_factor<T, Int>&, const solve_request<T>&);
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix::door
