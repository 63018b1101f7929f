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

// The class by which analyses choose their data layout.
int32_t processor_class();

// Makes a handle around a copy of this storage or COO storage.
template <class I, class Storage, class Handle>
status make_handle(element_code elements, storage_format format, const Storage& matrix, Handle** result) {
  auto* const made = new_record<Handle>();
  auto* const own = new_record<Storage>();
  if (!made || !own) {
    ozr_serv_free(made);
    ozr_serv_free(own);
    return status::no_memory;
  }
  *own = matrix;
  made->elements = elements;
  made->format = format;
  made->index_base = static_cast<int32_t>(matrix.index_base);
  made->memory = memory_hint::copies;
  made->processor_class = processor_class();
  made->rows = matrix.rows;
  made->columns = matrix.columns;
  made->storage = reinterpret_cast<storage<I>*>(own);
  *result = made;
  return status::success;
}

}  // namespace ozr_core
