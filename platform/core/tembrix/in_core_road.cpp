/*
 * Runs the numerical factorisation and the solve with a factor held in memory, by handing the
 * layer's steps their arguments. Factorising makes room in the kept factor, arranges the values
 * and picks a launcher by the form of the structure. Solving reads that factor through a view, so
 * it has to come after. Both turn the step's error into a failure once the step is back.
 */
#include "common/tembrix/builds.h"
#include "common/tembrix/solve_arguments.h"
#include "platform/core/tembrix/layer_threads.h"
#include "platform/core/tembrix/roads.h"

namespace ozr_core::tembrix {

template <class T, class Int>
void factorise_in_core(const problem<T, Int>& given, kept_factor<T, Int>& kept, T* schur_block) {
  given.make_room(kept);
  const workspace<T> by_blocks = given.values_by_blocks(kept);
  const workspace<Int> factored = needed<Int>(given.structure.supernode_count, 0);
  Int error = 0;
  factor_arguments<T, Int> arguments = given.arguments(kept, by_blocks);
  // The launcher gets the addresses of two locals, so it has to be done with them when it returns.
  arguments.factored = factored.data();
  arguments.error = &error;
  arguments.schur_mode = static_cast<Int>(given.chosen.schur_mode);
  arguments.schur_size = static_cast<Int>(given.structure.trailing_size);
  arguments.schur_block = schur_block;

  // The first argument only carries the launcher's type. That type also fixes the function's
  // signature, so it has to change together with the form in the name.
  const auto launch = [&]<class Launcher>(Launcher, const char* form) {
    Launcher::call(layer_step<typename Launcher::function>("ozr_pds_%s%sblkl_ll_%s%s", width_mark<Int>,
                                                           precision_mark<T>, form, field_mark<T>),
                   arguments);
  };
  if (given.structure.vbsr_point_start) {
    launch(vbsr_queue_launcher<T, Int>{}, "vbsr_");
  } else {
    launch(queue_launcher<T, Int>{}, "");
  }
  fail_unless(error == 0, error_of_launcher(error));
}

template <class T, class Int>
void solve_in_core(const problem<T, Int>& given, const kept_factor<T, Int>& kept,
                   const solve_request<T>& request) {
  const analysis<Int>& s = given.structure;
  const factor_view<T, Int> factor = given.view(kept);
  solver_words words = given.words(kept.form);
  words.thread_count = thread_budget();
  words.solve_stage = request.stage;
  words.solve_op = op_of_control(request.op);
  // The trailing size counts only in a partial solve: with 30 trailing columns, mode 0 still
  // passes 0.
  const pds_partial_solve partial{{}, request.partial_mode, request.partial_mode != 0 ? s.trailing_size : 0};
  const Int columns = static_cast<Int>(request.columns);
  const workspace<T> work = needed<T>(given.order());
  // The step's type depends on Int alone, so the compiler can't check that the precision mark in
  // the name fits T.
  layer_step<threaded_solve_step<Int>*>("ozr_pds_%s%ssssslv_thr_tembrix", width_mark<Int>, precision_mark<T>)(
      &columns, request.x, const_cast<T*>(request.b), s.unpermuted_index.data(), nullptr,
      s.supernode_first_column.data(), s.row_index_start.data(), s.row_indices.data(), s.lower_pointer.data(),
      factor.lower, s.upper_pointer.data(), factor.upper, s.column_supernode.data(), factor.row_pivots,
      factor.col_pivots, &words, &partial, work.data(), s.match_perm.data(), given.scaling.data(),
      s.subtree_words.data(), nullptr, s.vbsr_lower_pointer.data(), nullptr, s.vbsr_point_start.data(),
      s.callers_block_start.data());
  // Whatever the step's nonzero flag is, it's reported as a lack of memory.
  fail_unless(words.error_flag == 0, OZR_TEMBRIX_NO_MEMORY);
}

#define OZR_INSTANTIATE(mark, field, Int, T)                                         \
  template void factorise_in_core(const problem<T, Int>&, kept_factor<T, Int>&, T*); \
  template void solve_in_core(const problem<T, Int>&, const kept_factor<T, Int>&, const solve_request<T>&);
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr_core::tembrix
