// Runs one stage of a solve over all its lines. They are cut into chunks of about six; a body takes a run of
// chunks, with work arrays and a copy of the block of its own. A failure stops nothing: the stage answers
// minus the number of chunks that had one.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "common/share.h"
#include "common/workspace.h"
#include "src/pdepl/problem.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::pdepl {

constexpr std::int64_t chunk_count(std::int64_t lines) {
  constexpr std::int64_t least_lines = 6;
  return std::max<std::int64_t>(lines / least_lines, 1);
}

// The chunks of one body, and how many of them have failed.
class chunk_run {
 public:
  chunk_run(range chunks, std::int64_t all_lines) : chunks_(chunks), all_lines_(all_lines) {}

  range lines() const { return {lines_of(chunks_.begin).begin, lines_of(chunks_.end - 1).end}; }
  std::int64_t failures() const { return failures_; }

  // Charges a failure to the chunk of that line. Lines must be named in ascending order.
  void fail(std::int64_t line) {
    if (line < lines_of(uncharged_).begin) return;
    while (lines_of(uncharged_).end <= line) ++uncharged_;
    ++uncharged_;
    ++failures_;
  }

 private:
  range lines_of(std::int64_t chunk) const { return share(chunk, chunk_count(all_lines_), all_lines_); }

  range chunks_;
  std::int64_t all_lines_;
  std::int64_t uncharged_ = chunks_.begin;  // the first chunk behind the last that failed
  std::int64_t failures_ = 0;
};

// Returns the number of failed chunks: all of them when a work array is refused.
template <class Stage>
std::int64_t run_body(block own, range chunks, const Stage& stage) {
  workspace<std::byte> work[OZR_PDEPL_WORK_ARRAYS];
  for (int k = 0; k < OZR_PDEPL_WORK_ARRAYS; ++k) {
    if (own.work_bytes(k) == 0) continue;
    work[k] = workspace<std::byte>(own.work_bytes(k));
    if (!work[k]) return chunks.size();
    own.set_work(k, work[k].data());
  }
  chunk_run run(chunks, own[OZR_PDEPL_LINES]);
  if (!run.lines().empty()) stage(own, run);
  return run.failures();
}

// Calls stage(block, chunk_run) until all lines of the problem are done.
template <class Stage>
std::int64_t parallel_lines(const block& problem, const Stage& stage) {
  if (problem[OZR_PDEPL_STATUS] < 0) return problem[OZR_PDEPL_STATUS];
  constexpr std::int64_t bodies_per_thread = 4;  // so that the others can make up for a slow thread
  const std::int64_t budget = thread_budget(), chunks = chunk_count(problem[OZR_PDEPL_LINES]);
  const std::int64_t bodies = budget == 1 ? 1 : std::min(chunks, bodies_per_thread * budget);
  std::atomic<std::int64_t> failures{0};  // read after the region, which orders it
  parallel_pieces(budget, bodies, [&](std::int64_t body) {
    failures.fetch_add(run_body(problem, share(body, bodies, chunks), stage), std::memory_order_relaxed);
  });
  return -failures.load(std::memory_order_relaxed);
}

}  // namespace ozr::pdepl
