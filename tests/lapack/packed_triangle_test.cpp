// Blocks of a triangle on their way into packed storage and out of it.
#include "tests/lapack/entries.h"

namespace {

using namespace ozr::test;

template <class T>
class PackedTriangle : public testing::Test {};
TYPED_TEST_SUITE(PackedTriangle, all_types);

struct block {
  std::int64_t i, j, rows, columns;  // from 1, in a matrix of order 60
};
constexpr std::int64_t order = 60;
// Whole, across the diagonal, inside the triangle with several tiles, touching it in one corner, and empty.
constexpr block upper_blocks[] = {
    {1, 1, 60, 60}, {10, 12, 30, 49}, {1, 31, 30, 30}, {5, 29, 25, 32}, {3, 3, 0, 5}};

TYPED_TEST(PackedTriangle, BlocksComeAndGoInEveryOrientation) {
  using T = TypeParam;
  const matrix<T> full = random_matrix<T>(order, order, 1);
  for (const char uplo : {'u', 'L'}) {
    for (const block& upper : upper_blocks) {
      const block b = uplo == 'u' ? upper : block{upper.j, upper.i, upper.columns, upper.rows};
      for (const char trans : {'N', 't', 'C'}) {
        SCOPED_TRACE(testing::Message() << uplo << trans << " " << b.rows << " by " << b.columns << " at "
                                        << b.i << ", " << b.j);
        // What the block has of the triangle, in the places of packed storage and in the caller's array.
        std::vector<T> packed(order * (order + 1) / 2, not_a_number<T>()), expected = packed;
        matrix<T> a = trans == 'N' ? matrix<T>(b.rows, b.columns) : matrix<T>(b.columns, b.rows), back = a;
        a.for_each([](auto, auto, T& element) { element = not_a_number<T>(); });
        back = a;
        std::size_t place = 0;
        for (std::int64_t c = 1; c <= order; ++c) {
          for (std::int64_t r = uplo == 'u' ? 1 : c; r <= (uplo == 'u' ? c : order); ++r, ++place) {
            if (r < b.i || r >= b.i + b.rows || c < b.j || c >= b.j + b.columns) continue;
            const T value = expected[place] = full(r - 1, c - 1);
            if (trans == 'N') {
              a(r - b.i, c - b.j) = value;
            } else {
              a(c - b.j, r - b.i) = trans == 'C' ? ozr::conjugate(value) : value;
            }
          }
        }
        std::int64_t info = -1;
        call(entries<T>::tppack, uplo, trans, order, packed.data(), b.i, b.j, b.rows, b.columns, a.data(),
             a.ld, &info);
        EXPECT_EQ(info, 0);
        EXPECT_TRUE(close(packed, expected, 0));
        call(entries<T>::tpunpack, uplo, trans, order, packed.data(), b.i, b.j, b.rows, b.columns,
             back.data(), back.ld, &info);
        EXPECT_EQ(info, 0);
        EXPECT_TRUE(close(back.values, a.values, 0));
      }
    }
  }
}

TEST(PackedTriangleEntry, ChecksItsArguments) {
  struct {
    char uplo, trans;
    std::int64_t n, i, j, rows, columns, lda, info;
  } const calls[] = {
      {'x', 'N', -1, 1, 1, 1, 1, 1, -1}, {'U', 'x', 5, 1, 1, 1, 1, 1, -2},  {'U', 'N', -1, 1, 1, 1, 1, 1, -3},
      {'U', 'N', 0, 1, 1, 0, 0, 1, -5},  {'U', 'N', 5, 6, 5, 1, 1, 1, -5},  {'U', 'N', 5, 3, 2, 1, 1, 1, -6},
      {'L', 'N', 5, 2, 3, 1, 1, 1, -6},  {'L', 'N', 5, 3, 3, 1, 1, 1, 0},   {'U', 'N', 5, 2, 2, 5, 1, 9, -7},
      {'U', 'N', 5, 2, 2, 1, 5, 9, -8},  {'U', 'N', 5, 1, 1, 4, 2, 3, -10}, {'U', 'T', 5, 1, 1, 2, 4, 2, -10},
  };
  double packed[15] = {}, a[64] = {};
  for (const auto& c : calls) {
    std::int64_t info = 1;
    call(ozr_lapack_dtppack, c.uplo, c.trans, c.n, packed, c.i, c.j, c.rows, c.columns, a, c.lda, &info);
    EXPECT_EQ(info, c.info);
  }
}

}  // namespace
