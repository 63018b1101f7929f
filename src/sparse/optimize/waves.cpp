// One thread finds the waves, in a walk over the entries, and counts connections in another one. Threads share out
// the groups to sort them; the places are the same for any number of them.
#include "src/sparse/optimize/waves.h"

#include <algorithm>
#include <numeric>

#include "src/sparse/row_loop.h"

namespace ozr::sparse {

template <class I>
status row_waves<I>::find(const triangle_pattern<I>& entries, std::int64_t rows, std::int64_t longest,
                          std::int64_t most) {
  wave_ = workspace<I>::zeroed(rows);
  start_ = workspace<I>::zeroed(most + 2);
  if (!wave_ || !start_) return status::no_memory;
  std::int64_t time = 0;
  I last_wave = 0;
  for (std::int64_t row = 0; row < rows; ++row) {
    I own = wave_[row];
    // The earlier columns come first, so the row's wave is settled when the later ones hear of it.
    std::int64_t p = entries.begin(row);
    const std::int64_t end = entries.end(row);
    for (std::int64_t column; p < end && (column = entries.column(p)) < row; ++p)
      own = std::max<I>(own, wave_[column] + 1);
    for (std::int64_t column; p < end && (column = entries.column(p)) < rows; ++p)
      if (column > row) wave_[column] = std::max<I>(wave_[column], own + 1);
    wave_[row] = own;
    last_wave = std::max(last_wave, own);
    if (last_wave >= most) return status::unsupported;
    time += ++start_[own + 1] <= longest;
    if (time >= most) return status::unsupported;
  }
  waves_ = std::int64_t{last_wave} + 1;
  std::partial_sum(start_.begin(), start_.begin() + waves_ + 1, start_.begin());
  return status::success;
}

template <class I>
bool row_waves<I>::renumber(const triangle_pattern<I>& entries, const I* group_start, std::int64_t groups,
                            I* row_place, I* place_row) const {
  const std::int64_t rows = wave_.size();
  const workspace<std::uint32_t> shapes = workspace<std::uint32_t>::zeroed(rows);
  const workspace<std::uint64_t> list(rows);
  const workspace<I> next(count());
  if (!shapes || !list || !next) return false;
  // Connections with earlier rows count in the upper half. Where a count wraps round, it costs padding and no more.
  constexpr std::uint32_t earlier = 1 << 16, later = 1;
  for (std::int64_t row = 0; row < rows; ++row) {
    std::uint32_t own = 0;
    for (std::int64_t p = entries.begin(row), last = entries.end(row); p < last; ++p) {
      const std::int64_t column = entries.column(p);
      if (column == row || column >= rows) continue;
      own += column < row ? earlier : later;
      shapes[column] += column < row ? later : earlier;
    }
    shapes[row] += own;
  }
  // One number for both the shape and the row, so that sorting compares once.
  std::copy_n(start_.data(), count(), next.data());
  for (std::int64_t row = 0; row < rows; ++row)
    list[next[wave_[row]]++] = std::uint64_t{shapes[row]} << 32 | static_cast<std::uint32_t>(row);
  for_row_ranges(groups, 8 * lines_time(rows, 0), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t group = begin; group < end; ++group) {
      const I last = group_start[group + 1];
      for (I place = group_start[group], behind; place < last; place = behind) {
        behind = std::min(last, start_[wave_[static_cast<std::uint32_t>(list[place])] + 1]);
        std::sort(list.data() + place, list.data() + behind);
      }
      for (I place = group_start[group]; place < last; ++place) {
        place_row[place] = static_cast<I>(static_cast<std::uint32_t>(list[place]));
        row_place[place_row[place]] = place;
      }
    }
  });
  return true;
}

#define OZR_INSTANTIATE(w, I) template class row_waves<I>;
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::sparse
