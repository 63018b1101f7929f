// Ways to spread rows so that they are disjoint and in the order of the ranks.
#pragma once

#include "tests/support/cluster_door.h"

namespace ozr::test {

inline constexpr row_cut none_on_rank_1 = [](int rank, int ranks, std::int64_t n) {
  return ranks == 1 ? range{0, n} : rank == 1 ? range{} : share(rank - (rank > 1), ranks - 1, n);
};
inline constexpr row_cut all_on_rank_0 = [](int rank, int, std::int64_t n) {
  return range{0, rank == 0 ? n : 0};
};
inline constexpr row_cut ordered_cuts[] = {rows_in_order, none_on_rank_0, none_on_rank_1, all_on_rank_0};

// A rank without rows stands behind those of the ranks before it.
inline range own_share(const tembrix::communicator& ranks, std::int64_t n, row_cut cut = rows_in_order) {
  std::int64_t before = 0;
  for (int rank = 0; rank < ranks.rank(); ++rank) before += cut(rank, ranks.size(), n).size();
  return {before, before + cut(ranks.rank(), ranks.size(), n).size()};
}

}  // namespace ozr::test
