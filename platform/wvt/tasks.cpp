// Groups of tasks. Their region offers one piece for each task that waits in the list, so whoever takes a
// piece finds a task there.
#include <sched.h>

#include <mutex>

#include "platform/wvt/region.h"
#include "platform/wvt/wvt.h"

namespace wvt {

class task_group {
 public:
  static void open(wait_context& tasks) noexcept { tasks.region_ = region::open(help, &tasks); }

  static void close(wait_context& tasks) noexcept {
    if (region* const home = region_of(tasks)) home->close();
  }

  static void spawn(task& added, wait_context& tasks) noexcept {
    tasks.reserve();
    {
      const std::lock_guard guard(tasks.lock_);
      tasks.ready_.push(added);
    }
    if (region* const home = region_of(tasks)) home->offer(1);
  }

  static void release(wait_context& tasks, std::int64_t count) noexcept {
    // The waiting thread may destroy the group as soon as the count is 0.
    region* const home = region_of(tasks);
    if (tasks.unfinished_.fetch_sub(count) == count && home) home->wake_waiter();
  }

  static void wait(wait_context& tasks) noexcept {
    const auto done = [&] { return tasks.unfinished_.load() == 0; };
    if (region* const home = region_of(tasks)) return home->help_until(done);
    while (!done()) {
      if (task* const next = take(tasks)) {
        execute(*next, tasks);
        release(tasks, 1);
      } else {
        sched_yield();  // another thread has a reservation
      }
    }
  }

 private:
  static region* region_of(const wait_context& tasks) noexcept { return static_cast<region*>(tasks.region_); }

  static task* take(wait_context& tasks) noexcept {
    const std::lock_guard guard(tasks.lock_);
    return tasks.ready_.pop();
  }

  // The group lives as long as it has an unfinished task, so the next one is taken before this one is
  // released.
  static void help(void* work, region& home, std::int64_t left) noexcept {
    wait_context& tasks = *static_cast<wait_context*>(work);
    while (left) {
      execute(*take(tasks), tasks);
      left = home.take();
      release(tasks, 1);
    }
  }
};

}  // namespace wvt

void wvt_open(wvt::wait_context& tasks) noexcept { wvt::task_group::open(tasks); }
void wvt_close(wvt::wait_context& tasks) noexcept { wvt::task_group::close(tasks); }
void wvt_spawn(wvt::task& added, wvt::wait_context& tasks) noexcept { wvt::task_group::spawn(added, tasks); }
void wvt_wait(wvt::wait_context& tasks) noexcept { wvt::task_group::wait(tasks); }
void wvt_release(wvt::wait_context& tasks, std::int64_t count) noexcept {
  wvt::task_group::release(tasks, count);
}
