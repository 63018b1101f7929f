// The sizes by which pivots are judged.
#include <gtest/gtest.h>

#include <cmath>
#include <ranges>
#include <vector>

#include "src/tembrix/door/line_sizes.h"
#include "tests/support/matrix.h"

namespace ozr::tembrix::door {
namespace {

// Checks the short way to the line sizes against the general one, for a whole matrix and for its
// upper triangle. Each value off the diagonal is a random share of the smaller of its two diagonal
// elements, so the diagonal leads and both ways must agree. One huge value then breaks this, and
// the short way must decline by returning false.
TEST(LineSizes, AreThoseOfTheDiagonalWhereItLeads) {
  constexpr std::int64_t n = 60;
  for (const bool whole : {true, false}) {
    const auto rows = pattern<std::int64_t>::collect(n, n, 4 * n, [&](std::int64_t i, const auto& add) {
      for (const std::int64_t j : {i, i * 7 % n, i * 11 % n, (i + 1) % n})
        if (whole || j >= i) add(j);
    });
    const std::vector<double> random = test::random_numbers<double>(rows.entries() + n, 1);
    const auto diagonal = [&](std::int64_t i) { return std::ldexp(1.5, static_cast<int>(1020 * random[i])); };
    std::vector<double> values(rows.entries());
    for (std::int64_t i = 0; i < n; ++i)
      for (std::int64_t k = rows.row_start[i]; k < rows.row_start[i + 1]; ++k)
        values[k] = rows.col_index[k] == i
                        ? diagonal(i)
                        : random[n + k] * std::min(diagonal(i), diagonal(rows.col_index[k]));

    const sparse_matrix<double, std::int64_t> matrix{rows, values.data(), whole, 1};
    std::vector<std::int16_t> expected(2 * n), size(2 * n), largest(2 * n);
    find_line_sizes(
        n, matrix, std::views::iota(0), [] {}, expected.data(), largest.data());
    EXPECT_TRUE(find_sizes_by_diagonal(matrix, size.data(), largest.data()));
    EXPECT_EQ(size, expected);

    // For random numbers up to 1 the diagonal ends at 1.5 * 2^1020, about 1.7e307, so 1e308
    // exceeds it and is still finite.
    values[rows.row_start[n / 2] + 1] = 1e308;
    EXPECT_FALSE(find_sizes_by_diagonal(matrix, size.data(), largest.data()));
  }
}

}  // namespace
}  // namespace ozr::tembrix::door
