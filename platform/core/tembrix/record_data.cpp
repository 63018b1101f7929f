// Arrays of a factor record that the layer asks for in the middle of a step. After a refusal every field is
// as it was or has its new array.
#include "common/core/record_data.h"

#include <algorithm>

#include "common/tembrix/preparation_steps.h"
#include "common/tembrix/record_memory.h"
#include "ozr/types.h"

namespace ozr_core::tembrix {
namespace {

using ozr::core::record_data;
using namespace ozr::tembrix;

// The fill runs on the new array alone. A refused renewal returns first, so nothing is written
// through a field that has no room for `count` entries.
template <class Int>
bool renew_zeroed(pds_factor_record<Int>& record, Int*& field, int64_t count) {
  // `renew_array` gets the field by reference, so the fill below already works on the new address.
  if (!renew_array(record, field, count)) return false;
  std::fill_n(field, count, 0);
  return true;
}

// A factor that is made again keeps its arrays: fresh pages cost more than it takes to clear them.
template <class R, class Int>
bool provide_values(pds_factor_record<Int>& record, void*& field, int64_t count) {
  // `count` is in matrix elements, but R is a real type: 100 complex values need 200 reals, 100
  // real ones need 100.
  const int64_t reals = is_complex_type(record.matrix_type) ? 2 * count : count;
  // The block's size in bytes is turned into whole reals. A block of 1600 bytes holds 200 doubles
  // and so still serves 100 complex values. A larger block is kept as well, and a kept block still
  // has its old values.
  if (field && ozr::core::block_size(field) / int64_t{sizeof(R)} >= reals) return true;
  return renew_array<R>(record, field, reals);
}

// Each `&&` chain stops at the first refusal. Arrays renewed before it stay in the record, and
// those after it are not touched.
template <class R, class Int>
bool provide(pds_factor_record<Int>& record, record_data what, bool distributed) {
  switch (what) {
    // The offsets have room for one entry per off-diagonal element and one per local row. The sum
    // is widened first, so that it can't overflow a 32-bit Int.
    case record_data::graph:
      return renew_array(record, record.graph_columns, record.off_diagonal_count) &&
             (!distributed || renew_array(record, record.value_offsets,
                                          int64_t{record.off_diagonal_count} + record.local_rows));
    // The end lies one past the last index of a numbering from 1: an end of 101 means 100 entries.
    case record_data::row_lists:
      return renew_array(record, record.row_indices, record.row_index_end - 1);
    case record_data::update_lists:
      // Two lists are sized by the pairs and two by the sources, so a change to either count has
      // to reach both of its arrays.
      return renew_zeroed(record, record.update_tgt_col, record.n_update_pairs) &&
             renew_zeroed(record, record.update_tgt_rows, record.n_update_pairs) &&
             renew_zeroed(record, record.update_src_list, record.n_update_srcs) &&
             renew_zeroed(record, record.update_src_rows, record.n_update_srcs);
    // Only the arrays of the current matrix number are looked at. The upper values are asked for
    // when the record keeps both triangles.
    case record_data::factor:
      return provide_values<R>(record, record.lower_values[record.matrix_number], record.l_value_count) &&
             (!record.both_triangles ||
              provide_values<R>(record, record.upper_values[record.matrix_number], record.u_value_count));
  }
  // A request that none of the cases names counts as refused, and the exports report it as
  // `no_memory`.
  return false;
}

}  // namespace

// The two entries differ in the last argument alone: with `true` a request for the graph also
// renews `value_offsets`.
#define OZR_EXPORT(b, Int, R)                                                                               \
  extern "C" OZR_API int32_t ozr_pds_##b##pds_f_alloc_data(pds_factor_record<Int>* record,                  \
                                                           record_data what) {                              \
    return provide<R>(*record, what, false) ? 0 : step_status::no_memory;                                   \
  }                                                                                                         \
  extern "C" OZR_API int32_t ozr_cpds_##b##f_alloc_data(pds_factor_record<Int>* record, record_data what) { \
    return provide<R>(*record, what, true) ? 0 : step_status::no_memory;                                    \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr_core::tembrix
