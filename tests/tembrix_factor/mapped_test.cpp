/*
 * Runs the factorisation that is led by an elimination tree and by ranges of supernodes, and
 * partly holds it against the one by queue. The tests start from tree_problem, a small matrix
 * whose tree is written out by hand. Its mapped() adds the tree, the ranges and the total work to
 * the problem's arguments, launch_mapped runs on them, and the results land in the vectors and
 * counters of the problem itself. So the problem must outlive the run, and its data must be set
 * before it.
 */
#include "platform/core/services.h"
#include "tests/support/failures.h"
#include "tests/tembrix_factor/launchers.h"
#include "tests/tembrix_factor/problem.h"

extern "C" decltype(ozr_serv_set_progress_interface) core_ozr_serv_set_progress_interface;

namespace ozr::test {
namespace {

// Four subtrees in postorder. Two leaves (1-2, 3) lie under 4, two (5, 6-8) under 9, and 10 is the root.
template <class T, class Int>
struct tree_problem : problem<T, Int> {
  // The parent of a supernode is the one that owns the first row listed below it. Supernode s
  // holds block columns 2s - 1 and 2s, so 6, which lists 15 first, goes to 8. Changed row lists
  // need changed parents; 0 marks the root. The ranges read as pairs: 1-4, 5-9, then 10 alone.
  std::vector<Int> parent{2, 4, 4, 10, 9, 8, 8, 9, 10, 0}, ranges{1, 4, 5, 9, 10, 10, 10, 10};

  explicit tree_problem(factor_form form, int block = 1)
      : problem<T, Int>(supernodal_structure<Int>(
                            std::vector<int>(10, 2),
                            {{3, 7}, {8}, {7, 20}, {19}, {17}, {15, 18}, {16}, {17, 19}, {20}, {}}, block),
                        form, {.by_rows = true}) {}

  tembrix::factor_arguments<T, Int> mapped(std::int64_t groups = 2) {
    auto given = this->arguments();
    given.supernode_parent = parent.data();
    given.group_ranges = ranges.data();
    given.group_count = groups;
    // Pointers count from 1, so the last one less 1 is the number of blocks stored.
    given.total_work = this->structure().lower_pointer.back() - 1;
    return given;
  }
};
using plain_tree = tree_problem<double, std::int64_t>;
using numbers = std::vector<std::int64_t>;

template <class Build>
class Mapped : public testing::Test {};
TYPED_TEST_SUITE(Mapped, all_builds);

TYPED_TEST(Mapped, GivesTheFactorOfTheQueue) {
  using T = typename TypeParam::element;
  for (const factor_form form : factor_forms<T>()) {
    for (const int block : block_forms) {
      if (form.kind == factor_kind::lu && block == variable_blocks) continue;
      SCOPED_TRACE(describe(form, block));
      // The copy is made before either run, so both start from the same values and untouched
      // results.
      tree_problem<T, typename TypeParam::integer> queued(form, block), mapped = queued;
      launch_queue(queued.arguments());
      launch_mapped(mapped.mapped());
      EXPECT_TRUE(mapped.is_factorised());
      EXPECT_TRUE(mapped.has_the_bits_of(queued.factor));
      EXPECT_EQ(std::tie(mapped.replaced, mapped.positive, mapped.negative, mapped.factored),
                std::tie(queued.replaced, queued.positive, queued.negative, queued.factored));
    }
  }
}

// A negative entry marks a supernode without a child inside its range; the others follow once
// their last child there is done. In the range 1-10 the leaves 1, 3, 5, 6, 7 come first, then 2
// (after 1), 8 (after 7), 4, 9 and 10. In a range of its own 10 turns negative, since 4 and 9 lie
// outside. Pairs such as 2, 1 are empty.
TEST(Mapped, OrdersEveryRangeFromItsLeaves) {
  const struct {
    std::int64_t groups;
    numbers ranges, schedule;
  } cases[] = {
      {1, {1, 10, 2, 1}, {-1, -3, -5, -6, -7, 2, 8, 4, 9, 10}},
      {2, {1, 4, 5, 9, 10, 10, 10, 10}, {-1, -3, 2, 4, -5, -6, -7, 8, 9, -10}},
      {2, {7, 3, 1, 4, 5, 10, 5, 10}, {-1, -3, 2, 4, -5, -6, -7, 8, 9, 10}},
      // The halves are 1-3 and 5-8, and the range above them runs across the second.
      {5, {1, 2, 3, 3, 2, 1, 5, 5, 6, 8, 4, 10}, {-1, -3, 2, -4, -5, -6, -7, 8, 9, 10}},
  };
  for (const auto& [groups, ranges, schedule] : cases) {
    plain_tree p({factor_kind::lu});
    p.ranges = ranges;
    launch_mapped(p.mapped(groups));
    EXPECT_TRUE(p.is_factorised());
    EXPECT_EQ(p.schedule, schedule);
  }
  plain_tree p({factor_kind::lu});
  launch_mapped(p.mapped(0));
  EXPECT_EQ(p.error, -1);
}

TEST(Mapped, TheFirstFailureEndsTheWork) {
  plain_tree p({factor_kind::cholesky});
  // The first entry of a column is its diagonal one in a Cholesky input. Column 6 lies in
  // supernode 3 and column 10 in 5, in different ranges; the first is reported, and its range 1-4
  // is marked to the end.
  for (const int column : {6, 10}) p.values[p.entry_value[p.entry_start[column - 1] - 1] - 1] = -1;
  launch_mapped(p.mapped());
  EXPECT_EQ(p.error, p.unpermuted[5]);
  EXPECT_EQ(p.factored, (numbers{1, 1, 1, 1, 0, 0, 0, 0, 0, 0}));
}

TEST(Mapped, TakesValuesThatLieInTheFactor) {
  plain_tree p({factor_kind::cholesky});
  for (std::int64_t s = 1; s <= 10; ++s) {
    const auto panel = p.factor.view().panel(s);
    for (std::int64_t j = 0; j < panel.width; ++j)
      panel.for_each_row(0, panel.listed, [&](auto i, auto row) {
        panel.diagonal[i + j * panel.height] = p.a(row, panel.first_row + j);
      });
  }
  auto given = p.mapped();
  given.entry_start = nullptr;
  launch_mapped(given);
  EXPECT_TRUE(p.is_factorised());
}

TEST(Mapped, ReportsProgressAndStopsWhenAsked) {
  // Static, because a lambda without captures, which a plain function pointer needs, can't reach
  // locals.
  static numbers heard;
  static std::int32_t limit;
  const auto previous =
      core_ozr_serv_set_progress_interface([](const std::int32_t*, const std::int32_t* per_cent,
                                              const char* stage, std::int64_t length) -> std::int32_t {
        // The text has 28 characters; the length counts the closing zero too.
        EXPECT_EQ(std::string(stage, length), std::string("Tembrix: factorization phase", 29));
        heard.push_back(*per_cent);
        return *per_cent > limit;
      });
  const auto run = [](std::int32_t stop_above, std::int64_t message_level, std::int64_t work_factor) {
    heard.clear(), limit = stop_above;
    plain_tree p({factor_kind::cholesky});
    auto given = p.mapped();
    given.message_level = message_level, given.total_work *= work_factor;
    const ozr_core::captured_output output;
    launch_mapped(given);
    return std::pair(p.error, std::ranges::count(output.text(), '\n'));
  };
  using outcome = std::pair<std::int64_t, std::ptrdiff_t>;  // the error word and the printed lines
  EXPECT_EQ(run(100, 0, 1), outcome(0, 0));
  ASSERT_EQ(heard.size(), 10u);
  EXPECT_TRUE(std::ranges::is_sorted(heard) && heard.back() == 100);
  // Counted before the next run, which clears heard.
  const auto tens = std::ranges::count_if(heard, [](auto per_cent) { return per_cent % 10 == 0; });
  EXPECT_EQ(run(100, 1, 1), outcome(0, 2 + tens));
  EXPECT_EQ(run(100, 1, 1000), outcome(0, 2)) << "only a growing percentage is printed";
  EXPECT_EQ(run(100, 0, 0), outcome(0, 0)) << "no work to divide by";
  // The first percentage is already above 0, so a single call ends the run.
  EXPECT_EQ(run(0, 0, 1), outcome(-13, 0));
  EXPECT_EQ(heard.size(), 1u);
  core_ozr_serv_set_progress_interface(previous);
}

TEST(Mapped, ARefusedAllocationWritesOnlyTheErrorWord) {
  for_each_refused_allocation([] {
    plain_tree p({factor_kind::cholesky});
    launch_mapped(p.mapped());
    EXPECT_TRUE(p.error == -2 || p.is_factorised());
    if (p.error != -2) return;
    // 9 and -7 are the start values from the problem. Entry 0 isn't looked at, as it carries the
    // input style.
    EXPECT_EQ(p.factored[1], 9);
    EXPECT_EQ(p.replaced, -7);
  });
}

}  // namespace
}  // namespace ozr::test
