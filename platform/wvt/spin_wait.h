// How a thread passes the time before it goes to sleep.
#pragma once

#include <immintrin.h>
#include <sched.h>

#include <chrono>

namespace wvt {

class spin_wait {
 public:
  // Lets a moment pass. False once it is time to sleep.
  bool spin() noexcept {
    _mm_pause();
    if (++rounds_ % 32 != 0) return true;
    const auto now = std::chrono::steady_clock::now();
    if (rounds_ == 32) start_ = now;
    if (now - start_ > unshared) sched_yield();
    return now - start_ < patience;
  }

 private:
  // From then on others may have the processor: a caller of ours, or another library's threads.
  static constexpr std::chrono::microseconds unshared{30};

  // Waking a thread costs up to 100 microseconds, and callers often compute as long between two regions.
  static constexpr std::chrono::milliseconds patience{1};

  int rounds_ = 0;
  std::chrono::steady_clock::time_point start_;
};

}  // namespace wvt
