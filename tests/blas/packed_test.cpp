// Products with packed operands.
#include <memory>

#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;

// The result is m by n and k is the length summed over. Sizing, packing and multiplying have to be
// given the same three numbers.
struct sizes {
  std::int64_t m, n, k;
};
// The last three have a dimension of 0, for which sizing and packing are still called.
constexpr sizes problems[] = {{40, 30, 50}, {3, 5, 1}, {4, 3, 0}, {0, 3, 4}, {3, 0, 4}};

using get_size_function = decltype(ozr_blas_dgemm_pack_get_size);

// A buffer of exactly the size that the library asks for. Callers' buffers start anywhere, so this one does.
class buffer {
 public:
  // The size depends on which operand the identifier names. It counts bytes, and start is added so
  // that the full size remains behind the address that data() returns.
  buffer(get_size_function* get_size, char identifier, sizes s)
      : memory_(new char[call(get_size, identifier, s.m, s.n, s.k) + start]) {}
  void* data() const { return memory_.get() + start; }

 private:
  // 40 is a multiple of 8 but not of 16, so from an allocation aligned to 16 bytes data() is
  // aligned to no more than 8.
  static constexpr std::int64_t start = 40;
  std::unique_ptr<char[]> memory_;
};

// Packs A and B once and multiplies them in each combination of packed and ordinary operands,
// comparing with the written-out product.
template <class T, class Pack, class Compute>
void check(get_size_function* get_size, Pack* pack, Compute* compute) {
  for (const sizes& s : problems) {
    for (const char* letters : {"Nn", "tN", "nC", "TT"}) {
      SCOPED_TRACE(testing::Message() << letters << " " << s.m << " " << s.n << " " << s.k);
      const matrix<T> a = whole_matrix<T>(s.m, s.k, 1), b = whole_matrix<T>(s.k, s.n, 2);
      const matrix<T> stored_a = op(letters[0], a), stored_b = op(letters[1], b);
      const buffer packed_a(get_size, 'A', s), packed_b(get_size, 'b', s);
      // The factor goes in while packing, and the later product takes no alpha of its own. A
      // packed A thus carries 3 and a packed B carries -2.
      call(pack, 'A', letters[0], s.m, s.n, s.k, T(3), stored_a.data(), stored_a.ld, packed_a.data());
      call(pack, 'b', letters[1], s.m, s.n, s.k, T(-2), stored_b.data(), stored_b.ld, packed_b.data());

      const std::int64_t* const none = nullptr;  // nobody reads the leading dimension of a packed operand
      // The leading dimensions are pointers so that they can be null, and the operands are untyped
      // because packed and ordinary ones share the same parameter.
      const struct {
        char transa, transb;
        const void* a;
        const std::int64_t* lda;
        const void* b;
        const std::int64_t* ldb;
        // What the packed operands have brought in: 3 * -2 = -6 if both are packed, 1 if neither
        // is.
        T factor;
      } products[] = {
          {'P', letters[1], packed_a.data(), none, stored_b.data(), &stored_b.ld, 3},
          {letters[0], 'p', stored_a.data(), &stored_a.ld, packed_b.data(), none, -2},
          {'p', 'P', packed_a.data(), none, packed_b.data(), none, -6},
          {letters[0], letters[1], stored_a.data(), &stored_a.ld, stored_b.data(), &stored_b.ld, 1}};
      for (const auto& p : products) {
        // Each packed operand serves six calls, two products with three values of beta, so compute
        // must leave it unchanged.
        for (const T beta : {T(0), T(1), T(2)}) {
          // NaN as the old content shows whether beta 0 really keeps C from being read.
          matrix<T> c = beta == 0 ? matrix<T>(s.m, s.n, not_a_number<T>()) : whole_matrix<T>(s.m, s.n, 3);
          matrix<T> expected = c;
          add_product(p.factor, a, b, beta, expected);
          call(compute, p.transa, p.transb, s.m, s.n, s.k, p.a, p.lda, p.b, p.ldb, beta, c.data(), c.ld);
          ASSERT_TRUE(close(c.values, expected.values, 0)) << p.transa << p.transb << ", beta " << beta;
        }
      }
    }
  }
}

TEST(Packed, OneCopyServesManyProducts) {
  check<float>(ozr_blas_sgemm_pack_get_size, ozr_blas_sgemm_pack, ozr_blas_sgemm_compute);
  check<double>(ozr_blas_dgemm_pack_get_size, ozr_blas_dgemm_pack, ozr_blas_dgemm_compute);
}

// With the same operands run(trans of A, a, trans of B, b) has to give the same result for each combination
// of packed and ordinary ones. The elements of A and B are small numbers, as their bits.
template <class A, class B, class Pack, class Run>
void check_low_precision(get_size_function* get_size, Pack* pack, sizes s, const Run& run) {
  std::vector<A> a(s.m * s.k);
  std::vector<B> b(s.n * s.k);
  // 0x3f80 is 1 as a bf16, and 32 is a quarter in its 7 fraction bits, so A runs through 1, 1.25,
  // 1.5, 1.75 and 2. Integer types get 0 to 4.
  for (std::size_t i = 0; i < a.size(); ++i)
    a[i] = static_cast<A>(std::is_same_v<A, ozr_bf16> ? 0x3f80 + i % 5 * 32 : i % 5);
  // Here a step of 16 is an eighth, which gives 1 to 1.75. The cycle of 7 against 5 keeps the two
  // patterns from running alike.
  for (std::size_t i = 0; i < b.size(); ++i)
    b[i] = static_cast<B>(std::is_same_v<B, ozr_bf16> ? 0x3f80 + i % 7 * 16 : i % 7);
  // The product of ordinary operands is the measure for the other three, so this shows agreement
  // between the forms and not that the sums themselves are right.
  const auto expected = run('N', a.data(), 'T', b.data());
  const buffer packed_a(get_size, 'A', s), packed_b(get_size, 'B', s);
  // No factor is given here: these routines take alpha with the product, unlike those for float
  // and double.
  call(pack, 'A', 'N', s.m, s.n, s.k, static_cast<const void*>(a.data()), s.m, packed_a.data());
  call(pack, 'B', 'T', s.m, s.n, s.k, static_cast<const void*>(b.data()), s.n, packed_b.data());
  EXPECT_EQ(run('P', packed_a.data(), 'T', b.data()), expected);
  EXPECT_EQ(run('N', a.data(), 'P', packed_b.data()), expected);
  EXPECT_EQ(run('p', packed_a.data(), 'p', packed_b.data()), expected);
}

template <class A, class B, class Pack, class Compute>
void check_integers(get_size_function* get_size, Pack* pack, Compute* compute) {
  // Both offsets have the type of A's elements, also when B has another type.
  constexpr A ao = -3, bo = 2;
  for (const sizes& s : problems) {
    for (const char offsetc : {'F', 'C', 'R'}) {
      // Long enough for each kind of offset, be it one, m or n of them, and never empty.
      std::vector<std::int32_t> co(s.m + s.n + 1);
      for (std::size_t i = 0; i < co.size(); ++i) co[i] = static_cast<std::int32_t>(i);
      check_low_precision<A, B>(get_size, pack, s,
                                [&](char transa, const void* a, char transb, const void* b) {
                                  // Half of an odd sum lies between two integers, so packed and
                                  // ordinary operands also have to agree on the rounding.
                                  const float alpha = 0.5, beta = 3;
                                  // Each call starts from a new C full of 7s; otherwise the
                                  // results of one combination would enter the next through beta.
                                  std::vector<std::int32_t> c(s.m * s.n, 7);
                                  // The routine takes its arguments by address, so alpha, beta and
                                  // the offsets need to be named variables.
                                  compute(&transa, &transb, &offsetc, &s.m, &s.n, &s.k, &alpha, a, &s.m, &ao,
                                          b, &s.n, &bo, &beta, c.data(), &s.m, co.data());
                                  return c;
                                });
    }
  }
}

TEST(Packed, Alpha0ReadsNoOperand) {
  const std::int64_t n = 9;
  // 0x7fc0 is a NaN as a bf16. Multiplying it by 0 would give NaN again, so any use of an operand
  // spoils C.
  const std::vector<ozr_bf16> nans(n * n, 0x7fc0);
  std::vector<char> packed(ozr_blas_gemm_bf16bf16f32_pack_get_size("A", &n, &n, &n));
  call(ozr_blas_gemm_bf16bf16f32_pack, 'A', 'N', n, n, n, nans.data(), n, packed.data());
  std::vector<float> c(n * n, 7);
  call(ozr_blas_gemm_bf16bf16f32_compute, 'P', 'N', n, n, n, 0.f, packed.data(), n, nans.data(), n, 2.f,
       c.data(), n);
  // What remains is beta times the old content, 2 * 7 = 14.
  EXPECT_EQ(c, std::vector<float>(n * n, 14));
}

TEST(Packed, LowPrecisionGivesTheSameAsWithoutPacking) {
  check_integers<std::int16_t, std::int16_t>(ozr_blas_gemm_s16s16s32_pack_get_size,
                                             ozr_blas_gemm_s16s16s32_pack, ozr_blas_gemm_s16s16s32_compute);
  check_integers<std::int8_t, std::uint8_t>(ozr_blas_gemm_s8u8s32_pack_get_size, ozr_blas_gemm_s8u8s32_pack,
                                            ozr_blas_gemm_s8u8s32_compute);
  // The bf16 product has no offsets for its operands or for C, so it needs neither the loop over
  // kinds nor the integer helper.
  for (const sizes& s : problems) {
    check_low_precision<ozr_bf16, ozr_bf16>(
        ozr_blas_gemm_bf16bf16f32_pack_get_size, ozr_blas_gemm_bf16bf16f32_pack, s,
        [&](char transa, const void* a, char transb, const void* b) {
          const float alpha = 0.5, beta = 3;
          std::vector<float> c(s.m * s.n, 7);
          ozr_blas_gemm_bf16bf16f32_compute(&transa, &transb, &s.m, &s.n, &s.k, &alpha, a, &s.m, b, &s.n,
                                            &beta, c.data(), &s.m);
          return c;
        });
  }
}

}  // namespace
