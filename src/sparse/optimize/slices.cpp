// One walk over the slices measures them, another one packs them where the widths have left room. Groups are
// shared out among the threads; the arrays are the same for any number of them. Renumbered rows are packed
// from a copy in their new order.
#include "src/sparse/optimize/slices.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "common/sparse/row_sort.h"
#include "src/sparse/storage.h"
#include "src/sparse/two_pass.h"

namespace ozr::sparse {
namespace {

// Calls visit(number, rows) for every slice.
template <class I, class Visit>
void slice_walk(const solve_schedule<I>& schedule, const Visit& visit) {
  const I* const start = schedule.group_row_start;
  for_row_ranges(schedule.group_count, schedule.rows(), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t group = begin; group < end; ++group) {
      std::int64_t number = schedule.group_first_slice[group];
      for (std::int64_t row = start[group]; row < start[group + 1]; row += packed_height) {
        visit(number++, range{row, std::min<std::int64_t>(row + packed_height, start[group + 1])});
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

// The entries of a slice, lane by lane, and the slots that they need.
template <class T, class I>
class slice_entries {
 public:
  slice_entries(const triangle_rows<T, I>& side, bool lower, const range& rows) : side_(side) {
    for (std::int64_t row = rows.begin; row < rows.end; ++row) {
      const row_entries& own = lanes_[row - rows.begin] = divide_row(side, lower, rows, row);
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
    if (!fits<std::int32_t>(indices)) return {0, std::numeric_limits<I>::max(), 0, false, false};
    return {static_cast<I>(outer_width_ + inner_width_ + has_chain_), static_cast<I>(indices),
            static_cast<std::int32_t>(outer_width_), regular, has_chain_};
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
  bool has_chain_ = false;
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
  const auto pass = [&](std::int64_t, const range& own, const sparse_result<T, I>& to) {
    for (std::int64_t place = own.begin; place < own.end; ++place) {
      const std::int64_t row = schedule.place_row[place], first = side.begin(row),
                         count = side.end(row) - first;
      if (to.pass == result_pass::count) {
        to.row_start[place + 1] = static_cast<I>(count);
        continue;
      }
      I* const columns = to.col_index + to.row_start[place];
      T* const values = to.values + to.row_start[place];
      for (std::int64_t k = 0; k < count; ++k) {
        const std::int64_t column = side.column(first + k);
        columns[k] = column < rows ? schedule.row_place[column] : static_cast<I>(column);
        values[k] = side.values[first + k];
      }
      sort_row(columns, count, companion<T>{values});
    }
  };
  return run_two_pass(decode_stage(OZR_SPARSE_WHOLE, false), result_parts(rows), rows, 0, 1, copy, pass);
}

template <class T, class I>
status pack_side(const solve_schedule<I>& schedule, bool lower, const triangle_rows<T, I>& side,
                 packed_side<I>& packed) {
  const std::int64_t count = schedule.group_first_slice[schedule.group_count];
  workspace<slice<I>> slices = storage_array<slice<I>>(count + 1);
  if (!slices) return status::no_memory;
  slice_walk(schedule, [&](std::int64_t number, const range& rows) {
    slices[number] = slice_entries(side, lower, rows).measure();
  });
  slices[count] = {};
  if (!place_slices(slices)) return status::no_memory;

  workspace<I> col_index = storage_array<I>(slices[count].first_index);
  workspace<T> values = storage_array<T>(slices[count].first_slot * packed_height);
  if (!col_index || !values) return status::no_memory;
  slice_walk(schedule, [&](std::int64_t number, const range& rows) {
    const slice<I>& own = slices[number];
    slice_entries(side, lower, rows)
        .pack(own.is_regular, col_index.data() + own.first_index,
              values.data() + own.first_slot * packed_height);
  });
  packed = {slices.release_to_owner(), col_index.release_to_owner(), values.release_to_owner()};
  return status::success;
}

}  // namespace

template <class T, class I>
status ensure_slices(solve_schedule<I>& schedule, bool lower, const triangle_rows<T, I>& side) {
  packed_side<I>& packed = lower ? schedule.lower : schedule.upper;
  if (packed.slices) return status::success;
  if (!schedule.row_place) return pack_side(schedule, lower, side, packed);
  line_arrays<I, T> copy;
  const status copied = copy_renumbered(schedule, side, copy);
  if (copied != status::success) return copied;
  const I* const start = copy.row_start.data();
  const triangle_rows<T, I> renumbered = {{start, 0, start + 1, 0, copy.col_index.data(), 0},
                                          copy.values.data()};
  return pack_side(schedule, lower, renumbered, packed);
}

#define OZR_INSTANTIATE(p, T, w, I) \
  template status ensure_slices(solve_schedule<I>&, bool, const triangle_rows<T, I>&);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE)

}  // namespace ozr::sparse
