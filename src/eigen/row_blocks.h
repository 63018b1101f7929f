// The parallel loop over long vectors. The blocks depend on the length alone, so sums that are formed block
// by block and added in their order have the same bits for every budget.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/share.h"
#include "src/eigen/costs.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::eigen {

// T is the type of the elements.
template <class T>
class row_blocks {
 public:
  row_blocks(std::int64_t rows, std::int64_t length) : rows_(rows), length_(length) {}

  std::int64_t count() const { return (rows_ + length_ - 1) / length_; }
  range rows_of(std::int64_t block) const {
    return {block * length_, std::min(rows_, (block + 1) * length_)};
  }

  // Threads that are worth starting for work on so many vectors.
  std::int64_t threads_for(std::int64_t vectors) const {
    return threads_worth(reading_time<T>(rows_ * vectors), thread_budget());
  }

  // Calls body(block, rows) for every block.
  template <class Body>
  void run(std::int64_t vectors, const Body& body) {
    // Every other run starts from the far end, where the one before has left its data in the cache.
    backwards_ = !backwards_;
    parallel_pieces(threads_for(vectors), count(), [&](std::int64_t piece) {
      const std::int64_t block = backwards_ ? count() - 1 - piece : piece;
      body(block, rows_of(block));
    });
  }

 private:
  std::int64_t rows_, length_;
  bool backwards_ = false;
};

}  // namespace ozr::eigen
