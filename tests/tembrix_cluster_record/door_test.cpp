// The distributed front door where the matrix stays spread over the ranks. Its measure would mend a solve
// that is nearly right, so the tests see to it that it makes no steps.
#include "platform/core/services.h"
#include "platform/core/tembrix/value_file.h"
#include "src/tembrix/record/one_based_ranges.h"
#include "src/tembrix_cluster/record/levels.h"
#include "tests/support/cluster_door.h"
#include "tests/support/failures.h"
#include "tests/support/fenced.h"
#include "tests/support/new_process.h"
#include "tests/support/record_steps.h"
#include "tests/support/supernodal.h"
#include "tests/tembrix_cluster_record/cuts.h"

namespace ozr::test {
namespace {

using namespace tembrix;
using complex = std::complex<double>;
using ozr_core::tuned_answer;

// Adds to the door what these tests need: a look at the record behind the handle, a solve that
// must do without refinement, and the stages run one by one.
template <class T, class Int = std::int64_t>
struct spread_door : cluster_door<T, Int> {
  spread_door(const communicator& ranks, const typed_matrix<T>& matrix, row_cut cut = rows_in_order,
              int distribution = OZR_TEMBRIX_X_EVERYWHERE, int base = 1)
      : cluster_door<T, Int>(ranks, matrix, distribution, cut, base) {}

  // Reads the handle's storage as the library's own handle type. It is valid only after a
  // successful analysis, since the handle is null before that.
  pds_factor_record<Int>& record() {
    return *reinterpret_cast<pds_handle<Int>*>(this->handle.data())->factor;
  }

  testing::AssertionResult solves_at_once(const typed_matrix<T>& matrix, int columns,
                                          Int phase = OZR_TEMBRIX_SOLVE) {
    // The step count is read after the solve. A wrong result is reported as such, and a good one
    // still fails if any step was made.
    const testing::AssertionResult result = this->solves(matrix, columns, phase);
    if (!result || this->control[OZR_TEMBRIX_STEPS_MADE] == 0) return result;
    return testing::AssertionFailure() << "the measure had to refine";
  }

  // What the three stages make of b, each with the result of the one before.
  std::vector<T> by_stages(std::vector<T> b) {
    for (const int phase : {OZR_TEMBRIX_FORWARD, OZR_TEMBRIX_DIAGONAL, OZR_TEMBRIX_BACKWARD}) {
      EXPECT_EQ(this->solve(b, phase), 0);
      b = this->x;
    }
    return b;
  }

  // Every fourth row, from the first on. Answers their numbers.
  std::vector<std::int64_t> mark_rows() {
    // Sets perm to 1 in the marked rows and to 0 elsewhere. For n = 10 the rows are 0, 4 and 8.
    // Tests that use the marks call this before the analysis.
    std::vector<std::int64_t> marked;
    this->perm.assign(this->n, 0);
    for (std::int64_t row = 0; row < this->n; row += 4) this->perm[row] = 1, marked.push_back(row);
    return marked;
  }
};

// Takes the given rows out of each column of length n and lays them one column behind the other,
// so k rows of two columns give 2k values.
template <class T>
std::vector<T> at_rows(const std::vector<T>& columns, std::int64_t n, const std::vector<std::int64_t>& rows) {
  std::vector<T> picked;
  for (std::size_t start = 0; start < columns.size(); start += n) {
    for (const std::int64_t row : rows) picked.push_back(columns[start + row]);
  }
  return picked;
}

// Points with one to three unknowns, so that blocks differ in size. Couplings within a point outweigh its
// diagonal where the type allows it, so that pivots move.
template <class T>
typed_matrix<T> uneven_grid(int type, int nx, int ny, int nz) {
  const auto full = typed_matrix<T>::grid(type, nx, ny, nz, 3, 3);
  // Stays -1 for an unknown that is dropped, and any entry in its row or column is then left out.
  // The others keep their order.
  std::vector<std::int64_t> number(full.order(), -1);
  std::int64_t n = 0;
  for (std::int64_t i = 0; i < full.order(); ++i) {
    // Keeps the first one, two or three unknowns of a point. Point 0 gives 0 and keeps one, point
    // 1 gives 5 % 3 = 2 and keeps three, and point 2 gives 10 % 3 = 1 and keeps two. The second
    // term shifts the pattern after each four points.
    if (i % 3 <= (i / 3 * 5 + i / 12) % 3) number[i] = n++;
  }
  typed_matrix<T> a(type, n);
  full.for_each(0, [&](std::int64_t i, std::int64_t j, T value) {
    if (number[i] >= 0 && number[j] >= 0) a.rows[number[i]][number[j]] = value;
  });
  return a;
}

// Narrow panels give every rank a part of the small separators, and short strips cut that.
struct record_road : watched_memory {
  // Held as members so that they span the whole test body. Tests that need other strips declare
  // their own setting.
  const tuned_answer narrow{"widest panel", 6}, short_strips{"strip bytes", 1000};
};
// Typed tests need a template over the build. The template adds nothing to the fixture.
template <class Build>
struct record_road_of : record_road {};
TYPED_TEST_SUITE(record_road_of, all_builds);

TYPED_TEST(record_road_of, solves_every_type_operation_and_stage_with_and_without_blocks) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  on_1_to_4_ranks([](const communicator& ranks) {
    // Steps through the cuts and the index base together, so that types and variants meet
    // different pairs. Turn 5 takes cut 1 with base 1, and turn 8 takes cut 0 with base 0.
    // Starting at the number of ranks shifts the cycle for each group size.
    int turn = ranks.size();
    for (const int type : matrix_types<T>()) {
      const auto a = uneven_grid<T>(type, 5, 4, 3);
      for (const int variant : {0, 1, 2, 3}) {
        SCOPED_TRACE(testing::Message() << "type " << type << ", variant " << variant);
        ++turn;
        spread_door<T, Int> d(ranks, a, ordered_cuts[turn % 4], OZR_TEMBRIX_X_EVERYWHERE, turn / 4 % 2);
        // Variants 1 and 3 use blocks, and 2 and 3 use the other pivoting, so the four cover each
        // pair of settings.
        d.control[OZR_TEMBRIX_BLOCKS] = variant % 2 * -80;
        d.control[OZR_TEMBRIX_PIVOTING] = variant / 2;
        EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
        // With blocks the record counts blocks instead of rows, so its dimension must be smaller.
        // Without them the two must be equal.
        EXPECT_EQ(d.record().dimension < a.order(), variant % 2);
        for (const int op : {0, 1, 2}) {
          d.control[OZR_TEMBRIX_OPERATION] = op;
          // One call solves with one column and the other with three. The stages below get 4 -
          // columns, so both counts are tried for each operation.
          const int columns = (op + turn) % 2 ? 1 : 3;
          EXPECT_TRUE(d.solves_at_once(a, columns)) << "operation " << op;
          const std::vector<T> x = random_numbers<T>(a.order() * (4 - columns), 2);
          EXPECT_TRUE(close(d.by_stages(a.times(x, op)), x, tolerance<T>(10, 10))) << "operation " << op;
        }
        // Here refinement is asked for, and exactly two steps must be reported, which also shows
        // that the count tested by solves_at_once does move.
        d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 2;
        EXPECT_TRUE(d.solves(a, 2));
        EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 2);
        // The counts of signs are compared only for the symmetric indefinite types -2 and -4.
        if (type != -2 && type != -4) continue;
        std::int64_t negative = 0;
        a.for_each(
            0, [&](std::int64_t i, std::int64_t j, T value) { negative += i == j && std::real(value) < 0; });
        // The signs of the pivots must match those of the diagonal entries, and as no pivot may be
        // zero, the positive ones are the rest.
        EXPECT_EQ(d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS], negative);
        EXPECT_EQ(d.control[OZR_TEMBRIX_POSITIVE_PIVOTS], a.order() - negative);
      }
    }
  });
}

// Each point has two unknowns with nothing on their diagonals.
TEST_F(record_road, pivots_inside_the_supernodes_and_every_rank_learns_how) {
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int type : {-4, 6, 13}) {
      auto a = typed_matrix<complex>::grid(type, 6, 6, 1, 2);
      // i ^ 1 pairs the unknowns 0 with 1, 2 with 3 and so on. With zeros on the diagonal the
      // strong coupling of 30 is the only good pivot, and it can be reached only by pivoting.
      for (std::int64_t i = 0; i < a.order(); ++i) a.set(i, i, 0), a.set(i, i ^ 1, complex(30, i % 7));
      spread_door<complex> d(ranks, a, all_on_rank_0);
      d.control[OZR_TEMBRIX_BLOCKS] = -100, d.control[OZR_TEMBRIX_PIVOTING] = 1;
      EXPECT_TRUE(d.solves_at_once(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE)) << type;
      d.control[OZR_TEMBRIX_OPERATION] = 1;
      const std::vector<complex> x = random_numbers<complex>(2 * a.order(), 2);
      EXPECT_TRUE(close(d.by_stages(a.times(x, 1)), x, 1e-13)) << type;
      // Type 13 leaves here, as the check below is for the symmetric types, whose pivots come in
      // pairs.
      if (type == 13) continue;
      const std::int64_t* const pivots = d.record().pivots[0];
      // A negative entry marks a pivot of two rows, as in LAPACK. All entries are checked on each
      // rank, so a rank that knows only its own pivots fails.
      EXPECT_TRUE(std::all_of(pivots, pivots + a.order(), [](std::int64_t pivot) { return pivot < 0; }));
    }
  });
}

// Every third unknown counts in another unit, so small pivots are as good as large ones.
TEST_F(record_road, judges_pivots_in_the_units_of_their_rows) {
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int type : {-2, 11}) {
      auto a = uneven_grid<double>(type, 5, 4, 3);
      // The units are 1, 2^30 and 2^60. Powers of two change only the exponent, so the scaling
      // itself adds no rounding.
      const auto unit = [](std::int64_t i) { return std::exp2(30 * (i % 3)); };
      for (std::int64_t i = 0; i < a.order(); ++i)
        for (auto& [j, value] : a.rows[i]) value *= unit(i) * unit(j);
      std::vector<double> x(a.order());
      // Dividing by the unit undoes the scaling of the columns, so the solution in common units is
      // 1, 2, 3 and so on.
      for (std::int64_t i = 0; i < a.order(); ++i) x[i] = (1 + i) / unit(i);
      for (const int blocks : {0, -80}) {
        spread_door<double> d(ranks, a);
        d.control[OZR_TEMBRIX_BLOCKS] = blocks;
        EXPECT_EQ(d.solve(a.times(x), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << type;
        // A threshold that ignored the units would take the small pivots for zeros and replace
        // them.
        EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0) << type;
        // Compares ratios, since the entries differ by factors of up to about 2^60 and an absolute
        // bound would say nothing about the small ones.
        for (std::int64_t i = 0; i < a.order(); ++i) EXPECT_NEAR(d.x[i] / x[i], 1, 1e-12) << type;
      }
    }
  });
}

TEST_F(record_road, every_cut_and_both_widths_give_the_same_structure_and_bits) {
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int type : {-2, 11}) {
      const auto a = typed_matrix<double>::grid(type, 24, 20, 1, 1, 9);
      // The first argument serves only to choose Int, as a lambda's template parameter is awkward
      // to name in a call.
      const auto outcome = [&]<class Int>(Int, row_cut cut) {
        spread_door<double, Int> d(ranks, a, cut);
        EXPECT_TRUE(d.solves_at_once(a, 2, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
        const pds_factor_record<Int>& r = d.record();
        // With more than one rank each must hold some values but clearly fewer than the whole
        // factor, here under 80 per cent. A single rank holds them all and is exempt.
        EXPECT_TRUE(r.l_value_count > 0 && (ranks.size() == 1 || r.l_value_count < 0.8 * r.l_value_end));
        // Puts the solution, the permutation, the owners of the supernodes and the row indices
        // into one vector, so that one exact comparison covers both structure and bits. Indices of
        // this size are exact as doubles.
        std::vector<double> all = d.x;
        for (const auto& numbers : {first(a.order(), r.perm), first(r.supernode_count, r.sn_owner),
                                    first(r.row_index_end - 1, r.row_indices)})
          all.insert(all.end(), numbers.begin(), numbers.end());
        return all;
      };
      // The reference uses 32-bit indices and the plain cut. The loop then uses 64-bit ones with
      // each cut, the plain one included, so the width is also compared on its own.
      const std::vector<double> expected = outcome(std::int32_t{}, rows_in_order);
      for (const row_cut cut : ordered_cuts) EXPECT_EQ(outcome(std::int64_t{}, cut), expected);
    }
  });
}

// Most of the factor of such a network is one dense block at the top of the tree.
TEST_F(record_road, spreads_a_network_without_good_separators) {
  const auto a = typed_matrix<double>::grid(-2, 1200, 1, 1, 1, 1200);
  constexpr std::int64_t strip_bytes = 1 << 14;
  const tuned_answer short_strips("strip bytes", strip_bytes);
  // Message level 1 below prints a report, which is caught here.
  const ozr_core::captured_output output;
  on_ranks(4, [&](const communicator& ranks) {
    spread_door<double> d(ranks, a);
    d.message_level = 1;  // notes what the ranks hold while they factorise
    EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
    const pds_factor_record<std::int64_t>& r = d.record();
    EXPECT_LT(r.l_value_count, 0.8 * r.l_value_end);
    // The difference is what the factorisation needed beyond the memory that stays with the
    // record. It must be below four strips of 16384 bytes, 65536 in all.
    EXPECT_LT(r.rank_mem_held[ranks.rank()] - r.bytes_held, 4 * strip_bytes) << "room for whole runs";
    EXPECT_TRUE(d.solves_at_once(a, 1));
  });
}

// Callers of the steps give buffers for the longest run that a rank has in a shared level, and no more.
TEST_F(record_road, sums_up_in_buffers_for_one_run) {
  // A strip of 1 MiB replaces the fixture's 1000 bytes, so that the lengths worked out below, and
  // not short strips, decide how much buffer is needed.
  const tuned_answer whole_runs("strip bytes", 1 << 20);
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int type : {2, 11}) {
      using steps = distributed_steps<double, std::int64_t>;
      const auto a = typed_matrix<double>::grid(type, 24, 20);
      spread_door<double> d(ranks, a);
      EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
      pds_factor_record<std::int64_t>& r = d.record();
      run_lengths longest;
      // Starts at level 1, above the part that a rank has to itself.
      for (int level = 1; level < r.group_pair_count; ++level) {
        // Has to exist before the shape and the tree of the record are read, and ends with each
        // round of the loop.
        const one_based_ranges shifted(r);
        const range group = tree_of(r).group(ranks.rank(), level);
        // A group of one rank shares nothing, so the loop doesn't start for it. Otherwise the runs
        // of all members count, not just this rank's own.
        for (std::int64_t rank = group.begin; group.size() > 1 && rank < group.end; ++rank)
          longest.hold(lengths_of(shape_of(r), type == 11, tree_of(r).own(rank, level)));
      }
      // The fence lies directly behind the last value, so a write past the longest run stops the
      // test instead of going unnoticed.
      const fenced<double> lower(std::vector<double>(longest.lower), fence::behind),
          upper(std::vector<double>(longest.upper), fence::behind);
      // The square of the order is ample room for the matrix values, so only the two fenced
      // buffers are tight.
      const std::int64_t entries = a.order() * a.order();
      renew_array<double>(r, r.value_storage, entries), renew_array<double>(r, r.solve_work, entries);
      // The values have to be brought in again before the steps factorise by hand.
      EXPECT_EQ(steps::copy_values(r), 0);
      r.range_work = lower.data(), r.solve_work = upper.data();
      EXPECT_EQ(steps::factorise(r), 0);
      // The buffers belong to the test and go at the end of this round, so the record must not
      // keep pointers to them.
      r.range_work = r.solve_work = nullptr;
      EXPECT_TRUE(d.solves_at_once(a, 1));
    }
  });
}

TEST_F(record_road, solves_graphs_without_a_good_separator) {
  const struct {
    const char* what;
    int n;
    // Plain function pointers suffice, as the lambdas below capture nothing. In the last graph
    // rows 0 and 1 of each 40 stand alone, while row 3 links to 2, 4 to 3 and so on up to 39.
    int (*neighbour)(int row);  // the row itself for none
  } graphs[] = {{"one row", 1, [](int row) { return row; }},
                {"diagonal", 300, [](int row) { return row; }},
                {"path", 300, [](int row) { return std::max(row - 1, 0); }},
                {"star", 300, [](int) { return 0; }},
                {"star from the end", 20, [](int) { return 19; }},
                {"pairs", 300, [](int row) { return row ^ 1; }},
                {"paths and single rows", 300, [](int row) { return row % 40 > 2 ? row - 1 : row; }}};
  on_1_to_4_ranks([&](const communicator& ranks) {
    for (const auto& [what, n, neighbour] : graphs) {
      for (const int type : {2, 11}) {
        typed_matrix<double> a(type, n);
        for (int row = 0; row < n; ++row) a.set(row, neighbour(row), 1);
        // Comes after all couplings are set, so that it takes them into account.
        a.dominate();
        for (const int blocks : {0, -60}) {
          spread_door<double> d(ranks, a);
          d.control[OZR_TEMBRIX_BLOCKS] = blocks;
          // Uses the plain check, so a refinement step doesn't fail these graphs.
          EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE))
              << what << ", " << type << ", " << blocks;
        }
      }
    }
  });
}

TEST_F(record_road, rows_that_nobody_gives_are_empty) {
  on_1_to_4_ranks([](const communicator& ranks) {
    // The rows 0, 4, ... are left out, and the matrix is singular in them.
    typed_matrix<double> a(11, 4 * ranks.size() + 1);
    for (std::int64_t row = 0; row < a.order(); ++row) a.set(row, row, row + 1);
    // Rank r gives the rows 4r + 1 to 4r + 3. With 2 ranks the order is 9, the rows 1 to 3 and 5
    // to 7 are given, and 0, 4 and 8 are missing.
    spread_door<double> d(ranks, a, [](int rank, int, std::int64_t) {
      return range{4 * rank + 1, 4 * rank + 4};
    });
    EXPECT_EQ(d.solve(a.times(std::vector<double>(a.order(), 1)), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
    // One pivot is replaced for each missing row: with 2 ranks that makes 3.
    EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], ranks.size() + 1);
    // b comes from the full matrix and is not zero in the missing rows, yet x has to be 0 there
    // and 1 in all others.
    for (std::int64_t row = 0; row < a.order(); ++row) EXPECT_EQ(d.x[row], row % 4 != 0);
  });
}

TEST_F(record_road, gives_the_schur_block_and_solves_around_it) {
  // Static, so that the callback can write it without a capture and still convert to a plain
  // function pointer.
  static int per_cent;  // as rank 0 tells
  // The callback returns 0 to let the work go on. The earlier callback is kept and put back at the
  // end of the test.
  const auto before = ozr_serv_set_progress_interface(
      [](const int32_t*, const int32_t* told, const char*, int64_t) { return per_cent = *told, 0; });
  on_1_to_4_ranks([](const communicator& ranks) {
    int turn = ranks.size();
    for (const int type : matrix_types<complex>()) {
      const auto a = uneven_grid<complex>(type, 5, 4, 2);
      for (const int variant : {0, 1, 2, 3}) {
        SCOPED_TRACE(testing::Message() << "type " << type << ", variant " << variant);
        spread_door<complex, int> d(ranks, a, ordered_cuts[++turn % 4]);
        const std::vector<std::int64_t> marked = d.mark_rows();
        // Variants 0 and 2 use mode 1, the others mode 2, and the last two add blocks.
        const std::int64_t n = a.order(), k = marked.size(), mode = 1 + variant % 2;
        d.control[OZR_TEMBRIX_SCHUR] = mode, d.control[OZR_TEMBRIX_BLOCKS] = variant / 2 * -60;
        d.control[OZR_TEMBRIX_PIVOTING] = turn / 2 % 2;
        // The Schur block comes back through x, on rank 0 only. Entries that are never written
        // stay not-a-number and fail the comparisons below.
        d.x.assign(ranks.is_root() ? k * k : 0, not_a_number<complex>());
        EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
        EXPECT_TRUE(!ranks.is_root() || per_cent == 100) << per_cent;
        // The block has to be copied out now, as the next solve overwrites d.x.
        const std::vector<complex> schur = d.x, x = random_numbers<complex>(2 * n, 3),
                                   x2 = at_rows(x, n, marked);

        // The forward stage leaves S x2 in the marked rows, and the backward one takes x2 from them.
        EXPECT_EQ(d.solve(a.times(x), OZR_TEMBRIX_FORWARD), 0);
        std::vector<complex> y = d.x, reduced(2 * k);
        // Multiplies the block, stored by rows, with both columns of x2 in one loop. With k = 3, e
        // = 14 takes entry 5 of the block, which is row 1 and column 2, times x2[5], and adds it
        // to reduced[4], row 1 of the second column. On other ranks the block is empty and nothing
        // runs.
        for (std::size_t e = 0; e < 2 * schur.size(); ++e)
          reduced[e / k] += schur[e % (k * k)] * x2[e / (k * k) * k + e % k];
        EXPECT_TRUE(!ranks.is_root() || close(at_rows(y, n, marked), reduced, 1e-11));
        // Puts the known solution of the marked rows in place of S x2, as if the reduced system
        // had been solved outside.
        for (std::int64_t e = 0; e < 2 * k; ++e) y[e / k * n + marked[e % k]] = x2[e];
        EXPECT_EQ(d.solve(y, OZR_TEMBRIX_BACKWARD), 0);
        EXPECT_TRUE(close(d.x, x, 1e-12));
        // Mode 1 ends here. Mode 2 must also solve the whole system, by stages and at once, with
        // any of the three operations.
        if (mode == 1) continue;
        d.control[OZR_TEMBRIX_OPERATION] = turn % 3;
        EXPECT_TRUE(close(d.by_stages(a.times(x, turn % 3)), x, 1e-12));
        EXPECT_TRUE(d.solves_at_once(a, 1));
      }
    }
  });
  ozr_serv_set_progress_interface(before);
}

TEST_F(record_road, solves_for_the_marked_rows) {
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int type : matrix_types<double>()) {
      const auto a = uneven_grid<double>(type, 5, 4, 2);
      const std::int64_t n = a.order();
      for (const int distribution : {1, 2, 3}) {
        spread_door<double> d(ranks, a, rows_in_order, distribution);
        const std::vector<std::int64_t> marked = d.mark_rows();
        // The partial solve is announced before the analysis. Each solve below then sets its own
        // mode.
        d.control[OZR_TEMBRIX_PARTIAL_SOLVE] = 1, d.control[OZR_TEMBRIX_BLOCKS] = distribution == 2 ? -60 : 0;
        EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
        for (const int mode : {1, 2, 3}) {
          SCOPED_TRACE(testing::Message()
                       << "type " << type << ", distribution " << distribution << ", mode " << mode);
          const std::vector<double> b = random_numbers<double>(2 * n, 4);
          // `counted` is the right-hand side that the mode should see, and `means` is 1 where its
          // answer has to be right.
          std::vector<double> counted = b, means(b.size(), 1);
          for (std::size_t e = 0; e < b.size(); ++e) {
            // Changes only unmarked rows. Mode 1 ignores b there and promises nothing for x, mode
            // 2 ignores b but gives the whole x, and mode 3 takes the whole b but gives x only in
            // the marked rows.
            if (d.perm[e % n] != 1) counted[e] *= mode == 3, means[e] = mode == 2;
          }
          // Cut to this rank's share, so that it lines up with d.x in each distribution.
          means = d.part_of_solution(means);
          // Solves in the given mode and clears the entries that have no meaning, so that two
          // results can be compared as whole vectors.
          const auto solution = [&](int partial, const std::vector<double>& rhs) {
            d.control[OZR_TEMBRIX_PARTIAL_SOLVE] = partial;
            EXPECT_EQ(d.solve(rhs), 0);
            for (std::size_t e = 0; e < means.size(); ++e) d.x[e] = means[e] ? d.x[e] : 0;
            return d.x;
          };
          // The reference is a full solve of the reduced b. The partial solve gets the untouched
          // b, so it fails if it uses a value it should ignore.
          const std::vector<double> expected = solution(0, counted);
          EXPECT_TRUE(close(solution(mode, b), expected, 1e-14));
        }
      }
    }
  });
}

// The door refines with whole vectors on rank 0, so the other ways to hold them are tried on its record.
TEST_F(record_road, refines_wherever_b_and_x_lie) {
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int type : matrix_types<complex>()) {
      const auto a = uneven_grid<complex>(type, 4, 4, 1);
      for (const int mode : {0, 1, 2, 3}) {
        SCOPED_TRACE(testing::Message() << "type " << type << ", mode " << mode);
        spread_door<complex> d(ranks, a, ordered_cuts[mode % 3], OZR_TEMBRIX_X_BY_ROWS);
        const int op = d.control[OZR_TEMBRIX_OPERATION] = (mode + ranks.size()) % 3;
        d.control[OZR_TEMBRIX_BLOCKS] = mode % 2 * -80;
        EXPECT_TRUE(d.solves_at_once(a, 2, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
        const std::vector<complex> solution = random_numbers<complex>(2 * a.order(), 5),
                                   whole_b = a.times(solution, op);
        // Taken while the door is still set to spread x by rows, so for modes 1 to 3 b is this
        // rank's rows. Changing the distribution first would cut it differently.
        std::vector<complex> b = mode == 0 ? whole_b : d.part_of_solution(whole_b), work(solution.size());
        d.control[OZR_TEMBRIX_DISTRIBUTION] = mode;
        // Now cut as the new mode holds x. The start is random and has nothing to do with the
        // solution, so the one step below has to do the whole solve.
        std::vector<complex> x = d.part_of_solution(random_numbers<complex>(solution.size(), 6));

        pds_factor_record<std::int64_t>& r = d.record();
        // The record borrows these local vectors, which bypasses the door's own way of passing
        // them.
        r.rhs = b.data(), r.solution = x.data(), r.work_vector = work.data();
        r.control[control::distributed_input] = mode;
        r.control[control::overwrite_rhs] = r.control[control::refinement_limit] = 1;
        EXPECT_EQ((distributed_steps<complex, std::int64_t>::refine(r)), 0);
        EXPECT_TRUE(close(x, d.part_of_solution(solution), 1e-13));
        // Whatever the mode, rank 0 must end up with the whole solution in the work vector.
        EXPECT_TRUE(!ranks.is_root() || close(work, solution, 1e-13));
        EXPECT_EQ(r.control[control::refinement_steps], 1);
        // The step has to leave the caller's distribution as it was.
        EXPECT_EQ(r.control[control::distributed_input], mode);
      }
    }
  });
}

TEST_F(record_road, on_disk_the_factor_has_the_same_bits) {
  for (const std::int64_t window : {1, 20'000}) {  // room for one panel, and for some
    const tuned_answer bytes("panel window bytes", window);
    on_1_to_4_ranks([&](const communicator& ranks) {
      for (const int type : matrix_types<complex>()) {
        SCOPED_TRACE(testing::Message() << "type " << type << ", window " << window);
        const auto a = uneven_grid<complex>(type, 5, 4, 3);
        spread_door<complex> in_core(ranks, a), on_disk(ranks, a);
        on_disk.control[OZR_TEMBRIX_OUT_OF_CORE] = 2;
        for (spread_door<complex>* d : {&in_core, &on_disk}) {
          // Compares with 0 and not with 1, since the types may be negative: for 1 rank and type
          // -4 the remainder is -1.
          d->control[OZR_TEMBRIX_BLOCKS] = (ranks.size() + type) % 2 != 0 ? -80 : 0;
          d->control[OZR_TEMBRIX_PIVOTING] = window == 1,
          d->control[OZR_TEMBRIX_OPERATION] = ranks.size() % 3;
          EXPECT_EQ(d->call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
          // Factorises a second time before solving, so the store is also written over an earlier
          // factor.
          EXPECT_TRUE(d->solves_at_once(a, 2, OZR_TEMBRIX_FACTORISE_SOLVE));
        }
        EXPECT_EQ(on_disk.x, in_core.x);
        const pds_factor_record<std::int64_t>&r = on_disk.record(), &kept = in_core.record();
        // Shows that the factor is really not in memory, without which equal results would prove
        // little.
        EXPECT_EQ(r.lower_values[0], nullptr);
        // Reads a whole store back through the record's services and compares with tolerance 0.
        const auto expect_bits = [&](core::factor_store store, std::int64_t count, const void* expected) {
          std::vector<complex> read(count);
          EXPECT_EQ((core::record_services<double, std::int64_t>::read(&r, store, read.data(), 0, count,
                                                                       sizeof(complex))),
                    0);
          EXPECT_TRUE(close(read, first(count, static_cast<const complex*>(expected)), 0));
        };
        expect_bits(core::factor_store::lower, r.l_value_count, kept.lower_values[0]);
        // The symmetric types without a second triangle have no upper values to compare.
        if (r.both_triangles) expect_bits(core::factor_store::upper, r.u_value_count, kept.upper_values[0]);
      }
    });
  }
}

// The door has no Schur block on disk, so its record is moved there by hand and factorised again.
TEST_F(record_road, on_disk_the_schur_block_is_the_same) {
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int type : {-2, 11}) {
      using steps = distributed_steps<double, std::int64_t>;
      const auto a = uneven_grid<double>(type, 5, 4, 2);
      spread_door<double> d(ranks, a);
      const std::size_t k = d.mark_rows().size();
      d.control[OZR_TEMBRIX_SCHUR] = 2;
      d.x.resize(k * k);
      EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
      // Keeps the block from memory and leaves zeros in its place, so the second factorisation
      // must write all of it again.
      const std::vector<double> in_core = std::exchange(d.x, std::vector<double>(k * k));

      pds_factor_record<std::int64_t>& r = d.record();
      const std::int64_t window = 6 * a.order(), entries = a.order() * a.order();
      // One allocation for three tables, each with an entry per supernode.
      std::vector<std::int64_t> tables(3 * r.supernode_count);
      std::vector<double> lower(window + entries), upper(lower);
      pds_ooc_state disk{
          window,       &tables[0],  &tables[r.supernode_count], &tables[2 * r.supernode_count],
          lower.data(), upper.data()};
      ozr_core::tembrix::value_file files[2];
      r.ooc = &disk, r.ooc_panel_area = window, r.stores[0] = &files[0], r.stores[1] = &files[1];
      r.control[control::out_of_core] = 2;
      // With the factor in memory gone, the later steps can't fall back on it.
      release_array(r, r.lower_values[0]);
      renew_array<double>(r, r.value_storage, entries), renew_array<double>(r, r.solve_work, entries);
      // The exchange above gave d.x new storage, so the record needs the new address for the
      // block.
      r.solution = d.x.data();
      EXPECT_EQ(steps::copy_values(r), 0);
      EXPECT_EQ(steps::factorise(r), 0);
      EXPECT_EQ(d.x, in_core);
      EXPECT_TRUE(d.solves_at_once(a, 2));
    }
  });
}

TEST_F(record_road, what_fails_on_one_disk_fails_everywhere) {
  const auto a = typed_matrix<double>::grid(11, 50, 50);
  const auto on_disk = [&](spread_door<double>& d) {
    d.control[OZR_TEMBRIX_OUT_OF_CORE] = 2;
    return d.call(OZR_TEMBRIX_ANALYSE_FACTORISE);
  };
  on_1_to_4_ranks([&](const communicator& ranks) {
    spread_door<double> d(ranks, a);
    EXPECT_EQ(on_disk(d), 0);
    pds_factor_record<std::int64_t>& r = d.record();
    // Only the last rank is spoilt, yet each call below must return the same error on all ranks.
    const bool spoils = ranks.rank() == ranks.size() - 1;
    // The other ranks exchange the pointer with itself, so the same line serves all and the old
    // value is always there to put back.
    void* const store = std::exchange(r.stores[1], spoils ? nullptr : r.stores[1]);
    EXPECT_EQ(d.solve(std::vector<double>(a.order(), 1)), OZR_TEMBRIX_FILE_NOT_READ);
    EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), OZR_TEMBRIX_FILE_NOT_WRITTEN);
    r.stores[1] = store;
    // A budget of 1 can't hold a panel, so this rank runs short of memory while its file is in
    // order again.
    const std::int64_t budget = std::exchange(r.ooc->budget, spoils ? 1 : r.ooc->budget);
    EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), OZR_TEMBRIX_NO_MEMORY);
    r.ooc->budget = budget;
    // With store and budget restored the same record has to work, so the failures must not have
    // damaged it.
    EXPECT_TRUE(d.solves_at_once(a, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
  });
  // Set only now, after the doors above have made their files.
  const environment_scope nowhere("TMPDIR", "/no/such/folder");
  on_ranks(2, [&](const communicator& ranks) {
    spread_door<double> d(ranks, a);
    EXPECT_EQ(on_disk(d), OZR_TEMBRIX_FILE_NOT_CREATED);
  });
}

TEST_F(record_road, a_failed_factorisation_costs_only_its_own_factor) {
  on_1_to_4_ranks([](const communicator& ranks) {
    const auto good = typed_matrix<double>::grid(2, 12, 12),
               other = typed_matrix<double>::grid(2, 12, 12, 1, 1, 0, 2);
    spread_door<double> d(ranks, other);
    d.factors_kept = 2, d.control[OZR_TEMBRIX_NAN_TEST] = 1;
    // Factor 1 belongs to `other` and isn't factorised again in this test. The last check solves
    // with it after all the failures.
    EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
    d.give(good), d.factor_number = 2;
    EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), 0);
    // Taken once both factors exist, so a failure that leaks or gives up memory shows as a
    // difference.
    const std::int64_t held = d.record().bytes_held;
    const auto fails_with = [&](int error, std::int64_t position, double diagonal) {
      auto bad = good;
      // perm turns a place in the factor's order into a row of the matrix, so the position says
      // how far the factorisation gets before it meets the bad entry.
      bad.set(d.record().perm[position], d.record().perm[position], diagonal);
      d.give(bad);
      EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), error) << "at " << position;
      EXPECT_EQ(d.record().bytes_held, held);
    };
    // A diagonal of -1 can't belong to a positive definite matrix. The places are the first, two
    // in between and the last of the 144 rows.
    for (const std::int64_t position : {0, 70, 136, 143}) fails_with(OZR_TEMBRIX_SINGULAR, position, -1);
    fails_with(OZR_TEMBRIX_NOT_A_NUMBER, 5, not_a_number<double>());
    // Only rank 0 gets a callback that asks to stop, and still all ranks must report it.
    if (ranks.is_root())
      ozr_serv_set_progress_interface([](const int32_t*, const int32_t*, const char*, int64_t) { return 1; });
    fails_with(OZR_TEMBRIX_STOPPED, 0, 100);
    // Has to be removed before the next factorisation, which would otherwise be stopped as well.
    if (ranks.is_root()) ozr_serv_set_progress_interface(nullptr);
    d.give(good);
    EXPECT_TRUE(d.solves_at_once(good, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
    d.factor_number = 1;
    EXPECT_TRUE(d.solves_at_once(other, 1));
  });
}

TEST_F(record_road, survives_each_refused_request) {
  // Each case sets one control word besides the blocks: the factor on disk, a Schur block, or
  // matching switched off.
  const struct {
    int type, blocks, position, word, ranks;
  } cases[] = {{11, -80, OZR_TEMBRIX_OUT_OF_CORE, 2, 2},
               {-2, -80, OZR_TEMBRIX_SCHUR, 2, 2},
               {2, 0, OZR_TEMBRIX_MATCHING, 0, 3}};
  for (const auto& c : cases) {
    const auto a = typed_matrix<double>::grid(c.type, 4, 3, 1, c.blocks != 0 ? 2 : 1);
    with_each_request_refused(c.ranks, [&](const communicator& ranks, const auto& starved) {
      spread_door<double> d(ranks, a);
      d.mark_rows();
      d.control[OZR_TEMBRIX_BLOCKS] = c.blocks, d.control[c.position] = c.word;
      d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 1;
      const std::vector<double> solution = random_numbers<double>(2 * a.order(), 1), b = a.times(solution);
      // The phases 11, 22 and 33 analyse, factorise and solve. After the loop `phase` names the
      // one that failed, or is 44 if all went through.
      int phase = 11, error = 0;
      std::int64_t held = 0;
      const bool refused = starved([&] {
        for (; phase <= 33 && (error = d.solve(b, phase)) == 0; phase += 11) {
          if (phase == 22) held = d.record().bytes_held;
        }
      });
      // A run may succeed even with a refused request, but if it fails it must be for want of
      // memory.
      EXPECT_TRUE(error == 0 || (refused && error == OZR_TEMBRIX_NO_MEMORY)) << error;
      // All ranks have to stop in the same phase as rank 0, or their next calls wouldn't match.
      EXPECT_EQ(ranks.value_of(0, phase), phase);
      // Only a failed analysis leaves no handle. After a later failure the record has to remain.
      EXPECT_EQ(d.handle[0] == nullptr, phase == OZR_TEMBRIX_ANALYSE);
      // A solve, whether it failed or not, must leave the record with the memory it had after the
      // factorisation.
      EXPECT_TRUE(phase < 33 || d.record().bytes_held == held);
      // Goes on from the phase that failed, without repeating the earlier ones.
      for (; phase <= 33; phase += 11) EXPECT_EQ(d.solve(b, phase), 0);
      EXPECT_TRUE(close(d.x, solution, 1e-13));
    });
  }
}

TEST_F(record_road, reports_the_memory_of_every_rank_at_message_level_1) {
  for (const int level : {0, 1, 2}) {
    const ozr_core::captured_output output;
    on_ranks(2, [&](const communicator& ranks) {
      spread_door<double> d(ranks, typed_matrix<double>::grid(2, 6, 6));
      d.message_level = level;
      EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
      // Only rank 0 looks at the output.
      if (!ranks.is_root()) return;
      EXPECT_EQ(output.text().empty(), level == 0);
      // The line for rank 1 must appear at level 1 and at neither 0 nor 2, though level 2 does
      // print something.
      EXPECT_EQ(output.text().find("Memory allocated on phase  22 on Rank # 1\t0.0") != std::string::npos,
                level == 1);
    });
  }
}

}  // namespace
}  // namespace ozr::test
