// The core's part in the solve with a factor record, on one process or several: the sweeps over a range of
// supernodes or a level, in memory or a panel at a time. A sweep that fails sets the status word.
#include <algorithm>
#include <complex>

#include "common/core/record_kernels.h"
#include "common/tembrix/preparation_steps.h"
#include "common/tembrix_cluster/entries.h"
#include "common/tembrix_cluster/level_solve.h"
#include "common/tembrix_cluster/record_levels.h"
#include "ozr/types.h"

namespace ozr_core::tembrix {
namespace {

using namespace ozr;
using namespace ozr::tembrix;

// The exports paste these names after `direction::`, so renaming one means changing the macros
// below as well.
enum class direction { forward, backward };

// Solves in place in the record's work vector, whose columns lie one matrix order apart. The range
// and the level variants both end up here and differ in the level and region they pass.
template <class T, class Int>
int64_t sweep(const pds_factor_record<Int>& record, const tree_level<Int>& level, store_region region,
              direction way, int64_t columns) {
  const panel_reader<T, Int> panels(record, region);
  const factor_form form = form_of(record);
  const operation op = solve_operation(form, op_of_control(record.solve_op));
  const range rows{0, panels.shape().order()};
  // A negative number of columns becomes 0, so that the scratch length below can't turn negative.
  const vectors<T> x{static_cast<T*>(record.work_vector), rows.end, std::max<int64_t>(columns, 0)};
  const workspace<T> scratch(solve_scratch_length(panels.shape(), level) * x.count);
  // The members of the level decide together. If one of them lacks memory all of them leave, as
  // otherwise the rest would wait for messages that don't come.
  if (!level.members.all(static_cast<bool>(scratch))) return step_status::no_memory;

  // Both instances have the same signature, so the choice of way is made once and the call below
  // serves both.
  const auto run = way == direction::forward ? forward_level<panel_reader<T, Int>, T, Int>
                                             : backward_level<panel_reader<T, Int>, T, Int>;
  // A system with conj(A) is solved through A itself: conj(A) x = b is the same as A conj(x) =
  // conj(b). The level functions therefore get told only about transposition.
  if (conjugates(op)) conjugate_rows(x, rows);
  const int64_t status =
      run(level, panels, form, transposes(op), x, scratch.data(), solved_supernodes(record));
  // This undoes the step above and runs after a failure too. Rows that the level leaves alone are
  // conjugated twice and so come back as they were.
  if (conjugates(op)) conjugate_rows(x, rows);
  // A reading error is noted before the outcome of the sweep, which may merely follow from it, and
  // a lost message comes last.
  first_failure failure;
  for (const int64_t outcome :
       {panels.status(), status, int64_t{communicator::lost_message() ? message_lost : 0}})
    failure.note(outcome);
  return failure.status();
}

// A single process is a tree of one leaf.
template <class T, class Int>
void sweep_range(const pds_factor_record<Int>& record, Int first, Int last, Int, direction way,
                 int64_t columns, Int* status) {
  // The level keeps pointers to these arrays, so they have to live until the sweep returns.
  const Int run[] = {first, last}, ranks[] = {0, 0};
  const int64_t outcome =
      sweep<T>(record, tree_level<Int>{communicator(), {1, 1, run, ranks}, 0, 0}, {}, way, columns);
  // An earlier failure stays in the status word, although the sweep has run nevertheless.
  if (*status == 0) *status = static_cast<Int>(outcome);
}

// The record says which supernodes the rank has at the level, and with whom it shares it.
template <class T, class Int>
void sweep_level(const pds_factor_record<Int>& record, Int, Int, Int level, direction way, int64_t columns,
                 Int* status) {
  // The first and last supernode from the caller are ignored here; the level number alone finds
  // the work.
  const int64_t outcome =
      sweep<T>(record, *record_level<Int>(record, level), region_of(record, level), way, columns);
  if (*status == 0) *status = static_cast<Int>(outcome);
}

}  // namespace

// `columns` is pasted into the body, where `record` is the parameter, so `record->nrhs` is read at
// each call.
#define OZR_EXPORT_SWEEP(name, body, way, columns, Int, T)                                                  \
  extern "C" OZR_API void name(pds_factor_record<Int>* record, Int, Int, void*, void*, Int first, Int last, \
                               Int level, Int* status) {                                                    \
    body<T>(*record, first, last, level, direction::way, columns, status);                                  \
  }
// Four entries for a kind: both ways, with one column or with as many as the record says.
#define OZR_EXPORT_SWEEPS(prefix, kind, field, body, Int, T)                               \
  OZR_EXPORT_SWEEP(prefix##fwd_##kind##_##field, body, forward, 1, Int, T)                 \
  OZR_EXPORT_SWEEP(prefix##bwd_##kind##_##field, body, backward, 1, Int, T)                \
  OZR_EXPORT_SWEEP(prefix##fwd_##kind##_nrhs_##field, body, forward, record->nrhs, Int, T) \
  OZR_EXPORT_SWEEP(prefix##bwd_##kind##_nrhs_##field, body, backward, record->nrhs, Int, T)
// The `single` and `update` entries of the cluster prefix run the same level sweep.
#define OZR_EXPORT(b, field, Int, T)                                             \
  OZR_EXPORT_SWEEPS(ozr_pds_##b##pds_slv_, single, field, sweep_range, Int, T)   \
  OZR_EXPORT_SWEEPS(ozr_cpds_##b##cpds_slv_, single, field, sweep_level, Int, T) \
  OZR_EXPORT_SWEEPS(ozr_cpds_##b##cpds_slv_, update, field, sweep_level, Int, T)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)

}  // namespace ozr_core::tembrix
