// Solves and sweeps over the slices of a schedule.
//
// What the rows of a slice need from outside is added up for all of them at once. Then they follow
// each other. Mostly a row waits for its neighbour alone, whose result stays in a register: it costs
// one multiplication.
#include <algorithm>
#include <numeric>

#include "common/times.h"
#include "platform/core/sparse/kernels.h"
#include "platform/core/sparse/lane_sums.h"

namespace ozr_core {
namespace {

using namespace ozr::sparse;

// How many slots ahead values are fetched. Slices are too short for the processor to see it coming.
constexpr int64_t slots_ahead = 64;

// How many slices ahead the results of other rows are fetched. Mostly another thread has just written them, and where
// the processor only asks for them in passing, it depends on the length of the code whether they come in time.
constexpr int64_t slices_ahead = 4;

// Rows are mostly in the cache of another thread, which has read them in the sweep before. Asking for the
// right to write them this many rows ahead saves a quarter of the time.
constexpr int64_t rows_ahead = 192;

// The compiler knows no such instruction for the oldest of our processors, which ignore it.
void prefetch_to_write(const void* place) { asm("prefetchw (%0)" : : "r"(place)); }

// A slot of large elements takes two cache lines.
template <class T>
void prefetch_slot(const T* values) {
  constexpr int64_t in_line = 64 / sizeof(T);
  for (int64_t lane = 0; lane < packed_height; lane += in_line) __builtin_prefetch(values + lane);
}

// What a group gives to a long row. Several sums hide how long an addition takes.
template <class T, class I>
T sum_for_long_row(const long_rows<I>& apart, int64_t group, int64_t k, const T* x) {
  constexpr int64_t width = 8;
  const T* const values = static_cast<const T*>(apart.values);
  const I* const col_index = apart.col_index;
  int64_t p = apart.start[group * apart.count + k];
  const int64_t end = apart.start[group * apart.count + k + 1];
  T sums[width] = {};
  for (; p + width <= end; p += width) {
    for (int64_t i = 0; i < width; ++i) sums[i] += values[p + i] * x[col_index[p + i]];
  }
  for (int64_t i = 0; p < end; ++i, ++p) sums[i] += values[p] * x[col_index[p]];
  return std::accumulate(sums, sums + width, T{});
}

// All that a long row gets from other groups. Without x the sums are there.
template <class T, class I>
T sum_of_long_row(const solve_schedule<I>& schedule, const long_rows<I>& apart, int64_t row, const T* x) {
  const int64_t k = std::lower_bound(apart.rows, apart.rows + apart.count, row) - apart.rows;
  if (k == apart.count || apart.rows[k] != row) return T{};
  const T* const sums = static_cast<const T*>(apart.sums);
  T sum{};
  for (int64_t group = 0; group < schedule.group_count; ++group) {
    const int64_t place = group * apart.count + k;
    if (apart.start[place] == apart.start[place + 1]) continue;  // the row doesn't wait for that group
    sum += x ? sum_for_long_row(apart, group, k, x) : sums[place];
  }
  return sum;
}

// Out of the way of the loops over slices, which the compiler keeps in registers.
template <class T, class I>
[[gnu::noinline]] void add_long_rows(const solve_schedule<I>& schedule, const packed_side<I>& side,
                                     int64_t first_row, int64_t rows, const T* x, T* sums) {
  for (int64_t i = 0; i < rows; ++i) sums[i] += sum_of_long_row(schedule, side.apart, first_row + i, x);
}

template <class T, class I>
[[gnu::noinline]] void keep_sums(const long_rows<I>& apart, int64_t group, const T* x) {
  T* const sums = static_cast<T*>(apart.sums) + group * apart.count;
  for (int64_t k = 0; k < apart.count; ++k) sums[k] = sum_for_long_row(apart, group, k, x);
}

// The slots of one slice on one side of the diagonal.
template <class T, class I>
class slice_view {
 public:
  slice_view(const packed_side<I>& side, int64_t number)
      : slice_(side.slices[number]),
        values_(static_cast<const T*>(side.values) + slice_.first_slot * packed_height),
        col_index_(side.col_index + slice_.first_index),
        inner_width_(side.slices[number + 1].first_slot - slice_.first_slot - slice_.outer_width -
                     slice_.has_chain) {}

  bool has_inner() const { return inner_width_ > 0; }
  bool has_long_row() const { return slice_.has_long_row; }

  // The values next to the diagonal.
  const T* chain() const {
    static constexpr T none[packed_height] = {};
    return slice_.has_chain ? inner_values() + inner_width_ * packed_height : none;
  }

  // `way` is 1 when the slices that follow this one come next, else -1.
  void add_outer(const T* x, int64_t way, lane_sums<T>& sums) const {
    if (!slice_.is_regular) return add_slots(values_, col_index_, slice_.outer_width, x, way, sums);
    for (int64_t slot = 0; slot < slice_.outer_width; ++slot) {
      prefetch_slot(values_ + (slot + way * slots_ahead) * packed_height);
      __builtin_prefetch(x + col_index_[slot] + way * slices_ahead * packed_height);
      sums.add(values_ + slot * packed_height, x + col_index_[slot]);
    }
  }

  // What the inner slots of one lane add up to.
  T inner_sum(int64_t lane, const T* x) const {
    static constexpr T zero{};
    const T* const values = inner_values() + lane;
    const I* const columns = inner_columns() + lane;
    T sum{};
    for (int64_t k = 0; k < inner_width_ * packed_height; k += packed_height) {
      sum += values[k] * *(values[k] != T(0) ? x + columns[k] : &zero);
    }
    return sum;
  }

  // Adds all entries, for an x that stays as it is meanwhile. The chain lies `step` columns off the diagonal.
  void add_all(const T* x, int64_t first_row, int64_t rows, int64_t step, lane_sums<T>& sums) const {
    add_outer(x, 1, sums);
    add_slots(inner_values(), inner_columns(), inner_width_, x, 1, sums);
    if (!slice_.has_chain) return;
    const T* const values = chain();
    // The column beyond the slice's edge may be somebody else's, or not there at all.
    if (rows == packed_height && values[step > 0 ? rows - 1 : 0] != T(0)) {
      return sums.add(values, x + first_row + step);
    }
    T lanes[packed_height] = {};
    for (int64_t i = 0; i < rows; ++i) {
      if (values[i] != T(0)) lanes[i] = x[first_row + i + step];
    }
    sums.add(values, lanes);
  }

 private:
  const T* inner_values() const { return values_ + slice_.outer_width * packed_height; }
  const I* inner_columns() const {
    return col_index_ + slice_.outer_width * (slice_.is_regular ? 1 : packed_height);
  }

  static void add_slots(const T* values, const I* columns, int64_t slots, const T* x, int64_t way,
                        lane_sums<T>& sums) {
    for (int64_t k = 0; k < slots * packed_height; k += packed_height) {
      prefetch_slot(values + k + way * slots_ahead * packed_height);
      __builtin_prefetch(columns + k + way * slots_ahead * packed_height);
      sums.add(values + k, x, columns + k);
    }
  }

  const slice<I>& slice_;
  const T* const values_;
  const I* const col_index_;
  const int64_t inner_width_;
};

// Updates the rows of a slice. `neighbour` is the result of the row that came before them, and becomes that
// of the one that comes last. Where a schedule has no long rows, asking for them would take 5 % of the time.
template <row_rule Rule, bool HasLongRows, class T, class I>
void update_slice(const group_update<T, I>& u, int64_t number, int64_t first_row, int64_t rows, bool has_sums,
                  T& neighbour) {
  constexpr bool down = Rule != row_rule::solve_upper;
  constexpr bool keeps_rest = Rule == row_rule::relax || Rule == row_rule::relax_from_zero;
  const packed_side<I>& side = down ? u.schedule->lower : u.schedule->upper;
  const slice_view<T, I> own(side, number);
  prefetch_to_write(u.out + first_row + (down ? rows_ahead : -rows_ahead));
  if constexpr (keeps_rest) prefetch_to_write(u.rest + first_row + rows_ahead);
  T rest[packed_height], above[packed_height] = {};
  lane_sums<T> outer;
  own.add_outer(u.out, down ? 1 : -1, outer);
  outer.copy_to(rest);
  const T* const x = has_sums ? nullptr : u.out;
  if (HasLongRows && own.has_long_row()) add_long_rows(*u.schedule, side, first_row, rows, x, rest);
  if constexpr (Rule == row_rule::relax) {
    lane_sums<T> upper;
    const slice_view<T, I> other(u.schedule->upper, number);
    other.add_all(u.out, first_row, rows, 1, upper);
    upper.copy_to(above);
    if (HasLongRows && other.has_long_row())
      add_long_rows(*u.schedule, u.schedule->upper, first_row, rows, x, above);
  }
  static constexpr T ones[packed_height] = {1, 1, 1, 1, 1, 1, 1, 1};
  const T* const scale = u.inverse ? u.inverse + first_row : ones;
  const T* const chain = own.chain();
  T result[packed_height], factor[packed_height];
  for (int64_t lane = 0; lane < rows; ++lane) {
    rest[lane] = ozr::times(u.alpha, u.in[first_row + lane]) - rest[lane];
    result[lane] = ozr::times(scale[lane], rest[lane] - above[lane]);
    factor[lane] = chain[lane] * scale[lane];
  }
  // Without inner entries, which is the rule, nothing but the chain is left in the loop.
  const auto follow_chain = [&](bool has_inner) {
#pragma GCC unroll 8
    for (int64_t step = 0; step < rows; ++step) {
      const int64_t lane = down ? step : rows - 1 - step;
      T left = rest[lane], solved = result[lane];
      if (has_inner) {
        const T inner = own.inner_sum(lane, u.out);
        left -= inner;
        solved -= inner * scale[lane];
      }
      if (chain[lane] != T(0)) {
        left -= chain[lane] * neighbour;
        solved -= factor[lane] * neighbour;
      }
      if constexpr (keeps_rest) u.rest[first_row + lane] = left;
      u.out[first_row + lane] = neighbour = solved;
    }
  };
  own.has_inner() ? follow_chain(true) : follow_chain(false);
}

// Gets a record of its own, which the compiler keeps in registers. Whole slices have code of their own.
template <row_rule Rule, bool HasLongRows, class T, class I>
[[gnu::flatten]] void update_group(const group_update<T, I> u, int64_t group, bool has_sums) {
  constexpr bool down = Rule != row_rule::solve_upper;
  const solve_schedule<I>& schedule = *u.schedule;
  const int64_t begin = schedule.group_row_start[group], end = schedule.group_row_start[group + 1];
  const int64_t first = schedule.group_first_slice[group];
  const int64_t whole = (end - begin) / packed_height, remainder = (end - begin) % packed_height;

  T neighbour{};
  const int64_t edge = down ? 0 : end - begin - 1;
  const slice_view<T, I> at_edge(down ? schedule.lower : schedule.upper, first + edge / packed_height);
  if (at_edge.chain()[edge % packed_height] != T(0)) neighbour = u.out[down ? begin - 1 : end];

  if (!down && remainder > 0)
    update_slice<Rule, HasLongRows>(u, first + whole, end - remainder, remainder, has_sums, neighbour);
  for (int64_t step = 0; step < whole; ++step) {
    const int64_t k = down ? step : whole - 1 - step;
    update_slice<Rule, HasLongRows>(u, first + k, begin + k * packed_height, packed_height, has_sums,
                                    neighbour);
  }
  if (down && remainder > 0)
    update_slice<Rule, HasLongRows>(u, first + whole, end - remainder, remainder, has_sums, neighbour);
}

template <class T, class I>
[[gnu::flatten]] void add_lower(const group_update<T, I> u, int64_t group) {
  const solve_schedule<I>& schedule = *u.schedule;
  const int64_t end = schedule.group_row_start[group + 1];
  int64_t number = schedule.group_first_slice[group];
  for (int64_t row = schedule.group_row_start[group]; row < end; row += packed_height, ++number) {
    const int64_t rows = std::min(packed_height, end - row);
    lane_sums<T> lower;
    const slice_view<T, I> own(schedule.lower, number);
    own.add_all(u.in, row, rows, -1, lower);
    T sums[packed_height];
    lower.copy_to(sums);
    if (own.has_long_row()) add_long_rows(schedule, schedule.lower, row, rows, u.in, sums);
    for (int64_t i = 0; i < rows; ++i) u.out[row + i] += sums[i];
  }
}

template <bool HasLongRows, class T, class I>
void update_groups(const group_update<T, I>& u, int64_t begin, int64_t end) {
  using enum row_rule;
  const bool is_part = end - begin < u.schedule->group_count, down = u.rule != solve_upper;
  const long_rows<I>& apart = (down ? u.schedule->lower : u.schedule->upper).apart;
  for (int64_t step = 0; step < end - begin; ++step) {
    const int64_t group = down ? begin + step : end - 1 - step;
    switch (u.rule) {
      case solve_lower:
        update_group<solve_lower, HasLongRows>(u, group, is_part);
        break;
      case solve_upper:
        update_group<solve_upper, HasLongRows>(u, group, is_part);
        break;
      case relax:
        update_group<relax, HasLongRows>(u, group, is_part);
        break;
      case relax_from_zero:
        update_group<relax_from_zero, HasLongRows>(u, group, is_part);
        break;
      case add_lower:
        ozr_core::add_lower(u, group);
        continue;
      case sum_upper:
        keep_sums(u.schedule->upper.apart, group, u.out);
        continue;
    }
    if (HasLongRows && is_part) keep_sums(apart, group, u.out);
  }
}

template <class T, class I>
void update(const group_update<T, I>& u, int64_t begin, int64_t end) {
  const bool has_long_rows = u.schedule->lower.apart.count > 0 || u.schedule->upper.apart.count > 0;
  has_long_rows ? update_groups<true>(u, begin, end) : update_groups<false>(u, begin, end);
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_KERNELS(a...) OZR_EXPORT_KERNEL(group_update, ozr_core::update, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
