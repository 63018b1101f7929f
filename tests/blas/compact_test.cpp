/*
 * Puts five matrices of one shape into the compact format, multiplies or solves with them there,
 * unpacks them and compares with results worked out one matrix at a time. packed converts on the
 * way in when it is made and on the way out in expect; between the two a test hands its data and
 * ld to the routine. Products and TriangularSolves run for each pair of layout and format, and a
 * separate test checks which format is proposed for a processor.
 */
#include "platform/core/test_hooks.h"
#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;

constexpr int by_rows = 101, by_columns = 102;
constexpr std::int64_t count = 5;  // a whole number of packs in no format but that of single matrices

// Matrices of one shape and where they lie packed. By rows a matrix is stored like its transpose by columns.
template <class T>
class packed {
 public:
  packed(int layout, int format, const std::vector<matrix<T>>& all) : layout_(layout), format_(format) {
    for (const auto& one : all) stored_.push_back(layout == by_rows ? op('T', one) : one);
    rows_ = all[0].rows, columns_ = all[0].columns;
    // One more than the stored rows, so that a routine which ignores ld goes wrong. A 5 by 4
    // matrix has ld 6 by columns and 5 by rows.
    ld = stored_[0].rows + 1;
    // Room for 16 matrices and not five, because a last pack that is partly filled still takes its
    // full width.
    data.resize(16 * ld * stored_[0].columns, not_a_number<T>());
    std::vector<const T*> from;
    for (const auto& one : stored_) from.push_back(one.data());
    entries<T>::gepack_compact(layout, rows_, columns_, from.data(), stored_[0].ld, data.data(), ld, format,
                               count);
  }

  void expect(const std::vector<matrix<T>>& expected) {
    std::vector<T*> to;
    // Unpacking overwrites stored_, so the copies of the matrices given to the constructor are
    // gone after this.
    for (auto& one : stored_) to.push_back(one.data());
    entries<T>::geunpack_compact(layout_, rows_, columns_, to.data(), stored_[0].ld, data.data(), ld, format_,
                                 count);
    for (int i = 0; i < count; ++i) {
      const matrix<T> plain = layout_ == by_rows ? op('T', stored_[i]) : stored_[i];
      EXPECT_TRUE(close(plain.values, expected[i].values, 0)) << "matrix " << i;
    }
  }

  std::vector<T> data;
  std::int64_t ld;

 private:
  int layout_, format_;
  std::int64_t rows_, columns_;
  std::vector<matrix<T>> stored_;
};

template <class T>
std::vector<matrix<T>> matrices(std::int64_t rows, std::int64_t columns, unsigned seed) {
  std::vector<matrix<T>> result;
  // Seeds differ within a pack, so that matrices which swap places are noticed. Products uses 1 to
  // 5 for A, 10 to 14 for B and 20 to 24 for C, without overlap.
  for (int i = 0; i < count; ++i) result.push_back(whole_matrix<T>(rows, columns, seed + i));
  return result;
}

template <class T>
class Compact : public testing::Test {
 protected:
  // Calls check(layout, format) for each way to store matrices.
  template <class Check>
  void for_each_form(const Check& check) {
    for (const int layout : {by_rows, by_columns}) {
      for (const int format : {181, 182, 183, 200}) {
        SCOPED_TRACE(testing::Message() << "layout " << layout << ", format " << format);
        check(layout, format);
      }
    }
  }
};
TYPED_TEST_SUITE(Compact, all_types);

TYPED_TEST(Compact, Products) {
  using T = TypeParam;
  const std::int64_t m = 5, n = 7, k = 4;
  const T alpha = make<T>(2, -1);
  this->for_each_form([&](int layout, int format) {
    for (const char* letters : {"NN", "NC", "TN", "CT"}) {
      for (const T beta : {T(0), make<T>(-1, 1)}) {
        const auto code = [](char letter) { return letter == 'N' ? 111 : letter == 'T' ? 112 : 113; };
        const auto a = letters[0] == 'N' ? matrices<T>(m, k, 1) : matrices<T>(k, m, 1);
        const auto b = letters[1] == 'N' ? matrices<T>(k, n, 10) : matrices<T>(n, k, 10);
        // With beta 0 the result starts as NaN, so a routine that reads C cannot give the expected
        // numbers.
        auto c =
            beta == T(0) ? std::vector<matrix<T>>(count, {m, n, not_a_number<T>()}) : matrices<T>(m, n, 20);
        packed<T> left(layout, format, a), right(layout, format, b), result(layout, format, c);
        entries<T>::gemm_compact(layout, code(letters[0]), code(letters[1]), m, n, k, scalar(alpha),
                                 left.data.data(), left.ld, right.data.data(), right.ld, scalar(beta),
                                 result.data.data(), result.ld, format, count);
        // c turns into the expected result here, which is why result was packed from it before.
        for (int i = 0; i < count; ++i)
          add_product(alpha, op(letters[0], a[i]), op(letters[1], b[i]), beta, c[i]);
        result.expect(c);
      }
    }
  });
}

// B is made from the solution, with triangles whose inverse is exact.
TYPED_TEST(Compact, TriangularSolves) {
  using T = TypeParam;
  const std::int64_t m = 5, n = 3;
  const T alpha = 2;
  this->for_each_form([&](int layout, int format) {
    for (const int side : {141, 142}) {
      for (const int uplo : {121, 122}) {
        for (const int trans : {111, 112, 113}) {
          for (const int diag : {131, 132}) {
            SCOPED_TRACE(testing::Message() << side << " " << uplo << " " << trans << " " << diag);
            const std::int64_t order = side == 141 ? m : n;
            auto a = matrices<T>(order, order, 1), full = a, b = matrices<T>(m, n, 10), x = b;
            for (int i = 0; i < count; ++i) {
              a[i].for_each([&](auto row, auto column, T& element) {
                // For complex types the diagonal is 1 + i and 2 in turn, whose inverses (1 - i) /
                // 2 and 1 / 2 are exact in binary. A unit diagonal is stored as NaN, since the
                // routine must not read it.
                if (row == column)
                  element = diag == 132 ? not_a_number<T>() : make<T>(row % 2 ? 2 : 1, row % 2 ? 0 : 1);
                // For uplo 121 the elements with row < column stay: (2, 1) gives false != true and
                // becomes NaN. 122 keeps those with row > column.
                if (row != column && (row < column) != (uplo == 121)) element = not_a_number<T>();
                // NaN is unequal to itself, so full gets 1 on a unit diagonal and 0 in the unused
                // triangle, the values that the routine has to assume.
                full[i](row, column) = element == element ? element : T(row == column);
              });
              const matrix<T> by = op(trans == 111 ? 'N' : trans == 112 ? 'T' : 'C', full[i]);
              add_product(T(1), side == 141 ? by : x[i], side == 141 ? x[i] : by, T(0), b[i]);
              // The routine solves for alpha times B. B came from the unscaled x, so the expected
              // solution is 2 x, and the scaling must follow the product above.
              x[i].for_each([&](auto, auto, T& element) { element *= alpha; });
            }
            packed<T> triangle(layout, format, a), result(layout, format, b);
            entries<T>::trsm_compact(layout, side, uplo, trans, diag, m, n, scalar(alpha),
                                     triangle.data.data(), triangle.ld, result.data.data(), result.ld, format,
                                     count);
            result.expect(x);
          }
        }
      }
    }
  });
}

TEST(Compact, FormatFollowsTheProcessor) {
  const int formats[] = {181, 181, 181, 181, 182, 182, 183, 183, 183, 183};
  for (int processor = 0; processor < 10; ++processor) {
    const ozr_core::tuned_answer answer("processor class", processor);
    EXPECT_EQ(ozr_blas_get_format_compact(), formats[processor]) << processor;
  }
}

}  // namespace
