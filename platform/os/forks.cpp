#include "platform/os/forks.h"

#include <pthread.h>
#include <time.h>

namespace ozr::os {
namespace {

// A thread counts itself before it looks for forks, and a fork does the reverse, so one of them sees
// the other.
constinit std::atomic<int> inside{0};  // threads in a section
constinit std::atomic<int> forks{0};   // under way
// Sections of this thread that lie within each other. A fork counts as one.
constinit thread_local int depth = 0;

// Gives up after some ten seconds. A thread that forks while it initialises a library holds the loader's
// lock, and a section may wait for that.
template <class Condition>
void wait_for(const Condition& condition) noexcept {
  constexpr timespec nap{.tv_sec = 0, .tv_nsec = 50'000};
  for (int naps = 0; naps < 100'000 && !condition(); ++naps) nanosleep(&nap, nullptr);
}

void before_fork() {
  ++forks;
  wait_for([] { return inside == (depth > 0); });
  ++depth;
}

void after_fork() {
  --depth;
  --forks;
}

void begin_child() {
  --depth;
  inside = depth > 0;
  forks = 0;
}

[[gnu::constructor]] void watch_forks() { pthread_atfork(before_fork, after_fork, begin_child); }

}  // namespace

bool unforked_section::try_begin() noexcept {
  if (depth == 0) {
    ++inside;
    if (forks != 0) {
      --inside;
      return false;
    }
  }
  ++depth;
  return true;
}

unforked_section::unforked_section() noexcept : is_begun_(false) {
  wait_for([this] { return is_begun_ = try_begin(); });
}

unforked_section::~unforked_section() {
  if (is_begun_ && --depth == 0) --inside;
}

child_reset::child_reset(void (*reset)()) noexcept { pthread_atfork(nullptr, nullptr, reset); }

}  // namespace ozr::os
