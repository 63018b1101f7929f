// Solves and sweeps that were announced and prepared.
#include <array>
#include <limits>
#include <memory>
#include <set>
#include <span>
#include <thread>

#include "platform/core/test_hooks.h"
#include "platform/wvt/test_hooks.h"
#include "src/sparse/call.h"
#include "src/sparse/optimize/entry_points.h"
#include "src/sparse/sweep.h"
#include "src/sparse/triangle.h"
#include "tests/sparse/connections.h"
#include "tests/sparse/readings.h"
#include "tests/sparse/result_arrays.h"
#include "tests/support/fenced.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::operation;

constexpr std::int32_t transpositions[] = {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSED};

constexpr ozr_sparse_descriptor triangle(std::int32_t fill,
                                         std::int32_t diagonal = OZR_SPARSE_STORED_DIAGONAL) {
  return {OZR_SPARSE_TRIANGULAR, fill, diagonal};
}
constexpr ozr_sparse_descriptor symmetric(std::int32_t fill) {
  return {OZR_SPARSE_SYMMETRIC, fill, OZR_SPARSE_STORED_DIAGONAL};
}

constexpr std::int32_t triangles[] = {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER};
constexpr std::int32_t fills[] = {OZR_SPARSE_FULL, OZR_SPARSE_LOWER, OZR_SPARSE_UPPER};
constexpr std::int32_t diagonals[] = {OZR_SPARSE_UNIT_DIAGONAL, OZR_SPARSE_STORED_DIAGONAL};

// They make up for every analysis that gains anything.
constexpr int many_calls = 1'000'000;

// The defaults describe a square matrix with indexes from 0, rows that follow each other without
// gaps, and each connection stored on both sides of the diagonal. Tests name only what differs.
struct oddities {
  std::int32_t base = 0;
  bool has_gaps = false;          // rows lie apart, with ends of their own
  bool is_one_sided = false;      // no entry has a mirror image
  std::int32_t more_columns = 0;  // than rows, with entries in the last rows
};

// Two handles of one symmetric matrix, for results with and without an analysis. Its rows are in no order,
// and its diagonal outweighs the connections.
template <class T, class I>
struct twins {
  using call = calls<T, I>;

  // Collects the entries row by row, lays them out as one set of arrays and creates both handles
  // from it. Only analysed ever gets hints; plain gives the results to compare with. Failures are
  // reported by EXPECT, since a constructor can't return from a fatal one.
  explicit twins(const connections& earlier, const oddities& odd = {})
      : rows(static_cast<I>(earlier.size())), columns(rows + odd.more_columns) {
    std::vector<std::vector<std::pair<I, T>>> entries(rows);
    for (I i = 0; i < rows; ++i) {
      const T value = make<T>((1 + i % 3) / 16.0, i % 2 / 16.0);
      // The diagonal comes first in its row, whatever the other columns are. The loop that lays
      // out the rows finds it with front(), and a test finds the one of row 7 at row_start[7].
      entries[i].push_back({i, T(2 + i % 4)});
      for (const std::int64_t other : earlier[i]) {
        const bool below = i / 700 % 2 == 0;
        // Without is_one_sided both conditions hold, and a connection is stored at (i, other) and
        // at (other, i) with one value. With it, rows 0 to 699 keep the entry below the diagonal,
        // rows 700 to 1399 the one above, and so on in turn.
        if (!odd.is_one_sided || below) entries[i].push_back({static_cast<I>(other), value});
        if (!odd.is_one_sided || !below) entries[other].push_back({i, value});
      }
      // The last row gets an entry in the first column beyond the square, the row before it in the
      // second. With 16 rows and 12 more columns, row 15 reaches column 16 and row 4 column 27.
      if (rows - i <= odd.more_columns) entries[i].push_back({2 * rows - 1 - i, value});
    }
    const auto place = [&] { return static_cast<I>(col_index.size()) + odd.base; };
    for (auto& row : entries) {
      // A row of 100 entries gets 100 / 32 * 4 = 12 on top of its diagonal, and a row of fewer
      // than 32 gets nothing.
      row.front().second += T(row.size() / 32 * 4);  // also where a row is full
      // Long sums round more often, so the tolerances of all comparisons grow with this length.
      longest_row = std::max<std::int64_t>(longest_row, row.size());
      row_start.push_back(place());
      for (const auto& [column, value] : row) {
        col_index.push_back(column + odd.base);
        values.push_back(value);
      }
      row_end.push_back(place());
      // The gap holds a column that doesn't exist and a NaN. Code that takes the start of the next
      // row for the end of this one runs into both.
      if (!odd.has_gaps) continue;
      col_index.push_back(-100);
      values.push_back(not_a_number<T>());
    }
    row_start.push_back(place());
    values.reserve(1);  // without an array the matrix would be a pattern
    // With gaps the ends are an array of their own. Without them they are the starts from the
    // second on, which is why one more start is added behind the last row.
    I* const ends = odd.has_gaps ? row_end.data() : row_start.data() + 1;
    // Both handles are created from the same arrays, so a test that changes values or col_index
    // before an analysis changes the matrix for both.
    for (auto** const matrix : {&plain, &analysed}) {
      EXPECT_EQ(call::create_csr(matrix, odd.base, rows, columns, row_start.data(), ends, col_index.data(),
                                 values.data()),
                0);
    }
  }
  // The destructor destroys the handles, and a copy would destroy them a second time.
  twins(const twins&) = delete;
  ~twins() {
    call::destroy(plain);
    call::destroy(analysed);
  }

  // Announces one kind of solve and analyses at once, under a budget of 4 that ends with the
  // method. Later solves may run under any other budget. A fatal failure leaves only this method,
  // not the test that called it.
  void prepare_solve(std::int32_t op, const ozr_sparse_descriptor& how, int status = 0) {
    const budget_scope several(4);
    ASSERT_EQ(call::set_trsv_hint(analysed, op, how, many_calls), 0);
    ASSERT_EQ(call::optimize(analysed), status);
  }
  void prepare_step(const ozr_sparse_descriptor& how, int status = 0) {
    const budget_scope several(4);
    // Whatever the analysis works out from the number of calls has to bear the largest value of
    // the index type.
    constexpr I calls = std::numeric_limits<I>::max();  // as many as can be
    ASSERT_EQ(call::set_symgs_hint(analysed, OZR_SPARSE_PLAIN, how, calls), 0);
    ASSERT_EQ(call::optimize(analysed), status);
  }

  // It has the same name in smoothed, so that statuses_without_memory can take either type.
  int optimize() { return call::optimize(analysed); }
  // Each of the eight solves and three steps is analysed on its own, so every analysis after the
  // first meets what the earlier ones left on the handle.
  void prepare_everything() {
    for (const std::int32_t fill : triangles) {
      for (const std::int32_t diagonal : diagonals) {
        for (const std::int32_t op : transpositions) prepare_solve(op, triangle(fill, diagonal));
      }
    }
    for (const std::int32_t fill : fills) prepare_step(symmetric(fill));
  }

  void prepare_products() {
    for (const std::int32_t op : transpositions) {
      ASSERT_EQ(call::set_mv_hint(analysed, op, general, op == OZR_SPARSE_PLAIN ? 199 : 1000), 0);
      ASSERT_EQ(call::set_mv_hint(analysed, op, symmetric(OZR_SPARSE_LOWER), 1000), 0);
    }
    ASSERT_EQ(optimize(), 0);
  }

  // Steps over the whole matrix have their schedule at the storage itself, while a solve or a step
  // with one triangle has it at that triangle. The result may be null.
  const solve_schedule<I>* schedule(std::int32_t fill) const {
    return schedule_of(fill == OZR_SPARSE_FULL ? analysed->storage : triangle_of(*analysed, fill_mode{fill}));
  }

  // Solves twice, into a vector of its own and in place, and demands the same numbers from both.
  // The NaNs in y give away a row that is never written. The member b stays as it is for the next
  // solve.
  std::vector<T> solve(typename call::matrix* matrix, std::int32_t op, const ozr_sparse_descriptor& how,
                       T factor) {
    std::vector<T> y = nans<T>(rows), in_place = b;
    EXPECT_EQ(call::trsv(op, factor, matrix, how, b.data(), y.data()), 0);
    EXPECT_EQ(call::trsv(op, factor, matrix, how, in_place.data(), in_place.data()), 0);
    EXPECT_TRUE(close(y, in_place, 0));
    return y;
  }

  // The bound grows with the longest row and with the size of the solution, since an analysis may
  // add up the entries of a row in another order.
  void expect_equal_solve(std::int32_t op, const ozr_sparse_descriptor& how, T factor) {
    const std::vector<T> expected = solve(plain, op, how, factor);
    ASSERT_TRUE(
        close(solve(analysed, op, how, factor), expected, tolerance<T>(longest_row, magnitude(expected))))
        << "type " << how.type << ", fill " << how.fill << ", diagonal " << how.diagonal << ", operation "
        << op;
  }

  void expect_equal_solves(std::int32_t fill) {
    for (const std::int32_t diagonal : diagonals) {
      for (const std::int32_t op : transpositions) expect_equal_solve(op, triangle(fill, diagonal), alpha);
    }
  }

  // Compares a step with and without an analysis for a general factor, for 1 and for 0. Both the
  // new x and the product that symgs_mv returns beside it are checked.
  void expect_equal_steps(std::int32_t fill) {
    for (const T factor : {alpha, T(1), T{}}) {
      std::vector<T> start = whole_numbers<T>(columns, 2);
      // A factor of 0 means that the old x isn't read: 0 times NaN would still be NaN. Elements
      // behind the rows keep their numbers, as the start has one for each column.
      if (factor == T{}) std::fill_n(start.begin(), rows, not_a_number<T>());
      std::vector<T> results[2], products[2];
      for (const int k : {0, 1}) {
        auto* const matrix = k == 0 ? plain : analysed;
        // x and once begin alike, one for the step with a product and one for the step alone. y
        // begins with NaNs, so that a product left unwritten shows.
        std::vector<T> x = start, once = start, y = nans<T>(rows);
        ASSERT_EQ(call::symgs(OZR_SPARSE_PLAIN, matrix, symmetric(fill), factor, b.data(), once.data()), 0);
        ASSERT_EQ(
            call::symgs_mv(OZR_SPARSE_PLAIN, matrix, symmetric(fill), factor, b.data(), x.data(), y.data()),
            0);
        // The product that comes along mustn't change the step by a single bit, so no tolerance is
        // given here.
        ASSERT_EQ(x, once);
        results[k] = x;
        products[k] = y;
      }
      ASSERT_TRUE(close(results[1], results[0], tolerance<T>(longest_row, magnitude(results[0]))))
          << "fill " << fill;
      ASSERT_TRUE(close(products[1], products[0], tolerance<T>(longest_row, magnitude(products[0]))));
    }
  }

  // y begins with NaNs and is scaled by 0, so a product has to overwrite it instead of
  // multiplying. b and y both have one element for each row, so the matrix must be square.
  void expect_equal_products() {
    for (const ozr_sparse_descriptor& how : {general, symmetric(OZR_SPARSE_LOWER)}) {
      for (const std::int32_t op : transpositions) {
        std::vector<T> expected = nans<T>(rows), y = expected;
        ASSERT_EQ(call::mv(op, alpha, plain, how, b.data(), T{}, expected.data()), 0);
        ASSERT_EQ(call::mv(op, alpha, analysed, how, b.data(), T{}, y.data()), 0);
        ASSERT_TRUE(close(y, expected, tolerance<T>(longest_row, magnitude(expected))))
            << "type " << how.type << ", operation " << op;
      }
    }
  }

  void expect_equal_results() {
    for (const std::int32_t fill : triangles) expect_equal_solves(fill);
    for (const std::int32_t fill : fills) expect_equal_steps(fill);
  }

  std::int64_t longest_row = 20;  // at least, for tolerances
  const T alpha = make<T>(2, 1);
  // They are declared before b, whose initializer reads rows. Members are initialized in the order
  // of their declaration.
  const I rows, columns;
  std::vector<T> b = whole_numbers<T>(rows, 1);
  // The handles were created from these arrays. The body of the destructor destroys the handles
  // first, and only then do the arrays go.
  std::vector<I> row_start, row_end, col_index;
  std::vector<T> values;
  typename call::matrix* plain = nullptr;
  typename call::matrix* analysed = nullptr;
};

template <class Kind>
struct AnalysedSolves : testing::Test {
  // The typed tests hold this answer for as long as their fixture lives. Tests made by a plain
  // TEST have the same suite name but derive from testing::Test, so they run without it.
  const ozr_core::tuned_answer shared_on_a_busy_machine_too{"processors are short", 0};
};
TYPED_TEST_SUITE(AnalysedSolves, all_kinds);

TYPED_TEST(AnalysedSolves, EqualPlainOnesForEveryBudget) {
  connections with_long_row = scatter();
  // Row 9000 gets 4500 more connections, to rows 0, 2, 4 and so on up to 8998. As they are stored
  // on both sides, each of these rows also gets an entry in column 9000.
  for (std::int64_t row = 0; row < 9000; row += 2) with_long_row[9000].push_back(row);
  const std::pair<connections, oddities> cases[] = {
      {with_long_row, {}},
      {grid(), {.base = 1}},
      {tangle(), {.has_gaps = true}},
      {tangle(), {.base = 1, .has_gaps = true, .is_one_sided = true}},
      {scatter(), {.base = 1, .has_gaps = true}}};
  for (const auto& [earlier, odd] : cases) {
    twins<typename TypeParam::element, typename TypeParam::index> matrix(earlier, odd);
    matrix.prepare_everything();
    // With a single thread the comparisons below would say nothing about rows that wait for each
    // other.
    for (const std::int32_t fill : fills) ASSERT_GT(matrix.schedule(fill)->threads, 1);
    // The analyses were made under a budget of 4 and are not repeated: one schedule has to serve
    // fewer and more threads.
    for (const int budget : budgets) {
      SCOPED_TRACE(testing::Message() << matrix.rows << " rows, budget " << budget);
      const budget_scope scope(budget);
      // A fatal failure inside a helper only returns from the helper. The macro ends the test as
      // well, before the next budget repeats the failure.
      ASSERT_NO_FATAL_FAILURE(matrix.expect_equal_results());
    }
  }
}

// Small matrices end in every kind of short slice.
TYPED_TEST(AnalysedSolves, LeaveChainsToOneThread) {
  // The grids here have 1, 2, 8, 9 and 15 rows.
  for (const connections& earlier :
       {chain(), grid_of(1, 1, 1), grid_of(2, 1, 1), grid_of(2, 2, 2), grid_of(3, 3, 1), grid_of(3, 5, 1)}) {
    SCOPED_TRACE(testing::Message() << earlier.size() << " rows");
    twins<typename TypeParam::element, typename TypeParam::index> matrix(earlier, {.base = 1});
    for (const std::int32_t fill : triangles) {
      for (const std::int32_t diagonal : diagonals) {
        for (const std::int32_t op : transpositions) matrix.prepare_solve(op, triangle(fill, diagonal));
      }
      // It is read before any step is announced, so it comes from solves alone. No schedule at all
      // is as good as one for a single thread.
      const auto* const made = matrix.schedule(fill);
      EXPECT_TRUE(!made || made->threads == 1);
      matrix.expect_equal_solves(fill);
    }
    // Solves are now announced a second time, and steps join them on the same handle.
    matrix.prepare_everything();
    ASSERT_NO_FATAL_FAILURE(matrix.expect_equal_results());
  }
}

TEST(AnalysedSolves, HaveNothingToDoWithoutRows) {
  using call = calls<double, std::int64_t>;
  twins<double, std::int64_t> matrix({});
  matrix.prepare_everything();
  // Neither number may change. The calls must succeed without reading or writing a vector, as
  // there is no row to do it for.
  double x = 5, y = 7;
  for (const std::int32_t fill : fills) {
    EXPECT_EQ(matrix.schedule(fill), nullptr);
    EXPECT_EQ(call::trsv(OZR_SPARSE_TRANSPOSED, 2, matrix.analysed, triangle(fill), &x, &y), 0);
    EXPECT_EQ(call::symgs_mv(OZR_SPARSE_PLAIN, matrix.analysed, symmetric(fill), 2, &x, &x, &y), 0);
  }
  EXPECT_EQ(std::pair(x, y), std::pair(5.0, 7.0));
}

TEST(AnalysedSolves, ReadNothingBehindTheOnlyRowPointer) {
  // The array holds one pointer and is fenced behind it. The ends of the rows begin at
  // start.data() + 1, inside the fence, and must not be read as there are no rows.
  const fenced start(std::vector<std::int64_t>(1), fence::behind);
  std::int64_t column = 0;
  double value = 0, x = 5, y = 7;
  ozr_sparse_matrix_i8* matrix = nullptr;
  ASSERT_EQ(ozr_sparse_d_create_csr_i8(&matrix, 0, 0, 0, start.data(), start.data() + 1, &column, &value), 0);
  ozr_sparse_set_trsv_hint_i8(matrix, OZR_SPARSE_CONJ_TRANSPOSED, triangle(OZR_SPARSE_LOWER), many_calls);
  EXPECT_EQ(ozr_sparse_optimize_i8(matrix), 0);
  EXPECT_EQ(ozr_sparse_d_trsv_i8(OZR_SPARSE_PLAIN, 2, matrix, triangle(OZR_SPARSE_LOWER), &x, &y), 0);
  EXPECT_EQ(y, 7);
  ozr_sparse_destroy_i8(matrix);
}

TEST(AnalysedSolves, StepWithMoreColumnsThanRows) {
  for (const connections& earlier : {grid(), grid_of(4, 4, 1), scatter()}) {
    // In the grid of 16 rows, 12 have an entry in one of the additional columns. A step reads
    // these elements of x but has no row that would solve for them.
    twins<double, std::int32_t> matrix(earlier, {.more_columns = 12});
    matrix.prepare_step(symmetric(OZR_SPARSE_FULL));
    matrix.expect_equal_steps(OZR_SPARSE_FULL);
  }
}

// Columns without a row are multiplied by alpha, too.
TYPED_TEST(AnalysedSolves, ScaleAllOfXBeforeAStep) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr ozr_sparse_descriptor whole = symmetric(OZR_SPARSE_FULL);
  dense<T> model(1, 2);
  // One row with the diagonal 2 and an entry of 1 in a column that has no row.
  model.elements = {2, 1};
  const T b = 8;
  for (const bool is_analysed : {false, true}) {
    const held_matrix<T, I> matrix(model, {});
    if (is_analysed) call::set_symgs_hint(matrix, OZR_SPARSE_PLAIN, whole, 100);
    ASSERT_EQ(call::optimize(matrix), 0);
    // With alpha 2, x becomes {2, 2}, and the row gives (8 - 1 * 2) / 2 = 3, hence {3, 2}. With
    // alpha 0 it becomes {0, 0}, and 8 / 2 = 4 gives {4, 0}. Were the second element not scaled,
    // it would stay 1.
    for (const auto& [alpha, expected] : {std::pair<T, std::vector<T>>{2, {3, 2}}, {0, {4, 0}}}) {
      std::vector<T> x = {1, 1};
      ASSERT_EQ(call::symgs(OZR_SPARSE_PLAIN, matrix, whole, alpha, &b, x.data()), 0);
      EXPECT_EQ(x, expected) << "analysed " << is_analysed;
    }
  }
}

// Every announcement finds what the ones before it have left, and every call must come out as on a handle
// without any.
TEST(AnalysedSolves, DoNotDependOnTheOrderOfAnnouncements) {
  using T = ozr_complex16;
  using call = calls<T, std::int32_t>;
  constexpr ozr_sparse_descriptor whole = symmetric(OZR_SPARSE_LOWER);
  const connections earlier = grid_of(23, 23, 2);
  // The array must begin sorted, as next_permutation goes through all 120 orders from there and
  // then reports that none is left. The loop also ends at the first order that fails.
  int order[] = {0, 1, 2, 3, 4};
  do {
    SCOPED_TRACE(testing::PrintToString(order));
    twins<T, std::int32_t> matrix(earlier, {.base = 1});
    const auto expect_equal_products = [&] {
      std::vector<T> expected(matrix.rows), y(matrix.rows);
      ASSERT_EQ(call::mv(OZR_SPARSE_PLAIN, 1, matrix.plain, whole, matrix.b.data(), 0, expected.data()), 0);
      ASSERT_EQ(call::mv(OZR_SPARSE_PLAIN, 1, matrix.analysed, whole, matrix.b.data(), 0, y.data()), 0);
      // Products are compared without a tolerance, unlike the solves and steps.
      EXPECT_EQ(y, expected);
    };
    // A B A' for a single row A
    const auto triple_product = [&](call::matrix* middle) {
      // The row A is handed over twice with the values of b: once as a single row whose columns
      // count from 0, and once as one entry with index 0 for each position, where entry i lies
      // between counting[i] and counting[i + 1].
      std::vector<std::int32_t> counting(matrix.rows + 1), zeros(matrix.rows);
      std::iota(counting.begin(), counting.end(), 0);
      const std::int32_t start[] = {0, matrix.rows};
      result_arrays<T, std::int32_t> c;
      EXPECT_EQ(
          call::csr_sypr(OZR_SPARSE_WHOLE, OZR_SPARSE_PLAIN, 1, matrix.rows, 0, matrix.b.data(),
                         counting.data(), start, start + 1, 0, matrix.b.data(), zeros.data(), counting.data(),
                         counting.data() + 1, whole, middle, c.base, &c.values, &c.col_index, &c.row_start),
          0);
      return c.as_dense(1, 1, 1, false);
    };
    for (const int announcement : order) {
      if (announcement == 0)
        matrix.prepare_solve(OZR_SPARSE_PLAIN, triangle(whole.fill, OZR_SPARSE_UNIT_DIAGONAL));
      if (announcement == 1) matrix.prepare_solve(OZR_SPARSE_TRANSPOSED, triangle(whole.fill));
      if (announcement == 2) matrix.prepare_step(whole);
      // A triple product announces nothing, but it reads the handle and could leave something
      // behind for the calls that follow. Its result is checked at the end.
      if (announcement == 3) triple_product(matrix.analysed);
      if (announcement == 4) {
        ASSERT_EQ(call::set_mv_hint(matrix.analysed, OZR_SPARSE_PLAIN, whole, 100), 0);
        ASSERT_EQ(call::optimize(matrix.analysed), 0);
      }
    }
    matrix.expect_equal_solves(whole.fill);
    matrix.expect_equal_steps(whole.fill);
    expect_equal_products();
    EXPECT_EQ(triple_product(matrix.analysed), triple_product(matrix.plain));
  } while (std::ranges::next_permutation(order).found && !HasFailure());
}

// Several threads make up for one in a few long solves.
TEST(AnalysedSolves, GetAScheduleOnlyWhereItPays) {
  using call = calls<double, std::int64_t>;
  const connections short_solves = grid(), long_solves = long_grid();
  // Each case after the first changes one thing about it: the length of the solves, the budget or
  // the leave to make copies. One change is enough to go without slices.
  const struct {
    std::int32_t memory, budget;
    const connections& earlier;
    bool has_schedule;
  } cases[] = {{OZR_SPARSE_COPIES, 8, long_solves, true},
               {OZR_SPARSE_COPIES, 8, short_solves, false},
               {OZR_SPARSE_COPIES, 1, long_solves, false},
               {OZR_SPARSE_NO_COPIES, 8, long_solves, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &c - cases);
    twins<double, std::int64_t> matrix(c.earlier);
    const budget_scope scope(c.budget);
    ASSERT_EQ(call::set_memory_hint(matrix.analysed, c.memory), 0);
    // A schedule that stands serves a single call, too.
    for (const std::int32_t op : transpositions) {
      // One call would hardly pay for a schedule of its own. The plain solves with their 20 calls
      // bring it about, and the transposed one joins.
      const std::int64_t expected_calls = op == OZR_SPARSE_PLAIN ? 20 : 1;
      ASSERT_EQ(call::set_trsv_hint(matrix.analysed, op, triangle(OZR_SPARSE_UPPER), expected_calls), 0);
    }
    ASSERT_EQ(call::optimize(matrix.analysed), 0);
    const auto* const made = matrix.schedule(OZR_SPARSE_UPPER);
    // Plain and transposed solves each need slices, so both sides must have them. With no
    // schedule, or with one that lacks a side, the left-hand side is false.
    EXPECT_EQ(made && made->lower.slices && made->upper.slices, c.has_schedule);
    // Results must be right in every case, with a schedule or without.
    matrix.expect_equal_solves(OZR_SPARSE_UPPER);
  }
}

// A plan for a block type is found by calls that name another diagonal or triangle.
TEST(AnalysedSolves, TakeBlockTypesAsTheCallNamesThem) {
  for (const std::int32_t type : {OZR_SPARSE_BLOCK_TRIANGULAR, OZR_SPARSE_BLOCK_DIAGONAL}) {
    twins<double, std::int64_t> matrix(grid());
    // Only the lower triangle with a unit diagonal is announced. The calls below name all fills
    // and both diagonals, and must do what they name, not what was announced.
    matrix.prepare_solve(OZR_SPARSE_PLAIN, {type, OZR_SPARSE_LOWER, OZR_SPARSE_UNIT_DIAGONAL});
    EXPECT_NE(matrix.schedule(OZR_SPARSE_LOWER), nullptr);
    for (const std::int32_t fill : fills) {
      for (const std::int32_t diagonal : diagonals)
        matrix.expect_equal_solve(OZR_SPARSE_PLAIN, {type, fill, diagonal}, 2);
    }
  }
}

// Slices keep the values of their time, which tells what way a solve has taken.
TEST(AnalysedSolves, BorrowTheScheduleOfStepsForPlainSolvesAlone) {
  using call = calls<double, std::int64_t>;
  twins<double, std::int64_t> matrix(tangle()), doubled(tangle());
  // Its plain handle tells what a solve gives that reads the new values from the rows.
  for (double& value : doubled.values) value *= 2;
  for (const std::int32_t fill : fills) matrix.prepare_step(symmetric(fill));
  storage<std::int64_t>& own = *matrix.analysed->storage;
  // The slices are made by now and keep the old values, while the rows of the analysed handle hold
  // doubled ones. A solve along the slices then matches matrix.plain, and one along the rows
  // matches doubled.plain.
  for (double& value : std::span(static_cast<double*>(own.values), own.nnz)) value *= 2;
  // The first two cases borrow the schedule. Each of the other five differs from one of them in a
  // single value: the fill, alpha, the operation, the diagonal or the type.
  const struct {
    std::int32_t op;
    ozr_sparse_descriptor how;
    double alpha;
    bool borrows;
  } cases[] = {{10, {21, 40, 50}, 1, true},  {10, {21, 41, 50}, 1, true},  {10, {21, 42, 50}, 1, false},
               {10, {21, 40, 50}, 2, false}, {11, {21, 40, 50}, 1, false}, {10, {21, 40, 51}, 1, false},
               {10, {23, 40, 50}, 1, false}};
  for (const auto& c : cases) {
    call::matrix* const same = c.borrows ? matrix.plain : doubled.plain;
    const std::vector<double> expected = matrix.solve(same, c.op, c.how, c.alpha);
    EXPECT_TRUE(close(matrix.solve(matrix.analysed, c.op, c.how, c.alpha), expected,
                      tolerance<double>(matrix.longest_row, magnitude(expected))))
        << "case " << &c - cases;
  }
}

// An analysis with fewer threads may do without the slices of the one before.
TEST(AnalysedSolves, BorrowNoScheduleWithoutSlices) {
  using call = calls<double, std::int64_t>;
  twins<double, std::int64_t> matrix(long_grid());
  ASSERT_EQ(call::order(matrix.analysed), 0);
  ASSERT_EQ(call::set_symgs_hint(matrix.analysed, OZR_SPARSE_PLAIN, symmetric(OZR_SPARSE_FULL), 8), 0);
  // The order matters: the second analysis, with one thread, finds the schedule that the first one
  // made for several.
  for (const int budget : {4, 1}) {
    const budget_scope scope(budget);
    ASSERT_EQ(matrix.optimize(), 0);
    EXPECT_NE(matrix.schedule(OZR_SPARSE_FULL), nullptr);
    // Solves with a symmetric descriptor and an alpha of 1 are those that may borrow the schedule
    // of steps. They must be right after either analysis.
    for (const std::int32_t fill : triangles) matrix.expect_equal_solve(OZR_SPARSE_PLAIN, symmetric(fill), 1);
  }
}

// Lanes without an entry look at the rows that their neighbours need.
TEST(AnalysedSolves, KeepNaNsToTheRowsThatDependOnThem) {
  twins<float, std::int64_t> matrix(tangle());
  matrix.prepare_everything();
  // The plain handle shows how far each NaN may spread. A lane without an entry has the value 0
  // and the column of a neighbour, and 0 times NaN would carry the NaN into a row that doesn't
  // depend on it.
  for (std::int64_t row = 0; row < matrix.rows; row += 97) matrix.b[row] = not_a_number<float>();
  for (const std::int32_t fill : triangles) matrix.expect_equal_solves(fill);
}

// Neither an alpha of 1 nor a unit diagonal makes NaN of what stands beside an infinity: row by row, along a
// schedule, or with the diagonal alone.
TEST(AnalysedSolves, LeaveFactorsOfOneOut) {
  using T = ozr_complex16;
  // A complex product with 1 isn't harmless here: the imaginary part of (inf + i) * (1 + 0i) is
  // inf * 0 + 1 * 1, which is NaN.
  const T unbounded(std::numeric_limits<double>::infinity(), 1);
  // The small grid is solved row by row, the large one along a schedule.
  for (const connections& earlier : {grid_of(3, 1, 1), grid()}) {
    for (const std::int32_t type : {OZR_SPARSE_TRIANGULAR, OZR_SPARSE_DIAGONAL}) {
      twins<T, std::int32_t> matrix(earlier);
      const ozr_sparse_descriptor how = {type, OZR_SPARSE_LOWER, OZR_SPARSE_UNIT_DIAGONAL};
      matrix.prepare_solve(OZR_SPARSE_PLAIN, how);
      // Row 0 waits for no other, so with a unit diagonal and an alpha of 1 its solution is b
      // itself.
      matrix.b.front() = unbounded;
      for (auto* const handle : {matrix.plain, matrix.analysed}) {
        std::vector<T> y(matrix.rows);
        ASSERT_EQ(ozr_sparse_z_trsv_i4(OZR_SPARSE_PLAIN, 1, handle, how, matrix.b.data(), y.data()), 0);
        EXPECT_EQ(y.front(), unbounded)
            << matrix.rows << " rows, type " << type << (handle == matrix.plain ? "" : ", analysed");
      }
    }
  }
}

TEST(AnalysedSolves, GiveTheSameBitsAgainAndAgainOnMoreThreadsThanCores) {
  constexpr int threads = 24;
  // The limit has to be raised before the analysis, which plans for the threads that it may get.
  const wvt::thread_limit many(threads);
  twins<double, std::int32_t> matrix(long_grid());
  for (const std::int32_t op : transpositions) matrix.prepare_solve(op, triangle(OZR_SPARSE_LOWER));
  // The analysis ran under a budget of 4, yet the schedule has room for more threads, else the
  // rounds below wouldn't use them.
  ASSERT_GT(matrix.schedule(OZR_SPARSE_LOWER)->threads, 8);
  const auto solves = [&](int budget) {
    const budget_scope scope(budget);
    std::vector<std::vector<double>> both;
    for (const std::int32_t op : transpositions)
      both.push_back(matrix.solve(matrix.analysed, op, triangle(OZR_SPARSE_LOWER), 3));
    return both;
  };
  // A single thread sets the result. All later rounds must match it exactly, so sums may not
  // depend on which thread comes first.
  const auto expected = solves(1);
  for (int i = 0; i < 100; ++i) ASSERT_TRUE(solves(threads) == expected) << "round " << i;
}

// Solves that borrow the schedule of steps are among them. So is the call that finds a schedule busy: it
// takes memory for its vectors, and a solve comes to its end even without.
TEST(AnalysedSolves, GiveTheSameBitsAlongRenumberedRows) {
  using call = calls<double, std::int64_t>;
  const ozr_sparse_descriptor lower = triangle(OZR_SPARSE_LOWER), whole = symmetric(OZR_SPARSE_FULL);
  // Makes a step and three solves under one budget. The results are compared by position: the
  // third one, expected[2], is the plain solve with the lower triangle and a factor of 3, which
  // the end of the test needs again.
  const auto results = [&](twins<double, std::int64_t>& matrix, int budget) {
    const budget_scope scope(budget);
    std::vector<double> x = matrix.b, y = matrix.b;
    EXPECT_EQ(
        call::symgs_mv(OZR_SPARSE_PLAIN, matrix.analysed, whole, 3, matrix.b.data(), x.data(), y.data()), 0);
    return std::vector{x, y, matrix.solve(matrix.analysed, OZR_SPARSE_PLAIN, lower, 3),
                       matrix.solve(matrix.analysed, OZR_SPARSE_TRANSPOSED, lower, 3),
                       matrix.solve(matrix.analysed, OZR_SPARSE_PLAIN, symmetric(OZR_SPARSE_UPPER), 1)};
  };
  // Without mirror images the lower triangle and the upper one differ, and a solve that reads the
  // wrong side gives other numbers.
  twins<double, std::int64_t> matrix(scatter(), {.is_one_sided = true});
  for (const std::int32_t op : transpositions) matrix.prepare_solve(op, lower);
  matrix.prepare_step(whole);
  auto& of_steps = *schedule_of(matrix.analysed->storage);
  auto& of_solves = *schedule_of(triangle_of(*matrix.analysed, fill_mode::lower));
  // Steps and solves must both have renumbered rows, or the test would take another path than its
  // name says.
  ASSERT_TRUE(of_steps.row_place && of_solves.row_place);
  matrix.expect_equal_steps(whole.fill);
  matrix.expect_equal_solve(OZR_SPARSE_PLAIN, symmetric(OZR_SPARSE_UPPER), 1);
  const auto expected = results(matrix, 1);
  for (int i = 0; i < 10; ++i) {
    for (const int budget : budgets) ASSERT_TRUE(results(matrix, budget) == expected) << "budget " << budget;
  }

  // From here on both schedules count as in use, as if another thread were in the middle of a step
  // and a solve. Every later call finds them busy.
  const schedule_use other_step(of_steps), other_solve(of_solves);
  EXPECT_TRUE(results(matrix, 8) == expected);
  std::vector<double> y = matrix.b;
  {
    // The first request for memory is refused. A step reports this and must leave y as it was,
    // since the solve below takes y for its right-hand side. The braces end this watch before the
    // next one begins.
    const ozr_core::allocation_watch watch(1);
    EXPECT_EQ(call::symgs(OZR_SPARSE_PLAIN, matrix.analysed, whole, 3, matrix.b.data(), y.data()),
              OZR_SPARSE_NO_MEMORY);
  }
  const ozr_core::allocation_watch watch(1);
  EXPECT_EQ(call::trsv(OZR_SPARSE_PLAIN, 3, matrix.analysed, lower, y.data(), y.data()), 0);
  // Shows that the solve really asked for memory and went on without it.
  EXPECT_TRUE(watch.refused());
  // Without memory the solve may take another way and round differently, so it only has to come
  // close.
  EXPECT_TRUE(close(y, expected[2], tolerance<double>(matrix.longest_row, magnitude(y))));
}

// Their reciprocals overflow, so that only divisions give the solution.
TEST(AnalysedSolves, DivideByTheSmallestNumbers) {
  using call = calls<double, std::int64_t>;
  // The reciprocal would be 2 to the power of 1060, beyond the largest double, which is just below
  // 2 to the power of 1024. 5 * tiny is exact, so the quotient must be exactly 5.
  constexpr double tiny = 0x1p-1060;
  dense<double> model(3, 3);
  for (std::int64_t i = 0; i < 3; ++i) model(i, i) = tiny;
  const std::vector<double> b(3, 5 * tiny), five(3, 5.0);
  // Whether one call is expected or a hundred, the analysis mustn't turn divisions into products
  // with a reciprocal.
  for (const std::int64_t expected_calls : {1, 100}) {
    for (const std::int32_t type : {OZR_SPARSE_TRIANGULAR, OZR_SPARSE_DIAGONAL}) {
      const held_matrix<double, std::int64_t> matrix(model, {});
      const ozr_sparse_descriptor read = {type, OZR_SPARSE_LOWER, OZR_SPARSE_STORED_DIAGONAL};
      ASSERT_EQ(call::set_trsv_hint(matrix, OZR_SPARSE_PLAIN, read, expected_calls), 0);
      ASSERT_EQ(call::set_symgs_hint(matrix, OZR_SPARSE_PLAIN, symmetric(OZR_SPARSE_FULL), expected_calls),
                0);
      ASSERT_EQ(call::optimize(matrix), 0);
      std::vector<double> x(3), y(3);
      EXPECT_EQ(call::trsv(OZR_SPARSE_PLAIN, 1, matrix, read, b.data(), y.data()), 0);
      // With alpha 0 the step begins from zeros. As the matrix has nothing beside its diagonal,
      // the step must give the same quotients as the solve.
      EXPECT_EQ(call::symgs(OZR_SPARSE_PLAIN, matrix, symmetric(OZR_SPARSE_FULL), 0, b.data(), x.data()), 0);
      EXPECT_EQ(y, five);
      EXPECT_EQ(x, five);
    }
  }
}

// They are too long for slices, and for one thread.
TEST(AnalysedSolves, AddUpLongRowsInParts) {
  using call = calls<double, std::int32_t>;
  const ozr_sparse_descriptor lower = triangle(OZR_SPARSE_LOWER), upper = triangle(OZR_SPARSE_UPPER),
                              whole = symmetric(OZR_SPARSE_FULL);
  twins<double, std::int32_t> matrix(bordered());
  matrix.prepare_solve(OZR_SPARSE_PLAIN, lower);
  matrix.prepare_solve(OZR_SPARSE_PLAIN, upper);
  matrix.prepare_step(whole);
  const solve_schedule<std::int32_t>& of_steps = *matrix.schedule(OZR_SPARSE_FULL);
  EXPECT_GT(of_steps.threads, 1);
  // These rows are kept apart from the slices: three have too many entries below the diagonal, one
  // has too many above it.
  EXPECT_EQ(of_steps.lower.apart.count, 3);
  EXPECT_EQ(of_steps.upper.apart.count, 1);
  for (const ozr_sparse_descriptor& how : {lower, upper}) matrix.expect_equal_solve(OZR_SPARSE_PLAIN, how, 3);
  matrix.expect_equal_steps(whole.fill);

  std::vector<std::vector<double>> results;
  for (const int budget : budgets) {
    const budget_scope scope(budget);
    std::vector<double> x = matrix.b;
    ASSERT_EQ(call::symgs(OZR_SPARSE_PLAIN, matrix.analysed, whole, 3, matrix.b.data(), x.data()), 0);
    results.push_back(x);
    // The sums of doubles depend on how a long row is cut into parts. Equal results for all
    // budgets mean that the cut doesn't follow the number of threads.
    EXPECT_EQ(results.back(), results.front()) << "budget " << budget;
  }
}

// With so many, most sums would be of an entry or two.
TEST(AnalysedSolves, GetNoScheduleForManyLongRows) {
  connections earlier = grid_of(80'000, 1, 1);
  // 790 rows get 400 more entries each, spread evenly over the rows before them. Row 1000 takes
  // columns 0, 2, 4, 7 and so on up to 996, so that none of them repeats its neighbour 999.
  for (std::int64_t row = 1000; row < std::ssize(earlier); row += 100)
    for (std::int64_t k = 0; k < 400; ++k) earlier[row].push_back(k * (row - 1) / 400);
  twins<double, std::int32_t> matrix(earlier);
  matrix.prepare_solve(OZR_SPARSE_PLAIN, triangle(OZR_SPARSE_LOWER));
  EXPECT_EQ(matrix.schedule(OZR_SPARSE_LOWER), nullptr);
  // The other way their entries lie in short rows.
  matrix.prepare_solve(OZR_SPARSE_TRANSPOSED, triangle(OZR_SPARSE_LOWER));
  EXPECT_NE(matrix.schedule(OZR_SPARSE_LOWER), nullptr);
}

TYPED_TEST(AnalysedSolves, EqualPlainOnesWhereverFullRowsStand) {
  // The seed is fixed, and the standard fixes the numbers that this engine gives for it.
  std::mt19937 source(1);
  for (int run = 0; run < 12; ++run) {
    twins<typename TypeParam::element, typename TypeParam::index> matrix(with_full_rows(source),
                                                                         {.is_one_sided = run % 3 == 0});
    SCOPED_TRACE(testing::Message() << "run " << run << ", " << matrix.rows << " rows");
    matrix.prepare_everything();
    // Products are announced after the solves and steps, so their analysis meets a handle that is
    // already prepared for those.
    matrix.prepare_products();
    ASSERT_NO_FATAL_FAILURE(matrix.expect_equal_results());
    ASSERT_NO_FATAL_FAILURE(matrix.expect_equal_products());
  }
}

// Threads that solve and sweep with one handle share its schedule, or do without.
TEST(AnalysedSolves, ServeSeveralThreadsAtOnce) {
  twins<double, std::int64_t> matrix(grid());
  for (const std::int32_t op : transpositions) matrix.prepare_solve(op, triangle(OZR_SPARSE_LOWER));
  matrix.prepare_step(symmetric(OZR_SPARSE_LOWER));
  // All analyses are finished before the second thread starts. From then on the handle is only
  // used, and each thread sets its own budget.
  const auto use = [&](int budget) {
    const budget_scope scope(budget);
    for (int i = 0; i < 20; ++i) {
      matrix.expect_equal_solves(OZR_SPARSE_LOWER);
      matrix.expect_equal_steps(OZR_SPARSE_LOWER);
    }
  };
  std::thread other([&] { use(3); });
  use(8);
  // The thread uses matrix and the lambda by reference, so it has to end before they do.
  other.join();
}

// A unit diagonal needn't be stored. A failed analysis takes nothing from the others.
TEST(AnalysedSolves, RefuseToDivideByWhatIsNotThere) {
  for (const bool is_missing : {false, true}) {
    twins<double, std::int32_t> matrix(grid());
    // The diagonal is the first entry of its row, and the indexes begin at 0, so the start of row
    // 7 is its position.
    const std::int32_t diagonal_of_row_7 = matrix.row_start[7];
    matrix.values[diagonal_of_row_7] = 0;
    // The entry moves to column 3 with the value 0. It adds nothing to any sum, and row 7 has no
    // diagonal any more.
    if (is_missing) matrix.col_index[diagonal_of_row_7] = 3;
    const ozr_sparse_descriptor unit = triangle(OZR_SPARSE_UPPER, OZR_SPARSE_UNIT_DIAGONAL);
    for (const std::int32_t op : transpositions) matrix.prepare_solve(op, unit);
    matrix.prepare_step(symmetric(OZR_SPARSE_UPPER), OZR_SPARSE_INVALID);
    // The failed plan stays in its list without a function.
    ASSERT_EQ(matrix.analysed->plans[symgs_plans]->callback, nullptr);
    matrix.prepare_solve(OZR_SPARSE_PLAIN, triangle(OZR_SPARSE_UPPER), OZR_SPARSE_INVALID);
    // Plans for solves are listed in the order of their announcement: the two with a unit diagonal
    // come first, and the refused one is third.
    ASSERT_EQ(matrix.analysed->plans[trsv_plans]->next->next->callback, nullptr);
    // The two earlier plans must still work after both failures.
    for (const std::int32_t op : transpositions) matrix.expect_equal_solve(op, unit, 1);
  }
}

TYPED_TEST(AnalysedSolves, DivideByDiagonals) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  // The columns of x and of the result lie 13 and 14 elements apart, so a solve that takes one
  // distance for the other, or n for either, reads or writes the wrong elements.
  constexpr std::int64_t n = 12, sides = 3, ldx = n + 1, ldy = n + 2;
  dense<T> model = random_matrix<T>(n, n, 5, 3);
  for (std::int64_t i = 0; i < n; ++i) model(i, i) = make<T>(30, 10);
  const T alpha = make<T>(2, 1);
  const std::vector<T> x = whole_numbers<T>(ldx * sides, 1);
  const held_matrix<T, I> single(model, {});
  const held_matrix<T, I> blocks(model, {storage_format::bsr, 1, OZR_SPARSE_COLUMN_MAJOR, 3});
  for (const std::int32_t diagonal : diagonals) {
    for (const std::int32_t op : operations) {
      SCOPED_TRACE(testing::Message() << "diagonal " << diagonal << ", operation " << op);
      const ozr_sparse_descriptor elements = {OZR_SPARSE_DIAGONAL, 0, diagonal};
      std::vector<T> expected(n), y(n);
      // The same solve runs before it is announced and after its analysis. The handle may already
      // be prepared for other operations and diagonals from earlier rounds.
      ASSERT_EQ(call::trsv(op, alpha, single, elements, x.data(), expected.data()), 0);
      ASSERT_EQ(call::set_trsv_hint(single, op, elements, 1), 0);
      ASSERT_EQ(call::optimize(single), 0);
      ASSERT_EQ(call::trsv(op, alpha, single, elements, x.data(), y.data()), 0);
      EXPECT_TRUE(close(y, expected, tolerance<T>(1)));

      const ozr_sparse_descriptor whole = {OZR_SPARSE_BLOCK_DIAGONAL, 0, diagonal};
      ASSERT_EQ(call::set_trsm_hint(blocks, op, whole, OZR_SPARSE_COLUMN_MAJOR, sides, 1), 0);
      ASSERT_EQ(call::optimize(blocks), 0);
      std::vector<T> solved = nans<T>(ldy * sides);
      // Transposed block diagonals are served with indexes of 8 bytes only, and conjugated ones
      // not at all. A call that isn't served must answer with status 6.
      const bool is_served = op == OZR_SPARSE_PLAIN || (op == OZR_SPARSE_TRANSPOSED && sizeof(I) == 8);
      ASSERT_EQ(call::trsm(op, alpha, blocks, whole, OZR_SPARSE_COLUMN_MAJOR, x.data(), sides, ldx,
                           solved.data(), ldy),
                is_served ? 0 : 6);
      if (!is_served) continue;
      const dense<T> op_a = read_as(model, whole, 3).under(operation{op});
      for (std::int64_t j = 0; j < sides; ++j) {
        const auto first = solved.begin() + j * ldy;
        // Checks by multiplying back: the block diagonal times the solution must give alpha * x
        // again. y only lends its length here, as it is scaled by 0.
        const std::vector<T> back =
            multiply(T(1), op_a, column(std::vector<T>(first, first + n)), T{}, column(y)).elements;
        for (std::int64_t i = 0; i < n; ++i) {
          ASSERT_LE(std::abs(back[i] - alpha * x[i + j * ldx]), tolerance<T>(n, 8));
        }
        // NaN is the one value that differs from itself. The element behind each column must still
        // be one, so nothing was written there.
        ASSERT_NE(first[n], first[n]);
      }
    }
  }
}

TYPED_TEST(AnalysedSolves, ServeBothBlockDiagonalsThatWereAnnounced) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr ozr_sparse_descriptor stored = {26, 40, 50}, unit = {26, 40, 51};
  dense<T> model(2, 2);
  model.elements = {2, 1, 0, 4};
  // With the stored diagonal the block has the rows (2, 1) and (0, 4): 8 / 4 = 2, then (4 - 2) / 2
  // = 1. With a unit diagonal the whole block counts as the identity and x comes back. Were only
  // its diagonal replaced, the first element would be 4 - 8 = -4.
  const std::vector<T> x = {4, 8}, solved = {1, 2};
  // Each of the two is announced first once, so neither plan may hide the other.
  for (const auto& hints : {std::array{stored, unit}, std::array{unit, stored}}) {
    const held_matrix<T, I> matrix(model, {storage_format::bsr, 1, OZR_SPARSE_COLUMN_MAJOR, 2});
    for (const auto& how : hints) call::set_trsm_hint(matrix, 10, how, OZR_SPARSE_COLUMN_MAJOR, 1, 100);
    ASSERT_EQ(call::optimize(matrix), 0);
    for (const auto& how : hints) {
      std::vector<T> y(2);
      EXPECT_EQ(call::trsm(10, 1, matrix, how, OZR_SPARSE_COLUMN_MAJOR, x.data(), 1, 2, y.data(), 2), 0);
      EXPECT_EQ(y, how.diagonal == unit.diagonal ? x : solved);
    }
  }
}

// A matrix of blocks, with more columns than rows, and a step of the LU smoother with it.
template <class I>
struct smoothed {
  static constexpr std::int64_t n = 16;
  static dense<double> model(std::int64_t block_size) {
    dense<double> made = random_matrix<double>(n, n + 4, 5, 3);
    for (std::int64_t i = 0; i < n; ++i) {
      // In blocks of 4, row 5 belongs to the block that begins at 4, so its columns 4 to 7 are
      // replaced. Every diagonal block becomes 32 times the identity, which has an exact inverse.
      const std::int64_t first = i / block_size * block_size;
      for (std::int64_t j = first; j < first + block_size; ++j) made(i, j) = i == j ? 32 : 0;
    }
    return made;
  }
  explicit smoothed(std::int64_t block_size)
      : matrix(model(block_size), {storage_format::bsr, 0, OZR_SPARSE_ROW_MAJOR, block_size}),
        inverses(n * block_size) {
    // Each block has block_size * block_size elements. In blocks of 4, row 5 writes to 5 * 4 + 1 =
    // 21, which is row 1, column 1 of the block that begins at 16.
    for (std::int64_t i = 0; i < n; ++i) inverses[i * block_size + i % block_size] = 1.0 / 32;
  }
  int optimize() { return calls<double, I>::optimize(matrix); }
  // Every step begins from the same x and b, so two steps differ only if the matrix or its
  // analysis does.
  std::vector<double> step() const {
    const std::vector<double> b = whole_numbers<double>(n, 1);
    std::vector<double> x = whole_numbers<double>(n + 4, 2);
    // The additional parentheses keep the comma in calls<double, I> from splitting the argument of
    // the macro.
    EXPECT_EQ((calls<double, I>::lu_smoother(10, matrix, general, inverses.data(), inverses.data(), x.data(),
                                             b.data())),
              0);
    return x;
  }

  held_matrix<double, I> matrix;
  std::vector<double> inverses;
};

TEST(AnalysedSolves, SmoothAsWithoutAnAnalysis) {
  using call = calls<double, std::int64_t>;
  for (const std::int64_t block_size : {2, 4}) {
    smoothed<std::int64_t> plain(block_size), analysed(block_size);
    ASSERT_EQ(call::set_lu_smoother_hint(analysed.matrix, 10, general, 10), 0);
    ASSERT_EQ(call::optimize(analysed.matrix), 0);
    const std::vector<double> before = plain.step();
    EXPECT_EQ(analysed.step(), before);
    // The residual and the triangles are of the same moment.
    for (auto* each : {&plain, &analysed}) {
      // Doubles every value except the 32s of the diagonal blocks, so that the inverses stay
      // right.
      for (double& value : each->matrix.values) value += value == 32 ? 0 : value;
    }
    const std::vector<double> changed = analysed.step();
    // An analysis may have kept the old values or may read the new ones, but a step that mixes
    // them matches neither result.
    EXPECT_TRUE(changed == before || changed == plain.step());
    // Without a new announcement, another optimise must bring the kept values up to date.
    ASSERT_EQ(call::optimize(analysed.matrix), 0);
    EXPECT_EQ(analysed.step(), plain.step());
  }
}

// What each kind of announcement is answered.
TEST(SolveAnalysis, AnswersByKind) {
  dense<double> model = random_matrix<double>(12, 12, 3, 1);
  for (std::int64_t i = 0; i < 12; ++i) model(i, i) = 64;
  const held_matrix<double, std::int64_t> rows(model, {});
  const held_matrix<double, std::int64_t> blocks(model, {storage_format::bsr, 0, OZR_SPARSE_ROW_MAJOR, 2});
  using function = int(handle<std::int64_t>*, plan_node<std::int64_t>*);
  // A status of 0 without a function is a proper answer too: the call is served, though nothing
  // was prepared for it.
  const struct {
    function* analyse;
    handle<std::int64_t>* matrix;
    std::int32_t op;
    ozr_sparse_descriptor how;
    int status;
    bool has_function;
  } cases[] = {
      {ozr_sparse_optimize_csr_trsv_i8, nullptr, 10, {23, 40, 50}, 1, false},
      {ozr_sparse_optimize_csr_trsv_i8, rows, 10, {23, 40, 50}, 0, true},
      {ozr_sparse_optimize_csr_trsv_i8, rows, 11, {21, 41, 51}, 0, true},
      {ozr_sparse_optimize_csr_trsv_i8, rows, 12, {23, 40, 50}, 0, false},
      {ozr_sparse_optimize_csr_trsv_i8, rows, 10, {23, 42, 50}, 6, false},
      {ozr_sparse_optimize_csr_trsv_i8, rows, 10, {20, 0, 50}, 6, false},
      {ozr_sparse_optimize_csr_trsv_i8, rows, 10, {25, 41, 50}, 0, true},
      {ozr_sparse_optimize_csr_trsv_i8, rows, 10, {26, 0, 50}, 0, false},
      {ozr_sparse_optimize_csr_trsv_i8, blocks, 10, {23, 40, 50}, 6, false},
      {ozr_sparse_optimize_csr_symgs_i8, rows, 10, {21, 42, 50}, 0, true},
      {ozr_sparse_optimize_csr_symgs_i8, rows, 11, {21, 42, 50}, 6, false},
      {ozr_sparse_optimize_csr_symgs_i8, rows, 10, {21, 42, 51}, 6, false},
      {ozr_sparse_optimize_csr_symgs_i8, rows, 10, {23, 40, 50}, 6, false},
      {ozr_sparse_optimize_bsr_trsv_i8, blocks, 10, {23, 40, 50}, 0, false},
      {ozr_sparse_optimize_bsr_trsm_i8, blocks, 12, {26, 0, 50}, 0, false},
      {ozr_sparse_optimize_bsr_trsm_i8, blocks, 10, {20, 0, 50}, 6, false},
      {ozr_sparse_optimize_bsr_lu_smoother_i8, blocks, 10, {20, 0, 50}, 0, true},
      {ozr_sparse_optimize_bsr_lu_smoother_i8, blocks, 11, {20, 0, 50}, 6, false},
      {ozr_sparse_optimize_bsr_lu_smoother_i8, rows, 10, {20, 0, 50}, 6, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &c - cases);
    // The plan is new for each case and hangs on no handle, so a function found in it was set by
    // this analysis. The handles are shared, and later cases may meet what earlier ones left.
    plan_node<std::int64_t> plan = {};
    plan.op = operation{c.op};
    plan.how = decode(c.how);
    plan.expected_calls = 100;
    EXPECT_EQ(c.analyse(c.matrix, &plan), c.status);
    EXPECT_EQ(plan.callback != nullptr, c.has_function);
  }
}

template <class I>
struct SolveAnalyses : testing::Test {};
using both_widths = testing::Types<std::int64_t, std::int32_t>;
TYPED_TEST_SUITE(SolveAnalyses, both_widths);

// Refuses each request of an optimise step once, on a new matrix. Returns the statuses that came back. Calls
// must be right afterwards, and after another attempt, which leaves no more blocks behind however often it
// is made.
template <class Make, class Check>
std::set<int> statuses_without_memory(const Make& make, const Check& check) {
  std::set<int> statuses;
  for (std::int64_t n = 1;; ++n) {
    SCOPED_TRACE(testing::Message() << "request " << n << " refused");
    std::int64_t blocks = 0;
    // Adds up the blocks that come and go in all steps.
    const auto watched = [&](std::int64_t refuse, const auto& step) {
      const ozr_core::allocation_watch watch(refuse);
      step();
      blocks += watch.live_blocks();
      return watch.refused();
    };
    // It is declared outside the steps, since it has to outlive the one that fills it.
    decltype(make()) made;
    watched(0, [&] { made = make(); });
    // Memory is refused only in here, not while the matrix is made or checked.
    const bool refused = watched(n, [&] { statuses.insert(made->optimize()); });
    watched(0, [&] {
      // Calls must be right straight after the refusal, then optimise must succeed with memory at
      // hand, and calls must be right again.
      check(*made);
      EXPECT_EQ(made->optimize(), 0);
      check(*made);
    });
    const std::int64_t prepared = blocks;
    // Everything is prepared by now. Another attempt may take and return memory, but the number of
    // blocks must come out the same.
    watched(0, [&] { made->optimize(); });
    EXPECT_EQ(blocks, prepared);
    watched(0, [&] { made.reset(); });
    EXPECT_EQ(blocks, 0);
    // Once n is beyond the last request nothing is refused, and the loop has been through all of
    // them. That last run adds the status of an undisturbed optimise to the set.
    if (!refused || testing::Test::HasFailure()) return statuses;
  }
}

TEST(SolveAnalysis, SurvivesRefusedMemoryWhileRenumbering) {
  const budget_scope several(2);
  const connections earlier = scatter();
  const ozr_sparse_descriptor lower = triangle(OZR_SPARSE_LOWER);
  // Only announces the solve. The analysis is left to statuses_without_memory, which refuses
  // memory there.
  const auto make = [&] {
    auto made = std::make_unique<twins<float, std::int32_t>>(earlier);
    calls<float, std::int32_t>::set_trsv_hint(made->analysed, OZR_SPARSE_PLAIN, lower, many_calls);
    return made;
  };
  const auto check = [&](auto& made) { made.expect_equal_solve(OZR_SPARSE_PLAIN, lower, 2); };
  EXPECT_TRUE(statuses_without_memory(make, check).contains(OZR_SPARSE_NO_MEMORY));
}

TYPED_TEST(SolveAnalyses, SurviveRefusedMemory) {
  using I = TypeParam;
  using call = calls<double, I>;
  const budget_scope several(2);
  // The set must be exactly this: a refusal is either reported as such or survived, never answered
  // with another error, and at least one is reported.
  const std::set<int> all = {OZR_SPARSE_SUCCESS, OZR_SPARSE_NO_MEMORY};
  const connections earlier = grid_of(23, 23, 2);
  for (const std::int32_t fill : fills) {
    const auto solves = [&] {
      auto made = std::make_unique<twins<double, I>>(earlier);
      for (const std::int32_t op : transpositions)
        call::set_trsv_hint(made->analysed, op, triangle(fill), 100);
      return made;
    };
    // A solve needs one of the two triangles, so the full matrix is left to the steps.
    if (fill != OZR_SPARSE_FULL) {
      EXPECT_EQ(statuses_without_memory(solves, [&](auto& made) { made.expect_equal_solves(fill); }), all);
    }
    const auto steps = [&] {
      auto made = std::make_unique<twins<double, I>>(earlier);
      call::set_symgs_hint(made->analysed, OZR_SPARSE_PLAIN, symmetric(fill), 100);
      return made;
    };
    EXPECT_EQ(statuses_without_memory(steps,
                                      [&](auto& made) {
                                        made.expect_equal_steps(fill);
                                        // This solve was never announced, but it may borrow the
                                        // schedule of steps, also one that is left after a
                                        // refusal.
                                        made.expect_equal_solve(OZR_SPARSE_PLAIN, symmetric(OZR_SPARSE_LOWER),
                                                                1);
                                      }),
              all);
  }

  // Comes from a matrix that was never analysed, and serves for all refusals.
  const std::vector<double> expected = smoothed<I>(4).step();
  const auto blocks = [&] {
    // Three kinds are announced together, so one optimise works on all of them and a refusal can
    // strike in each.
    auto made = std::make_unique<smoothed<I>>(4);
    call::set_trsv_hint(made->matrix, OZR_SPARSE_PLAIN, triangle(OZR_SPARSE_LOWER), 100);
    call::set_trsm_hint(made->matrix, OZR_SPARSE_PLAIN, {26, 0, 50}, OZR_SPARSE_COLUMN_MAJOR, 1, 100);
    call::set_lu_smoother_hint(made->matrix, OZR_SPARSE_PLAIN, general, 100);
    return made;
  };
  EXPECT_EQ(
      statuses_without_memory(
          blocks, [&](auto& made) { EXPECT_TRUE(close(made.step(), expected, tolerance<double>(20, 4))); }),
      all);
}

}  // namespace
