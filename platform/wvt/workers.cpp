#include "platform/wvt/workers.h"

#include <pthread.h>
#include <sched.h>
#include <signal.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <exception>
#include <mutex>
#include <new>
#include <string>
#include <thread>

#include "platform/os/forks.h"
#include "platform/os/resources.h"
#include "platform/wvt/region.h"
#include "platform/wvt/test_hooks.h"
#include "platform/wvt/wvt.h"

namespace wvt {

[[gnu::tls_model("initial-exec")]] constinit thread_local thread_state self;

namespace {

constexpr int nowhere = -1;

struct alignas(64) worker {
  // Looking for work, or about to: a piece that is offered now will be seen.
  bool is_free() const noexcept { return !busy.load(std::memory_order_relaxed) && !bed.asleep(); }

  std::atomic<bool> busy{true};         // until it has started
  std::atomic<int> processor{nowhere};  // where it was seen last; nowhere while it sleeps
  sleeper bed;
};

constinit worker workers[most_threads];  // by slot; 0 stands for the caller who woke workers last
constinit std::atomic<int> sleeping{0};
constinit std::atomic<int> started{0};  // workers 1 to `started` were created
constinit std::atomic<int> concurrency{0};
constinit wvt::mutex starting;
constinit std::atomic<std::chrono::steady_clock::duration> next_start{};  // no thread is asked for before
constinit wvt::mutex settling;

// The system may wake a thread on the processor of another one, and leave both there for many milliseconds
// while others idle. So each worker looks around wherever it finds itself. With more threads than processors,
// moving would only cost time.
void settle(worker& me) noexcept {
  const std::lock_guard guard(settling);
  me.processor = nowhere;
  int taken[most_threads], count = 0;
  for (int slot = 0; slot < max_concurrency(); ++slot)
    if (const int processor = workers[slot].processor; processor != nowhere) taken[count++] = processor;
  const int here = sched_getcpu();
  const bool shares = std::find(taken, taken + count, here) != taken + count;
  me.processor =
      shares && !ozr::os::processors_are_short() ? ozr::os::move_apart({taken, taken + count}) : here;
}

void work(int slot) noexcept {
  self.slot = slot;
  ozr::os::run_for_the_process();
  worker& me = workers[slot];
  const auto is_wanted = [slot] { return slot < max_concurrency() && region::any_inside(nullptr); };
  spin_wait idle;
  for (;;) {
    if (me.processor.load(std::memory_order_relaxed) != sched_getcpu()) settle(me);
    me.busy.store(false, std::memory_order_relaxed);
    if (const taken_piece piece = slot < max_concurrency() ? region::take_inside(nullptr) : taken_piece()) {
      me.busy.store(true, std::memory_order_relaxed);
      piece.run();
      idle = spin_wait();
    } else if (!idle.spin()) {
      sleeping.fetch_add(1);
      me.processor = nowhere;
      me.bed.sleep_unless(is_wanted);
      sleeping.fetch_sub(1);
      idle = spin_wait();
    }
  }
}

// The child of a fork has one thread. It starts workers of its own when it needs them.
void begin_anew() noexcept {
  region::forget_all();
  for (worker& gone : workers) new (&gone) worker;
  new (&starting) wvt::mutex;
  new (&settling) wvt::mutex;
  sleeping = 0;
  started = 0;
  next_start = std::chrono::steady_clock::duration::zero();
  self = {};
}
const ozr::os::child_reset no_workers(begin_anew);

void start_missing() noexcept {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  if (now < next_start.load(std::memory_order_relaxed)) return;
  const std::lock_guard guard(starting);

  // Signals of the process are for the threads of its owner. One that a fault raises would end the process if
  // it were blocked, and pass by the owner's handler.
  sigset_t blocked, before;
  sigfillset(&blocked);
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS}) sigdelset(&blocked, fault);
  pthread_sigmask(SIG_SETMASK, &blocked, &before);
  for (int slot = started + 1; slot < max_concurrency() && now >= next_start.load(); ++slot) {
    try {
      std::thread thread(work, slot);
      ozr::os::give_class_of_the_process(thread.native_handle());
      pthread_setname_np(thread.native_handle(), ("wvt-" + std::to_string(slot)).c_str());
      thread.detach();
      started = slot;
    } catch (const std::exception&) {
      // The system refuses a thread or its memory, perhaps just now. Regions end on any number of threads.
      next_start = now + std::chrono::milliseconds(100);
    }
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

}  // namespace

void start_workers() noexcept {
  if (started.load(std::memory_order_relaxed) < max_concurrency() - 1) start_missing();
}

bool workers_sleep() noexcept { return sleeping.load() != 0; }

int free_workers() noexcept {
  return static_cast<int>(
      std::count_if(workers + 1, workers + max_concurrency(), [](const worker& w) { return w.is_free(); }));
}

void wake_workers(int wanted, std::uint64_t slots) noexcept {
  if (self.slot == 0) workers[0].processor = sched_getcpu();
  for (int slot = 1; slot < max_concurrency() && wanted > 0; ++slot)
    if (slots >> slot % 64 & 1) wanted -= workers[slot].bed.wake();
}

thread_limit::thread_limit(int threads) : before_(max_concurrency()) {
  set(std::clamp(threads, 1, most_threads));
}
thread_limit::~thread_limit() { set(before_); }

void thread_limit::set(int threads) {
  concurrency = threads;
  // A worker above the limit may still be looking for work. Asleep, it stays out.
  for (int slot = threads; slot <= started; ++slot)
    while (!workers[slot].bed.asleep()) std::this_thread::yield();
}

}  // namespace wvt

int wvt_max_concurrency() noexcept {
  using namespace wvt;
  if (const int known = concurrency.load(std::memory_order_relaxed)) return known;
  const int counted = std::min(ozr::os::usable_processors().logical, most_threads);
  concurrency.store(counted, std::memory_order_relaxed);
  return counted;
}

int wvt_current_slot() noexcept { return wvt::self.slot; }
