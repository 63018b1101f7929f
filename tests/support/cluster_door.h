// The distributed front door as one rank of a test calls it.
#pragma once

#include "common/share.h"
#include "tests/support/door.h"
#include "tests/support/ranks.h"

namespace ozr::test {

// Which of n rows a rank gives.
using row_cut = range (*)(int rank, int ranks, std::int64_t n);
inline constexpr row_cut rows_in_order = [](int rank, int ranks, std::int64_t n) {
  return share(rank, ranks, n);
};
// The same parts dealt out backwards: rank 0 has the last rows.
inline constexpr row_cut rows_reversed = [](int rank, int ranks, std::int64_t n) {
  return share(ranks - 1 - rank, ranks, n);
};
// The others share the rows among themselves: of 3 ranks, 1 and 2 have a half each. A single rank
// still has to give everything.
inline constexpr row_cut none_on_rank_0 = [](int rank, int ranks, std::int64_t n) {
  return ranks == 1 ? range{0, n} : rank == 0 ? range{} : share(rank - 1, ranks - 1, n);
};
// Each part begins up to 3 rows early: 5 to 10 becomes 2 to 10, and rows 2 to 4 have more than one
// giver.
inline constexpr row_cut rows_overlapping = [](int rank, int ranks, std::int64_t n) {
  const range own = share(rank, ranks, n);
  return range{std::max<std::int64_t>(own.begin - 3, 0), own.end};
};
inline constexpr row_cut all_rows_everywhere = [](int, int, std::int64_t n) { return range{0, n}; };

template <class T, class Int>
struct cluster_door : door<T, Int> {
  using whole_door = door<T, Int>;
  using whole_door::a, whole_door::b, whole_door::control, whole_door::ia, whole_door::ja, whole_door::n,
      whole_door::x;

  const tembrix::communicator& ranks;
  row_cut cut;

  // The distribution has to be in the control array before give(), which reads it to find this
  // rank's rows. The communicator is held by reference and must outlive the door.
  cluster_door(const tembrix::communicator& ranks, const typed_matrix<T>& matrix, int distribution,
               row_cut cut = rows_in_order, int base = 1, int block = 1)
      : whole_door(matrix, base, block), ranks(ranks), cut(cut) {
    this->communicator = static_cast<std::int32_t>(ranks.handle());
    control[OZR_TEMBRIX_DISTRIBUTION] = distribution;
    give(matrix);
  }

  // Of a row that several ranks give, each has an equal part.
  void give(const typed_matrix<T>& matrix) {
    // Starts from the whole matrix each time, so that give() can be called again with another one.
    whole_door::give(matrix);
    const range own = rows_of(ranks.rank());
    // The control array counts rows from 1 and includes the last: the range from 2 up to but not
    // including 5 becomes 3 and 5.
    control[OZR_TEMBRIX_FIRST_ROW] = own.begin + 1;
    control[OZR_TEMBRIX_LAST_ROW] = own.end;
    const std::vector<Int> whole_ia = std::exchange(ia, {}), whole_ja = std::exchange(ja, {});
    const std::vector<T> whole_a = std::exchange(a, {});
    const Int base = whole_ia[0];
    const std::int64_t values = block() * block();
    // A rank without rows passes empty arrays, without even a first start.
    if (!own.empty()) ia.push_back(base);
    for (std::int64_t row = own.begin; row < own.end; ++row) {
      // Starts are counted anew within this rank's part, while the columns in ja stay those of the
      // whole matrix.
      for (std::int64_t k = whole_ia[row] - base; k < whole_ia[row + 1] - base; ++k) {
        ja.push_back(whole_ja[k]);
        for (std::int64_t v = 0; v < values; ++v) a.push_back(whole_a[k * values + v] / givers(row));
      }
      ia.push_back(ja.size() + base);
    }
  }

  // Passes this rank's part of whole right-hand sides, and room for what it gets back.
  Int solve(const std::vector<T>& rhs, Int phase = OZR_TEMBRIX_SOLVE) {
    this->nrhs = rhs.size() / this->rows();
    b.clear();
    // Right-hand sides are split like the matrix: the parts of all givers add up to the whole
    // value.
    for (std::int64_t k = 0; k < std::ssize(rhs); ++k)
      if (holds(ranks.rank(), row_at(k))) b.push_back(rhs[k] / givers(row_at(k)));
    // NaN shows any place that the solve failed to fill. The size is 0 on a rank that gets nothing
    // back.
    x.assign(part_of_solution(rhs).size(), not_a_number<T>());
    return this->call(phase);
  }

  std::vector<T> part_of_solution(const std::vector<T>& whole) const {
    const Int form = control[OZR_TEMBRIX_DISTRIBUTION];
    if (form != OZR_TEMBRIX_X_BY_ROWS)
      return ranks.is_root() || form == OZR_TEMBRIX_X_EVERYWHERE ? whole : std::vector<T>();
    std::vector<T> own;
    // Unlike the input, a row held by several ranks isn't divided: each of them gets the full
    // value.
    for (std::int64_t k = 0; k < std::ssize(whole); ++k)
      if (holds(ranks.rank(), row_at(k))) own.push_back(whole[k]);
    return own;
  }

  // Whether the phase finds a random solution of op(A) x = b again, as the control array has op.
  testing::AssertionResult solves(const typed_matrix<T>& matrix, int columns = 1,
                                  Int phase = OZR_TEMBRIX_SOLVE, double slack = 10) {
    // The seed is fixed, so all ranks make up the same solution without exchanging it.
    const std::vector<T> solution = random_numbers<T>(this->rows() * columns, 11);
    const Int error = solve(matrix.times(solution, control[OZR_TEMBRIX_OPERATION]), phase);
    if (error != 0) return testing::AssertionFailure() << "error " << error;
    return close(control[OZR_TEMBRIX_OVERWRITE_B] ? b : x, part_of_solution(solution),
                 tolerance<T>(10, slack));
  }

 private:
  std::int64_t block() const { return this->rows() / n; }
  // Columns follow one another and blocks have several rows. With 6 rows in blocks of 2, place 9
  // is row 3 of the second column and so block row 1.
  std::int64_t row_at(std::int64_t place) const { return place % this->rows() / block(); }
  range rows_of(int rank) const {
    if (control[OZR_TEMBRIX_DISTRIBUTION] != OZR_TEMBRIX_ALL_ON_RANK_0) return cut(rank, ranks.size(), n);
    return rank == 0 ? range{0, n} : range{};
  }
  bool holds(int rank, std::int64_t row) const {
    return rows_of(rank).begin <= row && row < rows_of(rank).end;
  }
  // At least 1 for a row that this rank holds, so dividing by it is fine there.
  real_of<T> givers(std::int64_t row) const {
    int count = 0;
    for (int rank = 0; rank < ranks.size(); ++rank) count += holds(rank, row);
    return count;
  }
};

}  // namespace ozr::test
