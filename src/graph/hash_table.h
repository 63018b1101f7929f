// The table in which a product with a sparse vector collects its results by row. A key holds a row and what
// the table knows of it. Its row's home slot is fixed; when another row has it, the next free slot serves.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>

#include "common/golden_ratio.h"
#include "src/graph/records.h"

namespace ozr::graph {

// A view of the record that the phases of a product share, which owns the arrays.
class hash_table {
 public:
  enum state : std::int64_t { empty = 0, marked = 1, valued = 2 };  // marked: listed by the mask, no value

  explicit hash_table(const ozr_graph_mxspv_multistage& from)
      : keys_(from.keys.get()),
        values_(from.values.get()),
        last_(from.size - 1),
        unused_bits_(std::countl_zero(std::uint64_t(last_))) {}

  static constexpr std::int64_t key(std::int64_t row, state is) { return (row + 1) * 4 + is; }
  static constexpr state state_of(std::int64_t key) { return static_cast<state>(key & 3); }
  static constexpr std::int64_t row_of(std::int64_t key) { return (key >> 2) - 1; }

  // Where the row is, or where it would go. One slot at least must be empty.
  std::int64_t slot_of(std::int64_t row) const {
    std::int64_t slot = static_cast<std::int64_t>(std::uint64_t(row) * golden_ratio >> unused_bits_);
    while (keys_[slot] != 0 && row_of(keys_[slot]) != row) slot = (slot + 1) & last_;
    return slot;
  }

  std::int64_t size() const { return last_ + 1; }
  std::int64_t& key_at(std::int64_t slot) const { return keys_[slot]; }
  template <class T>
  T* values() const {
    return static_cast<T*>(values_);
  }

  // Slots for so many results and marks: the table is half empty.
  static constexpr std::int64_t size_for(std::int64_t results, std::int64_t marks) {
    return std::max(2 * std::bit_ceil(std::uint64_t(results) + 1), std::bit_ceil(2 * std::uint64_t(marks)));
  }

 private:
  std::int64_t* keys_;
  void* values_;
  std::int64_t last_;
  int unused_bits_;  // of a slot's number
};

}  // namespace ozr::graph
