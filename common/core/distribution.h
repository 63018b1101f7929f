// The core's choice of who factorises what.
#pragma once

#include <cstdint>

#include "common/tembrix/builds.h"

namespace ozr::core {

// Fills the two tables of a process_tree from a node table (common/tembrix_cluster/arguments.h). The places
// without a name tell of threads and of a way to balance, which ours doesn't ask for.
template <class Int>
using distribution_entry = void(const Int*, const Int* separator_count, const Int*, const Int* ranks,
                                Int* range_table, const Int* separators, const Int* levels, const Int*,
                                Int* error, const std::int64_t* lower_pointer,
                                const Int* supernode_first_column, const Int* node_table, const Int*,
                                Int* rank_tree, const Int*, const Int*, const std::int64_t* target_start,
                                const Int* target_first_row, const Int* column_supernode, const Int*,
                                const Int* hint);

template <class Int>
extern distribution_entry<Int>* const distribute;

#define OZR_CORE_DISTRIBUTION(mark, Int)                                  \
  extern "C" distribution_entry<Int> core_ozr_pds_##mark##new_pdist_calc; \
  template <>                                                             \
  inline distribution_entry<Int>* const distribute<Int> = core_ozr_pds_##mark##new_pdist_calc;
OZR_FOR_TEMBRIX_WIDTHS(OZR_CORE_DISTRIBUTION)
#undef OZR_CORE_DISTRIBUTION

}  // namespace ozr::core
