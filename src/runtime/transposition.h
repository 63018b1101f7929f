// The transposition of a sparse matrix: its entries, line after line, are put into order by their index.
//
// The lines are cut into parts of about equal numbers of entries. Each part counts its entries by index; from
// these counts follows where each part's entries go in every line of the result, so that all parts can write
// at once. The result is the same for any number of parts.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <numeric>
#include <utility>

#include "src/runtime/parallel.h"
#include "src/runtime/share.h"
#include "src/runtime/workspace.h"

namespace ozr {

// With fewer entries, starting a loop takes longer than it saves.
constexpr std::int64_t least_shared_entries = 8192;

enum class transposition { done, no_memory, index_outside };

// `source` tells about the lines:
//
//   range share(part, parts)        the lines of a part
//   range positions(line)           where a line's entries stand
//   std::int64_t index(position)    must lie in [0, width)
//
// width + 1 offsets of the new lines come out in `start`, of type P. `move(from, to, line)` then takes every
// entry to its place; entries of one line with the same index keep their order.
template <class P, class Source, class Move>
transposition transpose_lines(const Source& source, std::int64_t entries, std::int64_t width,
                              std::int64_t parts, P* start, const Move& move) {
  // Each part has a counter for every index: no more of them together than there are entries.
  parts = entries < least_shared_entries
              ? 1
              : std::clamp<std::int64_t>(entries / std::max<std::int64_t>(width, 1), 1, parts);
  workspace<P> places(parts * width);
  workspace<std::int64_t> range_start(parts + 1);
  if (!places || !range_start) return transposition::no_memory;

  std::atomic<bool> outside{false};  // the end of the loop orders it
  parallel_run(parts, [&](std::int64_t part) {
    P* const count = places.data() + part * width;
    std::fill_n(count, width, P{0});
    const range own = source.share(part, parts);
    for (std::int64_t line = own.begin; line < own.end; ++line) {
      const range positions = source.positions(line);
      for (std::int64_t from = positions.begin; from < positions.end; ++from) {
        const std::int64_t index = source.index(from);
        if (index < 0 || index >= width) return outside.store(true, std::memory_order_relaxed);
        ++count[index];
      }
    }
  });
  if (outside.load(std::memory_order_relaxed)) return transposition::index_outside;

  // Counts become places: of the entries with one index those of the first part come first.
  parallel_run(parts, [&](std::int64_t part) {
    const range own = share(part, parts, width);
    std::int64_t sum = 0;
    for (std::int64_t other = 0; other < parts; ++other) {
      const P* const count = places.data() + other * width;
      sum = std::accumulate(count + own.begin, count + own.end, sum);
    }
    range_start[part + 1] = sum;
  });
  range_start[0] = 0;
  std::partial_sum(range_start.begin(), range_start.end(), range_start.begin());
  parallel_run(parts, [&](std::int64_t part) {
    const range own = share(part, parts, width);
    std::int64_t next = range_start[part];
    for (std::int64_t index = own.begin; index < own.end; ++index) {
      start[index] = static_cast<P>(next);
      for (std::int64_t other = 0; other < parts; ++other) {
        next += std::exchange(places[other * width + index], static_cast<P>(next));
      }
    }
  });
  start[width] = static_cast<P>(entries);

  parallel_run(parts, [&](std::int64_t part) {
    P* const place = places.data() + part * width;
    const range own = source.share(part, parts);
    for (std::int64_t line = own.begin; line < own.end; ++line) {
      const range positions = source.positions(line);
      for (std::int64_t from = positions.begin; from < positions.end; ++from) {
        move(from, std::int64_t{place[source.index(from)]++}, line);
      }
    }
  });
  return transposition::done;
}

}  // namespace ozr
