// An operand of matrix products that was packed once to serve several of them. It lies in a buffer of the
// caller's: a header, and the elements behind a boundary of huge pages. The core tells callers how large the
// buffer has to be, so that both sides include this file.
#pragma once

#include <cstdint>

namespace ozr {

constexpr std::int64_t round_up(std::int64_t value, std::int64_t multiple) {
  return (value + multiple - 1) / multiple * multiple;
}

// Stands at the first multiple of 128 bytes in the buffer. The elements are op(A) or op(B) column by column,
// with packed_ld between the columns.
struct packed_header {
  std::int64_t first_element;  // counted from the start of the buffer

  static packed_header& of(const void* buffer) {
    return *reinterpret_cast<packed_header*>(round_up(reinterpret_cast<std::int64_t>(buffer), 128));
  }
};

inline constexpr std::int64_t huge_page = 1 << 21, packed_data_offset = 4096;

inline std::int64_t first_packed_element(const void* buffer, std::int64_t element_size) {
  const std::int64_t start = reinterpret_cast<std::int64_t>(buffer);
  return (round_up(round_up(start, 128), huge_page) - start) / element_size +
         packed_data_offset / element_size;
}

// Columns start at different places of their pages, or many of them would share a cache line.
constexpr std::int64_t packed_ld(std::int64_t rows, std::int64_t element_size) {
  return (round_up(rows * element_size, 2048) + 512) / element_size;
}

constexpr std::int64_t packed_size(std::int64_t rows, std::int64_t columns, std::int64_t element_size) {
  return huge_page + packed_data_offset + packed_ld(rows, element_size) * columns * element_size;
}

}  // namespace ozr
