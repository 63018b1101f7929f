// Products of a sparse matrix with vectors and dense matrices, without an analysis.
#include "src/sparse/call.h"
#include "tests/sparse/readings.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::conjugate;
using ozr::is_complex;
using ozr::operation;

// Hermitian matrices have a real diagonal.
template <class T>
dense<T> square_matrix(std::int64_t n, unsigned seed) {
  dense<T> model = random_matrix<T>(n, n, 6, seed);
  // An entry of 3+2i becomes 3, its own conjugate, so the model stays consistent when it is read
  // as Hermitian. Real types keep their values.
  for (std::int64_t i = 0; i < n; ++i) model(i, i) = std::real(model(i, i));
  return model;
}

template <class Kind>
struct Products : testing::Test {};
TYPED_TEST_SUITE(Products, all_kinds);

// The model takes two paths that must meet: through a handle into mv and dotmv, and through
// read_as, under and multiply as plain dense arithmetic. The vectors and factors are whole
// numbers, and the results are compared exactly, without a tolerance.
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
      // Nobody asks a list of entries for its blocks: it gives a block-diagonal matrix as it is.
      const bool ignored = how.format == storage_format::coo && read.type == OZR_SPARSE_BLOCK_DIAGONAL;
      // The block size matters to the reading: entry (0, 2) lies in a diagonal block of size 3,
      // but outside the diagonal blocks of size 2.
      const dense<T> a = ignored ? model : read_as(model, read, how.block_size);
      for (const std::int32_t op : operations) {
        SCOPED_TRACE(testing::Message() << how << ", type " << read.type << ", fill " << read.fill
                                        << ", diagonal " << read.diagonal << ", operation " << op);
        // The descriptor applies first and the operation second. The order counts: a lower
        // triangle that is then transposed is an upper one, filled from the entries below the
        // diagonal.
        const dense<T> op_a = a.under(operation{op});
        // With a factor of zero the old output must not be read at all: 0 times NaN is NaN, which
        // would fail the comparison.
        std::vector<T> y = nans<T>(n);
        ASSERT_EQ(call::mv(op, alpha, matrix, read, x.data(), T{}, y.data()), 0);
        const std::vector<T> product = multiply(alpha, op_a, column(x), T{}, column(y)).elements;
        ASSERT_EQ(y, product);
        y = old;
        ASSERT_EQ(call::mv(op, alpha, matrix, read, x.data(), beta, y.data()), 0);
        ASSERT_EQ(y, multiply(alpha, op_a, column(x), beta, column(old)).elements);

        y = nans<T>(n);
        T d = not_a_number<T>();
        // Only dotmv refuses these forms, with status 6; mv has just accepted the same matrix with
        // the same descriptor.
        const bool is_refused = has_odd_blocks(how);
        ASSERT_EQ(call::dotmv(op, alpha, matrix, read, x.data(), T{}, y.data(), &d), is_refused ? 6 : 0);
        if (is_refused) continue;
        ASSERT_EQ(y, product);
        T sum{};
        for (std::int64_t i = 0; i < n; ++i) sum += conjugate(x[i]) * y[i];
        ASSERT_EQ(d, sum);
      }
    }
  }
}

// Blocks of some sizes have loops of their own; others are cut into strips of rows.
TYPED_TEST(Products, WithBlocksOfAnySizeEqualDenseOnes) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  const T alpha = make<T>(2, -1), beta = make<T>(3, 1);
  for (const std::int64_t size : {3, 4, 5, 6, 7, 8, 9, 21}) {
    const dense<T> model = random_matrix<T>(3 * size, 2 * size, 5, 6);
    // Both vectors have the longer length and are cut to fit the operation. With blocks of 4 the
    // matrix is 12 by 8: the plain product reads 8 numbers and writes 12, a transposed one reads
    // 12 and writes 8.
    const std::vector<T> x = whole_numbers<T>(3 * size, 1), old = whole_numbers<T>(3 * size, 2);
    for (const std::int32_t layout : {OZR_SPARSE_ROW_MAJOR, OZR_SPARSE_COLUMN_MAJOR}) {
      const held_matrix<T, I> matrix(model, {storage_format::bsr, 0, layout, size});
      for (const std::int32_t op : operations) {
        SCOPED_TRACE(testing::Message() << matrix.how << ", blocks of " << size << ", operation " << op);
        const dense<T> op_a = model.under(operation{op});
        const std::vector<T> in(x.begin(), x.begin() + op_a.columns);
        std::vector<T> y(old.begin(), old.begin() + op_a.rows);
        // This has to come before the call, because mv overwrites y and the old values are part of
        // the result.
        const std::vector<T> expected = multiply(alpha, op_a, column(in), beta, column(y)).elements;
        ASSERT_EQ((calls<T, I>::mv(op, alpha, matrix, general, in.data(), beta, y.data())), 0);
        ASSERT_EQ(y, expected);
      }
    }
  }
}

// A dense matrix in memory, with gaps that must keep what they hold.
template <class T>
struct laid_out {
  // Each line is one element longer than its content, and that last element stays NaN. A 2 by 3
  // matrix takes 8 elements by rows (ld 4, two gaps) and 9 by columns (ld 3, three gaps).
  laid_out(const dense<T>& from, std::int32_t layout)
      : by_rows(layout == OZR_SPARSE_ROW_MAJOR),
        ld((by_rows ? from.columns : from.rows) + 1),
        elements(nans<T>(ld * (by_rows ? from.rows : from.columns))) {
    for (std::int64_t i = 0; i < from.rows; ++i) {
      for (std::int64_t j = 0; j < from.columns; ++j) elements[place(i, j)] = from(i, j);
    }
  }
  std::int64_t place(std::int64_t i, std::int64_t j) const { return by_rows ? i * ld + j : i + j * ld; }

  // The order of these members matters: they are initialised as declared, ld is computed from
  // by_rows, and the size of elements from both.
  bool by_rows;
  std::int64_t ld;
  std::vector<T> elements;
};

// Only square matrices have a mirror image: of others as much counts as is square.
template <class T>
dense<T> square_part(const dense<T>& of) {
  // The result keeps the full shape so that it still fits the operands. Of a 6 by 10 matrix only
  // the leading 6 by 6 part is copied.
  dense<T> result(of.rows, of.columns);
  const std::int64_t order = std::min(of.rows, of.columns);
  for (std::int64_t i = 0; i < order; ++i) {
    for (std::int64_t j = 0; j < order; ++j) result(i, j) = of(i, j);
  }
  return result;
}

TYPED_TEST(Products, WithDenseMatricesAreRightOrRefused) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  const T alpha = make<T>(2, -1), beta = make<T>(3, 1);
  for (const shape& size : {shape{8, 8}, shape{6, 10}, shape{10, 6}}) {
    dense<T> model = random_matrix<T>(size.rows, size.columns, 4, 3);
    // A real diagonal suits the Hermitian reading, and 7 can't be mistaken for the 1 of a unit
    // diagonal or for a missing entry.
    for (std::int64_t i = 0; i < std::min(size.rows, size.columns); ++i) model(i, i) = T(7);
    for (const form& how : all_forms()) {
      const held_matrix<T, I> matrix(model, how);
      const bool is_coo = how.format == storage_format::coo, is_csr = how.format == storage_format::csr,
                 is_bsr = how.format == storage_format::bsr;
      for (const ozr_sparse_descriptor& read : all_descriptors()) {
        const bool is_symmetric = read.type == OZR_SPARSE_SYMMETRIC || read.type == OZR_SPARSE_HERMITIAN;
        const bool is_square = size.rows == size.columns;
        const dense<T> a = is_symmetric ? read_as(square_part(model), read) : read_as(model, read);
        for (const std::int32_t op : operations) {
          const dense<T> op_a = a.under(operation{op});
          for (const std::int32_t layout : {OZR_SPARSE_ROW_MAJOR, OZR_SPARSE_COLUMN_MAJOR}) {
            SCOPED_TRACE(testing::Message()
                         << size.rows << " by " << size.columns << ' ' << how << ", type " << read.type
                         << ", fill " << read.fill << ", diagonal " << read.diagonal << ", operation " << op
                         << ", layout " << layout);
            // True for row-major operands with base 0 and for column-major ones with base 1. CSR
            // takes either pairing; BSR does so only for the plain product of a general matrix,
            // and COO and CSC don't.
            const bool goes_with_base = (layout == OZR_SPARSE_COLUMN_MAJOR) == (how.base == 1);
            const bool is_plain_bsr = is_bsr && read.type == OZR_SPARSE_GENERAL && op == OZR_SPARSE_PLAIN;
            int expected = 0;
            // The order of the branches is part of what is tested: a symmetric COO matrix of 6 by
            // 10 whose layout doesn't go with its base is reported as unsupported, not as invalid.
            // The first condition relies on the numeric order of the type codes.
            if (read.type > OZR_SPARSE_DIAGONAL || has_odd_blocks(how) ||
                (!goes_with_base && !is_csr && !is_plain_bsr) ||
                (is_bsr && is_complex<T> && read.type == OZR_SPARSE_TRIANGULAR &&
                 op == OZR_SPARSE_CONJ_TRANSPOSED)) {
              expected = OZR_SPARSE_UNSUPPORTED;
            } else if (is_coo && is_symmetric && !is_square) {
              expected = OZR_SPARSE_INVALID;
            }
            for (const std::int64_t columns : {1, 7}) {
              const dense<T> x = random_matrix<T>(op_a.columns, columns, 2, 4),
                             old = random_matrix<T>(op_a.rows, columns, 2, 5);
              const laid_out<T> in(x, layout);
              for (const T factor : {T{}, beta}) {
                laid_out<T> out(old, layout);
                if (factor == T{}) out.elements = nans<T>(out.elements.size());
                std::vector<T> result = out.elements;
                ASSERT_EQ((calls<T, I>::mm(op, alpha, matrix, read, layout, in.elements.data(),
                                           static_cast<I>(columns), static_cast<I>(in.ld), factor,
                                           result.data(), static_cast<I>(out.ld))),
                          expected);
                // If the call is refused, out keeps its starting content, so the comparison below
                // then checks that nothing was written. Otherwise it becomes the expected product,
                // with NaN in the gaps again.
                if (expected == 0) {
                  out = laid_out<T>(multiply(alpha, op_a, x, factor, old), layout);
                }
                // Comparing with == would fail at the gaps, since NaN doesn't equal itself.
                ASSERT_TRUE(close(result, out.elements, 0));
              }
            }
          }
        }
      }
    }
  }
}

// Rows of many lengths, and blocks, on several threads: every budget gives the same bits.
TYPED_TEST(Products, DontDependOnTheBudget) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr std::int64_t n = 600, columns = 5;
  dense<T> model = random_matrix<T>(n, n, 40, 8);
  const std::vector<T> scales = random_numbers<T>(n, 1), x = random_numbers<T>(n * columns, 2);
  // Sums of small whole numbers come out exact in whatever order they are added. Scaling by random
  // numbers brings in rounding, so that a different split of the work can show in the last bits.
  for (std::int64_t i = 0; i < n * n; ++i) model.elements[i] *= scales[i % n];
  for (const storage_format format : {storage_format::csr, storage_format::csc, storage_format::bsr}) {
    const held_matrix<T, I> matrix(model,
                                   {format, 0, OZR_SPARSE_ROW_MAJOR, format == storage_format::bsr ? 3 : 1});
    for (const std::int32_t op : operations) {
      std::vector<T> first;
      for (const int budget : budgets) {
        const budget_scope scope(budget);
        // One array collects three results: 600 elements from dotmv, 3000 from mm, and the dot
        // product in the last place, so one comparison covers them.
        std::vector<T> y = nans<T>(n * (columns + 1) + 1);
        ASSERT_EQ(call::dotmv(op, T(2), matrix, general, x.data(), T{}, y.data(), &y.back()), 0);
        ASSERT_EQ(call::mm(op, T(2), matrix, general, OZR_SPARSE_ROW_MAJOR, x.data(), columns, columns, T{},
                           y.data() + n, columns),
                  0);
        if (first.empty()) first = y;
        ASSERT_TRUE(close(y, first, 0)) << "operation " << op << ", budget " << budget;
      }
      const dense<T> op_a = model.under(operation{op});
      const std::vector<T> product = multiply(T(2), op_a, column(std::vector<T>(x.begin(), x.begin() + n)),
                                              T{}, column(std::vector<T>(n)))
                                         .elements;
      first.resize(n);
      // Here a tolerance is needed: the dense reference may add its terms in another order and
      // round differently. Only the part that dotmv wrote is left in first by now.
      EXPECT_TRUE(close(first, product, tolerance<T>(40, 40)));
    }
  }
}

// Long enough for several threads.
TEST(LongDotProducts, DontDependOnTheBudget) {
  constexpr std::int32_t n = 200000;
  std::vector<std::int32_t> start(n + 1), columns(n);
  // Row i holds a single entry, 2 in column i, so y is 2x and the dot product is twice the sum of
  // the squares of x.
  std::iota(start.begin(), start.end(), 0);
  std::iota(columns.begin(), columns.end(), 0);
  std::vector<double> values(n, 2), y(n);
  const std::vector<double> x = random_numbers<double>(n, 1);
  ozr_sparse_matrix_i4* matrix = nullptr;
  ASSERT_EQ(ozr_sparse_d_create_csr_i4(&matrix, 0, n, n, start.data(), start.data() + 1, columns.data(),
                                       values.data()),
            0);
  // The 0.0L makes the sum run in long double, which on many platforms rounds less than the double
  // result under test.
  const double exact = 2 * std::inner_product(x.begin(), x.end(), x.begin(), 0.0L);
  std::set<double> found;
  for (const int budget : budgets) {
    const budget_scope scope(budget);
    double d = 0;
    ASSERT_EQ(ozr_sparse_d_dotmv_i4(OZR_SPARSE_PLAIN, 1, matrix, general, x.data(), 0, y.data(), &d), 0);
    EXPECT_NEAR(d, exact, 1e-12 * exact);
    // Being near the exact value isn't enough: the set ends up with one member only if each budget
    // gave the same number.
    found.insert(d);
  }
  EXPECT_EQ(found.size(), 1u);
  EXPECT_EQ(ozr_sparse_destroy_i4(matrix), 0);
}

// A matrix without lines still has an output when it is transposed: beta applies to it.
TEST(ProductsWithoutLines, ApplyBeta) {
  using call = calls<double, std::int64_t>;
  for (const storage_format format : {storage_format::csr, storage_format::csc, storage_format::coo}) {
    const bool by_columns = format == storage_format::csc;
    // Either way the product has three outputs and no inputs: 3 by 0 used plainly, or 0 by 3
    // transposed.
    const held_matrix<double, std::int64_t> matrix(by_columns ? dense<double>(3, 0) : dense<double>(0, 3),
                                                   {format});
    const std::int32_t op = by_columns ? OZR_SPARSE_PLAIN : OZR_SPARSE_TRANSPOSED;
    // The input has no elements, but a null pointer would be refused as an argument, so there is
    // one number to point to.
    const double x = 0;
    std::vector<double> y = {1, 2, 3};
    EXPECT_EQ(call::mv(op, 1, matrix, general, &x, 2, y.data()), 0);
    EXPECT_EQ(y, (std::vector<double>{2, 4, 6}));
    y[1] = not_a_number<double>();
    EXPECT_EQ(call::mv(op, 1, matrix, general, &x, 0, y.data()), 0);
    EXPECT_EQ(y, std::vector<double>(3));
  }
}

// Callers rely on the last bits of complex dot products: one term after the other, each product rounded.
template <class T>
void expect_ordered_dot(void (*dot)(std::int64_t, const T*, const T*, T*)) {
  const std::vector<T> x = random_numbers<T>(1000, 1), y = random_numbers<T>(1000, 2);
  volatile ozr::real_of<T> re = 0, im = 0, term;  // keeps the compiler from fusing or reordering
  // This is the sum of conj(x) times y, part by part. For x = 1+2i and y = 3+4i the real part gets
  // 3, then 8, and the imaginary part 4, then minus 6, which gives 11-2i.
  for (std::size_t i = 0; i < x.size(); ++i) {
    term = x[i].real() * y[i].real();
    re = re + term;
    term = x[i].imag() * y[i].imag();
    re = re + term;
    term = x[i].real() * y[i].imag();
    im = im + term;
    term = x[i].imag() * y[i].real();
    im = im - term;
  }
  T sum;
  dot(1000, x.data(), y.data(), &sum);
  EXPECT_EQ(sum, T(re, im));
  // sum still holds the previous result, so a negative length must actively write zero and not
  // merely return.
  dot(-1, x.data(), y.data(), &sum);
  EXPECT_EQ(sum, T());
}
TEST(Dot, AddsComplexTermsInOrder) {
  expect_ordered_dot(ozr_sparse_c_dot_i8);
  expect_ordered_dot(ozr_sparse_z_dot_i8);
}

TEST(ProductErrors, ComeBeforeTheOutputIsTouched) {
  using call = calls<double, std::int64_t>;
  const held_matrix<double, std::int64_t> square(random_matrix<double>(4, 4, 2, 1), {});
  const held_matrix<double, std::int64_t> tall(random_matrix<double>(4, 2, 2, 1), {});
  // Handles of float and double matrices have the same C++ type here, so only a check at run time
  // can tell them apart.
  const held_matrix<float, std::int64_t> other_type(random_matrix<float>(4, 4, 2, 1), {});
  held_matrix<double, std::int64_t> pattern(random_matrix<double>(4, 4, 2, 1), {});
  pattern->storage->values = nullptr;
  constexpr ozr_sparse_descriptor symmetric = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER,
                                               OZR_SPARSE_STORED_DIAGONAL};
  const std::vector<double> x(4, 1.0), untouched(4, 5.0);
  const double* const in = x.data();
  std::vector<double> y = untouched;
  double d = 5, *const out = y.data();
  // The first case is wrong twice, with operation 99 and no matrix, and expects 1: null arguments
  // are reported before bad codes, which give 3.
  const struct {
    int status;
    std::int32_t op;
    const call::matrix* matrix;
    ozr_sparse_descriptor how;
    const double* x;
    double* y;
  } cases[] = {
      {1, 99, nullptr, general, in, out},
      {1, 10, square, general, nullptr, out},
      {1, 10, square, general, in, nullptr},
      {3, 13, square, general, in, out},
      {3, 10, square, {27, 40, 50}, in, out},
      {3, 10, square, {OZR_SPARSE_TRIANGULAR, 43, 50}, in, out},
      {3, 10, square, {OZR_SPARSE_DIAGONAL, 99, 52}, in, out},
      {3, 10, tall, symmetric, in, out},
      {3, 10, other_type, general, in, out},
      {6, 10, pattern, general, in, out},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "status " << c.status << ", operation " << c.op << ", type "
                                    << c.how.type);
    // With a factor of 0 for y, a call that wrongly went ahead would overwrite the fives.
    EXPECT_EQ(call::mv(c.op, 1, c.matrix, c.how, c.x, 0, c.y), c.status);
    EXPECT_EQ(call::dotmv(c.op, 1, c.matrix, c.how, c.x, 0, c.y, &d), c.status);
    // As the test of dense products shows, mm accepts a symmetric reading of a CSR matrix that
    // isn't square. With tall it would succeed and write to y.
    if (c.matrix != tall) {
      EXPECT_EQ(call::mm(c.op, 1, c.matrix, c.how, OZR_SPARSE_ROW_MAJOR, c.x, 1, 1, 0, c.y, 1), c.status);
    }
  }
  // The dot product would read more of x than there is.
  EXPECT_EQ(call::dotmv(10, 1, tall, general, in, 0, out, &d), 3);
  EXPECT_EQ(call::dotmv(10, 1, square, general, in, 0, out, nullptr), 1);
  EXPECT_EQ(call::mm(10, 1, square, general, 103, in, 1, 1, 0, out, 1), 3);
  // Zero columns count as an error, not as an empty product that succeeds.
  EXPECT_EQ(call::mm(10, 1, square, general, OZR_SPARSE_ROW_MAJOR, in, 0, 1, 0, out, 1), 3);
  EXPECT_EQ(call::mm(10, 1, square, general, OZR_SPARSE_ROW_MAJOR, in, 1, 1, 0, out, -1), 3);
  // One check at the end is enough, because y and d are never reset between the calls.
  EXPECT_EQ(y, untouched);
  EXPECT_EQ(d, 5);
}

}  // namespace
