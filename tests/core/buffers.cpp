// The memory in which kernels copy their operands, in a process that ends, is short of room or is crowded.
#include <gtest/gtest.h>
#include <malloc.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <latch>
#include <thread>
#include <vector>

#include "ozr/blas.h"
#include "tests/support/call.h"
#include "tests/support/fenced.h"
#include "tests/support/new_process.h"

namespace {

using namespace ozr::test;

// The lower triangle of A A' for a matrix of ones. Its kernel holds a buffer all the while, at any size.
bool update_is_right(int64_t n) {
  const std::vector<double> a(n * n, 1.0);
  std::vector<double> c(n * n);
  call(ozr_blas_dsyrk, 'L', 'N', n, n, 1.0, a.data(), n, 0.0, c.data(), n);
  return std::ranges::count(c, n) == n * (n + 1) / 2;
}

void update_on_threads(int count, int64_t n, int repeats) {
  std::latch all_there(count);
  std::vector<std::jthread> threads;
  for (int t = 0; t < count; ++t)
    threads.emplace_back([&] {
      all_there.arrive_and_wait();
      for (int repeat = 0; repeat < repeats; ++repeat) EXPECT_TRUE(update_is_right(n));
    });
}

// Starts a thread that computes for as long as the process lives, and waits for its first result.
void keep_computing() {
  static std::atomic<bool> begun{false};
  std::thread([] {
    while (update_is_right(300)) begun = true;
    std::abort();
  }).detach();
  while (!begun) std::this_thread::yield();
}

// The last thing that exit() does is to flush the streams: this one takes its time.
void delay_the_end() {
  const cookie_io_functions_t slow{.read = nullptr,
                                   .write = [](void*, const char*, size_t size) -> ssize_t {
                                     std::this_thread::sleep_for(std::chrono::milliseconds(200));
                                     return size;
                                   },
                                   .seek = nullptr,
                                   .close = nullptr};
  fputc(' ', fopencookie(nullptr, "w", slow));
}

TEST(buffers, the_process_may_end_while_a_thread_computes) {
  in_new_process([] {
    keep_computing();
    delay_the_end();
  });
}

// The sanitizers need address space of their own, and for each thread.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

// Leaves room for the threads' stacks, but for no further buffer.
void allow_no_further_buffer() {
  mallopt(M_ARENA_MAX, 1);
  limit_address_space(100 << 20);
}

TEST(buffers, threads_take_turns_where_address_space_is_short) {
  in_new_process([] {
    allow_no_further_buffer();
    update_on_threads(6, 200, 20);
  });
}

TEST(buffers, a_forked_child_gets_those_that_other_threads_of_its_parent_held) {
  in_new_process([] {
    allow_no_further_buffer();
    keep_computing();
    for (int repeat = 0; repeat < 10; ++repeat) {
      const pid_t child = fork();
      if (child == 0) {
        alarm(100);
        _exit(!update_is_right(100));
      }
      int status = -1;
      waitpid(child, &status, 0);
      ASSERT_EQ(status, 0);
    }
  });
}

TEST(buffers, small_products_are_right_when_memory_is_refused) {
  if (!__builtin_cpu_supports("avx512vl")) GTEST_SKIP();
  const environment_scope set("OPENBLAS_CORETYPE", "SkylakeX");  // whose kernels copy one of the operands
  in_new_process([] {
    constexpr int64_t n = 1'000'000;
    const std::vector<double> ones(n, 1.0);
    const std::vector<float> floats(n, 1.0f);
    double sum = 0, product = 3;
    float float_sum = 0, float_product = 3;
    allow_no_further_buffer();
    std::vector<void*> hoard(1000);
    for (void*& block : hoard) block = std::malloc(1 << 20);
    call(ozr_blas_dgemm, 'N', 'N', 1, 1, n, 1.0, ones.data(), 1, ones.data(), n, 0.0, &sum, 1);
    call(ozr_blas_dgemm, 'N', 'N', 1, 1, n, 1.0, ones.data(), 1, ones.data(), n, 1.0, &product, 1);
    call(ozr_blas_sgemm, 'N', 'N', 1, 1, n, 1.0f, floats.data(), 1, floats.data(), n, 0.0f, &float_sum, 1);
    call(ozr_blas_sgemm, 'N', 'N', 1, 1, n, 1.0f, floats.data(), 1, floats.data(), n, 1.0f, &float_product,
         1);
    EXPECT_EQ(hoard.back(), nullptr);
    for (void* block : hoard) std::free(block);
    EXPECT_EQ(sum, n);
    EXPECT_EQ(product, n + 3);
    EXPECT_EQ(float_sum, n);
    EXPECT_EQ(float_product, n + 3);
  });
}

// A thread that meets a page which can't be read stays inside its kernel until the handler returns.
TEST(buffers, hundreds_of_threads_may_be_inside_kernels) {
  in_new_process([] {
    constexpr int64_t n = 16, crowd = 700;
    const fenced a(std::vector<double>(n * n, 1.0), fence::before);
    mprotect(a.data(), sizeof(double), PROT_NONE);
    signal(SIGSEGV, [](int) { usleep(100'000); });
    std::vector<std::jthread> threads;
    for (int t = 0; t < crowd; ++t)
      threads.emplace_back([&] {
        double c[n * n] = {};
        call(ozr_blas_dsyrk, 'L', 'N', n, n, 1.0, a.data(), n, 0.0, +c, n);
        EXPECT_EQ(std::ranges::count(c, n), n * (n + 1) / 2);
      });
    usleep(300'000);
    mprotect(a.data(), sizeof(double), PROT_READ);
  });
}

#endif

}  // namespace
