// Spreads the values of a record's matrix, which stands in the factor's order, over dense block columns: row
// c becomes column c, as high as the blocks that its block column lists. Entries in no listed block are
// dropped. Runs on the calling thread; after a failure the record is as it was.
#include <algorithm>
#include <cstdint>

#include "common/tembrix/builds.h"
#include "common/tembrix/preparation_steps.h"
#include "common/tembrix/record_memory.h"
#include "ozr/types.h"

namespace ozr::tembrix {
namespace {

template <class T, class Int>
std::int32_t copy_values(pds_factor_record<Int>& record) {
  if (!record.vbsr_marker) return 0;
  record_array<T> storage(record, record.value_count + 1);
  if (!storage) return step_status::no_memory;

  const Int* const list_start =
      record.both_triangles ? record.block_pattern_starts : record.half_block_starts;
  const Int* const listed = record.both_triangles ? record.block_pattern_columns : record.half_block_columns;
  const Int *const partition = record.block_partition, *const columns = record.input_columns;
  const T* const values = static_cast<const T*>(record.input_values);
  for (std::int64_t block = 0; block < record.dimension; ++block) {
    T* to = storage.data() + record.value_offsets[block];
    std::fill(to, storage.data() + record.value_offsets[block + 1], T{});
    for (std::int64_t row = partition[block]; row < partition[block + 1]; ++row) {
      std::int64_t p = record.input_row_starts[row];
      for (std::int64_t k = list_start[block]; k < list_start[block + 1]; ++k) {
        const std::int64_t first = partition[listed[k]], end = partition[listed[k] + 1];
        for (; p < record.input_row_starts[row + 1] && columns[p] < end; ++p) {
          if (columns[p] >= first) to[columns[p] - first] = values[p];
        }
        to += end - first;
      }
    }
  }
  storage.store_in(record, record.value_storage);
  return 0;
}

}  // namespace

#define OZR_EXPORT(b, field, Int, T)                                                                       \
  extern "C" OZR_API int32_t ozr_pds_##b##pds_copy_a2l_value_omp_##field(pds_factor_record<Int>* record) { \
    return copy_values<T>(*record);                                                                        \
  }
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)

}  // namespace ozr::tembrix
