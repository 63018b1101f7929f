// Batches give what the single routines give, one call after the other.
#include <array>

#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;

template <class T>
class Batch : public testing::Test {};
TYPED_TEST_SUITE(Batch, all_types);

// A value for each group, as callers pass it in 64 or in 32 bits.
class integers {
 public:
  // Both widths are kept side by side, so that `in` can hand out a pointer without converting. The
  // pointer is good as long as this object lives.
  integers(std::initializer_list<std::int64_t> values)
      : wide_(values), narrow_(values.begin(), values.end()) {}
  // The pointer carries no type, so the routine has to be given the same `narrow` to read it
  // correctly.
  const void* in(int narrow) const {
    return narrow ? static_cast<const void*>(narrow_.data()) : wide_.data();
  }
  std::int64_t operator[](std::int64_t i) const { return wide_[i]; }

 private:
  std::vector<std::int64_t> wide_;
  std::vector<std::int32_t> narrow_;
};

// Six operations in five groups. Two are empty: they take no operands, and nobody looks at their options.
const integers group_count = {5}, group_size = {2, 0, 1, -1, 3};
// The group of each operation, written out from `group_size`: two of group 0, one of group 2,
// three of group 4. The sizes 0 and -1 add none. Whoever changes one must change the other.
constexpr std::int64_t group_of[] = {0, 0, 2, 4, 4, 4}, operations = std::size(group_of);

// Makes one matrix for each operation, each from its own seed. The tests start their operands at
// seeds 1, 10 and 20, so six in a row never meet the seeds of the next operand.
template <class T>
std::vector<matrix<T>> matrices(std::int64_t rows, std::int64_t columns, unsigned seed) {
  std::vector<matrix<T>> result;
  for (unsigned i = 0; i < operations; ++i) result.push_back(whole_matrix<T>(rows, columns, seed + i));
  return result;
}

// Operations 3 and 4 share their output, where the second must find the result of the first.
template <class T>
std::vector<T*> addresses(std::vector<matrix<T>>& operands, bool shared = false) {
  // The pointers lead into `operands`, which must outlive them. When shared, matrix 4 is not
  // addressed at all and must keep its first values.
  std::vector<T*> result;
  for (auto& operand : operands) result.push_back(operand.data());
  if (shared) result[4] = result[3];
  return result;
}

template <class T>
void expect_equal(const std::vector<matrix<T>>& actual, const std::vector<matrix<T>>& expected) {
  // All matrices are compared, also the unaddressed one, so that a write to the wrong operand
  // shows.
  for (std::size_t i = 0; i < actual.size(); ++i) {
    EXPECT_TRUE(close(actual[i].values, expected[i].values, 0)) << "operation " << i;
  }
}

// One factor for each group. The sevens belong to the empty groups 1 and 3 and would spoil the
// result if they were applied.
template <class T>
std::vector<T> scalars(T first) {
  return {first, T(7), T(1), T(7), T(2)};
}

TYPED_TEST(Batch, SumsOfVectors) {
  using T = TypeParam;
  // The nines belong to the empty groups. Group 2 runs backwards through x and group 4 through y.
  // The longest reach is that of y in group 0, with 1 + 4 * 2 = 9 of the 12 elements.
  const integers n = {5, 9, 3, 9, 4}, incx = {1, 9, -2, 9, 1}, incy = {2, 9, 1, 9, -1};
  const std::vector<T> alpha = scalars(make<T>(2, 1));
  auto x = matrices<T>(12, 1, 1);
  const auto start = matrices<T>(12, 1, 10);
  for (const int narrow : {0, 1}) {
    // Both sides start afresh for each width, and the addresses are taken only after the copies
    // are made.
    auto y = start, expected = start;
    const auto from = addresses(x), to = addresses(y, true), single = addresses(expected, true);
    entries<T>::axpy_batch(n.in(narrow), alpha.data(), from.data(), incx.in(narrow), to.data(),
                           incy.in(narrow), group_count.in(narrow), group_size.in(narrow), narrow);
    for (std::int64_t i = 0; i < operations; ++i) {
      const std::int64_t g = group_of[i];
      call(entries<T>::axpy, n[g], alpha[g], from[i], incx[g], single[i], incy[g]);
    }
    expect_equal(y, expected);
  }
  auto strided = start[0], expected = strided;  // all into the same elements
  // The pieces of x begin at elements 0, 4 and 8. The stride of y is 0, so each sum adds to
  // elements 0, 2 and 4 of the same vector.
  call(entries<T>::axpy_batch_strided, 3, alpha[0], x[0].data(), 1, 4, strided.data(), 2, 0, 3);
  for (int i = 0; i < 3; ++i) call(entries<T>::axpy, 3, alpha[0], x[0].data() + 4 * i, 1, expected.data(), 2);
  EXPECT_TRUE(close(strided.values, expected.values, 0));
}

// With one column everywhere the products go another way.
TYPED_TEST(Batch, Products) {
  using T = TypeParam;
  const std::vector<T> alpha = scalars(make<T>(2, 1)), beta = scalars(make<T>(-1, 1));
  // The question marks are no valid options and stand at the empty groups, as do the leading
  // dimensions of 0 below. The other letters mix upper and lower case.
  const char transa[] = "N?t?T", transb[] = "nNNNN";
  const std::int64_t size = 12;
  auto a = matrices<T>(size, size, 1), b = matrices<T>(size, size, 10);
  const integers ld = {a[0].ld, 0, a[0].ld, 0, a[0].ld};
  const auto start = matrices<T>(size, size, 20);
  std::vector<std::remove_const_t<decltype(entries<T>::gemm_batch)>> routines = {entries<T>::gemm_batch};
  if constexpr (ozr::is_complex<T>) routines.push_back(entries<T>::gemm3m_batch);
  for (const auto routine : routines) {
    // The second set gives every group a single column.
    for (const integers& n : {integers{3, 7, 1, 7, 9}, integers{1, 1, 1, 1, 1}}) {
      const integers m = {9, 7, 5, 7, 2}, k = {4, 7, 12, 7, 3};
      for (const int narrow : {0, 1}) {
        auto c = start, expected = start;
        const auto left = addresses(a), right = addresses(b), to = addresses(c, true),
                   single = addresses(expected, true);
        routine(transa, transb, m.in(narrow), n.in(narrow), k.in(narrow), alpha.data(), left.data(),
                ld.in(narrow), right.data(), ld.in(narrow), beta.data(), to.data(), ld.in(narrow),
                group_count.in(narrow), group_size.in(narrow), narrow);
        // The order counts here: group 4 has a beta of 2, so operation 4 doubles what operation 3
        // left in the shared output before adding its own product.
        for (std::int64_t i = 0; i < operations; ++i) {
          const std::int64_t g = group_of[i];
          call(entries<T>::gemm, transa[g], transb[g], m[g], n[g], k[g], alpha[g], left[i], ld[g], right[i],
               ld[g], beta[g], single[i], ld[g]);
        }
        expect_equal(c, expected);
      }
    }
  }
  // For the counts -1 and 0 the loop of single calls does nothing, so the batch must leave c as it
  // was.
  for (const std::int64_t count : {-1, 0, 1, 3}) {  // one A for all
    // Both outputs are made outside the loop over n, so the products with three columns build on
    // the results of those with one.
    auto c = start[0], expected = c;
    for (const std::int64_t n : {1, 3}) {
      // A has stride 0. B moves on by three columns and C by four, so with n = 3 the third product
      // writes columns 8 to 10 of the 12.
      call(entries<T>::gemm_batch_strided, 'N', 'N', 4, n, 5, alpha[0], a[0].data(), ld[0], 0, b[0].data(),
           ld[0], 3 * ld[0], beta[0], c.data(), ld[0], 4 * ld[0], count);
      for (std::int64_t i = 0; i < count; ++i) {
        call(entries<T>::gemm, 'N', 'N', 4, n, 5, alpha[0], a[0].data(), ld[0], b[0].data() + i * 3 * ld[0],
             ld[0], beta[0], expected.data() + i * 4 * ld[0], ld[0]);
      }
    }
    EXPECT_TRUE(close(c.values, expected.values, 0)) << count << " products";
  }
}

TYPED_TEST(Batch, TriangularSolves) {
  using T = TypeParam;
  const std::vector<T> alpha = scalars(T(3));
  // All triangles are taken as unit ones, so the solves do not divide by the diagonal elements of
  // these matrices.
  const char side[] = "L?r?R", uplo[] = "LLuLl", trans[] = "N?T?c", diag[] = "UUUUu";
  auto a = matrices<T>(12, 12, 1);
  // The triangle's order is m on the left and n on the right, here 9, 6 and 4 for the groups in
  // use, which fits the 12 by 12 matrices.
  const integers m = {9, 7, 5, 7, 2}, n = {3, 7, 6, 7, 4}, ld = {a[0].ld, 0, a[0].ld, 0, a[0].ld};
  const auto start = matrices<T>(12, 12, 20);
  for (const int narrow : {0, 1}) {
    auto b = start, expected = start;
    const auto triangles = addresses(a), to = addresses(b, true), single = addresses(expected, true);
    entries<T>::trsm_batch(side, uplo, trans, diag, m.in(narrow), n.in(narrow), alpha.data(),
                           triangles.data(), ld.in(narrow), to.data(), ld.in(narrow), group_count.in(narrow),
                           group_size.in(narrow), narrow);
    // Operation 4 solves for what operation 3 left in the shared output, so the single calls must
    // keep this order.
    for (std::int64_t i = 0; i < operations; ++i) {
      const std::int64_t g = group_of[i];
      call(entries<T>::trsm, side[g], uplo[g], trans[g], diag[g], m[g], n[g], alpha[g], triangles[i], ld[g],
           single[i], ld[g]);
    }
    expect_equal(b, expected);
  }
  for (const std::int64_t count : {0, 1, 3}) {
    auto b = start[0], expected = b;
    // A stride of 4 * ld + 4 goes four columns on and four rows down, from one diagonal block to
    // the next. Three triangles of order 4 thus fill the diagonal of the 12 by 12 matrix exactly,
    // while the right-hand sides begin at columns 0, 4 and 8.
    call(entries<T>::trsm_batch_strided, 'L', 'U', 'N', 'U', 4, 3, alpha[0], a[0].data(), ld[0],
         4 * ld[0] + 4, b.data(), ld[0], 4 * ld[0], count);
    for (std::int64_t i = 0; i < count; ++i) {
      call(entries<T>::trsm_direct, 'L', 'U', 'N', 'U', 4, 3, alpha[0], a[0].data() + i * (4 * ld[0] + 4),
           ld[0], expected.data() + i * 4 * ld[0], ld[0]);
    }
    EXPECT_TRUE(close(b.values, expected.values, 0)) << count << " solves";
  }
}

}  // namespace
