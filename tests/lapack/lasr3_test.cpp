// Sequences of plane rotations.
#include <cmath>
#include <memory>

#include "common/core/lapack.h"
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"

namespace {

using namespace ozr::test;

// Compares the routine for sequences of plane rotations with the same rotations done one at a time
// by plain loops. expect_rotated makes the cosines and sines, turns a copy of a random matrix
// element by element, and then gives the untouched matrix to the routine. The first test goes
// through sides, directions, orders and thread budgets with it. The second takes another kind of
// pivot, whose result is known without a reference loop.
template <class T>
class Lasr3 : public testing::Test {
 protected:
  static constexpr auto lasr3 = [] {
    if constexpr (sizeof(T) == sizeof(double)) {
      return ozr_lapack_dlasr3;
    } else {
      return ozr_lapack_slasr3;
    }
  }();

  static void expect_rotated(char side, char direct, std::int64_t order, std::int64_t lines, std::int64_t k) {
    const bool left = side == 'L';
    // Sequence i keeps its cosines in column 2 i and its sines in column 2 i + 1. Order 1 has no
    // rotation, but still gets one row, so that the leading dimension isn't 0.
    matrix<T> cs(std::max<std::int64_t>(order - 1, 1), 2 * k);
    const std::vector<T> angles = random_numbers<T>(cs.rows * k, 1);
    for (std::int64_t i = 0; i < k; ++i) {
      for (std::int64_t j = 0; j < cs.rows; ++j) {
        // Scatters exact identities among the others: sequence 0 has them at j = 4, 9 and 14,
        // sequence 1 at 3, 8 and 13. A shortcut for c = 1 and s = 0 must not lose the rotations
        // around them.
        const bool identity = (i + j) % 5 == 4;
        cs(j, 2 * i) = identity ? T(1) : std::cos(3 * angles[i * cs.rows + j]);
        cs(j, 2 * i + 1) = identity ? T(0) : std::sin(3 * angles[i * cs.rows + j]);
      }
    }
    matrix<T> a = random_matrix<T>(left ? order : lines, left ? lines : order, 2), expected = a;
    const auto element = [&](std::int64_t row, std::int64_t line) -> T& {
      return left ? expected(row, line) : expected(line, row);
    };
    for (std::int64_t i = 0; i < k; ++i) {
      for (std::int64_t step = 0; step + 1 < order; ++step) {
        // For order 5, 'F' takes the planes 0, 1, 2, 3 and 'B' takes 3, 2, 1, 0. Neighbouring
        // planes share a line, so the order changes the result.
        const std::int64_t j = direct == 'F' ? step : order - 2 - step;
        const T c = cs(j, 2 * i), s = cs(j, 2 * i + 1);
        for (std::int64_t line = 0; line < lines; ++line) {
          // Both are copies, as the first assignment below overwrites what the second still needs.
          const T x = element(j, line), y = element(j + 1, line);
          element(j, line) = c * x + s * y;
          element(j + 1, line) = c * y - s * x;
        }
      }
    }
    // If the routine read its workspace before writing it, NaN would get into the result and the
    // comparison would fail.
    std::vector<T> work(4 * k * k + k * lines, not_a_number<T>());
    call(lasr3, side, 'V', direct, a.rows, a.columns, k, cs.data(), cs.ld, a.data(), a.ld, work.data(),
         static_cast<void*>(nullptr), static_cast<void*>(nullptr));
    EXPECT_TRUE(close(a.values, expected.values, tolerance<T>(order * k, 4)))
        << side << direct << ", order " << order << ", " << lines << " lines, " << k << " sequences";
  }
};
using real_types = testing::Types<float, double>;
TYPED_TEST_SUITE(Lasr3, real_types);

TYPED_TEST(Lasr3, EqualsOneRotationAfterAnother) {
  using T = TypeParam;
  for (const bool multiplied : {false, true}) {
    std::unique_ptr<ozr_core::tuned_answer> always[2];
    if (multiplied) {
      always[0] = std::make_unique<ozr_core::tuned_answer>(ozr::core::routine_name<T>("BDSQR"), 3, 0);
      always[1] = std::make_unique<ozr_core::tuned_answer>(ozr::core::routine_name<T>("STEQR"), 3, 0);
    }
    // Otherwise enough for threads, and too few to multiply the rotations.
    const std::int64_t lines = multiplied ? 13 : 400;
    for (const int budget : multiplied ? std::vector<int>{2, 3, 8} : std::vector<int>{1, 3}) {
      const budget_scope scope(budget);
      for (const char side : {'L', 'R'})
        for (const char direct : {'F', 'B'})
          for (std::int64_t k = 1; k <= 4; ++k)
            for (std::int64_t order = 1; order <= 19; ++order)
              this->expect_rotated(side, direct, order, lines, k);
    }
  }
}

TYPED_TEST(Lasr3, OtherPivotsGoToOneThread) {
  using T = TypeParam;
  constexpr std::int64_t n = 400;
  // With c = 0 and s = 1 the first row becomes exactly the second, which is why the check needs no
  // tolerance. The workspace is null in this call, so this path has to do without one.
  const std::vector<T> cs = {T(0), T(1)};  // swaps the first row and the last one, in a plane of its own
  matrix<T> a = random_matrix<T>(2, n, 1);
  const matrix<T> original = a;
  call(this->lasr3, 'L', 'T', 'F', 2, n, 1, cs.data(), 1, a.data(), a.ld, static_cast<T*>(nullptr),
       static_cast<void*>(nullptr), static_cast<void*>(nullptr));
  for (std::int64_t j = 0; j < n; ++j) EXPECT_EQ(a(0, j), original(1, j));
}

}  // namespace
