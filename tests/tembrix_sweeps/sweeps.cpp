/*
 * Builds supernodal factors with whole entries, multiplies them out and solves with them, so that
 * solutions can be compared without tolerance. The solves go through a schedule, once as a whole
 * and once stage by stage, while the spill test calls the forward sweep directly and compares two
 * runs over the same range. The other tests check interchanges against results worked out by hand,
 * and small triangles and quotients near the ends of the floating-point range.
 */
#include "src/tembrix/sweeps.h"

#include <gtest/gtest.h>

#include <utility>

#include "src/tembrix/schedules.h"
#include "tests/support/failures.h"
#include "tests/support/supernodal.h"

namespace ozr::test {
namespace {

using namespace tembrix;

template <class Build>
struct Sweeps : watched_memory {};
TYPED_TEST_SUITE(Sweeps, all_builds);

// Overwrites x, the right-hand side on entry, with the result of one stage over all supernodes.
template <class T, class Int>
void solve(const supernodal_factor<T, Int>& factor, int op, int stage, matrix<T>& x) {
  const auto view = factor.view();
  const solve_schedule<T, Int> schedule(view, factor.form, solve_operation(factor.form, op),
                                        solve_ranges::of(stage, false, view.all(), 0, view.all()), {},
                                        x.columns, 1);
  EXPECT_EQ(schedule.run({x.data(), x.ld, x.columns}), 0);
}

// All numbers are whole, so that the solution comes back exactly.
TYPED_TEST(Sweeps, SolveWithAnyValidFactorWholeAndByStages) {
  using T = typename TypeParam::element;
  using Int = typename TypeParam::integer;
  for (const factor_form form : factor_forms<T>()) {
    for (const auto& [block, widest] : {std::pair{1, 4}, {1, 50}, {3, 4}, {variable_blocks, 6}}) {
      const auto factor = supernodal_factor<T, Int>::random(
          supernodal_structure<Int>::random(9, widest, block, widest), form, 5);
      const matrix<T> a = factor.product();
      for (const int code : {0, 1, 2}) {
        for (const int columns : {1, 3, 4}) {
          SCOPED_TRACE(testing::Message() << "kind " << int(form.kind) << " hermitian " << form.hermitian
                                          << " block " << block << " op " << code << " columns " << columns);
          const matrix<T> solution = whole_matrix<T>(a.rows, columns, 7);
          matrix<T> whole(a.rows, columns);
          add_product(T(1), op("NTC"[code], a), solution, T(0), whole);
          matrix<T> staged = whole;
          solve(factor, code, stage::whole, whole);
          EXPECT_TRUE(close(whole.values, solution.values, 0));
          // staged still holds the right-hand side, and each stage works on the result of the one
          // before.
          for (const int part : {stage::forward, stage::diagonal, stage::backward})
            solve(factor, code, part, staged);
          EXPECT_TRUE(close(staged.values, solution.values, 0));
        }
      }
    }
  }
}

// By kernels for blocks, and by plain loops for single rows.
TEST(Sweeps, UpdatesBehindARangeGoToTheSpillTarget) {
  constexpr int columns = 2;
  for (const auto& [block, transposed] : {std::pair{2, false}, {1, false}, {1, true}}) {
    SCOPED_TRACE(testing::Message() << "block " << block << ", transposed " << transposed);
    const auto factor = supernodal_factor<double, int>::random(
        supernodal_structure<int>::random(12, 4, block, 3), {factor_kind::lu}, 1);
    const auto view = factor.view();
    const supernode_range leaves{1, 7};
    const std::int64_t n = view.order(), end = view.rows_of(leaves).end;
    const matrix<double> b = whole_matrix<double>(n, columns, 4);
    matrix<double> direct = b, own = b, spilt(n - end, columns);
    std::vector<double> scratch(columns * n);
    forward(view, factor.form, transposed, leaves, vectors<double>{direct.data(), b.ld, columns},
            scratch.data());
    forward(view, factor.form, transposed, leaves, vectors<double>{own.data(), b.ld, columns}, scratch.data(),
            {end, spilt.data(), end, spilt.ld});
    // Some update must reach the rows from end on, or the comparison below would hold without any
    // spill.
    EXPECT_FALSE(close(own.values, direct.values, 0));
    // The rows behind the range must still be those of b. The spill holds changes with their sign,
    // so adding them gives what the direct run wrote.
    spilt.for_each([&](auto i, auto j, double change) {
      EXPECT_EQ(own(end + i, j), b(end + i, j));
      own(end + i, j) += change;
    });
    EXPECT_TRUE(close(own.values, direct.values, 0));
  }
}

// Pivots count from 1. With {3, 3, 3}, 1 2 3 becomes 3 2 1 and then 3 1 2. Without plain, a
// negative pair is one step that swaps its second row: {-3, -3, 4, 4} swaps rows 2 and 3, then 3
// and 4.
TEST(Sweeps, InterchangesByHand) {
  const struct {
    std::vector<int> pivots;
    bool plain;
    std::vector<double> applied;
  } cases[] = {{{2, 2, 1}, true, {2, 1, 3}},  // the last entry doesn't count
               {{3, 3, 3}, true, {3, 1, 2}},
               {{-3, -3, 4, 4}, false, {1, 3, 4, 2}},
               {{-2, -2}, false, {1, 2}}};
  for (const auto& [pivots, plain, applied] : cases) {
    std::vector<double> x{1, 2, 3, 4};
    x.resize(pivots.size());
    const std::vector<double> before = x;
    interchange(pivots.data(), x.size(), plain, false, vectors<double>{x.data(), 4});
    EXPECT_EQ(x, applied);
    // Undoing takes the swaps in reverse: 3 1 2 goes back over 3 2 1 to 1 2 3, whereas the first
    // order would end at 2 3 1.
    interchange(pivots.data(), x.size(), plain, true, vectors<double>{x.data(), 4});
    EXPECT_EQ(x, before);
  }
}

template <class T>
void solve_triangle_of(real_of<T> size) {
  // The columns are (d, d) and (0, d), so y = (d, 2d) has the solution (1, 1) for each d.
  const T d = make<T>(size, size), a[] = {d, d, T(0), d};
  T y[] = {d, d + d};
  solve_small_triangle(triangle::lower, transpose::no, diagonal::stored, 2, a, 2, y);
  EXPECT_EQ(y[0], T(1)) << size;
  EXPECT_EQ(y[1], T(1)) << size;
}

TEST(Scalars, SmallTrianglesKeepTheRange) {
  // The square of 2^600 overflows and that of 2^-600 becomes 0, and so does the reciprocal of
  // 2^-1070 overflow, though the solution is 1 throughout.
  for (const double size : {0x1p-1070, 0x1p-600, 1.0, 0x1p600, 0x1p1020}) {
    solve_triangle_of<double>(size);
    solve_triangle_of<std::complex<double>>(size);
  }
  for (const float size : {0x1p-145f, 1.f, 0x1p124f}) {
    solve_triangle_of<float>(size);
    solve_triangle_of<std::complex<float>>(size);
  }
}

TEST(Scalars, QuotientsKeepTheRange) {
  using z = std::complex<double>;
  using c = std::complex<float>;
  for (const double size : {0x1p-1060, 0x1p-600, 1.0, 0x1p600, 0x1p1019}) {
    // (-5 + 10i)(3 - 4i) = 25 + 50i, and divided by 9 + 16 = 25 that is 1 + 2i; the common size
    // cancels.
    EXPECT_EQ(divide(z(-5, 10) * size, z(3, 4) * size), z(1, 2)) << size;
  }
  EXPECT_EQ(divide(z(-5, 10) * 0x1p300, z(3, 4) * 0x1p-700), z(1, 2) * 0x1p1000);
  for (const float size : {0x1p-140f, 1.f, 0x1p123f})
    EXPECT_EQ(divide(c(-5, 10) * size, c(3, 4) * size), c(1, 2));
  EXPECT_FALSE(std::isfinite(divide(z(1, 1), z(0, 0)).real()));
}

}  // namespace
}  // namespace ozr::test
