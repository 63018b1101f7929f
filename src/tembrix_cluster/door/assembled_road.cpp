#include "src/tembrix_cluster/door/assembled_road.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "common/tembrix/builds.h"
#include "src/tembrix_cluster/assembled/steps.h"
#include "src/tembrix_cluster/distribution.h"

namespace ozr::tembrix::door {
namespace {

template <class Element>
workspace<Element> copy_of(const Element* array, int64_t count) {
  workspace<Element> copy = needed<Element>(count);
  std::copy_n(array, count, copy.data());
  return copy;
}

// The caller's matrix as rank 0 reads it: his own arrays, or those that the ranks' rows were assembled into.
template <class T, class Int>
struct whole_matrix {
  const Int *ia, *ja;
  const T* a;
  workspace<Int> assembled_ia = {}, assembled_ja = {};
  workspace<T> assembled_a = {};
};

template <class T, class Int>
class assembled_road final : public cluster_road<T, Int> {
 public:
  assembled_road(const settings& chosen, const given_rows& rows)
      : chosen_(chosen), rows_(rows), factors_(chosen.factors_kept) {}
  ~assembled_road() override { copy_.release(chosen_.factors_kept); }

  void analyse(const communicator& ranks, const door_call<Int>& call) {
    together(ranks, [&] {
      fail_unless(ranks.is_root() || copy_.prepare(chosen_.factors_kept), OZR_TEMBRIX_NO_MEMORY);
      if (!rows_.spread || rows_.own.empty()) return;
      own_ia_ = copy_of(call.ia, rows_.own.size() + 1);
      own_ja_ = copy_of(call.ja, call.ia[rows_.own.size()] - call.ia[0]);
    });
    const whole_matrix<T, Int> whole = collect(ranks, call, chosen_.matching);
    together(ranks, [&] {
      if (ranks.is_root()) analyse_on_root(ranks.size(), whole);
    });
    ranks.broadcast(&sizes_.blocks, sizeof sizes_ / sizeof(int64_t));
    all_arrived(ranks);
  }

  pivot_counts factorise(const communicator& ranks, const door_call<Int>& call) override {
    kept_factor<T, Int>& kept = factors_[call.factor_number - 1];
    cluster_factor_arguments<T, Int> given;
    workspace<Int> flags;
    {
      const whole_matrix<T, Int> whole = collect(ranks, call, true);
      together(ranks, [&] {
        if (!kept.pivots) kept.pivots = needed<Int>(2 * order());
        if (!ranks.is_root()) {
          kept.form = form_of_type(chosen_.type, call.control[control::pivoting]);
          return;
        }
        problem_->take_values(whole.a, call.control, kept);
        if (!kept.lower) kept.lower = needed<T>(root_share_.lower);
        if (!kept.upper && chosen_.unsymmetric()) kept.upper = needed<T>(root_share_.upper);
        flags = needed<Int>(sizes_.supernodes, 0);
        static_cast<factor_arguments<T, Int>&>(given) = problem_->arguments(kept);
      });
    }

    const int64_t values_a_block = sizes_.variable ? 1 : sizes_.block_size * sizes_.block_size;
    const int64_t lower_length = root_share_.lower / values_a_block,
                  upper_length = root_share_.upper / values_a_block;
    const int64_t value_count = kept.mapped_values.size(),
                  update_count = problem_ ? problem_->structure.update_source.size() : 0;
    Int error = 0, replaced = 0, positive = 0, negative = 0;
    describe(ranks, kept.form, given);
    given.message_level = call.message_level;
    given.copy = &copy_;
    given.factor_number = &call.factor_number;
    given.row_start = entry_rows_.data();
    given.node_table = node_table_.data();
    given.lower_length = &lower_length, given.upper_length = &upper_length;
    given.update_count = &update_count, given.value_count = &value_count;
    given.factored = flags.data();
    given.bad_pivots = &replaced, given.positive_pivots = &positive, given.negative_pivots = &negative;
    given.error = &error;
    factorise_together(given, sizes_.variable);
    if (error < 0) {
      const bool stopped = ranks.value_of<int32_t>(0, std::ranges::count(flags, 1) > 0);
      throw failure{stopped ? OZR_TEMBRIX_STOPPED : OZR_TEMBRIX_NO_MEMORY};
    }
    fail_unless(error == 0, OZR_TEMBRIX_SINGULAR);

    // The structure copy has the pivots of one factor only.
    if (copy_.row_pivots) std::copy_n(copy_.row_pivots, order(), kept.pivots.data());
    if (copy_.col_pivots) std::copy_n(copy_.col_pivots, order(), kept.pivots.data() + order());
    return {replaced, positive, negative};
  }

  void solve(const communicator& ranks, Int number, const solve_request<T>& request) override {
    const kept_factor<T, Int>& kept = factors_[number - 1];
    workspace<T> work;
    workspace<Int> marks;
    together(ranks, [&] {
      work = needed<T>(product_of(order(), request.columns));
      marks = needed<Int>(sizes_.supernodes);
    });
    cluster_solve_arguments<T, Int> given = ranks.is_root() ? root_share(kept) : kept_share(number);
    Int error = 0;
    describe(ranks, kept.form, given);
    given.row_pivots = kept.pivots.data(), given.col_pivots = kept.pivots.data() + order();
    given.stage = request.stage;
    given.op = static_cast<Int>(op_of_control(request.op));
    given.nrhs = static_cast<Int>(request.columns);
    given.x = work.data(), given.marks = marks.data(), given.error = &error;

    // Only the ends of a whole solve are scaled. b meets the rows of op(A), x its columns.
    const solve_steps runs = steps_of(request.stage);
    const bool transposed = transposes(solve_operation(kept.form, given.op));
    for_each_place(
        request.columns, runs.forward && !transposed, runs.forward,
        [&](int64_t own, int64_t callers, real_of<T> scale) { work[own] = request.b[callers] * scale; });
    solve_together(given);
    fail_unless(error == 0, OZR_TEMBRIX_NO_MEMORY);
    for_each_place(
        request.columns, runs.backward && transposed, runs.backward,
        [&](int64_t own, int64_t callers, real_of<T> scale) { request.x[callers] = work[own] * scale; });
  }

  // Rank 0 has the matrix, and is done before the others could have their parts of x.
  void residual(const communicator&, Int number, ozr::operation op, int64_t columns, const in_double<T>* b,
                const in_double<T>* x, in_double<T>* r, double* sizes) override {
    if (problem_)
      problem_->matrix(factors_[number - 1]).residual(problem_->by_length, op, columns, b, x, r, sizes);
  }

  factor_shape<Int> shape() const override { return problem_->structure.shape(); }

 private:
  int64_t order() const { return chosen_.order(); }

  whole_matrix<T, Int> collect(const communicator& ranks, const door_call<Int>& call,
                               bool with_values) const {
    if (!rows_.spread) return {call.ia, call.ja, static_cast<const T*>(call.a)};
    const auto words = control_of_rows<Int>(chosen_, rows_.own);
    const Int phase = with_values ? OZR_TEMBRIX_FACTORISE : OZR_TEMBRIX_ANALYSE;
    Int *ia = nullptr, *ja = nullptr;
    void* a = nullptr;
    const bool done = assemble_matrix(ranks, chosen_.n, words.data(), phase, own_ia_.data(), own_ja_.data(),
                                      with_values ? static_cast<const T*>(call.a) : nullptr, &ia, &ja, &a);
    fail_unless(done, OZR_TEMBRIX_NO_MEMORY);
    return {ia,
            ja,
            static_cast<T*>(a),
            workspace<Int>::of_owner(ia),
            workspace<Int>::of_owner(ja),
            workspace<T>::of_owner(static_cast<T*>(a))};
  }

  void analyse_on_root(int ranks, const whole_matrix<T, Int>& whole) {
    settings of_whole = chosen_;
    if (rows_.spread) of_whole.zero_based = false;
    const int64_t leaves = leaves_for_ranks(ranks);
    problem_.emplace(of_whole, whole.ia, whole.ja, whole.a, nullptr, leaves);
    const analysis<Int>& s = problem_->structure;
    const pattern<Int>& rows = problem_->copy.rows();
    sizes_ = {s.n, s.supernode_count, s.largest_block, s.vbsr_point_start ? 1 : 0};
    entry_rows_ = from_one(s.block_partition ? s.blocks.row_start : rows.row_start);
    node_table_ = needed<Int>(4 * leaves);
    write_node_table(s.subtrees(), node_table_.data());

    // The factorisation will find the same distribution.
    process_tree<Int> tree{ranks, leaves, nullptr, nullptr};
    const workspace<Int> range_table = needed<Int>(tree.range_table_length()),
                         rank_tree = needed<Int>(tree.rank_tree_length());
    distribute(ranks, leaves, node_table_.data(), s.supernode_first_column.data(), s.lower_pointer.data(),
               range_table.data(), rank_tree.data());
    tree.range_table = range_table.data();
    root_share_ = share_lengths(s.shape(), chosen_.unsymmetric(), tree, 0);
  }

  // The scalars that the arguments of factorisation and solve have in common.
  template <class Arguments>
  void describe(const communicator& ranks, factor_form form, Arguments& given) const {
    given.handle = static_cast<int32_t>(ranks.handle());
    given.leaves = static_cast<Int>(leaves_for_ranks(ranks.size()));
    given.order = static_cast<Int>(sizes_.blocks);
    given.supernode_count = static_cast<Int>(sizes_.supernodes);
    given.block_size = static_cast<Int>(sizes_.block_size);
    given.unsymmetric = chosen_.unsymmetric();
    given.pivoting = chosen_.definite() ? 0 : 2;
    given.row_interchanges = form.kind != factor_kind::bunch_kaufman;
    given.conjugation_sign = form.sign();
  }

  cluster_solve_arguments<T, Int> root_share(const kept_factor<T, Int>& kept) const {
    const analysis<Int>& s = problem_->structure;
    return {.supernode_first_column = s.supernode_first_column.data(),
            .row_indices = s.row_indices.data(),
            .row_index_start = s.row_index_start.data(),
            .lower_pointer = s.lower_pointer.data(),
            .upper_pointer = s.upper_pointer.data(),
            .vbsr_lower_pointer = s.vbsr_lower_pointer.data(),
            .vbsr_point_start = s.vbsr_point_start.data(),
            .lower_values = kept.lower.data(),
            .upper_values = kept.upper.data()};
  }
  cluster_solve_arguments<T, Int> kept_share(Int number) const {
    return {.descriptor = copy_.descriptor,
            .node_table = copy_.node_table,
            .range_table = copy_.range_table,
            .rank_tree = copy_.rank_tree,
            .supernode_first_column = copy_.supernode_first_column,
            .row_indices = copy_.row_indices,
            .row_index_start = copy_.row_index_start,
            .lower_pointer = copy_.lower_pointer,
            .upper_pointer = copy_.upper_pointer,
            .vbsr_lower_pointer = sizes_.variable ? copy_.variable_blocks->lower_pointer : nullptr,
            .vbsr_point_start = sizes_.variable ? copy_.variable_blocks->point_start : nullptr,
            .lower_values = copy_.lower_by_factor[number - 1],
            .upper_values = copy_.upper_by_factor[number - 1]};
  }

  // On rank 0, calls visit(place in the factor's order, place in the caller's, scale) for all rows of some
  // columns, on the side of the matrix's rows or of its columns.
  template <class Visit>
  void for_each_place(int64_t columns, bool of_rows, bool scaled, const Visit& visit) const {
    if (!problem_) return;
    const analysis<Int>& s = problem_->structure;
    const Int* const matched_row = of_rows ? s.aids.matched_row.data() : nullptr;
    const real_of<T>* const scaling =
        scaled && problem_->scaling ? &problem_->scaling[of_rows ? order() : 0] : nullptr;
    for (int64_t first = 0, n = order(); first < n * columns; first += n) {
      for (int64_t k = 0; k < n; ++k) {
        const int64_t i = matched_row ? matched_row[s.scalar_row(k)] : s.scalar_row(k);
        visit(first + k, first + i, scaling ? scaling[i] : 1);
      }
    }
  }

  settings chosen_;
  given_rows rows_;
  workspace<Int> own_ia_, own_ja_;  // the caller's, while his rows are spread
  // What all ranks know of the analysis.
  struct {
    int64_t blocks, supernodes, block_size, variable;
  } sizes_{};
  // On ranks other than 0 these have only the form and the pivots.
  std::vector<kept_factor<T, Int>> factors_;
  structure_copy<T, Int> copy_{};

  // Rank 0 only.
  std::optional<problem<T, Int>> problem_;
  workspace<Int> entry_rows_;  // where the rows of the entries start that the map counts, from 1
  workspace<Int> node_table_;
  run_lengths root_share_;
};

}  // namespace

template <class T, class Int>
std::unique_ptr<cluster_road<T, Int>> analyse_assembled(const communicator& ranks, const settings& chosen,
                                                        const given_rows& rows, const door_call<Int>& call) {
  std::unique_ptr<assembled_road<T, Int>> road;
  together(ranks, [&] { road = std::make_unique<assembled_road<T, Int>>(chosen, rows); });
  road->analyse(ranks, call);
  return road;
}

#define OZR_INSTANTIATE(mark, field, Int, T) \
  template decltype(analyse_assembled<T, Int>) analyse_assembled<T, Int>;
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix::door
