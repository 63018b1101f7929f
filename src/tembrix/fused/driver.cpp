// Factorises and solves in one call, on the calling thread; with a list of changed rows, only what they reach
// is factorised again. All memory is there before x or the factor is touched. A missing pivot doesn't end the
// call, but leaves the matrix number without a factor.
#include "src/tembrix/fused/driver.h"

#include <algorithm>

#include "common/core/clock.h"
#include "ozr/tembrix.h"
#include "src/tembrix/fused/changed_values.h"
#include "src/tembrix/fused/factorisation.h"
#include "src/tembrix/fused/level_walk.h"
#include "src/tembrix/fused/sweeps.h"
#include "src/tembrix/right_hand_sides.h"

namespace ozr::tembrix {
namespace {

// What one call has to do. A default-made value asks for nothing, and factorise_and_solve answers
// such a call with 0 before it looks at the matrix number.
struct fused_steps {
  bool factorise = false;
  solve_steps solve{};

  bool solves() const { return solve.forward || solve.diagonal || solve.backward; }
  // Decides whether the substitution time is printed. A call for a single step, such as forward
  // alone, prints the total only.
  bool solves_whole() const { return solve.forward && solve.backward; }
};

// The phases that include analysis count as their counterparts without it. An unlisted phase gives
// no steps.
constexpr fused_steps steps_of_phase(std::int64_t phase) {
  switch (phase) {
    case OZR_TEMBRIX_ANALYSE_FACTORISE:
    case OZR_TEMBRIX_FACTORISE:
      return {true};
    case OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE:
    case OZR_TEMBRIX_FACTORISE_SOLVE:
      return {true, steps_of(stage::whole)};
    case OZR_TEMBRIX_SOLVE:
      return {false, steps_of(stage::whole)};
    case OZR_TEMBRIX_FORWARD:
      return {false, steps_of(stage::forward)};
    case OZR_TEMBRIX_DIAGONAL:
      return {false, steps_of(stage::diagonal)};
    case OZR_TEMBRIX_BACKWARD:
      return {false, steps_of(stage::backward)};
    default:
      return {};
  }
}

// Of the kind of factor only Bunch-Kaufman or not is compared. A factor made with Bunch-Kaufman
// pivoting is therefore refused to a variant of another kind, and the other way round.
bool holds_factor(const pds_factor_descriptor& lower, factor_form form) {
  return lower.has_factor && (lower.bunch_kaufman != 0) == (form.kind == factor_kind::bunch_kaufman);
}

// Must run before anything that works on the current matrix: fused_state, changed_values and the
// sweeps find the factor through what is set here. The number counts from 1 and has to lie within
// the record's tables.
template <class Int>
void select_matrix(pds_solver_record<Int>& record, const fused_arguments<Int>& given) {
  const Int number = record.current_matrix = *given.matrix_number;
  record.lower = record.lower_by_matrix->data[number - 1];
  record.upper = record.upper_by_matrix->data[number - 1];
  record.third = record.third_by_matrix->data[number - 1];
  const solver_words& words = *record.words->data;
  record.matching_used = static_cast<Int>(words.matching_on);
  record.scaling_used = given.control[control::matching] > 0 ? static_cast<Int>(words.scaling_on) : 0;
}

// For the sweeps over several columns; one column has the record's.
template <class T, class Int>
workspace<T> sweep_scratch(const pds_solver_record<Int>& record, std::int64_t columns) {
  // A product that overflows gives an empty workspace, which the callers answer like refused
  // memory.
  std::int64_t values = 0;
  if (__builtin_mul_overflow(record.words->data->update_rows, columns, &values)) return {};
  return workspace<T>(values, 128);
}

// A clock that is only read when somebody will be told.
struct stopwatch {
  // Must stay declared before `start`, whose initialiser calls now() and so reads it. When false,
  // both readings are 0 and so is their difference.
  bool runs;
  double start = now();

  double now() const { return runs ? core::seconds() : 0; }
  double seconds() const { return now() - start; }
};

// The passes of one call over the factor of the current matrix number.
template <class T, class Int>
class fused_passes {
 public:
  // The matrix number must have been selected, and for several columns the work buffer reserved,
  // before this is built.
  fused_passes(const fused_arguments<Int>& given, const fused_variant& variant, bool one_level,
               std::int64_t columns, T* scratch)
      : given_(given),
        record_(*given.handle->solver),
        state_(door::fused_state<T, Int>::behind(record_)),
        variant_(variant),
        walk_(record_, one_level),
        work_(record_, columns),
        x_{static_cast<T*>(given.x), record_.n, columns},
        sweeps_(variant, state_, x_, scratch) {}

  struct statistics {
    Int bad_pivots = 0, status = 0;
    std::int64_t operations = 0;
  };

  // `by_list` says that only what the listed rows reach is made anew. Leaves may be substituted on the way.
  statistics factorise(bool by_list, bool substitutes_leaves) const {
    // Compares the caller's values with the copy left by an earlier factorisation, so it has to
    // come before the store() at the end of the call.
    if (by_list) changed_values<T, Int>(record_, given_, true).mark(work_.marks());
    fused_factorisation<T, Int> factor(variant_, state_, static_cast<const T*>(given_.a),
                                       by_list ? work_.marks() : nullptr);
    // Leaves come before the top because a supernode can only be made once those that update it
    // have been taken. The visitor runs after each supernode, remade or kept, as long as no pivot
    // is missing, so a leaf's forward step uses a finished block.
    walk_.for_each_node(0, [&](const walk_node& leaf) {
      factor.make(leaf.supernodes, [&](std::int64_t s) {
        if (substitutes_leaves) forward(s, leaf);
      });
    });
    factor.make(walk_.top(), [](std::int64_t) {});
    // Marks the factor ready only if no pivot was missing. The later sweeps look at that mark.
    factor.finish();
    return {static_cast<Int>(factor.replaced_pivots()), factor.status(), factor.operations()};
  }

  // x = b in the factor's order, and no member has an update yet.
  void gather(fused_sides sides) const {
    const solver_words& words = *record_.words->data;
    // Plain sides read b in row order and exchanged sides in column order; scatter() takes the
    // opposite choice for x.
    const auto in = side(sides == fused_sides::plain, words.scaling_on > 0 && words.matching_on > 0);
    for (std::int64_t j = 0; j < x_.count; ++j) {
      in.gather(static_cast<const T*>(given_.b) + j * x_.ld, x_.column(j));
      // Sweeps add into these buffers, so leftovers of an earlier call would end up in x. They
      // only cover the rows from the first top row on: with 100 rows and a first top row of 80,
      // each member gets 20 zeros per column. With one level they aren't used for updates.
      for (std::int64_t member = 0; walk_.levels() > 1 && member < walk_.nodes(0); ++member)
        std::fill_n(work_.member(member).column(j), record_.n - walk_.first_top_row(), T(0));
    }
  }

  // Starts at level 0, or at 1 when the factorisation has already substituted the leaves.
  // Supernodes are passed over while the factor isn't ready, so a call whose factorisation failed
  // still runs to its end.
  void forward(std::int64_t first_level) const {
    for (std::int64_t level = first_level; level < walk_.levels(); ++level) {
      walk_.for_each_node(level, [&](const walk_node& node) {
        // The node's rows of x must be complete before its own supernodes are solved, since these
        // read them.
        if (level > 0) add_updates(node);
        for (std::int64_t s = node.supernodes.first; s <= node.supernodes.last && has_factor(); ++s)
          forward(s, node);
      });
    }
  }

  void solve_diagonal() const {
    if (!variant_.form.has_diagonal_step()) return;
    for (std::int64_t s = 1; s <= record_.supernode_count && has_factor(); ++s) sweeps_.diagonal(s);
  }

  // Runs in the reverse of the forward order, from the top level down and from the last supernode
  // to the first, because a supernode needs the solution of the later rows it is coupled to.
  void backward() const {
    for (std::int64_t level = walk_.levels() - 1; level >= 0; --level) {
      walk_.for_each_node(level, [&](const walk_node& node) {
        for (std::int64_t s = node.supernodes.last; s >= node.supernodes.first && has_factor(); --s)
          sweeps_.backward(s);
      });
    }
  }

  // x goes back to the caller's order, through the first column of the work buffer.
  void scatter(fused_sides sides) const {
    // Overwrites the updates of member 0, so it has to follow all sweeps.
    const auto out = side(sides == fused_sides::exchanged, record_.words->data->scaling_on > 0);
    for (std::int64_t j = 0; j < x_.count; ++j) out.scatter_in_place(x_.column(j), work_.member(0).values);
  }

 private:
  bool has_factor() const { return state_.current().ready; }

  void forward(std::int64_t s, const walk_node& node) const {
    sweeps_.forward(s, node.supernodes.last, spill_of(node.first_member), walk_.first_top_row());
  }

  // Rows differ from columns in two ways: they go through the matching, if there is one, and their
  // scale factors lie behind the n column factors. With n = 1000 the row factors start at element
  // 1000. A null pointer means that the step is left out.
  vector_side<double, Int> side(bool of_rows, bool scaled) const {
    const bool matched = of_rows && record_.words->data->matching_on > 0;
    return {
        .n = record_.n,
        .row_map = record_.perm->data,
        .match = matched ? record_.match_perm->data : nullptr,
        .factors = scaled ? static_cast<double*>(record_.scaling->data) + (of_rows ? record_.n : 0) : nullptr,
        .divides = false,
        .first = 0};
  }

  // Turns supernodes from 1 into rows from 0, end excluded. With first columns 1, 4, 6, 9 the
  // supernodes 2 to 3 give 4 - 1 = 3 and 9 - 1 = 8, so rows 3 to 7. The table needs the entry
  // behind the last supernode.
  range rows_of(supernode_range of) const {
    const Int* const first = record_.supernode_first_column->data;
    return {first[of.first - 1] - 1, first[of.last] - 1};
  }

  // With one level there is a single stream of updates, which can go straight into x. Otherwise
  // each node collects its own in the buffer of its first member.
  T* spill_of(std::int64_t member) const {
    return walk_.levels() == 1 ? x_.values : work_.member(member).values;
  }

  // Adds only the rows that this node owns. Updates for rows further up stay in the members'
  // buffers until the node that owns them comes, so each is added once.
  void add_updates(const walk_node& node) const {
    const range rows = rows_of(node.supernodes);
    for (std::int64_t member = node.first_member; member < node.first_member + node.members; ++member) {
      for (std::int64_t j = 0; j < x_.count; ++j) {
        const T* const updates = work_.member(member).column(j);
        // Buffers start at the first top row: if that is 80, row 83 is found at place 3.
        for (std::int64_t i = rows.begin; i < rows.end; ++i)
          x_.column(j)[i] += updates[i - walk_.first_top_row()];
      }
    }
  }

  const fused_arguments<Int>& given_;
  // Declared before the members that are built from it; likewise x_ stands before sweeps_. Members
  // are initialised in this order.
  pds_solver_record<Int>& record_;
  door::fused_state<T, Int>& state_;
  const fused_variant& variant_;
  level_walk<Int> walk_;
  work_buffer<T, Int> work_;
  vectors<T> x_;
  fused_sweeps<T, Int> sweeps_;
};

}  // namespace

// The order is fixed: decide what to make, get memory, select the matrix, gather b, factorise,
// sweep, scatter, and store the new values last. The answer equals the error word except on the
// early return that leaves that word alone.
template <class T, class Int>
Int factorise_and_solve(int number, fused_mode mode, const fused_arguments<Int>& given) {
  const fused_variant& variant = fused_variants[number];
  pds_solver_record<Int>& record = *given.handle->solver;
  record.fused_flag = 1;
  const stopwatch whole{*given.message_level == 1};
  const fused_steps runs = steps_of_phase(*given.phase);
  if (!runs.factorise && !runs.solves()) return *given.error = 0;

  // A list only helps where there is something to compare with.
  pds_factor_descriptor& lower = *record.lower_by_matrix->data[*given.matrix_number - 1];
  // Otherwise the list is ignored and the whole factor is made. The list itself is only read when
  // this holds.
  const bool by_list = runs.factorise && given.control[control::low_rank] == 1 &&
                       holds_factor(lower, variant.form) && lower.has_values;
  // An empty list keeps the factor as it is; a phase that also solves then solves with the old
  // one.
  const bool factorises = runs.factorise && !(by_list && given.changed_rows[0] <= 0);
  if (*given.phase == OZR_TEMBRIX_FACTORISE && !factorises) return 0;

  // A negative count is taken as no columns.
  const std::int64_t columns = mode.several ? std::max<Int>(record.rhs_count, 0) : 1;
  workspace<T> scratch;
  if (mode.several &&
      !(work_buffer<T, Int>::reserve(record, columns) && (scratch = sweep_scratch<T>(record, columns))))
    return *given.error = fused_without_memory;
  // Comes after the first memory check, so a refusal there leaves the record's matrix selection
  // alone, and before provide(), which reads the current number.
  select_matrix(record, given);
  record.current_phase = *given.phase;
  // Room is made only for a new factor; a solve alone must find one of the right kind.
  if (factorises ? !provide(door::fused_state<T, Int>::behind(record)) : !holds_factor(lower, variant.form))
    return *given.error = fused_without_memory;

  const fused_passes<T, Int> passes(
      given, variant, mode.sequential && variant.has_one_level_twin(), columns,
      mode.several ? scratch.data() : reinterpret_cast<T*>(record.kernel_scratch->data));
  // Has to precede the factorisation, which may already substitute the leaves in x. Without a
  // forward step b isn't read: a diagonal or backward call goes on from what x holds, in the
  // factor's order.
  if (runs.solve.forward) passes.gather(variant.sides);

  const stopwatch factorisation{whole.runs && factorises};
  typename fused_passes<T, Int>::statistics totals;
  const bool substitutes_leaves = runs.solve.forward && !mode.several;
  if (factorises) {
    totals = passes.factorise(by_list, substitutes_leaves);
    // Added to what the word holds: 2 before and 3 replaced now make 5. Only supernodes remade in
    // this call count.
    given.control[control::bad_pivots] += totals.bad_pivots;
  }
  const double factorisation_seconds = factorisation.seconds();

  const stopwatch substitution{whole.runs};
  // Leaves substituted during the factorisation must not be done twice. A one-column
  // factorise-and-solve starts at level 1; a solve alone, or one for several columns, starts at 0.
  if (runs.solve.forward) passes.forward(factorises && substitutes_leaves ? 1 : 0);
  if (runs.solve.diagonal) passes.solve_diagonal();
  if (runs.solve.backward) {
    passes.backward();
    passes.scatter(variant.sides);
  }

  Int error = totals.status;
  if (factorises) {
    // With a list only the listed rows are copied. A row that changed unlisted keeps its older
    // copy, so a later list that names it still finds the difference.
    const bool numbers = changed_values<T, Int>(record, given, by_list).store();
    lower.has_values = 1;
    // Takes the place of a pivot status, if there was one.
    if (!numbers && given.control[control::nan_test] == 1) error = fused_not_a_number;
  }

  if (whole.runs) {
    // Both clocks are read before the first line is printed, so that printing isn't counted.
    const double substitution_seconds = substitution.seconds(), all_seconds = whole.seconds();
    if (runs.factorise)
      core::print("Numerical factorization time           : %1.7f sec \n", factorisation_seconds);
    if (runs.solves_whole())
      core::print("Forward and Backward substitution time : %1.7f sec \n", substitution_seconds);
    core::print("Total time                             : %1.7f sec \n", all_seconds);
    if (runs.factorise)
      core::print("Tembrix FLOPS                      : %lld\n", static_cast<long long>(totals.operations));
  }
  return *given.error = error;
}

// Ignores the phase and runs every step. Without scratch memory or a fitting factor it sets the
// error word and leaves x alone.
template <class T, class Int>
void solve_with_fused_factor(const fused_arguments<Int>& given) {
  const stopwatch whole{*given.message_level == 1};
  pds_solver_record<Int>& record = *given.handle->solver;
  select_matrix(record, given);
  record.fused_flag = 0;
  const int number = fused_variant_for(record.words->data->matrix_type, given.control[control::pivoting],
                                       given.control[control::solve_op]);
  const fused_variant& variant = fused_variants[number];
  const std::int64_t columns = std::max<Int>(record.rhs_count, 0);
  const workspace<T> scratch = sweep_scratch<T>(record, columns);
  if (!scratch || !holds_factor(*record.lower, variant.form)) {
    *given.error = fused_without_memory;
    return;
  }

  // Taken from the operation of the chosen variant; gather() and scatter() must get the same
  // value, as each derives its order from it.
  const fused_sides sides = transposes(variant.op) ? fused_sides::exchanged : fused_sides::plain;
  const fused_passes<T, Int> passes(given, variant, true, columns, scratch.data());
  passes.gather(sides);
  passes.forward(0);
  passes.solve_diagonal();
  passes.backward();
  passes.scatter(sides);
  if (whole.runs) core::print("\n\nForward and Backward substitution time : %1.7f sec", whole.seconds());
  *given.error = 0;
}

// The variant is settled at compile time, and with it the element type. The arguments fill
// fused_arguments by position, so the parameter list and the struct must keep the same order.
#define OZR_EXPORT_DRIVER(name, Int, type, pivoting, op, sequential, several)            \
  extern "C" OZR_API Int name(OZR_FUSED_PARAMETERS(Int)) {                               \
    constexpr int variant = fused_variant_for(type, pivoting, op);                       \
    return factorise_and_solve<fused_element<type>, Int>(variant, {sequential, several}, \
                                                         {OZR_FUSED_ARGUMENTS});         \
  }
// Four drivers for each variant: tree or one level, each for one column or several.
#define OZR_EXPORT_VARIANT(w, Int, kind, mark, field, type, pivoting, op, sides)                            \
  OZR_EXPORT_DRIVER(ozr_pds_##w##pds_##kind##_fct_slv##mark##_##field, Int, type, pivoting, op, false,      \
                    false)                                                                                  \
  OZR_EXPORT_DRIVER(ozr_pds_##w##pds_##kind##_fct_slv##mark##_seq_##field, Int, type, pivoting, op, true,   \
                    false)                                                                                  \
  OZR_EXPORT_DRIVER(ozr_pds_##w##pds_##kind##_fct_slv##mark##_nrhs_##field, Int, type, pivoting, op, false, \
                    true)                                                                                   \
  OZR_EXPORT_DRIVER(ozr_pds_##w##pds_##kind##_fct_slv##mark##_seq_nrhs_##field, Int, type, pivoting, op,    \
                    true, true)
// The templates are defined here, so other sources can only link to the instantiations made here.
// The `par` and `seq` solves do the same work.
#define OZR_EXPORT_FIELD(w, Int, field, T)                                                   \
  template Int factorise_and_solve<T, Int>(int, fused_mode, const fused_arguments<Int>&);    \
  template void solve_with_fused_factor<T, Int>(const fused_arguments<Int>&);                \
  extern "C" OZR_API void ozr_pds_##w##pds_slv_nrhs_par_##field(OZR_FUSED_PARAMETERS(Int)) { \
    solve_with_fused_factor<T, Int>({OZR_FUSED_ARGUMENTS});                                  \
  }                                                                                          \
  extern "C" OZR_API void ozr_pds_##w##pds_slv_nrhs_seq_##field(OZR_FUSED_PARAMETERS(Int)) { \
    solve_with_fused_factor<T, Int>({OZR_FUSED_ARGUMENTS});                                  \
  }
#define OZR_EXPORT(w, Int)                              \
  OZR_EXPORT_FIELD(w, Int, real, double)                \
  OZR_EXPORT_FIELD(w, Int, cmplx, std::complex<double>) \
  OZR_FOR_FUSED_VARIANTS(OZR_EXPORT_VARIANT, w, Int)
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT)

}  // namespace ozr::tembrix
