#include "platform/os/forks.h"

#include <dlfcn.h>
#include <pthread.h>
#include <time.h>

#include <utility>

#include "ozr/types.h"
#include "platform/os/cancellation.h"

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
  if (condition()) return;
  const uncancelled_section section;
  for (int naps = 0; naps < 100'000 && !condition(); ++naps) nanosleep(&nap, nullptr);
}

constinit const child_reset* resets = nullptr;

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
  for (const child_reset* each = resets; each; each = each->next) each->reset();
}

enum class moment { before, after, in_child };
using teller = void(moment) noexcept;

constinit std::atomic<teller*> others[2];  // those of the libraries that joined this one

// This thread's. Both the system and another library may tell of the same fork.
constinit thread_local bool is_forking = false;

}  // namespace
}  // namespace ozr::os

// By this name one library finds it in another.
extern "C" OZR_API void libozr_at_fork(ozr::os::moment now) noexcept {
  using namespace ozr::os;
  if (is_forking == (now == moment::before)) return;
  is_forking = !is_forking;
  if (now == moment::before) before_fork();
  for (const std::atomic<teller*>& other : others)
    if (teller* const tell = other.load()) tell(now);
  if (now == moment::after) after_fork();
  if (now == moment::in_child) begin_child();
}

namespace ozr::os {

[[gnu::constructor]] static void watch_forks() {
  pthread_atfork([] { libozr_at_fork(moment::before); }, [] { libozr_at_fork(moment::after); },
                 [] { libozr_at_fork(moment::in_child); });
}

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

child_reset::child_reset(void (*reset)()) noexcept : reset(reset), next(std::exchange(resets, this)) {}

void join_forks(void* library) noexcept {
  const auto tell = reinterpret_cast<teller*>(dlsym(library, "libozr_at_fork"));
  for (std::atomic<teller*>& other : others) {
    teller* known = nullptr;
    if (other.compare_exchange_strong(known, tell) || known == tell) return;
  }
}

}  // namespace ozr::os
