/*
 * Checks what ozr_serv_print_verbose_info writes for a call: the call with its time and settings,
 * on standard output or in a file. The set-up of the suite captures the first output of the
 * process, since the banner is to come just once, and keeps it for the first test. The other tests
 * capture the output of their own calls.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "platform/core/test_hooks.h"
#include "tests/support/numbers.h"

extern "C" void ozr_serv_print_verbose_info(int interface, const char* call, double seconds);

namespace {

class Verbose : public testing::Test {
 protected:
  // The process prints its banner here, whichever test comes first.
  static void SetUpTestSuite() {
    const ozr_core::captured_output output;
    {
      // The inner block ends before the text is read: the destructors of the threads join them, so
      // all eight calls have printed by then.
      std::vector<std::jthread> threads;
      for (int i = 0; i < 8; ++i) threads.emplace_back(ozr_serv_print_verbose_info, 7, "F(1)", 2.5);
    }
    first_lines = output.text();
  }

  static std::string printed(const char* call, double seconds) {
    const ozr_core::captured_output output;
    ozr_serv_print_verbose_info(0, call, seconds);
    return output.text();
  }

  // What follows the call in its line.
  static std::string settings(double seconds) {
    // sizeof counts the terminating null too: 16 characters and 1 make 17, which also skips the
    // space between the call and the time.
    return printed("F(1)", seconds).substr(sizeof "OZR_VERBOSE F(1)");
  }

  inline static std::string first_lines;
};

TEST_F(Verbose, OneBannerPrecedesTheFirstLinesOfAllThreads) {
  const std::string banner = "OZR_VERBOSE Corvisk(R) OZR 1.0 ";
  EXPECT_EQ(first_lines.substr(0, banner.size()), banner);
  EXPECT_EQ(first_lines.find(banner, 1), std::string::npos);
  EXPECT_NE(first_lines.find("GHz iface7 wvt_thread\nOZR_VERBOSE F(1) 2.50s"), std::string::npos)
      << first_lines;
}

TEST_F(Verbose, TimesTakeTheUnitThatSuits) {
  // A value of exactly one unit still takes the smaller unit: 1 gives 1000.00ms and 1e-3 gives
  // 1000.00us. Negative times print as zero, and nanoseconds have no decimals.
  const struct {
    double seconds;
    const char* text;
  } examples[] = {{0, "0.00s "},       {-1, "0.00s "},    {2.5, "2.50s "},  {1, "1000.00ms "},
                  {0.0015, "1.50ms "}, {2e-6, "2.00us "}, {4.2e-9, "4ns "}, {1e-3, "1000.00us "}};
  for (const auto& [seconds, text] : examples)
    EXPECT_EQ(settings(seconds).rfind(text, 0), 0u) << settings(seconds);
}

TEST_F(Verbose, LineShowsTheSettingsThatCount) {
  const ozr::test::budget_scope budget(4);
  EXPECT_EQ(printed("F(1)", 2),
            "OZR_VERBOSE F(1) 2.00s CNR:OFF Dyn:1 FastMM:1 TID:0  NThr:4,BLAS:1,FFT:1,VML:1,TEMBRIX:1\n");
  const ozr::test::budget_scope sequential(1);
  // 20 is 14 in hexadecimal, which shows after the question mark, and the added 0x10000 shows as
  // STRICT.
  const ozr_core::tuned_answer mode("reproducibility mode", 0x10000 + 20);
  EXPECT_EQ(settings(2), "2.00s CNR:?14,STRICT Dyn:1 FastMM:1 TID:0  NThr:1\n");
}

TEST_F(Verbose, FileTakesTheLinesAndStandardOutputWhereItCant) {
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / ("verbose" + std::to_string(getpid()));
  setenv("OZR_VERBOSE_OUTPUT_FILE", file.c_str(), 1);
  EXPECT_EQ(printed("F(1)", 1), "");
  EXPECT_EQ(printed("F(2)", 1), "");
  std::ifstream lines(file);
  for (const char* call : {"F(1)", "F(2)"}) {
    std::string line;
    std::getline(lines, line);
    EXPECT_EQ(line.rfind(std::string("OZR_VERBOSE ") + call, 0), 0u) << line;
  }
  std::filesystem::remove(file);
  setenv("OZR_VERBOSE_OUTPUT_FILE", "/no/such/folder/file", 1);
  const std::string warning =
      "OZR_VERBOSE WARNING: unable to open output file. Print to STDOUT\nOZR_VERBOSE F(3) ";
  EXPECT_EQ(printed("F(3)", 1).substr(0, warning.size()), warning);
  // The environment is shared by the whole process: left set, the variable would also act on later
  // tests.
  unsetenv("OZR_VERBOSE_OUTPUT_FILE");
}

}  // namespace
