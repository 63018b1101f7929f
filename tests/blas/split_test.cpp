/*
 * Checks the arithmetic that decides how work is cut, without running any product. product_grid
 * turns a shape, a number of pieces and an estimated time into rows and columns of blocks,
 * slice_of_lines gives the range of one slice, and the two pieces_for functions choose how many
 * pieces are worth having. Ranges are half open, so the end of one slice is the beginning of the
 * next.
 */
#include "src/blas/split.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using namespace ozr::blas;

TEST(Split, GridsCoverTheResultOnce) {
  for (const std::int64_t m : {1, 7, 300}) {
    for (const std::int64_t n : {1, 50, 301}) {
      for (std::int64_t pieces = 1; pieces <= 17; ++pieces) {
        const grid blocks = product_grid(m, n, pieces, ozr::work_time(1000));
        ASSERT_LE(blocks.size(), pieces);
        // There is one counter for each element of the result. A gap between blocks would leave a
        // 0 and an overlap would make a 2, so all ones means an exact cover.
        std::vector<int> visits(m * n);
        for (std::int64_t block = 0; block < blocks.size(); ++block) {
          const ozr::range rows = blocks.rows_of(block, m), columns = blocks.columns_of(block, n);
          for (std::int64_t j = columns.begin; j < columns.end; ++j) {
            for (std::int64_t i = rows.begin; i < rows.end; ++i) ++visits[i + j * m];
          }
        }
        EXPECT_EQ(visits, std::vector<int>(m * n, 1)) << m << " by " << n << " in " << pieces;
      }
    }
  }
}

TEST(Split, GridsFollowTheShape) {
  const auto expect = [](std::int64_t m, std::int64_t n, std::int64_t k, std::int64_t pieces, grid expected) {
    const grid blocks = product_grid(m, n, pieces, ozr::fastest_product_time<double>(m * n * k));
    EXPECT_EQ(blocks.rows, expected.rows) << m << " by " << n;
    EXPECT_EQ(blocks.columns, expected.columns) << m << " by " << n;
  };
  expect(1000, 1000, 1000, 4, {2, 2});
  expect(4000, 50, 1000, 8, {8, 1});
  expect(50, 4000, 1000, 8, {1, 8});
  expect(1000, 1000, 1000, 7, {1, 7});  // six blocks would leave a thread without work
  expect(400, 80, 10, 4, {1, 4});       // so short that slices of rows would wait for one another
}

TEST(Split, WideSlicesEndBetweenEights) {
  EXPECT_EQ(slice_of_lines(1, 3, 100), (ozr::range{34, 67}));
  // A third of 203 is 67.7, which becomes 72, the next multiple of eight. The slices then end at
  // 72, 144 and 203, and the last one has only 59 lines.
  EXPECT_EQ(slice_of_lines(1, 3, 203), (ozr::range{72, 144}));
  EXPECT_EQ(slice_of_lines(2, 3, 203), (ozr::range{144, 203}));
}

TEST(Split, SmallWorkStaysWhole) {
  using ozr::work_time;
  EXPECT_EQ(pieces_for_work(work_time(2), 8), 1);
  EXPECT_EQ(pieces_for_work(work_time(10), 8), 3);
  EXPECT_EQ(pieces_for_work(work_time(1000), 8), 8);
  // Large work is cut into two pieces per thread, 16 for a budget of 8, but a budget of 1 still
  // gives a single piece.
  EXPECT_EQ(pieces_for_work(work_time(100'000), 8), 16);
  EXPECT_EQ(pieces_for_work(work_time(100'000), 1), 1);
  EXPECT_EQ(pieces_for_lines(7, work_time(1000), 8), 1);
  // The lines limit the number of pieces here: 20 of them make 5 pieces of 4, although the work
  // alone would be enough for 8.
  EXPECT_EQ(pieces_for_lines(20, work_time(1000), 8), 5);
}

}  // namespace
