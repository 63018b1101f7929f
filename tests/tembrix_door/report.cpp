// The figures that a call prints at message level 1.
#include <gtest/gtest.h>

#include <regex>

#include "platform/core/test_hooks.h"
#include "tests/support/door.h"

namespace ozr::test {
namespace {

TEST(CallReport, TellsTheSameFiguresOnEveryRoad) {
  // One full supernode of order 4.
  typed_matrix<double> full(2, 4);
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j <= i; ++j) full.set(i, j, i == j ? 8 : 1);
  const std::string seconds = "\\d+\\.\\d{7} sec \n";
  const std::string analysis =
                        "Analysis time {26}: " + seconds +
                        "Unknowns {31}: 4\nEntries of the matrix {18}: 10\nEntries of the factor {18}: 10\n"
                        "Supernodes {29}: 1\nTembrix FLOPS {22}: 21\n",
                    factorisation =
                        "Numerical factorization time {11}: " + seconds + "Pivots replaced {24}: 0\n",
                    solve = "Forward and Backward substitution time : " + seconds +
                            "Backward error {25}: \\d\\.\\de[-+]\\d+\n",
                    end = "Total time {29}: " + seconds + "Peak memory of the process {13}: \\d+\\.\\d MB\n",
                    progress = "(Progress.*\n( *\\d+ %\n)+)?";
  for (const bool out_of_core : {false, true}) {
    door<double, std::int64_t> d(full);
    d.control[OZR_TEMBRIX_OUT_OF_CORE] = out_of_core ? 2 : 0;
    const auto prints = [&](int phase, int level, const std::string& expected) {
      d.message_level = level;
      const ozr_core::captured_output output;
      EXPECT_TRUE(d.solves(full, 1, phase));
      EXPECT_TRUE(std::regex_match(output.text(), std::regex(expected))) << output.text();
    };
    prints(OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE, 1, analysis + progress + factorisation + solve + end);
    prints(OZR_TEMBRIX_SOLVE, 1, solve + end);
    prints(OZR_TEMBRIX_FACTORISE_SOLVE, 0, "");
  }
}

}  // namespace
}  // namespace ozr::test
