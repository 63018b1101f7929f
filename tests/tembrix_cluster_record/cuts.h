// Ways to spread rows over ranks.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/share.h"
#include "common/tembrix_cluster/communicator.h"

namespace ozr::test {

enum class cut { even, first_has_none, second_has_none, last_has_none };
inline constexpr cut all_cuts[] = {cut::even, cut::first_has_none, cut::second_has_none, cut::last_has_none};

inline range own_share(const tembrix::communicator& ranks, std::int64_t n, cut how = cut::even) {
  const int count = ranks.size(), rank = ranks.rank();
  if (how == cut::even || count == 1) return share(rank, count, n);
  const int idle = how == cut::last_has_none ? count - 1 : how == cut::second_has_none;
  const auto start = [&](int of) { return of == count ? n : share(of - (of > idle), count - 1, n).begin; };
  return {start(rank), start(rank + 1)};
}

}  // namespace ozr::test
