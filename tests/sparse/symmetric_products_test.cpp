// Products whose result is symmetric: A A' and A B A', sparse and dense. Only upper triangles are compared.
#include "common/sparse/row_view.h"
#include "tests/sparse/readings.h"
#include "tests/sparse/result_arrays.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::operation;

// Whole blocks on the diagonal, and everything right of them.
template <class T>
dense<T> upper(dense<T> matrix, std::int64_t block_size = 1) {
  // In row i the columns before i / block_size * block_size are cleared, and that is where the
  // diagonal block of the row begins. With blocks of 3, row 4 loses columns 0 to 2 and keeps
  // column 3, although (4, 3) lies below the diagonal. With the default of 1, exactly the elements
  // below the diagonal go.
  for (std::int64_t i = 0; i < matrix.rows; ++i) {
    for (std::int64_t j = 0; j < i / block_size * block_size; ++j) matrix(i, j) = T{};
  }
  return matrix;
}

// Arrays that stages hand on, for the product of a matrix and its conjugate transpose.
template <class T, class I>
struct staged_result : result_arrays<T, I> {
  using call = calls<T, I>;
  using result_arrays<T, I>::base, result_arrays<T, I>::row_start, result_arrays<T, I>::col_index,
      result_arrays<T, I>::values;

  // Runs one stage and returns its status. The addresses of values, col_index and row_start are
  // handed over, so a stage finds what the one before it left there, and all stages of one product
  // have to run on the same object. The matrix and its conjugate transpose are two separate sets
  // of arrays that the caller keeps in step.
  int syrk(std::int32_t stage, std::int32_t op, const held_matrix<T, I>& a, const held_matrix<T, I>& t) {
    const row_view<I> left(*a.handle), right(*t.handle);
    const I rows = a->storage->rows, columns = a->storage->columns;
    if (a.how.format == storage_format::csr) {
      return call::csr_syrk(stage, op, rows, columns, a.how.base, a.values.data(), left.col_index,
                            left.row_start, left.row_end, t.how.base, t.values.data(), right.col_index,
                            right.row_start, right.row_end, base, &values, &col_index, &row_start);
    }
    // Layout and block size are passed once, taken from a, so t must share them. The tests ensure
    // this by copying the form of a before they change its base or gaps.
    return call::bsr_syrk(stage, op, rows, columns, a.how.base, a.values.data(), left.col_index,
                          left.row_start, left.row_end, t.how.base, t.values.data(), right.col_index,
                          right.row_start, right.row_end, base, &values, &col_index, &row_start,
                          a->storage->block_layout, a->storage->block_size);
  }

  // Works in stages like syrk, with B between the outer factors. The descriptor tells which
  // triangle of B counts and whether its diagonal is read.
  int sypr(std::int32_t stage, std::int32_t op, const held_matrix<T, I>& a, const held_matrix<T, I>& t,
           const ozr_sparse_descriptor& how, const held_matrix<T, I>& b) {
    const row_view<I> left(*a.handle), right(*t.handle);
    const I rows = a->storage->rows, columns = a->storage->columns;
    if (a.how.format == storage_format::csr) {
      return call::csr_sypr(stage, op, rows, columns, a.how.base, a.values.data(), left.col_index,
                            left.row_start, left.row_end, t.how.base, t.values.data(), right.col_index,
                            right.row_start, right.row_end, how, b, base, &values, &col_index, &row_start);
    }
    // B brings its own layout but no block size of its own, so its blocks must be as large as
    // those of a.
    return call::bsr_sypr(stage, op, rows, columns, a.how.base, a.values.data(), left.col_index,
                          left.row_start, left.row_end, t.how.base, t.values.data(), right.col_index,
                          right.row_start, right.row_end, how, b, base, &values, &col_index, &row_start,
                          a->storage->block_layout, b->storage->block_layout, a->storage->block_size);
  }

  // The result is square, so one count serves for rows and columns. It counts blocks: a result of
  // order 20 in blocks of 2 is read with rows 10 and n 2.
  dense<T> as_dense(std::int64_t rows, std::int64_t n, bool by_columns) const {
    return result_arrays<T, I>::as_dense(rows, rows, n, by_columns);
  }
};

// Stage 90 alone has to give the same result as stage 91 followed by stage 92.
const std::vector<std::int32_t> stages_of_results[] = {{90}, {91, 92}};

template <class Kind>
struct SymmetricProducts : test_of_all_threads {};
TYPED_TEST_SUITE(SymmetricProducts, all_kinds);

TYPED_TEST(SymmetricProducts, OfAMatrixAndItsTransposeComeInStages) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  // Both dimensions must be multiples of each block size used below, because the result is read
  // back as expected.rows / n rows of blocks.
  const dense<T> a = random_matrix<T>(30, 20, 4, 1), t = a.under(operation::conj_transposed);
  for (const form& how : all_forms()) {
    if (how.format != storage_format::csr && how.format != storage_format::bsr) continue;
    form transposed = how;
    // The transpose gets the other base and the other choice of gaps. A product that applied the
    // base of A to both inputs would read columns that are off by one.
    transposed.base = 1 - how.base;
    transposed.has_gaps = !how.has_gaps;
    const held_matrix<T, I> held_a(a, how), held_t(t, transposed);
    for (const std::int32_t op : operations) {
      const bool plain = op == OZR_SPARSE_PLAIN;
      // The plain operation gives A A' of order 30, the others A' A of order 20. Clearing goes by
      // whole blocks, since a diagonal block is stored in full.
      const dense<T> expected = upper(plain ? product(a, t) : product(t, a), how.block_size);
      for (const auto& stages : stages_of_results) {
        staged_result<T, I> c;
        // The result follows the base of A, not that of the transpose, which differs.
        c.base = static_cast<I>(how.base);
        int budget = 3;  // another one in each stage
        for (const std::int32_t stage : stages) {
          SCOPED_TRACE(testing::Message() << how << ", operation " << op << ", stage " << stage);
          const budget_scope scope(budget);
          // The budget goes from 3 to 8 and would go back to 3. Stage 91 thus runs with 3 and
          // stage 92 with 8, so a later stage can't count on the division of work that an earlier
          // one used.
          budget = 11 - budget;
          ASSERT_EQ(c.syrk(stage, op, held_a, held_t), 0);
        }
        const std::int64_t n = how.block_size;
        // The expected matrix is zero left of its diagonal blocks, so a nonzero value that the
        // product stores there fails as well.
        ASSERT_EQ(c.as_dense(expected.rows / n, n, how.layout == OZR_SPARSE_COLUMN_MAJOR), expected);
      }
    }
  }
}

TYPED_TEST(SymmetricProducts, AroundASparseMatrixComeInStages) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  const dense<T> a = random_matrix<T>(14, 20, 4, 1), t = a.under(operation::conj_transposed);
  // After stages 93 and 94 the column indices exist but the values are still to come from stage
  // 92. That leaves room to reorder the columns in between, which the loop below does.
  const std::vector<std::int32_t> sequences[] = {{90}, {91, 92}, {93, 92}, {91, 94, 92}};
  for (const form& how : all_forms()) {
    if (how.format != storage_format::csr && how.format != storage_format::bsr) continue;
    form transposed = how;
    transposed.base = 1 - how.base;
    const std::int64_t n = how.block_size;
    const held_matrix<T, I> held_a(a, how), held_t(t, transposed);
    for (const std::int32_t op : operations) {
      const bool plain = op == OZR_SPARSE_PLAIN;
      // A is 14 x 20, so B has order 20 in A B A' and order 14 in A' B A.
      const std::int64_t order = plain ? a.columns : a.rows;
      const dense<T> stored = random_matrix<T>(order, order, 3, 5);
      for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER}) {
        for (const std::int32_t diagonal : {OZR_SPARSE_STORED_DIAGONAL, OZR_SPARSE_UNIT_DIAGONAL}) {
          // For a unit diagonal, the diagonal blocks are emptied before B is built. With blocks of
          // 2, row 3 loses columns 2 and 3. The loop condition includes the kind of diagonal, so a
          // stored one passes through unchanged.
          dense<T> whole = stored;
          for (std::int64_t i = 0; i < order && diagonal == OZR_SPARSE_UNIT_DIAGONAL; ++i) {
            // A diagonal that is stored keeps its values; these matrices store none.
            for (std::int64_t j = i / n * n; j < i / n * n + n; ++j) whole(i, j) = T{};
          }
          // B takes the form of A, which gives it the block size that the product assumes for all
          // three matrices.
          const held_matrix<T, I> b(whole, how);
          const ozr_sparse_descriptor reading = {OZR_SPARSE_HERMITIAN, fill, diagonal};
          // The expected value comes from the complete Hermitian matrix that the descriptor makes
          // of B, while the product under test gets B as stored, with both triangles filled.
          dense<T> middle = read_as(whole, reading);
          // Within blocks on the diagonal the named triangle counts, too.
          const dense<T> expected =
              upper(plain ? product(product(a, middle), t) : product(product(t, middle), a), n);
          for (const auto& stages : sequences) {
            staged_result<T, I> c;
            c.base = static_cast<I>(how.base);
            int budget = 2;
            for (const std::int32_t stage : stages) {
              SCOPED_TRACE(testing::Message() << how << ", operation " << op << ", fill " << fill
                                              << ", diagonal " << diagonal << ", stage " << stage);
              const budget_scope scope(budget);
              // Budgets alternate between 2 and 8, so the sequence 91, 94, 92 runs with 2, 8 and
              // 2.
              budget = 10 - budget;
              ASSERT_EQ(c.sypr(stage, op, held_a, held_t, reading, b), 0);
              // Sorting moves the column indices before any values exist. Stage 92 must then place
              // each value by the index it finds, not by the order in which the earlier stage
              // wrote the columns.
              if (stage == 93 || stage == 94) c.sort_columns(expected.rows / n);
            }
            SCOPED_TRACE(testing::Message()
                         << how << ", operation " << op << ", fill " << fill << ", diagonal " << diagonal);
            ASSERT_EQ(c.as_dense(expected.rows / n, n, how.layout == OZR_SPARSE_COLUMN_MAJOR), expected);
          }
        }
      }
    }
  }
}

// A square matrix in a larger array, of one layout. What lies outside of the upper triangle must stay.
template <class T>
struct dense_array {
  // The leading dimension exceeds the order by 2, so each row or column ends in two elements that
  // don't belong to the matrix. It has to be declared before elements, whose size is computed from
  // it during construction.
  std::int64_t order, ld;
  bool by_rows;
  std::vector<T> elements;

  dense_array(std::int64_t order, std::int32_t layout, T fill)
      : order(order), ld(order + 2), by_rows(layout == OZR_SPARSE_ROW_MAJOR), elements(ld * order, fill) {}
  // With order 3 and ld 5, element (1, 2) is at 1 * 5 + 2 = 7 by rows and at 1 + 2 * 5 = 11 by
  // columns.
  T& at(std::int64_t i, std::int64_t j) { return elements[by_rows ? i * ld + j : i + j * ld]; }
};

TYPED_TEST(SymmetricProducts, WithDenseResultsFormUpperTriangles) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  const dense<T> a = random_matrix<T>(21, 17, 4, 1), t = a.under(operation::conj_transposed);
  const T alpha = make<T>(2, 1), untouched = make<T>(77, -7);
  for (const form& how : all_forms()) {
    if (how.format != storage_format::csr) continue;
    for (const std::int32_t op : operations) {
      const bool plain = op == OZR_SPARSE_PLAIN;
      // s is the left factor once the operation is applied, so the result has order s.rows: 21 for
      // the plain operation and 17 for the others.
      const dense<T>&s = plain ? a : t, &s_transposed = plain ? t : a;
      // B isn't made symmetric. The expected values are the upper triangle of S B S' for B just as
      // it stands.
      const dense<T> b = random_matrix<T>(s.columns, s.columns, 30, 3);
      for (const std::int32_t layout : {OZR_SPARSE_ROW_MAJOR, OZR_SPARSE_COLUMN_MAJOR}) {
        // Only the square part is overwritten below. The padding stays not-a-number, so a product
        // that reads beyond the order of B spoils its result visibly.
        dense_array<T> middle(b.rows, layout, not_a_number<T>());
        for (std::int64_t i = 0; i < b.rows; ++i) {
          for (std::int64_t j = 0; j < b.rows; ++j) middle.at(i, j) = b(i, j);
        }
        for (const T beta : {T{}, make<T>(3, 0)}) {
          for (const int budget : budgets) {
            for (const bool around : {false, true}) {
              SCOPED_TRACE(testing::Message()
                           << how << ", operation " << op << ", layout " << layout << ", beta " << beta
                           << ", budget " << budget << (around ? ", around B" : ""));
              const budget_scope scope(budget);
              const held_matrix<T, I> held(a, how);
              const dense<T> formed = product(around ? product(s, b) : s, s_transposed);
              dense_array<T> c(s.rows, layout, untouched);
              // Copied before the upper triangle changes, so the lower triangle and the padding
              // expect the untouched value. The loop then replaces only elements with j >= i.
              auto expected = c;
              for (std::int64_t i = 0; i < s.rows; ++i) {
                for (std::int64_t j = i; j < s.rows; ++j) {
                  // With beta 0 nothing that stood there survives.
                  if (beta == T{}) c.at(i, j) = not_a_number<T>();
                  expected.at(i, j) = alpha * formed(i, j) + (beta == T{} ? T{} : beta * untouched);
                }
              }
              const I ld = static_cast<I>(c.ld), ld_b = static_cast<I>(middle.ld);
              ASSERT_EQ(around ? call::syprd(op, held, middle.elements.data(), layout, ld_b, alpha, beta,
                                             c.elements.data(), layout, ld)
                               : call::syrkd(op, held, alpha, beta, c.elements.data(), layout, ld),
                        0);
              // The whole arrays are compared, padding included, so a write outside of the upper
              // triangle shows up here.
              ASSERT_TRUE(close(c.elements, expected.elements, 0));
            }
          }
        }
      }
    }
  }
}

// They keep nothing, so they see values that change in the caller's array, and no refusal can stop them.
TYPED_TEST(SymmetricProducts, TransposedIntoDenseResultsNeedNoMemory) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  constexpr std::int64_t n = 23;
  dense<T> a = random_matrix<T>(3000, n, 20, 1);  // enough for several threads
  held_matrix<T, I> held(a, {.base = 1});
  // The vectors of the test itself are allocated while the watch runs, so the zero expected at the
  // end concerns the requests of the library alone.
  const ozr_core::allocation_watch watch;
  // Both operations expect the conjugate transpose times A, so for complex elements the merely
  // transposed one conjugates, too.
  for (const std::int32_t op : {OZR_SPARSE_TRANSPOSED, OZR_SPARSE_CONJ_TRANSPOSED}) {
    const dense<T> expected = upper(product(a.under(operation::conj_transposed), a));
    for (const int budget : budgets) {
      const budget_scope scope(budget);
      dense<T> c(n, n);
      // The extra parentheses keep the comma between the template arguments from splitting the
      // macro's arguments.
      ASSERT_EQ((calls<T, I>::syrkd(op, held, 1, 0, c.elements.data(), OZR_SPARSE_ROW_MAJOR, n)), 0);
      ASSERT_TRUE(close(c.elements, expected.elements, 0)) << "operation " << op << ", budget " << budget;
    }
    // Model and caller's array are doubled together, so the second operation expects four times
    // the first result: a sum of 9 becomes 36. Values kept from the first call would still give 9.
    for (auto* values : {&a.elements, &held.values}) {
      for (T& value : *values) value *= 2;
    }
  }
  EXPECT_EQ(watch.requests(), 0);
}

TEST(SymmetricProducts, RefuseWhatHasNoMeaning) {
  using T = double;
  using I = std::int64_t;
  using call = calls<T, I>;
  const dense<T> a = random_matrix<T>(6, 4, 2, 1), b = random_matrix<T>(4, 4, 2, 2);
  const held_matrix<T, I> held_a(a, {}), held_t(a.under(operation::transposed), {}), held_b(b, {}),
      blocks(a, {storage_format::bsr, 0, OZR_SPARSE_ROW_MAJOR, 2}), rectangular(a, {});
  // Room for A A' of order 6. The elements have no values, as each call below is expected to be
  // refused.
  double c[36];
  EXPECT_EQ(call::syrkd(10, nullptr, 1, 0, c, 101, 6), OZR_SPARSE_NULL_ARGUMENT);
  EXPECT_EQ(call::syrkd(13, held_a, 1, 0, c, 101, 6), OZR_SPARSE_INVALID);
  EXPECT_EQ(call::syrkd(10, held_a, 1, 0, c, 101, -1), OZR_SPARSE_INVALID);
  EXPECT_EQ(call::syrkd(10, blocks, 1, 0, c, 101, 6), OZR_SPARSE_UNSUPPORTED);
  EXPECT_EQ(call::syprd(10, held_a, c, 101, 6, 1, 0, nullptr, 101, 6), OZR_SPARSE_NULL_ARGUMENT);
  // B comes in layout 101 and the result in 102; the two have to agree.
  EXPECT_EQ(call::syprd(10, held_a, c, 101, 6, 1, 0, c, 102, 6), OZR_SPARSE_UNSUPPORTED);

  struct refusal {
    ozr_sparse_descriptor how;
    const held_matrix<T, I>* b;
    int status;
  };
  const ozr_sparse_descriptor lower = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_STORED_DIAGONAL};
  // In turn: a symmetric reading that names no triangle, a general B, a B of 6 x 4, and a B in
  // blocks beside factors in rows.
  const refusal refusals[] = {
      {{OZR_SPARSE_SYMMETRIC, OZR_SPARSE_FULL, OZR_SPARSE_STORED_DIAGONAL}, &held_b, OZR_SPARSE_FAILED},
      {general, &held_b, OZR_SPARSE_UNSUPPORTED},
      {lower, &rectangular, OZR_SPARSE_FAILED},
      {lower, &blocks, OZR_SPARSE_FAILED}};
  for (const refusal& r : refusals) {
    staged_result<T, I> result;
    // The first stage of the product without B succeeds and leaves row_start behind. Without it
    // the check for null after the failure would prove nothing.
    ASSERT_EQ(result.syrk(91, 10, held_a, held_t), 0);
    EXPECT_EQ(result.sypr(92, 10, held_a, held_t, r.how, *r.b), r.status);
    EXPECT_EQ(result.row_start, nullptr);  // a failure frees the arrays that it was given
  }
}

TEST(SymmetricProducts, SurviveRefusedMemory) {
  using T = ozr_complex16;
  using I = std::int32_t;
  using call = calls<T, I>;
  const dense<T> a = random_matrix<T>(12, 9, 3, 1), t = a.under(operation::conj_transposed);
  const dense<T> b = random_matrix<T>(9, 9, 3, 2);
  const ozr_sparse_descriptor how = {OZR_SPARSE_HERMITIAN, OZR_SPARSE_UPPER, OZR_SPARSE_STORED_DIAGONAL};
  const dense<T> expected = upper(product(product(a, read_as(b, how)), t));
  for_each_refused_allocation([&] {
    // The handles are made anew in each round, so nothing that an earlier round left in them can
    // spare a request.
    const held_matrix<T, I> held_a(a, {}), held_t(t, {}), held_b(b, {});
    int failures = 0;  // one request is refused, whichever attempt meets it
    // Both attempts share the handles. When one of them fails, the other has to succeed, which
    // shows that a refusal leaves the inputs usable.
    for (int attempt = 0; attempt < 2; ++attempt) {
      staged_result<T, I> c;
      const int counted = c.sypr(91, 10, held_a, held_t, how, held_b);
      // The second stage runs only if the first succeeded; otherwise the first status stands for
      // the attempt.
      const int done = counted ? counted : c.sypr(92, 10, held_a, held_t, how, held_b);
      if (done == 0) {
        ASSERT_EQ(c.as_dense(12, 1, false), expected);
      } else {
        ASSERT_EQ(++failures, 1);
        ASSERT_TRUE(done == OZR_SPARSE_NO_MEMORY || done == OZR_SPARSE_FAILED) << done;
        // A failure in either stage has to leave all three pointers null, not just the one that
        // was being filled.
        ASSERT_TRUE(!c.row_start && !c.col_index && !c.values);
      }
    }
    std::vector<T> dense_c(144);
    // If the refused request falls into this call, the repetition must succeed. If the stages
    // above already met it, the first call succeeds.
    if (call::syrkd(10, held_a, T(1), T(0), dense_c.data(), 101, 12) != 0) {
      ASSERT_EQ(call::syrkd(10, held_a, T(1), T(0), dense_c.data(), 101, 12), 0);
    }
  });
}

}  // namespace
