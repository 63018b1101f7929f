// Results that become handles.
#pragma once

#include "common/core/sparse_handles.h"
#include "src/sparse/storage.h"

namespace ozr::sparse {

template <class I>
struct result_form {
  storage_format format;  // CSR or BSR
  std::int32_t base;
  I rows = 0, columns = 0, block_size = 1;
  bool blocks_by_columns = false;
  bool sorted = false;
};

// Makes a handle that takes over the arrays and the settings of the first operand. When that fails, the
// arrays stay where they are.
template <class T, class I, class Handle>
status make_result(const handle<I>& first, const result_form<I>& form, line_arrays<I, T>& arrays,
                   Handle** result) {
  // The core makes it empty: it would go through all indices, to see that they are valid.
  I* const none = nullptr;
  T* const no_values = nullptr;
  const std::int32_t layout = form.blocks_by_columns ? OZR_SPARSE_COLUMN_MAJOR : OZR_SPARSE_ROW_MAJOR;
  Handle* made = nullptr;
  const int created = form.format == storage_format::bsr
                          ? core::create_bsr(&made, form.base, layout, I{0}, I{0}, form.block_size, none,
                                             none, none, no_values)
                          : core::create_csr(&made, form.base, I{0}, I{0}, none, none, none, no_values);
  if (created != OZR_SPARSE_SUCCESS) return status{created};
  storage<I>& own = *made->storage;
  made->rows = own.rows = form.rows;
  made->columns = own.columns = form.columns;
  own.nnz = arrays.row_start[form.rows] - static_cast<I>(form.base);
  own.sorted = form.sorted;
  install_arrays(own, arrays);
  made->memory = first.memory;
  made->processor_class = first.processor_class;
  *result = made;
  return status::success;
}

}  // namespace ozr::sparse
