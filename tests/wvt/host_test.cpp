// What workers take over from the program that they live in, and what they don't.
#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>
#include <xmmintrin.h>

#include <atomic>
#include <cfenv>
#include <chrono>
#include <filesystem>
#include <iterator>
#include <limits>
#include <thread>
#include <tuple>

#include "platform/os/resources.h"
#include "platform/wvt/test_hooks.h"
#include "platform/wvt/wvt.h"
#include "tests/support/new_process.h"

namespace {

// The bodies wait for each other, so that every thread runs one.
template <class Body>
void on_every_thread(const Body& body) {
  std::atomic<int> begun{0};
  // There are as many indices as threads, and a thread that spins can't take a second one. The
  // loop ends only when max_concurrency() threads have come, so a missing worker shows as a hang.
  wvt::parallel_for(0, wvt::max_concurrency(), 1, wvt::simple_partitioner(), [&](auto, auto) {
    body();
    ++begun;
    while (begun < wvt::max_concurrency()) std::this_thread::yield();
  });
}

// Tells apart the directions of rounding, for doubles and long ones, and whether tiny results become 0.
auto telling_results() {
  // volatile keeps the compiler from working out the results itself in its own mode of rounding.
  volatile double one = 1, tiny = 1e-300;
  volatile long double long_one = 1;
  // Of the three modes tested, only upward makes 1 + 1e-300 differ from 1, and only downward 1 -
  // 1e-300. The product 1e-315 is subnormal, so it turns to 0 when flushing is on.
  return std::tuple(one + tiny, one - tiny, long_one + tiny, long_one - tiny, tiny * 1e-15);
}

TEST(Workers, ComputeInTheModeOfEachCaller) {
  const wvt::thread_limit limit(4);
  for (const int rounding : {FE_UPWARD, FE_DOWNWARD, FE_TONEAREST})
    for (const unsigned flush : {_MM_FLUSH_ZERO_ON, _MM_FLUSH_ZERO_OFF}) {
      std::fesetround(rounding);
      _MM_SET_FLUSH_ZERO_MODE(flush);
      const auto expected = telling_results();
      on_every_thread([&] { EXPECT_EQ(telling_results(), expected); });
    }
}

TEST(Workers, DoNotTrapForErrorsOfThePast) {
  ozr::test::in_new_process([] {
    const wvt::thread_limit limit(4);
    on_every_thread([] {
      volatile long double number = std::numeric_limits<long double>::max();
      number = number * number;
    });
    // This clears the flags of the calling thread alone, so an overflow that the first loop left
    // in a worker stays. A worker that took over the trap with that flag still set would get
    // SIGFPE at its next x87 instruction, though 1 * 1 is harmless.
    std::feclearexcept(FE_ALL_EXCEPT);
    feenableexcept(FE_OVERFLOW);
    on_every_thread([] {
      volatile long double number = 1;
      number = number * number;
    });
  });
}

int processors_of_this_thread() {
  cpu_set_t mask;
  sched_getaffinity(0, sizeof mask, &mask);
  return CPU_COUNT(&mask);
}

// On Linux each thread has its own nice value, so the thread's id goes where a process is
// expected.
int priority_of_this_thread() { return getpriority(PRIO_PROCESS, gettid()); }
bool set_priority_of_this_thread(int priority) { return setpriority(PRIO_PROCESS, gettid(), priority) == 0; }

TEST(Workers, ServeTheWholeProcessThoughTheFirstCallerIsPinnedAndPatient) {
  ozr::test::in_new_process([] {
    const int processors = processors_of_this_thread();
    const int threads = ozr::os::usable_processors().logical;
    std::jthread caller([&] {
      constexpr int patient = 19;
      const int usual = priority_of_this_thread();
      set_priority_of_this_thread(patient);
      // Tries whether a thread at 19 may go back to the usual value. Where the system refuses
      // that, workers can't rise either and are expected at 19.
      const int priority = set_priority_of_this_thread(usual) ? usual : patient;  // not everybody may rise
      set_priority_of_this_thread(patient);
      cpu_set_t one{};
      CPU_SET(sched_getcpu(), &one);
      sched_setaffinity(0, sizeof one, &one);
      EXPECT_EQ(wvt::max_concurrency(), threads);
      on_every_thread([&] {
        const bool is_worker = wvt::current_slot() != 0;
        EXPECT_EQ(processors_of_this_thread(), is_worker ? processors : 1);
        EXPECT_EQ(priority_of_this_thread(), is_worker ? priority : patient);
      });
    });
  });
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they need address space of their own

TEST(Workers, AreAskedForAgainAfterTheSystemRefusedThem) {
  ozr::test::in_new_process([] {
    const auto threads_after_a_loop = [] {
      wvt::parallel_for(0, 4, 1, wvt::simple_partitioner(), [](auto, auto) {});
      return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
    };
    const wvt::thread_limit limit(4);
    rlimit usual;
    getrlimit(RLIMIT_AS, &usual);
    ozr::test::limit_address_space(1 << 20);  // not enough for a stack
    EXPECT_EQ(threads_after_a_loop(), 1);
    // With the usual limit back, a later loop has to ask for workers again; the test ends only
    // when four threads exist.
    setrlimit(RLIMIT_AS, &usual);
    while (threads_after_a_loop() < 4) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  });
}

#endif

TEST(Workers, LeaveTakenProcessorsWithoutBeingBound) {
  const int processors = processors_of_this_thread();
  if (processors == 1) GTEST_SKIP() << "there is no other processor";
  std::jthread([processors] {
    for (int repeat = 0; repeat < 20; ++repeat) {
      const int taken[]{sched_getcpu()};
      // The mask must keep its size: the thread moves to another processor but isn't tied to it.
      const int place = ozr::os::move_apart(taken);
      EXPECT_NE(place, taken[0]);
      EXPECT_EQ(processors_of_this_thread(), processors);
    }
  });
}

TEST(Workers, TakeTheSignalsOfTheirOwnFaultsAndNoOthers) {
  const wvt::thread_limit limit(4);
  on_every_thread([] {
    // The caller keeps the signal mask of the program, whatever it is.
    if (wvt::current_slot() == 0) return;
    sigset_t blocked;
    pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
    for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL})
      EXPECT_FALSE(sigismember(&blocked, fault)) << fault;
    // With these blocked in the workers, signals sent to the whole process go to the program's own
    // threads.
    for (const int other : {SIGINT, SIGTERM, SIGALRM, SIGUSR1})
      EXPECT_TRUE(sigismember(&blocked, other)) << other;
  });
}

std::chrono::nanoseconds processor_time() {
  timespec used;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used);
  return std::chrono::seconds(used.tv_sec) + std::chrono::nanoseconds(used.tv_nsec);
}

TEST(Workers, SleepWhenThereIsNothingToDo) {
  on_every_thread([] {});
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  const auto before = processor_time();
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  // The clock adds up all threads, so a single worker that spins would use about 200 ms.
  EXPECT_LT(processor_time() - before, std::chrono::milliseconds(10));
  on_every_thread([] {});  // and wake again
}

TEST(Workers, ChildOfForkStartsItsOwn) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the sanitizer allows no threads after a fork";
#endif
  on_every_thread([] {});
  // fork() copies only the calling thread, so the child has none of the workers started above. Its
  // loop ends only when a second thread runs, and 42 tells that it got there.
  const pid_t child = fork();
  if (child == 0) {
    const wvt::thread_limit limit(2);
    on_every_thread([] {});
    // _exit leaves out the exit handlers and buffered output copied from the parent.
    _exit(42);
  }
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 42) << status;
  on_every_thread([] {});
}

}  // namespace
