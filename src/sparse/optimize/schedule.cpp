// Neighbouring rows form groups, and each group knows the earlier ones that it depends on. Neighbouring
// groups then form tasks as far as no other task can start earlier for it: in a grid these are the lines of
// each plane, so that planes follow each other as in a pipeline.
#include "src/sparse/optimize/schedule.h"

#include <algorithm>
#include <numeric>

#include "src/sparse/transpose.h"
#include "src/sparse/two_pass.h"

namespace ozr::sparse {
namespace {

// For each group a sorted list of others. There are no values.
template <class I>
using link_list = line_arrays<I, float>;

// Numbers the groups, and tells each row which one it belongs to. A group ends where the next rows don't need
// its last one at once; shorter groups would cost more than they save.
template <class I>
I cut_groups(const triangle_pattern<I>& upper, std::int64_t rows, I* group_of) {
  constexpr std::int64_t least_rows = 8, near = 5;
  I group = 0;
  std::int64_t length = 0;
  bool is_linked = false;  // the group's rows depend on each other
  group_of[0] = 0;
  for (std::int64_t row = 1; row < rows; ++row) {
    ++length;
    const std::int64_t first = upper.begin(row - 1);
    const bool is_needed = first < upper.end(row - 1);
    const bool goes_on = is_needed ? upper.column(first) <= row + near : !is_linked;
    if (!goes_on && length >= least_rows) {
      ++group;
      length = 0;
      is_linked = false;
    } else {
      is_linked |= is_needed;
    }
    group_of[row] = group;
  }
  return group + 1;
}

// The groups that each group depends on.
template <class I>
status link_groups(const triangle_pattern<I>& lower, const I* group_of, const I* group_row_start,
                   std::int64_t groups, link_list<I>& links) {
  const std::int64_t parts = result_parts(groups);
  const result_marks<I> marks(parts, groups);
  if (!marks) return status::no_memory;
  const result_request pattern = decode_stage(OZR_SPARSE_PATTERN, false);
  return run_two_pass(pattern, parts, groups, 0, 1, links,
                      [&](std::int64_t part, const range& own, const sparse_result<float, I>& to) {
                        I* const seen = marks.of_part(part);
                        for (std::int64_t group = own.begin; group < own.end; ++group) {
                          const bool counts = to.pass == result_pass::count;
                          const I first = counts ? static_cast<I>(-2 - group) : to.row_start[group];
                          I next = counts ? 0 : first;
                          for (std::int64_t row = group_row_start[group]; row < group_row_start[group + 1];
                               ++row) {
                            for (std::int64_t p = lower.begin(row), end = lower.end(row); p < end; ++p) {
                              const I other = group_of[lower.column(p)];
                              if (other == group || (counts ? seen[other] == first : seen[other] >= first))
                                continue;
                              seen[other] = counts ? first : next;
                              if (!counts) to.col_index[next] = other;
                              ++next;
                            }
                          }
                          if (counts) {
                            to.row_start[group + 1] = next;
                          } else {
                            std::sort(to.col_index + first, to.col_index + next);
                          }
                        }
                      });
}

// Gives each group a task, and returns how many there are. Every group depends on its own task and on lower
// ones alone.
template <class I>
I chain_tasks(const link_list<I>& links, std::int64_t groups, I* task_of, I* order, I* level_start) {
  // All that a group depends on has a lower level.
  const auto for_each_link = [&](std::int64_t group, const auto& visit) {
    for (I p = links.row_start[group]; p < links.row_start[group + 1]; ++p) visit(links.col_index[p]);
  };
  I* const level = task_of;
  std::fill_n(level_start, groups + 1, I{0});
  for (std::int64_t group = 0; group < groups; ++group) {
    level[group] = 0;
    for_each_link(group, [&](I other) { level[group] = std::max<I>(level[group], level[other] + 1); });
    ++level_start[level[group] + 1];
  }
  std::partial_sum(level_start, level_start + groups + 1, level_start);
  for (std::int64_t group = 0; group < groups; ++group)
    order[level_start[level[group]]++] = static_cast<I>(group);

  I tasks = 0;
  std::fill_n(task_of, groups, I{-1});
  for (std::int64_t i = 0; i < groups; ++i) {
    const I group = order[i];
    I task = group > 0 ? task_of[group - 1] : I{-1};
    for_each_link(group, [&](I other) {
      if (task_of[other] > task) task = -1;
    });
    task_of[group] = task >= 0 ? task : tasks++;
  }
  return tasks;
}

// Leaves one link from each task to a group of another one: to the last group there. That one is done last on
// the way down, and waits first on the way up.
template <class I>
void keep_last_link_per_task(link_list<I>& links, std::int64_t groups, const I* task_of) {
  I next = 0;
  I first = 0;
  for (std::int64_t group = 0; group < groups; ++group) {
    const I last = links.row_start[group + 1];
    for (I p = first; p < last; ++p) {
      const I other = links.col_index[p], task = task_of[other];
      const bool is_last = p + 1 == last || task_of[links.col_index[p + 1]] != task;
      if (is_last && task != task_of[group]) links.col_index[next++] = other;
    }
    first = last;
    links.row_start[group + 1] = next;
  }
}

// Puts arrays into a record that owns them as one block.
template <class I>
class joined_arrays {
 public:
  explicit joined_arrays(std::int64_t size) : block_(storage_array<I>(size)), next_(block_.data()) {}
  explicit operator bool() const { return static_cast<bool>(block_); }
  I* add(const I* from, std::int64_t count) {
    I* const place = next_;
    next_ = std::copy_n(from, count, place);
    return place;
  }
  I* release_to_owner() { return block_.release_to_owner(); }

 private:
  workspace<I> block_;
  I* next_;
};

}  // namespace

template <class I>
status make_schedule(const triangle_pattern<I>& lower, const triangle_pattern<I>& upper, std::int64_t rows,
                     std::int64_t element_size, record_owner<solve_schedule<I>>& result) {
  const workspace<I> group_of(rows);
  record_owner<solve_schedule<I>> made = new_record<solve_schedule<I>>();
  if (!group_of || !made) return status::no_memory;
  solve_schedule<I>& s = *made;
  s.rows = static_cast<I>(rows);
  s.group_count = cut_groups(upper, rows, group_of.data());
  const std::int64_t groups = s.group_count;

  const workspace<I> row_start(groups + 1), task_of(groups), order(groups), task_start(groups + 1);
  if (!row_start || !task_of || !order || !task_start) return status::no_memory;
  for (std::int64_t row = rows; row-- > 0;) row_start[group_of[row]] = static_cast<I>(row);
  row_start[groups] = s.rows;

  link_list<I> before, after;
  const status linked = link_groups(lower, group_of.data(), row_start.data(), groups, before);
  if (linked != status::success) return linked;
  s.task_count = chain_tasks(before, groups, task_of.data(), order.data(), task_start.data());
  keep_last_link_per_task(before, groups, task_of.data());
  const row_view<I> links(groups, groups, 0, before.row_start.data(), before.col_index.data());
  const status mirrored =
      transpose_arrays<I, float>(links, nullptr, false, repeated_entries::in_stored_order, 1, after);
  if (mirrored != status::success) return mirrored;

  // The groups of each task, in ascending order.
  std::fill_n(task_start.data(), groups + 1, I{0});
  for (const I task : task_of) ++task_start[task + 1];
  std::partial_sum(task_start.begin(), task_start.end(), task_start.begin());
  for (std::int64_t group = 0; group < groups; ++group)
    order[task_start[task_of[group]]++] = static_cast<I>(group);
  std::copy_backward(task_start.begin(), task_start.end() - 1, task_start.end());
  task_start[0] = 0;

  const std::int64_t link_count = before.row_start[groups];
  joined_arrays<I> group_arrays(3 * groups + 2), offsets(2 * groups + 2), lists(2 * link_count);
  workspace<I> marks = storage_array<I>(groups);
  workspace<char> work = storage_array<char>(rows * element_size);
  if (!group_arrays || !offsets || !lists || !marks || !work) return status::no_memory;
  s.group_row_start = group_arrays.add(row_start.data(), groups + 1);
  s.task_group_start = group_arrays.add(task_start.data(), groups + 1);
  s.group_list = group_arrays.add(order.data(), groups);
  s.pred_start = offsets.add(before.row_start.data(), groups + 1);
  s.succ_start = offsets.add(after.row_start.data(), groups + 1);
  s.pred_list = lists.add(before.col_index.data(), link_count);
  s.succ_list = lists.add(after.col_index.data(), link_count);
  std::fill_n(marks.data(), groups, I{0});
  s.group_arrays = group_arrays.release_to_owner();
  s.reduced_offsets_block = offsets.release_to_owner();
  s.reduced_lists_block = lists.release_to_owner();
  s.group_done = marks.release_to_owner();
  s.work_vector = s.work_block = work.release_to_owner();
  result = std::move(made);
  return status::success;
}

#define OZR_INSTANTIATE(w, I)                                                                         \
  template status make_schedule(const triangle_pattern<I>&, const triangle_pattern<I>&, std::int64_t, \
                                std::int64_t, record_owner<solve_schedule<I>>&);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::sparse
