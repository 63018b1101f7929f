// A sparse matrix as products read it: its lines together with their values.
#pragma once

#include "src/sparse/row_view.h"

namespace ozr::sparse {

template <class T, class I>
struct operand : row_view<I> {
  const T* values = nullptr;  // null: a pattern
  bool blocks_by_columns = false;

  operand() = default;
  operand(storage_format format, const storage<I>& from, const void* values)
      : row_view<I>(format, from),
        values(static_cast<const T*>(values)),
        blocks_by_columns(format == storage_format::bsr && from.block_layout != 0) {}
  operand(storage_format format, const storage<I>& from) : operand(format, from, from.values) {}
};

}  // namespace ozr::sparse
