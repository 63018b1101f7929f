// The distributed front door. What it shares with the door of one process is tested there.
#include "platform/core/services.h"
#include "tests/support/cluster_door.h"
#include "tests/support/supernodal.h"

namespace ozr::test {
namespace {

using std::int64_t;
using tembrix::communicator;
using plain_door = cluster_door<double, int64_t>;

constexpr row_cut all_cuts[] = {rows_in_order, rows_reversed, none_on_rank_0, rows_overlapping,
                                all_rows_everywhere};

// An empty fixture, which gives the typed test below its element and index types.
template <class Build>
class Door : public testing::Test {};
TYPED_TEST_SUITE(Door, all_builds);

TYPED_TEST(Door, SolvesEveryTypeWithEveryFormOfBlocks) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  on_1_to_4_ranks([](const communicator& ranks) {
    // Starting from the number of ranks shifts the choices below, so groups of different sizes
    // meet different combinations.
    int turn = ranks.size();
    for (const int type : matrix_types<T>()) {
      const auto a = typed_matrix<T>::grid(type, 5, 4, 3, 2, 4);
      for (const int blocks : {0, 2, -80}) {
        ++turn;
        SCOPED_TRACE(testing::Message() << "type " << type << ", blocks " << blocks << ", turn " << turn);
        // One counter picks the distribution, the cut and a further switch. As 4 and 5 have no
        // common divisor, any 20 turns in a row pair each distribution with each cut.
        cluster_door<T, Int> d(ranks, a, turn % 4, all_cuts[turn % 5], turn / 2 % 2, std::max(blocks, 1));
        d.control[OZR_TEMBRIX_BLOCKS] = blocks;
        d.control[OZR_TEMBRIX_PIVOTING] = turn % 2;
        EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
        EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0) << "refinement hides a wrong solve";
        d.control[OZR_TEMBRIX_OPERATION] = 1 + turn / 4 % 2;
        EXPECT_TRUE(d.solves(a, 5));
        EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0);
        // The signs of the pivots are checked for these two types alone: a third, rounded down,
        // must be negative, and both counts together make up the order.
        if (type != -2 && type != -4) continue;
        EXPECT_EQ(d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS], a.order() / 3);
        EXPECT_EQ(d.control[OZR_TEMBRIX_POSITIVE_PIVOTS], a.order() - a.order() / 3);
      }
    }
  });
}

TEST(Door, TakesEveryCutInEveryDistribution) {
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int edge : {1, 7}) {  // also fewer rows than ranks
      const auto a = typed_matrix<double>::grid(11, edge, 2 * edge);
      for (int distribution = 0; distribution < 4; ++distribution) {
        for (const row_cut cut : all_cuts) {
          plain_door d(ranks, a, distribution, cut);
          // Overwriting is tried with distributions 0 and 2 only. With distribution 3 it is a
          // wrong call, as the test of refusals below shows.
          d.control[OZR_TEMBRIX_OVERWRITE_B] = distribution % 2 == 0 && cut != rows_in_order;
          // The analysis has to manage without the values. Then the values return and the index
          // arrays go, so the factorisation must work from what the analysis kept.
          const std::vector<double> values = std::exchange(d.a, {});
          EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE), 0);
          d.a = values, d.ia = {}, d.ja = {};
          EXPECT_TRUE(d.solves(a, 2, OZR_TEMBRIX_FACTORISE_SOLVE)) << "distribution " << distribution;
        }
      }
    }
  });
}

TEST(Door, SolvesOnOneProcessWithoutMessagePassing) {
  const communicator alone;
  const auto a = typed_matrix<double>::grid(2, 9, 9);
  plain_door d(alone, a, OZR_TEMBRIX_ALL_ON_RANK_0);
  EXPECT_EQ(d.communicator, OZR_TEMBRIX_ALONE);
  EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
  // Nobody answers for this handle, so the call must be refused even though the handle already
  // holds a good factor.
  d.communicator = 12345;
  EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), OZR_TEMBRIX_WRONG_CALL);
}

// Their pivots differ, so each number needs its own on every rank.
TEST(Door, KeepsFactorsSideBySideAndSolvesInStages) {
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int type : {-4, 13}) {
      using T = std::complex<double>;
      typed_matrix<T> matrices[] = {typed_matrix<T>::grid(type, 9, 8),
                                    typed_matrix<T>::grid(type, 9, 8, 1, 1, 0, 2)};
      cluster_door<T, int> d(ranks, matrices[0], OZR_TEMBRIX_X_EVERYWHERE, rows_reversed);
      // Room for two factors is asked for before the analysis; both are then made from this one
      // analysis.
      d.factors_kept = 2;
      EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
      d.give(matrices[1]);
      // The second factor is made with the other pivoting setting, so a solve that mixed up the
      // two would have the wrong pivots.
      d.factor_number = 2, d.control[OZR_TEMBRIX_PIVOTING] = 1;
      EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), 0);
      for (const int number : {1, 2}) {
        d.factor_number = number, d.control[OZR_TEMBRIX_OPERATION] = number;
        const std::vector<T> solution = random_numbers<T>(2 * d.rows(), 1);
        // The right side is made with the same operation that the door is told to solve with: 1
        // for the first factor, 2 for the second.
        d.x = matrices[number - 1].times(solution, number);
        // Each stage takes the x of the stage before as its right side, so their order can't
        // change. The copy keeps the input apart from the x that the call writes.
        for (const int phase : {OZR_TEMBRIX_FORWARD, OZR_TEMBRIX_DIAGONAL, OZR_TEMBRIX_BACKWARD})
          EXPECT_EQ(d.solve(std::vector<T>(d.x), phase), 0);
        EXPECT_TRUE(close(d.x, solution, 1e-12));
      }
      // The same handle takes a matrix of another size, which works because the call starts again
      // with an analysis.
      const auto larger = typed_matrix<T>::grid(type, 9, 8, 3);
      d.give(larger);
      EXPECT_TRUE(d.solves(larger, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
    }
  });
}

// The rows are turned round by five and scaled apart, so that no pivot is of use without the matching.
TEST(Door, MatchesAndScalesOnRank0) {
  on_1_to_4_ranks([](const communicator& ranks) {
    auto a = typed_matrix<double>::grid(11, 12, 12);
    // Row i now holds what was row i + 5, so the large entries leave the diagonal. The factors
    // that follow run from 1 to 64, repeating every seven rows.
    std::ranges::rotate(a.rows, a.rows.begin() + 5);
    for (int64_t i = 0; i < a.order(); ++i)
      for (auto& [column, value] : a.rows[i]) value *= 1 << (i % 7);
    plain_door d(ranks, a, OZR_TEMBRIX_X_BY_ROWS, ranks.size() % 2 ? rows_overlapping : rows_in_order);
    d.control[OZR_TEMBRIX_MATCHING] = 1;
    for (const int op : {0, 2}) {
      d.control[OZR_TEMBRIX_OPERATION] = op;
      EXPECT_TRUE(d.solves(a, 2, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE, 1000));
      // Neither count can be negative, so a sum of zero means that no pivot was replaced and no
      // refinement helped.
      EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS] + d.control[OZR_TEMBRIX_STEPS_MADE], 0);
    }
  });
}

TEST(Door, RefinesAndMeasuresOnAllRanks) {
  on_1_to_4_ranks([](const communicator& ranks) {
    auto a = typed_matrix<double>::grid(11, 8, 8);
    plain_door d(ranks, a, OZR_TEMBRIX_X_BY_ROWS, rows_overlapping);
    d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 2;
    EXPECT_TRUE(d.solves(a, 3, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
    EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 2);

    // A row of zeros: its pivot is replaced, and no x solves the system.
    for (auto& [column, value] : a.rows[20]) value = 0;
    d.give(a);
    // No steps are asked for, yet the door must make at least one of its own accord once a pivot
    // has been replaced.
    d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 0;
    EXPECT_EQ(d.solve(std::vector<double>(d.rows(), 1), OZR_TEMBRIX_FACTORISE_SOLVE),
              OZR_TEMBRIX_NOT_ACCURATE);
    EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 1);
    EXPECT_GE(d.control[OZR_TEMBRIX_STEPS_MADE], 1);
    // Even without a solution, x must not fill up with infinities or NaN.
    EXPECT_TRUE(std::ranges::all_of(d.x, [](double value) { return std::isfinite(value); }));
    // A single stage has to give the warning too, since it uses the same factor with its replaced
    // pivot.
    EXPECT_EQ(d.call(OZR_TEMBRIX_FORWARD), OZR_TEMBRIX_NOT_ACCURATE);
  });
}

// A heavy chain hangs from its first link. Rounding could hold it, too, if it had changed the springs of all ranks alike, as it has
// in a chain of equal ones that hangs nowhere.
TEST(Door, TellsOnAllRanksWhatRoundingHolds) {
  on_1_to_4_ranks([](const communicator& ranks) {
    constexpr int links = 1600;
    const std::vector<float> random = random_numbers<float>(links, 1);
    for (const bool hangs : {true, false}) {
      // The spring between links i - 1 and i. Number 0 ties the chain to its support and is 0 if
      // it hangs nowhere; number `links` is 0 for the free end.
      const auto stiffness = [&](int i) { return i == links ? 0 : hangs ? 2. + random[i] : i > 0 ? 1.3 : 0; };
      typed_matrix<float> chain(-2, links);
      for (int i = 0; i < links; ++i) {
        // Each diagonal entry is the sum of the springs on both sides. In the free chain that is
        // 2.6 inside and 1.3 at the ends, so each row adds up to zero apart from rounding, and the
        // matrix is singular in all but rounding.
        chain.set(i, i, static_cast<float>(stiffness(i) + stiffness(i + 1)));
        // Just the entry above the diagonal is set, as the matrix is symmetric.
        if (i > 0) chain.set(i - 1, i, static_cast<float>(-stiffness(i)));
      }
      cluster_door<float, int> d(ranks, chain, OZR_TEMBRIX_X_BY_ROWS, rows_in_order);
      EXPECT_EQ(d.solve(std::vector<float>(d.rows(), 1), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE),
                hangs ? 0 : OZR_TEMBRIX_NOT_ACCURATE);
    }
  });
}

TEST(Door, GivesAllRanksTheErrorOfAFactorisation) {
  on_1_to_4_ranks([](const communicator& ranks) {
    const auto good = typed_matrix<double>::grid(2, 12, 12);
    plain_door d(ranks, good, OZR_TEMBRIX_X_ON_RANK_0, rows_overlapping);
    d.control[OZR_TEMBRIX_NAN_TEST] = 1;
    EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE), 0);
    // Changes one value and not the pattern, so the analysis made before still holds. The good
    // matrix is given back at the end, so that each failure starts from the same state.
    const auto fails_with = [&](int error, int64_t row, double diagonal) {
      auto bad = good;
      bad.set(row, row, diagonal);
      d.give(bad);
      EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), error);
      EXPECT_EQ(d.solve(std::vector<double>(d.rows())), OZR_TEMBRIX_WRONG_CALL) << "no factor is left";
      d.give(good);
    };
    // The grid has 144 rows, so these are the first, one in the middle and the last. A negative
    // diagonal entry can't occur in a positive definite matrix, and all ranks must report it
    // wherever it turns up.
    for (const int64_t row : {0, 77, 143}) fails_with(OZR_TEMBRIX_SINGULAR, row, -1);
    fails_with(OZR_TEMBRIX_NOT_A_NUMBER, 143, not_a_number<double>());
    // The root alone asks to stop, and the other ranks must still return the same error.
    if (ranks.is_root())
      ozr_serv_set_progress_interface([](const int32_t*, const int32_t*, const char*, int64_t) { return 1; });
    // A diagonal of 100 does no harm to the factorisation, so the request to stop is the one
    // reason to fail.
    fails_with(OZR_TEMBRIX_STOPPED, 0, 100);
    // Must be taken back before the last solve, which would be stopped as well.
    if (ranks.is_root()) ozr_serv_set_progress_interface(nullptr);
    EXPECT_TRUE(d.solves(good, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
  });
}

TEST(Door, PrintsItsFiguresOnRank0) {
  for (const row_cut cut : {rows_in_order, rows_reversed}) {  // two roads
    // Stands outside the ranks' function, so it collects what both ranks print.
    const ozr_core::captured_output output;
    on_ranks(2, [&](const communicator& ranks) {
      const auto a = typed_matrix<double>::grid(2, 6, 6);
      plain_door d(ranks, a, 1, cut);
      d.message_level = 1;
      EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
      if (!ranks.is_root()) return;
      const std::string text = output.text();
      // A 6 x 6 grid has 36 points and 60 links between neighbours. With one triangle stored, that
      // makes 36 + 60 = 96 entries.
      for (const std::string line :
           {"Unknowns                               : 36\n", "Entries of the matrix                  : 96\n",
            "Supernodes   ", "Pivots replaced                        : 0\n", "Backward error  "}) {
        const std::size_t at = text.find(line);
        EXPECT_NE(at, std::string::npos) << line << text;
        // A line that appears twice would mean that the other rank prints too.
        EXPECT_EQ(text.find(line, at + 1), std::string::npos) << line << text;
      }
    });
  }
}

TEST(Door, RefusesAWrongCallOfAnyRankAndChangesNothing) {
  const struct {
    const char* what;
    int phase;
    // False for mistakes that rank 1 makes alone; the others then have correct arguments and must
    // refuse all the same.
    bool on_all_ranks;
    void (*spoil)(plain_door&);
  } cases[] = {
      {"a distribution that there isn't", 33, true, [](plain_door& d) { d.control[39] = 4; }},
      {"b overwritten by a whole x", 33, true, [](plain_door& d) { d.control[5] = 1, d.control[39] = 3; }},
      {"a file with rows out of order", 11, true, [](plain_door& d) { d.control[59] = 2; }},
      {"marks with rows out of order", 11, true,
       [](plain_door& d) { d.control[35] = 1, d.perm.assign(d.n, 1); }},
      {"a row before the matrix", 11, false, [](plain_door& d) { d.control[40] = 0; }},
      {"a row behind the matrix", 33, false, [](plain_door& d) { d.control[41] = d.n + 1; }},
      {"a column below the diagonal", 13, false, [](plain_door& d) { d.ja.back() = 1; }},
      {"no values", 22, false, [](plain_door& d) { d.a = {}; }},
      {"no b", 33, false, [](plain_door& d) { d.b = {}; }},
      {"no x", 23, false, [](plain_door& d) { d.x = {}; }},
  };
  on_ranks(3, [&](const communicator& ranks) {
    const auto a = typed_matrix<double>::grid(-2, 6, 6);
    // The reversed rows matter to the cases above that are wrong just because rows are out of
    // order.
    plain_door d(ranks, a, OZR_TEMBRIX_X_BY_ROWS, rows_reversed);
    EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
    // Saved after a successful call, so that each case starts from settings known to work.
    const auto control = d.control;
    for (const auto& c : cases) {
      if (c.on_all_ranks || ranks.rank() == 1) c.spoil(d);
      EXPECT_EQ(d.call(c.phase), OZR_TEMBRIX_WRONG_CALL) << c.what;
      d.control = control;
      d.give(a);
      // Solves without a new analysis or factorisation, so this passes only if the refused call
      // left the factors alone.
      EXPECT_TRUE(d.solves(a)) << "after " << c.what;
    }
  });
}

TEST(Door, TellsOnceWhyACallIsRefused) {
  const struct {
    int teller;
    void (*spoil)(plain_door&, int rank);
    // The whole output must equal this line. In the second case ranks 1 and 2 both lack their
    // values, and the lower one alone speaks.
    const char* line;
  } cases[] = {
      {0, [](plain_door& d, int) { d.a = {}; }, "Error: a is null\n"},
      {1, [](plain_door& d, int rank) { d.a.resize(rank > 0 ? 0 : d.a.size()); },
       "Error on rank 1: a is null\n"},
      {0, [](plain_door& d, int rank) { d.message_level = rank == 0; },
       "Error: the ranks' arguments differ\n"},
  };
  for (const auto& c : cases) {
    const ozr_core::captured_output output;
    on_ranks(3, [&](const communicator& ranks) {
      // The message level is set before the case spoils the door, since the last case changes it
      // on two of the three ranks.
      plain_door d(ranks, typed_matrix<double>::grid(2, 6, 6), OZR_TEMBRIX_X_BY_ROWS);
      d.message_level = 1;
      c.spoil(d, ranks.rank());
      EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), OZR_TEMBRIX_WRONG_CALL);
      // Waits until all ranks are through with the call, so that a second message would already be
      // in the output when it is compared.
      ranks.barrier();
      if (ranks.rank() != c.teller) return;
      EXPECT_EQ(output.text(), c.line);
    });
  }
}

TEST(Door, RefusesCallsOfWhichTheRanksDiffer) {
  // Pointers to members let one loop alter each scalar argument in turn.
  constexpr int64_t plain_door::*scalars[] = {&plain_door::factors_kept, &plain_door::factor_number,
                                              &plain_door::type,         &plain_door::n,
                                              &plain_door::nrhs,         &plain_door::message_level};
  constexpr int positions[] = {5, 7, 11, 12, 20, 26, 27, 30, 34, 35, 36, 38, 39, 59};
  on_ranks(3, [&](const communicator& ranks) {
    const auto a = typed_matrix<double>::grid(11, 6, 6);
    plain_door d(ranks, a, OZR_TEMBRIX_X_BY_ROWS);
    EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
    // Rank 1 alone gets another value: 0 becomes 2, and anything else goes down by one, so 1
    // becomes 0. The word is put back afterwards, so the next case differs in just its own word.
    const auto refused = [&](int64_t& word, int64_t phase) {
      const int64_t kept = word;
      if (ranks.rank() == 1) word = kept == 0 ? 2 : kept - 1;
      EXPECT_EQ(d.call(phase), OZR_TEMBRIX_WRONG_CALL);
      word = kept;
    };
    for (int64_t phase : {11, 33}) {
      for (const auto scalar : scalars) refused(d.*scalar, phase);
      for (const int position : positions) refused(d.control[position], phase);
      // The phase itself may differ as well: rank 1 asks for 22, while the others ask for 11 or
      // 33.
      EXPECT_EQ(d.call(ranks.rank() == 1 ? 22 : phase), OZR_TEMBRIX_WRONG_CALL);
      EXPECT_TRUE(d.solves(a));
    }
  });
}

TEST(Door, ReleasesOneRankWithoutTheOthers) {
  on_ranks(3, [](const communicator& ranks) {
    const auto a = typed_matrix<double>::grid(2, 6, 6);
    for (const row_cut cut : {rows_in_order, rows_reversed}) {
      plain_door d(ranks, a, OZR_TEMBRIX_X_BY_ROWS, cut);
      EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
      // Rank 1 releases its share while the others make no call, so a release that waited for them
      // would never return.
      EXPECT_EQ(ranks.rank() == 1 ? d.call(OZR_TEMBRIX_RELEASE) : 0, 0);
      // Ranks 0 and 2 still have their shares, but all three must refuse, since a solve needs
      // every share.
      EXPECT_EQ(d.solve(std::vector<double>(d.rows())), OZR_TEMBRIX_WRONG_CALL);
      // An analysis by all ranks starts afresh, whether or not a rank still held something.
      EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
    }
  });
}

TEST(Door, KeepsApartFromTheCallersMessages) {
  on_1_to_4_ranks([](const communicator& ranks) {
    const auto a = typed_matrix<double>::grid(-2, 8, 8);
    for (int distribution = 0; distribution < 4; ++distribution) {
      for (const row_cut cut : {rows_in_order, rows_overlapping}) {
        // The door is created, used and solved again while the caller's own messages are under
        // way, so neither side may pick up what belongs to the other.
        amid_messages(ranks, [&] {
          plain_door d(ranks, a, distribution, cut);
          EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
          EXPECT_TRUE(d.solves(a, 3));
        });
      }
    }
  });
}

TEST(Door, ReportsEachLostMessage) {
  constexpr struct {
    int type, blocks, distribution;
    row_cut cut;
  } cases[] = {{-2, 0, OZR_TEMBRIX_ALL_ON_RANK_0, rows_in_order},
               {-2, 0, OZR_TEMBRIX_X_ON_RANK_0, rows_in_order},
               {-2, 0, OZR_TEMBRIX_X_BY_ROWS, rows_overlapping},
               {-2, -80, OZR_TEMBRIX_X_EVERYWHERE, rows_in_order},
               {11, 0, OZR_TEMBRIX_X_BY_ROWS, rows_in_order},
               {11, -80, OZR_TEMBRIX_X_EVERYWHERE, rows_overlapping}};
  on_ranks(2, [&](const communicator& ranks) {
    for (const auto& c : cases) {
      const auto a = typed_matrix<double>::grid(c.type, 6, 3, 1, 2);
      plain_door d(ranks, a, c.distribution, c.cut);
      d.control[OZR_TEMBRIX_BLOCKS] = c.blocks;
      for (const int victim : {0, 1}) {
        bool lost = true;
        // Loses the victim's first message, then its second, and so on, until a run ends before
        // the chosen message is reached.
        for (int message = 1; lost; ++message) {
          SCOPED_TRACE(testing::Message()
                       << "case " << &c - cases << ", message " << message << " of rank " << victim);
          {
            // Rank numbers decide who loses a message; the other rank gets 0. The block ends the
            // loss before the ranks exchange anything of the test's own.
            const ozr_core::message_loss loss(ranks.rank() == victim ? message : 0);
            const std::vector<double> solution = random_numbers<double>(a.order(), message);
            const int64_t error = d.solve(a.times(solution), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE);
            // A lost message may end in an error or still leave a right answer. A wrong x without
            // an error is what this rules out.
            EXPECT_TRUE(error == OZR_TEMBRIX_NO_MEMORY ||
                        (error == 0 && close(d.x, d.part_of_solution(solution), 1e-12)))
                << "error " << error;
            lost = loss.happened();
          }
          // The victim alone knows whether a message was lost. It tells the other rank, so that
          // both make the same number of rounds.
          lost = ranks.value_of<int>(victim, lost);
        }
        // Without a loss the same door must work again, whatever the failed calls left behind.
        EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
      }
    }
  });
}

TEST(Door, SurvivesEachRefusedRequest) {
  const auto a = typed_matrix<double>::grid(11, 4, 3);
  with_each_request_refused(2, [&](const communicator& ranks, const auto& starved) {
    plain_door d(ranks, a, OZR_TEMBRIX_X_BY_ROWS, rows_overlapping);
    d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 1;
    const std::vector<double> solution = random_numbers<double>(a.order(), 1), b = a.times(solution);
    // Phases 11, 22 and 33 run one by one, and the loop stops at the one that fails. If all
    // succeed, `phase` ends at 44.
    int phase = 11, error = 0;
    const bool refused = starved([&] {
      while (phase <= 33 && (error = d.solve(b, phase)) == 0) phase += 11;
    });
    // A refusal need not lead to an error, but an error without a refusal is wrong, and so is any
    // other error than lack of memory.
    EXPECT_TRUE(error == 0 || (refused && error == OZR_TEMBRIX_NO_MEMORY)) << error;
    // All ranks must have stopped at the same phase as rank 0, or their next calls wouldn't match.
    EXPECT_EQ(ranks.value_of(0, phase), phase);
    // A failed analysis must leave no handle behind, while a failure in a later phase must keep
    // it.
    EXPECT_EQ(d.handle[0] == nullptr, phase == OZR_TEMBRIX_ANALYSE);
    // Goes on from the phase that failed, without repeating earlier ones, so their results must
    // have survived. After 44 there is nothing left to do, and x is checked either way.
    for (; phase <= 33; phase += 11) EXPECT_EQ(d.solve(b, phase), 0);
    EXPECT_TRUE(close(d.x, d.part_of_solution(solution), 1e-13));
  });
}

}  // namespace
}  // namespace ozr::test
