// What the services of sparse handles share.
#pragma once

#include "common/sparse/records.h"
#include "platform/core/services.h"

namespace ozr_core {

using namespace ozr::sparse;

// A record full of zeros, or null when memory is refused.
template <class Record>
Record* new_record() {
  return static_cast<Record*>(ozr_serv_calloc(1, sizeof(Record), 0));
}

}  // namespace ozr_core
