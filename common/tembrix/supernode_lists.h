// What follows from a cut of the columns into supernodes: their rows, and who updates whom. Supernodes count
// from 1, as the record's arrays hold them; the pattern comes as in tree.h.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "common/tembrix/factor_view.h"
#include "common/tembrix/tree.h"

namespace ozr::tembrix {

// The pattern of a distributed record, by positions.
template <class Int>
auto neighbours_of(const pds_factor_record<Int>& record) {
  return [&record](std::int64_t k, const auto& visit) {
    for (std::int64_t p = record.vbsr_sym_blk_ptr[k]; p < record.vbsr_sym_blk_ptr[k + 1]; ++p)
      visit(record.iperm[record.vbsr_sym_blk_ind[p]]);
  };
}

// Calls visit(supernode, row from 0) for all rows of all supernodes, by rising rows: each climbs from its
// entries towards its own supernode. The first row that passes a supernode names its parent, which is 0 for a
// root. `parent` and the work array `last_row` have an element for each supernode.
template <class Int, class Neighbours, class Visit>
void for_each_listed_row(std::int64_t n, const Int* column_supernode, const Neighbours& neighbours,
                         Int* parent, Int* last_row, const Visit& visit) {
  const std::int64_t supernodes = n > 0 ? column_supernode[n - 1] : 0;
  std::fill_n(parent, supernodes, 0);
  std::fill_n(last_row, supernodes, Int{no_node});
  for (Int row = 0; row < n; ++row) {
    const Int own = column_supernode[row];
    visit(own, row);
    neighbours(row, [&](std::int64_t k) {
      for (Int s = column_supernode[k]; s < own && last_row[s - 1] != row; s = parent[s - 1]) {
        last_row[s - 1] = row;
        visit(s, row);
        if (parent[s - 1] == 0) parent[s - 1] = own;
      }
    });
  }
}

// Calls visit(source, target, the entries of the source's row list from the target's first on), by rising
// sources and then targets. Of the shape only the row lists and first columns are read.
template <class Int, class Visit>
void for_each_update(const factor_shape<Int>& shape, const Int* column_supernode, const Visit& visit) {
  for (Int source = 1; source <= shape.supernodes; ++source) {
    const std::int64_t end = shape.row_index_start[source] - 1;
    Int last_target = source;
    for (std::int64_t k = shape.row_index_start[source - 1] - 1; k < end; ++k) {
      const Int target = column_supernode[shape.row_indices[k] - 1];
      if (std::exchange(last_target, target) != target) visit(source, target, static_cast<Int>(end - k));
    }
  }
}

// The sources of each target, from its `start` on, which counts from 0, and how many there are.
template <class Int>
void list_sources(const factor_shape<Int>& shape, const Int* column_supernode, const std::int64_t* start,
                  Int* count, Int* source, Int* rows) {
  std::fill_n(count, shape.supernodes, 0);
  for_each_update(shape, column_supernode, [&](Int from, Int target, Int listed) {
    const std::int64_t place = start[target - 1] + count[target - 1]++;
    source[place] = from;
    rows[place] = listed;
  });
}

}  // namespace ozr::tembrix
