// Solves and sweeps that were announced and prepared.
#include <thread>

#include "src/sparse/call.h"
#include "src/sparse/optimize/entry_points.h"
#include "src/sparse/triangle.h"
#include "tests/sparse/readings.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::operation;

constexpr std::int32_t transpositions[] = {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSED};

template <class T>
std::vector<T> nans(std::int64_t count) {
  return std::vector<T>(count, not_a_number<T>());
}

constexpr ozr_sparse_descriptor triangle(std::int32_t fill,
                                         std::int32_t diagonal = OZR_SPARSE_STORED_DIAGONAL) {
  return {OZR_SPARSE_TRIANGULAR, fill, diagonal};
}
constexpr ozr_sparse_descriptor symmetric(std::int32_t fill) {
  return {OZR_SPARSE_SYMMETRIC, fill, OZR_SPARSE_STORED_DIAGONAL};
}

// Which earlier rows each row is connected to. Diagonals outweigh the connections.
using connections = std::vector<std::vector<std::int64_t>>;

// A grid of points with neighbours in three directions. Its planes can follow each other.
connections grid() {
  constexpr std::int64_t x = 20, y = 20, z = 12;
  connections made(x * y * z);
  for (std::int64_t i = 0; i < x * y * z; ++i) {
    if (i >= x * y) made[i].push_back(i - x * y);
    if (i / x % y > 0) made[i].push_back(i - x);
    if (i % x > 0) made[i].push_back(i - 1);
  }
  return made;
}

// Connections to anywhere but the rows close by: groups wait for many others.
connections tangle() {
  constexpr std::int64_t rows = 6000, nearest = 700, farthest = 1500;
  connections made(rows);
  std::mt19937 source(1);
  for (std::int64_t i = nearest; i < rows; ++i) {
    std::uniform_int_distribution<std::int64_t> any(std::max<std::int64_t>(0, i - farthest), i - nearest);
    for (int k = 0; k < 3; ++k) made[i].push_back(any(source));
  }
  return made;
}

// Two handles of one symmetric matrix, for results with and without an analysis. Its rows are in no order,
// and some are connected twice.
template <class T, class I>
struct twins {
  using call = calls<T, I>;

  explicit twins(const connections& earlier, I base = 0) {
    rows = static_cast<I>(earlier.size());
    std::vector<std::vector<std::pair<I, T>>> entries(rows);
    for (I i = 0; i < rows; ++i) {
      entries[i].push_back({i, T(2)});
      for (const std::int64_t other : earlier[i]) {
        const T value = make<T>((1 + i % 3) / 16.0, i % 2 / 16.0);
        entries[i].push_back({static_cast<I>(other), value});
        entries[other].push_back({i, value});
      }
    }
    row_start.push_back(base);
    for (const auto& row : entries) {
      for (const auto& [column, value] : row) {
        col_index.push_back(column + base);
        values.push_back(value);
      }
      row_start.push_back(static_cast<I>(col_index.size()) + base);
    }
    for (auto** const matrix : {&plain, &analysed}) {
      EXPECT_EQ(call::create_csr(matrix, base, rows, rows, row_start.data(), row_start.data() + 1,
                                 col_index.data(), values.data()),
                0);
    }
  }
  twins(const twins&) = delete;
  ~twins() {
    call::destroy(plain);
    call::destroy(analysed);
  }

  void prepare_solve(std::int32_t op, const ozr_sparse_descriptor& how, int status = 0) {
    const budget_scope several(4);
    ASSERT_EQ(call::set_trsv_hint(analysed, op, how, 100), 0);
    ASSERT_EQ(call::optimize(analysed), status);
  }
  void prepare_step(const ozr_sparse_descriptor& how, int status = 0) {
    const budget_scope several(4);
    ASSERT_EQ(call::set_symgs_hint(analysed, OZR_SPARSE_PLAIN, how, 100), 0);
    ASSERT_EQ(call::optimize(analysed), status);
  }

  void expect_equal_solves(std::int32_t fill) {
    const std::vector<T> b = whole_numbers<T>(rows, 1);
    for (const std::int32_t diagonal : {OZR_SPARSE_STORED_DIAGONAL, OZR_SPARSE_UNIT_DIAGONAL}) {
      for (const std::int32_t op : transpositions) {
        std::vector<T> expected = nans<T>(rows), y = nans<T>(rows);
        ASSERT_EQ(call::trsv(op, alpha, plain, triangle(fill, diagonal), b.data(), expected.data()), 0);
        ASSERT_EQ(call::trsv(op, alpha, analysed, triangle(fill, diagonal), b.data(), y.data()), 0);
        ASSERT_TRUE(close(y, expected, tolerance<T>(rows, magnitude(expected))))
            << "fill " << fill << ", diagonal " << diagonal << ", operation " << op;
      }
    }
  }

  void expect_equal_steps(std::int32_t fill) {
    const std::vector<T> b = whole_numbers<T>(rows, 1), start = whole_numbers<T>(rows, 2);
    for (const T factor : {alpha, T{}}) {
      std::vector<T> results[2], products[2];
      for (const int k : {0, 1}) {
        auto* const matrix = k == 0 ? plain : analysed;
        std::vector<T> x = start, once = start, y = nans<T>(rows);
        ASSERT_EQ(call::symgs(OZR_SPARSE_PLAIN, matrix, symmetric(fill), factor, b.data(), once.data()), 0);
        ASSERT_EQ(
            call::symgs_mv(OZR_SPARSE_PLAIN, matrix, symmetric(fill), factor, b.data(), x.data(), y.data()),
            0);
        ASSERT_EQ(x, once);
        results[k] = x;
        products[k] = y;
      }
      ASSERT_TRUE(close(results[1], results[0], tolerance<T>(rows, magnitude(results[0]))))
          << "fill " << fill;
      ASSERT_TRUE(close(products[1], products[0], tolerance<T>(rows, magnitude(products[0]))));
    }
  }

  const T alpha = make<T>(2, 1);
  I rows;
  std::vector<I> row_start, col_index;
  std::vector<T> values;
  typename call::matrix* plain = nullptr;
  typename call::matrix* analysed = nullptr;
};

template <class Kind>
struct AnalysedSolves : testing::Test {};
TYPED_TEST_SUITE(AnalysedSolves, all_kinds);

// Every announcement finds what the ones before it have left, and every call must come out as on a handle
// without any.
TYPED_TEST(AnalysedSolves, EqualPlainOnesForEveryBudget) {
  using I = typename TypeParam::index;
  for (const auto& connect : {grid, tangle}) {
    twins<typename TypeParam::element, I> matrix(connect(), connect == grid);
    const auto expect_equal_results = [&] {
      for (const int budget : budgets) {
        SCOPED_TRACE(testing::Message() << "budget " << budget);
        const budget_scope scope(budget);
        for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER}) matrix.expect_equal_solves(fill);
        for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER, OZR_SPARSE_FULL})
          matrix.expect_equal_steps(fill);
      }
    };
    for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER}) {
      for (const std::int32_t diagonal : {OZR_SPARSE_UNIT_DIAGONAL, OZR_SPARSE_STORED_DIAGONAL}) {
        for (const std::int32_t op : transpositions) matrix.prepare_solve(op, triangle(fill, diagonal));
      }
      const storage<I>* const made = triangle_of(*matrix.analysed, fill_mode{fill});
      ASSERT_NE(made, nullptr);
      // Rows without connections lie between those that have to wait when the tangle is solved backwards.
      EXPECT_EQ(made->analysis->schedule != nullptr, connect == grid || fill == OZR_SPARSE_LOWER);
      expect_equal_results();
      if (this->HasFatalFailure()) return;
    }
    for (const std::int32_t fill : {OZR_SPARSE_FULL, OZR_SPARSE_LOWER, OZR_SPARSE_UPPER})
      matrix.prepare_step(symmetric(fill));
    expect_equal_results();
    if (this->HasFatalFailure()) return;
  }
}

// Where each row waits for the one before it a schedule would only cost time.
TEST(AnalysedSolves, LeaveChainsToOneThread) {
  connections chain(5000);
  for (std::size_t i = 1; i < chain.size(); ++i) chain[i] = {static_cast<std::int64_t>(i) - 1};
  twins<double, std::int64_t> matrix(chain);
  matrix.prepare_solve(OZR_SPARSE_PLAIN, triangle(OZR_SPARSE_LOWER));
  EXPECT_EQ(matrix.analysed->lower_storage->analysis->schedule, nullptr);
  matrix.expect_equal_solves(OZR_SPARSE_LOWER);
}

// Threads that solve and sweep with one handle share its schedule, or do without.
TEST(AnalysedSolves, ServeSeveralThreadsAtOnce) {
  twins<double, std::int64_t> matrix(grid());
  for (const std::int32_t op : transpositions) matrix.prepare_solve(op, triangle(OZR_SPARSE_LOWER));
  matrix.prepare_step(symmetric(OZR_SPARSE_LOWER));
  const auto use = [&](int budget) {
    const budget_scope scope(budget);
    for (int i = 0; i < 60; ++i) {
      matrix.expect_equal_solves(OZR_SPARSE_LOWER);
      matrix.expect_equal_steps(OZR_SPARSE_LOWER);
    }
  };
  std::thread other([&] { use(3); });
  use(8);
  other.join();
}

// A unit diagonal needn't be stored. A failed analysis takes nothing from the others.
TEST(AnalysedSolves, RefuseToDivideByWhatIsNotThere) {
  using call = calls<double, std::int32_t>;
  twins<double, std::int32_t> matrix(grid());
  for (std::int32_t p = matrix.row_start[7]; p < matrix.row_start[8]; ++p) {
    if (matrix.col_index[p] == 7) matrix.values[p] = 0;
  }
  const ozr_sparse_descriptor unit = triangle(OZR_SPARSE_UPPER, OZR_SPARSE_UNIT_DIAGONAL);
  const std::vector<double> b = whole_numbers<double>(matrix.rows, 1);
  std::vector<double> expected(matrix.rows), y(matrix.rows);
  ASSERT_EQ(call::trsv(OZR_SPARSE_PLAIN, 1, matrix.plain, unit, b.data(), expected.data()), 0);
  matrix.prepare_solve(OZR_SPARSE_PLAIN, unit);
  matrix.prepare_solve(OZR_SPARSE_PLAIN, triangle(OZR_SPARSE_UPPER), OZR_SPARSE_INVALID);
  matrix.prepare_step(symmetric(OZR_SPARSE_UPPER), OZR_SPARSE_INVALID);
  ASSERT_EQ(call::trsv(OZR_SPARSE_PLAIN, 1, matrix.analysed, unit, b.data(), y.data()), 0);
  EXPECT_TRUE(close(y, expected, tolerance<double>(matrix.rows, magnitude(expected))));
}

TYPED_TEST(AnalysedSolves, DivideByDiagonals) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  constexpr std::int64_t n = 12, sides = 3, ldx = n + 1, ldy = n + 2;
  dense<T> model = random_matrix<T>(n, n, 5, 3);
  for (std::int64_t i = 0; i < n; ++i) model(i, i) = make<T>(30, 10);
  const T alpha = make<T>(2, 1);
  const std::vector<T> x = whole_numbers<T>(ldx * sides, 1);
  const held_matrix<T, I> single(model, {});
  const held_matrix<T, I> blocks(model, {storage_format::bsr, 1, OZR_SPARSE_COLUMN_MAJOR, 3});
  for (const std::int32_t diagonal : {OZR_SPARSE_UNIT_DIAGONAL, OZR_SPARSE_STORED_DIAGONAL}) {
    for (const std::int32_t op : {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSED, OZR_SPARSE_CONJ_TRANSPOSED}) {
      SCOPED_TRACE(testing::Message() << "diagonal " << diagonal << ", operation " << op);
      const ozr_sparse_descriptor elements = {OZR_SPARSE_DIAGONAL, 0, diagonal};
      std::vector<T> expected(n), y(n);
      ASSERT_EQ(call::trsv(op, alpha, single, elements, x.data(), expected.data()), 0);
      ASSERT_EQ(call::set_trsv_hint(single, op, elements, 1), 0);
      ASSERT_EQ(call::optimize(single), 0);
      ASSERT_EQ(call::trsv(op, alpha, single, elements, x.data(), y.data()), 0);
      EXPECT_TRUE(close(y, expected, tolerance<T>(1)));

      const ozr_sparse_descriptor whole = {OZR_SPARSE_BLOCK_DIAGONAL, 0, diagonal};
      ASSERT_EQ(call::set_trsm_hint(blocks, op, whole, OZR_SPARSE_COLUMN_MAJOR, sides, 1), 0);
      ASSERT_EQ(call::optimize(blocks), 0);
      std::vector<T> solved = nans<T>(ldy * sides);
      const bool is_served = op == OZR_SPARSE_PLAIN || (op == OZR_SPARSE_TRANSPOSED && sizeof(I) == 8);
      ASSERT_EQ(call::trsm(op, alpha, blocks, whole, OZR_SPARSE_COLUMN_MAJOR, x.data(), sides, ldx,
                           solved.data(), ldy),
                is_served ? 0 : 6);
      if (!is_served) continue;
      const dense<T> op_a = read_as(model, whole, 3).under(operation{op});
      for (std::int64_t j = 0; j < sides; ++j) {
        const auto first = solved.begin() + j * ldy;
        const std::vector<T> back =
            multiply(T(1), op_a, column(std::vector<T>(first, first + n)), T{}, column(y)).elements;
        for (std::int64_t i = 0; i < n; ++i) {
          ASSERT_LE(std::abs(back[i] - alpha * x[i + j * ldx]), tolerance<T>(n, 8));
        }
        ASSERT_NE(first[n], first[n]);
      }
    }
  }
}

TEST(AnalysedSolves, SmoothAsWithoutAnAnalysis) {
  using call = calls<double, std::int64_t>;
  constexpr std::int64_t n = 16;
  dense<double> model = random_matrix<double>(n, n + 4, 5, 3);
  std::vector<double> inverses(n * 4);
  for (std::int64_t i = 0; i < n; ++i) {
    for (std::int64_t j = i / 4 * 4; j < i / 4 * 4 + 4; ++j) model(i, j) = i == j ? 32 : 0;
    inverses[i * 4 + i % 4] = 1.0 / 32;
  }
  const held_matrix<double, std::int64_t> matrix(model, {storage_format::bsr, 0, OZR_SPARSE_ROW_MAJOR, 4});
  const std::vector<double> b = whole_numbers<double>(n, 1);
  const auto step = [&] {
    std::vector<double> x = whole_numbers<double>(n + 4, 2);
    EXPECT_EQ(call::lu_smoother(10, matrix, general, inverses.data(), inverses.data(), x.data(), b.data()),
              0);
    return x;
  };
  const std::vector<double> expected = step();
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(call::set_lu_smoother_hint(matrix, 10, general, 10), 0);
    ASSERT_EQ(call::optimize(matrix), 0);
    EXPECT_EQ(step(), expected);
  }
}

// What each kind of announcement is answered.
TEST(SolveAnalysis, AnswersByKind) {
  dense<double> model = random_matrix<double>(12, 12, 3, 1);
  for (std::int64_t i = 0; i < 12; ++i) model(i, i) = 64;
  const held_matrix<double, std::int64_t> rows(model, {});
  const held_matrix<double, std::int64_t> blocks(model, {storage_format::bsr, 0, OZR_SPARSE_ROW_MAJOR, 2});
  using function = int(handle<std::int64_t>*, plan_node<std::int64_t>*);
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
      {ozr_sparse_optimize_csr_trsv_i8, blocks, 10, {23, 40, 50}, 6, false},
      {ozr_sparse_optimize_csr_symgs_i8, rows, 10, {21, 42, 50}, 0, true},
      {ozr_sparse_optimize_csr_symgs_i8, rows, 11, {21, 42, 50}, 6, false},
      {ozr_sparse_optimize_csr_symgs_i8, rows, 10, {21, 42, 51}, 6, false},
      {ozr_sparse_optimize_csr_symgs_i8, rows, 10, {23, 40, 50}, 6, false},
      {ozr_sparse_optimize_bsr_trsv_i8, blocks, 10, {23, 40, 50}, 0, false},
      {ozr_sparse_optimize_bsr_trsm_i8, blocks, 12, {26, 0, 50}, 0, false},
      {ozr_sparse_optimize_bsr_trsm_i8, blocks, 10, {20, 0, 50}, 6, false},
      {ozr_sparse_optimize_bsr_lu_smoother_i8, blocks, 11, {20, 0, 50}, 6, false},
      {ozr_sparse_optimize_bsr_lu_smoother_i8, rows, 10, {20, 0, 50}, 6, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &c - cases);
    plan_node<std::int64_t> plan = {};
    plan.op = operation{c.op};
    plan.how = decode(c.how);
    plan.expected_calls = 100;
    EXPECT_EQ(c.analyse(c.matrix, &plan), c.status);
    EXPECT_EQ(plan.callback != nullptr, c.has_function);
  }
}

TEST(SolveAnalysis, SurvivesRefusedMemory) {
  using call = calls<double, std::int64_t>;
  dense<double> model = random_matrix<double>(12, 12, 3, 1);
  for (std::int64_t i = 0; i < 12; ++i) model(i, i) = 64;
  constexpr std::int64_t for_handles = 6;
  for_each_refused_allocation(
      [&] {
        twins<double, std::int64_t> matrix(tangle());
        const held_matrix<double, std::int64_t> blocks(model,
                                                       {storage_format::bsr, 1, OZR_SPARSE_COLUMN_MAJOR, 2});
        const budget_scope several(2);
        call::set_trsv_hint(matrix.analysed, OZR_SPARSE_TRANSPOSED, triangle(OZR_SPARSE_LOWER), 100);
        call::set_symgs_hint(matrix.analysed, OZR_SPARSE_PLAIN, symmetric(OZR_SPARSE_FULL), 100);
        call::set_trsm_hint(blocks, OZR_SPARSE_PLAIN, {26, 0, 50}, OZR_SPARSE_COLUMN_MAJOR, 1, 100);
        call::set_lu_smoother_hint(blocks, OZR_SPARSE_PLAIN, general, 100);
        for (auto* const each : {matrix.analysed, blocks.handle}) {
          const int status = call::optimize(each);
          EXPECT_TRUE(status == OZR_SPARSE_SUCCESS || status == OZR_SPARSE_NO_MEMORY) << status;
        }
        matrix.expect_equal_solves(OZR_SPARSE_LOWER);
      },
      for_handles);
}

}  // namespace
