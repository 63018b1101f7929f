#include "src/sparse/two_pass.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using namespace ozr::sparse;

// The row starts of a result with more entries than they can count would overflow.
TEST(TwoPass, RefusesMoreEntriesThanRowStartsCount) {
  line_arrays<std::int32_t, float> arrays;
  int passes = 0;
  const auto count = [&](std::int64_t, const ozr::range& rows,
                         const sparse_result<float, std::int32_t>& result) {
    ++passes;
    std::fill_n(result.row_start + rows.begin + 1, rows.size(), std::int32_t{1} << 30);
  };
  EXPECT_EQ(run_two_pass(decode_stage(OZR_SPARSE_WHOLE, false), 1, 2, 0, 1, arrays, count),
            status::no_memory);
  EXPECT_EQ(passes, 1);
}

}  // namespace
