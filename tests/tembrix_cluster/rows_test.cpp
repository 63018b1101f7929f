// The steps that need no factor: assembly, vectors, product, counts.
#include <array>
#include <map>
#include <set>

#include "common/workspace.h"
#include "src/tembrix_cluster/assembled/product_split.h"
#include "tests/support/ranks.h"
#include "tests/support/supernodal.h"
#include "tests/tembrix_cluster/entries.h"

namespace ozr::test {
namespace {

using std::int64_t;
using tembrix::communicator;
namespace control = tembrix::control;

// Checks the entries for assembly, vectors, product and factor counts against answers worked out
// by plain loops, maps and sets. Each check builds its input and the expected result on every rank
// from the same rules, makes the call inside run, and compares exactly. The run argument tells
// whether a request was refused, in which case -2 is expected, so the same checks serve the
// ordinary tests and those with refused requests.
template <class T, class Int>
struct rows {
  // There is one more row start than there are rows, and the last one closes the last row. Rows
  // with all three vectors empty stand for a rank that gets nothing.
  std::vector<Int> row_start, col_index;
  std::vector<T> values;
  bool operator==(const rows&) const = default;
};

// Turns a half-open range from 0 into first and last rows from 1, whatever zero_based says: {2, 3}
// becomes 3 and 3, and an empty {0, 0} becomes 1 and 0, with the last before the first.
template <class Int>
std::array<Int, 64> control_for(range own, int block = 0, int zero_based = 0) {
  std::array<Int, 64> words{};
  words[control::first_own_row] = own.begin + 1;
  words[control::last_own_row] = own.end;
  words[control::blocks] = block;
  words[control::zero_based] = zero_based;
  return words;
}

// Copies the elements out of a block that now belongs to the caller, while owned takes care of its
// release. A null block gives an empty vector, whatever the count.
template <class T>
std::vector<T> take(void* block, int64_t count) {
  const auto owned = workspace<T>::of_owner(static_cast<T*>(block));
  return owned ? std::vector<T>(owned.data(), owned.data() + count) : std::vector<T>();
}

// What a rank gets: nothing but on rank 0.
template <class T, class Int>
std::pair<Int, rows<T, Int>> assemble(const communicator& ranks, Int n, const std::array<Int, 64>& words,
                                      const rows<T, Int>& own, Int phase = 13) {
  const Int type = is_complex<T> ? 13 : 11, block = tembrix::block_size_of(words.data());
  Int *row_start = nullptr, *col_index = nullptr, error = 1;
  void* values = nullptr;
  entries<T, Int>::assemble_matrix(nullptr, &n, &type, words.data(), own.row_start.data(),
                                   own.col_index.data(), own.values.data(), &row_start, &col_index, &values,
                                   nullptr, nullptr, nullptr, &phase, ranks.handle(), &error);
  // Has to be read before the first take, which gives up row_start.
  const int64_t count = row_start ? row_start[n] - 1 : 0;
  return {error,
          {take<Int>(row_start, n + 1), take<Int>(col_index, count), take<T>(values, count * block * block)}};
}

// The rows of 7 that up to four ranks bring.
constexpr int order = 7;
constexpr std::array<range, 4> cuts[] = {
    {{{0, 2}, {2, 3}, {3, 6}, {6, 7}}},  // disjoint; with fewer ranks the last rows are nobody's
    {{{5, 7}, {}, {0, 2}, {3, 5}}},      // out of order, with a gap and a rank without rows
    {{{}, {1, 5}, {3, 7}, {0, 4}}},      // overlapping
    {{{0, 7}, {0, 7}, {0, 7}, {0, 7}}},
};

// Calls visit(row, column, i, j, value) for all that a rank brings, in ascending order. Some rows are empty.
template <class T, class Visit>
void for_each_given(int rank, range own, int block, const Visit& visit) {
  // The columns shift with the rank: in row 0, rank 0 brings 0, 3 and 6, and rank 1 brings 2 and
  // 5. Ranks 0 and 3 bring the same columns, so in shared rows some entries interleave and others
  // add up. Row, place in the block and rank occupy separate digits of the value: row 2, k = 3 on
  // rank 1 gives 133.
  for (int64_t row = own.begin; row < own.end; ++row)
    for (int column = 0; column < order; ++column)
      for (int k = 0; k < block * block && row != 4 && (row * row + column + rank) % 3 == 0; ++k)
        visit(row, column, k % block, k / block, make<T>(1 + row + 10 * k + 100 * rank, column));
}

template <class T, class Int>
void check_assembly(const communicator& ranks, const std::array<range, 4>& cut, int block, int zero_based,
                    const auto& run) {
  const range own = cut[ranks.rank()];
  rows<T, Int> given{std::vector<Int>(own.size() + 1, 1 - zero_based), {}, {}};
  for_each_given<T>(ranks.rank(), own, block, [&](int64_t row, int column, int i, int j, T value) {
    // The first element of a block stands for the whole block: it adds one column index, makes
    // room for all its values and moves the starts of all later rows.
    if (i + j == 0) {
      given.col_index.push_back(column + 1 - zero_based);
      given.values.resize(given.values.size() + block * block);
      for (int64_t r = row + 1; r <= own.end; ++r) ++given.row_start[r - own.begin];
    }
    // Counts back from the end into the newest block, which is stored by rows when zero_based and
    // by columns otherwise. For block 2, zero_based, i = 1 and j = 0, the offset is 2 - 4 = -2.
    given.values.end()[(zero_based ? i * block + j : i + j * block) - block * block] = value;
  });
  // The order of the keys is the order expected of the result: row, column, then place in the
  // block by columns. Entries that several ranks bring for one place are added, and the result
  // counts from 1 even if the input counted from 0.
  std::map<std::array<int64_t, 3>, T> sums;
  for (int rank = 0; rank < ranks.size(); ++rank) {
    for_each_given<T>(rank, cut[rank], block, [&](int64_t row, int column, int i, int j, T value) {
      sums[{row, column, i + j * block}] += value;
    });
  }
  rows<T, Int> expected{std::vector<Int>(order + 1, 1), {}, {}};
  for (const auto& [place, value] : sums) {
    expected.values.push_back(value);
    if (place[2] > 0) continue;
    expected.col_index.push_back(place[1] + 1);
    for (int64_t r = place[0] + 1; r <= order; ++r) ++expected.row_start[r];
  }

  std::pair<Int, rows<T, Int>> got;
  const bool refused =
      run([&] { got = assemble<T, Int>(ranks, order, control_for<Int>(own, block, zero_based), given); });
  EXPECT_EQ(got.first, refused ? -2 : 0);
  EXPECT_TRUE(got.second == (ranks.is_root() && !refused ? expected : rows<T, Int>()));
}

template <class T, class Int>
void check_vectors(const communicator& ranks, const std::array<range, 4>& cut, int block, const auto& run) {
  const Int n = order, nrhs = 2, type = is_complex<T> ? 6 : -2;
  const int64_t length = n * block;
  const std::vector<T> whole = whole_numbers<T>(length * nrhs, 1);
  std::vector<T> own, sum(whole.size());
  for (int64_t k = 0; k < length * nrhs; ++k) {
    for (int rank = 0; rank < ranks.size(); ++rank) {
      // Goes by the position within a column of the right-hand side. With block 2 a column has 14
      // elements, so k = 18 is position 4 and belongs to the range {2, 3}, which covers positions
      // 4 and 5.
      if (k % length < cut[rank].begin * block || k % length >= cut[rank].end * block) continue;
      sum[k] += whole[k];
      if (rank == ranks.rank()) own.push_back(whole[k]);
    }
  }
  const auto words = control_for<Int>(cut[ranks.rank()], block);
  // Not-a-number equals nothing, so an element that is never written fails the comparison below.
  std::vector<T> handed(own.size(), not_a_number<T>());
  void* collected = nullptr;
  Int errors[2] = {1, 1};
  const bool refused = run([&] {
    entries<T, Int>::assemble_vectors(nullptr, &n, &nrhs, &type, words.data(), nullptr, own.data(),
                                      &collected, ranks.handle(), &errors[0]);
    // Hands out whole and not the collected sum, so this result does not depend on the first call.
    // Where ranges overlap, each owner must get the full value back.
    entries<T, Int>::hand_out_vectors(nullptr, &n, &nrhs, &type, words.data(),
                                      ranks.is_root() ? whole.data() : nullptr, handed.data(), ranks.handle(),
                                      &errors[1]);
  });
  EXPECT_EQ(errors[0] + errors[1], refused ? -2 : 0);
  EXPECT_EQ(take<T>(collected, sum.size()), ranks.is_root() && errors[0] == 0 ? sum : std::vector<T>());
  EXPECT_TRUE(errors[1] != 0 || handed == own);
}

template <class T, class Int>
void check_product(const communicator& ranks, Int type, Int n, Int nrhs, const auto& run) {
  matrix<T> a = whole_matrix<T>(n, n, n);
  rows<T, Int> stored{{1}, {}, {}};
  for (Int i = 0; i < n; ++i) {
    if (type == -4) a(i, i) = std::real(a(i, i));
    // Odd types store all entries. Even ones store the upper triangle only, and the loop mirrors
    // it, with conjugates for -4, which is why that diagonal was made real.
    for (Int j = type % 2 ? 0 : i; j < n; ++j) {
      if ((i + 2 * j) % 5 == 1 || i == 3) a(i, j) = 0;  // row 3 has no entries, others no diagonal
      // Comes before zeros are skipped, because a zero above the diagonal must also replace the
      // number below it.
      if (type % 2 == 0) a(j, i) = type == -4 ? conjugate(a(i, j)) : a(i, j);
      if (a(i, j) == T(0)) continue;
      stored.col_index.push_back(j + 1);
      stored.values.push_back(a(i, j));
    }
    stored.row_start.push_back(stored.values.size() + 1);
  }
  const std::vector<T> given = whole_numbers<T>(n * nrhs, 2);
  std::vector<T> expected(given.size()), y(given.size(), not_a_number<T>()), work(n);
  // The other ranks bring not-a-number, so a product that used their x would be spoiled.
  std::vector<T> x = ranks.is_root() ? given : y;
  for (Int k = 0; k < n * nrhs; ++k)
    for (Int j = 0; j < n; ++j) expected[k] += a(k % n, j) * given[k / n * n + j];

  const Int count = ranks.size();
  Int error = 1;
  const bool refused = run([&] {
    entries<T, Int>::product(T{})(&error, &n, &nrhs, &type, &count, nullptr, stored.row_start.data(),
                                  stored.col_index.data(), stored.values.data(), x.data(), y.data(),
                                  work.data(), ranks.handle());
  });
  EXPECT_EQ(error, refused ? -2 : 0);
  if (!ranks.is_root() || refused) return;
  EXPECT_EQ(y, expected) << "type " << type << ", " << n << " x " << nrhs;
  EXPECT_EQ(x, given);
}

// Against elimination on sets, for a random graph in a random order.
template <class Int>
void check_counts(const communicator& ranks, Int n, auto count, auto help, const auto& run) {
  // Seeded with n alone, so the graph and the order are the same on each rank. For n = 0 the loops
  // below do not run, and no remainder by 0 is taken.
  std::mt19937 source(n);
  std::vector<Int> perm(n), inverse(n), row_start{1}, col_index, parent(n), in_rows(n), in_columns(n);
  std::iota(perm.begin(), perm.end(), 1);
  std::shuffle(perm.begin(), perm.end(), source);
  for (Int k = 0; k < n; ++k) inverse[perm[k] - 1] = k + 1;
  std::vector<std::set<Int>> neighbours(n), below(n);
  for (Int edge = 0; edge < n; ++edge) {
    const Int i = source() % n, j = source() % n;
    neighbours[perm[i] - 1].insert(perm[j]);
    neighbours[perm[j] - 1].insert(perm[i]);
    if (i != j) below[std::min(i, j)].insert(std::max(i, j));
  }
  int64_t total = 0;
  // When column j is reached, the columns before it have already passed on their fill. Its
  // smallest row becomes the parent and inherits the others: edges 0-1 and 0-2 give column 0 the
  // parent 1 and put row 2 into column 1, so the column counts are 3, 2 and 1 and the total is 6.
  // Column counts include the diagonal, row counts do not, and a parent of 0 marks a root.
  for (Int j = 0; j < n; ++j) {
    col_index.insert(col_index.end(), neighbours[j].begin(), neighbours[j].end());
    row_start.push_back(col_index.size() + 1);
    total += in_columns[j] = below[j].size() + 1;
    for (const Int row : below[j]) ++in_rows[row];
    if (below[j].empty()) continue;
    parent[j] = *below[j].begin() + 1;
    below[parent[j] - 1].insert(std::next(below[j].begin()), below[j].end());
  }

  std::vector<Int> got_rows(n, -1), got_columns(n, -1);
  int64_t got_total = -1;
  Int error = 0;
  const bool refused = run([&] {
    // Rank 0 alone has the graph and gets the counts. The others must join in through help, or the
    // count would wait for them.
    if (!ranks.is_root()) return help(&n, ranks.handle());
    count(&n, row_start.data(), col_index.data(), perm.data(), inverse.data(), parent.data(), &got_total,
          got_rows.data(), got_columns.data(), nullptr, &error, ranks.handle());
  });
  if (!ranks.is_root()) return;
  EXPECT_EQ(error, refused ? -2 : 0);
  EXPECT_TRUE(refused || (got_total == total && got_rows == in_rows && got_columns == in_columns)) << n;
}

template <class Build>
class Rows : public testing::Test {};
TYPED_TEST_SUITE(Rows, all_builds);

TYPED_TEST(Rows, AreAssembledAndHandedOutForEveryCut) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const auto& cut : cuts) {
      for (const int block : {1, 2}) {
        for (const int zero_based : {0, 1}) check_assembly<T, Int>(ranks, cut, block, zero_based, well_fed);
        check_vectors<T, Int>(ranks, cut, block, well_fed);
      }
    }
  });
}

TYPED_TEST(Rows, AreMultipliedByAnyNumberOfColumns) {
  using T = TypeParam::element;
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int type : is_complex<T> ? std::vector{13, 6, -4} : std::vector{11, -2})
      for (const int n : {1, 2, 11})
        for (const int nrhs : {0, 1, 3, 4, 11})
          check_product<T, typename TypeParam::integer>(ranks, type, n, nrhs, well_fed);
  });
}

TEST(Assembly, MergesOnlyWhenRangesOverlap) {
  using piece = rows<double, int64_t>;
  const piece given[] = {{{1, 5}, {5, 2, 5, 8}, {1, 2, 3, 4}},
                         {{1, 6}, {9, 5, 1, 3, 3}, {10, 20, 30, 40, 50}}};
  on_ranks(2, [&](const communicator& ranks) {
    const auto first_rows = [&](range second, int64_t phase) {
      const auto words = control_for<int64_t>(ranks.is_root() ? range{0, 1} : second);
      piece got = assemble<double, int64_t>(ranks, 9, words, given[ranks.rank()], phase).second;
      got.row_start.resize(3);
      return got;
    };
    // All three assemblies need both ranks, so rank 1 leaves only afterwards. Phase 11 is used for
    // both kinds of range: the rows that are apart keep their values, the overlapping ones come
    // back as a pattern only.
    const piece apart = first_rows({1, 2}, 11), merged = first_rows({0, 1}, 22),
                pattern = first_rows({0, 1}, 11);
    if (!ranks.is_root()) return;
    // Separate rows are strung together as given, with repeated and unsorted columns. In the
    // shared row column 3 becomes 40 + 50 = 90, while column 5 still appears twice, once with 1
    // and once with 3 + 20 = 23.
    EXPECT_TRUE(apart == (piece{{1, 5, 10}, {5, 2, 5, 8, 9, 5, 1, 3, 3}, {1, 2, 3, 4, 10, 20, 30, 40, 50}}));
    EXPECT_TRUE(merged == (piece{{1, 8, 8}, {1, 5, 2, 3, 5, 8, 9}, {30, 1, 2, 90, 23, 4, 10}}));
    EXPECT_TRUE(pattern == (piece{merged.row_start, merged.col_index, {}}));
  });
}

// Chunk k takes the rows from bounds[k] up to bounds[k + 1], so equal neighbours mean an empty
// chunk. Lengths 10, 1, 1, 1, 1 in four chunks leave the first empty, give the second three rows
// with 12 entries, and the last two one row each.
TEST(Product, SplitsRowsByTheirEntries) {
  const struct {
    std::vector<int> lengths;
    std::vector<int64_t> bounds;
  } cases[] = {
      {{1, 1, 1, 1, 1, 1, 1, 1, 1, 1}, {0, 3, 6, 10}},
      {{10, 1, 1, 1, 1}, {0, 0, 3, 4, 5}},
      {{1, 1, 1, 97}, {0, 2, 2, 3, 4}},
      {{5, 5}, {0, 1, 2, 2}},
      {{0, 1, 0, 0, 0, 0}, {0, 1, 2, 6}},  // every row closes a chunk
      {{9}, {0, 0, 0, 0, 1}},
  };
  for (const auto& c : cases) {
    std::vector<int> row_start{1};
    for (const int length : c.lengths) row_start.push_back(row_start.back() + length);
    std::vector<int64_t> bounds(c.bounds.size());
    tembrix::split_rows(c.lengths.size(), row_start.data(), bounds.size() - 1, bounds.data());
    EXPECT_EQ(bounds, c.bounds);
  }
}

TEST(FactorCounts, AreThoseOfElimination) {
  on_1_to_4_ranks([](const communicator& ranks) {
    for (const int n : {0, 1, 3, 450}) {
      check_counts<int64_t>(ranks, n, ozr_pds_lnnt_ctembrix, ozr_pds_lnnt_ctembrix_slave, well_fed);
      check_counts<int32_t>(ranks, n, ozr_pds_lp64_lnnt_ctembrix, ozr_pds_lp64_lnnt_ctembrix_slave, well_fed);
    }
  });
}

TEST(StepsWithoutAFactor, ReportEachRefusedRequestOnAllRanks) {
  using T = std::complex<float>;
  // One disjoint cut and one that overlaps, because only overlapping ranges are merged and both
  // ways have to report a refusal.
  for (const auto& cut : {cuts[0], cuts[2]}) {
    with_each_request_refused(3, [&](const communicator& ranks, const auto& starved) {
      check_assembly<T, int32_t>(ranks, cut, 2, 1, starved);
    });
  }
  with_each_request_refused(3, [](const communicator& ranks, const auto& starved) {
    check_vectors<T, int32_t>(ranks, cuts[2], 2, starved);
  });
  with_each_request_refused(3, [](const communicator& ranks, const auto& starved) {
    check_product<T, int32_t>(ranks, 6, 11, 1, starved);
  });
  with_each_request_refused(3, [](const communicator& ranks, const auto& starved) {
    check_counts<int64_t>(ranks, 120, ozr_pds_lnnt_ctembrix, ozr_pds_lnnt_ctembrix_slave, starved);
  });
}

}  // namespace
}  // namespace ozr::test
