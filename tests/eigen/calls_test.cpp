// Wrong calls, failures, and handles with a history.
#include "ozr/service.h"
#include "src/eigen/call.h"
#include "tests/eigen/problems.h"
#include "tests/support/failures.h"

namespace ozr::test {
namespace {

using sparse::storage_format;

// Calls the eigenvalue and singular value entry points with wrong arguments, values that can't be
// solved and refused memory, and checks both the status and what was written. Problems go through
// solve or held_problem, which fill the caller's arrays with a sentinel beforehand. expect_refused
// then demands that a failed call has left the count and each element at that sentinel. The test
// of null arguments calls the entry points directly. The last tests solve twice with the same
// handles or look into one after a solve.
void expect_refused(const answer& got, int status) {
  EXPECT_EQ(got.status, status);
  EXPECT_EQ(got.found, untouched);
  for (const auto* array : {&got.values, &got.vectors, &got.residuals}) {
    EXPECT_EQ(std::ranges::count(*array, untouched), std::ssize(*array));
  }
}

TEST(EigenCalls, ChooseTheMethodAndWriteItsIterationLimit) {
  using enum eigen::method;
  EXPECT_EQ(eigen::choose_method(0, 999, 1000), krylov_schur);
  EXPECT_EQ(eigen::choose_method(0, 1000, 200'000), interval);
  EXPECT_EQ(eigen::choose_method(0, 1000, 200'001), krylov_schur);
  EXPECT_EQ(eigen::choose_method(1, 1000, 1000), krylov_schur);
  for (const problem& posed : three_problems(20)) {
    // solve returns the entry of the parameter array as it stands after the call. A limit given as
    // 0 thus comes back as the one that the call put in, 10000 for method 0 and 60 for method 7,
    // while a given 9 stays 9.
    EXPECT_EQ(solve(posed, {.method = 0}).iteration_limit, 10000);
    EXPECT_EQ(solve(posed, {.method = 7}).iteration_limit, 60);
    EXPECT_EQ(solve(posed, {.iteration_limit = 9}).iteration_limit, 9);
  }
}

TEST(EigenCalls, RefuseWrongLettersCountsAndFormats) {
  const std::pair<options, int> cases[] = {
      {{.which = "l"}, OZR_SPARSE_INVALID},
      {{.which = "X", .method = interval}, OZR_SPARSE_INVALID},
      {{.which = nullptr}, OZR_SPARSE_NULL_ARGUMENT},
      {{.wanted = 0}, OZR_SPARSE_INVALID},
      {{.iteration_limit = -1}, OZR_SPARSE_INVALID},
      {{.stored = {storage_format::coo}}, OZR_SPARSE_UNSUPPORTED},
      {{.stored = {storage_format::csc}}, OZR_SPARSE_UNSUPPORTED},
      {{.stored = {storage_format::bsr, 0, OZR_SPARSE_COLUMN_MAJOR, 2}}, OZR_SPARSE_UNSUPPORTED},
      {{.stored = {storage_format::bsr, 1, OZR_SPARSE_ROW_MAJOR, 2}}, OZR_SPARSE_UNSUPPORTED}};
  for (const problem& posed : three_problems(20)) {
    for (const auto& [how, status] : cases) {
      const answer got = solve(posed, how);
      expect_refused(got, status);
      // A refused call writes no default into the parameters, so the limit is still the caller's 0
      // or -1.
      EXPECT_EQ(got.iteration_limit, how.iteration_limit);
    }
  }
  expect_refused(solve({symmetric_model(20), {}, "r"}, {}), OZR_SPARSE_INVALID);
  expect_refused(solve({rectangular_model(20, 22)}, {}), OZR_SPARSE_INVALID);
  expect_refused(solve({symmetric_model(20), mass_model(22)}, {}), OZR_SPARSE_INVALID);
  // A triangle needs a square matrix. ShowValuesThatWereChangedInPlace reads a triangle for
  // singular values too, but of a matrix of 40 by 40, and succeeds.
  expect_refused(solve({rectangular_model(20, 22), {}, "L"}, {.read = upper_half}), OZR_SPARSE_INVALID);
}

TEST(EigenCalls, RefuseDescriptorsThatGiveNoTriangle) {
  const problem standard = {symmetric_model(20)}, general = {symmetric_model(20), mass_model(20)};
  for (const ozr_sparse_descriptor read :
       {ozr_sparse_descriptor{OZR_SPARSE_DIAGONAL, OZR_SPARSE_UPPER, OZR_SPARSE_STORED_DIAGONAL},
        {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_FULL, OZR_SPARSE_STORED_DIAGONAL},
        {99, 0, 0}}) {
    expect_refused(solve(standard, {.method = interval, .read = read}), OZR_SPARSE_UNSUPPORTED);
    expect_refused(solve(general, {.read = read}), OZR_SPARSE_UNSUPPORTED);
  }
  // The status depends on the path: without a B, type 99 is unsupported for the interval method
  // above but invalid for the default method here.
  expect_refused(solve(standard, {.read = {99, 0, 0}}), OZR_SPARSE_INVALID);
}

TEST(EigenCalls, RefuseNullsAndMatricesThatDiffer) {
  using held = held_matrix<double, std::int32_t>;
  const model matrix = mass_model(4);
  const held a(matrix, {}), from_1(matrix, {.base = 1}),
      blocks(matrix, {.format = storage_format::bsr, .block_size = 2});
  const held_matrix<float, std::int32_t> single(random_matrix<float>(4, 4, 4, 1), {});
  std::int32_t with[OZR_EIGEN_PARAMETER_COUNT] = {}, found;
  // Vectors are asked for, so that a null array for them counts as a missing argument. With
  // vectors off, held_problem passes null there itself.
  with[OZR_EIGEN_VECTORS] = 1;
  double e[1], x[4], r[1];
  for (const int status : {ozr_sparse_d_ev_i4("L", nullptr, a, whole, 1, &found, e, x, r),
                           ozr_sparse_d_ev_i4("L", with, nullptr, whole, 1, &found, e, x, r),
                           ozr_sparse_d_ev_i4("L", with, a, whole, 1, nullptr, e, x, r),
                           ozr_sparse_d_ev_i4("L", with, a, whole, 1, &found, nullptr, x, r),
                           ozr_sparse_d_ev_i4("L", with, a, whole, 1, &found, e, nullptr, r),
                           ozr_sparse_d_ev_i4("L", with, a, whole, 1, &found, e, x, nullptr),
                           ozr_sparse_d_gv_i4("L", with, a, whole, nullptr, whole, 1, &found, e, x, r),
                           ozr_sparse_d_svd_i4("L", nullptr, with, a, whole, 1, &found, e, x, x, r),
                           ozr_sparse_d_svd_i4("L", "R", with, a, whole, 1, &found, e, x, nullptr, r)}) {
    EXPECT_EQ(status, OZR_SPARSE_NULL_ARGUMENT);
  }
  const auto gv = [&](ozr_sparse_descriptor a_read, ozr_sparse_matrix_i4* b, ozr_sparse_descriptor b_read) {
    return ozr_sparse_d_gv_i4("L", with, a, a_read, b, b_read, 1, &found, e, x, r);
  };
  EXPECT_EQ(gv(whole, from_1, whole), OZR_SPARSE_UNSUPPORTED);
  EXPECT_EQ(gv(whole, blocks, whole), OZR_SPARSE_UNSUPPORTED);
  EXPECT_EQ(gv(whole, a, upper_half), OZR_SPARSE_UNSUPPORTED);
  EXPECT_EQ(gv(lower_half, a, upper_half), OZR_SPARSE_UNSUPPORTED);
  EXPECT_EQ(gv(whole, single, whole), OZR_SPARSE_INVALID);
  // A and B are the same handle here, so A x = value A x and each eigenvalue is 1.
  EXPECT_EQ(gv(whole, a, {OZR_SPARSE_GENERAL, 0, 0}), OZR_SPARSE_SUCCESS);
  EXPECT_NEAR(e[0], 1, 1e-14);
}

TEST(EigenCalls, FindNothingInAnEmptyMatrix) {
  for (const problem& posed : {problem{model()}, problem{model(), model()}, problem{model(3, 0), {}, "R"}}) {
    // Vectors are off because data() of an empty std::vector may be null, which would look like a
    // missing argument. The third problem has three rows, but its order is the number of its
    // columns, 0.
    const answer got = solve(posed, {.vectors = 0});
    EXPECT_EQ(got.status, 0);
    EXPECT_EQ(got.found, 0);
  }
}

TEST(EigenFailures, ValuesThatAreNotFiniteAndASingularB) {
  for (problem posed : three_problems(40)) {
    for (const double wrong : {not_a_number<double>(), std::numeric_limits<double>::infinity()}) {
      posed.a(7, 7) = wrong;
      for (const int method : {krylov, interval}) {
        for (const char* which : {"L", "S"}) {
          const options how = {.which = which, .method = method};
          expect_refused(solve(posed, how), OZR_SPARSE_FAILED);
          // The solve above may be done as a dense problem. This scope rules that out for the next
          // one, so both ways have to notice the value.
          const sparse_scope sparse;
          expect_refused(solve(posed, how), OZR_SPARSE_FAILED);
        }
      }
    }
  }
  model infinite = mass_model(40);
  infinite(7, 7) = std::numeric_limits<double>::infinity();
  for (const ozr_sparse_descriptor read : {whole, upper_half})
    expect_refused(solve({symmetric_model(40), infinite}, {.read = read}), OZR_SPARSE_FAILED);
  const model singular = diagonal_model(40, [](auto i) { return i == 7 ? 0.0 : 1.0; });
  expect_refused(solve({symmetric_model(40), singular}, {}), OZR_SPARSE_UNSUPPORTED);
}

// It isn't taken for a shift without a factor.
TEST(EigenFailures, AStoppedFactorisationEndsTheCall) {
  // Static, because a lambda that turns into a function pointer can't capture anything.
  static int reports;
  const auto before =
      ozr_serv_set_progress_interface([](const int32_t*, const int32_t*, const char*, int64_t) -> int32_t {
        ++reports;
        return 1;
      });
  const sparse_scope sparse;
  for (const problem& posed : {problem{symmetric_model(40)}, problem{symmetric_model(40), mass_model(40)}}) {
    reports = 0;
    expect_refused(solve(posed, {.which = "S", .method = interval}), OZR_SPARSE_FAILED);
    // A second report would mean that the solver went on after the callback had returned 1.
    EXPECT_EQ(reports, 1);
  }
  // Without this, solves in later tests would still meet the callback that returns 1.
  ozr_serv_set_progress_interface(before);
}

// A call that may be refused memory. Solves and the estimation of an interval answer 5 then.
class call_short_of_memory {
 public:
  call_short_of_memory(const problem& posed, int method)
      : posed_(posed), how_{.wanted = 3, .method = method, .basis_size = 7, .filter_terms = 32} {
    {
      // Counts the requests for the handles alone. The tests start after them, since a refusal
      // there would hit the set-up instead of the solve.
      const ozr_core::allocation_watch counting;
      const held_problem<> held(posed_, how_);
      spared_ = counting.requests();
    }
    (*this)();
    // A run with all the memory it wants has to succeed, or failures counted later would prove
    // nothing.
    EXPECT_EQ(failures_, 0);
  }
  // Shows that refusals did reach the solver. If none had, each run would have passed as an
  // ordinary solve.
  ~call_short_of_memory() { EXPECT_GT(failures_, 5); }

  // Requests that it makes for the handles.
  std::int64_t spared() const { return spared_; }

  // Builds new handles for each run, so that the count from spared() applies to it and nothing
  // kept in a handle carries over. A run must either give the full solution or leave the caller's
  // arrays untouched.
  void operator()() const {
    const held_problem<> held(posed_, how_);
    const answer got = held.solve(how_);
    if (got.status == 0) return expect_solution(posed_, how_, got);
    ++failures_;
    // FAILED passes only with a B or with the interval method. In other cases the status has to
    // name the lack of memory.
    const bool is_other_status = got.status == OZR_SPARSE_FAILED && (posed_.b || how_.method == interval);
    expect_refused(got, is_other_status ? got.status : OZR_SPARSE_NO_MEMORY);
  }

 private:
  problem posed_;
  options how_;
  std::int64_t spared_ = 0;
  mutable std::int64_t failures_ = 0;
};

TEST(EigenFailures, EachAllocationFailsOnce) {
  for (const problem& posed : three_problems(8)) {
    for (const int method : {krylov, interval}) {
      // The next test covers the interval method with a B.
      if (posed.b && method == interval) continue;
      const call_short_of_memory call(posed, method);
      for_each_refused_allocation(call, call.spared());
    }
  }
}

// Hundreds of solves and factorisations ask for the same memory again and again here. Matrices of one pattern share an
// analysis.
TEST(EigenFailures, AllocationsAllAlongASliceFail) {
  const sparse_scope sparse;
  for (const model& a : {symmetric_model(8), mass_model(8, 3)}) {
    const call_short_of_memory call({a, mass_model(8)}, interval);
    const std::int64_t requests = [&] {
      const ozr_core::allocation_watch counting;
      call();
      return counting.requests();
    }();
    // The step keeps this to at most 150 runs. With 3000 requests it is 3000 / 150 + 1 = 21, so
    // every 21st is refused, and with fewer than 150 it is 1, which leaves out none after those
    // for the handles.
    for (std::int64_t n = call.spared() + 1; n <= requests; n += requests / 150 + 1) {
      const ozr_core::allocation_watch watch(n);
      call();
      // The handles and arrays of the run are gone by now, so a block that is still alive was lost
      // on the way out of a failure.
      ASSERT_EQ(watch.live_blocks(), 0) << "request " << n;
    }
  }
}

// Values of one triangle would pass for those of the matrix.
TEST(EigenFailures, MatricesThatArentSymmetric) {
  const model symmetric = symmetric_model(40), mass = mass_model(40);
  const auto upper = [](const model& whole) {
    return model_of(40, 40, [&](auto i, auto j) { return j >= i ? whole(i, j) : 0; });
  };
  model a = symmetric, b = mass;
  // Only the element below the diagonal changes, so it differs from its mirror image by 1e-6.
  a(30, 7) += 1e-6;
  b(30, 29) += 1e-6;
  for (const int vectors : {0, 1}) {
    for (const int method : {krylov, interval}) {
      const options how = {.method = method, .vectors = vectors};
      expect_refused(solve({a}, how), OZR_SPARSE_FAILED);
      expect_refused(solve({a, mass}, how), OZR_SPARSE_FAILED);
      expect_refused(solve({symmetric, b}, how), OZR_SPARSE_FAILED);
      // A B with only zeros below its diagonal is solved as the symmetric matrix, whereas an A
      // like that is refused below.
      expect_solution({symmetric, mass}, how, solve({symmetric, upper(mass)}, how));
    }
    expect_refused(solve({upper(symmetric)}, {.vectors = vectors}), OZR_SPARSE_FAILED);
  }
}

TEST(EigenHandles, ShowValuesThatWereChangedInPlace) {
  for (const options& how :
       {options{}, options{.read = lower_half}, options{.method = interval, .read = lower_half}}) {
    for (problem posed :
         {problem{symmetric_model(40)}, {symmetric_model(40), mass_model(40)}, {mass_model(40), {}, "L"}}) {
      held_problem<> held(posed, how);
      // The first solve gives the handles a chance to keep something derived from the values.
      // After it the models and the arrays behind the handles are scaled alike, A by 3 and B by 2.
      // Eigenvalues then grow by 3, or by 1.5 with a B, and singular values by 3, so anything
      // stale would show.
      ASSERT_EQ(held.solve(how).status, 0);
      for (auto* values : {&posed.a.elements, &held.a.values}) {
        for (double& value : *values) value *= 3;
      }
      if (posed.b) {
        for (auto* values : {&posed.b->elements, &held.b->values}) {
          for (double& value : *values) value *= 2;
        }
      }
      expect_solution(posed, how, held.solve(how));
    }
  }
}

TEST(EigenHandles, OfBStayAsTheyAre) {
  const options how = {.stored = {.has_gaps = true}, .read = lower_half};
  const held_problem<> held({symmetric_model(40), mass_model(40)}, how);
  const sparse::handle<std::int32_t>& b = *held.b->handle;
  ASSERT_EQ(held.solve(how).status, 0);
  // After a solve the handle of B still points at the caller's values, and none of the further
  // forms checked below was built in it.
  EXPECT_EQ(b.storage->values, held.b->values.data());
  EXPECT_TRUE(!b.transposed_storage && !b.lower_storage && !b.plans[sparse::mv_plans]);
}

}  // namespace
}  // namespace ozr::test
