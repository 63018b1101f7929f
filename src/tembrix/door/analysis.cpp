#include "src/tembrix/door/analysis.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "common/core/tuning.h"
#include "common/tembrix/supernode_lists.h"
#include "common/tembrix/tree.h"
#include "src/runtime/budget.h"
#include "src/tembrix/door/entry_map.h"
#include "src/tembrix/door/owning_record.h"
#include "src/tembrix/door/pivot_order.h"
#include "src/tembrix/door/supernodes.h"
#include "src/tembrix/record_steps.h"

namespace ozr::tembrix::door {
namespace {

// The graph of A + A', in a record of its own.
template <class Int>
class ordering_graph {
 public:
  ordering_graph(const pattern<Int>& matrix, bool both_triangles) {
    record_.take_rows(communicator(), matrix, 0, matrix.rows, both_triangles);
    run(make_graph<Int>, allocate);
    record_.input_row_starts = record_.input_columns = nullptr;
  }

  int64_t vertices() const { return record_.dimension; }
  std::span<const Int> neighbours(int64_t v) const {
    return {record_.graph_columns + record_.graph_row_starts[v],
            record_.graph_columns + record_.graph_row_starts[v + 1]};
  }

  // Similar rows of a symmetric matrix become one vertex; marked ones stay alone. Answers the first row of
  // each.
  workspace<Int> group_rows(int64_t similarity, const Int* marks) {
    Int words[control::length] = {};
    words[control::blocks] = static_cast<Int>(-similarity);
    words[control::partial_solve] = marks != nullptr;
    record_.control = words;
    record_.row_marker = const_cast<Int*>(marks);
    run(switch_to_blocks<Int>);
    record_.control = nullptr;
    workspace<Int> partition = needed<Int>(vertices() + 1);
    std::copy_n(record_.block_partition, partition.size(), partition.data());
    return partition;
  }

  workspace<Int> column_counts(const workspace<Int>& perm, const workspace<Int>& iperm,
                               const workspace<Int>& parent, const column_counter<Int>& counter) {
    if (counter)
      return counter({vertices(), record_.graph_row_starts, record_.graph_columns, perm.data(), iperm.data(),
                      parent.data()});
    workspace<Int> counts = needed<Int>(vertices());
    record_.perm = perm.data();
    record_.iperm = iperm.data();
    record_.tree_parent = parent.data();
    record_.column_counts = counts.data();
    run(count_columns<Int>);
    return counts;
  }

 private:
  // These steps hold no values, so the core's service of double precision serves.
  static constexpr core::record_allocator<Int> allocate = core::record_allocators<Int, double>::in_core;

  template <class Step, class... Arguments>
  void run(const Step& step, Arguments... arguments) {
    fail_unless(run_step(&record_, reach::in_core, step, arguments...) == 0, OZR_TEMBRIX_NO_MEMORY);
  }

  owning_record<Int> record_;
};

template <class Int>
pattern<Int> pattern_of_blocks(const pattern<Int>& matrix, const workspace<Int>& partition) {
  const workspace<Int> block_of = needed<Int>(matrix.rows);
  const Int count = static_cast<Int>(partition.size() - 1);
  for (Int b = 0; b < count; ++b) std::fill(&block_of[partition[b]], &block_of[partition[b + 1]], b);
  return pattern<Int>::collect(count, [&](int64_t b, const auto& add) {
    for (int64_t k = matrix.row_start[partition[b]]; k < matrix.row_start[partition[b + 1]]; ++k)
      add(block_of[matrix.col_index[k]]);
  });
}

template <class Int>
class analyser {
 public:
  analyser(analysis<Int>& result, const settings& chosen, const pattern<Int>& matrix, const Int* marks,
           const column_counter<Int>& counter)
      : a(result),
        chosen_(chosen),
        matrix_(matrix),
        marks_(chosen.marked_rows > 0 ? marks : nullptr),
        counter_(counter) {}

  void run() {
    if (chosen_.block_size > 1) {
      workspace<Int> partition = needed<Int>(chosen_.n + 1);
      for (int64_t b = 0; b <= chosen_.n; ++b) partition[b] = static_cast<Int>(b * chosen_.block_size);
      adopt_blocks(std::move(partition));
    }
    {
      ordering_graph<Int> graph = a.aids.matched_row ? ordering_graph<Int>(matched_rows(), true)
                                                     : ordering_graph<Int>(entries(), chosen_.unsymmetric());
      if (chosen_.similarity > 0) adopt_blocks(graph.group_rows(chosen_.similarity, marks_));
      a.n = graph.vertices();
      a.trailing_size = chosen_.marked_rows;
      find_supernodes(graph);
      list_rows(graph);
    }
    lay_out_panels();
    list_updates();
    order_work();
    map_entries(a, entries(), chosen_.unsymmetric());
    if (a.aids.matched_row) a.match_perm = from_one(a.aids.matched_row);
    if (chosen_.similarity > 0) a.callers_block_start = from_one(a.block_partition);
  }

 private:
  const pattern<Int>& entries() const { return a.block_partition ? a.blocks : matrix_; }
  int64_t first_scalar(int64_t block) const { return a.block_partition ? a.block_partition[block] : block; }
  int64_t scalars(int64_t block) const { return first_scalar(block + 1) - first_scalar(block); }
  int64_t leading() const { return a.n - a.trailing_size; }

  pattern<Int> matched_rows() const {
    return pattern<Int>::collect(matrix_.rows, [&](int64_t i, const auto& add) {
      for (const Int j : matrix_.row(a.aids.matched_row[i])) add(j);
    });
  }

  void adopt_blocks(workspace<Int> partition) {
    a.blocks = pattern_of_blocks(matrix_, partition);
    a.block_partition = std::move(partition);
    a.value_block_start = needed<int64_t>(a.blocks.entries() + 1);
    int64_t* next = a.value_block_start.data();
    *next = 0;
    for (int64_t i = 0; i < a.blocks.rows; ++i) {
      a.largest_block = std::max(a.largest_block, scalars(i));
      for (const Int j : a.blocks.row(i)) {
        next[1] = next[0] + scalars(i) * scalars(j);
        ++next;
      }
    }
  }

  // The neighbours of each position, for the order in `perm`. A Schur block counts as full.
  auto earlier_positions(const ordering_graph<Int>& graph) const {
    return [this, &graph](int64_t k, const auto& visit) {
      for (const Int v : graph.neighbours(a.perm[k])) visit(a.iperm[v]);
      if (chosen_.schur_mode != 0 && k > leading()) visit(leading());
    };
  }

  void set_order(workspace<Int> perm) {
    a.iperm = inverse_of(perm);
    a.perm = std::move(perm);
  }

  void find_supernodes(ordering_graph<Int>& graph) {
    const auto marked = [&](int64_t v) {
      return marks_ && marks_[chosen_.similarity > 0 ? first_scalar(v) : v] == 1;
    };
    set_order(dissect(graph, a.aids.partner, marked));
    const workspace<Int> parent = needed<Int>(a.n), sizes = needed<Int>(a.n);
    elimination_tree(a.n, earlier_positions(graph), parent.data(), sizes.data());
    const workspace<Int> counts = graph.column_counts(a.perm, a.iperm, parent, counter_);
    const workspace<bool> tied = needed<bool>(a.n);
    for (int64_t k = 0; k < a.n; ++k) {
      if (chosen_.schur_mode != 0 && k >= leading()) counts[k] = static_cast<Int>(a.n - k);
      sizes[k] = static_cast<Int>(scalars(a.perm[k]));
      tied[k] = a.aids.partner && k + 1 < a.n && a.aids.partner[a.perm[k]] == a.perm[k + 1];
    }

    supernode_plan<Int> plan = plan_supernodes<Int>(
        {a.n, leading(), parent.data(), counts.data(), sizes.data(), tied.data()}, a.leaves);
    for (Int& column : plan.column_at) column = a.perm[column];
    set_order(std::move(plan.column_at));
    a.supernode_count = plan.count;
    a.supernode_first_column = std::move(plan.first_column);
    a.subtree_words = std::move(plan.subtree_map);
    a.column_supernode = std::move(plan.column_supernode);
    a.scalar_perm = needed<Int>(matrix_.rows);
    Int* next = a.scalar_perm.data();
    for (const Int block : a.perm) {
      std::iota(next, next + scalars(block), static_cast<Int>(first_scalar(block)));
      next += scalars(block);
    }
  }

  void list_rows(const ordering_graph<Int>& graph) {
    const int64_t count = a.supernode_count;
    a.supernode_parent = needed<Int>(count);
    const workspace<Int> last_row = needed<Int>(count);
    const auto for_each_listed = [&](const auto& visit) {
      for_each_listed_row(a.n, a.column_supernode.data(), earlier_positions(graph), a.supernode_parent.data(),
                          last_row.data(), visit);
    };
    const workspace<int64_t> next = needed<int64_t>(count, 0);
    for_each_listed([&](Int s, Int) { ++next[s - 1]; });
    a.row_index_start = needed<int64_t>(count + 1, 1);
    for (int64_t s = 0; s < count; ++s)
      a.row_index_start[s + 1] = a.row_index_start[s] + std::exchange(next[s], a.row_index_start[s] - 1);
    a.row_indices = needed<Int>(a.row_index_start[count] - 1);
    for_each_listed([&](Int s, Int row) { a.row_indices[next[s - 1]++] = row + 1; });
  }

  void lay_out_panels() {
    const bool variable = chosen_.similarity > 0;
    a.lower_pointer = needed<int64_t>(a.n + 1, 1);
    a.upper_pointer = needed<int64_t>(a.n + 1, 1);
    if (variable) {
      a.vbsr_point_start = needed<int64_t>(a.n + 1, 1);
      a.vbsr_lower_pointer = needed<int64_t>(a.n + 1, 1);
      for (int64_t j = 0; j < a.n; ++j)
        a.vbsr_point_start[j + 1] = a.vbsr_point_start[j] + scalars(a.perm[j]);
    }
    for (int64_t s = 0; s < a.supernode_count; ++s) {
      const int64_t first = a.supernode_first_column[s] - 1, end = a.supernode_first_column[s + 1] - 1;
      const int64_t listed = a.row_index_start[s + 1] - a.row_index_start[s];
      int64_t width = 0, height = 0;
      for (int64_t k = a.row_index_start[s] - 1; variable && k < a.row_index_start[s + 1] - 1; ++k) {
        height += scalars(a.perm[a.row_indices[k] - 1]);
      }
      for (int64_t j = first; j < end; ++j) {
        width += scalars(a.perm[j]);
        a.lower_pointer[j + 1] = a.lower_pointer[j] + listed;
        a.upper_pointer[j + 1] = a.upper_pointer[j] + (chosen_.unsymmetric() ? listed - (end - first) : 0);
        if (variable) a.vbsr_lower_pointer[j + 1] = a.vbsr_lower_pointer[j] + height * scalars(a.perm[j]);
      }
      a.widest = std::max(a.widest, width);
    }
  }

  void list_updates() {
    a.update_count = needed<Int>(a.supernode_count, 0);
    for_each_update(a.shape(), a.column_supernode.data(),
                    [&](Int, Int target, Int) { ++a.update_count[target - 1]; });
    a.update_start = needed<int64_t>(a.supernode_count + 1, 0);
    for (int64_t s = 0; s < a.supernode_count; ++s)
      a.update_start[s + 1] = a.update_start[s] + std::exchange(a.update_count[s], 0);
    a.update_source = needed<Int>(a.update_start[a.supernode_count]);
    a.update_rows = needed<Int>(a.update_source.size());
    for_each_update(a.shape(), a.column_supernode.data(), [&](Int source, Int target, Int rows) {
      const int64_t place = a.update_start[target - 1] + a.update_count[target - 1]++;
      a.update_source[place] = source;
      a.update_rows[place] = rows;
    });
  }

  // By height in the tree: neighbours in a postorder would wait for each other. The marked rows come last.
  void order_work() {
    const workspace<Int> height = needed<Int>(a.supernode_count + 1, 0);
    for (int64_t s = 1; s <= a.supernode_count; ++s) {
      const Int parent = a.supernode_parent[s - 1];
      if (parent != 0) height[parent] = std::max<Int>(height[parent], height[s] + 1);
    }
    a.schedule = needed<Int>(a.supernode_count);
    std::iota(a.schedule.begin(), a.schedule.end(), Int{1});
    std::sort(a.schedule.begin(), a.schedule.begin() + (a.trailing().first - 1),
              [&](Int s, Int t) { return std::pair(height[s], s) < std::pair(height[t], t); });
  }

  analysis<Int>& a;
  const settings& chosen_;
  const pattern<Int>& matrix_;
  const Int* marks_;
  const column_counter<Int>& counter_;
};

}  // namespace

template <class Int>
analysis<Int>::analysis(const settings& chosen, const pattern<Int>& matrix, const Int* marks,
                        pivot_aids<Int> given, int64_t leaves, const column_counter<Int>& counter)
    : aids(std::move(given)), leaves(leaves) {
  analyser<Int>(*this, chosen, matrix, marks, counter).run();
}

template <class Int>
factor_shape<Int> analysis<Int>::shape() const {
  const bool variable = static_cast<bool>(vbsr_point_start);
  return {supernode_count,
          supernode_first_column.data(),
          row_index_start.data(),
          row_indices.data(),
          (variable ? vbsr_lower_pointer : lower_pointer).data(),
          upper_pointer.data(),
          variable ? block_rows::variable(vbsr_point_start.data()) : block_rows::uniform(largest_block)};
}

template struct analysis<int64_t>;
template struct analysis<int32_t>;

int64_t leaves_for_machine() {
  const int64_t cores = core::tuned("leaves of the subtree map", machine_cores());
  return std::bit_floor(static_cast<uint64_t>(std::clamp<int64_t>(cores, 1, subtree_map<int>::most_leaves)));
}

}  // namespace ozr::tembrix::door
