// A place where one thread sleeps until another wakes it. Waking costs a load while nobody sleeps there.
#pragma once

#include "platform/os/futex.h"

namespace wvt {

class sleeper {
 public:
  // Sleeps until wake(), or not at all when `awaited()` already holds. Who makes it hold calls wake()
  // afterwards. Both sides are sequentially consistent, so one of them sees the other.
  template <class Condition>
  void sleep_unless(const Condition& awaited) noexcept {
    asleep_.store(1);
    if (awaited()) {
      asleep_.store(0);
      return;
    }
    while (asleep_.load()) ozr::os::futex_wait(asleep_, 1);
  }

  // Answers whether somebody slept and this call was the one to wake him.
  bool wake() noexcept {
    if (!asleep() || !asleep_.exchange(0)) return false;
    ozr::os::futex_wake(asleep_);
    return true;
  }

  bool asleep() const noexcept { return asleep_.load() != 0; }

 private:
  std::atomic<std::uint32_t> asleep_{0};
};

}  // namespace wvt
