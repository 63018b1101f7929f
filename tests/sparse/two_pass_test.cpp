/*
 * Tests how the two-pass helpers count and divide rows. One test gives run_two_pass a counting
 * callback whose total doesn't fit the index type, and checks the status and the number of passes.
 * The other lets share_result_rows divide rows among parts and counts the visits to each row.
 */
#include "src/sparse/two_pass.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <vector>

namespace {

using namespace ozr::sparse;

// The row starts of a result with more entries than they can count would overflow.
TEST(TwoPass, RefusesMoreEntriesThanRowStartsCount) {
  line_arrays<std::int32_t, float> arrays;
  int passes = 0;
  const auto count = [&](std::int64_t, const ozr::range& rows,
                         const sparse_result<float, std::int32_t>& result) {
    ++passes;
    // The count of a row goes one place past it. Two rows of 2^30 make 2^31, one more than int32_t
    // holds.
    std::fill_n(result.row_start + rows.begin + 1, rows.size(), std::int32_t{1} << 30);
  };
  EXPECT_EQ(run_two_pass(decode_stage(OZR_SPARSE_WHOLE, false), 1, 2, 0, 1, arrays, count),
            status::no_memory);
  EXPECT_EQ(passes, 1);
}

// Whether the caller does it all, calls others soon, or late.
TEST(TwoPass, SharesEveryRowOnce) {
  using namespace std::chrono_literals;
  for (const std::int64_t rows : {0, 1, 7, 300, 5000}) {
    for (const std::int64_t parts : {1, 3, 8}) {
      for (const std::int64_t costly_from : {std::int64_t{0}, rows / 2, rows}) {
        std::vector<std::atomic<int>> visits(rows);
        std::vector<std::int64_t> reached(parts);
        share_result_rows(parts, rows, [&](std::int64_t part, const ozr::range& own) {
          // The ranges of a part come in ascending order.
          EXPECT_LE(reached[part], own.begin);
          reached[part] = own.end;
          for (std::int64_t row = own.begin; row < own.end; ++row) ++visits[row];
          // Spinning makes ranges that end past costly_from slow. At costly_from = rows none is.
          for (const auto start = std::chrono::steady_clock::now();
               own.end > costly_from && std::chrono::steady_clock::now() - start < 10us;) {
          }
        });
        EXPECT_EQ(std::ranges::count_if(visits, [](int count) { return count == 1; }), rows)
            << rows << " rows, " << parts << " parts";
      }
    }
  }
}

}  // namespace
