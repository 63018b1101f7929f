#include <gtest/gtest.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <list>
#include <thread>
#include <vector>

#include "platform/wvt/test_hooks.h"
#include "platform/wvt/wvt.h"

namespace {

// Counts the paths through a grid, modulo a prime. Each cell needs its upper and its left neighbour; the
// thread that finishes a cell goes on with the right one.
class path_grid {
 public:
  static constexpr int size = 30;

  path_grid() {
    for (int i = 0; i < size * size; ++i) {
      cells_[i].grid = this;
      cells_[i].row = i / size;
      cells_[i].column = i % size;
      cells_[i].awaited = (i / size > 0) + (i % size > 0);
    }
  }

  std::int64_t count(wvt::wait_context& tasks) {
    tasks_ = &tasks;
    wvt::execute_and_wait(cells_[0], tasks);
    return cells_.back().paths;
  }
  int cancelled_cells() const { return cancelled_; }

  int cancelled_row = -1;  // whose cells cancel the group

 private:
  struct cell final : wvt::task {
    wvt::task* execute() override {
      paths = row == 0 || column == 0 ? 1 : (neighbour(-1, 0)->paths + neighbour(0, -1)->paths) % 1000003;
      if (row == grid->cancelled_row) grid->tasks_->cancel();
      return release_neighbours();
    }
    wvt::task* cancel() override {
      ++grid->cancelled_;
      return release_neighbours();
    }
    wvt::task* release_neighbours() {
      cell* const below = neighbour(1, 0);
      if (below && --below->awaited == 0) wvt::spawn(*below, *grid->tasks_);
      cell* const right = neighbour(0, 1);
      return right && --right->awaited == 0 ? right : nullptr;
    }
    cell* neighbour(int down, int right) {
      if (row + down == size || column + right == size) return nullptr;
      return &grid->cells_[(row + down) * size + column + right];
    }

    path_grid* grid;
    int row, column;
    std::atomic<int> awaited;
    std::int64_t paths = 0;
  };

  std::vector<cell> cells_{size * size};
  wvt::wait_context* tasks_ = nullptr;
  std::atomic<int> cancelled_{0};
};

std::int64_t paths_through_grid() {
  std::vector<std::int64_t> row(path_grid::size, 1);
  for (int i = 1; i < path_grid::size; ++i)
    for (int j = 1; j < path_grid::size; ++j) row[j] = (row[j] + row[j - 1]) % 1000003;
  return row.back();
}

TEST(Tasks, GraphRunsInOrderOfItsDependencies) {
  for (const int threads : {1, 2, 8}) {
    const wvt::thread_limit limit(threads);
    for (int repeat = 0; repeat < 100; ++repeat) {
      wvt::wait_context tasks;
      EXPECT_EQ(path_grid().count(tasks), paths_through_grid());
    }
  }
}

TEST(Tasks, CancelledGroupCancelsWhatHasNotBegun) {
  wvt::wait_context tasks;
  path_grid grid;
  grid.cancelled_row = 10;
  grid.count(tasks);
  // All rows below, and at most all but the 11 cells that lead to the first one that cancels.
  EXPECT_GE(grid.cancelled_cells(), (path_grid::size - 11) * path_grid::size);
  EXPECT_LE(grid.cancelled_cells(), path_grid::size * path_grid::size - 11);
}

TEST(Tasks, WaitLastsUntilReservationsAreReleased) {
  wvt::wait_context tasks;
  std::atomic<bool> released{false};
  tasks.reserve(2);
  std::thread outside([&] {
    tasks.release();
    // Long enough for the waiting thread to fall asleep.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    released = true;
    tasks.release();
  });
  wvt::wait(tasks);
  EXPECT_TRUE(released);
  outside.join();
}

// Item i adds 2i and 2i + 1.
void visit_tree() {
  constexpr int end = 4096;
  std::vector<std::atomic<int>> visits(end);
  wvt::parallel_for_each(std::list<int>{2, 3}, [&](int item, auto& feeder) {
    ++visits[item];
    for (const int child : {2 * item, 2 * item + 1})
      if (child < end) feeder.add(child);
  });
  EXPECT_TRUE(std::all_of(visits.begin() + 2, visits.end(), [](const auto& count) { return count == 1; }));
}

TEST(ForEach, RunsSeedsAndAllThatBodiesAdd) {
  visit_tree();
  const wvt::memory_refusal refusal;
  visit_tree();
}

// Far more groups than the scheduler can show to other threads. The rest is left to the threads that wait.
TEST(Regions, WorkWithoutHelpWhenThereAreTooMany) {
  std::list<wvt::wait_context> groups(600);
  EXPECT_EQ(path_grid().count(groups.front()), paths_through_grid());
  EXPECT_EQ(path_grid().count(groups.back()), paths_through_grid());
  std::atomic<int> calls{0};
  wvt::parallel_for(0, 100, 1, wvt::simple_partitioner(), [&](std::int64_t, std::int64_t) { ++calls; });
  EXPECT_EQ(calls, 100);
}

std::chrono::nanoseconds processor_time() {
  timespec used;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used);
  return std::chrono::seconds(used.tv_sec) + std::chrono::nanoseconds(used.tv_nsec);
}

TEST(Workers, SleepWhenThereIsNothingToDo) {
  visit_tree();
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  const auto before = processor_time();
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_LT(processor_time() - before, std::chrono::milliseconds(10));
  visit_tree();  // and wake again
}

TEST(Workers, ChildOfForkStartsItsOwn) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the sanitizer allows no threads after a fork";
#endif
  visit_tree();
  const pid_t child = fork();
  if (child == 0) {
    // Ends only when two threads run at the same time.
    std::atomic<int> begun{0};
    const wvt::thread_limit limit(2);
    wvt::parallel_for(0, 2, 1, wvt::simple_partitioner(), [&](std::int64_t, std::int64_t) {
      ++begun;
      while (begun < 2) std::this_thread::yield();
    });
    _exit(42);
  }
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 42) << status;
  visit_tree();
}

}  // namespace
