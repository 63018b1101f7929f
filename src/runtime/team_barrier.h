// A barrier for a few threads that all run at the same time.
#pragma once

#include <atomic>
#include <cstdint>

#include "src/runtime/backoff.h"

namespace ozr {

// Members wait in any order, any number of times. What one did before a barrier, all see after it.
class team_barrier {
 public:
  // Member 0 counts the others in and lets them go.
  void wait(std::int64_t member, std::int64_t members) {
    // Relaxed: this member has seen every earlier release, and no later one can come before it arrives.
    const std::uint64_t target = released_.load(std::memory_order_relaxed) + members - 1;
    if (member == 0) {
      wait_until(arrived_, target);
      released_.store(target, std::memory_order_release);
    } else {
      arrived_.fetch_add(1, std::memory_order_release);
      wait_until(released_, target);
    }
  }

 private:
  static void wait_until(const std::atomic<std::uint64_t>& word, std::uint64_t target) {
    for (backoff wait; word.load(std::memory_order_acquire) < target;) wait.pause();
  }

  // Both only grow. Each has a cache line of its own.
  alignas(64) std::atomic<std::uint64_t> arrived_{0};
  alignas(64) std::atomic<std::uint64_t> released_{0};
};

}  // namespace ozr
