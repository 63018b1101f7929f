// The figures that a call prints at message level 1.
#include <gtest/gtest.h>

#include <regex>

#include "platform/core/test_hooks.h"
#include "tests/support/door.h"

namespace ozr::test {
namespace {

// Runs calls through a door and compares what they print with regular expressions or, for matrices
// that can't be solved, with a fixed ending. The first test takes one door through a full run, a
// solution with the factors kept from it and a silent run, so these calls must stay in order. The
// second spoils one thing in a fresh door for each case and expects an error code and a reason.
// Message level 0 must silence the text but leave the result of the call as it is.
TEST(CallReport, TellsTheSameFiguresOnEveryRoad) {
  // One full supernode of order 4.
  typed_matrix<double> full(2, 4);
  // Gives 4 entries on the diagonal and 6 below it, the 10 expected in the report. Each 8
  // outweighs the three ones of its row, so the matrix is positive definite and no pivot needs
  // replacing.
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j <= i; ++j) full.set(i, j, i == j ? 8 : 1);
  const std::string seconds = "\\d+\\.\\d{7} sec \n";
  // A number in braces is a repetition count for the blank before it. "Unknowns" with 31 blanks
  // and "Total time" with 29 both put their colon behind 39 characters.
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
      // The pattern must match the whole output, so a line too many fails like a missing one. The
      // progress block alone may be absent.
      EXPECT_TRUE(std::regex_match(output.text(), std::regex(expected))) << output.text();
    };
    prints(OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE, 1, analysis + progress + factorisation + solve + end);
    prints(OZR_TEMBRIX_SOLVE, 1, solve + end);
    prints(OZR_TEMBRIX_FACTORISE_SOLVE, 0, "");
  }
}

TEST(CallReport, TellsInALineWhyACallIsRefused) {
  using wide_door = door<double, std::int64_t>;
  const auto grid = typed_matrix<double>::grid(11, 3, 2);
  const struct {
    int phase;
    void (*spoil)(wide_door&);
    const char* reason;
  } cases[] = {
      {11, [](auto& d) { d.type = 2; }, "ja: row 2 has column 1, below the diagonal: .*"},
      {11, [](auto& d) { d.control[OZR_TEMBRIX_ZERO_BASED] = 1; }, "ia begins with 1, not with 0: .*"},
      {11, [](auto& d) { d.ja[0] = 7; }, "ja: row 1 has column 7, .*"},
      {11, [](auto& d) { d.ia[2] = 1; }, "ia: row 2 ends before it begins"},
      {11, [](auto& d) { d.type = 3; }, "type: there is no 3"},
      {44, [](auto&) {}, "phase: there is no 44"},
      {33, [](auto&) {}, "handle: nothing has been analysed for it"},
      {13, [](auto& d) { d.factor_number = 2; }, "factor_number isn't between 1 and factors_kept"},
      {11, [](auto& d) { d.control[OZR_TEMBRIX_SCHUR] = 1, d.perm = {}; }, "perm is null, .*"},
      {12, [](auto& d) { d.a = {}; }, "a is null"},
      {13, [](auto& d) { d.nrhs = 1, d.b = {}; }, "b is null"},
  };
  for (const auto& c : cases) {
    for (const int level : {0, 1}) {
      wide_door d(grid);
      c.spoil(d);
      d.message_level = level;
      const ozr_core::captured_output output;
      EXPECT_EQ(d.call(c.phase), OZR_TEMBRIX_WRONG_CALL) << c.reason;
      // A dot matches no line end, which keeps each reason to a single line. The empty pattern for
      // level 0 accepts only empty output.
      EXPECT_TRUE(
          std::regex_match(output.text(), std::regex(level ? std::string("Error: ") + c.reason + "\n" : "")))
          << c.reason << ": " << output.text();
    }
  }
  // Order 1 is enough to reach each failure: in the last case 0 x = 1 has no solution.
  const struct {
    int type;
    double element;
    int error;
    const char* reason;
  } matrices[] = {
      {2, -1, OZR_TEMBRIX_SINGULAR, "The matrix isn't positive definite\n"},
      {11, not_a_number<double>(), OZR_TEMBRIX_NOT_A_NUMBER, "a has an element that is no number\n"},
      {11, 0, OZR_TEMBRIX_NOT_ACCURATE, "perhaps the matrix is singular, or nearly so\n"}};
  for (const auto& m : matrices) {
    typed_matrix<double> one(m.type, 1);
    one.set(0, 0, m.element);
    wide_door d(one);
    d.message_level = d.control[OZR_TEMBRIX_NAN_TEST] = 1;
    const ozr_core::captured_output output;
    EXPECT_EQ(d.solve({1}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), m.error);
    EXPECT_TRUE(output.text().ends_with(m.reason)) << output.text();
  }
}

}  // namespace
}  // namespace ozr::test
