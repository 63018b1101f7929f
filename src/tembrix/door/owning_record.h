// A factor record with an owner for each of its arrays. Whatever makes an array throws when memory
// is refused.
#pragma once

#include <cstdint>
#include <vector>

#include "common/tembrix/failure.h"
#include "common/tembrix/record_memory.h"
#include "common/tembrix/records.h"
#include "src/tembrix/door/matrix_copy.h"
#include "src/tembrix_cluster/communicator.h"

namespace ozr::tembrix::door {

template <class Int>
class owning_record : public pds_factor_record<Int> {
 public:
  owning_record() : pds_factor_record<Int>{} {}
  owning_record(const owning_record&) = delete;
  ~owning_record() { release_step_arrays(*this); }

  // For a field whose array the layer's steps may replace or release: see release_step_arrays.
  template <class T = Int, class Field>
  void renew(Field*& field, int64_t count) {
    fail_unless(renew_array<T, owning_record, Field>(*this, field, count), OZR_TEMBRIX_NO_MEMORY);
  }
  // For any other field: an array of zeros that lives as long as the record.
  template <class T>
  void keep(T*& field, int64_t count) {
    kept_.emplace_back(*this, needed<char>(product_of(count, sizeof(T)), 0));
    field = reinterpret_cast<T*>(kept_.back().data());
  }

  // All that the layer's first step asks for. The record refers to the rows from now on.
  void take_rows(const communicator& ranks, const pattern<Int>& own, int64_t first_row, int64_t n,
                 bool both_triangles) {
    this->communicator = static_cast<int32_t>(ranks.handle());
    this->rank = ranks.rank();
    this->process_count = ranks.size();
    this->thread_count = 1;
    this->both_triangles = both_triangles;
    this->dimension = n;
    this->local_rows = own.rows;
    this->local_entries = own.entries();
    this->first_local_row = first_row;
    this->last_local_row = first_row + own.rows - 1;
    this->input_row_starts = own.row_start.data();
    this->input_columns = own.col_index.data();
    for (Int** field : {&this->graph_row_starts_copy, &this->full_row_starts, &this->supernode_words})
      renew(*field, n + 1);
    renew(this->graph_row_starts, own.rows + 1);
    renew(this->process_prefix, ranks.size() + 1);
    keep(this->transposed_row_starts, n + 1);
    keep(this->transposed_rows, own.entries());
    keep(this->process_ranges, 2 * ranks.size());
    keep(this->process_work, ranks.size() * own.rows);
    keep(this->rank_mem_held, ranks.size());
    keep(this->rank_mem_requested, ranks.size());
    keep(this->rank_alloc_failed, ranks.size());
  }

 private:
  std::vector<record_array<char>> kept_;
};

}  // namespace ozr::tembrix::door
