// Products of a sparse matrix with vectors and dense matrices, without an analysis.
#include <functional>

#include "tests/sparse/readings.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::conjugate;
using ozr::is_complex;
using ozr::operation;

constexpr std::int32_t operations[] = {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSED, OZR_SPARSE_CONJ_TRANSPOSED};

template <class T>
std::vector<T> nans(std::int64_t count) {
  return std::vector<T>(count, not_a_number<T>());
}

// Hermitian matrices have a real diagonal.
template <class T>
dense<T> square_matrix(std::int64_t n, unsigned seed) {
  dense<T> model = random_matrix<T>(n, n, 6, seed);
  for (std::int64_t i = 0; i < n; ++i) model(i, i) = std::real(model(i, i));
  return model;
}

template <class Kind>
struct Products : testing::Test {};
TYPED_TEST_SUITE(Products, all_kinds);

TYPED_TEST(Products, EqualDenseOnesWhateverTheFormAndTheDescriptor) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr std::int64_t n = 12;
  const dense<T> model = square_matrix<T>(n, 5);
  const std::vector<T> x = whole_numbers<T>(n, 1), old = whole_numbers<T>(n, 2);
  const T alpha = make<T>(2, -1), beta = make<T>(3, 1);
  for (const form& how : all_forms()) {
    const held_matrix<T, I> matrix(model, how);
    for (const ozr_sparse_descriptor& read : all_descriptors()) {
      const dense<T> a = read_as(model, read, how.block_size);
      for (const std::int32_t op : operations) {
        SCOPED_TRACE(testing::Message() << how << ", type " << read.type << ", fill " << read.fill
                                        << ", diagonal " << read.diagonal << ", operation " << op);
        if (how.format == storage_format::coo && read.type > OZR_SPARSE_DIAGONAL) continue;
        const dense<T> op_a = a.under(operation{op});
        std::vector<T> y = nans<T>(n);
        ASSERT_EQ(call::mv(op, alpha, matrix, read, x.data(), T{}, y.data()), 0);
        const std::vector<T> product = multiply(alpha, op_a, column(x), T{}, column(y)).elements;
        ASSERT_EQ(y, product);
        y = old;
        ASSERT_EQ(call::mv(op, alpha, matrix, read, x.data(), beta, y.data()), 0);
        ASSERT_EQ(y, multiply(alpha, op_a, column(x), beta, column(old)).elements);

        y = nans<T>(n);
        T d = not_a_number<T>();
        const bool odd_blocks =
            how.format == storage_format::bsr && (how.layout == OZR_SPARSE_COLUMN_MAJOR) != (how.base == 1);
        ASSERT_EQ(call::dotmv(op, alpha, matrix, read, x.data(), T{}, y.data(), &d), odd_blocks ? 6 : 0);
        if (odd_blocks) continue;
        ASSERT_EQ(y, product);
        T sum{};
        for (std::int64_t i = 0; i < n; ++i) sum += conjugate(x[i]) * y[i];
        ASSERT_EQ(d, sum);
      }
    }
  }
}

}  // namespace
