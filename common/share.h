// Cuts of an index range into parts: pure functions from part number and sizes to the range of that part.
// Together the ranges of all parts cover the whole, in order and once; a range may be empty.
#pragma once

#include <algorithm>
#include <cstdint>

namespace ozr {

struct range {
  std::int64_t begin = 0;
  std::int64_t end = 0;

  constexpr std::int64_t size() const { return end - begin; }
  constexpr bool empty() const { return end <= begin; }
  friend constexpr bool operator==(const range&, const range&) = default;
};

// Lengths differ by one at most; the first parts get the longer ones.
constexpr range share(std::int64_t part, std::int64_t parts, std::int64_t n) {
  if (n <= 0) return {};
  const std::int64_t length = n / parts;
  const std::int64_t longer = n % parts;
  const std::int64_t begin = part * length + std::min(part, longer);
  return {begin, begin + length + (part < longer ? 1 : 0)};
}

// Lines cut so that each part holds about the same number of entries. `line_start` has lines + 1 ascending
// offsets; one long line never goes to two parts.
template <class I>
constexpr range share_by_entries(std::int64_t part, std::int64_t parts, const I* line_start,
                                 std::int64_t lines) {
  if (lines <= 0) return {};
  const std::int64_t first = line_start[0];
  const std::int64_t entries = line_start[lines] - first;
  const auto bound = [&](std::int64_t p) -> std::int64_t {
    if (p <= 0) return 0;
    if (p >= parts) return lines;
    const range before = share(p, parts, entries);
    return std::lower_bound(line_start, line_start + lines, static_cast<I>(first + before.begin)) -
           line_start;
  };
  return {bound(part), bound(part + 1)};
}

}  // namespace ozr
