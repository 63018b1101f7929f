// Threads that ask for their jobs until none is left.
#pragma once

#include <atomic>
#include <cstdint>

#include "common/core/progress.h"
#include "src/runtime/backoff.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {

// Does the jobs of a factorisation on as many threads as come; one alone gets through all of them. The
// progress service takes back what a thread has finished and hands out the next. `work(job)` answers false
// when the factorisation has failed: then nothing more is begun, and the answer here is false as well.
template <class Progress, class Work>
[[nodiscard]] bool run_jobs(std::int64_t threads, Progress& progress, const Work& work) {
  std::atomic<std::int64_t> finished{0};  // jobs that were taken back
  std::atomic<bool> failed{false};
  parallel_run(threads, [&](std::int64_t thread) {
    typename Progress::job job;
    bool has_job = false;
    while (!failed.load(std::memory_order_relaxed)) {
      // Read before the question: what finishes after the answer changes it.
      const std::int64_t seen = finished.load(std::memory_order_acquire);
      const core::job_answer answer = progress.next(thread, job);
      if (has_job) finished.fetch_add(1, std::memory_order_release);
      has_job = answer == core::job_answer::take;
      if (answer == core::job_answer::all_done) return;
      if (has_job) {
        if (!work(job)) failed.store(true, std::memory_order_relaxed);
      } else {
        for (backoff wait;
             finished.load(std::memory_order_relaxed) == seen && !failed.load(std::memory_order_relaxed);)
          wait.pause();
      }
    }
  });
  return !failed.load(std::memory_order_relaxed);
}

}  // namespace ozr::lapack
