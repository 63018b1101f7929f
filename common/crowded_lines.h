// Lines through a grid whose elements crowd into few places of the cache, as they do where a power of two lies
// between them. They leave it before the next line finds its own beside them. Such lines are copied together.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/share.h"

namespace ozr {

// Elements a multiple of 512 bytes apart share an eighth of a cache of 32 KiB.
constexpr bool crowds(std::int64_t elements, std::int64_t bytes_apart) {
  return bytes_apart % 512 == 0 && elements * bytes_apart > 1 << 15;
}

// How many lines go together: as many as share the cache lines of their elements, which come in pairs.
template <class T>
constexpr std::int64_t neighbour_lines = 128 / sizeof(T);

// Calls copy(line, elements) for a few elements of each line in turn, or for all of a single line.
template <class Copy>
void copy_together(std::int64_t lines, std::int64_t elements, const Copy& copy) {
  const std::int64_t few = lines > 1 ? 8 : elements;
  for (std::int64_t i = 0; i < elements; i += few)
    for (std::int64_t line = 0; line < lines; ++line) copy(line, range{i, std::min(i + few, elements)});
}

}  // namespace ozr
