// What the solvers find, against dense solutions.
#include <bit>
#include <cmath>
#include <numbers>

#include "tests/eigen/problems.h"

namespace ozr::test {
namespace {

using sparse::storage_format;

template <class Kind>
class EigenSolutions : public testing::Test {};
using real_kinds = testing::Types<kind<double, std::int32_t>, kind<double, std::int64_t>,
                                  kind<float, std::int32_t>, kind<float, std::int64_t>>;
TYPED_TEST_SUITE(EigenSolutions, real_kinds);

TYPED_TEST(EigenSolutions, AgreeWithDenseOnesInEveryForm) {
  const form csr_with_gaps = {storage_format::csr, 1, OZR_SPARSE_ROW_MAJOR, 1, true};
  const form bsr_from_0 = {storage_format::bsr, 0, OZR_SPARSE_ROW_MAJOR, 2};
  const form bsr_from_1 = {storage_format::bsr, 1, OZR_SPARSE_COLUMN_MAJOR, 2};
  const options cases[] = {{.which = "L"},
                           {.which = "S", .vectors = 0, .stored = csr_with_gaps, .read = upper_half},
                           {.which = "S", .stored = bsr_from_0, .read = lower_half},
                           {.which = "L", .vectors = 0, .read = lower_half},
                           {.which = "L", .stored = bsr_from_1, .read = upper_half},
                           {.which = "S", .stored = bsr_from_1}};
  for (options how : cases) {
    std::vector<problem> problems = three_problems(40);
    if (how.read.type == OZR_SPARSE_SYMMETRIC) {
      problems.back().a = mass_model(40);
    } else {
      problems.push_back({rectangular_model(40, 46), {}, "L"});
    }
    for (const problem& posed : problems) {
      for (const int method : {krylov, interval}) {
        how.method = method;
        expect_solved<typename TypeParam::element, typename TypeParam::index>(posed, how);
      }
    }
  }
}

template <class T>
void expect_slices_work() {
  for (const char* which : {"L", "S"}) {
    expect_solved<T>({symmetric_model(90)}, {.which = which, .wanted = 9, .method = interval});
    expect_solved<T>({symmetric_model(90), mass_model(90)},
                     {.which = which, .wanted = 9, .method = interval});
  }
}

TEST(EigenSlices, FindWhatDenseSolutionsFind) {
  expect_slices_work<double>();
  expect_slices_work<float>();
}

// The first subspace holds no more than the interval here, and a tolerance can lie below the rounding errors.
TEST(EigenSlices, GrowTheSubspaceAndEndAtRoundingLevel) {
  expect_solved<float>({symmetric_model(60)}, {.wanted = 2, .method = interval, .tolerance = 14});
  expect_solved<float>({rectangular_model(70, 60), {}, "R"},
                       {.wanted = 1, .method = interval, .tolerance = 14});
}

// Several slices, values of every size, and a pencil.
TEST(EigenSlices, FindAllThatAreWanted) {
  const sparse_scope sparse;
  const model wide = diagonal_model(700, [](auto i) { return std::pow(10, i / 70.0 - 5); });
  for (const problem& posed : {problem{wide}, problem{symmetric_model(700), mass_model(700)}}) {
    const std::vector<double> all = posed.eigenvalues();
    for (const char* which : {"L", "S"}) {
      for (const std::int64_t wanted : {5, 300}) {
        const answer got = solve(posed, {.which = which, .wanted = wanted, .method = interval});
        ASSERT_EQ(got.status, 0);
        const auto first = *which == 'S' ? all.begin() : all.end() - wanted;
        EXPECT_TRUE(close(got.values, {first, first + wanted}, 1e-13 * all.back()));
      }
    }
  }
}

// Behind a value of 0 the others lie so close together that the basis is full before they have converged.
TEST(EigenSlices, GoOnFromAFullBasis) {
  const sparse_scope sparse;
  const problem posed = {diagonal_model(700, [](auto i) { return i == 0 ? 0 : 1 + i / 2e4; })};
  const std::vector<double> all = posed.eigenvalues();
  const answer got = solve(posed, {.which = "S", .wanted = 12, .method = interval, .absolute = 1});
  ASSERT_EQ(got.status, 0);
  EXPECT_TRUE(close(got.values, {all.begin(), all.begin() + 12}, 1e-14));
}

// A shift beyond the end has to be found first, and one that lies too far from it or too near hides values.
TEST(EigenSlices, FindAnEndWhereverItLies) {
  const sparse_scope sparse;
  const model chain = model_of(600, 600, [](auto i, auto j) {
    return i != j ? -1.0 * (std::abs(i - j) == 1) : i == 0 || i == 599 ? 1 : 2;
  });
  const auto moved = [&](double by) {
    return model_of(600, 600, [&](auto i, auto j) { return chain(i, j) + (i == j ? by : 0); });
  };
  for (const double by : {0.0, std::ldexp(1, -40), 1000.0, -1000.0, -2.0}) {
    const problem posed = {moved(by)};
    const std::vector<double> all = posed.eigenvalues();
    for (const char* which : {"L", "S"}) {
      for (const std::int64_t wanted : {1, 6, 40}) {
        const answer got =
            solve(posed, {.which = which, .wanted = wanted, .method = interval, .absolute = 1});
        ASSERT_EQ(got.status, 0) << by << ", " << wanted << which;
        const auto first = *which == 'S' ? all.begin() : all.end() - wanted;
        EXPECT_TRUE(close(got.values, {first, first + wanted}, 1e-13 * (4 + std::abs(by))));
      }
    }
  }
}

// Next to the 0 of a graph, rounding errors of the others come near the tolerance: those of a random one are large.
TEST(EigenSlices, FindTheFirstValuesOfRandomGraphs) {
  const sparse_scope sparse;
  constexpr int n = 200, rings = 8;
  for (unsigned seed = 1; seed <= 20; ++seed) {
    std::mt19937 source(seed);
    std::vector<int> ring(n);
    std::iota(ring.begin(), ring.end(), 0);
    problem posed = {model(n, n)};
    for (int k = 0; k < rings; ++k) {
      std::shuffle(ring.begin(), ring.end(), source);
      for (int i = 0; i < n; ++i) {
        const int a = ring[i], b = ring[(i + 1) % n];
        ++posed.a(a, a), ++posed.a(b, b), --posed.a(a, b), --posed.a(b, a);
      }
    }
    const std::vector<double> all = posed.eigenvalues();
    const answer got = solve(posed, {.which = "S", .wanted = 6, .method = interval, .tolerance = 8});
    ASSERT_EQ(got.status, 0) << seed;
    EXPECT_TRUE(close(got.values, {all.begin(), all.begin() + 6}, 1e-12));
  }
}

// A string on springs of every stiffness. Each value for itself would need a factor for every bisection on the way to it.
TEST(EigenSlices, FindAnEndOfAllSizesByFewFactors) {
  const sparse_scope sparse;
  const problem posed = {model_of(300, 300, [](auto i, auto j) {
    if (i != j) return -1.0 * (std::abs(i - j) == 1);
    return 2 + (i % 10 == 0 ? std::ldexp(1, static_cast<int>(i / 10)) : 0);
  })};
  const std::vector<double> all = posed.eigenvalues();
  const ozr_core::allocation_watch watch;
  const answer got = solve(posed, {.which = "L", .wanted = 40, .method = interval});
  EXPECT_LT(watch.requests(), 4000);  // 15,000 where each bisection takes a factor
  ASSERT_EQ(got.status, 0);
  EXPECT_TRUE(close(got.values, {all.end() - 40, all.end()}, 1e-12 * all.back()));
}

TEST(EigenInterval, ReadsTheUpperTriangleOfAGeneralMatrixAndImpliedOnes) {
  const model symmetric = symmetric_model(40);
  const model upper = model_of(40, 40, [&](auto i, auto j) { return j >= i ? symmetric(i, j) : 0; });
  const model with_ones = model_of(40, 40, [&](auto i, auto j) { return i == j ? 1 : symmetric(i, j); });
  options how = {.method = interval};
  expect_solution({symmetric}, how, solve({upper}, how));
  how.read = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_UNIT_DIAGONAL};
  expect_solution({with_ones}, how, solve({symmetric}, how));
}

// Solves that are cut short leave residuals of very different sizes.
TEST(EigenResiduals, BelongToTheirValues) {
  const sparse_scope sparse;
  for (const problem& posed : three_problems(90)) {
    for (const char* which : {"L", "S"}) {
      for (const options& how :
           {options{.which = which, .basis_size = 12, .iteration_limit = 2, .measure = 1},
            options{.which = which, .basis_size = 12, .iteration_limit = 2, .absolute = 1, .measure = 1},
            options{.which = which, .basis_size = 12, .iteration_limit = 2},
            options{.which = which, .wanted = 12, .method = interval, .tolerance = 2}}) {
        const bool is_estimate = how.method == krylov && !how.measure;
        if (is_estimate && posed.b) continue;  // of another norm
        const answer got = solve(posed, how);
        ASSERT_EQ(got.status, how.method == krylov ? OZR_SPARSE_FAILED : OZR_SPARSE_SUCCESS);
        const std::vector<eigenpair> pairs = pairs_of(posed, got);
        for (std::int64_t j = 0; j < got.found; ++j) {
          const eigenpair& pair = pairs[j];
          const double largest = std::max(std::ranges::max(pair.residual), -std::ranges::min(pair.residual));
          const double residual =
              how.measure ? largest / length(pair.x) : length(pair.residual) / length(pair.bx);
          const double expected = how.absolute ? residual : residual / std::abs(pair.value);
          EXPECT_NEAR(got.residuals[j], expected, 1e-3 * expected + 2e-14)
              << which << ", method " << how.method << ", pair " << j;
        }
      }
    }
  }
}

TEST(EigenKrylov, FindsEveryCopyWhereFewValuesAreDistinct) {
  for (const int distinct : {1, 2, 3, 7}) {
    const model few = diagonal_model(120, [=](auto i) { return 1.0 + i % distinct; });
    const model twos = diagonal_model(120, [](auto) { return 2.0; });
    for (const char* which : {"L", "S"}) {
      for (const problem& posed : {problem{few}, problem{few, twos}, problem{few, {}, "L"}}) {
        expect_solved(posed, {.which = which, .wanted = 10});
        expect_solved<float>(posed, {.which = which, .wanted = 10, .vectors = 0});
      }
    }
  }
  expect_solved({model(50, 50)}, {});
}

// After a cut for the wanted values, the other copies take several restarts to come forth.
TEST(EigenKrylov, FindsCopiesThatLieCloseTogether) {
  const problem close_to_0 = {diagonal_model(120, [](auto i) { return std::pow((i % 30 + 1) / 30.0, 6); })};
  expect_solved(close_to_0, {.which = "S", .iteration_limit = 200, .absolute = 1});
}

// The Laplacian of a cube, whose sides make values multiple. The least one is 0.
model cube_model(std::int64_t edge) {
  const std::int64_t n = edge * edge * edge;
  model made(n, n);
  for (std::int64_t i = 0; i < n; ++i) {
    for (std::int64_t step = 1; step < n; step *= edge) {
      if (i / step % edge + 1 == edge) continue;
      made(i, i + step) = made(i + step, i) = -1;
      ++made(i, i);
      ++made(i + step, i + step);
    }
  }
  return made;
}

TEST(EigenKrylov, FindsEveryCopyInACubeAndEndsAtAValueOfZero) {
  const problem cube = {cube_model(7)};
  for (const char* which : {"L", "S"}) {
    for (const std::int64_t wanted : {3, 10, 20}) {
      for (const int vectors : {0, 1}) {
        const options how = {.which = which, .wanted = wanted, .vectors = vectors, .iteration_limit = 100};
        expect_solved(cube, how);
        expect_solved<float>(cube, how);
      }
    }
  }
}

// Squares of the values are out of range, but not the search for copies.
TEST(EigenKrylov, FindsEveryCopyAtAnyScale) {
  const problem cube = {cube_model(7)};
  for (const int exponent : {-900, 900}) {
    problem scaled = cube;
    for (double& element : scaled.a.elements) element = std::ldexp(element, exponent);
    for (const std::int64_t wanted : {3, 4, 10}) {
      const options how = {.wanted = wanted, .iteration_limit = 100};
      answer got = solve(scaled, how);
      for (double& value : got.values) value = std::ldexp(value, -exponent);
      expect_solution(cube, how, got);
    }
  }
}

// Few values, most of them many times, and all that a cut between two parts of the spectrum could split.
TEST(EigenMultiples, HaveEveryCopyOfMultipleValues) {
  const auto is_neighbour = [](std::int64_t i, std::int64_t j) {
    return std::popcount(std::uint64_t(i ^ j)) == 1;
  };
  const model hypercube = model_of(128, 128, is_neighbour);
  const model complete = model_of(90, 90, [](auto i, auto j) { return i != j; });
  const model torus = model_of(100, 100, [](auto i, auto j) {
    const auto ring = [](auto p, auto q) { return (p + 1) % 10 == q || (q + 1) % 10 == p; };
    return i == j ? 4.0
                  : -(i / 10 == j / 10 && ring(i % 10, j % 10)) - (i % 10 == j % 10 && ring(i / 10, j / 10));
  });
  for (const model& a : {hypercube, complete, torus}) {
    for (const char* which : {"L", "S"}) {
      for (const std::int64_t wanted : {10, 60, 200}) {
        for (const int method : {krylov, interval}) {
          const options how = {.which = which, .wanted = wanted, .method = method, .absolute = 1};
          expect_solved({a}, how);
          expect_solution({a}, how, solve<float>({a}, how));
          expect_solution({a, {}, "L"}, how, solve({a, {}, "L"}, how));
        }
      }
    }
  }
}

// One start vector finds one copy of each value at first, and a limit may leave no time for the others.
TEST(EigenKrylov, FindsEveryCopyOrFailsAtTheLimit) {
  const problem cube = {cube_model(7)};
  const std::vector<double> all = cube.eigenvalues();
  int successes = 0;
  for (int limit = 1; limit <= 12; ++limit) {
    const answer got = solve(cube, {.wanted = 4, .vectors = 0, .iteration_limit = limit});
    if (got.status != 0) continue;
    ++successes;
    EXPECT_TRUE(close(got.values, {all.end() - 4, all.end()}, 1e-9)) << "limit " << limit;
  }
  EXPECT_GT(successes, 0);
}

TEST(EigenKrylov, TellsWhatItHasNotFound) {
  const problem hard = {diagonal_model(400, [](auto i) { return std::pow(10, -i / 40.0); })};
  double error = 1;
  for (const int limit : {3, 30, 300}) {
    const answer got = solve(hard, {.which = "S", .wanted = 3, .iteration_limit = limit});
    EXPECT_EQ(got.status, OZR_SPARSE_FAILED);
    EXPECT_EQ(got.found, 3);
    EXPECT_LT(got.values[2], error);
    error = got.values[2];
  }
}

// Products with A alone would take hundreds of thousands of restarts here.
TEST(EigenKrylov, GoesOverToFactorsWhereItGetsNowhere) {
  const model hard = diagonal_model(400, [](auto i) { return std::pow(10, -i / 40.0); });
  for (const problem& posed : {problem{hard}, problem{hard, mass_model(400)}}) {
    const std::vector<double> all = posed.eigenvalues();
    for (options how : {options{}, options{.vectors = 0}, options{.absolute = 1}, options{.measure = 1}}) {
      how.which = "S";
      how.wanted = 3;
      const answer got = solve(posed, how);
      expect_solution(posed, how, got);
      EXPECT_TRUE(close(got.values, {all.begin(), all.begin() + 3}, 1e-15));
    }
  }
}

TEST(EigenKrylov, TakesSmallOrdersAndAnyBasisSize) {
  for (const std::int64_t n : {1, 2, 3, 27, 29}) {
    for (const problem& posed : three_problems(n)) {
      expect_solved(posed, {.wanted = 2});
      expect_solved(posed, {.which = "S", .wanted = n + 3});
    }
  }
  for (const int size : {-1, 1, 6, 7, 1000}) expect_solved({symmetric_model(60)}, {.basis_size = size});
}

// Squares of such entries would leave the range.
template <class T>
void expect_unit_is_no_matter(int exponent) {
  for (const problem& posed : three_problems(60)) {
    problem scaled = posed;
    for (double& element : scaled.a.elements) element = std::ldexp(element, exponent);
    for (const int method : {krylov, interval}) {
      const options how = {.method = method};
      answer got = solve<T>(scaled, how);
      for (double& value : got.values) value = std::ldexp(value, -exponent);
      const double tolerance = std::pow(10, -4 - 6 * (sizeof(T) == sizeof(double)));
      EXPECT_LT(std::ranges::max(got.residuals), tolerance);
      expect_solution(posed, how, got);
    }
  }
}

TEST(EigenRange, TinyAndHugeEntriesAreLikeOthers) {
  for (const int sign : {-1, 1}) {
    expect_unit_is_no_matter<float>(sign * 90);
    expect_unit_is_no_matter<double>(sign * 900);
  }
}

TEST(EigenRange, TinyValuesComeFromFactorsToo) {
  const sparse_scope sparse;
  const model tiny = diagonal_model(400, [](auto i) { return std::ldexp(i + 1, -1000); });
  for (const char* which : {"L", "S"}) {
    answer got = solve({tiny}, {.which = which, .wanted = 3, .method = interval});
    ASSERT_EQ(got.status, 0);
    for (double& value : got.values) value = std::ldexp(value, 1000);
    const double first = *which == 'S' ? 1 : 398;
    EXPECT_TRUE(close(got.values, {first, first + 1, first + 2}, 1e-11));
  }
}

// The squares of its entries are scaled, and their residuals with them.
TEST(EigenRange, HugeMatricesHaveAbsoluteResidualsToo) {
  const sparse_scope sparse;
  const problem huge = {diagonal_model(200, [](auto i) { return std::ldexp(i + 1.0, 300); }), {}, "R"};
  const answer got = solve(huge, {.which = "S", .wanted = 1, .tolerance = 1, .absolute = 1});
  ASSERT_EQ(got.status, 0);
  EXPECT_NEAR(std::ldexp(got.values[0], -300), 1, 1e-9);
}

// Couplings that are small beside the largest eigenvalue still carry all the others.
TEST(EigenRange, OneHugeValueOrAHugeShiftIsNoBreakdown) {
  const problem spike = {diagonal_model(100, [](auto i) { return i == 0 ? 1e9 : 1.0 * i; })};
  EXPECT_TRUE(
      close(solve(spike, {.which = "S", .wanted = 3, .vectors = 0, .tolerance = 6}).values, {1, 2, 3}, 1e-4));
  expect_solved({diagonal_model(100, [](auto i) { return 1e6 + i; })}, {.method = interval});
}

// A structure, and the unknowns that a penalty holds. What is left has the values that are right.
struct structure {
  const char* name;
  problem posed;
  std::vector<std::int64_t> held;

  problem without_held() const {
    std::vector<std::int64_t> kept;
    for (std::int64_t i = 0; i < posed.a.rows; ++i)
      if (std::ranges::find(held, i) == held.end()) kept.push_back(i);
    const auto rest = [&](const model& whole) {
      return model_of(std::ssize(kept), std::ssize(kept),
                      [&](auto i, auto j) { return whole(kept[i], kept[j]); });
    };
    return {rest(posed.a), posed.b ? std::optional(rest(*posed.b)) : std::nullopt};
  }
  problem with_penalty(double penalty) const {
    problem made = posed;
    for (const std::int64_t i : held) made.a(i, i) += penalty;
    return made;
  }
};

// A plate of springs, or two that nothing joins.
model plate_model(std::int64_t rows, std::int64_t columns, bool is_cut = false) {
  model made(rows * columns, rows * columns);
  const auto join = [&](std::int64_t i, std::int64_t j) {
    ++made(i, i), ++made(j, j), --made(i, j), --made(j, i);
  };
  for (std::int64_t i = 0; i < rows * columns; ++i) {
    if ((i + 1) % columns != 0) join(i, i + 1);
    if (i + columns < rows * columns && !(is_cut && i / columns + 1 == rows / 2)) join(i, i + columns);
  }
  return made;
}

// Beams of length 1 in a line: deflections and rotations, whose masses are next to nothing.
problem beam_problem(std::int64_t beams, double rotary_mass) {
  constexpr double stiffness[4][4] = {{12, 6, -12, 6}, {6, 4, -6, 2}, {-12, -6, 12, -6}, {6, 2, -6, 4}};
  model a(2 * beams + 2, 2 * beams + 2);
  for (std::int64_t beam = 0; beam < beams; ++beam) {
    for (int i = 0; i < 4; ++i)
      for (int j = 0; j < 4; ++j) a(2 * beam + i, 2 * beam + j) += stiffness[i][j];
  }
  return {a, diagonal_model(a.rows, [=](auto i) { return i % 2 ? rotary_mass : 1; })};
}

// What is a rounding error beside the largest numbers may be larger than the smallest values.
TEST(EigenPenalties, LeaveSmallValuesAsTheyAre) {
  const structure structures[] = {{"held plate", {plate_model(10, 10)}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
                                  {"plate with a free part", {plate_model(10, 10, true)}, {3, 4}},
                                  {"cantilever", beam_problem(40, 1e-20), {0, 1}},
                                  {"beam on a hinge", beam_problem(40, 1e-12), {0}},
                                  {"beam without a hold", beam_problem(40, 1e-9), {}}};
  for (const structure& each : structures) {
    // The inverse has them as its largest values, which no rounding error touches.
    problem right = each.without_held();
    constexpr double shift = 1e-3;
    const model mass = right.b.value_or(diagonal_model(right.a.rows, [](auto) { return 1; }));
    for (std::int64_t i = 0; i < mass.rows; ++i) right.a(i, i) += shift * mass(i, i);
    std::vector<double> values = problem{mass, right.a}.eigenvalues();
    std::ranges::reverse(values);
    values.resize(4);
    for (double& value : values) value = 1 / value - shift;
    for (const double penalty : {1e8, 1e16, 1e30}) {
      const problem posed = each.with_penalty(penalty);
      for (const options& how :
           {options{}, options{.vectors = 0}, options{.method = interval}, options{.iteration_limit = 100},
            options{.vectors = 0, .iteration_limit = 100}}) {
        options asked = how;
        asked.which = "S";
        asked.wanted = 4;
        SCOPED_TRACE(testing::Message() << each.name << ", penalty " << penalty << ", method " << how.method
                                        << ", limit " << how.iteration_limit << ", vectors " << how.vectors);
        const answer got = solve(posed, asked);
        if (how.iteration_limit > 0 && got.status == OZR_SPARSE_FAILED)
          continue;  // products alone don't tell them
        ASSERT_EQ(got.status, 0);
        EXPECT_TRUE(close(got.values, values, 1e-7));
      }
    }
  }
}

// In small units no residual is as small as is asked for. Those of rounding errors pass.
TEST(EigenPenalties, LeaveAbsoluteResidualsAtRoundingLevel) {
  const model plate = plate_model(14, 14);
  const problem posed = {model_of(196, 196, [&](auto i, auto j) {
    return 1e3 * (plate(i, j) + (i == j && i < 14 ? 1e8 : 0));  // one edge is held
  })};
  std::vector<double> values = posed.eigenvalues();
  values.resize(20);
  const answer got = solve(posed, {.which = "S", .wanted = 20, .absolute = 1});
  ASSERT_EQ(got.status, 0);
  EXPECT_TRUE(close(got.values, values, 1e-3));
}

// The reciprocals of its values are the smallest ones of the other order, and B is next to singular.
TEST(EigenPencil, FindsTheLargestValuesOfAnInverse) {
  const model plate = plate_model(30, 28), mass = diagonal_model(840, [](auto) { return 2; });
  model shifted = plate;
  for (std::int64_t i = 0; i < 840; ++i) shifted(i, i) += 2e-6;
  const std::vector<double> all = problem{plate, mass}.eigenvalues();
  for (const int vectors : {0, 1}) {
    const answer got = solve({mass, shifted}, {.wanted = 4, .vectors = vectors, .tolerance = 12});
    ASSERT_EQ(got.status, 0);
    for (int i = 1; i < 4; ++i) EXPECT_NEAR(1 / got.values[3 - i], all[i] + 1e-6, 1e-8 * all[i]);
  }
}

TEST(EigenPencil, TakesAStronglyVaryingB) {
  const problem posed = {symmetric_model(80), mass_model(80, 8)};
  expect_solved(posed, {.which = "L"});
  expect_solved(posed, {.which = "S"});
  for (const int method : {krylov, interval}) {
    const options how = {.method = method, .tolerance = 3};
    EXPECT_EQ(solve({symmetric_model(80), mass_model(80, 20)}, how).status, OZR_SPARSE_SUCCESS);
  }
}

// A = C' diag(value sign) C and B = C' diag(sign) C have the given values, with vectors that
// aren't orthogonal.
problem indefinite_pencil(std::int64_t n) {
  const auto congruent = [=](const auto& middle) {
    const auto c = [](std::int64_t k, std::int64_t j) { return k == j ? 1 : k + 1 == j ? 1.0 / 64 : 0; };
    return model_of(n, n, [&](std::int64_t i, std::int64_t j) {
      double sum = 0;
      for (std::int64_t k = 0; k < n; ++k) sum += c(k, i) * middle(k) * c(k, j);
      return sum;
    });
  };
  const auto sign = [](std::int64_t k) { return k % 3 ? 1.0 : -1.0; };
  return {congruent([&](std::int64_t k) { return sign(k) * (k + 1); }), congruent(sign)};
}

// The neighbours in a grid. Without care, a factor of B begins with its tiny diagonal and loses most digits.
TEST(EigenPencil, KeepsItsDigitsWhereBHasATinyDiagonal) {
  constexpr std::int64_t rows = 16, columns = 17, n = rows * columns;
  const model identity = diagonal_model(n, [](auto) { return 1; });
  for (const double tiny : {1e-12, 1e-10, 1e-8}) {
    const model neighbours = model_of(n, n, [&](auto i, auto j) {
      const std::int64_t distance = std::abs(i / columns - j / columns) + std::abs(i % columns - j % columns);
      return distance == 0 ? tiny : distance == 1 ? 1 : 0;
    });
    std::vector<double> all;
    for (std::int64_t i = 1; i <= rows; ++i) {
      for (std::int64_t j = 1; j <= columns; ++j)
        all.push_back(1 / (tiny + 2 * std::cos(i * std::numbers::pi / (rows + 1)) +
                           2 * std::cos(j * std::numbers::pi / (columns + 1))));
    }
    std::ranges::sort(all);
    const answer got = solve({identity, neighbours}, {.wanted = 3, .vectors = 0});
    ASSERT_EQ(got.status, 0) << tiny;
    EXPECT_TRUE(close(got.values, {all.end() - 3, all.end()}, 1e-10 * all.back())) << tiny;
  }
}

// A cantilever with whole numbers as entries. Its first value is a tiny part of the terms that make it.
TEST(EigenPencil, KeepsTheFirstValueOfABeamInSinglePrecision) {
  constexpr int stiffness[4][4] = {{12, 6, -12, 6}, {6, 4, -6, 2}, {-12, -6, 12, -6}, {6, 2, -6, 4}},
                mass[4][4] = {{156, 22, 54, -13}, {22, 4, 13, -3}, {54, 13, 156, -22}, {-13, -3, -22, 4}};
  for (const int elements : {5, 20, 60}) {
    const auto assembled = [=](const int(&part)[4][4]) {
      return model_of(2 * elements, 2 * elements, [&](auto i, auto j) {
        double sum = 0;
        for (std::int64_t first = -2; first < 2 * elements - 2; first += 2) {  // the first node is held
          const auto row = i - first, column = j - first;
          if (row >= 0 && row < 4 && column >= 0 && column < 4) sum += part[row][column];
        }
        return sum;
      });
    };
    const double first = std::pow(1.875104069 / elements, 4) / 420;
    for (const int method : {krylov, interval}) {
      const answer got = solve<float>({assembled(stiffness), assembled(mass)},
                                      {.which = "S", .wanted = 3, .method = method, .tolerance = 4});
      ASSERT_EQ(got.status, 0);
      EXPECT_NEAR(got.values[0] / first, 1, 1e-3) << elements << " elements, method " << method;
    }
  }
}

TEST(EigenPencil, TakesAnIndefiniteBAsLongAsValuesAreReal) {
  const problem posed = indefinite_pencil(80);
  for (const bool largest : {true, false}) {
    const answer got = solve(posed, {.which = largest ? "L" : "S", .wanted = 3});
    ASSERT_EQ(got.status, 0);
    EXPECT_TRUE(
        close(got.values, largest ? std::vector{78.0, 79.0, 80.0} : std::vector{1.0, 2.0, 3.0}, 1e-8));
    for (const eigenpair& pair : pairs_of(posed, got)) {
      EXPECT_NEAR(length(pair.x), 1, 1e-12);
      EXPECT_LT(length(pair.residual), 1e-7);
    }
  }
  EXPECT_EQ(solve(posed, {.method = interval}).status, OZR_SPARSE_FAILED);
  for (const double size : {1.0, 1e4}) {
    const problem rotation = {model_of(2, 2, [](auto i, auto j) { return i != j; }),
                              diagonal_model(2, [=](auto i) { return size * (1 - 2 * i); })};
    EXPECT_EQ(solve(rotation, {.wanted = 1, .vectors = 0}).status, OZR_SPARSE_FAILED) << size;
  }
}

// From 200 values on, a cut keeps fewer vectors than are wanted.
TEST(EigenKrylov, GivesRitzPairsAtTheIterationLimit) {
  const problem posed = {diagonal_model(500, [](auto i) { return 1.0 + i; })};
  const answer got = solve(posed, {.wanted = 200, .iteration_limit = 1});
  ASSERT_EQ(got.found, 200);
  EXPECT_TRUE(std::ranges::is_sorted(got.values));
  for (const eigenpair& pair : pairs_of(posed, got)) {
    ASSERT_NEAR(length(pair.x), 1, 1e-12);
    ASSERT_NEAR(dot(pair.x, pair.residual), 0, 1e-10);
  }
}

// So many restarts would add up their rounding errors.
TEST(EigenKrylov, RunsToTheLimitForOtherCodesThanOne) {
  const problem posed = {symmetric_model(90)};
  const options how = {.vectors = 2, .tolerance = 2, .iteration_limit = 5000};
  expect_solution(posed, how, solve(posed, how));
  EXPECT_GT(std::ranges::max(solve(posed, {.tolerance = 2, .iteration_limit = 40}).residuals), 1e-9);
}

// No interval holds just as many as are wanted here, and one vector doesn't find 130 copies.
TEST(EigenInterval, FindsAllWhereAMultipleValueIsCut) {
  const model steps = diagonal_model(160, [](auto i) { return i < 20 ? 1.0 : i < 150 ? 9.0 : i; });
  const model ones = diagonal_model(160, [](auto) { return 1.0; });
  for (const problem& posed : {problem{steps}, problem{steps, ones}}) {
    for (const char* which : {"L", "S"}) {
      for (const int wanted : {1, 15, 60, 160})
        expect_solved(posed, {.which = which, .wanted = wanted, .method = interval});
    }
  }
  for (const problem& posed : {problem{ones}, problem{ones, ones}, problem{ones, {}, "R"}}) {
    expect_solved(posed, {.method = interval});
  }
}

TEST(EigenSingularValues, OfTheLongerSideIncludeZeros) {
  problem tall = {rectangular_model(50, 46), {}, "L"};
  for (double& element : tall.a.elements) element *= 64;  // rounding errors of the squares pass 0.001
  for (const int method : {krylov, interval}) {
    expect_solved<float>(tall, {.which = "L", .method = method});
    expect_solved<float>(tall, {.which = "S", .wanted = 30, .method = method, .absolute = 1});
  }
}

// A reflector hides that columns are 0. Squares would leave up to the root of a rounding error, in no order.
TEST(EigenSingularValues, TellTheRankWhereVectorsAreAskedFor) {
  constexpr double n = 60;
  const model hidden = model_of(n, n, [](auto i, auto j) { return ((i == j) - 2 / n) * (j % 15 ? j : 0); });
  for (const char* side : {"L", "R"}) {
    for (const int method : {krylov, interval}) {
      const answer got = solve({hidden, {}, side}, {.which = "S", .method = method});
      ASSERT_EQ(got.status, 0);
      EXPECT_TRUE(std::ranges::is_sorted(got.values));
      EXPECT_TRUE(close(got.values, {0, 0, 0, 0, 1}, 1e-11));
    }
  }
}

// The filter's limit stands for those who leave the choice to the call, but not its time.
TEST(EigenSingularValues, ComeInThousands) {
  const sparse_scope sparse;
  const problem posed = {diagonal_model(1100, [](auto i) { return 1.0 + i; }), {}, "R"};
  const answer got = solve(posed, {.wanted = 1000, .method = 0});
  ASSERT_EQ(got.status, 0);
  EXPECT_EQ(got.iteration_limit, 60);
  for (int i = 0; i < 1000; ++i) {
    ASSERT_NEAR(got.values[i], 101 + i, 1e-9);
    ASSERT_NEAR(std::abs(got.vectors[i * 1100 + 100 + i]), 1, 1e-9);
  }
}

TEST(EigenSingularValues, NeedNoMoreThanTwoFilterTerms) {
  for (const int terms : {-5, 1, 64}) {
    expect_solved({rectangular_model(30, 20), {}, "R"}, {.method = interval, .filter_terms = terms});
  }
}

// A filter doesn't tell such values apart, and a full row leaves no sparse matrix to cut into slices.
TEST(EigenSingularValues, FailWhereNoWayLeadsToThem) {
  const sparse_scope sparse;
  const model rows = model_of(201, 200, [](auto i, auto j) {
    return i == 200 ? 1 : i == j ? 2.001 : -(std::abs(i - j) == 1);
  });
  EXPECT_EQ(solve({rows, {}, "R"}, {.which = "S", .method = interval}).status, OZR_SPARSE_FAILED);
}

// Long enough for several blocks of rows, and threads. One thread may take other kernels, whose rounding differs, and is all
// that some machines have.
TEST(EigenThreads, GiveTheSameBitsForEveryBudget) {
  const problem ev = {symmetric_model(2500)}, svd = {rectangular_model(2300, 2100), {}, "L"};
  const problem small_svd = {rectangular_model(250, 200), {}, "R"};
  const sparse_scope sparse;
  const std::pair<problem, options> cases[] = {{ev, {}},
                                               {svd, {}},
                                               {{cube_model(7)}, {.wanted = 200, .method = interval}},
                                               {small_svd, {.method = interval, .filter_terms = 200}}};
  for (const auto& [posed, how] : cases) {
    const held_problem<> held(posed, how);
    const answer first = [&] {
      const budget_scope budget(8);
      return held.solve(how);
    }();
    ASSERT_EQ(first.status, 0);
    for (const eigenpair& pair : posed.side ? std::vector<eigenpair>() : pairs_of(posed, first)) {
      EXPECT_LT(length(pair.residual), 1e-6);
    }
    for (const int threads : {1, 2, 3}) {
      const budget_scope budget(threads);
      const answer again = held.solve(how);
      EXPECT_TRUE(threads == 1 ? bool(close(again.values, first.values, 1e-10)) : again == first)
          << "order " << posed.order() << ", " << threads << " threads";
    }
  }
}

}  // namespace
}  // namespace ozr::test
