/*
 * Checks what the ranks tell each other through a communicator: sums, broadcasts, pieces of
 * unequal length, splits and agreed errors. The replaced operator new can refuse one chosen
 * request of a thread, which lets a test starve a single rank and see whether the others notice.
 * The helpers for sums, pieces and largest elements work on whatever communicator they get, so one
 * list of checks serves a lone process, whole groups and split ones.
 */
#include <complex>
#include <cstdlib>
#include <new>
#include <utility>
#include <vector>

#include "common/workspace.h"
#include "tests/support/ranks.h"

// The thread's next so many calls of new, of which the last is refused; 0 for none.
static thread_local int news_to_refusal = 0;

// The counter goes down with each call, and the call that brings it to 0 throws. Set to 2, the
// first call succeeds and the second fails; later ones succeed again, and a counter back at 0
// tells that the refusal took place.
[[gnu::noinline]] void* operator new(std::size_t bytes) {
  void* const made = news_to_refusal > 0 && --news_to_refusal == 0 ? nullptr : std::malloc(bytes);
  return made ? made : throw std::bad_alloc();
}
// Isn't counted, but must be replaced too, so that its memory comes from malloc and fits the
// operator delete below.
[[gnu::noinline]] void* operator new(std::size_t bytes, const std::nothrow_t&) noexcept {
  return std::malloc(bytes);
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept { std::free(block); }

namespace ozr::test {
namespace {

using std::int64_t;
using tembrix::communicator;

template <class T>
void check_sums_and_broadcast(const communicator& ranks) {
  const int last = ranks.size() - 1;
  const auto numbers = [](int factor) {
    std::vector<T> made(5001);  // more than one piece of a sum, and no multiple of one
    for (int i = 0; i < std::ssize(made); ++i) made[i] = T(factor * i);
    return made;
  };
  // Rank r holds (r + 1) * i, so the sum is i times 1 + 2 + ... + size: 10 * i for four ranks. The
  // largest value, 50000, is exact even in float.
  const std::vector<T> own = numbers(ranks.rank() + 1),
                       total = numbers(ranks.size() * (ranks.size() + 1) / 2);

  std::vector<T> data = own;
  ranks.sum(data.data(), data.size());
  EXPECT_EQ(data, total);
  data = own;
  // Ranks other than the target must keep their own numbers. Afterwards the last rank holds the
  // total, which the broadcast spreads from there.
  ranks.sum_to(last, data.data(), data.size());
  EXPECT_EQ(data, ranks.rank() == last ? total : own);
  ranks.broadcast(data.data(), data.size(), last);
  EXPECT_EQ(data, total);

  ranks.sum<T>(nullptr, 0);
  ranks.sum_to<T>(last, nullptr, 0);
  ranks.broadcast<T>(nullptr, 0);
}

// Rank r has r elements, each r; the pieces stand in reverse order.
void check_pieces(const communicator& ranks) {
  const int me = ranks.rank(), root = ranks.size() - 1;
  const int64_t own_count = me;
  std::vector<int64_t> counts(ranks.size()), offsets(ranks.size());
  ranks.gather_everywhere(&own_count, 1, counts.data());
  std::vector<double> expected;
  // For three ranks the expected data is {2, 2, 1}, with offsets 3, 2 and 0 for ranks 0, 1 and 2.
  for (int r = root; r >= 0; --r) {
    EXPECT_EQ(counts[r], r);
    offsets[r] = expected.size();
    expected.insert(expected.end(), r, r);
  }
  const std::vector<double> own(me, me);
  std::vector<double> all(me == root ? expected.size() : 0, -1), back(me, -1);
  ranks.gather(own.data(), me, all.data(), counts.data(), offsets.data(), root);
  // This time the root sends nothing itself, and its piece must still stand from the first call.
  ranks.gather(own.data(), me == root ? 0 : me, all.data(), counts.data(), offsets.data(), root);
  EXPECT_EQ(all, me == root ? expected : std::vector<double>());
  constexpr auto type = core::message_type_of<double>();
  EXPECT_EQ(core::core_ozr_cpds_cpds_mpi_scatterv(all.data(), counts.data(), offsets.data(), type,
                                                  back.data(), me, type, root, ranks.handle()),
            0);
  EXPECT_EQ(back, own);
}

// The ranks have the largest elements in turn.
void check_largest(const communicator& ranks) {
  std::vector<std::int16_t> data(5002), room(data.size()), expected(data.size());
  for (int i = 0; i < std::ssize(data); ++i) {
    expected[i] = 7 - i;
    // Most values are negative, so the signed order matters: at i = 10 the largest is -3, although
    // the other ranks' numbers are greater in magnitude.
    data[i] = i % ranks.size() == ranks.rank() ? expected[i] : expected[i] - 1 - ranks.rank();
  }
  ranks.find_largest(data.data(), data.size(), room.data());
  EXPECT_EQ(data, expected);
}

TEST(Communicator, CarriesEveryTypeAndShape) {
  const auto check = [](const communicator& ranks) {
    check_sums_and_broadcast<float>(ranks);
    check_sums_and_broadcast<double>(ranks);
    check_sums_and_broadcast<std::complex<float>>(ranks);
    check_sums_and_broadcast<std::complex<double>>(ranks);
    check_sums_and_broadcast<std::int32_t>(ranks);
    check_sums_and_broadcast<int64_t>(ranks);
    check_pieces(ranks);
    check_largest(ranks);
    EXPECT_EQ(ranks.barrier(), 0);
  };
  check(communicator());
  check(communicator::of_caller(-1).split(3));
  on_1_to_4_ranks([&](const communicator& ranks) {
    check(ranks);
    check(ranks.split(0));
    // Splits the root from all the others, so the groups differ in size.
    check(ranks.split(ranks.is_root()));
  });
}

TEST(Communicator, SplitsKeepTheOrderOfTheRanks) {
  on_1_to_4_ranks([](const communicator& ranks) {
    const int colour = ranks.rank() % 2;
    const communicator part = ranks.split(colour);
    EXPECT_EQ(part.rank(), ranks.rank() / 2);
    // Of three ranks, 0 and 2 form a part of two, and rank 1 stays alone: (3 + 1 - 0) / 2 = 2 and
    // (3 + 1 - 1) / 2 = 1.
    EXPECT_EQ(part.size(), (ranks.size() + 1 - colour) / 2);
    int word = ranks.rank();
    if (part.rank() == 1) part.send(&word, 1, 0, 7);
    if (part.rank() == 0 && part.size() == 2) part.receive(&word, 1, 1, 7);
    EXPECT_EQ(word, part.size() == 2 ? colour + 2 : colour);
  });
}

// Ranks that went on alone would wait for the one without memory.
TEST(Communicator, SplitsForAllRanksOrForNone) {
  on_ranks(3, [](const communicator& ranks) {
    for (int victim = 0; victim < ranks.size(); ++victim) {
      // Refuses the first request of the split, then the second, and so on, until the split gets
      // by with fewer requests than that.
      for (int request = 1, refused = 1; refused != 0; ++request) {
        news_to_refusal = ranks.rank() == victim ? request : 0;
        const communicator part = ranks.split(ranks.is_root());
        // The exchange disarms the counter before the sum starts, so the sum can't be refused
        // memory itself. All ranks learn the result and leave the loop together.
        refused = ranks.sum<int>(ranks.rank() == victim && std::exchange(news_to_refusal, 0) == 0);
        EXPECT_EQ(static_cast<bool>(part), refused == 0);
        EXPECT_EQ(communicator::lost_message(), refused != 0);
      }
    }
  });
}

TEST(Communicator, AgreesOnTheFirstColumnOrElseTheFirstRank) {
  const struct {
    // The smallest positive status wins, whichever rank has it: {-2, 9, 4, 7} gives 4. Without a
    // positive one, the first rank with an error decides: {0, -1, -2, 0} gives -1.
    int64_t statuses[4], agreed;
  } cases[] = {
      {{0, 0, 0, 0}, 0}, {{0, -1, -2, 0}, -1}, {{0, 0, -2, -1}, -2}, {{-2, 9, 4, 7}, 4}, {{5, 0, 0, -5}, 5}};
  on_ranks(4, [&](const communicator& ranks) {
    for (const auto& c : cases) EXPECT_EQ(ranks.agree(c.statuses[ranks.rank()]), c.agreed);
  });
}

TEST(Communicator, KnowsAHandleThatNobodyAnswersFor) {
  EXPECT_FALSE(communicator(0));
  EXPECT_FALSE(communicator(12345));
  // MPICH's handle for all processes counts only in a program that runs MPICH.
  EXPECT_EQ(static_cast<bool>(communicator::of_caller(0x44000000)), start_ranks != ozr_test_run_ranks);
}

TEST(Communicator, EachRequestOfEachRankIsRefusedOnce) {
  with_each_request_refused(3, [](const communicator& ranks, const auto& starved) {
    int missing = 0;
    // One request is refused at a time, so at most one of the two workspaces is missing over all
    // ranks.
    const bool refused = starved([&] { missing = !workspace<int>(1) + !workspace<int>(1); });
    EXPECT_EQ(ranks.sum(missing), refused ? 1 : 0);
  });
}

}  // namespace
}  // namespace ozr::test
