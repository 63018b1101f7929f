// What the drivers and the store do when something goes wrong.
#include "tests/support/failures.h"

#include "platform/core/services.h"
#include "tests/tembrix_ooc/stored.h"

namespace ozr::test {
namespace {

using ozr_core::tuned_answer;
using narrow = stored<double, std::int32_t>;

// Each test disturbs one thing and then looks at the driver's result, the context's error word and
// the panels that read_back finds in the store.
class OutOfCoreFailures : public testing::Test {
 protected:
  // The list and the enum in stored.h must keep the same order, as places are plain indices.
  static driver_pair pair(int place) { return drivers<double, std::int32_t>()[place]; }

  // Members are initialised in this order, so the tree must come before n, and n before the
  // solution.
  const tree_structure<std::int32_t> tree;
  const std::int64_t n = tree.structure.order(), supernodes = tree.structure.supernodes();
  const matrix<double> solution = random_matrix<double>(n, 2, 7);

  // The store's k-th service from now on answers this status.
  static tuned_answer forcing(const narrow& p, int k, int status) {
    // The position counts on from the services already called: with 40 behind it, k = 3 forces the
    // 43rd.
    return {"status of panel service", p.store().services_called + k, status};
  }

  // The solve overwrites the right-hand sides in x, so a good factor turns them back into the
  // known solution up to rounding.
  testing::AssertionResult solves(narrow& p) const {
    matrix<double> x = p.right_hand_sides(solution);
    if (p.solve(x) != 0) return testing::AssertionFailure() << "status " << p.store().last_failure;
    return close(x.values, solution.values, tolerance<double>(16, 4));
  }
};

TEST_F(OutOfCoreFailures, EachServiceOfAFactorisationFailsInTurn) {
  for (const window_plan& plan : {tree.in_sequence(), tree.by_branches()}) {
    narrow p(tree.structure, pair(lu_complete), plan, true);
    ASSERT_EQ(p.factorise(), 0);
    // The count is taken before read_back goes to the store, so that it holds nothing read_back
    // asks for.
    const int services = p.store().services_called, panels = p.read_back();
    const auto whole = p.factor;
    int written = 0;
    for (int k = 1; k <= services; ++k) {
      SCOPED_TRACE(testing::Message() << "service " << k << " of " << services);
      {
        // The answer 1000 is not taken as a failure, whereas 999 is one in the solves below. This
        // run also fills the file anew before the failing one, and the braces end its answer in
        // time.
        const tuned_answer harmless = forcing(p, k, 1000);
        ASSERT_EQ(p.factorise(), 0);
        ASSERT_EQ(p.read_back(), panels);
        ASSERT_TRUE(p.has_the_bits_of(whole));
      }
      const std::int64_t before = p.store().services_called;
      // k = 1, 2, 3 give 15, -62, 16, and so on in turn. The driver passes the first two on and
      // sets the context to -11, but turns 16 into -984 with the context at 0.
      const int status = k % 3 == 0 ? 16 : k % 3 == 1 ? 15 : -62;
      const tuned_answer failing = forcing(p, k, status);
      ASSERT_EQ(p.factorise(), status == 16 ? -984 : status);
      ASSERT_EQ(p.context.error, status == 16 ? 0 : -11);
      ASSERT_EQ(p.store().services_called, before + k);
      const int now = p.read_back();
      // One more service succeeds than in the round before, which can add one panel at most.
      ASSERT_TRUE(now == written || now == written + 1);
      written = now;
      // The panels of the factor before are in the file, and must not fill the gaps.
      ASSERT_FALSE(solves(p));
      ASSERT_EQ(p.store().last_failure, OZR_TEMBRIX_PANEL_NOT_WRITTEN);
    }
    // The last round refuses the final service alone, and that costs exactly one panel.
    EXPECT_EQ(written, panels - 1);
  }
}

TEST_F(OutOfCoreFailures, EachServiceOfASolveFailsInTurn) {
  for (const int place : {paired_pivots, lu_partial}) {
    narrow p(tree.structure, pair(place), tree.in_sequence());
    ASSERT_EQ(p.factorise(), 0);
    for (int k = 1;; ++k) {
      {
        const tuned_answer harmless = forcing(p, k, 1000);
        ASSERT_TRUE(solves(p)) << k;
        // How many services a solve needs is not known beforehand: once the k-th is not asked for,
        // all have had their turn.
        if (!harmless.asked()) break;
      }
      const std::int64_t before = p.store().services_called;
      const tuned_answer failing = forcing(p, k, k % 2 ? -62 : 999);
      matrix<double> x = solution;
      ASSERT_EQ(p.solve(x), -11) << k;
      ASSERT_EQ(p.store().services_called, before + k);
    }
  }
}

TEST_F(OutOfCoreFailures, MemoryIsHadBeforeTheFirstPanelIsWritten) {
  narrow p(tree.structure, pair(lu_partial), tree.by_branches());
  // The call is made outside the loop, so that making it is not among what gets refused.
  auto call = p.factorisation();
  int refusals = 0;
  for_each_refused_allocation([&] {
    const int error = p.factorise(call.given);
    if (error == 0) return;
    ++refusals;
    EXPECT_EQ(error, -2);
    EXPECT_EQ(p.read_back(), 0);
  });
  EXPECT_GT(refusals, 0);
  EXPECT_TRUE(solves(p));

  // So is the room for the copy of a diagonal block.
  std::vector<double> work(24);
  // Supernodes here have up to 5 columns, and a block of 5 by 5 has 25 values, one more than the
  // 24 offered.
  call = p.factorisation();
  call.given.diagonal_option = 1, call.given.update_work = work.data(),
  call.given.update_work_size = work.size();
  EXPECT_EQ(p.factorise(call.given), -2);
  // The run before had filled the file, so 0 also means that the failed call gave up the old
  // panels.
  EXPECT_EQ(p.read_back(), 0);
}

TEST_F(OutOfCoreFailures, TablesAndWindowsThatDoNotFitGiveNoFactor) {
  const auto table = [](narrow& p, int number) {
    return static_cast<std::int32_t*>(p.store().array(number));
  };
  {
    narrow p(tree.structure, pair(cholesky), tree.in_sequence());
    // The last supernode now waits for one update more than it gets, so its panel is the one not
    // written.
    ++p.factor.structure.update_src_count.back();
    EXPECT_EQ(p.factorise(), -37) << "a source never comes";
    EXPECT_EQ(p.context.error, -11);
    EXPECT_EQ(p.read_back(), supernodes - 1);
  }
  {
    narrow p(tree.structure, pair(cholesky), tree.by_branches());
    // The tree has 15 nodes in postorder, so entry 14 belongs to the root.
    table(p, 53)[14] = 0;
    EXPECT_EQ(p.factorise(), -37) << "the root's descendants aren't streamed";
  }
  // Two supernodes in a leaf, all others in the root: the window holds nothing beside that, or not even all
  // of it.
  const std::int64_t root_side = 3;
  const auto root = ozr::tembrix::door::window_lengths::of(tree.structure.shape(), {root_side, supernodes});
  for (const auto& [spare, error] : {std::pair{0, -44}, {-1, +OZR_TEMBRIX_WINDOW_TOO_SMALL}}) {
    // Node 1 ends at supernode 2, node 2 ends there too and is empty, and node 3, the root, takes
    // the rest. Both levels are groups of their own, so the leaf's two panels are written before
    // the root fails.
    narrow p(tree.structure, pair(cholesky),
             {{1000, root.values + spare}, {root_side - 1, root_side - 1, supernodes}, {1, 2, 3}});
    EXPECT_EQ(p.factorise(), error);
    EXPECT_EQ(p.read_back(), root_side - 1);
  }
}

TEST_F(OutOfCoreFailures, PivotsOfZero) {
  // The last column of a supernode in the middle has nothing at all.
  const std::int64_t s = supernodes / 2, column = tree.structure.first_column[s] - 2;
  // Cholesky and lu_partial are passed neither threshold nor counter, so `replaced` keeps its -7
  // there. Cholesky's error counts the columns from the zero pivot to the end: n = 50 and column =
  // 9 give 41.
  struct {
    int place;
    double threshold;
    std::int64_t error, replaced;
  } const cases[] = {{cholesky, 1e-9, n - column, -7}, {plain_pivots, 0, -1, 0},
                     {plain_pivots, 1e-9, 0, 1},       {paired_pivots, 0, -1, 0},
                     {paired_pivots, 1e-9, 0, 1},      {lu_partial, 0, 0, -7},
                     {lu_complete, 0, -1, 0},          {lu_complete, 1e-9, 0, 1}};
  for (const auto& [place, threshold, error, replaced] : cases) {
    SCOPED_TRACE(testing::Message() << pair(place).name() << ", threshold " << threshold);
    matrix<double> a = matrix_on<double>(tree.structure, pair(place).form, 5);
    // With row and column zero no update reaches this pivot, so it is still exactly zero at its
    // turn. `column` counts from 0: if the next supernode starts at column 11 counted from 1, it
    // is 9.
    for (std::int64_t i = 0; i < n; ++i) a(i, column) = a(column, i) = 0;
    narrow p(tree.structure, pair(place), tree.in_sequence(), a);
    auto call = p.factorisation();
    call.given.pivot_threshold = threshold;
    EXPECT_EQ(p.factorise(call.given), error);
    EXPECT_EQ(p.replaced, replaced);
    EXPECT_EQ(p.context.error, 0);
    if (error == 0 || p.factor.is_lu()) continue;
    EXPECT_EQ(p.read_back(), s - 1);
    if (place != cholesky) {
      // Signs are counted for finished supernodes alone: if s starts at column 8, that makes 7.
      EXPECT_EQ(p.positive + p.negative, tree.structure.first_column[s - 1] - 1);
    }
  }
}

TEST_F(OutOfCoreFailures, ProgressIsToldAndStopsHeeded) {
  // The handler is a plain function pointer, so the lambda can't capture, and what it shares with
  // the test must be static.
  static std::vector<int> heard;
  static std::size_t stop_at;
  const auto before = ozr_serv_set_progress_interface(
      [](const int32_t*, const int32_t* per_cent, const char* stage, int64_t length) -> int32_t {
        EXPECT_EQ(std::string(stage, length), "Tembrix: factorization phase");
        heard.push_back(*per_cent);
        return heard.size() == stop_at;
      });
  // Percentages of this total grow only now and then.
  const std::int64_t total = 10 * tree.structure.lower_pointer.back();
  // One call comes before the first panel and one after each supernode, with the percentage
  // rounded down: 3000 of 40000 values give 7.
  std::vector<int> told{0};
  for (std::int64_t s = 1; s <= supernodes; ++s)
    told.push_back((tree.structure.shape().lower_offset(s + 1) - 1) * 100 / total);

  for (const bool by_branches : {false, true}) {
    narrow p(tree.structure, pair(plain_pivots), by_branches ? tree.plan({1, 5}, 0) : tree.in_sequence());
    if (by_branches) told.push_back(100);
    for (stop_at = 0; stop_at <= told.size(); ++stop_at) {
      heard = {};
      auto call = p.factorisation();
      call.given.factor_size = total;
      call.given.message_level = stop_at == 0;
      const ozr_core::captured_output output;
      const int error = p.factorise(call.given);
      const bool outer = stop_at == 1 || std::ssize(heard) == supernodes + 2;
      // A stop counts at the first two calls, and later only where the percentage has grown. With
      // 0, 0, 1, 1 told, the third call can stop the run, but a stop at the fourth is passed over
      // and the result is 0.
      const bool heeded = stop_at > 0 && (stop_at <= 2 || told[stop_at - 1] > told[stop_at - 2]);
      EXPECT_EQ(error, !heeded ? 0 : outer ? -1 : -13) << stop_at;
      EXPECT_EQ(heard, std::vector(told.begin(), heeded ? told.begin() + stop_at : told.end()));
      // The first call has no panel behind it, and the closing call of 100 adds none.
      EXPECT_EQ(p.read_back(), std::min(std::ssize(heard) - 1, supernodes));
      const std::set grown(told.begin() + 1, told.end());
      // One line comes in any case, and another for each different percentage divisible by ten.
      const auto lines = 1 + std::ranges::count_if(grown, [](int per_cent) { return per_cent % 10 == 0; });
      EXPECT_EQ(std::ranges::count(output.text(), '\n'), stop_at == 0 ? lines : 0);
    }

    heard = {};
    p.context.schedule = 1;
    // The 5 must be cleared even by a call that does no work.
    p.positive = 5;
    EXPECT_EQ(p.factorise(), 0) << "an unknown schedule does nothing";
    EXPECT_EQ(p.positive + p.read_back() + heard.size(), 0);
  }
  ozr_serv_set_progress_interface(before);
}

TEST_F(OutOfCoreFailures, TheStoreRefusesWhatItDoesNotHave) {
  narrow p(tree.structure, pair(cholesky), tree.in_sequence());
  ASSERT_EQ(p.factorise(), 0);
  const auto first = tree.structure.shape().shape(1);
  // The third case asks for the size an upper panel would have, which Cholesky doesn't store. The
  // others have a kind, a supernode or a shape that doesn't fit.
  struct {
    std::int64_t kind, s, rows, ld, columns;
  } const cases[] = {{0, 1, 1, 1, 1},
                     {12, 1, 1, 1, 1},
                     {3, 1, 1, first.below(), first.width},
                     {1, 0, 1, 1, 1},
                     {1, supernodes + 1, 1, 1, 1},
                     {1, 1, 1, first.height + 1, 1},
                     {2, 1, first.height + 1, first.height, first.width}};
  for (const auto& c : cases) {
    const auto read = [&] { return p.store().read_tail(c.kind, c.s, c.rows, c.ld, c.columns, nullptr), 0; };
    // c has to be a reference, since its distance from the start of the array is the number of the
    // case.
    EXPECT_EQ(ozr::tembrix::error_of(read), OZR_TEMBRIX_PANEL_MISMATCH) << &c - cases;
  }
}

}  // namespace
}  // namespace ozr::test
