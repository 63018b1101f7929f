// Sparse results in two passes over their rows: the first one counts the entries of each row, the second one
// fills them in. Callers may ask for the passes one by one, and hand the arrays of one stage to the next.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <utility>

#include "common/core/sparse_kernels.h"
#include "common/core/tuning.h"
#include "common/share.h"
#include "common/work_time.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/sparse/storage.h"

namespace ozr::sparse {

// What a call makes. Columns that it neither makes nor finds are not there.
struct result_request {
  bool row_starts;  // else they are given
  bool columns;
  bool values;

  constexpr bool fills() const { return columns || values; }
  constexpr result_pass pass() const {
    return !values ? result_pass::columns : columns ? result_pass::all : result_pass::values;
  }
};

constexpr result_request decode_stage(std::int32_t stage, bool has_columns) {
  const bool finishes = stage == OZR_SPARSE_FINISH || stage == OZR_SPARSE_FINISH_PATTERN;
  return {.row_starts = !finishes,
          .columns = stage != OZR_SPARSE_COUNT && !(stage == OZR_SPARSE_FINISH && has_columns),
          .values = stage == OZR_SPARSE_WHOLE || stage == OZR_SPARSE_FINISH};
}

// The caller's three pointers. While this lives they are null; in the end they hold what was made. A call
// that fails frees everything, also the arrays that it was given.
template <class I, class T>
class result_arrays : public line_arrays<I, T> {
 public:
  // Takes over the arrays that the request reads. Whatever else the pointers hold is forgotten.
  result_arrays(const result_request& request, I** row_start, I** col_index, T** values)
      : row_start_(row_start), col_index_(col_index), values_(values) {
    I* const starts = std::exchange(*row_start, nullptr);
    I* const columns = std::exchange(*col_index, nullptr);
    T* const elements = std::exchange(*values, nullptr);
    if (!request.row_starts) this->row_start = workspace<I>::of_owner(starts);
    if (!request.columns && request.values) this->col_index = workspace<I>::of_owner(columns);
    if (request.values) this->values = workspace<T>::of_owner(elements);
  }
  void hand_out() {
    *row_start_ = this->row_start.release_to_owner();
    *col_index_ = this->col_index.release_to_owner();
    *values_ = this->values.release_to_owner();
  }

 private:
  I** row_start_;
  I** col_index_;
  T** values_;
};

// From here on threads make up for their start, and for results that come from other caches.
inline work_time worth_other_threads() {
  return std::chrono::nanoseconds(core::tuned("nanoseconds worth other threads", 100'000));
}

// How many threads may work on a result, each with work space of its own. `most` is what it takes at worst, where
// that is known.
inline std::int64_t result_parts(std::int64_t rows, work_time most = work_time::max()) {
  if (rows <= 1 || most < worth_other_threads()) return 1;
  return std::min<std::int64_t>(rows, thread_budget());
}

// The most that so many entries take in a product, or enough for other threads: each entry meets the longest row of
// the other matrix. Where nobody has told how many rows that has, a full one.
template <class T, class I>
work_time longest_product(std::int64_t entries, const row_view<I>& other) {
  constexpr int walks = 4;  // that take as long
  const work_time element = walks * other.entry_size * other.block_size * lines_time<T>(0, entries);
  const auto time_of = [&](std::int64_t length) { return static_cast<double>(length) * element; };
  std::int64_t longest = other.lines > 0 ? 0 : other.width;
  for (std::int64_t line = 0; line < other.lines && time_of(longest) < worth_other_threads(); ++line)
    longest = std::max(longest, other.length(line));
  return time_of(longest);
}

// Calls body(part, rows) for ranges that cover all rows once. Whoever is free takes the next range: rows may
// differ a lot in cost. Each part gets its ranges in ascending order.
//
// Mostly nobody knows the cost before. So the caller begins alone, and calls other threads when what is left seems to
// be worth it. Where all rows are known to take `least` at least, and that is worth it, they come at once.
template <class Body>
void share_result_rows(std::int64_t parts, std::int64_t rows, const Body& body, work_time least = {}) {
  constexpr std::int64_t ranges_per_part = 32;
  const std::int64_t ranges = parts == 1 ? 1 : std::min(rows, parts * ranges_per_part);
  if (ranges <= 1) return void(body(std::int64_t{0}, range{0, rows}));

  using clock = std::chrono::steady_clock;
  const work_time worth_sharing = worth_other_threads();
  const auto first_guess = worth_sharing / 50;
  const std::int64_t longest_step = std::max<std::int64_t>(ranges / 8, 32);
  const clock::time_point start = clock::now();
  std::int64_t done = 0;
  for (work_time spent{};
       !is_worth_threads(least) && (spent < first_guess || spent * (ranges - done) < worth_sharing * done);
       spent = clock::now() - start) {
    const std::int64_t end = std::min(ranges, done + std::clamp<std::int64_t>(4 * done, 2, longest_step));
    body(std::int64_t{0}, range{share(done, ranges, rows).begin, share(end - 1, ranges, rows).end});
    done = end;
    if (done == ranges) return;
  }

  std::atomic<std::int64_t> next{done};  // the region orders everything else
  parallel_run(parts, [&](std::int64_t part) {
    for (std::int64_t i; (i = next.fetch_add(1, std::memory_order_relaxed)) < ranges;) {
      body(part, share(i, ranges, rows));
    }
  });
}

// Calls run(part, rows, result) in every pass that the request asks for; the result has no marks. Arrays that
// the request makes and `arrays` doesn't hold yet are allocated. A result that its row starts can't count is
// refused like memory. `least` is what a pass takes, as far as that is known.
template <class I, class T, class Run>
status run_two_pass(const result_request& request, std::int64_t parts, std::int64_t rows, std::int64_t base,
                    std::int64_t entry_size, line_arrays<I, T>& arrays, const Run& run,
                    work_time least = {}) {
  sparse_result<T, I> result = {.base = base};
  const auto run_pass = [&] {
    share_result_rows(
        parts, rows, [&](std::int64_t part, const range& own) { run(part, own, result); }, least);
  };
  if (request.row_starts) {
    arrays.row_start = storage_array<I>(rows + 1);
    if (!arrays.row_start) return status::no_memory;
    result.row_start = arrays.row_start.data();
    run_pass();
    std::int64_t next = base;
    arrays.row_start[0] = static_cast<I>(base);
    for (std::int64_t row = 1; row <= rows; ++row) {
      next += arrays.row_start[row];
      if (!fits<I>(next)) return status::no_memory;
      arrays.row_start[row] = static_cast<I>(next);
    }
  }
  if (!request.fills()) return status::success;

  const std::int64_t entries = arrays.row_start[rows] - base;
  if (request.columns) arrays.col_index = storage_array<I>(entries);
  if (request.values && !arrays.values) arrays.values = storage_array<T>(entries * entry_size);
  if (!arrays.col_index || (request.values && !arrays.values)) return status::no_memory;
  result.pass = request.pass();
  result.row_start = arrays.row_start.data();
  result.col_index = arrays.col_index.data();
  result.values = arrays.values.data();
  run_pass();
  return status::success;
}

// A line of numbers for each part, as sparse_result wants them for marks or counts. False when memory
// is refused.
template <class I>
class part_lines {
 public:
  part_lines(std::int64_t parts, std::int64_t length, I initial)
      : length_(length), initial_(initial), numbers_(parts * (1 + length)) {
    for (std::int64_t part = 0; numbers_ && part < parts; ++part) is_filled(part) = false;
  }
  explicit operator bool() const { return static_cast<bool>(numbers_); }
  // A part fills its line when it first asks for it: many parts never begin.
  I* of_part(std::int64_t part) const {
    I* const line = &is_filled(part) + 1;
    if (!std::exchange(is_filled(part), true)) std::fill_n(line, length_, initial_);
    return line;
  }

 private:
  // Before each line.
  I& is_filled(std::int64_t part) const { return numbers_[part * (1 + length_)]; }

  std::int64_t length_;
  I initial_;
  workspace<I> numbers_;
};

template <class I>
struct result_marks : part_lines<I> {
  result_marks(std::int64_t parts, std::int64_t columns) : part_lines<I>(parts, columns, I{-1}) {}
};

// For results of which the upper triangle is formed: what each part has skipped of the right factor's lines.
template <class I>
class skipped_entries {
 public:
  skipped_entries(std::int64_t parts, std::int64_t lines) : parts_(parts), counts_(2 * parts, lines, I{0}) {}
  explicit operator bool() const { return static_cast<bool>(counts_); }
  // Rows start anew after the counting pass.
  I* of_part(std::int64_t part, result_pass pass) const {
    return counts_.of_part(pass == result_pass::count ? part : parts_ + part);
  }

 private:
  std::int64_t parts_;
  part_lines<I> counts_;
};

}  // namespace ozr::sparse
