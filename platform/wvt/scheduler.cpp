/* A plain first form of the scheduler: one lock guards the list of open regions. */
#include <pthread.h>
#include <sched.h>

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <list>
#include <thread>

#include "platform/wvt/wvt.h"

namespace wvt {

// Runs loops and groups of tasks on detached worker threads and on the threads that wait for them.
// Each open loop or group is a region in one shared list; work_until picks a ready one, runs a
// piece of it and looks again. The list and the counts in the regions change under one lock, which
// run_one gives up while a caller's code runs. A region's parent is the region whose piece its
// opener was running, and these links keep a waiting thread to its own work.
class task_region;

namespace {

struct region {
  region* parent;
  std::int64_t running = 0;
  explicit region(region* parent) : parent(parent) {}
  virtual ~region() = default;
  virtual bool ready() const = 0;
  // Entered and left with the guard locked. It is unlocked in between, so that others can take
  // pieces and the body can open regions itself.
  virtual void run_one(std::unique_lock<std::mutex>& guard) = 0;
};

// They live as long as the process: workers use them to the end.
std::mutex& lock = *new std::mutex;
std::condition_variable& changed = *new std::condition_variable;
std::list<region*>& open_regions = *new std::list<region*>;

thread_local int slot = 0;
thread_local region* current = nullptr;

int processors() {
  cpu_set_t usable;
  return sched_getaffinity(0, sizeof usable, &usable) == 0 ? std::max(1, CPU_COUNT(&usable)) : 1;
}
const int concurrency = processors();

// With `outer` null the walk ends at null too, so every region counts as nested. That is how
// workers take any work.
bool nested(const region* inner, const region* outer) {
  while (inner && inner != outer) inner = inner->parent;
  return inner == outer;
}

// Runs work of `mine` and of regions opened inside it; all work when `mine` is null.
template <class Done>
void work_until(region* mine, std::unique_lock<std::mutex>& guard, Done done) {
  while (!done()) {
    const auto found = std::find_if(open_regions.begin(), open_regions.end(),
                                    [&](region* r) { return r->ready() && nested(r, mine); });
    if (found == open_regions.end()) {
      // Spawns, releases and finished pieces change state under this lock, so none can slip in
      // between the search and the sleep.
      changed.wait(guard);
      continue;
    }
    region* const chosen = *found;
    // A region that the piece opens takes `current` as its parent, so this must be set before
    // run_one and put back afterwards.
    region* const outer = std::exchange(current, chosen);
    ++chosen->running;
    chosen->run_one(guard);
    --chosen->running;
    current = outer;
    changed.notify_all();
  }
}

void start_workers() {
  static const bool started = [] {
    for (int worker = 1; worker < concurrency; ++worker)
      std::thread([worker] {
        slot = worker;
        std::unique_lock guard(lock);
        work_until(nullptr, guard, [] { return false; });
      }).detach();
    return true;
  }();
  static_cast<void>(started);
}

struct loop_region final : region {
  const loop& work;
  std::int64_t pieces, next = 0;

  explicit loop_region(const loop& work) : region(current), work(work) {
    // Rounds up: length 10 and grain 4 give (10 - 1) / 4 + 1 = 3 pieces.
    const std::int64_t length = work.last - work.first, finest = (length - 1) / work.grain + 1;
    const std::int64_t wanted = work.cut.kind == partitioner::in_order ? finest
                                : work.cut.slots                       ? work.cut.slot_count
                                : work.cut.kind == partitioner::placed ? concurrency
                                                                       : 8 * concurrency;
    pieces = std::min(finest, wanted);
  }
  // The first length % pieces pieces are one longer: 10 in 3 pieces start at first + 0, 4 and 7.
  std::int64_t start_of(std::int64_t piece) const {
    const std::int64_t length = work.last - work.first;
    return work.first + length / pieces * piece + std::min(piece, length % pieces);
  }
  bool ready() const override { return next < pieces && !(work.stop && work.stop->cancelled()); }
  void run_one(std::unique_lock<std::mutex>& guard) override {
    const std::int64_t piece = next++;
    if (work.cut.slots) work.cut.slots[piece] = static_cast<std::uint16_t>(slot);
    guard.unlock();
    work.run(work.body, start_of(piece), start_of(piece + 1));
    guard.lock();
  }
};

}  // namespace

class task_region final : public region {
public:
  explicit task_region(wait_context& tasks) : region(current), tasks(tasks) {}
  bool ready() const override { return !tasks.ready_.empty(); }
  void run_one(std::unique_lock<std::mutex>& guard) override {
    task* next = tasks.ready_.pop();
    guard.unlock();
    run(next, tasks);
    guard.lock();
    --tasks.unfinished_;
  }
  // Each task answers with the one to run next, or null. run_one counts such a chain as one
  // unfinished task.
  static void run(task* next, wait_context& tasks) {
    while (next) next = tasks.cancelled() ? next->cancel() : next->execute();
  }
  static void spawn(task& added, wait_context& tasks) {
    start_workers();
    const std::lock_guard guard(lock);
    if (!tasks.region_) open_regions.push_back(of(tasks) = new task_region(tasks));
    ++tasks.unfinished_;
    tasks.ready_.push(added);
    changed.notify_all();
  }
  static void wait(wait_context& tasks) {
    std::unique_lock guard(lock);
    if (!tasks.region_) open_regions.push_back(of(tasks) = new task_region(tasks));
    // `running` also covers a thread still inside run_one, which touches the region once more
    // after it.
    work_until(of(tasks), guard, [&] { return tasks.unfinished_ == 0 && of(tasks)->running == 0; });
  }
  static void release(wait_context& tasks, std::int64_t count) {
    const std::lock_guard guard(lock);
    tasks.unfinished_ -= count;
    changed.notify_all();
  }
  static void close(wait_context& tasks) {
    if (!tasks.region_) return;
    const std::lock_guard guard(lock);
    open_regions.remove(of(tasks));
    delete of(tasks);
  }

private:
  static task_region*& of(wait_context& tasks) { return reinterpret_cast<task_region*&>(tasks.region_); }
  wait_context& tasks;
};

}  // namespace wvt

using namespace wvt;

int wvt_max_concurrency() noexcept { return concurrency; }
int wvt_current_slot() noexcept { return slot; }

void wvt_run_loop(const loop& work) noexcept {
  start_workers();
  std::unique_lock guard(lock);
  loop_region mine(work);
  open_regions.push_back(&mine);
  changed.notify_all();
  // The region lies on this stack. The lock stays held from the last check through the removal, so
  // no worker finds it afterwards.
  work_until(&mine, guard, [&] { return !mine.ready() && mine.running == 0; });
  open_regions.remove(&mine);
}

void wvt_spawn(task& added, wait_context& tasks) noexcept { task_region::spawn(added, tasks); }
void wvt_execute(task& first, wait_context& tasks) noexcept { task_region::run(&first, tasks); }
void wvt_wait(wait_context& tasks) noexcept { task_region::wait(tasks); }
void wvt_release(wait_context& tasks, std::int64_t count) noexcept { task_region::release(tasks, count); }
void wvt_close(wait_context& tasks) noexcept { task_region::close(tasks); }

// Leaves the state contended even if nobody else waits. The next unlock then calls wvt_mutex_wake,
// which does nothing, as waiters poll.
void wvt_mutex_wait(std::atomic<std::uint32_t>& state) noexcept {
  while (state.exchange(mutex::contended, std::memory_order_acquire) != mutex::free) sched_yield();
}
void wvt_mutex_wake(std::atomic<std::uint32_t>&) noexcept {}

// Rounds up to a multiple of the alignment: 100 bytes become 128.
void* wvt_allocate(std::size_t bytes) noexcept { return std::aligned_alloc(64, (bytes + 63) / 64 * 64); }
void wvt_deallocate(void* block) noexcept { std::free(block); }
