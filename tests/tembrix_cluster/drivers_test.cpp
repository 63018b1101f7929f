// The distributed factorisation and solve through their argument lists.
#include "platform/core/services.h"
#include "tests/tembrix_cluster/spread_factor.h"

namespace ozr::test {
namespace {

using std::int64_t;
using tembrix::communicator;

// Runs the distributed factorisation and solve on small problems and judges them by solutions,
// error codes, marks and progress calls. Each rank builds the same tree and problem, spread_factor
// factorises them, and its solves then use the factor it holds, so a factorisation must succeed
// before a solve can. The calls need all ranks of the communicator, so the loops take the same
// course on each of them and many comparisons are left to rank 0.
template <class Build>
class Drivers : public testing::Test {};
TYPED_TEST_SUITE(Drivers, all_builds);

// A running seed also picks the storage, the marks, the operation and the argument of system, so
// these vary without loops of their own. With seed 3, for example, by_rows is false, the staged
// part uses op 0, and system gets 1 + 3 / 2 % 2 = 2.
TYPED_TEST(Drivers, SolveEveryFormOperationAndStage) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  on_1_to_4_ranks([](const communicator& ranks) {
    unsigned seed = ranks.size();
    for (const factor_form form : factor_forms<T>()) {
      for (const int block : {1, 2, variable_blocks}) {
        // RefuseWhatTheyCannotDo expects -2 for this pair. The skip comes before ++seed, so it
        // uses up no seed.
        if (block == variable_blocks && form.kind == factor_kind::lu) continue;
        SCOPED_TRACE(describe(form, block));
        const dissected<Int> tree(4, block, ++seed);
        problem<T, Int> p(
            tree.structure, form,
            {.by_rows = seed % 2 == 0, .scaled = block == 1 && form.kind != factor_kind::cholesky});
        spread_factor<T, Int> spread(ranks);
        EXPECT_EQ(spread.factorise(p, tree), 0);
        for (const Int op : {0, 1, 2})
          EXPECT_TRUE(
              spread.solves(p, tree, op == 1 ? 1 : 3, {.op = op, .with_marks = (seed + op) % 2 == 0}));
        const Int op = seed % 3;
        auto [x, expected] = spread.system(p, 1 + seed / 2 % 2, op);
        // The stages work in place on the same x, each starting from what the one before left, so
        // only the result after stage 3 is the solution.
        for (const Int stage : {1, 7, 2, 3})
          EXPECT_EQ(spread.solve(p, tree, x, {.op = op, .stage = stage, .with_marks = seed % 2 == 0}), 0);
        EXPECT_TRUE(!ranks.is_root() || close(x, expected, tolerance<T>(16, 10))) << "in stages";
      }
    }
  });
}

// The matrix is multiplied out of a random factor that has the structure of the tree. The leaves
// run from fewer than the ranks, such as 1 leaf on 4 ranks, to many more, such as 16 leaves on 1
// rank.
TYPED_TEST(Drivers, GiveWholeNumbersExactlyForEveryCut) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  const ozr_core::tuned_answer short_strips("strip bytes", 300);  // of one panel or some
  on_1_to_4_ranks([](const communicator& ranks) {
    const factor_form form{factor_kind::cholesky, is_complex<T>};
    for (const int leaves : {1, 2, 4, 8, 16}) {
      for (const int most : {1, 4}) {
        const dissected<Int> tree(leaves, 1, leaves + most, most);
        problem<T, Int> p(tree.structure, form,
                          supernodal_factor<T, Int>::random(tree.structure, form, 1).product());
        spread_factor<T, Int> spread(ranks);
        EXPECT_EQ(spread.factorise(p, tree), 0);
        EXPECT_TRUE(spread.solves(p, tree, 2, {}, 0)) << leaves << " leaves of up to " << most;
      }
    }
  });
}

// What rank 0 is left with after a factorisation, and after each single stage of both kinds of solve.
template <class Int>
auto outcome(const communicator& ranks, factor_form form, int leaves) {
  const dissected<Int> tree(leaves, 2, 9);
  problem<double, Int> p(tree.structure, form);
  spread_factor<double, Int> spread(ranks);
  EXPECT_EQ(spread.factorise(p, tree), 0);
  std::vector<int64_t> words{p.replaced, p.positive, p.negative};
  words.insert(words.end(), p.factor.row_pivots.begin(), p.factor.row_pivots.end());
  words.insert(words.end(), p.factor.col_pivots.begin(), p.factor.col_pivots.end());
  std::array<std::vector<double>, 2> forward;
  // The flag doubles as the index into forward. Each kind of solve starts from a fresh system,
  // because solve overwrites what it is given.
  for (const bool with_marks : {false, true}) {
    forward[with_marks] = spread.system(p, 1).first;
    spread.solve(p, tree, forward[with_marks], {.stage = 1, .with_marks = with_marks});
  }
  return std::pair(words, forward);
}

TEST(Drivers, AgreeWithOneProcessAndBetweenTheWidths) {
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const factor_form form : factor_forms<double>()) {
      for (const int leaves : {2, 8}) {
        // All ranks run both widths before any of them leaves the loop body, since a missing rank
        // would hold up the others. The continue below, unlike a return, keeps every rank in step
        // for the next case.
        const auto wide = outcome<int64_t>(ranks, form, leaves),
                   narrow = outcome<int32_t>(ranks, form, leaves);
        if (!ranks.is_root()) continue;
        const auto alone = outcome<int64_t>(communicator(), form, leaves);
        EXPECT_EQ(wide, narrow);
        EXPECT_TRUE(form.kind == factor_kind::cholesky || wide.first == alone.first)
            << "pivots and their counts";
        for (const int k : {0, 1}) EXPECT_TRUE(close(wide.second[k], alone.second[k], 1e-9));
        // Only the drivers for one column undo the interchanges.
        EXPECT_TRUE(form.kind != factor_kind::diagonal_pivots || wide.second[0] != wide.second[1]);
      }
    }
  });
}

TEST(Drivers, MarkWhatARankHasDone) {
  on_ranks(2, [](const communicator& ranks) {
    const dissected<int> tree(2, 1, 4);
    problem<double, int> p(tree.structure, {factor_kind::cholesky});
    spread_factor<double, int> spread(ranks);
    spread.factorise(p, tree);
    const tembrix::supernode_range leaf = tembrix::read_pair(tree.node_table.data(), ranks.rank());
    const tembrix::supernode_range top = tembrix::read_pair(tree.node_table.data(), 2);
    EXPECT_FALSE(leaf.empty());
    for (const int stage : {3, 1}) {
      std::vector<double> x(tree.structure.order());
      spread.solve(p, tree, x, {.stage = stage, .with_marks = true});
      // Supernodes count from 1 and the marks from 0, hence s - 1. Stage 1 leaves 0 for the
      // supernodes of a rank's own leaf and -1 elsewhere, while stage 3 leaves -1 for all.
      for (int s = 1; s <= top.last; ++s) {
        const bool own_leaf = s >= leaf.first && s <= leaf.last;
        EXPECT_EQ(spread.marks[s - 1], stage == 1 && own_leaf ? 0 : -1);
        EXPECT_TRUE(!ranks.is_root() || s >= top.first || p.factored[s - 1] == own_leaf);
      }
    }
  });
}

// One object goes through the whole chain, so each step depends on those before it. Numbers 1 and
// 2 hold factors of two matrices with one structure, and neither may overwrite the other until
// number 1 is given the second matrix. Before the larger matrix, row_index_start is released and
// set to null in one step; it is also null after a failed first factorisation in
// SurviveEachRefusedRequest.
TEST(Drivers, KeepFactorsAndCopiesThroughTheirHistory) {
  on_1_to_4_ranks([](const communicator& ranks) {
    spread_factor<double, int> spread(ranks);
    const factor_form definite{factor_kind::cholesky}, lu{factor_kind::lu};
    const dissected<int> tree(4, 1, 2);
    problem<double, int> first(tree.structure, definite),
        second(tree.structure, definite, matrix_on<double>(tree.structure, definite, 77));
    EXPECT_EQ(spread.factorise(first, tree, 1), 0);
    const void* const structure = spread.copy.row_indices;
    EXPECT_EQ(spread.factorise(second, tree, 2), 0);
    EXPECT_EQ(spread.copy.row_indices, structure) << "the structure travelled again";
    EXPECT_TRUE(spread.solves(first, tree, 1, {.number = 1}));
    EXPECT_TRUE(spread.solves(second, tree, 1, {.number = 2}));
    EXPECT_EQ(spread.factorise(second, tree, 1), 0);
    EXPECT_TRUE(spread.solves(second, tree));

    // Another cut of the same structure: all supernodes in one leaf.
    dissected<int> uncut = tree;
    uncut.leaves = 1;
    // These are pairs of first and last supernode, counted from 1. The leaf gets all of them, and
    // the pair 2, 1 is empty because its first lies after its last.
    uncut.node_table = {1, static_cast<int>(tree.structure.supernodes()), 2, 1};
    EXPECT_EQ(spread.factorise(first, uncut), 0);
    EXPECT_TRUE(spread.solves(first, uncut));

    // A new analysis, of a larger matrix; then its scaling changes.
    core::release(std::exchange(spread.copy.row_index_start, nullptr));
    const dissected<int> larger(4, 1, 3, 9);
    for (const bool scaled : {false, true}) {
      problem<double, int> third(larger.structure, lu, {.scaled = scaled});
      EXPECT_EQ(spread.factorise(third, larger), 0);
      EXPECT_TRUE(spread.solves(third, larger));
    }
  });
}

// Each pass spoils the second column of two blocks, the current one and the one five further on,
// or the last if there are fewer. For block 0 of ten these are diagonal entries 1 and 11. The
// later one may lie in another leaf, yet every rank must report the earlier.
TEST(Drivers, ReportTheFirstColumnWithoutAPivot) {
  on_1_to_4_ranks([](const communicator& ranks) {
    const factor_form form{factor_kind::cholesky};
    for (const int leaves : {1, 4}) {
      const dissected<int> tree(leaves, 2, 6);
      const int blocks = tree.structure.blocks();
      spread_factor<double, int> spread(ranks);
      for (int block = 0; block < blocks; ++block) {
        // Built anew in each pass, or the -1 of earlier passes would remain and block 0 would be
        // reported every time.
        matrix<double> a = matrix_on<double>(tree.structure, form, 1);
        for (const int bad : {block, std::min(block + 5, blocks - 1)}) a(2 * bad + 1, 2 * bad + 1) = -1;
        problem<double, int> p(tree.structure, form, a);
        EXPECT_EQ(spread.factorise(p, tree), p.unpermuted[block]);
      }
    }
  });
}

// With loads false the factorisation meets zeros and fails at the first pivot, so the error is the
// unpermuted number of the first column. Pivoting 1 shows both outcomes: scaling 0 gives error 0,
// scaling 1 gives unpermuted[0].
TEST(Drivers, FactoriseZerosWhenTheirSwitchesLoadNothing) {
  const struct {
    int pivoting, scaling;
    bool loads;
  } cases[] = {{0, -1, true}, {1, 0, true}, {1, 1, false}, {2, -1, false}};
  on_ranks(2, [&](const communicator& ranks) {
    const dissected<int> tree(2, 1, 4);
    problem<double, int> p(tree.structure, {factor_kind::cholesky});
    spread_factor<double, int> spread(ranks);
    for (const auto& c : cases) {
      auto given = spread.arguments(p, tree);
      given.pivoting = c.pivoting, given.scaling_enabled = c.scaling;
      factorise_plain(given);
      EXPECT_EQ(p.error, c.loads ? 0 : p.unpermuted[0]) << c.pivoting << ", " << c.scaling;
    }
  });
}

TEST(Drivers, TellTheirProgressAndStopOnAllRanks) {
  static int calls_left, per_cent;
  // The length counts the terminating null, so the expected text ends in one. The call that brings
  // calls_left to 0 returns 1, which asks for a stop; the counters are static because a handler
  // without captures must reach them.
  const auto before = ozr_serv_set_progress_interface([](const int32_t*, const int32_t* done,
                                                         const char* stage, int64_t length) {
    EXPECT_EQ(std::string(stage, length), std::string("Tembrix for Clusters: factorization phase") + '\0');
    per_cent = *done;
    return int32_t{--calls_left == 0};
  });
  on_1_to_4_ranks([](const communicator& ranks) {
    const dissected<int> tree(2, 2, 4);
    problem<double, int> p(tree.structure, {factor_kind::cholesky});
    spread_factor<double, int> spread(ranks);
    // Each pass gets one call further before it is stopped. If a full run makes k calls, passes 1
    // to k end with -2, and pass k + 1 leaves calls_left at 1 and completes.
    for (int stop_at = 1;; ++stop_at) {
      if (ranks.is_root()) calls_left = stop_at;
      const int error = spread.factorise(p, tree);
      // Only rank 0 sets the count, so it tells the others whether the run was stopped. All must
      // leave the loop in the same pass, or some would factorise without the rest.
      const bool stopped = ranks.value_of<int>(0, ranks.is_root() && calls_left <= 0);
      EXPECT_EQ(error, stopped ? -2 : 0);
      EXPECT_TRUE(stopped || stop_at > 1);
      if (!stopped) break;
    }
    if (ranks.is_root()) {
      EXPECT_EQ(per_cent, 100);
    }
    EXPECT_TRUE(spread.solves(p, tree));
  });
  ozr_serv_set_progress_interface(before);
}

TEST(Drivers, RefuseWhatTheyCannotDo) {
  using arguments = tembrix::cluster_factor_arguments<double, int>;
  static constexpr int64_t nothing = 0;
  void (*const spoilers[])(arguments&) = {
      [](arguments& given) { given.leaves = 3; },
      [](arguments& given) { given.leaves = 0; },
      [](arguments& given) { given.order = 0; },
      [](arguments& given) { given.handle = 12345; },
      [](arguments& given) { given.lower_length = &nothing; },
      [](arguments& given) { given.scaling_enabled = 1; },  // with blocks
  };
  on_ranks(2, [&](const communicator& ranks) {
    const dissected<int> tree(2, 2, 4), uneven(2, variable_blocks, 4);
    problem<double, int> p(tree.structure, {factor_kind::lu}), variable(uneven.structure, {factor_kind::lu});
    spread_factor<double, int> spread(ranks);
    for (const auto spoil : spoilers) {
      arguments given = spread.arguments(p, tree);
      spoil(given);
      factorise_plain(given);
      // Clears the error while reading it, so a -2 left by one spoiler cannot pass for the answer
      // to the next.
      EXPECT_EQ(std::exchange(p.error, 0), -2);
    }
    EXPECT_EQ(spread.factorise(variable, uneven), -2);
    std::vector<double> x(tree.structure.order());
    EXPECT_EQ(spread.solve(p, tree, x), -2) << "without a factor";
  });
}

TEST(Drivers, SurviveEachRefusedRequest) {
  using T = std::complex<float>;
  for (const int block : {1, variable_blocks}) {
    const dissected<int> tree(4, block, 5);
    const factor_form form{block == 1 ? factor_kind::lu : factor_kind::cholesky, block != 1};
    const input_style style{.scaled = block == 1};
    with_each_request_refused(3, [&](const communicator& ranks, const auto& starved) {
      problem<T, int> first(tree.structure, form, style), second = first;
      spread_factor<T, int> spread(ranks);
      std::vector<T> x = spread.system(first, 2).first;
      int errors[3] = {};
      const bool refused = starved([&] {
        if ((errors[0] = spread.factorise(first, tree, 1)) != 0) return;
        errors[1] = spread.factorise(second, tree, 2);
        errors[2] = spread.solve(first, tree, x);
      });
      // With one request refused, exactly one step may fail. If it is the second factorisation,
      // the solve with the first factor still runs and must return 0, or the sum would be -4.
      EXPECT_EQ(errors[0] + errors[1] + errors[2], refused ? -2 : 0);
      if (errors[0] != 0) {
        EXPECT_EQ(spread.copy.row_index_start, nullptr);
        EXPECT_EQ(spread.factorise(first, tree), 0);
      }
      EXPECT_TRUE(spread.solves(first, tree));
    });
  }
}

}  // namespace
}  // namespace ozr::test
