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
    if (++rounds_ < pauses) {
      _mm_pause();
      return true;
    }
    // From here on others may have the processor: a caller of ours, or another library's threads.
    sched_yield();
    const auto now = std::chrono::steady_clock::now();
    if (rounds_ == pauses) start_ = now;
    return now - start_ < patience;
  }

 private:
  static constexpr int pauses = 1000;  // some 30 microseconds

  // Waking a thread costs up to 100 microseconds, and callers often compute as long between two regions.
  static constexpr std::chrono::milliseconds patience{1};

  int rounds_ = 0;
  std::chrono::steady_clock::time_point start_;
};

}  // namespace wvt
