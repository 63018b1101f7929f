// Products that were announced and prepared.
#include <limits>

#include "src/sparse/call.h"
#include "src/sparse/optimize/entry_points.h"
#include "tests/sparse/readings.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::operation;

// A held matrix that can also announce its products and compare them with dense reference results.
// Most tests call prepare first and expect_products after it; without prepare, the same check runs
// on whatever the handle has at that time.
template <class T, class I>
struct announced : held_matrix<T, I> {
  using call = calls<T, I>;
  using held_matrix<T, I>::held_matrix;

  // The answer to the hints together with that of the analysis.
  int prepare(std::int32_t op, const ozr_sparse_descriptor& how, I expected_calls) {
    auto* const matrix = this->handle;
    // Bitwise or evaluates all four calls, where a logical one would stop at the first nonzero
    // status. The result is 0 just if each of them returned 0.
    return call::set_mv_hint(matrix, op, how, expected_calls) |
           call::set_dotmv_hint(matrix, op, how, expected_calls) |
           call::set_mm_hint(matrix, op, how, OZR_SPARSE_ROW_MAJOR, 3, expected_calls) |
           call::optimize(matrix);
  }

  // alpha op(A) x + beta y by all three routines, in whole numbers.
  void expect_products(std::int32_t op, const ozr_sparse_descriptor& how, const dense<T>& op_a) {
    auto* const matrix = this->handle;
    // Whole numbers of this size are added and multiplied without rounding, so the comparisons
    // below can demand a difference of 0.
    const T alpha = make<T>(2, 1), beta = make<T>(-1, 1);
    const std::vector<T> x = whole_numbers<T>(op_a.columns, 1), old = whole_numbers<T>(op_a.rows, 2);
    // With a beta of zero, y must be overwritten without being read: NaN times zero is still NaN
    // and would fail the comparison.
    std::vector<T> y(op_a.rows, not_a_number<T>());
    ASSERT_EQ(call::mv(op, alpha, matrix, how, x.data(), T{}, y.data()), 0);
    ASSERT_TRUE(close(y, multiply(alpha, op_a, column(x), T{}, column(old)).elements, 0));
    const std::vector<T> product = multiply(alpha, op_a, column(x), beta, column(old)).elements;
    // The dot product pairs y[i] with x[i], so y must not be longer than x. For a 20 by 12 matrix
    // that rules out the plain operation and leaves the transposed ones, which give 12 rows and 20
    // columns.
    if (op_a.rows <= op_a.columns && !has_odd_blocks(*matrix)) {
      y = old;
      T d{}, sum{};
      ASSERT_EQ(call::dotmv(op, alpha, matrix, how, x.data(), beta, y.data(), &d), 0);
      ASSERT_TRUE(close(y, product, 0));
      for (std::size_t i = 0; i < y.size(); ++i) sum += ozr::conjugate(x[i]) * y[i];
      ASSERT_EQ(d, sum);
    }
    y = old;
    // One row-major column with leading dimensions of 1 lies in memory just as a vector does, so
    // the same x, y and product serve here. The routine may refuse a combination; then there is no
    // result to compare.
    const int done =
        call::mm(op, alpha, matrix, how, OZR_SPARSE_ROW_MAJOR, x.data(), 1, 1, beta, y.data(), 1);
    if (done == 0) {
      ASSERT_TRUE(close(y, product, 0));
    }
  }
};

template <class Kind>
struct AnalysedProducts : testing::Test {};
TYPED_TEST_SUITE(AnalysedProducts, all_kinds);

TYPED_TEST(AnalysedProducts, EqualPlainOnes) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  for (const shape& size : {shape{20, 20}, shape{20, 12}, shape{10, 22}}) {
    dense<T> model = random_matrix<T>(size.rows, size.columns, 6, 5);
    // A diagonal of 3 makes a stored diagonal differ from a unit one, so a plan that mixes them up
    // gives other products.
    for (std::int64_t i = 0; i < std::min(size.rows, size.columns); ++i) model(i, i) = T(3);
    for (const form& how : all_forms()) {
      // Different counts lead to different preparations: PaddingNeverMatters below expects a
      // sliced copy after 199 and a slab copy after 299.
      for (const I expected_calls : {100, 199, 299}) {
        for (const std::int32_t memory : {OZR_SPARSE_NO_COPIES, OZR_SPARSE_COPIES}) {
          announced<T, I> matrix(model, how);
          call::set_memory_hint(matrix, memory);
          // All announcements stay: each new one finds what the others have left.
          for (const ozr_sparse_descriptor& read : all_descriptors()) {
            // Only a square matrix can be completed from one of its triangles, so the two mirrored
            // types are left out for the other shapes.
            const bool mirrored = read.type == OZR_SPARSE_SYMMETRIC || read.type == OZR_SPARSE_HERMITIAN;
            if (mirrored && size.rows != size.columns) continue;
            // For coordinates, a block-diagonal descriptor is expected to give the product of the
            // whole matrix, as if it were general.
            const bool is_general =
                how.format == storage_format::coo && read.type == OZR_SPARSE_BLOCK_DIAGONAL;
            const dense<T> a = is_general ? model : read_as(model, read, how.block_size);
            for (const std::int32_t op : operations) {
              SCOPED_TRACE(testing::Message()
                           << size.rows << " by " << size.columns << ' ' << how << ", type " << read.type
                           << ", fill " << read.fill << ", diagonal " << read.diagonal << ", operation " << op
                           << ", expected calls " << expected_calls << ", memory " << memory);
              ASSERT_EQ(matrix.prepare(op, read, expected_calls), 0);
              matrix.expect_products(op, read, a.under(operation{op}));
              // A failed ASSERT leaves just expect_products, so without this the loops would go on
              // and report the same trouble many times over.
              if (testing::Test::HasFatalFailure()) return;
            }
          }
        }
      }
    }
  }
}

// One plan serves both kinds of diagonal of a block-triangular matrix.
TYPED_TEST(AnalysedProducts, TakeTheDiagonalThatTheCallNames) {
  using T = typename TypeParam::element;
  constexpr ozr_sparse_descriptor stored = {25, 40, 50}, unit = {25, 40, 51};
  const dense<T> model = random_matrix<T>(6, 6, 5, 5);
  // The plan is made with one diagonal and used with the other, in both directions. The expected
  // product follows the descriptor of the call, so the diagonal of the hint must not be fixed in
  // what was prepared.
  for (const auto& [hinted, called] : {std::pair(unit, stored), std::pair(stored, unit)}) {
    for (const std::int32_t op : operations) {
      SCOPED_TRACE(testing::Message() << "diagonal " << called.diagonal << ", operation " << op);
      // The block size of 2 has to agree with the one given to read_as below, since it decides
      // which elements belong to the diagonal blocks.
      announced<T, typename TypeParam::index> matrix(model,
                                                     {storage_format::bsr, 0, OZR_SPARSE_ROW_MAJOR, 2});
      ASSERT_EQ(matrix.prepare(op, hinted, 100), 0);
      matrix.expect_products(op, called, read_as(model, called, 2).under(operation{op}));
    }
  }
}

// An analysis may choose another way where there are threads. Whatever it prepared comes out the same for every budget.
TYPED_TEST(AnalysedProducts, DontDependOnTheBudget) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr std::int64_t n = 500, per_row = 40;
  dense<T> model = random_matrix<T>(n, n, per_row, 3);
  const std::vector<T> scales = random_numbers<T>(n, 1), x = random_numbers<T>(n, 2);
  for (std::int64_t i = 0; i < n * n; ++i) model.elements[i] *= scales[i % n];
  const ozr_sparse_descriptor symmetric = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_UPPER,
                                           OZR_SPARSE_STORED_DIAGONAL};
  for (const auto& [how, op] :
       {std::pair(general, OZR_SPARSE_PLAIN), std::pair(general, OZR_SPARSE_CONJ_TRANSPOSED),
        std::pair(symmetric, OZR_SPARSE_PLAIN)}) {
    const dense<T> op_a = read_as(model, how).under(operation{op});
    const std::vector<T> product = multiply(T(1), op_a, column(x), T{}, column(x)).elements;
    for (const I expected_calls : {100, 199, 299}) {
      SCOPED_TRACE(testing::Message()
                   << "type " << how.type << ", operation " << op << ", expected calls " << expected_calls);
      for (const int budget_of_analysis : {1, 8}) {
        announced<T, I> matrix(model, {});
        {
          // The scope ends with the analysis. The products below set budgets of their own, so a
          // plan has to work whatever budget it was made under.
          const budget_scope scope(budget_of_analysis);
          ASSERT_EQ(matrix.prepare(op, how, expected_calls), 0);
        }
        std::vector<T> first;
        for (const int budget : budgets) {
          const budget_scope scope(budget);
          std::vector<T> y(n, not_a_number<T>());
          ASSERT_EQ(call::mv(op, T(1), matrix, how, x.data(), T{}, y.data()), 0);
          if (first.empty()) first = y;
          // The first result is the measure for the other budgets, and not even a rounding
          // difference is allowed between them. Only the comparison with the dense product after
          // the loop tolerates rounding, because a plan may add in another order.
          ASSERT_TRUE(close(y, first, 0)) << "budget " << budget;
        }
        EXPECT_TRUE(close(first, product, tolerance<T>(2 * per_row, 40)));
      }
    }
  }
}

// What each kind of announcement leads to: the answers for 64-bit and 32-bit indices, and whether the plan
// then gets a function.
TEST(ProductAnalysis, AnswersByKind) {
  constexpr ozr_sparse_descriptor symmetric = {21, 40, 50}, unit_symmetric = {21, 40, 51},
                                  hermitian = {22, 40, 50}, triangular = {23, 40, 50},
                                  unit_triangular = {23, 41, 51}, diagonal = {24, 0, 50},
                                  block_triangular = {25, 40, 50}, block_diagonal = {26, 0, 50};
  const struct {
    storage_format format;
    plan_list routine;
    std::int32_t op;
    ozr_sparse_descriptor how;
    bool has_gaps;
    int wide, narrow;
    bool has_function;
    std::int32_t base = 0;  // 1 doesn't go with row-major blocks
  } cases[] = {
      {storage_format::csr, mv_plans, 10, general, false, 0, 0, true},
      {storage_format::csr, mv_plans, 12, general, true, 0, 0, true},
      {storage_format::csr, mv_plans, 10, general, true, 6, 6, false},
      {storage_format::csr, mv_plans, 11, symmetric, false, 0, 0, true},
      {storage_format::csr, mv_plans, 12, symmetric, false, 6, 6, false},
      {storage_format::csr, mv_plans, 10, unit_symmetric, false, 6, 6, false},
      {storage_format::csr, mv_plans, 10, hermitian, false, 6, 6, false},
      {storage_format::csr, dotmv_plans, 10, triangular, false, 6, 6, false},
      {storage_format::csr, dotmv_plans, 10, symmetric, true, 6, 6, false},
      {storage_format::csr, mm_plans, 10, general, true, 6, 0, true},
      {storage_format::csr, mm_plans, 10, symmetric, true, 6, 0, true},
      {storage_format::csr, mm_plans, 12, symmetric, false, 0, 0, false},
      {storage_format::csr, mm_plans, 11, triangular, false, 0, 0, false},
      {storage_format::csr, mm_plans, 10, block_diagonal, false, 6, 0, false},
      {storage_format::bsr, mv_plans, 10, general, false, 0, 0, true},
      {storage_format::bsr, mv_plans, 10, symmetric, true, 6, 0, true},
      {storage_format::bsr, mv_plans, 11, triangular, false, 0, 0, true},
      {storage_format::bsr, mv_plans, 12, triangular, false, 0, 0, false},
      {storage_format::bsr, mv_plans, 10, unit_triangular, false, 0, 0, false},
      {storage_format::bsr, mv_plans, 12, block_triangular, false, 0, 0, true},
      {storage_format::bsr, mv_plans, 10, diagonal, false, 6, 6, false},
      {storage_format::bsr, mm_plans, 11, general, false, 0, 0, true},
      {storage_format::bsr, mm_plans, 10, symmetric, false, 0, 0, true},
      {storage_format::bsr, mm_plans, 10, triangular, false, 6, 6, false},
      {storage_format::bsr, mv_plans, 10, symmetric, false, 6, 6, false, 1},
      {storage_format::bsr, mm_plans, 10, symmetric, false, 0, 0, true, 1},
  };
  // The unnamed last parameter is there for deduction alone: std::int64_t{} or std::int32_t{}
  // fixes I, and with it the types of the matrix and the plan and the choice between wide and
  // narrow.
  const auto check = [&]<class I>(auto* csr_mv, auto* csr_dotmv, auto* csr_mm, auto* bsr_mv, auto* bsr_mm,
                                  I) {
    for (const auto& c : cases) {
      const bool is_bsr = c.format == storage_format::bsr, is_wide = sizeof(I) == 8;
      SCOPED_TRACE(testing::Message() << (is_bsr ? "BSR" : "CSR") << ", list " << c.routine << ", type "
                                      << c.how.type << ", diagonal " << c.how.diagonal << ", operation "
                                      << c.op << (c.has_gaps ? ", gaps, " : ", ") << sizeof(I) << " bytes");
      const held_matrix<double, I> matrix(
          random_matrix<double>(8, 8, 3, 1),
          {c.format, c.base, OZR_SPARSE_ROW_MAJOR, is_bsr ? 2 : 1, c.has_gaps});
      plan_node<I> plan = {};
      plan.op = operation{c.op};
      plan.how = decode(c.how);
      // dotmv_plans picks the CSR function whatever the format is, so the table may pair it with
      // CSR alone, as it does.
      auto* const analyse = c.routine == mm_plans      ? (is_bsr ? bsr_mm : csr_mm)
                            : c.routine == dotmv_plans ? csr_dotmv
                                                       : (is_bsr ? bsr_mv : csr_mv);
      const int expected = is_wide ? c.wide : c.narrow;
      EXPECT_EQ(analyse(matrix.handle, &plan), expected);
      // A nonzero answer has to leave the callback empty. The CSR case of mm_plans with a general
      // matrix and gaps has the answers 6 and 0: no function is expected with 64-bit indices, but
      // one is with 32-bit ones. An answer of 0 can also come without a function, where
      // has_function is false.
      EXPECT_EQ(plan.callback != nullptr, c.has_function && expected == 0);
      EXPECT_EQ(analyse(nullptr, &plan), 1);
    }
  };
  check(ozr_sparse_optimize_csr_mv_i8, ozr_sparse_optimize_csr_dotmv_i8, ozr_sparse_optimize_csr_mm_i8,
        ozr_sparse_optimize_bsr_mv_i8, ozr_sparse_optimize_bsr_mm_i8, std::int64_t{});
  check(ozr_sparse_optimize_csr_mv_i4, ozr_sparse_optimize_csr_dotmv_i4, ozr_sparse_optimize_csr_mm_i4,
        ozr_sparse_optimize_bsr_mv_i4, ozr_sparse_optimize_bsr_mm_i4, std::int32_t{});
}

// An infinity in x stays in the rows that refer to it, though copies are padded.
TEST(ProductAnalysis, PaddingNeverMatters) {
  using I = std::int64_t;
  using call = calls<double, I>;
  constexpr I n = 21;
  dense<double> model(n, n);
  for (I i = 0; i < n; ++i) model(i, i) = 1;
  // Row 3 now refers to columns 0, 3 and 7, and row 17 to 4 and 17. With infinities in x[0] and
  // x[8], rows 0 and 8 meet one on the diagonal and row 3 through column 0, while row 17 adds
  // finite numbers.
  model(3, 0) = model(3, 7) = model(17, 4) = 1;
  std::vector<double> x(n, 1.0);
  x[0] = x[8] = std::numeric_limits<double>::infinity();
  for (const I expected_calls : {199, 299}) {
    announced<double, I> matrix(model, {});
    ASSERT_EQ(matrix.prepare(OZR_SPARSE_PLAIN, general, expected_calls), 0);
    const analysis_block<I>& made = *matrix->storage->analysis;
    // Each count has to give one of the two copies and not the other, so that both padded forms
    // are really run.
    EXPECT_EQ(made.sliced_copy != nullptr, expected_calls == 199);
    EXPECT_EQ(made.slab_copy != nullptr, expected_calls == 299);
    std::vector<double> y(n, 5.0);
    ASSERT_EQ(call::mv(OZR_SPARSE_PLAIN, 1, matrix, general, x.data(), 0, y.data()), 0);
    // Padding that multiplied zero by an infinity would add NaN and turn the infinite sum of row
    // 0, 3 or 8 into NaN, for which isinf is false.
    for (I i = 0; i < n; ++i) EXPECT_EQ(std::isinf(y[i]), i == 0 || i == 3 || i == 8) << i;
  }
}

// A beta of 1 leaves an infinity in y as it is, in every kernel.
TEST(ProductAnalysis, FactorsOfOneChangeNothing) {
  using T = ozr_complex16;
  using I = std::int32_t;
  constexpr double infinity = std::numeric_limits<double>::infinity();
  dense<T> model(8, 8);
  for (I i = 0; i < 8; ++i) model(i, i) = 2;
  // Each element is (inf, 1) + 2 * (1, 1) = (inf, 3). A full complex product of beta (1, 0) and
  // (inf, 1) would have the imaginary part 1 * 1 + 0 * inf, which is NaN, so a kernel has to leave
  // out a beta of one.
  const std::vector<T> x(8, {1, 1}), expected(8, {infinity, 3});
  for (const form& how : all_forms()) {
    for (const I expected_calls : {0, 199, 299}) {
      announced<T, I> matrix(model, how);
      if (expected_calls > 0) matrix.prepare(OZR_SPARSE_PLAIN, general, expected_calls);
      std::vector<T> y(8, {infinity, 1});
      ASSERT_EQ((calls<T, I>::mv(OZR_SPARSE_PLAIN, 1, matrix, general, x.data(), 1, y.data())), 0);
      EXPECT_EQ(y, expected) << how << ", expected calls " << expected_calls;
    }
  }
}

TEST(ProductAnalysis, AddsRepeatedEntries) {
  using I = std::int32_t;
  using call = calls<double, I>;
  std::vector<I> start = {0}, columns;
  std::vector<double> values;
  for (I row = 0; row < 9; ++row) {
    // A row holds its own column twice with column 2 in between, so most rows are unsorted and
    // have repeats. Values are the column plus 1: row 5 gives 6 + 3 + 6 = 15, and row 2 has the
    // same column three times, 3 + 3 + 3 = 9.
    for (const I column : {row, I{2}, row}) columns.push_back(column), values.push_back(column + 1);
    start.push_back(static_cast<I>(columns.size()));
  }
  for (const I expected_calls : {100, 199, 299}) {
    call::matrix* matrix = nullptr;
    call::create_csr(&matrix, 0, 9, 9, start.data(), start.data() + 1, columns.data(), values.data());
    call::set_mv_hint(matrix, OZR_SPARSE_PLAIN, general, expected_calls);
    ASSERT_EQ(call::optimize(matrix), 0);
    const std::vector<double> x(9, 1.0);
    std::vector<double> y(9);
    ASSERT_EQ(call::mv(OZR_SPARSE_PLAIN, 1, matrix, general, x.data(), 0, y.data()), 0);
    for (I row = 0; row < 9; ++row) EXPECT_EQ(y[row], 2 * (row + 1) + 3);
    call::destroy(matrix);
  }
}

TEST(ProductAnalysis, LeavesNoOldValuesWhereMemoryIsRefused) {
  using I = std::int64_t;
  using call = calls<double, I>;
  constexpr ozr_sparse_descriptor symmetric = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER,
                                               OZR_SPARSE_STORED_DIAGONAL};
  const dense<double> before = random_matrix<double>(8, 8, 3, 1);
  dense<double> after = before;
  // Doubling makes an outdated copy visible: it would give half of the expected product.
  for (double& element : after.elements) element *= 2;
  for_each_refused_allocation([&] {
    announced<double, I> matrix(before, {});
    call::set_mv_hint(matrix, OZR_SPARSE_PLAIN, symmetric, 1000);
    // The statuses are not checked, as a refused allocation may make a call fail. What counts is
    // that the products afterwards are those of the values stored last, whether or not an analysis
    // succeeded.
    call::optimize(matrix);
    matrix.store(after);
    call::optimize(matrix);
    matrix.expect_products(OZR_SPARSE_PLAIN, symmetric, read_as(after, symmetric));
  });
}

// Announced smoother steps have no say in products.
TEST(ProductAnalysis, IsIndependentOfSmoothers) {
  using I = std::int64_t;
  dense<double> model = random_matrix<double>(12, 12, 4, 2);
  for (I i = 0; i < 12; ++i) model(i, i) = 9;
  for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER, OZR_SPARSE_FULL}) {
    announced<double, I> matrix(model, {});
    const ozr_sparse_descriptor symmetric = {OZR_SPARSE_SYMMETRIC, fill, OZR_SPARSE_STORED_DIAGONAL};
    calls<double, I>::set_symgs_hint(matrix, OZR_SPARSE_PLAIN, symmetric, 10);
    calls<double, I>::optimize(matrix);
    // The smoother was announced for one type and fill, yet the products go through all
    // descriptors, so nothing prepared for it may leak into a product that reads the matrix in
    // another way.
    for (const ozr_sparse_descriptor& how : all_descriptors()) {
      SCOPED_TRACE(testing::Message() << "smoother of fill " << fill << ", product of type " << how.type);
      matrix.expect_products(OZR_SPARSE_PLAIN, how, read_as(model, how));
    }
  }
}

}  // namespace
