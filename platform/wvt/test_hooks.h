// Handles by which tests steer the scheduler. Each holds while the object lives, for the whole process; no
// region may be open when it begins or ends.
#pragma once

#include "ozr/types.h"

namespace wvt {

// Sets the number of threads, also above the number of processors.
class OZR_API thread_limit {
 public:
  explicit thread_limit(int threads);
  ~thread_limit();
  thread_limit(const thread_limit&) = delete;

 private:
  static void set(int threads);

  int before_;
};

// Refuses every request for memory.
class OZR_API memory_refusal {
 public:
  memory_refusal();
  ~memory_refusal();
  memory_refusal(const memory_refusal&) = delete;
};

}  // namespace wvt
