// The solve with the factor of a record, in place in its `work_vector`, on the calling thread, with
// the step with D between the sweeps. A single process has one level with all supernodes.
// Several ranks each begin with all of b, keep their own rows, go up and down their levels, and leave x on
// rank 0.
//
// Without memory the vector stays as it was. No other failure stops anything, so that all ranks make all their
// exchanges; in the end they have the same status.
#include <algorithm>
#include <complex>
#include <cstdint>
#include <optional>

#include "common/tembrix/preparation_steps.h"
#include "src/tembrix/record/one_based_ranges.h"
#include "src/tembrix/record/rows.h"
#include "src/tembrix/record/steps.h"
#include "src/tembrix_cluster/level_solve.h"
#include "src/tembrix_cluster/record/levels.h"

namespace ozr::tembrix {
namespace {

enum class direction { forward, backward };

template <class T, class Int>
class record_solve {
 public:
  record_solve(const record_ranks<Int>& ranks, std::int64_t columns)
      : ranks_(ranks),
        record_(ranks.record),
        shape_(shape_of(record_)),
        form_(form_of(record_)),
        x_{static_cast<T*>(record_.work_vector), rows_of(record_).n, columns},
        levels_(ranks.is_distributed ? record_.group_pair_count : 1) {}

  std::int64_t run() {
    if (x_.count < 1) return 0;
    std::optional<one_based_ranges<Int>> shifted;
    if (ranks_.is_distributed) shifted.emplace(record_);
    scratch_ = workspace<T>(scratch_rows() * x_.count);
    if (!ranks_.all(static_cast<bool>(scratch_))) return step_status::no_memory;
    solve_steps runs = steps_of(record_.solve_stage);
    // What is left for the diagonal stage is the solve with the Schur block.
    runs.diagonal |= record_.solve_stage == stage::forward && record_.control[control::schur] == 2;
    // Marked rows lie in the top level.
    const Int partial = record_.control[control::partial_solve];
    const int top = levels_ - 1;

    const auto owns = [&](std::int64_t s) {
      return ranks_.size() == 1 || record_.sn_owner[s - 1] == record_.rank;
    };
    keep_own_rows(shape_, x_, owns);
    for (int level = cuts_forward(partial) ? top : 0; runs.forward && level <= top; ++level)
      sweep(level, direction::forward);
    for (int level = 0; form_.has_diagonal_step() && level <= top; ++level) {
      const supernode_range solved = own(level) & solved_supernodes(record_);
      cross_seam(runs.forward, runs.diagonal, solved);
      if (runs.diagonal) solve_with_d(level, partial != 0 ? solved & trailing_supernodes(record_) : solved);
      cross_seam(runs.diagonal, runs.backward, solved);
    }
    for (int level = top; runs.backward && level >= (cuts_backward(partial) ? top : 0); --level)
      sweep(level, direction::backward);
    keep_own_rows(shape_, x_, owns);
    if (ranks_.size() > 1) ranks_.sum_to(0, x_.values, x_.ld * x_.count);
    return ranks_.agree(status_);
  }

 private:
  supernode_range own(int level) const {
    return ranks_.is_distributed ? tree_of(record_).own(record_.rank, level) : shape_.all();
  }

  std::int64_t scratch_rows() const {
    if (!ranks_.is_distributed) return shape_.most_rows_below(shape_.all());
    std::int64_t rows = 0;
    for (int level = 0; level < levels_; ++level) {
      if (!is_idle(record_, level))
        rows = std::max(rows, solve_scratch_length(shape_, *record_level<Int>(record_, level)));
    }
    return rows;
  }

  // A single process is a tree of one leaf.
  void sweep(int level, direction way) {
    if (ranks_.is_distributed) {
      if (!is_idle(record_, level)) sweep(*record_level<Int>(record_, level), region_of(record_, level), way);
      return;
    }
    const Int run[] = {1, record_.supernode_count}, ranks[] = {0, 0};
    sweep({communicator(), {1, 1, run, ranks}, 0, 0}, {}, way);
  }

  void sweep(const tree_level<Int>& level, store_region region, direction way) {
    const supernode_range solved = solved_supernodes(record_);
    const panel_reader<T, Int> panels(record_, region, level.own() & solved);

    const operation op = solve_operation(form_, op_of_control(record_.solve_op));
    const auto run = way == direction::forward ? forward_level<panel_reader<T, Int>, T, Int>
                                               : backward_level<panel_reader<T, Int>, T, Int>;
    const range rows{0, x_.ld};
    if (conjugates(op)) conjugate_rows(x_, rows);
    const std::int64_t outcome = run(level, panels, form_, transposes(op), x_, scratch_.data(), solved);
    if (conjugates(op)) conjugate_rows(x_, rows);
    note(panels.status());
    note(outcome);
    if (communicator::lost_message()) note(message_lost);
  }

  void note(std::int64_t outcome) {
    if (status_ == 0) status_ = static_cast<Int>(outcome);
  }

  // An in-core record of another rank than 0 hands no rows to a caller, so they stay as its pivots put them.
  void cross_seam(bool before_runs, bool after_runs, supernode_range of) const {
    if (before_runs && !ranks_.is_distributed && record_.rank != 0) return;
    convert(shape_, record_.pivots[record_.matrix_number], form_, before_runs, after_runs, of, x_);
  }

  void solve_with_d(int level, supernode_range of) {
    const panel_reader<T, Int> panels(record_,
                                      ranks_.is_distributed ? region_of(record_, level) : store_region{}, of);
    const bool conjugated =
        conjugates(solve_operation(form_, op_of_control(record_.control[control::solve_op])));
    if (conjugated) conjugate_rows(x_, shape_.rows_of(of));
    solve_diagonal(panels, form_, of, x_);
    if (conjugated) conjugate_rows(x_, shape_.rows_of(of));
    note(panels.status());
  }

  const record_ranks<Int>& ranks_;
  pds_factor_record<Int>& record_;
  const factor_shape<Int> shape_;
  const factor_form form_;
  const vectors<T> x_;
  const int levels_;
  workspace<T> scratch_;
  Int status_ = 0;
};

}  // namespace

// Only the distributed solve of one column tells failures apart.
template <class T, class Int>
std::int64_t substitute(const record_ranks<Int>& ranks, bool all_columns) {
  const std::int64_t status = record_solve<T, Int>(ranks, all_columns ? ranks.record.nrhs : 1).run();
  return status == 0 || (ranks.is_distributed && !all_columns) ? status : step_status::no_memory;
}

template <class T, class Int>
std::int64_t solve_record(const record_ranks<Int>& ranks) {
  if (const std::int64_t status = permute_in<T>(ranks)) return status;
  if (const std::int64_t status = substitute<T>(ranks, ranks.record.nrhs != 1)) return status;
  return permute_out<T>(ranks);
}

#define OZR_EXPORT_DRIVERS(prefix, how, field, Int, T)                                 \
  OZR_EXPORT_STEP(prefix##slv_omp_driver_##field, how, Int, substitute<T, Int>, false) \
  OZR_EXPORT_STEP(prefix##slv_omp_driver_nrhs_##field, how, Int, substitute<T, Int>, true)
#define OZR_EXPORT(b, field, Int, T)                               \
  template std::int64_t solve_record<T>(const record_ranks<Int>&); \
  OZR_EXPORT_DRIVERS(ozr_pds_##b##pds_, in_core, field, Int, T)    \
  OZR_EXPORT_DRIVERS(ozr_cpds_##b, distributed, field, Int, T)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)

#define OZR_EXPORT_SOLVE(name, how, Int, R) \
  OZR_EXPORT_STEP(                          \
      name, how, Int,                       \
      is_complex_type(record->matrix_type) ? solve_record<std::complex<R>, Int> : solve_record<R, Int>)
#define OZR_EXPORT_SOLVES(b, Int, R)                          \
  OZR_EXPORT_SOLVE(ozr_pds_##b##pds_solving, in_core, Int, R) \
  OZR_EXPORT_SOLVE(ozr_cpds_##b##solving, distributed, Int, R)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT_SOLVES)

}  // namespace ozr::tembrix
