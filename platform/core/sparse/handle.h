// What the services of sparse handles share.
#pragma once

#include "platform/core/services.h"
#include "src/sparse/records.h"

namespace ozr_core {

using namespace ozr::sparse;

// A record full of zeros, or null when memory is refused.
template <class Record>
Record* new_record() {
  return static_cast<Record*>(ozr_serv_calloc(1, sizeof(Record), 0));
}

// Frees a storage with everything that was made for it.
template <class I>
void free_storage(storage<I>* matrix);

}  // namespace ozr_core
