// Gives every rank all rows of a pattern of which each holds some.
#pragma once

#include <algorithm>

#include "src/tembrix_cluster/communicator.h"

namespace ozr::tembrix {

// `row_start` holds the starts of all rows, `process_prefix` each rank's first row; `own` are this
// rank's columns.
template <class Int>
void share_pattern(const communicator& ranks, const Int* process_prefix, const Int* row_start, const Int* own,
                   Int* all) {
  const auto start_of = [&](int rank) { return row_start[process_prefix[rank]]; };
  std::copy_n(own, start_of(ranks.rank() + 1) - start_of(ranks.rank()), all + start_of(ranks.rank()));
  ranks.share_pieces(all, start_of);
}

}  // namespace ozr::tembrix
