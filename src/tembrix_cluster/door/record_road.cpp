// The record has a control array of its own, in which b and x are whole and on rank 0: the door gathers and
// hands them out for both its roads.
#include "src/tembrix_cluster/door/record_road.h"

#include <algorithm>
#include <array>
#include <complex>
#include <optional>
#include <ranges>
#include <vector>

#include "common/core/panel_store.h"
#include "common/core/tuning.h"
#include "common/tembrix/builds.h"
#include "src/tembrix/door/line_sizes.h"
#include "src/tembrix/record/one_based_ranges.h"
#include "src/tembrix/record/rows.h"
#include "src/tembrix_cluster/door/record_analysis.h"
#include "src/tembrix_cluster/level_factor.h"
#include "src/tembrix_cluster/record/levels.h"
#include "src/tembrix_cluster/record/place_values.h"
#include "src/tembrix_cluster/record/steps.h"

namespace ozr::tembrix::door {
namespace {

// Sources and finished runs pass through a window of this size on each rank, unless a panel is larger.
constexpr int64_t window_bytes = int64_t{256} << 20;

// Keeps a spread matrix and its factors in a record and drives the distributed steps on it. The
// constructor takes the rows, analyse() must follow it once, and then factorise() fills one of the
// numbered factors that solve(), refine() and residual() use. The steps take their orders from the
// record and from words_, so each call first writes there the factor's number, phase, stage and
// pointers. What the record lacks for a factor, its pivoting and a copy of the input values, is in
// factors_. The calls on ranks are collective, so all ranks must come here in the same order.
template <class T, class Int>
class record_road final : public cluster_road<T, Int> {
 public:
  // Exchanges nothing.
  record_road(const communicator& ranks, const settings& chosen, const door_call<Int>& call, ozr::range given,
              ozr::range own)
      : chosen_(chosen),
        copy_(chosen, call.ia, call.ja, given, own),
        first_row_(own.begin),
        factors_(chosen.factors_kept) {
    record_.take_rows(ranks, copy_.rows(), own.begin, chosen.n, chosen.unsymmetric());
    record_.matrix_type = static_cast<Int>(chosen.type);
    record_.message_level = call.message_level;
    record_.control = words_.data();
    // Only a negative value, which asks the analysis to group rows, gets through. A control value
    // of 3 becomes 0, while -1 stays -1.
    words_[control::blocks] = std::min<Int>(call.control[control::blocks], 0);
    words_[control::out_of_core] = chosen.out_of_core ? 2 : 0;
    // These are tables with one pointer per factor number. The arrays they point to come later,
    // with the first factorisation of a number.
    record_.keep(record_.pivots, chosen.factors_kept);
    record_.keep(record_.upper_values, chosen.factors_kept);
    record_.keep(record_.lower_values, chosen.factors_kept);
  }
  // The record releases its tables but not the panel arrays they point to, so those go here, while
  // the tables still exist.
  ~record_road() override {
    for (int64_t k = 0; k < chosen_.factors_kept; ++k) {
      release_array(record_, record_.lower_values[k]);
      release_array(record_, record_.upper_values[k]);
    }
  }

  void analyse(const communicator& ranks, const Int* marks) {
    analyse_record(ranks, chosen_, marks, record_);
    // The groups are built from the tree that the analysis has just written, so they can't be made
    // in the constructor.
    groups_.emplace(ranks, tree_of(record_));
    for (int level = 0; level < groups_->levels(); ++level)
      record_.level_comms[level] = (*groups_)[level].members.handle();
    all_arrived(ranks);
  }
  pds_factor_record<Int>* factor_record() override { return &record_; }
  factor_shape<Int> shape() const override { return shape_of(record_); }

  pivot_counts factorise(const communicator& ranks, const door_call<Int>& call) override {
    // The error is caught and held until the work arrays are released, so a failed factorisation
    // doesn't leave them in the record.
    const int error = error_of([&] { return make_factor(ranks, call), OZR_TEMBRIX_SUCCESS; });
    release_array(record_, record_.value_storage);
    release_array(record_, record_.solve_work);
    release_array(record_, record_.range_work);
    fail_unless(error == OZR_TEMBRIX_SUCCESS, error);
    return {words_[control::bad_pivots], words_[control::positive_pivots], words_[control::negative_pivots]};
  }

  void solve(const communicator& ranks, Int number, const solve_request<T>& request) override {
    with_vectors(ranks, number, request, [&] { step(solve_record<T, Int>); });
  }

  bool refine(const communicator& ranks, Int number, const solve_request<T>& request, Int steps) override {
    // The limit goes in before the step runs, since the step gets no argument of its own for it.
    words_[control::refinement_limit] = steps;
    with_vectors(ranks, number, request, [&] { step(refine_record<T, Int>); });
    return true;
  }

  // Computes b - op(A) x one column at a time. Only the root has b and x, so x is broadcast and
  // each rank subtracts what its own rows contribute, before the parts are summed on the root.
  void residual(const communicator& ranks, Int number, ozr::operation op, int64_t columns,
                const in_double<T>* b, const in_double<T>* x, in_double<T>* r, double* sizes) override {
    using wide = in_double<T>;
    const int64_t n = chosen_.n;
    const bool leads = ranks.is_root();
    workspace<wide> whole_x, part;
    workspace<double> part_of_sizes;
    together(ranks, [&] {
      // The root works directly in the caller's r and sizes. The others need a column of their
      // own, which is reused for each column.
      whole_x = needed<wide>(n), part = needed<wide>(leads ? 0 : n);
      part_of_sizes = needed<double>(leads ? 0 : n);
    });
    for (int64_t j = 0; j < columns; ++j) {
      wide* const rest = leads ? r + j * n : part.data();
      double* const size = leads ? sizes + j * n : part_of_sizes.data();
      if (leads) {
        std::copy_n(x + j * n, n, whole_x.data());
        std::copy_n(b + j * n, n, rest);
      } else {
        // Starting from zero off the root makes b count once in the sum. If b is 10 and two ranks
        // subtract 3 and 4, the parts 7 and -4 add up to 3.
        std::fill_n(rest, n, wide(0));
      }
      // Sizes start from the magnitude of b on the root and from 0 elsewhere, for the same reason.
      std::transform(rest, rest + n, size, magnitude<wide>);
      ranks.broadcast(whole_x.data(), n);
      own_rows(number).subtract_entries(op, whole_x.data(), rest, size);
      ranks.sum_to(0, rest, n);
      ranks.sum_to(0, size, n);
    }
  }

 private:
  // What the record doesn't hold of a factor number.
  struct kept_numbers {
    Int pivoting = 0;
    workspace<T> values;
  };

  template <class Step, class... Arguments>
  void step(const Step& step, Arguments... arguments) {
    const int32_t status = run_step(&record_, reach::distributed, step, arguments...);
    // Only the stop has a status of its own to translate; other nonzero ones are passed on as the
    // error.
    fail_unless(status == 0, status == factorisation_stopped ? OZR_TEMBRIX_STOPPED : status);
  }

  // Makes a factor current. Numbers count from 1 for the caller and from 0 in the record. The
  // pivoting is the one stored when this factor was made, so a solve doesn't depend on the latest
  // call's control array.
  void use(Int number) {
    const kept_numbers& kept = factors_[number - 1];
    record_.matrix_number = number - 1;
    words_[control::pivoting] = kept.pivoting;
    // form_of() reads the record, so the pivoting word has to be in place before this line.
    record_.row_interchanges = form_of(record_).kind != factor_kind::bunch_kaufman;
    record_.input_values = kept.values.data();
  }

  // Leaves its work arrays in the record.
  void make_factor(const communicator& ranks, const door_call<Int>& call) {
    kept_numbers& kept = factors_[call.factor_number - 1];
    together(ranks, [&] {
      take_values(call, kept);
      prepare_storage(call.factor_number);
    });
    record_.pivot_threshold = rounding_left<T>;
    record_.message_level = call.message_level;
    record_.phase = OZR_TEMBRIX_FACTORISE;
    record_.solution = call.x;
    words_[control::schur] = static_cast<Int>(chosen_.schur_mode);
    // The count of bad pivots restarts here, and a partial solve left over from with_vectors() is
    // cleared.
    words_[control::partial_solve] = words_[control::bad_pivots] = 0;
    use(call.factor_number);

    step(copy_values<T, Int>, core::record_allocators<Int, real_of<T>>::distributed);
    if (!chosen_.out_of_core) {
      together(ranks, [&] {
        // The values have been copied into place by now. Releasing their storage before asking for
        // the new buffers keeps the peak lower.
        release_array(record_, record_.value_storage);
        const run_lengths room = room_for_others();
        record_.template renew<T>(record_.range_work, room.lower);
        record_.template renew<T>(record_.solve_work, room.upper);
      });
    }
    // A definite matrix needs no line sizes, so the step then gets the data pointer of an empty
    // workspace.
    const workspace<std::int16_t> line_sizes =
        chosen_.definite() ? workspace<std::int16_t>() : find_line_sizes_of_matrix(ranks, call.factor_number);
    step(factorise_record<T, Int>, line_sizes.data());
  }

  // Of the factor's rows, then of its columns. Each rank looks at its own rows of the matrix.
  workspace<std::int16_t> find_line_sizes_of_matrix(const communicator& ranks, Int number) const {
    const int64_t n = chosen_.n;
    workspace<std::int16_t> size, largest, of_factor;
    together(ranks, [&] {
      // Each array holds n row sizes followed by n column sizes.
      for (workspace<std::int16_t>* lines : {&size, &largest, &of_factor})
        *lines = needed<std::int16_t>(2 * n);
    });
    const auto join = [&] {
      // of_factor is still unused at this point and serves as scratch for the exchange.
      ranks.find_largest(largest.data(), 2 * n, of_factor.data());
      all_arrived(ranks);
    };
    find_line_sizes(n, own_rows(number), std::views::iota(0), join, size.data(), largest.data());
    const Int* const row_at = rows_of(record_).perm;
    // Moves both halves into the factor's order. For n = 3 and perm {2, 0, 1}, of_factor[0] takes
    // size[2] and of_factor[3] takes size[5].
    for (int64_t k = 0; k < n; ++k) of_factor[k] = size[row_at[k]], of_factor[n + k] = size[n + row_at[k]];
    return of_factor;
  }

  sparse_matrix<T, Int> own_rows(Int number) const {
    return {copy_.rows(), factors_[number - 1].values.data(), chosen_.unsymmetric(),
            chosen_.hermitian() ? -1 : 1, first_row_};
  }

  void take_values(const door_call<Int>& call, kept_numbers& kept) const {
    kept.pivoting = call.control[control::pivoting];
    // The copy is made once per factor number and refilled on later factorisations, as the pattern
    // and so the number of entries stay the same.
    if (!kept.values) kept.values = needed<T>(copy_.rows().entries());
    copy_.gather(static_cast<const T*>(call.a), kept.values.data());
    if (call.control[control::nan_test] != 0) copy_.check_numbers(static_cast<const T*>(call.a));
  }

  // Makes all that the distribution of the values needs.
  void prepare_storage(Int number) {
    const record_rows<Int> rows = rows_of(record_);
    const int64_t own_full = rows.full_start(rows.own.end);
    // One array must serve two uses, so it takes the larger need. With 100 local entries, 40 of
    // the own rows and 120 in the whole matrix it holds 140; with 200 in the whole matrix it holds
    // 200.
    record_.template renew<T>(record_.value_storage, std::max<int64_t>(record_.local_entries + own_full,
                                                                       rows.full_row_starts[rows.n]));
    record_.template renew<T>(record_.solve_work, chosen_.unsymmetric() ? 0 : own_full);
    // Pivots stay with the factor number, so a repeated factorisation uses the same array again.
    // Both triangles need 2n entries, one triangle n.
    if (Int*& pivots = record_.pivots[number - 1]; !pivots)
      record_.keep(pivots, (chosen_.unsymmetric() ? 2 : 1) * rows.n);
    if (chosen_.out_of_core && !record_.ooc) open_stores();
  }

  run_lengths room_for_others() {
    // The tables at rest count from 0, but the tree's helpers want 1. The shift holds as long as
    // this object lives, so it must outlive the loop.
    const one_based_ranges shifted(record_);
    run_lengths room;
    // Level 0 is left out because leaves have a single owner.
    for (int level = 1; level < record_.group_pair_count; ++level)
      room.hold(
          room_for_level<T>(shape_of(record_), chosen_.unsymmetric(), tree_of(record_), record_.rank, level));
    return room;
  }

  int64_t longest_shared_run() {
    const one_based_ranges shifted(record_);
    const process_tree<Int> tree = tree_of(record_);
    run_lengths longest;
    for (int level = 1; level < tree.levels(); ++level) {
      const ozr::range group = tree.group(record_.rank, level);
      // A group of one has nobody to share with, so its runs add nothing.
      for (int64_t member = group.begin; group.size() > 1 && member < group.end; ++member)
        longest.hold(lengths_of(shape_of(record_), false, tree.own(member, level)));
    }
    return longest.lower;
  }

  // Behind the window each buffer has room for the longest run of a shared level, and for any one panel.
  void open_stores() {
    int64_t largest_panel = 0;
    // The range {s, s} is a single supernode, so this finds the largest panel of the whole factor,
    // not just of this rank's share.
    for (int64_t s = 1; s <= record_.supernode_count; ++s)
      largest_panel = std::max(largest_panel, lengths_of(shape_of(record_), false, {s, s}).lower);
    const int64_t behind = std::max(largest_panel, longest_shared_run());
    // The tuned size is in bytes. For double the default of 256 MiB gives 33554432 values.
    const int64_t wanted = core::tuned("panel window bytes", window_bytes) / int64_t{sizeof(T)};
    // The window is never larger than this rank's factor needs, but always fits one panel. With
    // 5000000 values on this rank and a largest panel of 40000 it is 5000000.
    disk_.budget = record_.ooc_panel_area = std::max(largest_panel, std::min(wanted, record_.l_value_count));
    for (int64_t** table : {&disk_.resident, &disk_.lower_location, &disk_.upper_location}) {
      // A table may already exist if an earlier attempt failed further down, so it is made only
      // once but always reset.
      if (!*table) record_.keep(*table, record_.supernode_count);
      std::fill_n(*table, record_.supernode_count, table == &disk_.resident ? residence::not_needed : -1);
    }
    for (int store = 0; store < (chosen_.unsymmetric() ? 2 : 1); ++store) {
      // The second buffer and file are for the upper values, which exist only when the matrix is
      // unsymmetric.
      buffers_[store] = {record_, needed<T>(disk_.budget + behind)};
      (store == 0 ? disk_.lower_buffer : disk_.upper_buffer) = buffers_[store].data();
      const int64_t values = store == 0 ? record_.l_value_count : record_.u_value_count;
      files_[store] = core::value_file(product_of(values, sizeof(T)));
      fail_unless(static_cast<bool>(files_[store]), OZR_TEMBRIX_FILE_NOT_CREATED);
      record_.stores[store] = files_[store].handle();
    }
    // Set last, because prepare_storage() takes a filled pointer as a sign that the stores are
    // open. After a failure above, the next factorisation tries again.
    record_.ooc = &disk_;
  }

  // Runs body() while the record has the request.
  template <class Body>
  void with_vectors(const communicator& ranks, Int number, const solve_request<T>& request,
                    const Body& body) {
    // The record only borrows this array and the request's pointers, so they are valid in it just
    // while body() runs.
    workspace<T> work;
    together(ranks, [&] { work = needed<T>(product_of(chosen_.n, request.columns)); });
    use(number);
    record_.nrhs = static_cast<Int>(request.columns);
    record_.rhs = const_cast<T*>(request.b);
    record_.solution = request.x;
    record_.work_vector = work.data();
    record_.solve_op = words_[control::solve_op] = static_cast<Int>(request.op);
    words_[control::partial_solve] = static_cast<Int>(request.partial_mode);
    // Beside a Schur block, with a factor or without, D goes with the forward stage. The one between is a
    // whole solve with that block.
    const bool schur = chosen_.schur_mode != 0;
    // Overwrites the mode that make_factor() stored, which is why make_factor() writes it again
    // each time.
    words_[control::schur] = schur ? 2 : 0;
    // The separate stages lie on consecutive phases: stage 1 gives the forward phase, stage 2 the
    // one after it.
    record_.phase =
        request.stage == stage::whole ? OZR_TEMBRIX_SOLVE : OZR_TEMBRIX_FORWARD - 1 + request.stage;
    record_.solve_stage = schur && request.stage == stage::diagonal ? stage::whole : request.stage;
    body();
  }

  const settings chosen_;
  const matrix_copy<Int> copy_;
  const int64_t first_row_;
  // The control array the record points to. It is part of this object, as is disk_, so the object
  // must stay in place while the record is in use.
  std::array<Int, control::length> words_{};
  owning_record<Int> record_;
  std::optional<level_groups<Int>> groups_;  // the record has their handles
  // Indexed by factor number minus one.
  std::vector<kept_numbers> factors_;
  pds_ooc_state disk_{};
  record_array<T> buffers_[2];
  core::value_file files_[2];
};

// The ranks' rows must cover the matrix: those that nobody gives go with the next that are given, or to the
// last rank.
ozr::range rows_to_hold(const communicator& ranks, ozr::range given, int64_t n) {
  ozr::range own;
  for (int rank = 0; rank < ranks.size(); ++rank) {
    // The value comes from each rank in turn, so every rank must go through the whole loop, also
    // past its own number.
    const int64_t end = ranks.value_of(rank, given.empty() ? 0 : given.end);
    // Take 10 rows and three ranks that give 0 to 4, nothing, and 6 to 8, ends excluded. They then
    // hold 0 to 4, an empty range at 4, and 4 to 10. This presumes that the given rows rise with
    // the rank.
    if (rank <= ranks.rank()) own = {own.end, rank == ranks.size() - 1 ? n : std::max(own.end, end)};
  }
  return own;
}

}  // namespace

template <class T, class Int>
std::unique_ptr<cluster_road<T, Int>> analyse_spread(const communicator& ranks, const settings& chosen,
                                                     ozr::range given, const door_call<Int>& call) {
  const ozr::range own = rows_to_hold(ranks, given, chosen.n);
  std::unique_ptr<record_road<T, Int>> road;
  // The constructor exchanges nothing, so it can run inside together() and a failure there reaches
  // all ranks before analyse() starts its exchanges.
  together(ranks, [&] { road = std::make_unique<record_road<T, Int>>(ranks, chosen, call, given, own); });
  road->analyse(ranks, call.perm);
  return road;
}

// As with the analysis, callers link to these instances, one for each pair of index and element
// type in the list.
#define OZR_INSTANTIATE(mark, field, Int, T)                                                             \
  template std::unique_ptr<cluster_road<T, Int>> analyse_spread<T>(const communicator&, const settings&, \
                                                                   ozr::range, const door_call<Int>&);
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix::door
