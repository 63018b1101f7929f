// The rows of a factor record: those of the caller, whether or not the record has switched to blocks, and who
// holds which.
#pragma once

#include <cstdint>

#include "common/share.h"
#include "common/sparse/row_view.h"
#include "common/tembrix/records.h"

namespace ozr::tembrix {

// All contents count from 0, but for `point_start`.
template <class Int>
struct record_rows {
  std::int64_t n;
  range own;                    // the rows of this rank
  sparse::row_view<Int> input;  // their pattern; line 0 is row own.begin
  const Int* full_row_starts;   // of all rows, with both triangles and the diagonal
  const Int* process_prefix;
  const Int *perm, *iperm;
  const Int* owner;        // the rank that holds the row at each position
  const Int* point_start;  // null where each column of the factor is one row

  std::int64_t full_length(std::int64_t row) const { return full_row_starts[row + 1] - full_row_starts[row]; }
  // Where one of this rank's rows starts when they all are full.
  std::int64_t full_start(std::int64_t row) const {
    return full_row_starts[row] - full_row_starts[own.begin];
  }
  range rows_of_rank(int rank) const { return {process_prefix[rank], process_prefix[rank + 1]}; }
  bool has_column(std::int64_t column) const { return column >= 0 && column < n; }
};

// Before the switch to blocks, and without them.
template <class Int>
record_rows<Int> plain_rows(const pds_factor_record<Int>& record) {
  return {record.dimension,
          {record.first_local_row, std::int64_t{record.first_local_row} + record.local_rows},
          {record.local_rows, record.dimension, 0, record.input_row_starts, record.input_columns},
          record.full_row_starts,
          record.process_prefix,
          record.perm,
          record.iperm,
          record.row_owner,
          nullptr};
}

template <class Int>
record_rows<Int> saved_rows(const pds_factor_record<Int>& record) {
  return {
      record.saved_dimension,
      {record.saved_first_local_row, std::int64_t{record.saved_first_local_row} + record.saved_local_rows},
      {record.saved_local_rows, record.saved_dimension, 0, record.input_row_starts, record.input_columns},
      record.saved_full_row_starts,
      record.saved_process_prefix,
      record.scalar_perm,
      record.scalar_iperm,
      record.vbsr_row_owner,
      record.vbsr_point_start};
}

template <class Int>
record_rows<Int> rows_of(const pds_factor_record<Int>& record) {
  return record.vbsr_marker ? saved_rows(record) : plain_rows(record);
}

}  // namespace ozr::tembrix
