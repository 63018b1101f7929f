// One walk over the slices measures them, another one packs them where the widths have left room. Groups are
// shared out among the threads; the arrays are the same for any number of them. Renumbered rows are packed
// from a copy in their new order.
#include "src/sparse/optimize/slices.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <numeric>

#include "common/sparse/row_sort.h"
#include "src/sparse/storage.h"
#include "src/sparse/two_pass.h"

namespace ozr::sparse {
namespace {

// Calls visit(number, rows, group) for every slice.
template <class I, class Visit>
void slice_walk(const solve_schedule<I>& schedule, const Visit& visit) {
  const I* const start = schedule.group_row_start;
  const work_time work = 8 * lines_time(schedule.rows(), 0);  // for the entries of these rows
  for_row_ranges(schedule.group_count, work, [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t group = begin; group < end; ++group) {
      std::int64_t number = schedule.group_first_slice[group];
      for (std::int64_t row = start[group]; row < start[group + 1]; row += packed_height) {
        visit(number++, range{row, std::min<std::int64_t>(row + packed_height, start[group + 1])}, group);
      }
    }
  });
}

// The positions of a row's entries, by the slots that they go into.
struct row_entries {
  range outer, inner, chain;
};

// In a sorted row the three kinds lie one behind the other, the chain next to the diagonal.
template <class I>
row_entries divide_row(const triangle_pattern<I>& side, bool lower, const range& slice_rows,
                       std::int64_t row) {
  const std::int64_t first = side.begin(row), last = side.end(row);
  if (lower) {
    std::int64_t chain = last;
    while (chain > first && side.column(chain - 1) == row - 1) --chain;
    std::int64_t inner = chain;
    while (inner > first && side.column(inner - 1) >= slice_rows.begin) --inner;
    return {{first, inner}, {inner, chain}, {chain, last}};
  }
  std::int64_t inner = first;
  while (inner < last && side.column(inner) == row + 1) ++inner;
  std::int64_t outer = inner;
  while (outer < last && side.column(outer) < slice_rows.end) ++outer;
  return {{outer, last}, {inner, outer}, {first, inner}};
}

// What a long row keeps apart: its entries in the columns of other groups, but for the column beside the diagonal,
// which the chain holds.
template <class I>
range entries_apart(const solve_schedule<I>& schedule, const triangle_pattern<I>& side, bool lower,
                    std::int64_t group, std::int64_t row) {
  const std::int64_t first = side.begin(row), last = side.end(row);
  const auto find = [&](std::int64_t column) {
    const I* const columns = side.col_index;
    return std::lower_bound(columns + first, columns + last, static_cast<I>(column + side.base)) - columns;
  };
  if (lower) return {first, find(std::min<std::int64_t>(schedule.group_row_start[group], row - 1))};
  // Columns without a row go with the last group.
  if (group + 1 == schedule.group_count) return {last, last};
  return {find(std::max<std::int64_t>(schedule.group_row_start[group + 1], row + 2)), last};
}

template <class I>
std::int64_t group_of(const solve_schedule<I>& schedule, std::int64_t row) {
  const I* const start = schedule.group_row_start;
  return std::upper_bound(start, start + schedule.group_count, row) - start - 1;
}

// Much longer rows than the average are kept apart, and none that has fewer entries. Each then has a sum in every group,
// which one thread finds worth so many entries. Several share the sums, while all would wait for the slots of a long row;
// so there just mustn't be more sums than entries.
constexpr std::int64_t least_long = 256, entries_for_sum = 8, entries_for_shared_sum = 1;
std::int64_t longest_in_slices(std::int64_t entries, std::int64_t rows, std::int64_t for_sums) {
  constexpr std::int64_t times_average = 16;
  return std::max(least_long + times_average * entries / rows, for_sums);
}

// Whether there may be any, by a quick look.
template <class I>
bool has_long_rows(const triangle_pattern<I>& side, std::int64_t rows) {
  std::atomic<bool> found{false};  // the end of the loop orders it
  for_row_ranges(rows, lines_time(rows, 0) / 3, [&](std::int64_t begin, std::int64_t end) {
    std::int64_t longest = 0;
    for (std::int64_t row = begin; row < end; ++row)
      longest = std::max(longest, side.end(row) - side.begin(row));
    if (longest > least_long) found.store(true, std::memory_order_relaxed);
  });
  return found.load(std::memory_order_relaxed);
}

// Takes out the rows that are much longer than the average.
template <class T, class I>
status keep_apart(const solve_schedule<I>& schedule, bool lower, const triangle_rows<T, I>& side,
                  packed_side<I>& packed) {
  const std::int64_t rows = schedule.rows(), groups = schedule.group_count;
  if (groups == 1 || !has_long_rows(side, rows)) return status::success;
  const std::int64_t entries = side.entries(rows);
  std::int64_t count = 0;
  const std::int64_t for_sum = schedule.threads > 1 ? entries_for_shared_sum : entries_for_sum;
  const std::int64_t longest = longest_in_slices(entries, rows, for_sum * groups);
  const auto is_long = [&](std::int64_t row) { return side.end(row) - side.begin(row) > longest; };
  for (std::int64_t row = 0; row < rows; ++row) count += is_long(row);
  if (count == 0) return status::success;

  long_rows<I>& apart = packed.apart;
  apart.rows = workspace<I>(count + count * groups + 1).release_to_owner();
  apart.sums = workspace<T>(count * groups).release_to_owner();
  if (!apart.rows || !apart.sums) return status::no_memory;
  for (std::int64_t row = 0; row < rows; ++row) {
    if (is_long(row)) apart.rows[apart.count++] = static_cast<I>(row);
  }
  I* const start = apart.start = apart.rows + count;
  std::fill_n(start, count * groups + 1, I{0});
  // Calls visit(position, cell) for all entries of a row, in their order.
  const auto visit_entries = [&](std::int64_t k, const auto& visit) {
    const std::int64_t row = apart.rows[k];
    const range own = entries_apart(schedule, side, lower, group_of(schedule, row), row);
    std::int64_t group = own.empty() ? 0 : group_of(schedule, std::min(side.column(own.begin), rows - 1));
    for (std::int64_t p = own.begin; p < own.end; ++p) {
      while (group + 1 < groups && side.column(p) >= schedule.group_row_start[group + 1]) ++group;
      visit(p, group * count + k);
    }
  };
  const auto for_long_rows = [&](const auto& visit) {
    for_row_ranges(count, lines_time(0, count * longest), [&](std::int64_t begin, std::int64_t end) {
      for (std::int64_t k = begin; k < end; ++k) visit_entries(k, visit);
    });
  };
  for_long_rows([&](std::int64_t, std::int64_t cell) { ++start[cell + 1]; });
  std::partial_sum(start, start + count * groups + 1, start);
  workspace<I> col_index(start[count * groups]);
  workspace<T> values(start[count * groups]);
  const workspace<I> next(count * groups);
  if (!col_index || !values || !next) return status::no_memory;
  std::copy_n(start, count * groups, next.data());
  for_long_rows([&](std::int64_t p, std::int64_t cell) {
    const I place = next[cell]++;
    col_index[place] = static_cast<I>(side.column(p));
    values[place] = side.values[p];
  });
  apart.col_index = col_index.release_to_owner();
  apart.values = values.release_to_owner();
  return status::success;
}

// The entries of a slice, lane by lane, and the slots that they need.
template <class T, class I>
class slice_entries {
 public:
  slice_entries(const solve_schedule<I>& schedule, const long_rows<I>& apart, const triangle_rows<T, I>& side,
                bool lower, const range& rows, std::int64_t group)
      : side_(side) {
    for (std::int64_t row = rows.begin; row < rows.end; ++row)
      lanes_[row - rows.begin] = divide_row(side, lower, rows, row);
    if (apart.count > 0) leave_out(schedule, apart, lower, rows, group);
    for (const row_entries& own : lanes_) {
      outer_width_ = std::max(outer_width_, own.outer.size());
      inner_width_ = std::max(inner_width_, own.inner.size());
      has_chain_ |= !own.chain.empty();
    }
  }

  // A slice with its numbers of slots and of indices in place of the first ones. What can't be counted comes
  // out as too many indices.
  slice<I> measure() const {
    const bool regular = is_regular();
    const std::int64_t indices = outer_width_ * (regular ? 1 : packed_height) + inner_width_ * packed_height;
    if (!fits<std::int32_t>(indices)) return {0, std::numeric_limits<I>::max(), 0, false, false, false};
    return {static_cast<I>(outer_width_ + inner_width_ + has_chain_),
            static_cast<I>(indices),
            static_cast<std::int32_t>(outer_width_),
            regular,
            has_chain_,
            has_long_row_};
  }

  void pack(bool regular, I* columns, T* values) const {
    for (std::int64_t slot = 0; slot < outer_width_ + inner_width_; ++slot, values += packed_height) {
      const bool is_outer = slot < outer_width_;
      I lane_columns[packed_height];
      pack_slot(is_outer ? &row_entries::outer : &row_entries::inner, is_outer ? slot : slot - outer_width_,
                lane_columns, values);
      columns = std::copy_n(lane_columns, is_outer && regular ? 1 : packed_height, columns);
    }
    if (!has_chain_) return;
    for (const row_entries& lane : lanes_) {
      *values++ = std::accumulate(side_.values + lane.chain.begin, side_.values + lane.chain.end, T{});
    }
  }

 private:
  // What long rows keep apart. Schedules mostly have none, and their analysis is faster without this in its loop.
  [[gnu::noinline]] void leave_out(const solve_schedule<I>& schedule, const long_rows<I>& apart, bool lower,
                                   const range& rows, std::int64_t group) {
    const I *const begin = apart.rows, *const end = begin + apart.count;
    for (const I* row = std::lower_bound(begin, end, rows.begin); row != end && *row < rows.end; ++row) {
      range& outer = lanes_[*row - rows.begin].outer;
      const range taken = entries_apart(schedule, side_, lower, group, *row);
      (lower ? outer.begin : outer.end) = lower ? taken.end : taken.begin;
      has_long_row_ = true;
    }
  }

  // Whether every outer slot is full, with consecutive columns: the rule inside of a grid.
  bool is_regular() const {
    for (std::int64_t i = 0; i < packed_height; ++i) {
      if (lanes_[i].outer.size() != outer_width_) return false;
      for (std::int64_t slot = 0; slot < outer_width_; ++slot) {
        if (side_.column(lanes_[i].outer.begin + slot) != side_.column(lanes_[0].outer.begin + slot) + i)
          return false;
      }
    }
    return true;
  }

  void pack_slot(range row_entries::*kind, std::int64_t slot, I* columns, T* values) const {
    const auto has_entry = [&](const row_entries& lane) { return slot < (lane.*kind).size(); };
    const row_entries& lender = *std::ranges::find_if(lanes_, has_entry);
    for (const row_entries& lane : lanes_) {
      const std::int64_t position = ((has_entry(lane) ? lane : lender).*kind).begin + slot;
      *columns++ = static_cast<I>(side_.column(position));
      *values++ = has_entry(lane) ? side_.values[position] : T{};
    }
  }

  const triangle_rows<T, I>& side_;
  row_entries lanes_[packed_height];  // empty where a short slice has no row
  std::int64_t outer_width_ = 0, inner_width_ = 0;
  bool has_chain_ = false, has_long_row_ = false;
};

// Turns the sizes of the slices into their places. False when the index type can't count them.
template <class I>
bool place_slices(const workspace<slice<I>>& slices) {
  std::int64_t slots = 0, indices = 0;
  for (slice<I>& each : slices) {
    if (!fits<I>(each.first_index)) return false;
    slots += std::exchange(each.first_slot, static_cast<I>(slots));
    indices += std::exchange(each.first_index, static_cast<I>(indices));
    if (!fits<I>(slots) || !fits<I>(indices)) return false;
  }
  return true;
}

// Rows and columns at their places, sorted again. Columns without a row stay where they are.
template <class T, class I>
status copy_renumbered(const solve_schedule<I>& schedule, const triangle_rows<T, I>& side,
                       line_arrays<I, T>& copy) {
  const std::int64_t rows = schedule.rows();
  const work_time work = 16 * lines_time<T>(rows, side.entries(rows));
  const std::int64_t parts = result_parts(rows, work);
  const result_marks<I> entry_of(parts, rows);
  if (!entry_of) return status::no_memory;
  const auto pass = [&](std::int64_t part, const range& own, const sparse_result<T, I>& to) {
    for (std::int64_t place = own.begin; place < own.end; ++place) {
      const std::int64_t row = schedule.place_row[place], first = side.begin(row),
                         count = side.end(row) - first;
      if (to.pass == result_pass::count) {
        to.row_start[place + 1] = static_cast<I>(count);
        continue;
      }
      I* const columns = to.col_index + to.row_start[place];
      T* const values = to.values + to.row_start[place];
      std::int64_t next = 0;
      const auto copy_entry = [&](std::int64_t p, std::int64_t column) {
        columns[next] = static_cast<I>(column);
        values[next++] = side.values[p];
      };
      // To ask every place for its entry takes less than to sort so many.
      constexpr std::int64_t places_per_sorted_entry = 16;
      if (count > rows / places_per_sorted_entry) {
        I* const found = entry_of.of_part(part);
        const std::int64_t last = first + count;
        std::int64_t rest = last;
        while (rest > first && side.column(rest - 1) >= rows) --rest;
        for (std::int64_t p = rest; p-- > first;) found[side.column(p)] = static_cast<I>(p);
        for (std::int64_t other = 0; other < rows; ++other) {
          const std::int64_t column = schedule.place_row[other];
          std::int64_t p = std::exchange(found[column], I{-1});
          for (; p >= 0 && p < rest && side.column(p) == column; ++p) copy_entry(p, other);
        }
        for (std::int64_t p = rest; p < last; ++p) copy_entry(p, side.column(p));
        continue;
      }
      for (std::int64_t p = first; p < first + count; ++p) {
        const std::int64_t column = side.column(p);
        copy_entry(p, column < rows ? schedule.row_place[column] : column);
      }
      sort_row(columns, count, companion<T>{values});
    }
  };
  return run_two_pass(decode_stage(OZR_SPARSE_WHOLE, false), parts, rows, 0, 1, copy, pass, work);
}

template <class T, class I>
status pack_side(const solve_schedule<I>& schedule, bool lower, const triangle_rows<T, I>& side,
                 packed_side<I>& packed) {
  const status taken_out = keep_apart(schedule, lower, side, packed);
  if (taken_out != status::success) return taken_out;
  const std::int64_t count = schedule.group_first_slice[schedule.group_count];
  workspace<slice<I>> slices(count + 1);
  if (!slices) return status::no_memory;
  slice_walk(schedule, [&](std::int64_t number, const range& rows, std::int64_t group) {
    slices[number] = slice_entries(schedule, packed.apart, side, lower, rows, group).measure();
  });
  slices[count] = {};
  if (!place_slices(slices)) return status::no_memory;

  workspace<I> col_index(slices[count].first_index);
  workspace<T> values(slices[count].first_slot * packed_height);
  if (!col_index || !values) return status::no_memory;
  slice_walk(schedule, [&](std::int64_t number, const range& rows, std::int64_t group) {
    const slice<I>& own = slices[number];
    slice_entries(schedule, packed.apart, side, lower, rows, group)
        .pack(own.is_regular, col_index.data() + own.first_index,
              values.data() + own.first_slot * packed_height);
  });
  packed.slices = slices.release_to_owner();
  packed.col_index = col_index.release_to_owner();
  packed.values = values.release_to_owner();
  return status::success;
}

}  // namespace

template <class T, class I>
status ensure_slices(solve_schedule<I>& schedule, bool lower, const triangle_rows<T, I>& side) {
  packed_side<I>& packed = lower ? schedule.lower : schedule.upper;
  if (packed.slices) return status::success;
  release(packed);  // what an attempt without memory has left
  if (!schedule.row_place) return pack_side(schedule, lower, side, packed);
  line_arrays<I, T> copy;
  const status copied = copy_renumbered(schedule, side, copy);
  if (copied != status::success) return copied;
  const I* const start = copy.row_start.data();
  const triangle_rows<T, I> renumbered = {{start, 0, start + 1, 0, copy.col_index.data(), 0},
                                          copy.values.data()};
  return pack_side(schedule, lower, renumbered, packed);
}

template <class I>
double gain_of_slices(const triangle_pattern<I>& side, bool lower, std::int64_t rows,
                      const sweep_costs& costs) {
  constexpr std::int64_t foreseen_rows = 16384, usual_group = 512;
  const std::int64_t entries = side.entries(rows),
                     for_sums = costs.apart > 0 ? entries_for_sum * rows / usual_group : 0,
                     longest = longest_in_slices(entries, rows, for_sums);
  const auto length_of = [&](std::int64_t row) { return side.end(row) - side.begin(row); };
  std::atomic<std::int64_t> surprises{0}, outer{0}, inner{0}, apart{0};  // the end of the loop orders them
  const std::int64_t slices = (rows + packed_height - 1) / packed_height;
  for_row_ranges(slices, lines_time(rows, entries), [&](std::int64_t begin, std::int64_t end) {
    std::int64_t own_surprises = 0, own_outer = 0, own_inner = 0, own_apart = 0;
    for (std::int64_t slice = begin; slice < end; ++slice) {
      const range slice_rows = {slice * packed_height, std::min((slice + 1) * packed_height, rows)};
      std::int64_t outer_width = 0, inner_width = 0, outer_entries = 0;
      for (std::int64_t row = slice_rows.begin; row < slice_rows.end; ++row) {
        own_surprises += row > 0 && length_of(row) != length_of(row - 1);
        const row_entries own = divide_row(side, lower, slice_rows, row);
        if (length_of(row) > longest) {
          own_apart += length_of(row);
        } else {
          outer_width = std::max(outer_width, own.outer.size());
        }
        inner_width = std::max(inner_width, own.inner.size());
        outer_entries += own.outer.size();
      }
      // Full slots mostly have consecutive columns, and take a third of the time.
      own_outer += outer_entries == outer_width * slice_rows.size() ? outer_width : 3 * outer_width;
      own_inner += inner_width;
    }
    surprises += own_surprises;
    outer += own_outer;
    inner += own_inner;
    apart += own_apart;
  });
  if (rows <= foreseen_rows) surprises = 0;
  const auto time = [](double each, std::int64_t count) { return each * static_cast<double>(count); };
  return 1 - (time(costs.packed_row, rows) + time(costs.outer / 3, outer) + time(costs.inner, inner) +
              time(costs.apart, apart)) /
                 (time(costs.row, rows) + time(1, entries) + time(costs.surprise, surprises));
}

#define OZR_INSTANTIATE_GAIN(w, I) \
  template double gain_of_slices(const triangle_pattern<I>&, bool, std::int64_t, const sweep_costs&);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE_GAIN)
#define OZR_INSTANTIATE(p, T, w, I) \
  template status ensure_slices(solve_schedule<I>&, bool, const triangle_rows<T, I>&);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE)

}  // namespace ozr::sparse
