// What sparse QR computes.
#include "src/sparse_qr/blocks.h"
#include "src/sparse_qr/steps.h"
#include "tests/sparse_qr/problems.h"
#include "tests/support/failures.h"

namespace ozr::test {
namespace {

template <class Kind>
struct solutions : watched_memory {
  const budget_scope budget{2};  // on small matrices more workers only wait
};
TYPED_TEST_SUITE(solutions, real_kinds);

#define OZR_KIND                         \
  using T = typename TypeParam::element; \
  using I = typename TypeParam::index

template <class T>
dense<T> by_rows(std::int64_t columns, std::vector<T> elements) {
  dense<T> a(elements.size() / columns, columns);
  a.elements = elements;
  return a;
}

TYPED_TEST(solutions, fit_a_line_in_one_call) {
  OZR_KIND;
  problem<T, I> line(by_rows<T>(2, {1, 0, 1, 1, 1, 2}));
  const std::vector<T> b = {6, 0, 0};
  std::vector<T> x(2);
  ASSERT_EQ((qr_calls<T, I>::all_steps(plain, line.held, general, by_columns, 1, x.data(), 2, b.data(), 3)),
            0);
  EXPECT_TRUE(close(x, {5, -3}, tolerance<T>(3, 6)));
}

TYPED_TEST(solutions, satisfy_the_normal_equations_whole_and_in_halves) {
  OZR_KIND;
  const dense<T> models[] = {full_rank<T>(1, 1, 1, 1),
                             full_rank<T>(200, 200, 2, 2),
                             full_rank<T>(500, 300, 3, 3),
                             full_rank<T>(120, 120, 100, 4),
                             full_rank<T>(400, 230, 200, 5),
                             mesh<T>(17, 2),
                             mesh<T>(7, 3)};
  for (const dense<T>& a : models) {
    for (const form& how :
         {form{}, form{.base = 1}, form{.has_gaps = true}, form{.base = 1, .has_gaps = true}}) {
      SCOPED_TRACE(testing::Message() << a.rows << " by " << a.columns << ", " << how);
      problem<T, I> given(a, how);
      given.prepare();
      EXPECT_EQ(given.state().rank_detect, 0);
      const std::vector<T> b = random_numbers<T>(a.rows, 7), x = given.solve(b);
      EXPECT_TRUE(is_least_squares(a, x, b));
      // The two halves must agree with solve to the last bit, not just closely.
      EXPECT_EQ(given.rsolve(given.qmult(b)), x);
      // qmult drops the part of b that no A x can reach, so it keeps the length only of a vector
      // that was made as A x.
      const std::vector<T> in_range = times(a, random_numbers<T>(a.columns, 8));
      EXPECT_NEAR(length(given.qmult(in_range)), length(in_range), tolerance<T>(1, length(in_range)));
    }
  }
}

// In A'A the small rows would vanish, and with them all that tells the columns apart.
TEST(scaling, keeps_the_digits_that_the_normal_equations_lose) {
  constexpr double small = 1e-9;
  // The columns differ by 1e-9 only. Squared that is 1e-18, which a double loses beside 1, so
  // every element of A'A would be 1. The right side is A x for x = 1, 2, 3.
  problem<double> given(by_rows<double>(3, {1, 1, 1, small, 0, 0, 0, small, 0, 0, 0, small}));
  given.prepare();
  EXPECT_TRUE(close(given.solve({6, small, 2 * small, 3 * small}), {1, 2, 3}, 1e-6));
}

TEST(empty_lines, leave_x_alone_and_give_no_row_of_r) {
  // Rows 0 and 3 and column 1 have no entry. The rest gives x = 6 / 2 and 8 / 4.
  problem<double> given(by_rows<double>(3, {0, 0, 0, 0, 0, 4, 2, 0, 0, 0, 0, 0}));
  given.prepare();
  EXPECT_EQ(given.solve({9, 8, 6, 9}), (std::vector<double>{3, untouched, 2}));
  EXPECT_EQ(given.qmult({9, 8, 6, 9}), (std::vector<double>{0, 8, 6, 0}));
  // NAN in the places where qmult gave 0 shows that rsolve doesn't read them.
  EXPECT_EQ(given.rsolve({NAN, 8, 6, NAN}), (std::vector<double>{3, untouched, 2}));
}

// x after the one call, and the result of qmult.
std::pair<std::vector<double>, std::vector<double>> results_of_arrays(
    int rows, int columns, std::vector<int> start, std::vector<int> end, std::vector<int> index,
    std::vector<double> values, const std::vector<double>& b) {
  ozr_sparse_matrix_i4* a = nullptr;
  EXPECT_EQ(
      ozr_sparse_d_create_csr_i4(&a, 0, rows, columns, start.data(), end.data(), index.data(), values.data()),
      0);
  std::vector<double> x(2, untouched), y(2, untouched);
  EXPECT_EQ(ozr_sparse_d_qr_i4(plain, a, general, by_columns, 1, x.data(), 2, b.data(), 2), 0);
  // Uses the factors that the one call has left in the handle.
  EXPECT_EQ(ozr_sparse_d_qr_qmult_i4(plain, a, by_columns, 1, y.data(), 2, b.data(), 2), 0);
  ozr_sparse_destroy_i4(a);
  return {x, y};
}

// Starts and ends are separate arrays, so rows may overlap. In the last case entries 0 and 1 are
// row 0, and entries 1 and 2 are row 1. That reads 2 x + y = 6 and 2 x + 2 y = 8, which gives 2,
// 2. In the case before, the last of 5, 7 and 2 counts, and x begins with 6 / 2.
TEST(odd_arrays, are_read_as_they_stand) {
  using vector = std::vector<double>;
  const vector nothing = {untouched, untouched}, b = {6, 8};
  // No rows; no entries.
  EXPECT_EQ(results_of_arrays(0, 0, {0}, {0}, {0}, {1}, b), std::pair(nothing, nothing));
  // Columns without entries leave x as it was, but qmult still writes a 0 for each row.
  EXPECT_EQ(results_of_arrays(2, 2, {0, 0}, {0, 0}, {0}, {1}, b), std::pair(nothing, vector{0, 0}));
  // The later of two entries counts, in a row that is longer than the matrix is wide.
  EXPECT_EQ(results_of_arrays(2, 2, {0, 3}, {3, 4}, {0, 0, 0, 1}, {5, 7, 2, 4}, b).first, (vector{3, 2}));
  // Rows that share an entry.
  EXPECT_TRUE(close(results_of_arrays(2, 2, {0, 1}, {2, 3}, {1, 0, 1}, {1, 2, 2}, b).first, {2, 2}, 1e-14));
}

TYPED_TEST(solutions, solve_consistent_systems_whose_pattern_lacks_rank) {
  OZR_KIND;
  int deficient = 0;
  for (unsigned seed = 0; seed < 600; ++seed) {
    SCOPED_TRACE(seed);
    // This makes 2 to 60 columns and up to 24 more rows than columns. 59, 7 and 5 share no factor,
    // so the sizes mix freely.
    const int columns = 2 + seed % 59, rows = columns + seed % 7 * (seed % 5);
    dense<T> a = random_matrix<T>(rows, columns, 1 + seed % 4 * 0.6, seed);
    const std::vector<T> factors = random_numbers<T>(rows * columns, seed);
    for (int i = 0; i < rows * columns; ++i) a.elements[i] *= (2 + factors[i]) / 16;
    problem<T, I> given(a, {.has_gaps = true});
    given.prepare();
    // b is made as A x, so an exact solution exists however low the rank is. It needn't be the x
    // that b was made from, so only the products are compared.
    const std::vector<T> b = times(a, random_numbers<T>(columns, seed)), x = given.solve(b);
    ASSERT_TRUE(std::ranges::all_of(x, [](T element) { return std::isfinite(element); }));
    ASSERT_TRUE(close(times(a, x), b, tolerance<T>(columns, length(x) + 1)));
    ASSERT_EQ(given.rsolve(given.qmult(b)), x);
    // The fronts share one array, where no checker sees that one runs into the next.
    for (const auto& front : sparse_qr::fronts_of(given.state())) {
      sparse_qr::for_each_block(front,
                                [&](const auto& block) { ASSERT_LE(block.end_offset(), front.house_size); });
    }
    deficient += given.state().rank_total < sparse_qr::position_count(given.state());
  }
  // Without this the test could pass on matrices of full rank alone.
  EXPECT_GT(deficient, 300);
}

TEST(dead_columns, are_those_without_a_row_even_beside_nan) {
  // The first column uses up the one row that has entries, and the second is left without any. So
  // the rank is 1 whatever the NAN does to the size of its column.
  problem<double> given(by_rows<double>(2, {1, NAN, 0, 0}));
  given.prepare();
  EXPECT_EQ(given.state().rank_total, 1);
}

TEST(dead_columns, are_zero_when_all_values_are) {
  problem<double> given(by_rows<double>(2, {1, 1, 1, 1}));
  // The analysis sees four entries, as the zeros come only with the values. Such dead columns get
  // x = 0, where a column without entries, as in empty_lines, keeps its old x.
  ASSERT_EQ(given.reorder(), 0);
  ASSERT_EQ(given.factorize(std::vector<double>(4).data()), 0);
  EXPECT_EQ(given.solve({1, 2}), (std::vector<double>{0, 0}));
}

// The heights of points of which only differences were measured.
template <class T>
dense<T> measured_differences(std::int64_t rows, std::int64_t points) {
  dense<T> a(rows, points);
  std::mt19937 source(1);
  for (std::int64_t i = 0; i < rows; ++i) {
    // from runs over 1 to points - 1, and each of these is compared with an earlier point. With at
    // least points - 1 rows that ties all points together, and only a common shift stays free: the
    // rank is points - 1.
    const std::int64_t from = i % (points - 1) + 1;
    a(i, from) = 1;
    a(i, source() % from) = -1;
  }
  return a;
}

TYPED_TEST(solutions, are_short_where_rounding_hides_that_columns_depend_on_each_other) {
  OZR_KIND;
  const dense<T> differences = measured_differences<T>(900, 300);
  for (const int exponent : {0, 40}) {
    dense<T> a = differences;
    std::vector<T> unit(a.columns);
    for (std::int64_t j = 0; j < a.columns; ++j) {
      // With exponent 40 the units are 2^-40, 1 and 2^40 in turn. Powers of two keep the scaling
      // exact.
      unit[j] = static_cast<T>(std::ldexp(1, exponent * (j % 3 - 1)));
      for (std::int64_t i = 0; i < a.rows; ++i) a(i, j) *= unit[j];
    }
    problem<T, I> given(a);
    given.prepare();
    EXPECT_EQ(given.state().rank_total, 299);
    const std::vector<T> b = random_numbers<T>(a.rows, 1);
    std::vector<T> heights = given.solve(b);
    // The columns were multiplied by their units, so the solution has to be too before it fits
    // differences.
    for (std::int64_t j = 0; j < a.columns; ++j) heights[j] *= unit[j];
    // A large common shift would still satisfy the equations, and only the length shows it.
    EXPECT_LT(length(heights), 1000);
    EXPECT_TRUE(is_least_squares(differences, heights, b));
  }
}

// A whole, its larger part in another unit and its smaller part. What rounding leaves of the last of them is large
// beside that column, and without it the others may nearly be multiples of each other.
TYPED_TEST(solutions, fit_with_a_column_that_others_make_up) {
  OZR_KIND;
  struct table {
    double unit, large, small;
  };
  for (const table& of : {table{100, 1000, 1}, table{86400, 20000, 86400}, table{1e6, 1, 1e-6}}) {
    std::vector<int> order = {0, 1, 2};
    do {
      dense<T> a(50, 3);
      std::vector<T> b = random_numbers<T>(50, 1);
      const std::vector<T> other = random_numbers<T>(50, 2);
      for (int i = 0; i < 50; ++i) {
        // Here b[i] is still the first random part alone. At the end of the round it becomes the
        // sum of both parts, which the columns order[1] and order[2] make up but for rounding. So
        // a sound x reproduces b, whichever column was dropped.
        const T large = static_cast<T>(of.large) * b[i], small = static_cast<T>(of.small) * other[i];
        a(i, order[0]) = static_cast<T>(of.unit) * large + small;
        a(i, order[1]) = large;
        a(i, order[2]) = small;
        b[i] += other[i];
      }
      problem<T, I> given(a);
      given.prepare();
      EXPECT_TRUE(close(times(a, given.solve(b)), b, std::is_same_v<T, float> ? 1e-3 : 1e-6))
          << of.unit << ", order " << order[0] << order[1] << order[2];
    } while (std::ranges::next_permutation(order).found);
  }
}

// All in one front. Of each three columns one goes, and all of these at once.
TEST(dead_columns, of_many_groups_leave_the_others_sound) {
  constexpr int rows = 100, groups = 30;
  const std::vector<double> large = random_numbers<double>(rows * groups, 1),
                            other = random_numbers<double>(rows * groups, 2);
  dense<double> a(rows, 3 * groups);
  std::vector<double> b(rows);
  for (int k = 0; k < rows * groups; ++k) {
    // k goes through the groups of row 0, then of row 1: k = 31 is row 1 and the columns 3 to 5.
    const int i = k / groups, column = k % groups * 3;
    const double small = 1e-6 * other[k];
    a(i, column) = large[k];
    // The second column is 1e6 times the first plus the third, so a group has rank 2. b adds the
    // first and 1e6 times the third, and stays within reach whichever column goes.
    a(i, column + 1) = 1e6 * large[k] + small;
    a(i, column + 2) = small;
    b[i] += large[k] + other[k];
  }
  problem<double> given(a);
  given.prepare();
  EXPECT_EQ(given.state().rank_total, 2 * groups);
  EXPECT_TRUE(close(times(a, given.solve(b)), b, 1e-6));
}

TEST(nearly_equal_columns, fail_only_where_rounding_spoils_the_product) {
  problem<double> given(by_rows<double>(2, {1, 1, 1, 1 + 0x1p-40}));
  given.prepare();
  // 2, 2 is twice the first column and needs no large x. For 1, 0 the solution is about 2^40 and
  // -2^40, where rounding by 2^-53 of that already moves A x by 1e-4. So solve refuses, and leaves
  // x as it was.
  EXPECT_TRUE(close(times(given.a, given.solve({2, 2})), {2, 2}, 1e-15));
  std::vector<double> x(2, untouched);
  EXPECT_EQ(given.solve_into(x, {1, 0}), 5);
  EXPECT_EQ(x, std::vector<double>(2, untouched));

  // Errors may come to 2e-6 here, but don't. Of other values than the handle's that isn't known.
  problem<double> good(by_rows<double>(2, {1, 1, 1, 1 + 0x1p-31}));
  good.prepare();
  EXPECT_TRUE(close(times(good.a, good.solve({1, 0})), {1, 0}, 1e-6));
  const std::vector<double> values = good.held.values;
  // The numbers are the same, but they don't come from the handle's own array, which is enough to
  // make them other values.
  ASSERT_EQ(good.factorize(values.data()), 0);
  EXPECT_EQ(good.solve_into(x, {1, 0}), 5);
}

// Their difference is 2^-36 times whole numbers, so what is at right angles to both is exact.
TEST(nearly_equal_columns, give_the_shortest_rest_or_fail) {
  std::mt19937 source(1);
  const auto number = [&] { return static_cast<int>(source() % 7) - 3; };
  int solved = 0;
  for (int seed = 0; seed < 5000; ++seed) {
    const double a[] = {number() + 4.0, number() + 4.0, number() + 4.0};
    const int apart[] = {number(), number(), number()};
    const std::vector<double> b = {1.0 * number(), 1.0 * number(), 1.0 * number()},
                              normal = {a[1] * apart[2] - a[2] * apart[1], a[2] * apart[0] - a[0] * apart[2],
                                        a[0] * apart[1] - a[1] * apart[0]};
    // Without a normal the two columns depend on each other, and there is no plane to measure
    // from.
    if (length(normal) == 0) continue;
    std::vector<double> elements, x(2);
    for (int i = 0; i < 3; ++i) elements.insert(elements.end(), {a[i], a[i] + 0x1p-36 * apart[i]});
    problem<double> given(by_rows<double>(2, elements));
    given.prepare();
    // A refusal is allowed here, and the count at the end limits how many there are.
    if (given.solve_into(x, b) != 0) continue;
    ++solved;
    long double squares = 0;
    for (int i = 0; i < 3; ++i) {
      // x can be near 2^36 and cancels between the two columns, so double would round away what is
      // measured here.
      const long double rest = b[i] - elements[2 * i] * static_cast<long double>(x[0]) -
                               elements[2 * i + 1] * static_cast<long double>(x[1]);
      squares += rest * rest;
    }
    // The distance of b from the plane of the two columns, which is the least that any x can
    // leave.
    const double least =
        std::abs(std::inner_product(b.begin(), b.end(), normal.begin(), 0.0)) / length(normal);
    EXPECT_LE(static_cast<double>(std::sqrt(squares)) - least, 3e-6 * length(b)) << seed;
  }
  EXPECT_GT(solved, 4000);
}

// Also once another column is dead.
TEST(dead_columns, arent_those_that_are_short) {
  problem<double> given(by_rows<double>(3, {1, 0, 0, 0, 1, 0, 0, 0, 1}));
  ASSERT_EQ(given.reorder(), 0);
  const std::vector<double> b = {1, 1, 1};
  const auto solve_with = [&](std::vector<double> diagonal) {
    EXPECT_EQ(given.factorize(diagonal.data()), 0);
    return given.solve(b);
  };
  // x is 1 over each diagonal element, and 0 for the zero. A column of 1e-200 beside one of 1e200
  // still counts.
  EXPECT_EQ(solve_with({1e200, 1e-200, 0}), (std::vector<double>{1e-200, 1e200, 0}));
  EXPECT_EQ(solve_with({1, 1e-20, 1e20}), (std::vector<double>{1, 1e20, 1e-20}));
  // A NAN has to show in x and must not pass for a dead column.
  EXPECT_FALSE(std::isfinite(length(solve_with({1, NAN, 1}))));
}

// With 90 rows a group's front turns from wide to tall as its pivots die.
TYPED_TEST(solutions, have_dead_columns_at_every_place_of_a_block) {
  OZR_KIND;
  constexpr int own = 50, shared = 40;
  for (const int rows_each : {75, 90, 130}) {
    const dense<T> whole = groups<T>(rows_each, own, shared);
    problem<T, I> given(whole);
    given.prepare();
    const auto& front = given.state().front_records[0];
    ASSERT_EQ(front.npiv, own);
    ASSERT_EQ(front.ncols, own + shared);
    // A front has 90 columns, so only 130 rows make it tall. 90 rows are just as many and not yet
    // enough.
    EXPECT_EQ(sparse_qr::is_tall(front), rows_each > own + shared);
    given.state().rank_detect = 2;
    const std::vector<T> b = random_numbers<T>(whole.rows, 3);
    for (int place = 0; place <= own; ++place) {
      SCOPED_TRACE(testing::Message() << rows_each << " rows, place " << place);
      // These are positions in the order of elimination. One goes up from the first and one down
      // from the last of 190: place 3 gives 3 and 186, and as a multiple of 3 also 4 and 28. The
      // last round has none, so full rank must come back after deficient factors.
      std::vector<int> dead = {place, static_cast<int>(whole.columns) - 1 - place};
      if (place % 3 == 0) dead.insert(dead.end(), {place + 1, place + 25});
      if (place == own) dead.clear();
      // The round before has zeroed columns of the model, so it is restored along with the values.
      given.a = whole;
      std::vector<T> values = given.held.values;
      for (const int position : dead) given.clear_column(given.state().col_perm[position], values);
      ASSERT_EQ(given.factorize(values.data()), 0);
      EXPECT_EQ(given.state().rank_total, whole.columns - std::ssize(dead));
      const std::vector<T> x = given.solve(b);
      ASSERT_TRUE(is_least_squares(given.a, x, b));
      for (const int position : dead) EXPECT_EQ(x[given.state().col_perm[position]], 0);
      EXPECT_EQ(given.rsolve(given.qmult(b)), x);
    }
  }
}

TEST(budgets, give_the_same_bits_and_stay_as_they_were) {
  for (const dense<double>& a :
       {mesh<double>(10, 3), groups<double>(260, 26, 220), groups<double>(100, 26, 220)}) {
    for (const bool has_dead : {false, true}) {
      problem<double> given(a);
      std::vector<double> values = given.held.values;
      for (std::int64_t column = 0; has_dead && column < a.columns; column += 97)
        given.clear_column(column, values);
      const std::vector<double> b = random_numbers<double>(a.rows, 1);
      std::vector<double> first;
      for (const int budget : budgets) {
        const budget_scope scope(budget);
        // Without dead columns each budget makes its own analysis, which has to lead to the same
        // bits. With them the analysis of the first budget serves the others.
        if (!has_dead || first.empty()) {
          ASSERT_EQ(given.reorder(), 0);
        }
        ASSERT_EQ(given.factorize(values.data()), 0);
        // The call returns the setting that it replaces. This shows whether the steps above
        // changed it, and itself changes nothing.
        EXPECT_EQ(ozr_serv_set_num_threads_local(budget), budget);
        const std::vector<double> x = given.solve(b);
        if (first.empty()) first = x;
        EXPECT_EQ(x, first) << budget;
      }
      EXPECT_TRUE(is_least_squares(given.a, first, b));
    }
  }
}

// Beside the mesh stand columns that nothing connects. Minimum degree alone would leave 2.4 million elements of R.
TEST(large_meshes_in_the_plane, are_cut_the_same_way_for_every_budget) {
  constexpr int edge = 250, mesh_columns = edge * edge, columns = mesh_columns + 100;
  std::vector<int> start = {0}, index;
  std::vector<double> values, b;
  // Adds to b what the row gives for x = column % 7, so the exact solution is known.
  const auto add_row = [&](std::initializer_list<std::pair<int, double>> entries) {
    b.push_back(0);
    for (const auto& [column, value] : entries) {
      index.push_back(column);
      values.push_back(value);
      b.back() += value * (column % 7);
    }
    start.push_back(static_cast<int>(index.size()));
  };
  // The row with 0.5 keeps each column independent, and the last 100 columns have no other. Mesh
  // columns add differences to the next column and to the one an edge further, except at the
  // border: 62600 + 2 * 62250 = 187100 rows.
  for (int column = 0; column < columns; ++column) {
    add_row({{column, 0.5}});
    if (column >= mesh_columns) continue;
    if (column % edge + 1 < edge) add_row({{column, 1}, {column + 1, -1}});
    if (column + edge < mesh_columns) add_row({{column, 1}, {column + edge, -1}});
  }
  const int rows = static_cast<int>(b.size());
  std::vector<double> first;
  for (const int budget : {1, 3}) {
    const budget_scope scope(budget);
    ozr_sparse_matrix_i4* a = nullptr;
    ASSERT_EQ(ozr_sparse_d_create_csr_i4(&a, 0, rows, columns, start.data(), &start[1], index.data(),
                                         values.data()),
              0);
    std::vector<double> x(columns);
    EXPECT_EQ(ozr_sparse_d_qr_i4(plain, a, general, by_columns, 1, x.data(), columns, b.data(), rows), 0);
    const auto& handle = *reinterpret_cast<const sparse::handle<int>*>(a);
    // Staying below the 2.4 million of minimum degree shows that the mesh was cut.
    EXPECT_LT(static_cast<const sparse_qr::sparse_qr_state<int>*>(handle.qr_state)->r_store_size, 2'300'000);
    ozr_sparse_destroy_i4(a);
    for (int column = 0; column < columns; ++column) ASSERT_NEAR(x[column], column % 7, 1e-11);
    if (first.empty()) first = x;
    EXPECT_EQ(x, first);
  }
}

}  // namespace
}  // namespace ozr::test
