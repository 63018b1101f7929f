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

// A grid of points that depend on their neighbours in all three directions. Its planes can follow each other.
template <class T>
dense<T> grid() {
  constexpr std::int64_t x = 9, y = 5, z = 8, n = x * y * z;
  dense<T> model(n, n);
  for (std::int64_t i = 0; i < n; ++i) {
    model(i, i) = T(16);
    for (const std::int64_t step : {std::int64_t{1}, x, x * y}) {
      if (i + step >= n || (step == 1 && (i + 1) % x == 0) || (step == x && i / x % y == y - 1)) continue;
      model(i, i + step) = model(i + step, i) = make<T>(1 + i % 3, i % 2);
    }
  }
  return model;
}

// Connections anywhere: groups depend on many others.
template <class T>
dense<T> tangle() {
  dense<T> model = random_matrix<T>(400, 400, 1.5, 3);
  for (std::int64_t i = 0; i < model.rows; ++i) {
    for (std::int64_t j = 0; j < i; ++j) model(i, j) = model(j, i);
    model(i, i) = T(64);
  }
  return model;
}

template <class T, class I>
struct announced : held_matrix<T, I> {
  using call = calls<T, I>;
  using held_matrix<T, I>::held_matrix;

  void prepare_solve(std::int32_t op, const ozr_sparse_descriptor& how, int status = 0) {
    ASSERT_EQ(call::set_trsv_hint(this->handle, op, how, 100), 0);
    ASSERT_EQ(call::optimize(this->handle), status);
  }
  void prepare_step(const ozr_sparse_descriptor& how, int status = 0) {
    ASSERT_EQ(call::set_symgs_hint(this->handle, OZR_SPARSE_PLAIN, how, 100), 0);
    ASSERT_EQ(call::optimize(this->handle), status);
  }
};

template <class Kind>
struct AnalysedSolves : testing::Test {};
TYPED_TEST_SUITE(AnalysedSolves, all_kinds);

// Every announcement finds what the ones before it have left, and every call must come out as on a handle
// without any.
TYPED_TEST(AnalysedSolves, EqualPlainOnesForEveryBudget) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  const T alpha = make<T>(2, 1);
  int scheduled = 0;
  for (const dense<T>& model : {grid<T>(), tangle<T>()}) {
    const std::int64_t n = model.rows;
    const std::vector<T> b = whole_numbers<T>(n, 1), start = whole_numbers<T>(n, 2);
    for (const std::int32_t base : {0, 1}) {
      const form how = {storage_format::csr, base, OZR_SPARSE_ROW_MAJOR, 1, base == 1};
      const held_matrix<T, I> plain(model, how);
      announced<T, I> matrix(model, how);
      const auto expect_all_calls = [&] {
        for (const int budget : budgets) {
          const budget_scope scope(budget);
          for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER}) {
            for (const std::int32_t diagonal : {OZR_SPARSE_STORED_DIAGONAL, OZR_SPARSE_UNIT_DIAGONAL}) {
              for (const std::int32_t op : transpositions) {
                // With ones on the diagonal numbers would grow without an end: the right-hand side starts
                // late.
                const bool down = (fill == OZR_SPARSE_LOWER) == (op == OZR_SPARSE_PLAIN);
                std::vector<T> x = b;
                if (diagonal == OZR_SPARSE_UNIT_DIAGONAL) {
                  for (std::int64_t i = 0; i < n; ++i) x[i] = (down ? i : n - 1 - i) < n - 30 ? T{} : b[i];
                }
                std::vector<T> expected = nans<T>(n), y = nans<T>(n);
                ASSERT_EQ(call::trsv(op, alpha, plain, triangle(fill, diagonal), x.data(), expected.data()),
                          0);
                ASSERT_EQ(call::trsv(op, alpha, matrix, triangle(fill, diagonal), x.data(), y.data()), 0);
                ASSERT_TRUE(close(y, expected, tolerance<T>(n, magnitude(expected))))
                    << "budget " << budget << ", fill " << fill << ", diagonal " << diagonal << ", operation "
                    << op;
              }
            }
          }
          for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER, OZR_SPARSE_FULL}) {
            for (const T factor : {alpha, T{}}) {
              std::vector<T> expected = start, x = start, product = nans<T>(n), y = nans<T>(n);
              const auto step = [&](auto& of, std::vector<T>& iterate, std::vector<T>& out) {
                std::vector<T> once = iterate;
                ASSERT_EQ(call::symgs(OZR_SPARSE_PLAIN, of, symmetric(fill), factor, b.data(), once.data()),
                          0);
                ASSERT_EQ(call::symgs_mv(OZR_SPARSE_PLAIN, of, symmetric(fill), factor, b.data(),
                                         iterate.data(), out.data()),
                          0);
                ASSERT_EQ(once, iterate);
              };
              step(plain, expected, product);
              step(matrix, x, y);
              ASSERT_TRUE(close(x, expected, tolerance<T>(n, 8))) << "budget " << budget << ", fill " << fill;
              ASSERT_TRUE(close(y, product, tolerance<T>(n, 64)));
            }
          }
        }
      };
      const budget_scope several(4);
      for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER}) {
        for (const std::int32_t diagonal : {OZR_SPARSE_UNIT_DIAGONAL, OZR_SPARSE_STORED_DIAGONAL}) {
          for (const std::int32_t op : transpositions) matrix.prepare_solve(op, triangle(fill, diagonal));
        }
        const storage<I>* const copy = triangle_of(*matrix.handle, fill_mode{fill});
        ASSERT_NE(copy, nullptr);
        scheduled += copy->analysis->schedule && copy->analysis->schedule->task_count > 1;
        expect_all_calls();
        if (this->HasFatalFailure()) return;
      }
      for (const std::int32_t fill : {OZR_SPARSE_FULL, OZR_SPARSE_LOWER, OZR_SPARSE_UPPER}) {
        matrix.prepare_step(symmetric(fill));
      }
      expect_all_calls();
      if (this->HasFatalFailure()) return;
    }
  }
  EXPECT_GE(scheduled, 4);  // the grid, at least
}

// Threads that solve and sweep with one handle share its schedules, or do without.
TEST(AnalysedSolves, ServeSeveralThreadsAtOnce) {
  using call = calls<double, std::int64_t>;
  const dense<double> model = grid<double>();
  const std::int64_t n = model.rows;
  announced<double, std::int64_t> matrix(model, {});
  const std::vector<double> b = whole_numbers<double>(n, 1);
  std::vector<double> expected[2] = {b, b}, swept(n);
  for (const std::int32_t op : transpositions)
    call::trsv(op, 1, matrix, triangle(OZR_SPARSE_LOWER), b.data(), expected[op - OZR_SPARSE_PLAIN].data());
  call::symgs(OZR_SPARSE_PLAIN, matrix, symmetric(OZR_SPARSE_LOWER), 0, b.data(), swept.data());
  {
    const budget_scope several(4);
    for (const std::int32_t op : transpositions) matrix.prepare_solve(op, triangle(OZR_SPARSE_LOWER));
    matrix.prepare_step(symmetric(OZR_SPARSE_LOWER));
  }
  const auto use = [&](int seed) {
    const budget_scope more_threads_than_cores(3 + seed);
    std::vector<double> y(n);
    for (int i = seed; i < 300; ++i) {
      const int which = i % 3;
      if (which == 2) {
        call::symgs(OZR_SPARSE_PLAIN, matrix, symmetric(OZR_SPARSE_LOWER), 0, b.data(), y.data());
      } else {
        call::trsv(transpositions[which], 1, matrix, triangle(OZR_SPARSE_LOWER), b.data(), y.data());
      }
      if (!close(y, which == 2 ? swept : expected[which], tolerance<double>(n, 8))) return false;
    }
    return true;
  };
  bool other_is_right = false;
  std::thread other([&] { other_is_right = use(0); });
  EXPECT_TRUE(use(1));
  other.join();
  EXPECT_TRUE(other_is_right);
}

// A unit diagonal needn't be stored. A failed analysis takes nothing from the others.
TEST(AnalysedSolves, RefuseToDivideByWhatIsNotThere) {
  using call = calls<double, std::int32_t>;
  dense<double> model = grid<double>();
  model(7, 7) = 0;
  const std::int64_t n = model.rows;
  announced<double, std::int32_t> matrix(model, {});
  const std::vector<double> b = whole_numbers<double>(n, 1);
  std::vector<double> expected(n), y(n);
  const ozr_sparse_descriptor unit = triangle(OZR_SPARSE_UPPER, OZR_SPARSE_UNIT_DIAGONAL);
  ASSERT_EQ(call::trsv(10, 1, matrix, unit, b.data(), expected.data()), 0);
  matrix.prepare_solve(10, unit);
  matrix.prepare_solve(10, triangle(OZR_SPARSE_UPPER), 3);
  matrix.prepare_step(symmetric(OZR_SPARSE_UPPER), 3);
  ASSERT_EQ(call::trsv(10, 1, matrix, unit, b.data(), y.data()), 0);
  EXPECT_TRUE(close(y, expected, 0));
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
  const announced<T, I> single(model, {});
  const announced<T, I> blocks(model, {storage_format::bsr, 1, OZR_SPARSE_COLUMN_MAJOR, 3});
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
  const announced<double, std::int64_t> matrix(model, {storage_format::bsr, 0, OZR_SPARSE_ROW_MAJOR, 4});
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
  const dense<double> model = grid<double>();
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
  const dense<double> model = grid<double>();
  const std::int64_t n = model.rows;
  const std::vector<double> b = whole_numbers<double>(n, 1);
  std::vector<double> solution(n), expected(n), inverses(n * 2, 0.0);
  const held_matrix<double, std::int64_t> plain(model, {});
  call::trsv(11, 1, plain, triangle(OZR_SPARSE_LOWER), b.data(), expected.data());
  for_each_refused_allocation([&] {
    const budget_scope several(2);
    const held_matrix<double, std::int64_t> rows(model, {}),
        blocks(model, {storage_format::bsr, 1, OZR_SPARSE_COLUMN_MAJOR, 2});
    call::set_trsv_hint(rows, 11, triangle(OZR_SPARSE_LOWER), 100);
    call::set_symgs_hint(rows, 10, symmetric(OZR_SPARSE_FULL), 100);
    call::set_trsm_hint(blocks, 10, {26, 0, 50}, OZR_SPARSE_COLUMN_MAJOR, 1, 100);
    call::set_lu_smoother_hint(blocks, 10, general, 100);
    for (auto* const matrix : {rows.handle, blocks.handle}) {
      const int status = call::optimize(matrix);
      EXPECT_TRUE(status == 0 || status == 2) << status;
    }
    ASSERT_EQ(call::trsv(11, 1, rows, triangle(OZR_SPARSE_LOWER), b.data(), solution.data()), 0);
    EXPECT_TRUE(close(solution, expected, tolerance<double>(n, 8)));
  });
}

}  // namespace
