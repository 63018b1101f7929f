// Arrays that count in the memory statistics of a factor record.
//
// `bytes_held` rises and falls by what the core's allocator says of a block, so whoever releases an array
// needn't know how long it is or who made it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "common/core/services.h"
#include "common/workspace.h"

namespace ozr::tembrix {

constexpr std::int32_t record_alignment = 128;

// Releases the array in a field of the record, if there is one, and leaves the field null.
template <class Record, class T>
void release_array(Record& record, T*& field) {
  void* const block = const_cast<void*>(static_cast<const void*>(std::exchange(field, nullptr)));
  if (!block) return;
  record.bytes_held -= core::block_size(block);
  core::release(block);
}

// Releases the arrays that the layer's steps make, replace or release themselves. Whoever fills one of these
// fields beforehand does so with a counted array.
template <class Record>
void release_step_arrays(Record& r) {
  const auto release = [&](auto*&... fields) { (release_array(r, fields), ...); };
  release(r.graph_row_starts, r.graph_row_starts_copy, r.full_row_starts, r.graph_columns, r.process_prefix);
  release(r.row_to_block, r.block_partition, r.block_pattern_starts, r.block_pattern_columns,
          r.saved_process_prefix, r.saved_full_row_starts, r.saved_graph_row_starts_copy, r.full_pattern);
  release(r.row_indices, r.update_tgt_col, r.update_tgt_rows, r.update_src_list, r.update_src_rows);
  release(r.supernode_words, r.work_array_2, r.value_offsets, r.work_array_4);
  release(r.value_storage, r.solve_work, r.level_value_offset, r.level_u_value_offset);
}

// A workspace that is counted in a record while it lives, and for good once it is stored there.
template <class T>
class record_array {
 public:
  record_array() = default;
  // Starts to count an array, unless it is false.
  template <class Record>
  record_array(Record& record, workspace<T> array) : array_(std::move(array)), held_(&record.bytes_held) {
    if (!array_) return;
    record.bytes_held += core::block_size(data());
    record.peak_bytes = std::max(record.peak_bytes, record.bytes_held);
  }
  template <class Record>
  record_array(Record& record, std::int64_t count)
      : record_array(record, workspace<T>(count, record_alignment)) {}
  template <class Record>
  static record_array zeroed(Record& record, std::int64_t count) {
    record_array made(record, count);
    if (made) std::fill(made.begin(), made.end(), T{});
    return made;
  }
  record_array(record_array&&) = default;
  record_array& operator=(record_array&& other) noexcept {
    std::swap(array_, other.array_);
    std::swap(held_, other.held_);
    return *this;
  }
  ~record_array() {
    if (array_) *held_ -= core::block_size(data());
  }

  explicit operator bool() const { return static_cast<bool>(array_); }
  T* data() const { return array_.data(); }
  std::int64_t size() const { return array_.size(); }
  T& operator[](std::int64_t i) const { return array_[i]; }
  T* begin() const { return array_.begin(); }
  T* end() const { return array_.end(); }

  // Hands the array to a field of the record and releases what the field held.
  template <class Record, class Field>
  void store_in(Record& record, Field*& field) {
    release_array(record, field);
    field = array_.release_to_owner();
  }

 private:
  workspace<T> array_;
  std::int64_t* held_ = nullptr;
};

// Gives a field of the record a new array, uninitialised. False when memory was refused: then the field is as
// it was.
template <class T, class Record, class Field>
bool renew_array(Record& record, Field*& field, std::int64_t count) {
  record_array<T> made(record, count);
  if (!made) return false;
  made.store_in(record, field);
  return true;
}
template <class Record, class T>
bool renew_array(Record& record, T*& field, std::int64_t count) {
  return renew_array<T, Record, T>(record, field, count);
}

}  // namespace ozr::tembrix
