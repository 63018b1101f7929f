// Sums and products of two handles into a new one. The layer forms the first and the core the second, so both
// ask here what goes together and what a result inherits.
#pragma once

#include "common/sparse/descriptor.h"
#include "common/sparse/row_view.h"

namespace ozr::sparse {

// Everything but the sizes: two CSR matrices, or two BSR matrices of one block size, with values of one type.
template <class I>
status check_pair(operation op, const handle<I>& a, const handle<I>& b) {
  if (!is_known(op) || a.elements != b.elements) return status::invalid;
  if (a.format != b.format || (a.format != storage_format::csr && a.format != storage_format::bsr)) {
    return status::unsupported;
  }
  if (!a.storage || !b.storage) return status::failed;
  const auto is_pattern = [](const handle<I>& of) {
    return !of.storage->values && row_view<I>(of).total() > 0;
  };
  const bool differ = row_view<I>(a).block_size != row_view<I>(b).block_size;
  return is_pattern(a) || is_pattern(b) || differ ? status::unsupported : status::success;
}

// A result is analysed as its first operand would be.
template <class I>
void inherit_settings(const handle<I>& a, handle<I>& result) {
  result.memory = a.memory;
  result.processor_class = a.processor_class;
}

}  // namespace ozr::sparse
