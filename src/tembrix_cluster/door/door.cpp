// The front door of the direct solver on several processes; ozr/tembrix_cluster.h tells its contract. All
// ranks agree that the call is right before any changes anything. The door picks the road, brings b to rank 0
// and x back, and lets rank 0 measure the solution as the door of one process does.
//
// The caller may have messages of his own under way, which ours must not meet. So only that agreement, which
// sends none to a single rank, uses his communicator; each analysis makes one for itself.
#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "common/tembrix/builds.h"
#include "ozr/tembrix_cluster.h"
#include "src/tembrix/door/call_report.h"
#include "src/tembrix/door/door_call.h"
#include "src/tembrix/door/refine.h"
#include "src/tembrix_cluster/assembled/steps.h"
#include "src/tembrix_cluster/door/assembled_road.h"
#include "src/tembrix_cluster/door/record_road.h"
#include "src/tembrix_cluster/entries.h"

namespace ozr::tembrix::door {
namespace {

// On all ranks or on none: each must bring the same numbers.
template <std::size_t count>
void require_same(const communicator& ranks, const std::array<int64_t, count>& own) {
  std::array<int64_t, count> of_root = own;
  ranks.broadcast(of_root.data(), count);
  const int64_t error = ranks.agree(own == of_root ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_WRONG_CALL);
  // Rank 0 tells it, as its message level may be the only 1.
  require(error != OZR_TEMBRIX_WRONG_CALL || !ranks.is_root(), "the ranks' arguments differ");
  fail_unless(error == OZR_TEMBRIX_SUCCESS, static_cast<int>(error));
}

// The scalars, and all positions that some phase reads, but for those of a rank's own rows.
template <class Int>
auto common_words(const door_call<Int>& call) {
  constexpr int positions[] = {control::overwrite_rhs,
                               control::refinement_limit,
                               control::solve_op,
                               control::matching,
                               control::pivoting,
                               control::nan_test,
                               control::single_precision,
                               control::partial_solve,
                               control::zero_based,
                               control::schur,
                               control::blocks,
                               control::low_rank,
                               control::distributed_input,
                               control::out_of_core};
  std::array<int64_t, 7 + std::size(positions)> words{
      call.factors_kept, call.factor_number, call.type, call.phase, call.n, call.nrhs, call.message_level};
  std::ranges::transform(positions, words.end() - std::size(positions),
                         [&](int position) { return call.control[position]; });
  return words;
}

// As positions 39 to 41 have it.
template <class Int>
given_rows rows_of(const communicator& ranks, const door_call<Int>& call) {
  const Int form = call.control[control::distributed_input];
  require(form >= distribution::all_on_root && form <= distribution::x_everywhere,
          "control[OZR_TEMBRIX_DISTRIBUTION] isn't between 0 and 3");
  if (form == distribution::all_on_root) return {false, {0, ranks.is_root() ? call.n : 0}};
  const ozr::range own = own_rows(call.control);
  require(own.begin >= 0 && own.end <= call.n,
          "control[OZR_TEMBRIX_FIRST_ROW] or control[OZR_TEMBRIX_LAST_ROW] isn't a row");
  return {true, own};
}

// All that a rank can check by itself, but for the pattern and the handle. It gives `entries` entries.
template <class Int>
void check_call(const communicator& ranks, const door_call<Int>& call, const settings& chosen,
                int64_t entries) {
  const phase_steps runs = call.steps();
  if (runs.factorise || runs.solve) call.check_against(chosen);
  const bool has_rows = !rows_of(ranks, call).own.empty();
  const Int form = call.control[control::distributed_input];
  call.check_arrays(
      chosen, entries,
      {.b = has_rows,
       .x =
           form == distribution::x_by_rows ? has_rows : ranks.is_root() || form == distribution::x_everywhere,
       .schur_block = ranks.is_root()});
  // Elsewhere the solution hasn't the shape of b.
  require(!runs.solve || call.control[control::overwrite_rhs] == 0 || form == distribution::all_on_root ||
              form == distribution::x_by_rows,
          "control[OZR_TEMBRIX_OVERWRITE_B]: b hasn't the shape of x");
}

// Whether the ranks' rows are disjoint and follow each other as the ranks do.
bool lie_in_order(const communicator& ranks, const given_rows& rows) {
  int64_t covered = 0;
  bool ordered = rows.spread;
  for (int rank = 0; rank < ranks.size(); ++rank) {
    ozr::range theirs = rows.own;
    ranks.broadcast(&theirs.begin, 2, rank);
    if (!theirs.empty()) ordered &= std::exchange(covered, theirs.end) <= theirs.begin;
  }
  return ordered;
}

// Rank 0 runs lead(ask), where ask(task, op, columns) has the other ranks call serve(task, op, columns); rank 0
// then does its part of the same. All answer what `lead` answers, or throw what it throws.
template <class Lead, class Serve>
int led_by_root(const communicator& ranks, const Lead& lead, const Serve& serve) {
  constexpr int64_t finished = -1, failed = -2;
  bool parted = false;  // who doesn't hear of a task can't take part in it
  const auto tell = [&](int64_t task, int64_t op, int64_t columns) {
    std::array message{task, op, columns};
    ranks.broadcast(message.data(), message.size());
    parted = !ranks.all(true);
    fail_unless(!parted, OZR_TEMBRIX_NO_MEMORY);
    return message;
  };
  std::optional<int> answer;
  const int word = ranks.is_root() ? error_of([&] { return *(answer = lead(tell)); }) : 0;
  fail_unless(!parted, OZR_TEMBRIX_NO_MEMORY);
  for (;;) {
    const auto [task, told, columns] = tell(answer ? finished : failed, word, 0);
    if (task == finished) return static_cast<int>(told);
    if (task == failed) throw failure{static_cast<int>(told)};
    // What fails here fails on rank 0 too, which says so next.
    error_of([&] { return serve(task, told, columns), 0; });
  }
}

template <class Int>
struct cluster_solver : handle_owner {
  virtual void check(const communicator& callers, const door_call<Int>& call) const = 0;
  // These are collective, and throw errors. The first answers the road's factor record, if it has one, the
  // others 0 or that the result is not accurate.
  virtual pds_factor_record<Int>* analyse(const door_call<Int>& call) = 0;
  virtual int factorise(const door_call<Int>& call) = 0;
  virtual int solve(const door_call<Int>& call, solution_figures& figures) = 0;
};

// What a rank knows of a matrix before the analysis.
struct checked_input {
  settings chosen;
  given_rows rows;
  int64_t entries, all_entries;  // of this rank, and of all
  // Each rank can work on its own rows: they are single, disjoint, and in the order of the ranks.
  bool stays_spread;
};

template <class T, class Int>
class cluster_solver_of final : public cluster_solver<Int> {
 public:
  cluster_solver_of(communicator own, const checked_input& input)
      : ranks_(std::move(own)), input_(input), factors_(input.chosen.factors_kept) {}

  void check(const communicator& callers, const door_call<Int>& call) const override {
    require(callers.rank() == ranks_.rank() && callers.size() == ranks_.size(),
            "communicator isn't that of the analysis");
    check_call(ranks_, call, chosen(), input_.entries);
    require(call.steps().factorise || factors_[call.factor_number - 1],
            "factor_number: this one has no factor");
  }

  // Picks the road. A matching needs the whole matrix in one place.
  pds_factor_record<Int>* analyse(const door_call<Int>& call) override {
    road_ = input_.stays_spread && !chosen().matching
                ? analyse_spread<T, Int>(ranks_, chosen(), input_.rows.own, call)
                : analyse_assembled<T, Int>(ranks_, chosen(), input_.rows, call);
    return road_->factor_record();
  }

  int factorise(const door_call<Int>& call) override {
    std::optional<known_factor>& kept = factors_[call.factor_number - 1];
    kept.reset();
    pivot_counts counts = road_->factorise(ranks_, call);
    ranks_.broadcast(&counts.replaced, sizeof counts / sizeof counts.replaced);
    all_arrived(ranks_);
    kept = {counts};
    report_pivots(chosen(), counts, call.control);
    return chosen().schur_mode != 0 ? unmeasured(counts.replaced) : OZR_TEMBRIX_SUCCESS;
  }

  matrix_figures figures() const override { return {input_.all_entries, road_->shape(), chosen()}; }

  int solve(const door_call<Int>& call, solution_figures& figures) override {
    call.control[control::refinement_steps] = 0;
    if (call.nrhs == 0) return OZR_TEMBRIX_SUCCESS;
    const Int form = call.control[control::distributed_input];
    const given_rows rows = rows_of(ranks_, call);
    const int64_t values = product_of(chosen().order(), call.nrhs);
    T *const b = static_cast<T*>(call.b), *const x = static_cast<T*>(call.x);

    const workspace<T> whole_b = rows.spread ? collect(call, rows) : workspace<T>();
    workspace<T> whole_x;
    if (form == distribution::x_by_rows)
      together(ranks_, [&] { whole_x = needed<T>(ranks_.is_root() ? values : 0); });
    const solve_request<T> request{call.nrhs,
                                   rows.spread ? whole_b.data() : b,
                                   whole_x ? whole_x.data() : x,
                                   call.control[control::solve_op],
                                   call.steps().stage,
                                   call.partial_mode(chosen())};
    road_->solve(ranks_, call.factor_number, request);
    const int error = request.is_whole() ? refine_together(call, request, figures)
                                         : unmeasured(factors_[call.factor_number - 1]->counts.replaced);

    if (form == distribution::x_by_rows) hand_out(call, rows, request.x);
    if (form == distribution::x_everywhere) ranks_.broadcast(x, values);
    all_arrived(ranks_);
    if (call.control[control::overwrite_rhs] != 0)
      std::copy_n(x, rows.own.size() * chosen().block_size * call.nrhs, b);
    return error;
  }

 private:
  struct known_factor {
    pivot_counts counts;
    null_vectors<T> left_null{};  // on the root
  };

  const settings& chosen() const { return input_.chosen; }

  int refine_together(const door_call<Int>& call, const solve_request<T>& request,
                      solution_figures& figures) {
    enum : int64_t { find_residual, find_correction };
    const Int asked = call.control[control::refinement_limit];
    if (asked > 0 && road_->refine(ranks_, call.factor_number, request, asked))
      call.control[control::refinement_steps] = asked;
    const auto residual = [&](int64_t op, int64_t columns, auto... arrays) {
      road_->residual(ranks_, call.factor_number, matrix_operation(op), columns, arrays...);
    };
    const auto correction = [&](int64_t op, int64_t columns, const T* r, T* d) {
      road_->solve(ranks_, call.factor_number, {columns, r, d, op});
    };
    const auto lead = [&](const auto& ask) {
      return refine(
          chosen().order(), request, call.control,
          [&](int64_t op, int64_t columns, auto... arrays) {
            ask(find_residual, op, columns), residual(op, columns, arrays...);
          },
          [&](int64_t op, int64_t columns, auto... arrays) {
            ask(find_correction, op, columns), correction(op, columns, arrays...);
          },
          factors_[call.factor_number - 1]->left_null, figures);
    };
    const int error = led_by_root(ranks_, lead, [&](int64_t task, int64_t op, int64_t columns) {
      task == find_residual ? residual(op, columns, nullptr, nullptr, nullptr, nullptr)
                            : correction(op, columns, nullptr, nullptr);
    });
    ranks_.broadcast(&call.control[control::refinement_steps], 1);
    return error;
  }

  workspace<T> collect(const door_call<Int>& call, const given_rows& rows) const {
    void* whole = nullptr;
    const bool done =
        assemble_vectors(ranks_, call.n, call.nrhs, control_of_rows<Int>(chosen(), rows.own).data(),
                         static_cast<const T*>(call.b), &whole);
    workspace<T> made = workspace<T>::of_owner(static_cast<T*>(whole));  // also where another rank has failed
    fail_unless(done, OZR_TEMBRIX_NO_MEMORY);
    return made;
  }

  void hand_out(const door_call<Int>& call, const given_rows& rows, const T* whole) const {
    const bool done =
        hand_out_vectors(ranks_, call.n, call.nrhs, control_of_rows<Int>(chosen(), rows.own).data(), whole,
                         static_cast<T*>(call.x));
    fail_unless(done, OZR_TEMBRIX_NO_MEMORY);
  }

  const communicator ranks_;
  const checked_input input_;
  std::unique_ptr<cluster_road<T, Int>> road_;
  std::vector<std::optional<known_factor>> factors_;  // of each number that has one
};

template <class Int>
checked_input check_input(const communicator& ranks, const door_call<Int>& call) {
  checked_input input{};
  together(ranks, [&] {
    input.chosen = call.chosen_settings();
    input.chosen.several_processes = ranks.size() > 1;
    if (input.chosen.out_of_core) input.chosen.matching = false;
    input.rows = rows_of(ranks, call);
    if (const ozr::range own = input.rows.own; !own.empty()) {
      call.check_pattern(input.chosen, own.begin, own.size());
      input.entries = call.ia[own.size()] - call.ia[0];
    }
    check_call(ranks, call, input.chosen, input.entries);
  });
  input.all_entries = ranks.sum(input.entries);
  require_same(ranks, std::array{input.chosen.marked_rows});
  input.stays_spread = lie_in_order(ranks, input.rows) && input.chosen.block_size == 1;
  together(ranks, [&] {
    require(input.stays_spread || (input.chosen.marked_rows == 0 && !input.chosen.out_of_core),
            "only rows in the order of the ranks may be marked, or have a factor in files");
  });
  return input;
}

template <class Int>
void analyse(const communicator& callers, pds_handle<Int>& handle, const door_call<Int>& call) {
  const checked_input input = check_input(callers, call);
  release(handle);
  communicator own = callers.split(0);
  std::unique_ptr<cluster_solver<Int>> made;
  together(callers, [&] {
    fail_unless(static_cast<bool>(own), OZR_TEMBRIX_NO_MEMORY);
    made.reset(with_element(input.chosen, [&]<class T>(std::type_identity<T>) -> cluster_solver<Int>* {
      return new cluster_solver_of<T, Int>(std::move(own), input);
    }));
  });
  handle.factor = made->analyse(call);
  handle.owner = static_cast<handle_owner*>(made.release());
}

template <class Int>
int run(void* slots, door_call<Int>& call, const int32_t* communicator_handle) {
  auto* const handle = static_cast<pds_handle<Int>*>(slots);
  if (call.phase == OZR_TEMBRIX_RELEASE) {
    require(handle, "handle is null");
    release(*handle);
    return OZR_TEMBRIX_SUCCESS;
  }
  require(communicator_handle, "communicator is null");
  const communicator callers = communicator::of_caller(*communicator_handle);
  require(static_cast<bool>(callers), "communicator: this isn't one of a running MPICH 4 or later");
  call.rank = callers.rank();
  phase_steps runs;
  together(callers, [&] {
    require(handle, "handle is null");
    runs = call.steps();
  });
  require_same(callers, common_words(call));
  call_report report(call.message_level == 1 && callers.is_root());
  if (runs.analyse) analyse(callers, *handle, call);
  cluster_solver<Int>* const held = owner_of<cluster_solver<Int>>(*handle);
  if (runs.analyse && report) report.analysed(held->figures());
  if (runs.factorise || runs.solve) {
    together(callers, [&] {
      require(held, "handle: nothing has been analysed for it");
      held->check(callers, call);
    });
  }
  return run_phases(runs, held, call, report);
}

// The ranks' last agreement can fail on one of them as well.
int unless_lost(int result) {
  const bool lost = communicator::lost_message();
  return result == OZR_TEMBRIX_SUCCESS && lost ? OZR_TEMBRIX_NO_MEMORY : result;
}

}  // namespace

#define OZR_EXPORT_DOOR(mark, Int)                                                                         \
  extern "C" OZR_API void ozr_cpds_##mark##tembrix(                                                        \
      void* handle, const Int* factors_kept, const Int* factor_number, const Int* type, const Int* phase,  \
      const Int* n, const void* a, const Int* ia, const Int* ja, const Int* perm, const Int* nrhs,         \
      Int* control, const Int* message_level, void* b, void* x, Int* error, const int32_t* communicator) { \
    auto call = door_call<Int>::read(factors_kept, factor_number, type, phase, n, a, ia, ja, perm, nrhs,   \
                                     control, message_level, b, x);                                        \
    const int result = call.explained(failure_of([&] { return run(handle, call, communicator); }));        \
    if (error) *error = unless_lost(result);                                                               \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT_DOOR)

}  // namespace ozr::tembrix::door
