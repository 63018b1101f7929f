#include "src/tembrix/door/analysis.h"

#include <algorithm>
#include <bit>
#include <complex>
#include <numeric>
#include <ranges>
#include <vector>

#include "common/core/tuning.h"
#include "common/tembrix/weighted_graph.h"
#include "common/work_time.h"
#include "src/runtime/budget.h"
#include "src/tembrix/door/owning_record.h"
#include "src/tembrix/door/supernodes.h"
#include "src/tembrix/record/steps.h"
#include "src/tembrix/symbolic.h"

namespace ozr::tembrix::door {
namespace {

// Where each entry of the matrix goes in the factor: fills the `entry_` tables of an analysis whose factor has its
// shape. With blocks, `matrix` is their pattern.
template <class Int>
void map_entries(analysis<Int>& a, const pattern<Int>& matrix, bool unsymmetric) {
  const auto entries_of = [&](Int column, const auto& visit) {
    const Int row = a.aids.matched_row ? a.aids.matched_row[column] : column, k = a.iperm[column];
    for (Int p = matrix.row_start[row + 1]; p-- > matrix.row_start[row];) {
      const Int l = a.iperm[matrix.col_index[p]];
      const Int lower = std::max(k, l);
      visit(unsymmetric ? entry_of_lu(a.column_supernode.data(), k, l, p + 1)
                        : factor_entry<Int>{false, std::min(k, l), k < l ? ~lower : lower, p + 1});
    }
  };
  // Counts need no order, so the matrix is read as it lies in memory.
  const auto in_any_order = [&](const auto& visit) {
    for (Int column = 0; column < a.n; ++column) entries_of(column, visit);
  };
  const auto entries = [&](const auto& visit) {
    for (const Int column : std::views::reverse(a.perm)) entries_of(column, visit);
  };
  a.entry_start = needed<Int>(a.n + 1);
  if (unsymmetric) a.upper_entry_start = needed<Int>(a.n + 1);
  count_entries<Int>(a.n, 1, in_any_order, a.entry_start.data(), a.upper_entry_start.data());

  const int64_t of_l = a.entry_start[a.n] - 1;
  a.entry_target = needed<int64_t>(of_l);
  a.upper_entry_target = needed<int64_t>(matrix.entries() - of_l);
  a.entry_value = needed<Int>(matrix.entries());
  ozr::tembrix::map_entries<Int>(
      a.shape(), 1, entries,
      {a.lower_pointer.data(), a.entry_start.data(), a.entry_target.data(), a.entry_value.data()},
      {a.upper_pointer.data(), a.upper_entry_start.data(), a.upper_entry_target.data(),
       a.entry_value.data() + of_l},
      needed<Int>(a.n).data());
  a.unpermuted_index = from_one(a.perm);
}

// The neighbours of each row in the graph of A + A'. row(i) is the row that comes to the diagonal of
// column i.
template <class Int, class Row>
pattern<Int> graph_of(const pattern<Int>& matrix, const Row& row) {
  const int64_t n = matrix.rows, entries = matrix.entries();
  const workspace<Int> column_end = needed<Int>(n + 1, 0), rows = needed<Int>(entries);
  for (const Int j : matrix.col_index) ++column_end[j + 1];
  std::partial_sum(column_end.begin(), column_end.end(), column_end.begin());
  for (Int i = 0; i < n; ++i)
    for (const Int j : row(i)) rows[column_end[j]++] = i;
  return pattern<Int>::gather(n, n, 2 * entries, [&](Int i, const auto& add) {
    const auto add_other = [&](Int j) {
      if (j != i) add(j);
    };
    std::for_each(&rows[i > 0 ? column_end[i - 1] : 0], &rows[column_end[i]], add_other);
    std::ranges::for_each(row(i), add_other);
  });
}

// The same for the upper triangle of a symmetric matrix, with its diagonal.
template <class Int>
pattern<Int> graph_of_triangle(const pattern<Int>& matrix) {
  const Int n = static_cast<Int>(matrix.rows), entries = countable<Int>(2 * (matrix.entries() - matrix.rows));
  pattern<Int> graph{n, needed<Int>(n + int64_t{1}, 0), needed<Int>(entries)};
  Int* const end = graph.row_start.data();
  const auto for_each_edge = [&](const auto& visit) {
    for (Int i = n; i-- > 0;)
      for (const Int j : std::views::reverse(matrix.row(i)))
        if (j != i) visit(i, j);
  };
  for_each_edge([&](Int i, Int j) { ++end[i], ++end[j]; });
  std::partial_sum(end, end + n + 1, end);
  for_each_edge([&](Int i, Int j) {
    graph.col_index[--end[i]] = j;
    graph.col_index[--end[j]] = i;
  });
  return graph;
}

// Similar rows of a symmetric matrix become a block; marked ones stay alone. Answers the first row of each,
// and the end.
template <class Int>
workspace<Int> group_rows(const pattern<Int>& matrix, int64_t similarity, const Int* marks) {
  owning_record<Int> record;
  const auto run = [&](const auto& step, auto... arguments) {
    fail_unless(run_step(&record, reach::in_core, step, arguments...) == 0, OZR_TEMBRIX_NO_MEMORY);
  };
  record.take_rows(communicator(), matrix, 0, matrix.rows, false);
  // These steps hold no values, so the core's service of double precision serves.
  run(make_graph<Int>, core::record_allocators<Int, double>::in_core);
  record.input_row_starts = record.input_columns = nullptr;
  Int words[control::length] = {};
  words[control::blocks] = static_cast<Int>(-similarity);
  words[control::partial_solve] = marks != nullptr;
  record.control = words;
  record.row_marker = const_cast<Int*>(marks);
  run(switch_to_blocks<Int>, block_rule::alike_to_first);
  record.control = nullptr;
  workspace<Int> partition = needed<Int>(record.dimension + 1);
  std::copy_n(record.block_partition, partition.size(), partition.data());
  return partition;
}

template <class Int>
pattern<Int> pattern_of_blocks(const pattern<Int>& matrix, const workspace<Int>& partition) {
  const workspace<Int> block_of = needed<Int>(matrix.rows);
  const Int count = static_cast<Int>(partition.size() - 1);
  for (Int b = 0; b < count; ++b) std::fill(&block_of[partition[b]], &block_of[partition[b + 1]], b);
  return pattern<Int>::collect(count, count, matrix.entries(), [&](int64_t b, const auto& add) {
    for (int64_t k = matrix.row_start[partition[b]]; k < matrix.row_start[partition[b + 1]]; ++k)
      add(block_of[matrix.col_index[k]]);
  });
}

template <class Int>
class analyser {
 public:
  analyser(analysis<Int>& result, const settings& chosen, const pattern<Int>& matrix, const Int* marks)
      : a(result), chosen_(chosen), matrix_(matrix), marks_(chosen.marked_rows > 0 ? marks : nullptr) {}

  void run() {
    if (chosen_.block_size > 1) {
      workspace<Int> partition = needed<Int>(chosen_.n + 1);
      for (int64_t b = 0; b <= chosen_.n; ++b) partition[b] = static_cast<Int>(b * chosen_.block_size);
      adopt_blocks(std::move(partition));
    }
    if (chosen_.similarity > 0) adopt_blocks(group_rows(matrix_, chosen_.similarity, marks_));
    a.n = entries().rows;
    a.trailing_size = chosen_.marked_rows;
    order();
    if (is_dense()) {
      make_one_supernode();
    } else {
      find_supernodes();
      list_rows();
      order_work();
    }
    lay_out_panels();
    list_updates();
    map_entries(a, entries(), chosen_.unsymmetric());
    if (a.aids.matched_row) a.match_perm = from_one(a.aids.matched_row);
    if (chosen_.similarity > 0) a.callers_block_start = from_one(a.block_partition);
  }

 private:
  const pattern<Int>& entries() const { return a.block_partition ? a.blocks : matrix_; }
  int64_t first_scalar(int64_t block) const { return a.block_partition ? a.block_partition[block] : block; }
  int64_t scalars(int64_t block) const { return first_scalar(block + 1) - first_scalar(block); }
  int64_t leading() const { return a.n - a.trailing_size; }
  int64_t first_full() const { return chosen_.schur_mode != 0 ? leading() : a.n; }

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

  void set_order(workspace<Int> perm) {
    a.iperm = inverse_of(perm);
    a.perm = std::move(perm);
  }

  // So few rows make one supernode. To find more takes longer than they save.
  bool is_dense() const {
    constexpr int64_t most_rows = 16;
    return a.n <= std::min(most_rows, core::tuned("widest panel", widest_panel)) && a.leaves == 1 &&
           !marks_ && !a.block_partition && !chosen_.several_processes;
  }

  void make_one_supernode() {
    a.supernode_count = 1;
    a.supernode_first_column = needed<Int>(2, 1);
    a.supernode_first_column[1] += a.n;
    a.column_supernode = needed<Int>(a.n, 1);
    a.row_index_start = needed<int64_t>(2, 1);
    a.row_index_start[1] += a.n;
    a.row_indices = counting_from<Int>(1, a.n);
    a.supernode_parent = needed<Int>(1, 0);
    a.schedule = needed<Int>(1, 1);
  }

  void order() {
    // Inside a supernode only the choice of pivots depends on the order.
    if (is_dense() && chosen_.definite()) return set_order(counting_from<Int>(0, a.n));
    const auto row_of_column = [&](Int i) {
      return entries().row(a.aids.matched_row ? a.aids.matched_row[i] : i);
    };
    const pattern<Int> lists =
        chosen_.unsymmetric() ? graph_of(entries(), row_of_column) : graph_of_triangle(entries());
    const graph_view<Int> graph{static_cast<Int>(a.n), lists.row_start.data(), lists.col_index.data()};
    const auto marked = [&](int64_t v) {
      return marks_ && marks_[chosen_.similarity > 0 ? first_scalar(v) : v] == 1;
    };
    set_order(pivot_order(graph, a.aids.partner, marked));
    if (!is_dense())
      neighbours_ = ordered_neighbours<Int>(graph, a.perm.data(), a.iperm.data(), first_full());
  }

  void find_supernodes() {
    const workspace<Int> sizes = needed<Int>(a.n);
    const workspace<bool> tied = needed<bool>(a.n);
    for (int64_t k = 0; k < a.n; ++k) {
      sizes[k] = static_cast<Int>(scalars(a.perm[k]));
      tied[k] = a.aids.partner && k + 1 < a.n && a.aids.partner[a.perm[k]] == a.perm[k + 1];
    }
    supernode_plan<Int> plan =
        plan_supernodes<Int>({a.n, leading(), sizes.data(), tied.data(),
                              chosen_.definite() && !chosen_.out_of_core, chosen_.several_processes},
                             neighbours_, a.leaves);
    workspace<Int> perm = needed<Int>(a.n);
    std::ranges::transform(plan.column_at, perm.begin(), [&](Int position) { return a.perm[position]; });
    set_order(std::move(perm));
    first_position_ = std::move(plan.column_at);
    a.supernode_count = plan.count;
    a.supernode_first_column = std::move(plan.first_column);
    a.subtree_words = std::move(plan.subtree_map);
    a.column_supernode = std::move(plan.column_supernode);
    if (!a.block_partition) return;
    a.scalar_perm = needed<Int>(matrix_.rows);
    Int* next = a.scalar_perm.data();
    for (const Int block : a.perm) {
      std::iota(next, next + scalars(block), static_cast<Int>(first_scalar(block)));
      next += scalars(block);
    }
  }

  // The final order has the neighbours of a row on the same sides as the first one.
  void list_rows() {
    const workspace<Int> position = inverse_of(first_position_);
    const auto before = [&](int64_t k, const auto& visit) {
      for (const Int j : neighbours_.before(first_position_[k])) visit(position[j]);
    };
    const int64_t count = a.supernode_count;
    a.supernode_parent = needed<Int>(count);
    const workspace<Int> last_row = needed<Int>(count);
    const workspace<int64_t> next = needed<int64_t>(count, 0);
    // The supernodes as the rows meet them, since to find them again takes as long.
    std::vector<Int, core_memory<Int>> met;
    for_each_listed_row(a.n, a.column_supernode.data(), before, a.supernode_parent.data(), last_row.data(),
                        [&](Int s, Int) {
                          ++next[s - 1];
                          met.push_back(s);
                        });
    a.row_index_start = needed<int64_t>(count + 1, 1);
    for (int64_t s = 0; s < count; ++s)
      a.row_index_start[s + 1] = a.row_index_start[s] + std::exchange(next[s], a.row_index_start[s] - 1);
    a.row_indices = needed<Int>(met.size());
    // A row meets its own supernode first, and then only lower ones.
    Int row = 0, own = 0;
    for (const Int s : met) {
      if (s >= own) own = s, ++row;
      a.row_indices[next[s - 1]++] = row;
    }
  }

  void lay_out_panels() {
    a.lower_pointer = needed<int64_t>(a.n + 1);
    if (chosen_.unsymmetric()) a.upper_pointer = needed<int64_t>(a.n + 1);
    ozr::tembrix::lay_out_panels(a.shape(), a.n, a.lower_pointer.data(), a.upper_pointer.data());
    const bool variable = chosen_.similarity > 0;
    if (variable) {
      a.vbsr_point_start = needed<int64_t>(a.n + 1, 1);
      a.vbsr_lower_pointer = needed<int64_t>(a.n + 1, 1);
      for (int64_t j = 0; j < a.n; ++j)
        a.vbsr_point_start[j + 1] = a.vbsr_point_start[j] + scalars(a.perm[j]);
    }
    for (int64_t s = 0; s < a.supernode_count; ++s) {
      int64_t width = 0, height = 0;
      for (int64_t k = a.row_index_start[s] - 1; variable && k < a.row_index_start[s + 1] - 1; ++k) {
        height += scalars(a.perm[a.row_indices[k] - 1]);
      }
      for (int64_t j = a.supernode_first_column[s] - 1; j < a.supernode_first_column[s + 1] - 1; ++j) {
        width += scalars(a.perm[j]);
        if (variable) a.vbsr_lower_pointer[j + 1] = a.vbsr_lower_pointer[j] + height * scalars(a.perm[j]);
      }
      a.total_work += (a.row_index_start[s + 1] - a.row_index_start[s]) * width;
    }
  }

  void list_updates() {
    a.update_count = needed<Int>(a.supernode_count, 0);
    for_each_update(a.shape(), a.column_supernode.data(),
                    [&](Int, Int target, Int) { ++a.update_count[target - 1]; });
    a.update_start = needed<int64_t>(a.supernode_count + 1, 0);
    for (int64_t s = 0; s < a.supernode_count; ++s)
      a.update_start[s + 1] = a.update_start[s] + a.update_count[s];
    a.update_source = needed<Int>(a.update_start[a.supernode_count]);
    a.update_rows = needed<Int>(a.update_source.size());
    list_sources(a.shape(), a.column_supernode.data(), a.update_start.data(), a.update_count.data(),
                 a.update_source.data(), a.update_rows.data());
  }

  void order_work() {
    work_time all{};
    for (Int s = 1; s <= a.supernode_count; ++s) all += time_of(s);
    const work_time small = all / (2 * leaves_for_machine());
    const workspace<Int> whole = find_whole_subtrees(small);
    schedule(whole);
    group(whole, small);
  }

  // One thread takes all of a subtree that is small, or for which a team would take as long. Answers the root of the one
  // that each supernode belongs to, or 0.
  workspace<Int> find_whole_subtrees(work_time small) {
    const Int count = static_cast<Int>(a.supernode_count);
    // What one thread and a team take, by the roots of subtrees. Place 0 has the whole tree.
    const workspace<work_time> alone = needed<work_time>(count + 1, work_time(0)),
                               shared = needed<work_time>(count + 1, work_time(0));
    workspace<Int> whole = needed<Int>(count + 1, 0);
    for (Int s = 1; s <= count; ++s) {
      alone[s] += time_of(s);
      shared[s] += time_behind_source(s);
      if (s < a.trailing().first && alone[s] <= std::max(small, shared[s])) {
        whole[s] = s;
        shared[s] = alone[s];
      }
      const Int parent = a.supernode_parent[s - 1];
      alone[parent] += alone[s];
      shared[parent] = std::max(shared[parent], shared[s]);
    }
    for (Int s = count; s > 0; --s) {
      const Int above = whole[a.supernode_parent[s - 1]];
      if (above > 0) whole[s] = above;
    }
    // Those who wait take time from other programs, so a team must be well ahead. And it must be worth its start, though
    // single rows take a tenth of what each supernode counts without its products.
    const work_time least = alone[0] - 0.9 * count * without_products;
    a.suits_team = is_worth_threads(least) && alone[0] > 1.5 * shared[0];
    return whole;
  }

  // Whole subtrees come first. The other supernodes follow by their height above these: neighbours in a postorder would
  // wait for each other. The marked rows come last.
  void schedule(const workspace<Int>& whole) {
    const int64_t count = a.supernode_count;
    const workspace<int64_t> place = needed<int64_t>(count + 1, count + 1);
    for (int64_t s = 1; s <= count; ++s) {
      int64_t& above = place[a.supernode_parent[s - 1]];
      if (whole[s] > 0) {
        place[s] = whole[s];
      } else {
        above = std::max(above, place[s] + 1);
      }
    }
    a.schedule = counting_from<Int>(1, count);
    std::ranges::stable_sort(a.schedule.begin(), a.schedule.begin() + a.trailing().first - 1, {},
                             [&](Int s) { return place[s]; });
  }

  // Small subtrees that follow each other go together. The root is the last of each.
  void group(const workspace<Int>& whole, work_time small) {
    a.group_start = needed<Int>(a.supernode_count + 1, 0);
    work_time begun{};
    for (Int k = 0; k < a.supernode_count && whole[a.schedule[k]] > 0; ++k) {
      const Int s = a.schedule[k];
      begun += time_of(s);
      a.group_start[a.groups + 1] = k + 1;
      if (whole[s] != s || begun < small) continue;
      ++a.groups;
      begun = work_time(0);
    }
    a.groups += begun > work_time(0);
  }

  static constexpr work_time without_products{1};
  // Of a supernode on one core.
  work_time time_of(Int s) const { return without_products + time_of_products(s, listed(s)); }
  // What is left for it when its last source is there, whose panel comes from another core.
  work_time time_behind_source(Int s) const {
    constexpr work_time handover{4.5};
    return handover + time_of_products(s, std::min(2 * width(s), listed(s)));
  }
  // With so many columns. These products are small, and half as fast as large ones.
  work_time time_of_products(Int s, double columns) const {
    const double block = static_cast<double>(matrix_.rows) / static_cast<double>(a.n);
    const work_time product =
        2 * block * block * block *
        (chosen_.is_complex() ? product_time<std::complex<double>>(1) : product_time<double>(1));
    return width(s) * listed(s) * columns * product;
  }
  double width(Int s) const { return a.supernode_first_column[s] - a.supernode_first_column[s - 1]; }
  double listed(Int s) const { return a.row_index_start[s] - a.row_index_start[s - 1]; }

  analysis<Int>& a;
  const settings& chosen_;
  const pattern<Int>& matrix_;
  const Int* marks_;
  ordered_neighbours<Int> neighbours_;  // by the positions of the first order
  workspace<Int> first_position_;
};

}  // namespace

template <class Int>
analysis<Int>::analysis(const settings& chosen, const pattern<Int>& matrix, const Int* marks,
                        pivot_aids<Int> given, int64_t leaves)
    : aids(std::move(given)), leaves(leaves) {
  analyser<Int>(*this, chosen, matrix, marks).run();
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
  // About four a core: some leaves take much longer than others.
  const int64_t leaves =
      core::tuned("leaves of the subtree map", machine_cores() > 1 ? 3 * machine_cores() : 1);
  return std::bit_ceil(static_cast<uint64_t>(std::clamp<int64_t>(leaves, 1, subtree_map<int>::most_leaves)));
}

}  // namespace ozr::tembrix::door
