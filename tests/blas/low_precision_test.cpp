// Products of 16- and 8-bit matrices.
#include <algorithm>
#include <bit>

#include "tests/blas/entries.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;

// C is m by n, A is m by k and B is k by n, each after its transposition. With k = 0 the product
// vanishes and just the term in beta, and offsets where there are any, remain.
struct sizes {
  std::int64_t m, n, k;
};
// Small, with nothing to add up, empty, of several tiles in each direction, and cut among threads.
constexpr sizes problems[] = {{3, 4, 5}, {4, 3, 0}, {0, 3, 4}, {1, 300, 400}, {300, 1, 400}, {203, 101, 307}};

// The same matrix in the elements that a routine takes.
template <class Element>
std::vector<Element> stored(const matrix<double>& from) {
  // Places between the columns keep 99, an ordinary number in each element type, so reading one as
  // an element would change the sums.
  std::vector<Element> to(from.values.size(), 99);
  for (std::size_t i = 0; i < to.size(); ++i) {
    const double value = from.values[i];
    // Converting NaN to an integer type is undefined, so it must not reach the cast below.
    if (std::isnan(value)) continue;  // between the columns
    if constexpr (std::is_same_v<Element, ozr_bf16>) {
      // A bf16 is the upper half of a float: 3 is 0x40400000 and becomes 0x4040. Cutting off the
      // lower half is exact for whole numbers of up to 8 significant bits.
      to[i] = static_cast<ozr_bf16>(std::bit_cast<std::uint32_t>(static_cast<float>(value)) >> 16);
    } else {
      to[i] = static_cast<Element>(value);
    }
  }
  return to;
}

TEST(Bf16Product, AgreesWithTheSumsWrittenOut) {
  for (const sizes s : problems) {
    const matrix<double> a = whole_matrix<double>(s.m, s.k, 1), b = whole_matrix<double>(s.k, s.n, 2);
    for (const char* letters : {"Nn", "tN", "nC", "TT"}) {
      // The operands are stored already transposed, so that the routine's own transposition leads
      // back to a and b, and one expected result serves all letters.
      const matrix<double> stored_a = op(letters[0], a), stored_b = op(letters[1], b);
      const auto elements_a = stored<ozr_bf16>(stored_a), elements_b = stored<ozr_bf16>(stored_b);
      for (const double beta : {0.0, -2.0}) {
        matrix<double> expected = whole_matrix<double>(s.m, s.n, 3);
        // With beta 0 the old content must not be read, and NaN would show it if it were.
        matrix<float> old(s.m, s.n, not_a_number<float>());
        // This has to come before add_product, which replaces the starting values in expected by
        // the result.
        if (beta != 0) old.for_each([&](auto i, auto j, float& element) { element = expected(i, j); });
        add_product(3.0, a, b, beta, expected);
        for (const int budget : budgets) {
          SCOPED_TRACE(testing::Message()
                       << letters << " " << s.m << " " << s.n << " " << s.k << ", budget " << budget);
          const budget_scope scope(budget);
          // Each budget starts from the same old content, as the call overwrites c.
          matrix<float> c = old;
          call(ozr_blas_gemm_bf16bf16f32, letters[0], letters[1], s.m, s.n, s.k, 3.f, elements_a.data(),
               stored_a.ld, elements_b.data(), stored_b.ld, static_cast<float>(beta), c.data(), c.ld);
          c.for_each([&](auto i, auto j, float& element) { ASSERT_EQ(element, expected(i, j)); });
        }
      }
    }
  }
}

std::int32_t rounded(double value) {
  // NaN turns into the least integer. Other values round with halves away from zero, 2.5 to 3 and
  // -2.5 to -3, and are clamped before the cast, which is undefined outside the range.
  if (std::isnan(value)) return std::numeric_limits<std::int32_t>::min();
  return static_cast<std::int32_t>(std::clamp(std::round(value), -2147483648.0, 2147483647.0));
}

// The offset of B has the type of A's elements, which is why it can be negative even where B is
// unsigned.
template <class A, class B>
using integer_product = void(const char*, const char*, const char*, const std::int64_t*, const std::int64_t*,
                             const std::int64_t*, const float*, const A*, const std::int64_t*, const A*,
                             const B*, const std::int64_t*, const A*, const float*, std::int32_t*,
                             const std::int64_t*, const std::int32_t*);

template <class A, class B>
void check_integers(integer_product<A, B>* product) {
  constexpr A ao = 3, bo = -2;
  const float nan = not_a_number<float>();
  for (const sizes s : problems) {
    matrix<double> a = whole_matrix<double>(s.m, s.k, 1), b = whole_matrix<double>(s.k, s.n, 2);
    // The cast to an unsigned element needs values that aren't negative, so B moves up by 4 before
    // anything is derived from it.
    if (std::is_unsigned_v<B>) b.for_each([](auto, auto, double& element) { element += 4; });
    matrix<double> shifted_a = a, shifted_b = b, sums(s.m, s.n);
    // The offsets are added to the elements, and the expected sums come from the shifted matrices
    // while the routine gets the unshifted ones.
    shifted_a.for_each([](auto, auto, double& element) { element += ao; });
    shifted_b.for_each([](auto, auto, double& element) { element += bo; });
    add_product(1.0, shifted_a, shifted_b, 0.0, sums);
    const std::vector<std::int32_t> old(s.m * s.n, 5);
    const struct {
      const char* letters;  // trans of A and B, kind of C's offset
      // The fractions leave results between whole numbers, NaN must end as the least integer, and
      // 1e9 takes any sum of 3 or more past 2147483647.
      float alpha, beta;
    } forms[] = {{"NNF", 1, 0},   {"tnc", 0.5, 1}, {"NCr", -1.5, 0.25},
                 {"TTC", nan, 1}, {"nTR", 1, nan}, {"NNf", 1e9, 0}};
    for (const auto& [letters, alpha, beta] : forms) {
      const matrix<double> stored_a = op(letters[0], a), stored_b = op(letters[1], b);
      const auto elements_a = stored<A>(stored_a);
      const auto elements_b = stored<B>(stored_b);
      // Clearing this bit turns a small letter into its capital, 'f' into 'F'.
      const char kind = letters[2] & ~0x20;
      // Kind F has one offset for the whole of C, kind C one for each row and kind R one for each
      // column.
      std::vector<std::int32_t> offsets(kind == 'F' ? 1 : kind == 'C' ? s.m : s.n), expected(s.m * s.n);
      for (std::size_t i = 0; i < offsets.size(); ++i) offsets[i] = static_cast<std::int32_t>(7 * i) - 20;
      for (std::int64_t j = 0; j < s.n; ++j) {
        for (std::int64_t i = 0; i < s.m; ++i) {
          const std::int32_t offset = offsets[kind == 'F' ? 0 : kind == 'C' ? i : j];
          // Rounding happens once, after all terms are added. With alpha -1.5, a sum of 3, beta
          // 0.25 and offset -20 that is -4.5 + 1.25 - 20 = -23.25, which gives -23.
          expected[i + j * s.m] = rounded(alpha * sums(i, j) + beta * 5 + offset);
        }
      }
      for (const int version : {1, 2}) {
        const ozr_core::tuned_answer kernel_version("integer kernel version", version);
        for (const int budget : budgets) {
          const budget_scope scope(budget);
          std::vector<std::int32_t> c = old;
          // The leading dimension of C must be at least 1, even for the problem in which m is 0.
          call(product, letters[0], letters[1], letters[2], s.m, s.n, s.k, alpha, elements_a.data(),
               stored_a.ld, ao, elements_b.data(), stored_b.ld, bo, beta, c.data(),
               std::max<std::int64_t>(s.m, 1), offsets.data());
          ASSERT_EQ(c, expected) << letters << " " << s.m << " " << s.n << " " << s.k << ", budget " << budget
                                 << ", version " << version;
        }
      }
    }
  }
}

TEST(IntegerProduct, AgreesWithTheSumsWrittenOut) {
  check_integers<std::int16_t, std::int16_t>(ozr_blas_gemm_s16s16s32);
  check_integers<std::int8_t, std::uint8_t>(ozr_blas_gemm_s8u8s32);
}

// The greatest sums that the elements and offsets allow, brought back into range by alpha.
TEST(IntegerProduct, SumsOfExtremesStayExact) {
  constexpr std::int64_t k = 1001;
  const std::vector<std::int16_t> wide(k, -32768);
  const std::vector<std::int8_t> least(k, -128);
  const std::vector<std::uint8_t> most(k, 255);
  for (const int version : {1, 2}) {
    const ozr_core::tuned_answer kernel_version("integer kernel version", version);
    std::int32_t c = 0;
    call(ozr_blas_gemm_s16s16s32, 'T', 'N', 'F', 1, 1, k, 1.f / 4096, wide.data(), k, std::int16_t{-32768},
         wide.data(), k, std::int16_t{-32768}, 0.f, &c, 1, 1);
    // Each term is (-32768 - 32768)^2 = 2^32, so the sum needs far more than 32 bits. Divided by
    // 4096 it is 1001 * 2^20, which fits, and the offset adds 1.
    EXPECT_EQ(c, k * (1 << 20) + 1);
    call(ozr_blas_gemm_s8u8s32, 'T', 'N', 'F', 1, 1, k, 1.f, least.data(), k, std::int8_t{-128}, most.data(),
         k, std::int8_t{127}, 0.f, &c, 1, -1);
    // Each term is (-128 - 128) * (255 + 127) = -256 * 382. Beta is 0, so the result of the call
    // before doesn't count.
    EXPECT_EQ(c, -256 * 382 * k - 1);
  }
}

TEST(IntegerProduct, WithoutMemoryTheResultIsTheSame) {
  const ozr_core::tuned_answer kernel_version("integer kernel version", 1);
  const ozr_core::captured_output warnings;
  const std::vector<std::int16_t> a = {1, 2, 3, 4, 5, 6}, b = {1, -1, 2, 0, 1, 3};
  for_each_refused_allocation([&] {
    std::vector<std::int32_t> c = {10, 20, 30, 40};
    call(ozr_blas_gemm_s16s16s32, 'N', 'N', 'R', 2, 2, 3, 1.f, a.data(), 2, std::int16_t{0}, b.data(), 3,
         std::int16_t{0}, 1.f, c.data(), 2, std::vector<std::int32_t>{100, 200}.data());
    // The first element is 1 * 1 + 3 * -1 + 5 * 2 = 8, plus the old 10 and the column offset 100,
    // which makes 118.
    EXPECT_EQ(c, (std::vector<std::int32_t>{118, 130, 248, 262}));
  });
  // The lack of memory changes no number but must not go unmentioned: the warning names the
  // routine.
  EXPECT_NE(warnings.text().find("GEMM_S16S16S32"), std::string::npos);
}

}  // namespace
