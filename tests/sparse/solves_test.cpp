// Triangular solves, Gauss-Seidel and the LU smoother, without an analysis.
#include <algorithm>
#include <cstring>
#include <random>

#include "tests/sparse/readings.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::is_complex;
using ozr::operation;

// Puts 64 on the whole main diagonal, whatever the random matrix had there, so that each row of a
// square model has a nonzero pivot to divide by. Of a matrix of 4 by 2, only the entries (0, 0)
// and (1, 1) are set.
template <class T>
dense<T> dominant_matrix(std::int64_t rows, std::int64_t columns, unsigned seed) {
  dense<T> model = random_matrix<T>(rows, columns, 4, seed);
  for (std::int64_t i = 0; i < std::min(rows, columns); ++i) model(i, i) = T(64);
  return model;
}

// Treats the vector as a matrix of one column. The qualified call picks the product of two
// matrices, whose elements are then the resulting vector.
template <class T>
std::vector<T> product(const dense<T>& a, const std::vector<T>& x) {
  return ozr::test::product(a, column(x)).elements;
}

bool is_bsr(const form& how) { return how.format == storage_format::bsr; }

// The matrix that a solve divides by. Symmetric ones stand for one triangle, and so do block types
// without blocks.
template <class T>
dense<T> divisor(const dense<T>& model, ozr_sparse_descriptor read, const form& how) {
  // The descriptor came by value, so these changes stay here and the caller still passes its own
  // one to the solve.
  if (read.type == OZR_SPARSE_SYMMETRIC || read.type == OZR_SPARSE_HERMITIAN ||
      (read.type == OZR_SPARSE_BLOCK_DIAGONAL && !is_bsr(how)))
    read.type = OZR_SPARSE_TRIANGULAR;
  // The type is tested after the rewriting above, but block-triangular is never rewritten there.
  // Without blocks in the storage it goes to read_as as it is.
  const bool whole_blocks = read.type == OZR_SPARSE_BLOCK_TRIANGULAR && is_bsr(how);
  // Block-triangular with a full fill is expected to solve with the lower blocks.
  if (whole_blocks && read.fill == OZR_SPARSE_FULL) read.fill = OZR_SPARSE_LOWER;
  return read_as(model, read, how.block_size);
}

// Holds no state. It only carries the pair of element and index types that each test below
// unpacks.
template <class Kind>
struct Solves : testing::Test {};
TYPED_TEST_SUITE(Solves, all_kinds);

// No second solver is needed as a reference. The right-hand side is op(A) times a known solution,
// so the solve has to give back alpha times that solution.
TYPED_TEST(Solves, InvertTheTriangleThatIsNamedOrAreRefused) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr std::int64_t n = 12;
  const dense<T> model = dominant_matrix<T>(n, n, 5);
  const T alpha = make<T>(2, 1);
  std::vector<T> solution = whole_numbers<T>(n, 1), scaled(n);
  for (std::int64_t i = 0; i < n; ++i) scaled[i] = alpha * solution[i];
  for (const form& how : all_forms()) {
    const held_matrix<T, I> matrix(model, how);
    for (const ozr_sparse_descriptor& read : all_descriptors()) {
      const dense<T> a = divisor(model, read, how);
      // Relies on the numeric order of the type constants, in which the block types come last.
      const bool has_block_type = read.type >= OZR_SPARSE_BLOCK_TRIANGULAR;
      for (const std::int32_t op : operations) {
        SCOPED_TRACE(testing::Message() << how << ", type " << read.type << ", fill " << read.fill
                                        << ", diagonal " << read.diagonal << ", operation " << op);
        // A general matrix names no triangle to solve with. Block types on blocked storage are
        // solved only with the plain operation, while other formats take them with each operation.
        const bool refused = read.type == OZR_SPARSE_GENERAL || has_odd_blocks(how) ||
                             (is_bsr(how) && has_block_type && op != OZR_SPARSE_PLAIN);
        const std::vector<T> x = product(a.under(operation{op}), solution);
        // Starting from NaN shows both failures: an element that a solve forgot stays NaN, and a
        // refused call that wrote something no longer matches, as the tolerance is 0 then.
        std::vector<T> y = nans<T>(n);
        ASSERT_EQ(call::trsv(op, alpha, matrix, read, x.data(), y.data()), refused ? 6 : 0);
        ASSERT_TRUE(close(y, refused ? nans<T>(n) : scaled, refused ? 0 : tolerance<T>(n, 16)));
        if (refused) continue;
        // Solves once more in place, with one array as input and output. With a factor of 1 the
        // result is the solution itself, not the scaled one.
        y = x;
        ASSERT_EQ(call::trsv(op, T(1), matrix, read, y.data(), y.data()), 0);
        ASSERT_TRUE(close(y, solution, tolerance<T>(n, 16)));
      }
    }
  }
}

TYPED_TEST(Solves, WithBlocksOfAnySize) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  // Three block rows of each size give matrices of 9, 21, 24, 27 and 63 rows, so each solve has
  // blocks beside the diagonal as well as on it.
  for (const std::int64_t size : {3, 7, 8, 9, 21}) {
    const std::int64_t n = 3 * size;
    const dense<T> model = dominant_matrix<T>(n, n, 5);
    const std::vector<T> solution = whole_numbers<T>(n, 1);
    for (const std::int32_t base : {0, 1}) {
      // Ties the order within blocks to the index base, so that both orders and both bases are met
      // in two runs instead of four.
      const form how = {storage_format::bsr, base, base == 0 ? OZR_SPARSE_ROW_MAJOR : OZR_SPARSE_COLUMN_MAJOR,
                        size};
      const held_matrix<T, I> matrix(model, how);
      for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER}) {
        const ozr_sparse_descriptor read = {OZR_SPARSE_TRIANGULAR, fill, OZR_SPARSE_STORED_DIAGONAL};
        for (const std::int32_t op : operations) {
          SCOPED_TRACE(testing::Message()
                       << how << ", blocks of " << size << ", fill " << fill << ", operation " << op);
          // Holds the right-hand side first and is overwritten by the solution, as the solve runs
          // in place.
          std::vector<T> y = product(divisor(model, read, how).under(operation{op}), solution);
          ASSERT_EQ((calls<T, I>::trsv(op, T(1), matrix, read, y.data(), y.data())), 0);
          ASSERT_TRUE(close(y, solution, tolerance<T>(n, 16)));
        }
      }
    }
  }
}

// Less is read of rows that are sorted. That mustn't change a bit, nor what comes of empty rows, of entries that stand
// there twice, and of those that are missing on the diagonal.
TYPED_TEST(Solves, GiveTheSameBitsForSortedRows) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr I n = 80;
  for (const std::int32_t base : {0, 1}) {
    // Seeded anew for each base, so both runs draw the same matrix and the column indices differ
    // only by the base.
    std::mt19937 source(3);
    // Gets n + 1 entries, the first being the base. Entry i + 1 is where row i ends and the next
    // one starts.
    std::vector<I> start{base}, columns;
    std::vector<T> values;
    for (I row = 0; row < n; ++row) {
      std::vector<I> own(source() % 5, row + base);  // none to four on the diagonal
      // Every seventh row, beginning with row 0, is emptied. The others grow by none to five
      // zeros, which are placeholders for columns drawn in the next step.
      own.resize(row % 7 == 0 ? 0 : own.size() + source() % 6);
      // A zero is always a placeholder here, because row 0, the only one whose diagonal column
      // could be 0, is empty. Placeholders get a random column, and a copy of the diagonal is
      // replaced when an even number is drawn. In row 5 with base 1, {6, 6, 0} may become {6, 31,
      // 12}, so the diagonal may be there several times or not at all.
      for (I& column : own) column = column == 0 || source() % 2 == 0 ? source() % n + base : column;
      std::sort(own.begin(), own.end());
      for (const I column : own) {
        columns.push_back(column);
        // Sevenths are mostly rounded, so adding or multiplying in another order can show in the
        // last bits.
        values.push_back(make<T>(source() % 9 + 1, source() % 5) / T(7));
      }
      start.push_back(static_cast<I>(columns.size()) + base);
    }
    typename call::matrix* matrix = nullptr;
    // One array serves as both the starts and the ends of rows: the ends are the same array, read
    // one entry later.
    ASSERT_EQ(
        call::create_csr(&matrix, base, n, n, start.data(), start.data() + 1, columns.data(), values.data()),
        0);
    // Creation must have noticed the order by itself, despite empty rows and repeated columns.
    // Otherwise the comparison below would force a path that such a matrix never takes.
    ASSERT_EQ(matrix->storage->sorted, 1);
    const std::vector<T> x = whole_numbers<T>(n, 1);
    for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER}) {
      for (const std::int32_t diagonal : {OZR_SPARSE_STORED_DIAGONAL, OZR_SPARSE_UNIT_DIAGONAL}) {
        for (const std::int32_t op : operations) {
          std::vector<T> y[2];
          for (const bool is_known : {false, true}) {
            // Overrides what creation found, so that the very same arrays are solved once as
            // unsorted and once as sorted. The flag is also the index of the result.
            matrix->storage->sorted = is_known;
            y[is_known] = nans<T>(n);
            ASSERT_EQ(call::trsv(op, T(1), matrix, {OZR_SPARSE_TRIANGULAR, fill, diagonal}, x.data(),
                                 y[is_known].data()),
                      0);
          }
          // Compares bytes rather than values, since a NaN never equals itself and 0 equals -0
          // although their bits differ.
          EXPECT_EQ(std::memcmp(y[0].data(), y[1].data(), n * sizeof(T)), 0)
              << "fill " << fill << ", diagonal " << diagonal << ", operation " << op;
        }
      }
    }
    call::destroy(matrix);
  }
}

// So many entries in no order are read by code of their own, for products, too.
TYPED_TEST(Solves, TakeManyUnsortedEntriesLikeSortedOnes) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr std::int64_t n = 300, columns = 3;
  constexpr std::int32_t layout = OZR_SPARSE_ROW_MAJOR;
  dense<T> model = random_matrix<T>(n, n, n, 9);
  // A pivot of 16384 has to outweigh the other entries of its row, as far more of them are asked
  // for here than in dominant_matrix.
  for (std::int64_t i = 0; i < n; ++i) model(i, i) = T(1 << 14);
  const held_matrix<T, I> unsorted(model, {.base = 1}), sorted(model, {.base = 1, .is_sorted = true});
  const std::vector<T> x = whole_numbers<T>(n * columns, 1);
  for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER}) {
    for (const std::int32_t op : operations) {
      const ozr_sparse_descriptor read = {OZR_SPARSE_TRIANGULAR, fill, OZR_SPARSE_STORED_DIAGONAL};
      // Cancels the size of the diagonal. Solves divide by about 16384 and are scaled up by it,
      // products grow by it and are scaled down, so all results are about as large as x and one
      // tolerance fits them. Both factors are powers of two and thus exact.
      const T alpha = T(1 << 14), inverse = T(1) / alpha;
      // Checks with EXPECT, because ASSERT returns without a value and can't be used in a lambda
      // that returns one.
      const auto results = [&](const held_matrix<T, I>& a) {
        // Room for two halves of n * 4 elements: a single vector followed by three interleaved
        // ones, first for the solves and then for the products. That makes 2400 elements, with the
        // second half starting at 1200.
        std::vector<T> y(2 * n * (columns + 1));
        T* const next = y.data() + n * (columns + 1);
        EXPECT_EQ(call::trsv(op, alpha, a, read, x.data(), y.data()), 0);
        EXPECT_EQ(call::trsm(op, alpha, a, read, layout, x.data(), columns, columns, y.data() + n, columns),
                  0);
        EXPECT_EQ(call::mv(op, inverse, a, read, x.data(), T{}, next), 0);
        EXPECT_EQ(call::mm(op, inverse, a, read, layout, x.data(), columns, columns, T{}, next + n, columns),
                  0);
        return y;
      };
      EXPECT_TRUE(close(results(unsorted), results(sorted), tolerance<T>(n, 16)))
          << "fill " << fill << ", operation " << op;
    }
  }
}

TYPED_TEST(Solves, WithSeveralRightHandSidesAgreeWithSingleOnes) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  // The 14 * 14 = 196 elements of x are more than the 12 * 11 = 132 that are read in either
  // layout.
  constexpr std::int64_t n = 12, sides = 11, longest = n + 2;
  const dense<T> model = dominant_matrix<T>(n, n, 6);
  const T alpha = make<T>(2, 1);
  const std::vector<T> x = whole_numbers<T>(longest * longest, 3);
  for (const form& how : all_forms()) {
    const held_matrix<T, I> matrix(model, how);
    for (const ozr_sparse_descriptor& read : all_descriptors()) {
      const bool has_block_type = read.type >= OZR_SPARSE_BLOCK_TRIANGULAR;
      for (const std::int32_t op : operations) {
        for (const bool by_rows : {false, true}) {
          SCOPED_TRACE(testing::Message()
                       << how << ", type " << read.type << ", fill " << read.fill << ", diagonal "
                       << read.diagonal << ", operation " << op << (by_rows ? ", by rows" : ", by columns"));
          // Formats other than CSR take only one layout, which follows from the index base: by
          // rows for base 0 and by columns otherwise.
          const bool other_layout = how.format != storage_format::csr && by_rows != (how.base == 0);
          // For blocked storage, block types need the plain operation and a layout by columns.
          // Other types are refused only when conjugate-transposed, and diagonal ones not even
          // then.
          const bool refused_blocks = is_bsr(how) && (has_block_type ? by_rows || op != OZR_SPARSE_PLAIN
                                                                     : read.type != OZR_SPARSE_DIAGONAL &&
                                                                           op == OZR_SPARSE_CONJ_TRANSPOSED);
          // Block-diagonal is refused in every format here, though the solve with a single side
          // accepts it.
          const bool refused = read.type == OZR_SPARSE_GENERAL || read.type == OZR_SPARSE_BLOCK_DIAGONAL ||
                               has_odd_blocks(how) || other_layout || refused_blocks;
          // The output gets two unused elements after each row or column, so by rows 11 of 13 are
          // results and by columns 12 of 14.
          const I ldx = by_rows ? sides : n, ldy = ldx + 2;
          // Element (i, j) of the result lies at i * row_step + j * column_step, which is 13 i + j
          // by rows and i + 14 j by columns.
          const std::int64_t row_step = by_rows ? ldy : 1, column_step = by_rows ? 1 : ldy;
          // Both start as NaN. What isn't filled in below, the gaps or everything after a refusal,
          // is thereby expected to stay untouched.
          std::vector<T> y = nans<T>(ldy * (by_rows ? n : sides)), expected = y;
          for (std::int64_t j = 0; j < sides && !refused; ++j) {
            std::vector<T> one(n);
            // Gathers side j from the layout under test, so that the single solve can work on it
            // in place as the reference.
            for (std::int64_t i = 0; i < n; ++i) one[i] = x[by_rows ? i * ldx + j : i + j * ldx];
            ASSERT_EQ(call::trsv(op, alpha, matrix, read, one.data(), one.data()), 0);
            for (std::int64_t i = 0; i < n; ++i) expected[i * row_step + j * column_step] = one[i];
          }
          ASSERT_EQ(
              call::trsm(op, alpha, matrix, read, by_rows ? OZR_SPARSE_ROW_MAJOR : OZR_SPARSE_COLUMN_MAJOR,
                         x.data(), sides, ldx, y.data(), ldy),
              refused ? 6 : 0);
          ASSERT_EQ(y.size(), expected.size());
          for (std::size_t i = 0; i < y.size(); ++i) {
            // Only a NaN differs from itself. Where one is expected, y must still hold one too.
            if (expected[i] != expected[i]) {
              ASSERT_NE(y[i], y[i]);
            } else {
              ASSERT_LE(std::abs(y[i] - expected[i]), tolerance<T>(n, 1));
            }
          }
        }
      }
    }
  }
}

// One step of symmetric Gauss-Seidel by the book.
template <class T>
void sweep(const dense<T>& a, const std::vector<T>& b, std::vector<T>& x) {
  // Visits the rows downwards and then upwards. With three rows, i runs through 0, 1, 2, 2, 1, 0.
  for (std::int64_t step = 0; step < 2 * a.rows; ++step) {
    const std::int64_t i = step < a.rows ? step : 2 * a.rows - 1 - step;
    T rest = b[i];
    for (std::int64_t j = 0; j < a.columns; ++j) {
      if (j != i) rest -= a(i, j) * x[j];
    }
    // Written back at once, so the rows that follow already use the new value. The diagonal must
    // not be zero.
    x[i] = rest / a(i, i);
  }
}

TYPED_TEST(Solves, SweepDownAndUp) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr std::int64_t n = 14;
  dense<T> model = dominant_matrix<T>(n, n, 7);
  const std::vector<T> b = whole_numbers<T>(n, 1), x = whole_numbers<T>(n, 2);
  const T alpha = make<T>(2, 1);
  for (const form& how : all_forms()) {
    if (how.format != storage_format::csr) continue;
    for (const ozr_sparse_descriptor& read : all_descriptors()) {
      SCOPED_TRACE(testing::Message() << how << ", type " << read.type << ", fill " << read.fill
                                      << ", diagonal " << read.diagonal);
      // What a symmetric matrix stores whole is taken as it is.
      const bool whole = (read.type == OZR_SPARSE_SYMMETRIC || read.type == OZR_SPARSE_HERMITIAN) &&
                         read.fill == OZR_SPARSE_FULL && read.diagonal == OZR_SPARSE_STORED_DIAGONAL;
      const dense<T> a = whole ? model : read_as(model, read);
      const held_matrix<T, I> matrix(model, how);
      for (const T factor : {alpha, T{}}) {
        // With a factor of zero the old x must not be read at all, and starting from NaN would
        // reveal it.
        std::vector<T> expected = factor == T{} ? nans<T>(n) : x;
        // These copies are taken before the scaling below, because the library applies the factor
        // itself.
        std::vector<T> once = expected, with_product = expected, y = nans<T>(n);
        // Zero is assigned rather than multiplied, since 0 times NaN is NaN.
        for (T& element : expected) element = factor == T{} ? T{} : factor * element;
        sweep(a, b, expected);
        ASSERT_EQ(call::symgs(OZR_SPARSE_PLAIN, matrix, read, factor, b.data(), once.data()), 0);
        ASSERT_TRUE(close(once, expected, tolerance<T>(n, magnitude(expected))));
        ASSERT_EQ(
            call::symgs_mv(OZR_SPARSE_PLAIN, matrix, read, factor, b.data(), with_product.data(), y.data()),
            0);
        // The variant with a product must leave exactly the same x, not just a close one.
        ASSERT_EQ(with_product, once);
        // The product belongs to the x after the sweep. The diagonal of 64 enlarges its rounding
        // errors, hence the wider tolerance.
        ASSERT_TRUE(close(y, product(a, once), tolerance<T>(n, 64 * magnitude(once))));
      }
    }
  }
}

// The diagonal blocks of a matrix and their inverses, row by row.
template <class T>
struct diagonal_blocks {
  // Inverts each block by Gauss-Jordan elimination without exchanging rows, so pivots must not
  // become zero. The block size n has to divide the number of rows, or the last block would reach
  // past the matrix.
  diagonal_blocks(const dense<T>& of, std::int64_t n) {
    for (std::int64_t first = 0; first < of.rows; first += n) {
      dense<T> left(n, n), right(n, n);
      // A single index walks the block by rows: for n = 3, i = 5 is row 1, column 2.
      for (std::int64_t i = 0; i < n * n; ++i) left(i / n, i % n) = of(first + i / n, first + i % n);
      // Saved before the elimination, which turns left into the identity and right into the
      // inverse.
      blocks.insert(blocks.end(), left.elements.begin(), left.elements.end());
      for (std::int64_t i = 0; i < n; ++i) right(i, i) = T(1);
      for (std::int64_t k = 0; k < n; ++k) {
        // A copy is needed, as the loop below overwrites left(k, k) while the rest of the row
        // still has to be divided.
        const T pivot = left(k, k);
        for (std::int64_t j = 0; j < n; ++j) left(k, j) /= pivot, right(k, j) /= pivot;
        for (std::int64_t i = 0; i < n; ++i) {
          const T factor = left(i, k);
          // The pivot row itself is left out by the condition on i, or it would cancel itself to
          // zero.
          for (std::int64_t j = 0; j < n && i != k; ++j) {
            left(i, j) -= factor * left(k, j);
            right(i, j) -= factor * right(k, j);
          }
        }
      }
      inverses.insert(inverses.end(), right.elements.begin(), right.elements.end());
    }
  }
  // Block k starts at k * n * n in both, so with n = 3 the second one starts at 9.
  std::vector<T> blocks, inverses;
};

TYPED_TEST(Solves, SmootherLeadsToTheSolution) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr std::int64_t n = 24;
  const dense<T> model = dominant_matrix<T>(n, n, 8);
  const std::vector<T> solution = whole_numbers<T>(n, 1), b = product(model, solution);
  for (const std::int64_t block_size : {1, 2, 3, 4}) {
    const diagonal_blocks<T> diagonal(model, block_size);
    for (const storage_format format : {storage_format::csr, storage_format::bsr}) {
      // Without blocks in the storage, the diagonal is passed as single elements.
      if (format == storage_format::csr && block_size > 1) continue;
      SCOPED_TRACE(block_size);
      const held_matrix<T, I> matrix(model, {format, 0, OZR_SPARSE_ROW_MAJOR, block_size});
      std::vector<T> x(n);
      // Each call improves x in place, starting from zero, and so repeated calls are the
      // iteration.
      const auto step = [&] {
        return call::lu_smoother(OZR_SPARSE_PLAIN, matrix, general, diagonal.blocks.data(),
                                 diagonal.inverses.data(), x.data(), b.data());
      };
      // Complex elements with 64-bit indices are refused, even for input that is otherwise valid.
      if (is_complex<T> && sizeof(I) == 8) {
        EXPECT_EQ(step(), 6);
        continue;
      }
      ASSERT_EQ(step(), 0);
      // M = (D + L) inv(D) (D + U) lies so close to A that one step leaves a small part of the error.
      EXPECT_TRUE(close(x, solution, 0.5));
      // The first step must not be exact already, or the twelve further ones would prove nothing
      // about convergence.
      EXPECT_FALSE(close(x, solution, tolerance<T>(n, 4)));
      for (int i = 0; i < 12; ++i) ASSERT_EQ(step(), 0);
      EXPECT_TRUE(close(x, solution, tolerance<T>(n, 4)));
    }
  }
}

TEST(SolveErrors, ComeBeforeTheOutputIsTouched) {
  using call = calls<double, std::int64_t>;
  const held_matrix<double, std::int64_t> square(dominant_matrix<double>(4, 4, 1), {});
  const held_matrix<double, std::int64_t> tall(dominant_matrix<double>(4, 2, 1), {});
  const held_matrix<float, std::int64_t> other_type(dominant_matrix<float>(4, 4, 1), {});
  const held_matrix<double, std::int64_t> by_columns(dominant_matrix<double>(4, 4, 1), {storage_format::csc});
  held_matrix<double, std::int64_t> pattern(dominant_matrix<double>(4, 4, 1), {});
  // Leaves a matrix with a structure but no values, which each routine must refuse with 6.
  pattern->storage->values = nullptr;
  constexpr ozr_sparse_descriptor lower = {OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER,
                                           OZR_SPARSE_STORED_DIAGONAL};
  const std::vector<double> in(4, 1.0), untouched(4, 5.0);
  std::vector<double> out = untouched;
  const double* const x = in.data();
  double* const y = out.data();
  // Each case lists the status expected of the solves, of the sweep and of the smoother. Where
  // several things are wrong, it also fixes which is found first: for a CSC matrix with an unknown
  // descriptor, solves complain of the descriptor with 3, while the other two refuse with 6.
  const struct {
    int solve, sweep, smooth;
    std::int32_t op;
    const call::matrix* matrix;
    ozr_sparse_descriptor how;
    const double* x;
    double* y;
  } cases[] = {
      {1, 1, 1, 10, nullptr, lower, x, y},
      {1, 1, 1, 10, square, lower, nullptr, y},
      {1, 1, 1, 10, square, lower, x, nullptr},
      {3, 6, 6, 13, square, lower, x, y},
      {3, 3, 6, 10, square, {27, 40, 50}, x, y},
      {3, 3, 6, 10, square, {OZR_SPARSE_TRIANGULAR, 43, 50}, x, y},
      {3, 3, 6, 10, square, {OZR_SPARSE_DIAGONAL, 99, 52}, x, y},
      {3, 3, 3, 10, other_type, general, x, y},
      {6, 3, 3, 10, tall, general, x, y},
      {3, 3, 6, 10, tall, lower, x, y},
      {6, 6, 6, 10, by_columns, general, x, y},
      {3, 6, 6, 10, by_columns, {27, 40, 50}, x, y},
      {6, 6, 6, 10, pattern, general, x, y},
      {6, 6, 6, 10, pattern, lower, x, y},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &c - cases);
    EXPECT_EQ(call::trsv(c.op, 1, c.matrix, c.how, c.x, c.y), c.solve);
    EXPECT_EQ(call::trsm(c.op, 1, c.matrix, c.how, OZR_SPARSE_ROW_MAJOR, c.x, 1, 1, c.y, 1), c.solve);
    EXPECT_EQ(call::symgs(c.op, c.matrix, c.how, 1, c.x, c.y), c.sweep);
    // The two arrays for the diagonal are always given here, so that a null in the table stands
    // for the solution or the right-hand side.
    EXPECT_EQ(call::lu_smoother(c.op, c.matrix, c.how, x, x, c.y, c.x), c.smooth);
  }
  // An unknown layout, no right-hand sides and a negative leading dimension are each invalid
  // values.
  EXPECT_EQ(call::trsm(10, 1, square, lower, 103, x, 1, 1, y, 1), 3);
  EXPECT_EQ(call::trsm(10, 1, square, lower, OZR_SPARSE_ROW_MAJOR, x, 0, 1, y, 1), 3);
  EXPECT_EQ(call::trsm(10, 1, square, lower, OZR_SPARSE_ROW_MAJOR, x, 1, -1, y, 1), 3);
  EXPECT_EQ(call::symgs_mv(10, square, lower, 1, x, y, nullptr), 1);
  // A missing array of diagonal blocks gives 6, unlike the missing vectors above, which give 1.
  EXPECT_EQ(call::lu_smoother(10, square, general, nullptr, x, y, x), 6);
  // All calls shared this one output, so a single write by any of them would show here.
  EXPECT_EQ(out, untouched);
}

}  // namespace
