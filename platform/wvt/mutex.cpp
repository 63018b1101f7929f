// The slow sides of the mutex: somebody else has it, or waits for it.
#include <immintrin.h>

#include "platform/os/futex.h"
#include "platform/wvt/wvt.h"

void wvt_mutex_wait(std::atomic<std::uint32_t>& state) noexcept {
  // Sections are short, so the owner is likely to leave before this thread could fall asleep.
  for (int round = 0; round < 100; ++round) {
    std::uint32_t expected = wvt::mutex::free;
    if (state.load(std::memory_order_relaxed) == expected &&
        state.compare_exchange_strong(expected, wvt::mutex::taken, std::memory_order_acquire))
      return;
    _mm_pause();
  }
  // Others may sleep as well, and whoever unlocks must know.
  while (state.exchange(wvt::mutex::contended, std::memory_order_acquire) != wvt::mutex::free)
    ozr::os::futex_wait(state, wvt::mutex::contended);
}

void wvt_mutex_wake(std::atomic<std::uint32_t>& state) noexcept { ozr::os::futex_wake(state); }
