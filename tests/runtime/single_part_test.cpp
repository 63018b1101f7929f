/*
 * Calls exported C functions directly to check how they pass on their work. The two parallel
 * runners must call back once, as part 0 of 1. The two compute functions must find their target
 * through the descriptor, and the matrix copy must respect separate strides for its source and
 * target.
 */
#include <gtest/gtest.h>

#include <complex>
#include <vector>

using complex = std::complex<double>;

extern "C" {
using part_function = std::int64_t(std::int64_t, std::int64_t, void*, void*);
std::int64_t ozr_cfft_do_parallel(part_function*, void*, std::int64_t, void*);
std::int64_t ozr_conv_do_parallel(part_function*, void*, std::int64_t, void*);
double ozr_cfft_compute_1d_c2c_9step_single(void*, int, int, int, int, int, int, int, double);
double ozr_cfft_compute_1d_c2c_9step_double(void*, int, int, int, int, int, int, int, double);
void ozr_trans_ozr_zomatcopy2_par(char, char, std::int64_t, std::int64_t, complex, const complex*,
                                  std::int64_t, std::int64_t, complex*, std::int64_t, std::int64_t);
}

namespace {

TEST(SinglePart, WorkRunsOnceOnTheCallingThread) {
  std::vector<void*> seen;
  for (const auto run : {ozr_cfft_do_parallel, ozr_conv_do_parallel}) {
    const auto work = [](std::int64_t part, std::int64_t parts, void* seen, void* data) {
      static_cast<std::vector<void*>*>(seen)->push_back(data);
      return 100 * part + 10 * parts - 17;
    };
    // With part 0 of 1 the callback returns 0 + 10 - 17 = -7, which must also come back as the
    // runner's own result, though 8 is passed.
    EXPECT_EQ(run(work, &seen, 8, &seen), -7);
  }
  EXPECT_EQ(seen, (std::vector<void*>{&seen, &seen}));
}

TEST(SinglePart, DescriptorsOwnFunctionGetsEveryArgument) {
  const auto compute = [](void* descriptor, int a, int b, int c, int d, int e, int f, int g,
                          double h) -> double {
    // Each number has a weight of its own, so that exchanged arguments show: 1 + 4 + 9 + 16 + 25 +
    // 36 + 49 + 0.5 = 140.5. A descriptor that got lost gives 0.
    return descriptor ? a + 2 * b + 3 * c + 4 * d + 5 * e + 6 * f + 7 * g + h : 0;
  };
  void* table[5] = {};
  // The function is looked up in slot 4 of the table that slot 19 of the descriptor points to.
  table[4] = reinterpret_cast<void*>(+compute);
  void* descriptor[20] = {};
  descriptor[19] = table;
  EXPECT_EQ(ozr_cfft_compute_1d_c2c_9step_single(descriptor, 1, 2, 3, 4, 5, 6, 7, 0.5), 140.5);
  EXPECT_EQ(ozr_cfft_compute_1d_c2c_9step_double(descriptor, 1, 2, 3, 4, 5, 6, 7, 0.5), 140.5);
}

TEST(SinglePart, MatrixCopyTakesBothStridesAndTheComplexScalar) {
  // 2 by 3 with elements 2 apart, copied to its conjugate transpose with elements 3 apart.
  std::vector<complex> a(2 * 2 * 3), b(3 * 3 * 2), expected(b.size());
  for (int j = 0; j < 3; ++j) {
    for (int i = 0; i < 2; ++i) {
      // Columns lie 4 apart here and 9 apart in the target. For i = 1 and j = 2, a[10] = 1 + 2i
      // goes to b[15] as (2 + 3i)(1 - 2i) = 8 - i. The places between stay 0 in both b and
      // expected.
      a[2 * i + 4 * j] = complex(i, j);
      expected[3 * j + 9 * i] = complex(2, 3) * complex(i, -j);
    }
  }
  ozr_trans_ozr_zomatcopy2_par('C', 'C', 2, 3, {2, 3}, a.data(), 4, 2, b.data(), 9, 3);
  EXPECT_EQ(b, expected);
}

}  // namespace
