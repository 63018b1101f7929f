// Services of the core.
#include "platform/core/services.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <random>
#include <thread>
#include <vector>

#include "platform/core/test_hooks.h"
#include "tests/support/new_process.h"

namespace {

// A size of zero still has to give a block that is not null, and an alignment of 0 is checked as
// 64, the least that the core promises.
TEST(memory, blocks_are_aligned_and_zeros_are_zeros) {
  for (const uint64_t size : {uint64_t{0}, uint64_t{1}, uint64_t{5000}, uint64_t{9} << 20})
    for (const int32_t alignment : {0, 64, 2048, 4096}) {
      void* block = ozr_serv_malloc(size, alignment);
      void* zeros = ozr_serv_calloc(size, 1, alignment);
      ASSERT_TRUE(block && zeros);
      EXPECT_EQ(reinterpret_cast<uint64_t>(block) % (alignment ? alignment : 64), 0u);
      EXPECT_EQ(reinterpret_cast<uint64_t>(zeros) % (alignment ? alignment : 64), 0u);
      // The whole block is written before the zeros are counted, so two blocks that overlap would
      // show up as a short count.
      memset(block, 1, size);
      const auto* bytes = static_cast<const char*>(zeros);
      EXPECT_EQ(std::count(bytes, bytes + size, 0), static_cast<int64_t>(size));
      ozr_serv_free(block);
      ozr_serv_free(zeros);
    }
  // The product is 2^66, which wraps to 0 in 64 bits. Unless the overflow is caught, this would
  // pass for a request of no bytes, and the loop above shows that such a request gets a block.
  EXPECT_EQ(ozr_serv_calloc(uint64_t{1} << 33, uint64_t{1} << 33, 0), nullptr);
  EXPECT_EQ(ozr_serv_malloc(std::numeric_limits<uint64_t>::max(), 0), nullptr);
}

TEST(memory, blocks_that_are_used_again_are_whole_and_aligned) {
  struct {
    unsigned char* bytes = nullptr;
    uint64_t size = 0;
  } live[40];
  // The fixed seed gives the same run of sizes and alignments each time, so a failure can be
  // repeated.
  std::mt19937 source(1);
  for (int turn = 0; turn < 5000; ++turn) {
    const int number = source() % std::size(live);
    auto& [bytes, size] = live[number];
    // Each block is filled with the index of its slot, so a byte written through another live
    // block shows as a foreign number. On a slot's first turn the range is empty and the count of
    // 0 matches the size.
    EXPECT_EQ(std::count(bytes, bytes + size, number), static_cast<int64_t>(size));
    ozr_serv_free(bytes);
    const int32_t alignment = 64 << source() % 8;  // up to two pages
    // Sizes run from 1 to 2^17 + 499 = 131571 bytes, which mixes small and large requests.
    size = (uint64_t{1} << source() % 18) + source() % 500;
    bytes = static_cast<unsigned char*>(ozr_serv_malloc(size, alignment));
    ASSERT_EQ(reinterpret_cast<uint64_t>(bytes) % alignment, 0u);
    memset(bytes, number, size);
  }
  for (const auto& block : live) ozr_serv_free(block.bytes);
}

TEST(memory, a_block_that_grows_keeps_its_bytes_and_its_alignment) {
  auto* block = static_cast<char*>(ozr_serv_malloc(3000, 4096));
  memset(block, 7, 3000);
  // The call passes no alignment, so the core has to know by itself that this block was asked for
  // at 4096 bytes and keep to that if it moves it.
  block = static_cast<char*>(ozr_serv_realloc(block, 100'000));
  EXPECT_EQ(reinterpret_cast<uint64_t>(block) % 4096, 0u);
  EXPECT_EQ(std::count(block, block + 3000, 7), 3000);
  {
    // The watch refuses the first request made while it lives. A refused realloc must leave the
    // old block valid and still owned by the caller, who frees it below.
    const ozr_core::allocation_watch watch(1);
    EXPECT_EQ(ozr_serv_realloc(block, 200'000), nullptr);
    EXPECT_EQ(std::count(block, block + 3000, 7), 3000);
  }
  ozr_serv_free(block);
}

// The three ways to allocate share one count of requests: the first passes, the second is refused,
// the third passes again. Two blocks are then live, and both ways to free bring the number down.
TEST(memory, a_watch_refuses_one_request_and_counts_live_blocks) {
  const ozr_core::allocation_watch watch(2);
  void* first = ozr_serv_malloc(10, 0);
  EXPECT_EQ(ozr_serv_allocate(10, 0), nullptr);
  void* third = ozr_serv_calloc(10, 1, 0);
  EXPECT_TRUE(first && third && watch.refused());
  EXPECT_EQ(watch.live_blocks(), 2);
  ozr_serv_free(first);
  ozr_serv_deallocate(third);
  // Freeing null must not lower the count, which would otherwise end at -1.
  ozr_serv_free(nullptr);
  EXPECT_EQ(watch.live_blocks(), 0);
}

TEST(memory, a_large_block_is_kept_for_the_next_request_until_buffers_are_freed) {
  const struct {
    int64_t size;
    int32_t alignment;
  } cases[] = {{int64_t{10} << 20, 4096}, {int64_t{200} << 10, 64}};
  for (const auto& [size, alignment] : cases) {
    // Blocks kept from earlier tests would spoil the exact counts below, so the store is emptied
    // first.
    ozr_serv_free_buffers();
    int32_t blocks = -1;
    void* block = ozr_serv_malloc(size, 0);
    ozr_serv_free(block);
#ifndef __SANITIZE_ADDRESS__  // which sees every block freed
    EXPECT_GE(ozr_serv_mem_stat(&blocks), size);
    EXPECT_EQ(blocks, 1);
    // The request is smaller and, for 10 MiB, more strictly aligned than the first one, which
    // named no alignment. Getting the same address back means that the large block was aligned to
    // 4096 from the start.
    void* again = ozr_serv_malloc(size - 1000, alignment);
    EXPECT_EQ(again, block);
    ozr_serv_free(again);
#endif
    ozr_serv_free_buffers();
    EXPECT_EQ(ozr_serv_mem_stat(&blocks), 0);
    EXPECT_EQ(blocks, 0);
  }
}

#ifndef __SANITIZE_ADDRESS__  // which lets none be kept
TEST(memory, kept_blocks_of_sizes_that_nobody_wants_make_room) {
  ozr_serv_free_buffers();
  std::vector<void*> unwanted(300);
  // All 300 blocks are held at once, about 59 MiB, before the first is freed. Freeing each in turn
  // would let a single block serve all the requests.
  for (void*& block : unwanted) block = ozr_serv_malloc(int64_t{200} << 10, 64);
  for (void* block : unwanted) ozr_serv_free(block);
  constexpr int64_t size = int64_t{1} << 20;
  ozr_serv_free(ozr_serv_malloc(size, 128));
  int32_t blocks = 0;
  const int64_t kept = ozr_serv_mem_stat(&blocks);
  void* block = ozr_serv_malloc(size, 128);
  // Kept memory falls by at least 1 MiB only if the request is served from the store, which proves
  // that the newer block was kept in spite of the 300 before it.
  EXPECT_GE(kept - ozr_serv_mem_stat(&blocks), size);
  ozr_serv_free(block);
  ozr_serv_free_buffers();
}

TEST(memory, a_kept_block_stays_while_requests_take_turns_with_another) {
  ozr_serv_free_buffers();
  constexpr int64_t large = int64_t{1} << 20, small = int64_t{200} << 10;
  void* const kept = ozr_serv_malloc(large, 64);
  ozr_serv_free(kept);
  // A thousand requests pass the large block by without using it, and that alone must not push it
  // out.
  for (int round = 0; round < 1000; ++round) ozr_serv_free(ozr_serv_malloc(small, 64));
  void* const block = ozr_serv_malloc(large, 64);
  EXPECT_EQ(block, kept);
  ozr_serv_free(block);
  ozr_serv_free_buffers();
}
#endif

TEST(memory, a_block_just_short_of_large_serves_no_request_that_it_is_not_aligned_for) {
  constexpr uint64_t large = uint64_t{4} << 20;
  ozr_serv_free_buffers();
  // The freed block is 8 bytes short of 4 MiB and only asked for 64. If its size were rounded up,
  // a match by size alone could hand it to the next request at an address that is no multiple of
  // 4096.
  ozr_serv_free(ozr_serv_malloc(large - 8, 64));
  void* block = ozr_serv_malloc(large, 4096);
  EXPECT_EQ(reinterpret_cast<uint64_t>(block) % 4096, 0u);
  ozr_serv_free(block);
}

// The checkers need address space of their own, and their locks don't survive a fork.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST(memory, that_is_kept_gives_way_where_the_process_may_map_no_more) {
  // One case asks for 150 MiB at once, the other for 2200 blocks of 60 KiB, about 129 MiB in small
  // pieces. Both exceed the 100 MiB given to the limit.
  for (const auto& [size, count] : {std::pair(150 << 20, 1), {60 << 10, 2200}})
    ozr::test::in_new_process([=] {
      void* const unwanted = ozr_serv_malloc(60 << 20, 64);
      ozr::test::limit_address_space(100 << 20);
      // The block is freed only after the limit is set, so the memory is in the store when the
      // requests below run short.
      ozr_serv_free(unwanted);
      for (int block = 0; block < count; ++block) ASSERT_TRUE(ozr_serv_malloc(size, 64)) << block;
    });
}

// A fork copies only the calling thread. A lock that the other thread holds at that moment would
// stay locked in the child for good, and 300 forks make it likely to hit such a moment.
TEST(memory, a_child_frees_the_buffers_that_another_thread_of_its_parent_was_freeing) {
  ozr::test::in_new_process([] {
    std::atomic<bool> done{false};
    std::jthread other([&] {
      while (!done) ozr_serv_free_buffers();
    });
    for (int repeat = 0; repeat < 300 && !testing::Test::HasFailure(); ++repeat) {
      const pid_t child = fork();
      if (child == 0) {
        // A child that hangs on a lock is killed after a minute, so the parent sees a status other
        // than 0 instead of waiting forever.
        alarm(60);
        ozr_serv_free(ozr_serv_malloc(int64_t{8} << 20, 64));
        int32_t blocks;
        ozr_serv_mem_stat(&blocks);
        const bool was_kept = blocks == 1;
        ozr_serv_free_buffers();
        // The child leaves through _exit so that it runs no exit handlers and flushes no output
        // inherited from its parent. It gives 0 only if one block was kept and then none.
        _exit(!was_kept || ozr_serv_mem_stat(&blocks) != 0);
      }
      int status = -1;
      waitpid(child, &status, 0);
      EXPECT_EQ(status, 0);
    }
    // The flag must be set before the thread's destructor joins it, or the join would never end.
    // That is why the loop stops on a failure instead of returning from the middle.
    done = true;
  });
}

#endif

TEST(memory, a_missing_block_is_reported_under_the_routines_name) {
  const ozr_core::captured_output output;
  EXPECT_EQ(ozr_serv_check_ptr_and_warn(&output, "DGEMM"), 0);
  EXPECT_EQ(output.text(), "");
  EXPECT_NE(ozr_serv_check_ptr_and_warn(nullptr, "DGEMM"), 0);
  EXPECT_EQ(output.text(), "DGEMM: not enough memory\n");
}

TEST(memory, copies_refuse_what_does_not_fit) {
  char to[] = "abcdef";
  EXPECT_NE(ozr_serv_memcpy_s(to, 2, "xyz", 3), 0);
  EXPECT_STREQ(to, "abcdef");
  EXPECT_EQ(ozr_serv_memcpy_s(to, 3, "xyz", 3), 0);
  // The first five bytes of "xyzdef" move up by one, which gives "xxyzde". A plain copy from the
  // front would smear the x over the rest.
  EXPECT_EQ(ozr_serv_memmove_s(to + 1, 5, to, 5), 0);  // overlapping
  EXPECT_STREQ(to, "xxyzde");
}

TEST(lock, keeps_threads_apart) {
  constexpr int rounds = 20'000;
  int32_t word = 0;
  int64_t counter = 0;
  {
    // The inner scope joins all threads before the counter is read. The counter is a plain
    // integer, so an increment lost between threads would leave it below 320000.
    std::vector<std::jthread> threads;
    for (int t = 0; t < 16; ++t)
      threads.emplace_back([&] {
        for (int i = 0; i < rounds; ++i) {
          ozr_serv_lock(&word);
          ++counter;
          ozr_serv_unlock(&word);
        }
      });
  }
  EXPECT_EQ(counter, 16 * rounds);
  EXPECT_EQ(word, 0);
}

TEST(shares, cover_every_item_once_with_the_longer_ones_first) {
  for (const int64_t items : {0, 1, 7, 8, 100})
    for (const int64_t parts : {1, 3, 8})
      for (const int64_t block : {1, 12}) {
        int64_t next = 0, previous = std::numeric_limits<int64_t>::max();
        for (int64_t part = 0; part < parts; ++part) {
          int64_t count = -1;
          const int64_t first = block == 1 ? ozr_serv_divbythreads(&part, &parts, &items, &count)
                                           : ozr_serv_divbythreadsnb(&part, &parts, &items, &block, &count);
          EXPECT_EQ(first, next);
          EXPECT_LE(count, previous);
          // A count may break the block size only where the items end. With 100 items, 3 parts and
          // blocks of 12, shares of 36, 36 and 28 pass, since 72 + 28 = 100.
          EXPECT_TRUE(count % block == 0 || first + count == items);
          next = first + count;
          previous = count;
        }
        EXPECT_EQ(next, items);
      }
}

// Rounding to nearest would turn 2^24 + 1 into the float 2^24, one too small for a size. The next
// float up is 16777218, while a double holds the value exactly; for doubles the same happens at
// 2^53 + 1.
TEST(numbers, sizes_never_shrink_on_their_way_into_a_floating_point_number) {
  struct {
    int64_t value;
    float as_float;
    double as_double;
  } const cases[] = {{0, 0, 0},
                     {100, 100, 100},
                     {16'777'217, 16'777'218, 16'777'217},
                     {(int64_t{1} << 53) + 1, 0x1.000002p53f, 0x1.0000000000001p53},
                     {std::numeric_limits<int64_t>::max(), 0x1p63f, 0x1p63}};
  for (const auto& c : cases) {
    EXPECT_EQ(ozr_serv_int2f_ceil(&c.value), c.as_float) << c.value;
    EXPECT_EQ(ozr_serv_int2d_ceil(&c.value), c.as_double) << c.value;
  }
}

TEST(letters, are_equal_without_regard_to_case_and_nothing_else_is) {
  EXPECT_TRUE(ozr_serv_lsame("n", "N", 1, 1));
  EXPECT_TRUE(ozr_serv_lsame("N", "n", 1, 1));
  EXPECT_FALSE(ozr_serv_lsame("N", "T", 1, 1));
  EXPECT_FALSE(ozr_serv_lsame("@", "`", 1, 1));  // these differ in the same bit as letters do
}

TEST(environment, a_variable_that_does_not_fit_counts_as_absent) {
  char value[8] = "before";
  setenv("OZR_TEST_VARIABLE", "1234567", 1);
  EXPECT_EQ(ozr_serv_getenv("OZR_TEST_VARIABLE", value, 8), 7);
  EXPECT_STREQ(value, "1234567");
  // Seven characters need eight bytes with their terminator. In a buffer of seven the value is not
  // cut short: the text is emptied and the length is 0, as for a variable that is not set.
  EXPECT_EQ(ozr_serv_getenv("OZR_TEST_VARIABLE", value, 7), 0);
  EXPECT_STREQ(value, "");
  unsetenv("OZR_TEST_VARIABLE");
  EXPECT_EQ(ozr_serv_getenv("OZR_TEST_VARIABLE", value, 8), 0);
}

TEST(reproducibility, holds_the_mode_and_refuses_branches_that_it_lacks) {
  EXPECT_EQ(ozr_serv_cbwr_get(1), 1);
  EXPECT_NE(ozr_serv_cbwr_set(9), 0);
  EXPECT_EQ(ozr_serv_cbwr_get(-1), 1);
  EXPECT_EQ(ozr_serv_cbwr_set(0x10002), 0);
  // Asked with 1, the core leaves out the upper bit of 0x10002 and gives 2; asked with -1, it
  // gives the whole mode.
  EXPECT_EQ(ozr_serv_cbwr_get(1), 2);
  EXPECT_EQ(ozr_serv_cbwr_get(-1), 0x10002);
  // The mode belongs to the process, and this test itself expects to start from 1, so it is put
  // back.
  EXPECT_EQ(ozr_serv_cbwr_set(1), 0);
}

TEST(handlers, of_the_caller_take_the_place_of_the_default) {
  // The variable is static because a lambda that captures nothing is needed to become a plain
  // function pointer.
  static int64_t reported;
  EXPECT_EQ(ozr_serv_set_xerbla_interface(
                [](const char*, const int64_t* position, int64_t) { reported = *position; }),
            nullptr);
  const int64_t position = 3;
  ozr_serv_xerbla("DPOTRF", &position, 6);
  EXPECT_EQ(reported, 3);
  // Setting a handler gives back the one before it, and null brings the default back for later
  // tests.
  EXPECT_NE(ozr_serv_set_xerbla_interface(nullptr), nullptr);

  const int32_t thread = 0;
  const int64_t per_cent = 40;
  const auto report = [&] {
    return ozr_serv_progress(&thread, reinterpret_cast<const int32_t*>(&per_cent), "x", 1);
  };
  EXPECT_EQ(report(), 0);
  ozr_serv_set_progress_interface(
      [](const int32_t*, const int32_t* done, const char*, int64_t) { return *done; });
  EXPECT_EQ(report(), 40);
  ozr_serv_set_progress_interface(nullptr);
}

int32_t format(char* text, uint64_t room, uint64_t limit, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int32_t length = ozr_serv_vsnprintf_s(text, room, limit, format, arguments);
  va_end(arguments);
  return length;
}

TEST(text, is_formatted_within_its_bounds_and_printed_from_the_catalogue) {
  char text[8];
  EXPECT_EQ(ozr_serv_sprintf_s(text, 7, "?%x", 20), 3);
  EXPECT_STREQ(text, "?14");
  // The room of 7 leaves out the terminator, so seven characters and a zero fill the array, and
  // the result is the full length of 16. The formatter tested below counts the terminator in its
  // room of 8.
  EXPECT_EQ(ozr_serv_sprintf_s(text, 7, "%s", "longer than that"), 16);
  EXPECT_STREQ(text, "longer ");
  constexpr uint64_t no_limit = UINT64_MAX;
  // Adding one for the terminator to this room would wrap to 0, yet the text must still be
  // written.
  EXPECT_EQ(ozr_serv_sprintf_s(text, no_limit, "%d", 14), 2);
  EXPECT_STREQ(text, "14");
  for (const auto& [limit, expected] :
       {std::pair(uint64_t{3}, "ano"), {7, "another"}, {no_limit, "another"}}) {
    EXPECT_EQ(format(text, sizeof text, limit, "another %s", "text"), 12);
    EXPECT_STREQ(text, expected);
  }

  const ozr_core::captured_output output;
  ozr_serv_print(1, 772, 1, "_lost");
  // The 2 is not printed; it matches the number of values that follow it.
  ozr_serv_format_print(0, "%d-%s\n", 2, 5, "five");
  EXPECT_EQ(output.text(), "vector math: the module of its kernels lacks _lost\n5-five\n");
}

}  // namespace
