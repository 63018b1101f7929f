// Transposition of sparse matrices.
//
// The lines are cut into parts of about equal numbers of entries. Each part counts its entries by column;
// from these counts follows where each part's entries go in every line of the result, so that all parts can
// write at once. The result is the same for any number of parts.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <numeric>
#include <utility>

#include "common/share.h"
#include "common/work_time.h"
#include "common/workspace.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr {

// The calling thread's budget. Only many entries ask for it: a process finds out its processors at the first question,
// which takes longer than to transpose thousands.
constexpr std::int64_t budgeted_threads = wvt::most_threads;

// `Lines` tells about the matrix; positions and columns count from 0:
//
//   lines, width                     how many lines there are, and how many columns
//   base                             from which offsets and indices count in the arrays
//   share(part, parts)               the range of lines that a part gets
//   begin(line), end(line)           the positions of a line's entries
//   column(position)
//
// P is the type of line starts.
template <class P, class Lines>
class transposition {
 public:
  transposition(const Lines& lines, std::int64_t entries, std::int64_t threads)
      : lines_(lines),
        parts_(parts_for(lines, entries, threads)),
        next_(parts_ * lines.width),
        range_start_(parts_ + 1) {}
  // False when memory was refused.
  explicit operator bool() const { return next_ && range_start_; }

  // Comes first. False when an index lies outside the matrix.
  bool count_entries() const {
    std::atomic<bool> all_inside{true};  // the end of the loop orders it
    run_parts([&](std::int64_t part) {
      P* const count = next_of(part);
      std::fill_n(count, lines_.width, P{0});
      const range own = lines_.share(part, parts_);
      for (std::int64_t line = own.begin; line < own.end; ++line) {
        for (std::int64_t p = lines_.begin(line), end = lines_.end(line); p < end; ++p) {
          const std::int64_t column = lines_.column(p);
          if (column < 0 || column >= lines_.width) return all_inside.store(false, std::memory_order_relaxed);
          ++count[column];
        }
      }
    });
    return all_inside.load(std::memory_order_relaxed);
  }

  // Turns the counts into places, and writes the width + 1 starts of the new lines. Of a column's entries
  // those of the first part come first.
  void assign(P* line_start) const {
    run_parts([&](std::int64_t part) {
      const range own = ozr::share(part, parts_, lines_.width);
      std::int64_t sum = 0;
      for (std::int64_t other = 0; other < parts_; ++other) {
        sum = std::accumulate(next_of(other) + own.begin, next_of(other) + own.end, sum);
      }
      range_start_[part + 1] = sum;
    });
    range_start_[0] = 0;
    std::partial_sum(range_start_.begin(), range_start_.end(), range_start_.begin());
    run_parts([&](std::int64_t part) {
      const range own = ozr::share(part, parts_, lines_.width);
      std::int64_t next = range_start_[part];
      for (std::int64_t column = own.begin; column < own.end; ++column) {
        line_start[column] = static_cast<P>(next + lines_.base);
        for (std::int64_t other = 0; other < parts_; ++other) {
          next += std::exchange(next_of(other)[column], static_cast<P>(next));
        }
      }
    });
    line_start[lines_.width] = static_cast<P>(range_start_[parts_] + lines_.base);
  }

  // Calls move(from, to, line) for every entry, once. Entries that a line holds for one column keep their
  // order, or come out reversed.
  template <class Move>
  void move_entries(bool reversed, const Move& move) const {
    run_parts([&](std::int64_t part) {
      P* const next = next_of(part);
      const range own = lines_.share(part, parts_);
      for (std::int64_t line = own.begin; line < own.end; ++line) {
        const std::int64_t begin = lines_.begin(line), last = lines_.end(line) - 1;
        for (std::int64_t p = begin; p <= last; ++p) {
          const std::int64_t from = reversed ? last - (p - begin) : p;
          move(from, std::int64_t{next[lines_.column(from)]++}, line);
        }
      }
    });
  }

 private:
  // Each part has a place for every column: no more of them together than there are entries. Threads have to
  // meet after each step, and most entries move from one cache to another, which few don't pay for.
  static std::int64_t parts_for(const Lines& lines, std::int64_t entries, std::int64_t threads) {
    constexpr int steps = 4;
    constexpr work_time least_work{60};
    const work_time work = steps * lines_time(lines.lines, entries);
    if (threads == 1 || work < least_work) return 1;
    const std::int64_t most = std::min<std::int64_t>(threads, thread_budget());
    return std::clamp<std::int64_t>(entries / std::max<std::int64_t>(lines.width, 1), 1,
                                    threads_worth(work, most, steps * thread_start));
  }
  // A part finds in the cache of its thread what it counted in the step before.
  template <class Body>
  void run_parts(const Body& body) const {
    constexpr wvt::static_partitioner places;
    parallel_run(parts_, places, body);
  }
  // One for each column: the place of its next entry from this part.
  P* next_of(std::int64_t part) const { return next_.data() + part * lines_.width; }

  const Lines& lines_;
  const std::int64_t parts_;
  workspace<P> next_;
  workspace<std::int64_t> range_start_;  // entries in the columns before each part's share of them
};

}  // namespace ozr
