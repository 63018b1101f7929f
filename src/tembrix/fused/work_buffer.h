// The work buffer of a solver record: nothing else knows what lies where in it.
//
//   24 integers | a mark for each supernode | counters | the members' vectors | residual | correction
//
// Each vector has the columns of the call. All places follow from the record, none from a thread budget.
#pragma once

#include <cstdint>
#include <utility>

#include "common/tembrix/sweeps.h"
#include "common/workspace.h"

namespace ozr::tembrix {

template <class T, class Int>
class work_buffer {
 public:
  // It has been reserved for at least so many columns.
  work_buffer(const pds_solver_record<Int>& record, std::int64_t columns)
      : record_(record), columns_(columns) {}

  // Makes room for so many columns; what the buffer held may be lost. False when memory was refused: then the
  // record is as it was.
  [[nodiscard]] static bool reserve(pds_solver_record<Int>& record, std::int64_t columns) {
    if (columns <= record.rhs_capacity) return true;
    const std::int64_t bytes_a_column =
        std::int64_t{sizeof(T)} * (record.member_vector_count + 2) * record.n * record.work_multiplier;
    std::int64_t bytes = 0;
    if (__builtin_mul_overflow(bytes_a_column, columns, &bytes) ||
        __builtin_add_overflow(bytes, end_of_marks(record) + room_for_counters, &bytes))
      return false;
    workspace<char> grown(bytes, alignment);
    if (!grown) return false;
    const auto outgrown = workspace<char>::of_owner(
        static_cast<char*>(std::exchange(record.work_buffer->data, grown.release_to_owner())));
    record.rhs_capacity = static_cast<Int>(columns);
    return true;
  }

  // 1 for a supernode that is to be made anew.
  Int* marks() const { return static_cast<Int*>(record_.work_buffer->data) + leading_words; }

  vectors<T> member(std::int64_t number) const {
    const std::int64_t start =
        end_of_marks(record_) + counter_bytes + counter_bytes_a_member * record_.member_vector_count;
    char* const first = static_cast<char*>(record_.work_buffer->data) + (start + 15) / 16 * 16;
    return {reinterpret_cast<T*>(first) + number * columns_ * record_.n, record_.n, columns_};
  }
  vectors<T> residual() const { return member(record_.member_vector_count); }
  vectors<T> correction() const { return member(record_.member_vector_count + 1); }

 private:
  static constexpr std::int32_t alignment = 128;
  static constexpr std::int64_t leading_words = 24;
  static constexpr std::int64_t counter_bytes = 8192, counter_bytes_a_member = 40;
  static constexpr std::int64_t room_for_counters = 28673;  // enough for 511 members

  static std::int64_t end_of_marks(const pds_solver_record<Int>& record) {
    return (leading_words + record.supernode_count) * std::int64_t{sizeof(Int)};
  }

  const pds_solver_record<Int>& record_;
  std::int64_t columns_;
};

}  // namespace ozr::tembrix
