// Solves and refinement with the factor of a record on one process.
#include "tests/support/failures.h"
#include "tests/support/record_steps.h"
#include "tests/tembrix_factor/recorded.h"

namespace ozr::test {
namespace {

// Operation 0 takes the matrix as it is, 1 its conjugate transpose and 2 its transpose. The
// operation is applied first, and the result is then multiplied by all columns of x at once; their
// number is the length of x over the rows.
template <class T>
std::vector<T> product(const matrix<T>& a, int op, const std::vector<T>& x) {
  const matrix<T> m = test::op("NCT"[op], a);
  std::vector<T> b(x.size());
  core::gemm(transpose::no, transpose::no, m.rows, std::ssize(x) / m.rows, m.rows, T(1), m.data(), m.ld,
             x.data(), m.rows, T(0), b.data(), m.rows);
  return b;
}

// What the driver for so many columns makes of b.
template <class T, class Int>
std::vector<T> solved(recorded<T, Int>& r, std::vector<T> b, int op, int stage = 0, int phase = 33) {
  // b is solved in place, and its length gives the number of columns, which picks the driver. The
  // settings stay in the record after the call: the refinement in the next test runs with the
  // operation and the column count last set here.
  r.record.saved_dimension = r.structure().order();
  r.record.work_vector = b.data(), r.record.nrhs = b.size() / r.structure().order();
  r.record.solve_op = r.words[control::solve_op] = op, r.record.solve_stage = stage, r.record.phase = phase;
  EXPECT_EQ(
      (r.record.nrhs == 1 ? in_core_steps<T, Int>::solve : in_core_steps<T, Int>::solve_columns)(r.record),
      0);
  return b;
}

template <class Build>
class RecordSolve : public testing::Test {};
TYPED_TEST_SUITE(RecordSolve, all_builds);

TYPED_TEST(RecordSolve, SolvesWholeOrByStagesAndRefines) {
  using T = typename TypeParam::element;
  using Int = typename TypeParam::integer;
  for_all_cases<T>([](factor_form form, int block, kept where) {
    recorded<T, Int> r(supernodal_structure<Int>::random(12, 5, block, 4), form, where);
    ASSERT_EQ(r.factorise(), 0);
    const std::int64_t n = r.structure().order();

    // The refinement takes the matrix by rows, from 1 here, and finds its rows in the factor's order.
    pattern rows(n);
    std::vector<T> values;
    for (int i = 0; i < n; ++i) {
      // A symmetric form hands over its upper triangle alone. Diagonal entries go in even when
      // they are zero, and because j ascends the values stay in step with the sorted columns.
      for (int j = r.factor.is_lu() ? 0 : i; j < n; ++j) {
        if (i == j || r.a(i, j) != T(0)) rows[i].insert(j), values.push_back(r.a(i, j));
      }
    }
    compressed<Int> input(rows, 1);
    std::vector<Int> in_order(n);
    // The matrix is already in the factor's order, so all four permutations are the identity,
    // counted from 0.
    std::iota(in_order.begin(), in_order.end(), 0);
    auto& record = r.record;
    record.input_row_starts = input.starts.data(), record.input_columns = input.columns.data();
    record.input_values = values.data(), record.local_rows = record.saved_local_rows = n;
    record.perm = record.iperm = record.scalar_perm = record.scalar_iperm = in_order.data();

    for (const int op : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << "operation " << op);
      // One column for operation 1 and three for the others, so both drivers get their turn.
      const std::vector<T> x = random_numbers<T>(n * (op == 1 ? 1 : 3), 1);
      std::vector<T> b = product(r.a, op, x), staged = b;
      // Each stage works on what the one before has left, with phases 331 to 333; what comes out
      // of the last is the solution.
      for (const int stage : {1, 2, 3}) staged = solved(r, staged, op, stage, 330 + stage);
      EXPECT_TRUE(close(staged, x, tolerance<T>(n)));
      EXPECT_TRUE(close(solved(r, b, op), x, tolerance<T>(n)));

      // One step leads from anywhere to the solution.
      std::vector<T> guess = random_numbers<T>(x.size(), 2), work(x.size());
      record.rhs = b.data(), record.solution = guess.data(), record.work_vector = work.data();
      // The limit is 1, 2 or 3 by operation, and word 6 must come back with the same number.
      r.words[control::refinement_limit] = op + 1;
      r.words[control::overwrite_rhs] = r.words[control::distributed_input] = 1;
      EXPECT_EQ((in_core_steps<T, Int>::refine(record)), 0);
      EXPECT_TRUE(close(guess, x, tolerance<T>(n, 4)));
      EXPECT_EQ(work, guess);
      // b must come back unchanged even though overwrite_rhs is set.
      EXPECT_EQ(b, product(r.a, op, x));
      EXPECT_TRUE(record.rhs == b.data() && record.solution == guess.data());
      EXPECT_EQ((std::array{r.words[5], r.words[6], r.words[39]}), (std::array<Int, 3>{1, op + 1, 0}));

      // What a partial solve gives stays as it is: only its last rows mean anything.
      std::ranges::fill(guess, T(3));
      // With these two set, the refinement must return 0 and leave the 3s alone. Both are cleared
      // at the end of the loop, or the next operation would not be refined either.
      record.trailing_size = 1, r.words[control::partial_solve] = 3;
      EXPECT_EQ((in_core_steps<T, Int>::refine(record)), 0);
      EXPECT_EQ(guess, std::vector<T>(x.size(), T(3)));
      record.trailing_size = r.words[control::partial_solve] = 0;
    }
  });
}

TEST(RecordSolve, StagesMeetAtTheSchurBlock) {
  for_all_cases<complex>([](factor_form form, int block, kept where) {
    wide_record<complex> r(with_schur_block(block), form, where);
    const std::int64_t n = r.structure().order(), first = r.point_start[9] - 1;
    // Both settings must be there before the factorisation. The size 7 counts blocks, while first
    // and n count single rows.
    r.words[control::schur] = 2, r.record.trailing_size = 7;
    ASSERT_EQ(r.factorise(), 0);
    const std::vector<complex> x = random_numbers<complex>(n, 1), schur = schur_complement(r.a, first);

    // The forward stage leaves S x2, and the backward one takes x2.
    std::vector<complex> y = solved(r, product(r.a, 0, x), 0, 1, 331), reduced(n - first);
    // The block is stored by rows: if it is 7 by 7, entry 9 belongs to row 1 and column 2.
    for (std::size_t k = 0; k < schur.size(); ++k)
      reduced[k / (n - first)] += schur[k] * x[first + k % (n - first)];
    EXPECT_TRUE(close({y.begin() + first, y.end()}, reduced, tolerance<complex>(n, 200)));
    // The middle phase solves with S alone, so the tail turns from S x2 into x2. The rows before
    // it get their solution in the backward stage.
    y = solved(r, y, 0, 0, 332);
    EXPECT_TRUE(
        close<complex>({y.begin() + first, y.end()}, {x.begin() + first, x.end()}, tolerance<complex>(n)));
    EXPECT_TRUE(close(solved(r, y, 0, 3, 333), x, tolerance<complex>(n)));
  });
}

TEST(RecordSolve, KeepsBWithoutMemory) {
  wide_record<double> r(structure::random(6, 3, 1, 4), {factor_kind::diagonal_pivots}, kept::in_core);
  ASSERT_EQ(r.factorise(), 0);
  const std::vector<double> b = random_numbers<double>(2 * r.structure().order(), 1);
  std::vector<double> x;
  r.record.nrhs = 2;
  for_each_refused_allocation([&] {
    // Set back to b in each round, since a solve that succeeds overwrites it.
    r.record.work_vector = (x = b).data();
    const int status = in_core_steps<double, std::int64_t>::solve_columns(r.record);
    // The result tells which status is due: an unchanged b goes with -2, a changed one with 0. A
    // solve that gives up halfway must therefore not have touched b.
    EXPECT_EQ(status, x == b ? -2 : 0);
  });
}

TEST(RecordSolve, AFailedSolveEndsTheRefinementAndKeepsX) {
  wide_record<double> r(structure::random(6, 3, 1, 4), {factor_kind::diagonal_pivots}, kept::on_disk);
  ASSERT_EQ(r.factorise(), 0);
  const std::int64_t n = r.structure().order();
  // Row starts that are all zero describe a matrix without entries, so the residual is b whatever
  // x is, and a step that succeeds must move x away from the 3s.
  std::vector<std::int64_t> no_entries(n + 1), in_order(n);
  std::iota(in_order.begin(), in_order.end(), 0);
  std::vector<double> b(n, 1), x(n, 3), work(n);
  auto& record = r.record;
  record.input_row_starts = no_entries.data(), record.local_rows = n,
  record.perm = record.iperm = in_order.data();
  record.rhs = b.data(), record.solution = x.data(), record.work_vector = work.data(), record.nrhs = 1;
  r.words[control::refinement_limit] = 1;
  for_each_refused_allocation([&] {
    x.assign(n, 3);
    const int status = in_core_steps<double, std::int64_t>::refine(record);
    EXPECT_EQ(status, x == std::vector<double>(n, 3) ? -2 : 0);
  });

  // A new object takes the place of the one the factorisation has filled, so the solve fails
  // without any refused allocation. The refinement must pass on -2, keep x and count no step.
  r.files[0].emplace();
  x.assign(n, 3);
  EXPECT_EQ((in_core_steps<double, std::int64_t>::refine(record)), -2);
  EXPECT_EQ(x, std::vector<double>(n, 3));
  EXPECT_EQ(r.words[control::refinement_steps], 0);
}

}  // namespace
}  // namespace ozr::test
