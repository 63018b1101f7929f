// The kernels of the fused drivers; src/tembrix/fused/kernels.h tells their contracts. They are the steps of
// every other driver, so the factor has the same bits. All variants of a kind leave the same factor, and the
// names for small and for large matrices are one function.
#include "src/tembrix/fused/kernels.h"

#include <algorithm>

#include "src/tembrix/fused/state.h"

namespace ozr::tembrix::door {
namespace {

// Makes the exported functions that factorise and substitute by ranges of supernodes, for the
// current matrix number of a solver record. They share the fused_state behind the record, whose
// room alloc_data has to provide first. A factorisation may spread over several calls: the first
// takes in the values, each remakes its stale supernodes and may substitute forward on the way,
// and the call that passes the last supernode marks the factor ready. The separate sweeps leave x
// alone while the factor isn't ready. Macros at the end stamp out the names for each variant and
// integer width.
template <int64_t type, int64_t pivoting, int64_t op>
constexpr const fused_variant& variant_of = fused_variants[fused_variant_for(type, pivoting, op)];

// Each piece is made only where it is absent, so asking again for a matrix number keeps its factor
// and history.
template <class T, class Int>
void provide(fused_state<T, Int>& state, fused_data what) {
  const problem<T, Int>& given = state.given;
  kept_factor<T, Int>& kept = state.current();
  const int64_t number = state.records.solver.current_matrix;
  if (what == fused_data::factor) {
    given.make_room(kept);
    if (!kept.ready) state.show_factor(number);
    return;
  }
  if (!kept.matrix_values) kept.matrix_values = needed<T>(given.copy.rows().entries());
  // Matrix numbers count from 1, the histories from 0.
  auto& history = state.histories[number - 1];
  if (!history.counts) history.counts = needed<pivot_counts>(given.structure.supernode_count);
  // Must come before the next line, which takes its length from line_sizes(). The zeros there
  // stand until finish() stores the sizes of a completed factor.
  given.make_room_for_sizes(kept);
  if (!history.sizes) history.sizes = needed<std::int16_t>(kept.line_sizes().size(), 0);
  // One worker serves all matrix numbers of the state. An earlier one that tests false is
  // replaced. The form and threshold given here are provisional, as remake() sets those of the
  // variant and of the current matrix through restart().
  if (!state.worker || !*state.worker)
    state.worker.emplace(panel_bounds::of(given.structure.shape()), form_of_type(given.chosen.type, 0),
                         pivot_threshold<T>{});
  fail_unless(static_cast<bool>(*state.worker), OZR_TEMBRIX_NO_MEMORY);
}

// The steps of a variant with the current factor. A conjugated one conjugates the rows that a step touches,
// before and after.
template <class T, class Int>
class fused_sweeps {
 public:
  // The members are initialised in the order of their declaration, so state_ is there when factor_
  // is taken from it. The columns of x lie record.n apart.
  fused_sweeps(const fused_variant& variant, const pds_solver_record<Int>& record, void* x, int64_t columns,
               void* scratch)
      : variant_(variant),
        state_(fused_state<T, Int>::behind(record)),
        factor_(state_.given.view(state_.current()).read_only()),
        x_{static_cast<T*>(x), record.n, columns},
        scratch_(static_cast<T*>(scratch)) {}

  bool has_factor() const { return state_.current().ready; }

  // Where the updates of the rows behind a supernode go.
  spill_target<T> spill_behind(int64_t last, void* values, int64_t first_top_row) const {
    return {factor_.first_row(last + 1), static_cast<T*>(values), first_top_row, x_.ld};
  }

  // Solving with conj(L) is the same as conjugating the right side, solving with L and conjugating
  // the result. The rows that only receive updates need this too, hence both calls get the spill
  // target.
  void forward(int64_t s, const spill_target<T>& spill) const {
    const panel<const T, Int> p = factor_.panel(s);
    conjugate(p, spill);
    forward_step(p, variant_.form, transposes(variant_.op), x_, scratch_, spill);
    conjugate(p, spill);
  }

  void backward(int64_t s) const {
    const panel<const T, Int> p = factor_.panel(s);
    conjugate(p, {});
    backward_step(p, variant_.form, transposes(variant_.op), x_, scratch_);
    conjugate(p, {});
  }

 private:
  // The loop condition also tests the operation, so a variant that doesn't conjugate leaves at
  // once.
  void conjugate(const panel_shape<Int>& p, const spill_target<T>& spill) const {
    for (int64_t j = 0; conjugates(variant_.op) && j < x_.count; ++j) {
      // A row from spill.first_row on lives in the spill and not in x. With origin 100 and ld 500,
      // row 120 of column 2 is values[120 - 100 + 2 * 500], which is values[1020].
      p.for_each_row(0, p.listed, [&](int64_t, int64_t row) {
        T& value =
            row < spill.first_row ? x_.column(j)[row] : spill.values[row - spill.origin + j * spill.ld];
        value = ozr::conjugate(value);
      });
    }
  }

  const fused_variant& variant_;
  const fused_state<T, Int>& state_;
  factor_view<const T, Int> factor_;
  vectors<T> x_;
  T* scratch_;
};

template <class T, class Int>
void sweep_forward(const fused_variant& variant, const pds_solver_record<Int>& record, supernode_range of,
                   void* x, int64_t columns, void* scratch, void* spill, int64_t first_top_row) {
  const fused_sweeps<T, Int> sweeps(variant, record, x, columns, scratch);
  // The border between x and spill is the end of the whole range, not of the step. In a range 3 to
  // 5, supernode 3 updates the rows of 5 in x, where step 5 reads them, and those from 6 on in the
  // spill.
  for (int64_t s = of.first; s <= of.last && sweeps.has_factor(); ++s)
    sweeps.forward(s, sweeps.spill_behind(of.last, spill, first_top_row));
}

template <class T, class Int>
void sweep_backward(const fused_variant& variant, const pds_solver_record<Int>& record, supernode_range of,
                    void* x, int64_t columns, void* scratch) {
  const fused_sweeps<T, Int> sweeps(variant, record, x, columns, scratch);
  // Runs downwards, because a supernode needs the finished values of the later rows that it lists.
  for (int64_t s = of.last; s >= of.first && sweeps.has_factor(); --s) sweeps.backward(s);
}

// What a factor kernel reads of its arguments.
template <class Int>
struct factor_call {
  supernode_range of;
  bool low_rank, may_substitute;
  const void* a;
  void *x, *spill;
  int64_t first_top_row;
  int64_t* scratch;  // its first word counts the supernodes that this factorisation has passed
  pds_solver_record<Int>& record;
  Int& bad_pivots;
  int64_t& operations;
  Int& status;
};

template <class T, class Int>
class fused_factorisation {
 public:
  fused_factorisation(const fused_variant& variant, const factor_call<Int>& call)
      : variant_(variant),
        call_(call),
        state_(fused_state<T, Int>::behind(call.record)),
        kept_(state_.current()),
        history_(state_.histories[call.record.current_matrix - 1]),
        factor_(state_.given.view(kept_)),
        remade_(call.record.supernode_state->data) {}

  // With 10 supernodes handed over as 1 to 4, 5 to 8 and 9 to 10, `passed` starts at 0, 4 and 8:
  // only the first call runs begin() and only the third finish(). A supernode that is kept counts
  // as well. After a failure the status stops later calls before they touch anything, and finish()
  // isn't reached.
  void run() {
    int64_t& passed = call_.scratch[0];
    if (call_.status != 0) return;
    if (passed == 0) begin();
    const Int phase = call_.record.current_phase;
    const bool substitutes = call_.may_substitute && (phase == OZR_TEMBRIX_FACTORISE_SOLVE ||
                                                      phase == OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE);
    // The vector scratch starts behind the head of the buffer, whose first word is the running
    // count.
    const fused_sweeps<T, Int> sweeps(variant_, call_.record, call_.x, 1,
                                      call_.scratch + handle_records<Int>::scratch_head);
    for (int64_t s = call_.of.first; s <= call_.of.last; ++s, ++passed) {
      if (is_stale(s) && !remake(s)) return;
      // Outside the test for staleness, since x is new even where the panel is kept. It calls
      // forward() without asking has_factor(), as `ready` is set only in finish(). A kernel for a
      // single supernode has of.last equal to s, so all updates of later rows go to the spill.
      if (substitutes)
        sweeps.forward(s, sweeps.spill_behind(call_.of.last, call_.spill, call_.first_top_row));
    }
    if (passed == factor_.supernodes) finish();
  }

 private:
  // The values come first, since the tables and the comparison of sizes are to describe the new
  // matrix. The sizes compared against are those that the last finish() stored.
  void begin() {
    state_.given.take_values(static_cast<const T*>(call_.a), variant_.form, kept_);
    state_.show_factor(call_.record.current_matrix);
    state_.arguments = state_.given.arguments(kept_, {});
    history_.sizes_moved = !std::ranges::equal(kept_.line_sizes(), history_.sizes);
  }

  // The counts are those of the whole factor, whichever call made a supernode.
  void finish() {
    // Kept supernodes still have their counts in the history from when they were made, so the sum
    // covers them too.
    pivot_counts all;
    for (const pivot_counts& counts : history_.counts) all += counts;
    kept_.counts = {static_cast<Int>(all.replaced), static_cast<Int>(all.positive),
                    static_cast<Int>(all.negative)};
    kept_.ready = true;
    // Stored only when every supernode has passed, so the next begin() compares with the last
    // completed factorisation.
    std::ranges::copy(kept_.line_sizes(), history_.sizes.begin());
    state_.show_factor(call_.record.current_matrix);
  }

  // What a pivot is worth depends on the sizes of rows and columns, which a change can also move in a supernode
  // without a mark.
  bool is_stale(int64_t s) const {
    // Without low_rank everything is stale. Marks are indexed from 0, supernodes from 1.
    if (!call_.low_rank || work_buffer<T, Int>(call_.record, 1).marks()[s - 1] == 1) return true;
    // With unchanged sizes the marks alone decide, and the sources aren't looked at.
    if (!history_.sizes_moved) return false;
    // The sizes are two halves of n entries. With n = 100 and a supernode of rows 20 to 23,
    // entries 20 to 23 and 120 to 123 are compared.
    const int64_t first = factor_.first_row(s), last = factor_.first_row(s + 1), n = factor_.order();
    const auto has_moved = [&](const std::int16_t* now, const std::int16_t* before) {
      return !std::equal(now + first, now + last, before + first);
    };
    if (has_moved(kept_.sizes.data(), history_.sizes.data()) ||
        has_moved(kept_.sizes.data() + n, history_.sizes.data() + n))
      return true;
    // Sizes have moved somewhere, so a source may have been remade without a mark on this
    // supernode. The answer holds only because sources are passed before the supernodes they
    // update.
    const ozr::range sources = state_.arguments.sources_of(s);
    const Int* const source = state_.arguments.update_source;
    return std::any_of(source + sources.begin, source + sources.end,
                       [&](Int t) { return remade_[t - 1] != 0; });
  }

  // False when a pivot is missing.
  bool remake(int64_t s) {
    const factor_arguments<T, Int>& tables = state_.arguments;
    supernode_worker<T, Int>& worker = *state_.worker;
    const panel<T, Int> target = factor_.panel(s);
    // The worker is shared, so it has to drop the form, threshold and sizes of its last user
    // before it begins a panel.
    worker.restart(variant_.form, {tables.pivot_threshold, tables.row_sizes, tables.column_sizes});
    worker.begin(target);
    worker.assemble(tables);
    const ozr::range sources = tables.sources_of(s);
    for (int64_t k = sources.begin; k < sources.end; ++k) {
      const auto tail =
          panel_tail<T, Int>::of(factor_.panel(tables.update_source[k]).read_only(), tables.update_rows[k]);
      worker.update(tail);
      // Counts the tail's rows that fall on columns of the target; an entry equal to first_row +
      // width still counts. For first_row 20, width 4 and rows 22, 24, 30, 41 that gives 2. With a
      // tail of width 3 the next line adds 3 * 2 * (2 * 4 - 2) = 36.
      const int64_t columns =
          std::ranges::upper_bound(tail.row_list, target.first_row + target.width) - tail.row_list.begin();
      count_operations(tail.width * columns * (2 * std::ssize(tail.row_list) - columns));
    }
    const int64_t failed = worker.factor();
    // For width 4 and 6 rows below this is 16 * (4 + 18) / 3 = 117, rounded down. It is added even
    // when a pivot failed.
    count_operations(target.width * target.width * (target.width + 3 * target.below()) / 3);
    // Lets is_stale() see this for the supernodes that take updates from s. The counts below are
    // overwritten, not added, so finish() doesn't count a remade supernode twice.
    remade_[s - 1] = 1;
    history_.counts[s - 1] = worker.counts();
    call_.bad_pivots += static_cast<Int>(worker.counts().replaced);
    // A definite matrix reports which pivot failed, translated from the factor's order through
    // unpermuted_index, which is read from 0 while `failed` counts from 1. Other types report one
    // fixed code.
    if (failed != 0)
      call_.status =
          state_.given.chosen.definite() ? tables.unpermuted_index[failed - 1] : factorisation_failed;
    return failed == 0;
  }

  // Additions and multiplications of elements, to leading order.
  void count_operations(int64_t for_one_triangle) const {
    // LU has a second triangle of the same cost, so the 36 of an update becomes 72.
    call_.operations += variant_.form.kind == factor_kind::lu ? 2 * for_one_triangle : for_one_triangle;
  }

  const fused_variant& variant_;
  // Refers to the caller's argument, which must outlive this object; in factorise() both last for
  // the one statement.
  const factor_call<Int>& call_;
  fused_state<T, Int>& state_;
  kept_factor<T, Int>& kept_;
  typename fused_state<T, Int>::history& history_;
  factor_view<T, Int> factor_;
  Int* remade_;  // in this factorisation
};

template <class T, class Int>
void factorise(const fused_variant& variant, const factor_call<Int>& call) {
  fused_factorisation<T, Int>(variant, call).run();
}

template <class Int>
Int alloc_data(Int what, const pds_solver_record<Int>& record) {
  // provide() returns nothing, so success is reported only when it comes back normally. Every
  // value of `what` other than `factor` takes the path for the kernels.
  return error_of([&] {
    const auto data = static_cast<fused_data>(what);
    is_complex_type(record.words->data->matrix_type)
        ? provide(fused_state<std::complex<double>, Int>::behind(record), data)
        : provide(fused_state<double, Int>::behind(record), data);
    return OZR_TEMBRIX_SUCCESS;
  });
}

}  // namespace

// An alias is bound by symbol name, so its target must be defined in this translation unit and
// have C linkage, which keeps the name unmangled.
#define OZR_SECOND_NAME(kernel, Int, name, first_name) \
  extern "C" OZR_API kernel<Int> name __attribute__((alias(#first_name)));

// `end` is the name of one of the function's own parameters. With `last` the call covers the
// range; with `first` it covers {first, first}, a single supernode, and `last` goes unread. Any
// low_rank other than 1 makes everything anew.
#define OZR_EXPORT_FACTOR(name, second_name, Int, T, variant, one_column, end)                               \
  extern "C" OZR_API void name(Int, int32_t low_rank, Int, Int first_top_row, int64_t first,                 \
                               [[maybe_unused]] int64_t last, Int, Int pass, void*, void*, int64_t* scratch, \
                               void* spill, int64_t, void*, const Int*, const Int*, const void* a, void* x,  \
                               const void*, pds_solver_record<Int>* record, Int* bad_pivots,                 \
                               int64_t* operations, Int* status) {                                           \
    factorise<T, Int>(variant, {{first, end},                                                                \
                                low_rank == 1,                                                               \
                                one_column && pass == 0,                                                     \
                                a,                                                                           \
                                x,                                                                           \
                                spill,                                                                       \
                                first_top_row,                                                               \
                                scratch,                                                                     \
                                *record,                                                                     \
                                *bad_pivots,                                                                 \
                                *operations,                                                                 \
                                *status});                                                                   \
  }                                                                                                          \
  OZR_SECOND_NAME(fused_factor_kernel, Int, second_name, name)
// The variant is fixed by the name, so these sweeps don't read the control array. The substitution
// must use the variant's own form, or it would misread the panels.
#define OZR_EXPORT_FORWARD(name, second_name, Int, T, variant)                                              \
  extern "C" OZR_API void name(int64_t first, int64_t last, Int first_top_row, Int, void* scratch, void* x, \
                               void* spill, pds_solver_record<Int>* record, Int columns) {                  \
    sweep_forward<T>(variant, *record, {first, last}, x, columns, scratch, spill, first_top_row);           \
  }                                                                                                         \
  OZR_SECOND_NAME(fused_forward_kernel, Int, second_name, name)
// Takes no spill, as a backward step reads the later rows from x itself.
#define OZR_EXPORT_BACKWARD(name, second_name, Int, T, variant)                     \
  extern "C" OZR_API void name(int64_t first, int64_t last, void* scratch, void* x, \
                               pds_solver_record<Int>* record, Int columns) {       \
    sweep_backward<T>(variant, *record, {first, last}, x, columns, scratch);        \
  }                                                                                 \
  OZR_SECOND_NAME(fused_backward_kernel, Int, second_name, name)

// Each _seq function is the real one; the alias ends in _loop for the range kernel and in _par for
// the others. With an empty w, kind unsym, mark _t and field real, the first pair is
// ozr_pds_pds_unsym_ker_t_seq_real and ozr_pds_pds_unsym_ker_t_loop_real.
#define OZR_EXPORT_SET(stem, mark, tail, Int, T, variant, one_column)                                      \
  OZR_EXPORT_FACTOR(stem##_ker##mark##_seq##tail, stem##_ker##mark##_loop##tail, Int, T, variant,          \
                    one_column, last)                                                                      \
  OZR_EXPORT_FACTOR(stem##_ker_sngl##mark##_seq##tail, stem##_ker_sngl##mark##_par##tail, Int, T, variant, \
                    one_column, first)                                                                     \
  OZR_EXPORT_FORWARD(stem##_fwd_ker##mark##_seq##tail, stem##_fwd_ker##mark##_par##tail, Int, T, variant)  \
  OZR_EXPORT_BACKWARD(stem##_bwd_ker##mark##_seq##tail, stem##_bwd_ker##mark##_par##tail, Int, T, variant)
// The parentheses around variant_of keep the commas of its template arguments from splitting the
// macro's argument. The _nrhs set passes false, so its factor kernels never substitute.
#define OZR_EXPORT_VARIANT(w, Int, kind, mark, field, type, pivoting, op, sides)         \
  OZR_EXPORT_SET(ozr_pds_##w##pds_##kind, mark, _##field, Int, fused_element<type>,      \
                 (variant_of<type, pivoting, op>), true)                                 \
  OZR_EXPORT_SET(ozr_pds_##w##pds_##kind, mark, _nrhs_##field, Int, fused_element<type>, \
                 (variant_of<type, pivoting, op>), false)
// alloc_data exists once for each width, not for each variant, because it finds the element type
// from the record.
#define OZR_EXPORT(w, Int)                                                                        \
  OZR_FOR_FUSED_VARIANTS(OZR_EXPORT_VARIANT, w, Int)                                              \
  extern "C" OZR_API Int ozr_pds_##w##alloc_data(Int what, Int, pds_solver_record<Int>* record) { \
    return alloc_data(what, *record);                                                             \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT)

}  // namespace ozr::tembrix::door
