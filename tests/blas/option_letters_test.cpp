// An option letter that doesn't exist is reported by the routine's name and its place, and nothing else happens.
#include <dlfcn.h>

#include <array>
#include <cctype>
#include <string>
#include <utility>

#include "ozr/trans.h"
#include "platform/core/services.h"
#include "tests/blas/entries.h"

namespace {

// Routines with their types and their options, which are the first arguments:
//
//   s side   u triangle   d diagonal   t transposition; y one that never conjugates, h one that always does
//   p transposition or packed   w which operand is packed   o kind of offset
struct routine {
  const char *types, *name, *options;
};
constexpr routine in_both_widths[] = {
    {"sdcz", "gemv", "t"},   {"sdcz", "gbmv", "t"},   {"sd", "symv", "u"},      {"cz", "hemv", "u"},
    {"sd", "sbmv", "u"},     {"cz", "hpmv", "u"},     {"sd", "syr", "u"},       {"cz", "her2", "u"},
    {"sd", "spr2", "u"},     {"cz", "hpr", "u"},      {"sdcz", "trmv", "utd"},  {"sdcz", "trsv", "utd"},
    {"sdcz", "tbmv", "utd"}, {"sdcz", "tbsv", "utd"}, {"sdcz", "tpmv", "utd"},  {"sdcz", "tpsv", "utd"},
    {"sdcz", "gemm", "tt"},  {"cz", "gemm3m", "tt"},  {"sdcz", "symm", "su"},   {"cz", "hemm", "su"},
    {"sd", "syrk", "ut"},    {"cz", "syrk", "uy"},    {"cz", "herk", "uh"},     {"sd", "syr2k", "ut"},
    {"cz", "syr2k", "uy"},   {"cz", "her2k", "uh"},   {"sdcz", "trmm", "sutd"}, {"sdcz", "trsm", "sutd"},
};
constexpr routine in_one_width[] = {
    {"sdcz", "gemmt", "utt"},
    {"sd", "ptrmm", "sutd"},
    {"sdcz", "gemm_batch", "tt"},
    {"sdcz", "gemm_batch_strided", "tt"},
    {"cz", "gemm3m_batch", "tt"},
    {"sdcz", "trsm_batch", "sutd"},
    {"sdcz", "trsm_batch_strided", "sutd"},
    {"sd", "gemm_pack", "wt"},
    {"sd", "gemm_compute", "pp"},
    {"s", "cgemm", "tt"},  // of a real and a complex matrix
    {"d", "zgemm", "tt"},
    {"g", "emm_bf16bf16f32", "tt"},
    {"g", "emm_s16s16s32", "tto"},
    {"g", "emm_s8u8s32", "tto"},
    {"g", "emm_bf16bf16f32_pack", "wt"},
    {"g", "emm_s8u8s32_pack", "wt"},
    {"g", "emm_bf16bf16f32_compute", "pp"},
    {"g", "emm_s8u8s32_compute", "ppo"},
};

// The first letter exists, the others don't.
std::string letters_of(char option) {
  constexpr std::pair<char, const char*> known[] = {{'s', "LXU"}, {'u', "UXN"}, {'d', "NXL"},
                                                    {'t', "NXR"}, {'y', "TXC"}, {'h', "CXT"},
                                                    {'p', "PXR"}, {'w', "AXN"}, {'o', "FXN"}};
  for (const auto& [code, letters] : known)
    if (code == option) return letters;
  return "";
}

std::vector<std::pair<std::string, std::int64_t>> reports;
void report(const char* name, const std::int64_t* position, std::int64_t length) {
  reports.emplace_back(std::string(name, length), *position);
}

// All arguments go by address. Each has memory of its own, which starts with `size`, whether it is one or not.
void check(const std::string& prefix, const std::string& name, const std::string& options,
           std::int64_t size) {
  SCOPED_TRACE(prefix + name);
  using argument = std::array<std::int64_t, 4>;
  std::array<argument, 18> a;
  a.fill({size});
  for (std::size_t i = 0; i < options.size(); ++i) a[i] = {letters_of(options[i])[0]};
  const auto before = a;

  using any = argument*;
  const auto routine =
      reinterpret_cast<void (*)(any, any, any, any, any, any, any, any, any, any, any, any, any, any, any,
                                any, any, any)>(dlsym(RTLD_DEFAULT, (prefix + name).c_str()));
  ASSERT_TRUE(routine);
  std::string capitals;
  for (const char letter : name) capitals += static_cast<char>(std::toupper(letter));
  for (std::size_t i = 0; i < options.size(); ++i) {
    for (const char wrong : letters_of(options[i]).substr(1)) {
      reports.clear();
      a[i] = {wrong};
      routine(&a[0], &a[1], &a[2], &a[3], &a[4], &a[5], &a[6], &a[7], &a[8], &a[9], &a[10], &a[11], &a[12],
              &a[13], &a[14], &a[15], &a[16], &a[17]);
      a[i] = before[i];
      EXPECT_EQ(a, before);
      ASSERT_EQ(reports.size(), 1) << wrong;
      EXPECT_EQ(reports[0], std::pair(capitals, static_cast<std::int64_t>(i + 1))) << wrong;
    }
  }
}

TEST(OptionLetters, UnknownOnesAreReportedAndChangeNothing) {
  const ozr_xerbla_handler previous = ozr_serv_set_xerbla_interface(report);
  const auto check_all = [](const std::string& prefix, const auto& routines) {
    for (const auto& [types, name, options] : routines)
      for (const char* type = types; *type; ++type)
        for (const int size : {1, 1000}) check(prefix, *type + std::string(name), options, size);
  };
  check_all("ozr_blas_", in_both_widths);
  check_all("ozr_blas_lp64_", in_both_widths);
  check_all("ozr_blas_", in_one_width);
  ozr_serv_set_xerbla_interface(previous);
}

// Routines of the compact format have codes in the place of letters, and copies of matrices take these by value.
TEST(OptionLetters, SoAreUnknownCodes) {
  const ozr_xerbla_handler previous = ozr_serv_set_xerbla_interface(report);
  const double a = 3;
  for (int i = 0; i < 5; ++i) {
    int trsm[] = {101, 141, 121, 111, 131}, gemm[] = {102, 111, 113};
    double b = 6;
    reports.clear();
    trsm[i] = 140;
    ozr_blas_dtrsm_compact(trsm[0], trsm[1], trsm[2], trsm[3], trsm[4], 1, 1, 1, &a, 1, &b, 1, 200, 1);
    std::vector<std::pair<std::string, std::int64_t>> expected = {{"DTRSM_COMPACT", i + 1}};
    if (i < 3) {
      gemm[i] = 110;
      ozr_blas_dgemm_compact(gemm[0], gemm[1], gemm[2], 1, 1, 1, 1, &a, 1, &a, 1, 1, &b, 1, 200, 1);
      expected.emplace_back("DGEMM_COMPACT", i + 1);
    }
    EXPECT_EQ(reports, expected);
    EXPECT_EQ(b, 6);
  }
  double b = 6;
  reports.clear();
  ozr_trans_ozr_domatcopy('X', 'N', 1, 1, 1, &a, 1, &b, 1);
  ozr_trans_ozr_dimatcopy('C', 'X', 1, 1, 2, &b, 1, 1);
  EXPECT_EQ(reports, (decltype(reports){{"DOMATCOPY", 1}, {"DIMATCOPY", 2}}));
  EXPECT_EQ(b, 6);
  ozr_serv_set_xerbla_interface(previous);
}

}  // namespace
