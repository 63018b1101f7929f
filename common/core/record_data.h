// What a step on a factor record asks of the core: arrays whose sizes it has just found.
#pragma once

#include <cstdint>

#include "common/tembrix/builds.h"
#include "common/tembrix/records.h"

namespace ozr::core {

enum class record_data : std::int32_t {
  // `graph_columns` for `off_diagonal_count` entries. With several ranks also `value_offsets`, for as many and
  // the local rows.
  graph = -1002,
  row_lists = -1011,     // `row_indices`
  update_lists = -1014,  // the four lists of sources and targets, zeroed
  factor = -1017,        // `l_value_count` and `u_value_count` values for the current matrix number
};

// Answers 0, or what the step hands on to its caller. The arrays count in `bytes_held`.
template <class Int>
using record_allocator = std::int32_t (*)(tembrix::pds_factor_record<Int>*, record_data);

// The services of a build, `in_core` and `distributed`.
template <class Int, class R>
struct record_allocators;

#define OZR_DECLARE(b, Int, R)                                                                               \
  extern "C" std::int32_t core_ozr_pds_##b##pds_f_alloc_data(tembrix::pds_factor_record<Int>*, record_data); \
  extern "C" std::int32_t core_ozr_cpds_##b##f_alloc_data(tembrix::pds_factor_record<Int>*, record_data);    \
  template <>                                                                                                \
  struct record_allocators<Int, R> {                                                                         \
    static constexpr record_allocator<Int> in_core = core_ozr_pds_##b##pds_f_alloc_data;                     \
    static constexpr record_allocator<Int> distributed = core_ozr_cpds_##b##f_alloc_data;                    \
  };
OZR_FOR_TEMBRIX_BUILDS(OZR_DECLARE)
#undef OZR_DECLARE

}  // namespace ozr::core
