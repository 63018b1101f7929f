// How a factorisation cuts the columns of a matrix.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/share.h"
#include "common/workspace.h"

namespace ozr::lapack {

// Blocks along the diagonal, and behind its end the ones that a wide matrix has more. On the diagonal they
// get narrower: to the end, what is left has at least `least_blocks`, so that the threads share it out evenly
// and none waits for long.
class block_columns {
 public:
  block_columns(std::int64_t diagonal, std::int64_t columns, std::int64_t widest, std::int64_t least_blocks) {
    const auto next = [&](std::int64_t start) {
      if (start >= diagonal) return std::min(start + widest, columns);
      if (diagonal <= widest) return diagonal;
      const std::int64_t narrowest = std::min(least_width, widest);
      const std::int64_t width = std::clamp((diagonal - start) / least_blocks / 8 * 8, narrowest, widest);
      return std::min(start + width, diagonal);
    };
    std::int64_t count = 0;
    for (std::int64_t start = 0; start < columns; start = next(start)) ++count;
    starts_ = workspace<std::int64_t>(count + 1);
    if (!starts_) return;
    starts_[0] = 0;
    for (std::int64_t block = 0; block < count; ++block) {
      starts_[block + 1] = next(starts_[block]);
      if (starts_[block + 1] == diagonal) corner_ = block;
    }
  }

  // False when the memory was refused.
  explicit operator bool() const { return static_cast<bool>(starts_); }

  std::int64_t count() const { return starts_.size() - 1; }
  // The last block on the diagonal.
  std::int64_t corner() const { return corner_; }

  // The columns of one block, or of neighbouring ones.
  range operator[](std::int64_t block) const { return {starts_[block], starts_[block + 1]}; }
  range operator[](range blocks) const { return {starts_[blocks.begin], starts_[blocks.end]}; }

 private:
  static constexpr std::int64_t least_width = 32;  // narrower ones slow down the products

  workspace<std::int64_t> starts_;
  std::int64_t corner_ = 0;
};

}  // namespace ozr::lapack
