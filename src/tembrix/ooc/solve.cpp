// The solve with a factor in the core's panel store: the steps of src/tembrix/sweeps.h, each on a panel
// that is fetched for it. The store brings runs of panels, so a sweep reads each once; D lies in memory.
//
// Any failure stops the solve and marks the context. The right-hand sides then hold nothing of use.
#include <algorithm>
#include <new>

#include "src/tembrix/ooc/drivers.h"
#include "src/tembrix/ooc/stored_panels.h"

namespace ozr::tembrix {
namespace {

// Answers the first status of a kernel that is not 0.
template <class T, class Int>
std::int64_t run_stage(const ooc_solve_arguments<T, Int>& given, factor_form form) {
  const stored_panels<T, Int> store(given, form.kind == factor_kind::lu);
  const factor_shape<Int> columns{.supernodes = given.supernode_count,
                                  .supernode_first_column = given.supernode_first_column,
                                  .rows = {}};
  const vectors<T> x{given.rhs, given.rhs_ld, given.nrhs};
  const solve_steps runs = steps_of(given.stage);
  const operation op = operation_of(given, form);
  const bool transposed = transposes(op), is_lu = form.kind == factor_kind::lu;
  std::int64_t status = 0;

  store.begin_solve();
  const conjugation_scope<T> conjugated(op, x, columns.order());
  if (runs.forward && !given.context->fuses_forward(given.nrhs)) {
    for (std::int64_t s = 1; s <= columns.supernodes; ++s) {
      const auto p = store.fetch(s, sweep_direction::forward, is_lu && transposed);
      keep_first(status, forward_step<threaded_blas<T>>(p, form, transposed, x, given.work));
    }
    std::fill_n(given.work, given.work_ld * x.count, T(0));
  }
  convert(columns, given.row_pivots, form, runs.forward, runs.diagonal, columns.all(), x);
  if (runs.diagonal && form.has_diagonal_step()) {
    const packed_diagonal<T> d(store.template array<T>(store_array::diagonal), form);
    for (std::int64_t s = 1; s <= columns.supernodes; ++s) {
      panel<T, Int> block = store.panel_at(s, {.lower = d.from_column(columns.first_row(s))});
      block.height = d.ld;
      diagonal_step(block, form, x);
    }
  }
  convert(columns, given.row_pivots, form, runs.diagonal, runs.backward, columns.all(), x);
  for (std::int64_t s = columns.supernodes; runs.backward && s >= 1; --s) {
    const auto p = store.fetch(s, sweep_direction::backward, is_lu && !transposed);
    keep_first(status, backward_step<threaded_blas<T>>(p, form, transposed, x, given.work));
  }
  return status;
}

}  // namespace

template <class T, class Int>
void solve_out_of_core(const ooc_solve_arguments<T, Int>& given, ooc_family family, bool hermitian) {
  try {
    if (given.supernode_count < 1 || run_stage(given, form_of(given, family, hermitian)) == 0) return;
  } catch (const store_failure&) {
  } catch (const std::bad_alloc&) {
  }
  given.context->error = store_failed;
}

#define OZR_INSTANTIATE(mark, field, Int, T) \
  template decltype(solve_out_of_core<T, Int>) solve_out_of_core<T, Int>;
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix
