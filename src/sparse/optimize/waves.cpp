// One thread finds the waves, in a single walk over the entries. Threads share out the groups to sort them;
// the places are the same for any number of them.
#include "src/sparse/optimize/waves.h"

#include <algorithm>
#include <numeric>

#include "src/sparse/row_loop.h"

namespace ozr::sparse {

template <class I>
bool row_waves<I>::find(const triangle_pattern<I>& entries, std::int64_t rows) {
  rows_ = workspace<row_facts>::zeroed(rows);
  if (!rows_) return false;
  const auto connect = [](row_facts& first, row_facts& second) {
    second.wave = std::max<I>(second.wave, first.wave + 1);
    ++first.later;
    ++second.earlier;
  };
  I last_wave = 0;
  for (std::int64_t row = 0; row < rows; ++row) {
    row_facts own = rows_[row];
    // The earlier columns come first, so the row's wave is settled when the later ones hear of it.
    for (std::int64_t p = entries.begin(row), end = entries.end(row); p < end; ++p) {
      const std::int64_t column = entries.column(p);
      if (column < row) connect(rows_[column], own);
      if (column > row && column < rows) connect(own, rows_[column]);
    }
    rows_[row] = own;
    last_wave = std::max(last_wave, own.wave);
  }
  start_ = workspace<I>::zeroed(std::int64_t{last_wave} + 2);
  if (!start_) return false;
  for (const row_facts& row : rows_) ++start_[row.wave + 1];
  std::partial_sum(start_.begin(), start_.end(), start_.begin());
  return true;
}

template <class I>
bool row_waves<I>::renumber(const I* group_start, std::int64_t groups, I* row_place, I* place_row) const {
  struct sorted_row {
    I wave;
    std::uint32_t shape;
    I row;
    auto operator<=>(const sorted_row&) const = default;
  };
  const workspace<sorted_row> list(rows_.size());
  const workspace<I> next(count());
  if (!list || !next) return false;
  std::copy_n(start_.data(), count(), next.data());
  for (I row = 0; row < rows_.size(); ++row) {
    const row_facts& own = rows_[row];
    list[next[own.wave]++] = {own.wave, std::uint32_t{own.earlier} << 16 | own.later, row};
  }
  for_row_ranges(groups, 8 * lines_time(rows_.size(), 0), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t group = begin; group < end; ++group) {
      std::sort(list.data() + group_start[group], list.data() + group_start[group + 1]);
      for (I place = group_start[group]; place < group_start[group + 1]; ++place)
        row_place[place_row[place] = list[place].row] = place;
    }
  });
  return true;
}

#define OZR_INSTANTIATE(w, I) template class row_waves<I>;
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::sparse
