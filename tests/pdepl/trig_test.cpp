// The core's trigonometric transforms against their defining sums.
#include <gtest/gtest.h>

#include "tests/pdepl/grid_problem.h"
#include "tests/support/failures.h"
#include "tests/support/numbers.h"

namespace ozr::test {
namespace {

// Binds the single or double precision entry points for T at compile time. Prepare fills a handle,
// an integer array and a real array, and both transforms take these three back, so a test must
// pass the same ones on to them.
template <class T>
struct Trig : testing::Test {
  static constexpr auto real_count = for_type<T>(ozr_pdett_s_real_count, ozr_pdett_d_real_count);
  static constexpr auto prepare = for_type<T>(ozr_pdett_s_prepare, ozr_pdett_d_prepare);
  static constexpr auto forward =
      for_type<T>(ozr_pdett_s_forward_trig_transform, ozr_pdett_d_forward_trig_transform);
  static constexpr auto backward =
      for_type<T>(ozr_pdett_s_backward_trig_transform, ozr_pdett_d_backward_trig_transform);

  // Status starts at a value other than 0, and later rounds of the loop find the 9 of the round
  // before, so a 0 after prepare was written by prepare.
  int64_t handle = -1, status = -1;
  int64_t integers[20] = {};
};
using RealTypes = testing::Types<float, double>;
TYPED_TEST_SUITE(Trig, RealTypes);

// Places that the transform doesn't use keep what they hold.
template <class T>
std::vector<T> backward_sums(int kind, int64_t n, const std::vector<T>& modes) {
  // The flags also serve as numbers in the loop bounds: sine runs over 1 to n - 1, cosine over 0
  // to n, and the staggered cosine over 0 to n - 1.
  const bool sine = kind == OZR_PDETT_SINE, cosine = kind == OZR_PDETT_COSINE;
  std::vector<T> values = modes;
  for (int64_t i = sine; i < n + cosine; ++i) {
    long double sum = 0;
    for (int64_t k = sine; k < n + cosine; ++k) {
      // The angle is reduced in whole numbers before pi comes in, since 4n steps of pi / 2n make a
      // full turn. With n = 4 and k = i = 3, the staggered kind has 7 * 3 = 21, which leaves 5 of
      // 16 and thus 5 pi / 8. Large products so lose no digits.
      const double angle = (2 * k + !(sine || cosine)) * i % (4 * n) * std::numbers::pi / (2 * n);
      // The cosine counts its first and last modes, k = 0 and k = n, by half.
      sum += modes[k] * (sine ? std::sin(angle) : std::cos(angle)) * (cosine && k % n == 0 ? 0.5 : 1);
    }
    values[i] = sum;
  }
  return values;
}

TYPED_TEST(Trig, EveryKindAndLengthGivesItsSumsAndTakesThemBack) {
  using T = TypeParam;
  for (const int kind : {OZR_PDETT_SINE, OZR_PDETT_COSINE, OZR_PDETT_STAGGERED_COSINE})
    for (const int64_t n : {1, 2, 3, 4, 8, 15, 17, 24, 38, 100, 143, 224, 257, 512}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", length " << n);
      // The reals start at an odd place, and one more follows them.
      std::vector<T> reals(this->real_count(kind, n) + 2, 7);
      this->prepare(kind, n, &this->handle, this->integers, &reals[1], &this->status);
      ASSERT_EQ(this->status, 0);
      // The last real still holds its 7 if prepare stayed within real_count numbers.
      EXPECT_EQ(reals.back(), 7);

      // Cosine uses n + 1 places, so the last of these n + 2 belongs to no kind and must come back
      // unchanged.
      std::vector<T> modes = random_numbers<T>(n + 2, n);
      // A sine doesn't use places 0 and n. If it read them, the NaN would spread into its results.
      if (kind == OZR_PDETT_SINE) modes[0] = modes[n] = not_a_number<T>();
      std::vector<T> line = modes;
      // Transforms that succeed leave the status alone, so this 9 must still be there after both.
      this->status = 9;
      this->backward(line.data(), &this->handle, this->integers, &reals[1], &this->status);
      EXPECT_TRUE(close(line, backward_sums(kind, n, modes), tolerance<T>(n)));
      // Backward gives the plain sums and forward must return the modes themselves, so all of the
      // scaling belongs to forward.
      this->forward(line.data(), &this->handle, this->integers, &reals[1], &this->status);
      EXPECT_TRUE(close(line, modes, tolerance<T>(4)));
      EXPECT_EQ(this->status, 9);
    }
}

TYPED_TEST(Trig, WhatCannotBePreparedSaysSoAndTransformsNothing) {
  std::vector<TypeParam> reals(this->real_count(OZR_PDETT_SINE, 211)), line{1, 2, 3};
  // Kinds 0 and 6 fail at length 4, kinds 1 and 2 at lengths below 1, kinds 4 and 5 at length 7,
  // and kind 3 at a length that no longer fits 64 bits when doubled.
  const std::pair<int, int64_t> invalid[] = {{0, 4}, {6, 4}, {1, 0}, {2, -1}, {4, 7}, {5, 7}, {3, INT64_MAX}};
  for (const auto& [kind, length] : invalid) {
    EXPECT_EQ(this->real_count(kind, length), -1);
    this->prepare(kind, length, &this->handle, this->integers, reals.data(), &this->status);
    // Putting the status back to 0 makes each round prove that its own call wrote the 1.
    EXPECT_EQ(std::exchange(this->status, 0), 1);
  }
  // With nothing but failed preparations behind it, forward reports 1 and leaves the line as it
  // was.
  this->forward(line.data(), &this->handle, this->integers, reals.data(), &this->status);
  EXPECT_EQ(this->status, 1);
  EXPECT_EQ(line, (std::vector<TypeParam>{1, 2, 3}));

  const ozr_core::allocation_watch watch(1);
  this->prepare(OZR_PDETT_SINE, 211, &this->handle, this->integers, reals.data(), &this->status);
  EXPECT_EQ(this->status, 2);
  // The same call succeeds after the failure, so a failed attempt doesn't stand in the way of the
  // next.
  this->prepare(OZR_PDETT_SINE, 211, &this->handle, this->integers, reals.data(), &this->status);
  EXPECT_EQ(this->status, 0);
  // Even the prepared transform keeps no block that the watch counts.
  EXPECT_EQ(watch.live_blocks(), 0);
}

}  // namespace
}  // namespace ozr::test
