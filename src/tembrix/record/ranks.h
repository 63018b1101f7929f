// A factor record with the ranks that work on it. The steps on a record are written once, for any number of
// ranks: the names of the in-core solver run them on this process alone, those of the distributed one on all
// ranks of the record's communicator.
#pragma once

#include <cstdint>

#include "common/core/services.h"
#include "common/tembrix/preparation_steps.h"
#include "common/tembrix/record_memory.h"
#include "common/tembrix/records.h"
#include "ozr/types.h"
#include "src/tembrix_cluster/communicator.h"

namespace ozr::tembrix {

enum class reach { in_core, distributed };

template <class Int>
class record_ranks : public communicator {
 public:
  record_ranks(pds_factor_record<Int>& record, reach how)
      : communicator(how == reach::distributed ? communicator(record.communicator) : communicator()),
        record(record),
        is_distributed(how == reach::distributed) {}

  // An array that every rank gets or none. All ranks ask at the same point, each for a count of its own.
  template <class T>
  record_array<T> array(std::int64_t count) const {
    workspace<T> made(count, record_alignment);
    if (is_distributed && !all_obtained(static_cast<bool>(made), count * std::int64_t{sizeof(T)})) return {};
    return {record, std::move(made)};
  }

  pds_factor_record<Int>& record;
  const bool is_distributed;

 private:
  // Leaves every rank's outcome, request and memory in the record, and lets rank 0 name those that failed.
  bool all_obtained(bool obtained, std::int64_t bytes) const {
    const std::int32_t failed = obtained ? 0 : -1;
    gather_everywhere(&failed, 1, record.rank_alloc_failed);
    gather_everywhere(&bytes, 1, record.rank_mem_requested);
    gather_everywhere(&record.bytes_held, 1, record.rank_mem_held);
    constexpr double gigabyte = 1 << 30;
    bool everywhere = true;
    for (int other = 0; other < size(); ++other) {
      if (record.rank_alloc_failed[other] == 0) continue;
      everywhere = false;
      if (!is_root() || record.message_level == 0) continue;
      const long long asked = record.rank_mem_requested[other];
      core::print("RANK #%3d failed to allocate %4.4f Gb (%lld). Memory already allocated %4.4f Gb\n", other,
                  asked / gigabyte, asked, record.rank_mem_held[other] / gigabyte);
    }
    return all(everywhere);
  }
};

// What step(ranks, arguments...) answers, the same on all ranks. Without message passing for its communicator
// a record gets no step.
template <class Int, class Step, class... Arguments>
std::int32_t run_step(pds_factor_record<Int>* record, reach how, const Step& step, Arguments... arguments) {
  const record_ranks<Int> ranks(*record, how);
  if (!ranks) return step_status::no_memory;
  return static_cast<std::int32_t>(ranks.agree(step(ranks, arguments...)));
}

// Exports a step under a name. Behind its reach and integer stand the step and what it takes, for this `record`.
#define OZR_EXPORT_STEP(name, how, Int, ...)                        \
  extern "C" OZR_API int32_t name(pds_factor_record<Int>* record) { \
    return run_step(record, reach::how, __VA_ARGS__);               \
  }

}  // namespace ozr::tembrix
