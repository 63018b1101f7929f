// How a thread waits for another one that is at work on what it needs.
#pragma once

#include <immintrin.h>
#include <sched.h>

namespace ozr {

// First it looks again and again, then it lets other threads run in between: the one that has the news may
// need this processor.
class backoff {
 public:
  // Answers whether others have run.
  bool pause() {
    if (looks_ < patience) {
      ++looks_;
      _mm_pause();
      return false;
    }
    sched_yield();
    return true;
  }

 private:
  static constexpr int patience = 1000;  // some 20 microseconds
  int looks_ = 0;
};

}  // namespace ozr
