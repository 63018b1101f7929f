// Factorises and solves in one call, on the calling thread; with a list of changed rows, only what they reach
// is factorised again. The arithmetic is the core's: the driver hands it ranges of supernodes in the order of
// the subtree map, and moves the vectors. All memory is there before x or the factor is touched. A failing
// kernel doesn't end the call, but leaves the matrix number without a factor.
#include "src/tembrix/fused/driver.h"

#include <algorithm>
#include <cstring>

#include "common/core/clock.h"
#include "ozr/service.h"
#include "ozr/tembrix.h"
#include "src/runtime/budget.h"
#include "src/tembrix/fused/changed_values.h"
#include "src/tembrix/fused/kernels.h"
#include "src/tembrix/fused/level_walk.h"
#include "src/tembrix/right_hand_sides.h"

namespace ozr::tembrix {
namespace {

// From this order on the core's kernels for large matrices are called.
constexpr std::int64_t large_order = 10000;

struct fused_steps {
  bool factorise = false;
  solve_steps solve{};

  bool solves() const { return solve.forward || solve.diagonal || solve.backward; }
  bool solves_whole() const { return solve.forward && solve.backward; }
};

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

bool holds_factor(const pds_factor_descriptor& lower, factor_form form) {
  return lower.has_factor && (lower.bunch_kaufman != 0) == (form.kind == factor_kind::bunch_kaufman);
}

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
  std::int64_t values = 0;
  if (__builtin_mul_overflow(record.words->data->update_rows, columns, &values)) return {};
  return workspace<T>(values, 128);
}

// A clock that is only read when somebody will be told.
struct stopwatch {
  bool runs;
  double start = now();

  double now() const { return runs ? core::seconds() : 0; }
  double seconds() const { return now() - start; }
};

// The passes of one call over the factor of the current matrix number.
template <class T, class Int>
class fused_passes {
 public:
  fused_passes(const fused_arguments<Int>& given, const fused_variant& variant,
               const fused_kernels<Int>& kernels, bool one_level, std::int64_t columns, void* scratch)
      : given_(given),
        record_(*given.handle->solver),
        variant_(variant),
        kernels_(kernels),
        walk_(record_, one_level),
        work_(record_, columns),
        x_{static_cast<T*>(given.x), record_.n, columns},
        scratch_(scratch) {}

  struct statistics {
    Int bad_pivots = 0, status = 0;
    std::int64_t operations = 0;
  };

  // Each member takes its leaves, then the team what lies above them.
  statistics factorise(bool by_list) const {
    if (by_list) changed_values<T, Int>(record_, given_, true).mark(work_.marks());
    std::fill_n(record_.supernode_state->data, record_.supernode_count, 0);
    std::fill_n(record_.kernel_scratch->data, record_.words->data->kernel_scratch_length, 0);
    std::int64_t kernel_word = 0;
    std::memcpy(&kernel_word, given_.kernel_word, sizeof kernel_word);
    Int* const work = static_cast<Int*>(record_.kernel_workspace->data);

    statistics totals;
    const auto run = [&](supernode_range of, std::int64_t member, std::int64_t team, Int pass) {
      const auto call = [&](fused_factor_kernel<Int>* kernel, std::int64_t first, std::int64_t last) {
        kernel(member, by_list, team, walk_.first_top_row(), first, last, walk_.levels(), pass, work,
               work + std::int64_t{record_.member_vector_count} * record_.n, record_.kernel_scratch->data,
               spill_of(member), kernel_word, work_.member(member).values, given_.ia, given_.ja, given_.a,
               x_.values, given_.b, &record_, &totals.bad_pivots, &totals.operations, &totals.status);
      };
      if (team == 1) return call(kernels_.range, of.first, of.last);
      for (std::int64_t claimed = of.first; claimed <= of.last; ++claimed)
        call(kernels_.single, std::abs(record_.factor_order->data[claimed - 1]), of.first);
    };
    const std::int64_t team = fused_team(thread_budget(), ozr_serv_get_dynamic() != 0, record_.n);
    walk_.for_each_node(0, [&](const walk_node& leaf) {
      run(leaf.supernodes, leaf.first_member, walk_.levels() == 1 ? team : 1, 0);
    });
    if (!walk_.top().empty()) run(walk_.top(), 0, team, 1);
    return totals;
  }

  // x = b in the factor's order, and no member has an update yet.
  void gather(fused_sides sides) const {
    const solver_words& words = *record_.words->data;
    const auto in = side(sides == fused_sides::plain, words.scaling_on > 0 && words.matching_on > 0);
    for (std::int64_t j = 0; j < x_.count; ++j) {
      in.gather(static_cast<const T*>(given_.b) + j * x_.ld, x_.column(j));
      for (std::int64_t member = 0; walk_.levels() > 1 && member < walk_.nodes(0); ++member)
        std::fill_n(work_.member(member).column(j), record_.n - walk_.first_top_row(), T(0));
    }
  }

  void forward(std::int64_t first_level) const {
    for (std::int64_t level = first_level; level < walk_.levels(); ++level) {
      walk_.for_each_node(level, [&](const walk_node& node) {
        if (level > 0) add_updates(node);
        kernels_.forward(node.supernodes.first, node.supernodes.last, walk_.first_top_row(), walk_.levels(),
                         scratch_, x_.values, spill_of(node.first_member), &record_, x_.count);
      });
    }
  }

  void solve_diagonal() const {
    if (!variant_.form.has_diagonal_step() || !holds_factor(*record_.lower, variant_.form)) return;
    const Int* const pivots = record_.pivots->data + std::int64_t{record_.current_matrix - 1} * record_.n;
    if (conjugates(variant_.op)) conjugate_rows(x_, {0, record_.n});
    for (std::int64_t s = 1; s <= record_.supernode_count; ++s) {
      const range own = rows_of({s, s});
      const std::int64_t* const start = record_.lower_pointer->data + own.begin;
      panel<const T, Int> block{};  // without its rows below
      block.first_row = own.begin;
      block.width = own.size();
      block.height = start[1] - start[0];
      block.diagonal = static_cast<const T*>(record_.lower->data) + start[0] - 1;
      block.row_pivots = pivots + own.begin;
      diagonal_step(block, variant_.form, x_);
    }
    if (conjugates(variant_.op)) conjugate_rows(x_, {0, record_.n});
  }

  void backward() const {
    for (std::int64_t level = walk_.levels() - 1; level >= 0; --level) {
      walk_.for_each_node(level, [&](const walk_node& node) {
        kernels_.backward(node.supernodes.first, node.supernodes.last, scratch_, x_.values, &record_,
                          x_.count);
      });
    }
  }

  // x goes back to the caller's order, through the first column of the work buffer.
  void scatter(fused_sides sides) const {
    const auto out = side(sides == fused_sides::exchanged, record_.words->data->scaling_on > 0);
    for (std::int64_t j = 0; j < x_.count; ++j) out.scatter_in_place(x_.column(j), work_.member(0).values);
  }

 private:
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

  range rows_of(supernode_range of) const {
    const Int* const first = record_.supernode_first_column->data;
    return {first[of.first - 1] - 1, first[of.last] - 1};
  }

  T* spill_of(std::int64_t member) const {
    return walk_.levels() == 1 ? x_.values : work_.member(member).values;
  }

  void add_updates(const walk_node& node) const {
    const range rows = rows_of(node.supernodes);
    for (std::int64_t member = node.first_member; member < node.first_member + node.members; ++member) {
      for (std::int64_t j = 0; j < x_.count; ++j) {
        const T* const updates = work_.member(member).column(j);
        for (std::int64_t i = rows.begin; i < rows.end; ++i)
          x_.column(j)[i] += updates[i - walk_.first_top_row()];
      }
    }
  }

  const fused_arguments<Int>& given_;
  pds_solver_record<Int>& record_;
  const fused_variant& variant_;
  const fused_kernels<Int>& kernels_;
  level_walk<Int> walk_;
  work_buffer<T, Int> work_;
  vectors<T> x_;
  void* scratch_;
};

}  // namespace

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
  const bool by_list = runs.factorise && given.control[control::low_rank] == 1 &&
                       holds_factor(lower, variant.form) && lower.has_values;
  const bool factorises = runs.factorise && !(by_list && given.changed_rows[0] <= 0);
  if (*given.phase == OZR_TEMBRIX_FACTORISE && !factorises) return 0;

  const std::int64_t columns = mode.several ? std::max<Int>(record.rhs_count, 0) : 1;
  workspace<T> scratch;
  if (mode.several &&
      !(work_buffer<T, Int>::reserve(record, columns) && (scratch = sweep_scratch<T>(record, columns))))
    return *given.error = fused_without_memory;
  select_matrix(record, given);
  record.current_phase = *given.phase;
  if (factorises ? !provide(record, fused_data::factor) || !provide(record, fused_data::kernels)
                 : !holds_factor(lower, variant.form))
    return *given.error = fused_without_memory;

  const fused_passes<T, Int> passes(
      given, variant, fused_kernels_for(record, number, mode.several, record.n >= large_order),
      mode.sequential && variant.has_one_level_twin(), columns,
      mode.several ? static_cast<void*>(scratch.data()) : record.kernel_scratch->data);
  if (runs.solve.forward) passes.gather(variant.sides);

  const stopwatch factorisation{whole.runs && factorises};
  typename fused_passes<T, Int>::statistics totals;
  if (factorises) {
    totals = passes.factorise(by_list);
    given.control[control::bad_pivots] += totals.bad_pivots;
  }
  const double factorisation_seconds = factorisation.seconds();

  const stopwatch substitution{whole.runs};
  // The factor kernels for one column have substituted level 0.
  if (runs.solve.forward) passes.forward(factorises && !mode.several ? 1 : 0);
  if (runs.solve.diagonal) passes.solve_diagonal();
  if (runs.solve.backward) {
    passes.backward();
    passes.scatter(variant.sides);
  }

  Int error = totals.status;
  if (factorises) {
    const bool numbers = changed_values<T, Int>(record, given, by_list).store();
    lower.has_values = 1;
    if (!numbers && given.control[control::nan_test] == 1) error = fused_not_a_number;
  }

  if (whole.runs) {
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

template <class T, class Int>
void solve_with_fused_factor(bool sequential, const fused_arguments<Int>& given) {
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

  const fused_sides sides = transposes(variant.op) ? fused_sides::exchanged : fused_sides::plain;
  const fused_passes<T, Int> passes(given, variant, fused_kernels_for(record, number, true, !sequential),
                                    true, columns, scratch.data());
  passes.gather(sides);
  passes.forward(0);
  passes.solve_diagonal();
  passes.backward();
  passes.scatter(sides);
  if (whole.runs) core::print("\n\nForward and Backward substitution time : %1.7f sec", whole.seconds());
  *given.error = 0;
}

#define OZR_EXPORT_DRIVER(name, Int, type, pivoting, op, sequential, several)            \
  extern "C" OZR_API Int name(OZR_FUSED_PARAMETERS(Int)) {                               \
    constexpr int variant = fused_variant_for(type, pivoting, op);                       \
    return factorise_and_solve<fused_element<type>, Int>(variant, {sequential, several}, \
                                                         {OZR_FUSED_ARGUMENTS});         \
  }
#define OZR_EXPORT_VARIANT(w, Int, kind, mark, field, type, pivoting, op, sides)                            \
  OZR_EXPORT_DRIVER(ozr_pds_##w##pds_##kind##_fct_slv##mark##_##field, Int, type, pivoting, op, false,      \
                    false)                                                                                  \
  OZR_EXPORT_DRIVER(ozr_pds_##w##pds_##kind##_fct_slv##mark##_seq_##field, Int, type, pivoting, op, true,   \
                    false)                                                                                  \
  OZR_EXPORT_DRIVER(ozr_pds_##w##pds_##kind##_fct_slv##mark##_nrhs_##field, Int, type, pivoting, op, false, \
                    true)                                                                                   \
  OZR_EXPORT_DRIVER(ozr_pds_##w##pds_##kind##_fct_slv##mark##_seq_nrhs_##field, Int, type, pivoting, op,    \
                    true, true)
#define OZR_EXPORT_FIELD(w, Int, field, T)                                                   \
  template Int factorise_and_solve<T, Int>(int, fused_mode, const fused_arguments<Int>&);    \
  template void solve_with_fused_factor<T, Int>(bool, const fused_arguments<Int>&);          \
  extern "C" OZR_API void ozr_pds_##w##pds_slv_nrhs_par_##field(OZR_FUSED_PARAMETERS(Int)) { \
    solve_with_fused_factor<T, Int>(false, {OZR_FUSED_ARGUMENTS});                           \
  }                                                                                          \
  extern "C" OZR_API void ozr_pds_##w##pds_slv_nrhs_seq_##field(OZR_FUSED_PARAMETERS(Int)) { \
    solve_with_fused_factor<T, Int>(true, {OZR_FUSED_ARGUMENTS});                            \
  }
#define OZR_EXPORT(w, Int)                              \
  OZR_EXPORT_FIELD(w, Int, real, double)                \
  OZR_EXPORT_FIELD(w, Int, cmplx, std::complex<double>) \
  OZR_FOR_FUSED_VARIANTS(OZR_EXPORT_VARIANT, w, Int)
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT)

}  // namespace ozr::tembrix
