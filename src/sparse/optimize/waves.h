// The rows of a matrix by waves: each row is in the first wave behind those of the earlier rows that an entry
// connects it with. So the rows of a wave know nothing of each other, and numbering the rows wave by wave
// leaves every entry on its side of the diagonal.
#pragma once

#include <cstdint>

#include "common/share.h"
#include "common/sparse/kernel_records.h"
#include "common/workspace.h"

namespace ozr::sparse {

template <class I>
class row_waves {
 public:
  // Rows are sorted, and there is one at least; columns without a row are ignored. A wave takes threads as long as its
  // rows take one thread, but no more than `longest` of them. Waves that take `most` together are unsupported.
  status find(const triangle_pattern<I>& entries, std::int64_t rows, std::int64_t longest, std::int64_t most);

  std::int64_t count() const { return waves_; }
  range places(std::int64_t wave) const { return {start_[wave], start_[wave + 1]}; }

  // Gives every row one of the places of its wave. Groups are runs of places: within each, rows with as many
  // entries stand side by side, so that slices need little padding. False when memory is refused.
  bool renumber(const triangle_pattern<I>& entries, const I* group_start, std::int64_t groups, I* row_place,
                I* place_row) const;

 private:
  workspace<I> wave_;  // of each row
  workspace<I> start_;
  std::int64_t waves_ = 0;
};

}  // namespace ozr::sparse
