// What the calls of sparse QR refuse, and handles with a history.
#include "tests/sparse_qr/problems.h"
#include "tests/support/failures.h"

namespace ozr::test {
namespace {

using call = qr_calls<double, std::int32_t>;
using other_precision = qr_calls<float, std::int32_t>;
using handle_call = calls<double, std::int32_t>;

// The statuses differ by reason: 1 for no handle, 6 for a descriptor, shape or format that isn't
// supported, 5 for values that are complex or missing.
TEST(reorder, refuses_what_it_cannot_factorise) {
  const dense<double> a = full_rank<double>(6, 4, 2, 1);
  EXPECT_EQ(call::reorder(nullptr, general), 1);
  EXPECT_EQ(call::reorder(problem<double>(a).held, {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, 50}), 6);
  EXPECT_EQ(problem<double>(random_matrix<double>(3, 4, 4, 1)).reorder(), 6);
  for (const form& how : all_forms())
    EXPECT_EQ(problem<double>(a, how).reorder(), how.format == sparse::storage_format::csr ? 0 : 6) << how;
  EXPECT_EQ(call::reorder(held_matrix<ozr_complex16, int>(full_rank<ozr_complex16>(4, 4, 2, 1), {}), general),
            5);
  problem<double> pattern(a);
  pattern.held->storage->values = nullptr;
  EXPECT_EQ(pattern.reorder(), 5);
}

TEST(reorder, reports_a_graph_that_its_indices_cannot_count) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "counts to 2^31 on one thread, which takes a minute here";
#endif
  constexpr int n = 400'000;
  // The ends are passed as start + 1, so each row ends where the next begins. With start = 0, n,
  // n, ... row 0 holds all n columns and the others are empty.
  std::vector<int> start(n + 1, n), index(n);
  start[0] = 0;
  std::iota(index.begin(), index.end(), 0);
  std::vector<double> values(n, 1);
  ozr_sparse_matrix_i4* a = nullptr;
  ASSERT_EQ(handle_call::create_csr(&a, 0, n, n, start.data(), start.data() + 1, index.data(), values.data()),
            0);
  // A full row is too long to be in the graph. Many that are just short enough are too much for it.
  EXPECT_EQ(call::reorder(a, general), 0);
  // The handle reads the caller's arrays, so this changes the matrix that a stands for. Rows 0 to
  // 62 now have 6300 entries each, in columns of their own. A row links its columns to each other,
  // which is 6300 * 6299 links counted from both ends, and 63 such rows make 2.5e9, more than 2^31
  // - 1.
  for (int i = 0; 6300 * i < n; ++i) start[i] = 6300 * i;
  EXPECT_EQ(call::reorder(a, general), 2);
  handle_call::destroy(a);
}

// Null pointers (1) are found before bad sizes (3), and these before what isn't supported (6). So
// a missing matrix with ldx = -1 gives 1, and op 11 with ldx = -1 gives 3.
TEST(vector_calls, check_their_arguments_in_order) {
  problem<double> given(full_rank<double>(6, 4, 2, 1));
  given.prepare();
  std::vector<double> vector(6), right(6, 1);
  struct arguments {
    // The defaults make a call that succeeds, so a case names only what it changes.
    int expected;
    int op = plain, layout = by_columns, columns = 1, ldx = 6, ldb = 6;
    bool has_matrix = true, has_x = true, has_b = true;
  };
  const arguments cases[] = {{.expected = 1, .ldx = -1, .has_matrix = false},
                             {.expected = 1, .ldx = -1, .has_x = false},
                             {.expected = 1, .columns = 0, .has_b = false},
                             {.expected = 3, .op = 11, .ldx = -1},
                             {.expected = 3, .ldb = -1},
                             {.expected = 3, .columns = 0},
                             {.expected = 6, .op = 11},
                             {.expected = 6, .op = 99},
                             {.expected = 6, .columns = 2},
                             {.expected = 6, .layout = 101, .ldx = 2},
                             {.expected = 0, .layout = 101, .columns = 5, .ldx = 1},
                             {.expected = 0, .layout = 7, .columns = 5},
                             {.expected = 0, .ldx = 0, .ldb = 0}};
  for (const arguments& c : cases) {
    SCOPED_TRACE(&c - cases);
    ozr_sparse_matrix_i4* const a = c.has_matrix ? given.held.handle : nullptr;
    double *const x = c.has_x ? vector.data() : nullptr, *const b = c.has_b ? right.data() : nullptr;
    // All four have to make the same checks in the same order. x has six elements because qmult
    // fills one for each row, where the others need four.
    EXPECT_EQ(call::solve(c.op, a, nullptr, c.layout, c.columns, x, c.ldx, b, c.ldb), c.expected);
    EXPECT_EQ(call::qmult(c.op, a, c.layout, c.columns, x, c.ldx, b, c.ldb), c.expected);
    EXPECT_EQ(call::rsolve(c.op, a, c.layout, c.columns, x, c.ldx, b, c.ldb), c.expected);
    EXPECT_EQ(call::all_steps(c.op, a, general, c.layout, c.columns, x, c.ldx, b, c.ldb), c.expected);
  }
  EXPECT_EQ(call::all_steps(plain, given.held, {OZR_SPARSE_DIAGONAL, 0, 50}, by_columns, 1, vector.data(), 6,
                            right.data(), 6),
            6);
}

TEST(steps, come_in_order_and_in_the_precision_of_the_handle) {
  problem<double> given(full_rank<double>(6, 4, 2, 1));
  const std::vector<double> b(6, 1);
  // Without factors the calls that need them return 1 and don't write x. Filling x with a marker
  // first is what shows the latter.
  const auto expect_no_factors = [&] {
    std::vector<double> x(6, untouched);
    EXPECT_EQ(given.solve_into(x, b), 1);
    EXPECT_EQ(call::qmult(plain, given.held, by_columns, 1, x.data(), 6, b.data(), 6), 1);
    EXPECT_EQ(call::rsolve(plain, given.held, by_columns, 1, x.data(), 6, b.data(), 6), 1);
    EXPECT_EQ(x, std::vector<double>(6, untouched));
  };
  EXPECT_EQ(call::factorize(nullptr, nullptr), 1);
  EXPECT_EQ(given.factorize(), 1);
  expect_no_factors();
  ASSERT_EQ(given.reorder(), 0);
  expect_no_factors();
  ASSERT_EQ(given.factorize(), 0);

  float single[6] = {};
  // The handle has factors by now, so 3 can only come from the precision.
  EXPECT_EQ(other_precision::factorize(given.held, single), 3);
  EXPECT_EQ(other_precision::solve(plain, given.held, nullptr, by_columns, 1, single, 6, single, 6), 3);
  EXPECT_EQ(other_precision::all_steps(plain, given.held, general, by_columns, 1, single, 6, single, 6), 3);
  // factorize without an argument takes the values of the handle, and here it has none. The
  // earlier factors must survive the failure, as the solve below shows.
  given.held->storage->values = nullptr;
  EXPECT_EQ(given.factorize(), 1);
  given.held->storage->values = given.held.values.data();
  EXPECT_TRUE(is_least_squares(given.a, given.solve(b), b));

  // A new analysis drops the factors of the old one.
  ASSERT_EQ(given.reorder(), 0);
  expect_no_factors();
}

TEST(history, new_values_take_the_old_analysis) {
  problem<double> given(full_rank<double>(90, 60, 3, 1));
  given.prepare();
  const std::vector<double> b = random_numbers<double>(90, 2);
  std::vector<double> x = given.solve(b), doubled = given.held.values;
  // Doubling A halves the x that fits b best, and in binary floating point it doesn't round.
  for (double& value : doubled) value *= 2;
  ASSERT_EQ(given.factorize(doubled.data()), 0);
  // Spoils the array once factorize has returned, so that a solve which still read it would give
  // NAN.
  std::ranges::fill(doubled, NAN);
  std::vector<double> halved = x;
  for (double& element : halved) element /= 2;
  EXPECT_TRUE(close(given.solve(b), halved, 1e-15));
  // Without an argument the handle's own values count again, and x must be the first one to the
  // last bit.
  ASSERT_EQ(given.factorize(), 0);
  EXPECT_EQ(given.solve(b), x);
}

TEST(history, other_calls_may_sort_and_move_the_arrays) {
  using handle = ozr_sparse_matrix_i4*;
  static constexpr ozr_sparse_descriptor lower = {OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER,
                                                  OZR_SPARSE_STORED_DIAGONAL};
  int (*const calls_between[])(handle) = {
      handle_call::order, handle_call::own_arrays,
      [](handle a) { return handle_call::set_mv_hint(a, plain, general, 1000) | handle_call::optimize(a); },
      [](handle a) { return handle_call::set_trsv_hint(a, plain, lower, 1000) | handle_call::optimize(a); },
      [](handle a) {
        // Indices begin at 1 here, so this is the first diagonal element. full_rank put 10 + 6 * 4
        // = 34 there, and the call changes no value.
        const int place = 1;
        const double same = 10 + 6 * 4;
        return handle_call::set_values(a, 1, &place, &place, &same);
      }};
  for (const auto& between : calls_between) {
    SCOPED_TRACE(&between - calls_between);
    problem<double> given(full_rank<double>(80, 80, 4, 1), {.base = 1, .has_gaps = true});
    given.prepare();
    const std::vector<double> b = random_numbers<double>(80, 2), x = given.solve(b);
    ASSERT_EQ(between(given.held), 0);
    // Once the handle has arrays of its own, the caller's no longer matter. Overwriting them
    // exposes a step that still reads them.
    if (given.held->storage->owns_arrays) std::ranges::fill(given.held.col_index, -1000000);
    EXPECT_EQ(given.solve(b), x);
    ASSERT_EQ(given.factorize(), 0);
    EXPECT_EQ(given.solve(b), x);
  }
}

TEST(memory, each_refusal_is_reported_and_leaves_a_handle_that_works) {
  const budget_scope scope(2);
  const dense<double> a = mesh<double>(5, 2);
  const std::vector<double> b = random_numbers<double>(a.rows, 1);
  std::vector<int> factorize_failures;
  for_each_refused_allocation([&] {
    problem<double> given(a);
    // Runs a step and, if it fails, checks the status and what the failure left behind. The second
    // try must succeed, which takes a run that refuses no more than one allocation.
    const auto insist = [](const auto& step, const auto& after_failure) {
      if (const int status = step(); status != 0) {
        EXPECT_TRUE(status == 2 || status == 5) << status;
        after_failure(status);
        ASSERT_EQ(step(), 0);
      }
    };
    std::vector<double> x(a.columns, untouched);
    const auto solve = [&] {
      insist([&] { return given.solve_into(x, b); }, [](int status) { EXPECT_EQ(status, 2); });
      EXPECT_TRUE(is_least_squares(given.a, x, b));
    };
    // A failed factorize may leave the previous factors or none. The old ones fit a, not given.a,
    // whose column 7 is already zero at the second factorize.
    const auto has_old_factors_or_none = [&](int status) {
      factorize_failures.push_back(status);
      const int solved = given.solve_into(x, b);
      EXPECT_TRUE(solved == 1 || (solved == 0 && is_least_squares(a, x, b)));
    };
    // No analysis exists yet, so after a failed reorder factorize must still refuse. The reorder
    // at the end has factors to keep, and there solve must go on working.
    insist([&] { return given.reorder(); }, [&](int) { EXPECT_EQ(given.factorize(), 1); });
    insist([&] { return given.factorize(); }, has_old_factors_or_none);
    solve();
    std::vector<double> values = given.held.values;
    given.clear_column(7, values);
    insist([&] { return given.factorize(values.data()); }, has_old_factors_or_none);
    solve();
    insist([&] { return given.reorder(); }, [&](int) { solve(); });
  });
  // Only what measures the columns, which comes first, counts as a failure of another kind.
  EXPECT_EQ(factorize_failures.front(), 5);
  EXPECT_EQ(std::ranges::count(factorize_failures, 5), 6);
}

}  // namespace
}  // namespace ozr::test
