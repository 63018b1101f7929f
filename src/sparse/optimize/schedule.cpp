// Neighbouring rows form groups, and groups have levels: each depends on groups of lower levels alone. In a
// grid the groups of a level lie one behind the other across its planes. Every level is shared out among the
// lanes in the same proportions, so that a lane goes through the planes at about the same place: what its
// rows need was mostly computed by the same thread.
#include "src/sparse/optimize/schedule.h"

#include <algorithm>
#include <numeric>

#include "src/runtime/topology.h"
#include "src/sparse/transpose.h"
#include "src/sparse/two_pass.h"

namespace ozr::sparse {
namespace {

// For each group a list of others. There are no values.
template <class I>
using link_list = line_arrays<I, float>;

// The rows of a triangle by their places in the order of a solve: each depends on earlier ones.
template <class I>
struct solve_order {
  const triangle_pattern<I>& triangle;
  bool is_lower;
  std::int64_t rows;

  // Calls visit(earlier place) for what the row at this place depends on.
  template <class Visit>
  void for_each_earlier(std::int64_t place, const Visit& visit) const {
    const std::int64_t row = is_lower ? place : rows - 1 - place;
    for (std::int64_t p = triangle.begin(row), end = triangle.end(row); p < end; ++p) {
      const std::int64_t column = triangle.column(p);
      if (column < rows) visit(is_lower ? column : rows - 1 - column);
    }
  }
};

template <class I>
struct row_groups {
  static constexpr std::int64_t least_rows = 32;

  workspace<I> of_place, level;
  std::int64_t count = 0, levels = 0;

  explicit row_groups(std::int64_t rows) : of_place(rows), level(rows) {}
  explicit operator bool() const { return of_place && level; }
  double width() const { return static_cast<double>(count) / static_cast<double>(levels); }

  // A row joins the group before it when neither has to wait longer for that, or not much longer while the
  // group is so short that it would cost more than it saves.
  void cut(const solve_order<I>& order, std::int64_t longest) {
    I group = 0;
    std::int64_t length = 0;
    level[0] = 0;
    levels = 1;
    for (std::int64_t place = 0; place < order.rows; ++place) {
      I own = 0;
      bool is_linked = false;
      order.for_each_earlier(place, [&](std::int64_t earlier) {
        const I other = of_place[earlier];
        if (other == group) {
          is_linked = true;
        } else {
          own = std::max<I>(own, level[other] + 1);
        }
      });
      I& current = level[group];
      const I slack = length < least_rows;
      const bool joins = length < longest && own <= current + slack && (is_linked || own >= current - slack);
      if (joins) {
        current = std::max(current, own);
      } else {
        level[group + 1] = is_linked ? std::max<I>(own, current + 1) : own;
        ++group;
        length = 0;
      }
      levels = std::max<std::int64_t>(levels, level[group] + 1);
      of_place[place] = group;
      ++length;
    }
    count = group + 1;
  }
};

// The groups that each group depends on.
template <class I>
status link_groups(const solve_order<I>& order, const row_groups<I>& groups, const I* start,
                   link_list<I>& links) {
  const std::int64_t parts = result_parts(groups.count);
  const result_marks<I> marks(parts, groups.count);
  if (!marks) return status::no_memory;
  return run_two_pass(decode_stage(OZR_SPARSE_PATTERN, false), parts, groups.count, 0, 1, links,
                      [&](std::int64_t part, const range& own, const sparse_result<float, I>& to) {
                        I* const seen = marks.of_part(part);
                        const bool counts = to.pass == result_pass::count;
                        for (std::int64_t group = own.begin; group < own.end; ++group) {
                          const I first = counts ? static_cast<I>(-2 - group) : to.row_start[group];
                          I next = counts ? 0 : first;
                          const auto add = [&](std::int64_t earlier) {
                            const I other = groups.of_place[earlier];
                            if (other == group || (counts ? seen[other] == first : seen[other] >= first))
                              return;
                            seen[other] = counts ? first : next;
                            if (!counts) to.col_index[next] = other;
                            ++next;
                          };
                          for (I place = start[group]; place < start[group + 1]; ++place)
                            order.for_each_earlier(place, add);
                          if (counts) to.row_start[group + 1] = next;
                        }
                      });
}

// Where each lane's part of the list begins. The list holds the groups of each lane by levels.
template <class I>
void fill_lanes(const row_groups<I>& groups, std::int64_t lanes, I* lane_start, I* list, I* level_start,
                I* by_level) {
  std::fill_n(level_start, groups.levels + 1, I{0});
  for (std::int64_t group = 0; group < groups.count; ++group) ++level_start[groups.level[group] + 1];
  std::partial_sum(level_start, level_start + groups.levels + 1, level_start);
  for (std::int64_t group = 0; group < groups.count; ++group)
    by_level[level_start[groups.level[group]]++] = static_cast<I>(group);

  I next = 0;
  for (std::int64_t lane = 0; lane < lanes; ++lane) {
    lane_start[lane] = next;
    I first = 0;
    for (std::int64_t level = 0; level < groups.levels; ++level) {
      const I last = level_start[level];  // the sort has moved it to the level's end
      const range own = share(lane, lanes, last - first);
      next = static_cast<I>(std::copy(by_level + first + own.begin, by_level + first + own.end, list + next) -
                            list);
      first = last;
    }
  }
  lane_start[lanes] = next;
}

// Several arrays in one block.
template <class I>
class joined_arrays {
 public:
  explicit joined_arrays(std::int64_t size) : block_(storage_array<I>(size)), next_(block_.data()) {}
  explicit operator bool() const { return static_cast<bool>(block_); }
  I* add(std::int64_t count) { return std::exchange(next_, next_ + count); }
  I* add(const I* from, std::int64_t count) {
    I* const place = add(count);
    std::copy_n(from, count, place);
    return place;
  }
  I* release_to_owner() { return block_.release_to_owner(); }

 private:
  workspace<I> block_;
  I* next_;
};

}  // namespace

template <class I>
status make_schedule(const triangle_pattern<I>& triangle, bool is_lower, std::int64_t rows,
                     std::int64_t element_size, record_owner<solve_schedule<I>>& result) {
  if (rows < 1) return status::success;
  const std::int64_t lanes = machine_cores();
  const solve_order<I> order = {triangle, is_lower, rows};
  row_groups<I> groups(rows);
  if (!groups) return status::no_memory;
  // Long groups cost less, short ones let more threads in.
  constexpr std::int64_t longest = 512, shortest = 128;
  groups.cut(order, longest);
  if (groups.width() < 2.0 * static_cast<double>(lanes)) groups.cut(order, shortest);
  if (groups.width() < 2 || rows / groups.count < groups.least_rows) return status::success;

  const std::int64_t count = groups.count;
  const workspace<I> start(count + 1), level_start(groups.levels + 1), by_level(count);
  if (!start || !level_start || !by_level) return status::no_memory;
  for (std::int64_t place = rows; place-- > 0;) start[groups.of_place[place]] = static_cast<I>(place);
  start[count] = static_cast<I>(rows);
  link_list<I> before, after;
  const status linked = link_groups(order, groups, start.data(), before);
  if (linked != status::success) return linked;
  const row_view<I> links(count, count, 0, before.row_start.data(), before.col_index.data());
  const status mirrored =
      transpose_arrays<I, float>(links, nullptr, false, repeated_entries::in_stored_order, 1, after);
  if (mirrored != status::success) return mirrored;

  const std::int64_t link_count = before.row_start[count];
  record_owner<solve_schedule<I>> made = new_record<solve_schedule<I>>();
  joined_arrays<I> arrays(lanes * lane_stride<I> + (lanes + 1) + 3 * (count + 1) + 2 * link_count +
                          2 * count);
  workspace<char> work = storage_array<char>(rows * element_size);
  if (!made || !arrays || !work) return status::no_memory;
  solve_schedule<I>& s = *made;
  s.rows = static_cast<I>(rows);
  s.group_count = static_cast<I>(count);
  s.lane_count = static_cast<I>(lanes);
  s.lane_next = arrays.add(lanes * lane_stride<I>);
  s.lane_start = arrays.add(lanes + 1);
  s.lane_list = arrays.add(count);
  fill_lanes(groups, lanes, s.lane_start, s.lane_list, level_start.data(), by_level.data());
  s.group_row_start = arrays.add(start.data(), count + 1);
  if (!is_lower) {
    std::transform(start.begin(), start.end(), s.group_row_start, [&](I place) { return s.rows - place; });
  }
  s.before_start = arrays.add(before.row_start.data(), count + 1);
  s.before_list = arrays.add(before.col_index.data(), link_count);
  s.after_start = arrays.add(after.row_start.data(), count + 1);
  s.after_list = arrays.add(after.col_index.data(), link_count);
  s.group_done = arrays.add(count);
  std::fill_n(s.group_done, count, I{0});
  s.arrays = arrays.release_to_owner();
  s.work_vector = work.release_to_owner();
  result = std::move(made);
  return status::success;
}

#define OZR_INSTANTIATE(w, I)                                                                 \
  template status make_schedule(const triangle_pattern<I>&, bool, std::int64_t, std::int64_t, \
                                record_owner<solve_schedule<I>>&);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::sparse
