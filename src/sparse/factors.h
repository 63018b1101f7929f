// The operands of sums and products that take a whole sparse handle.
#pragma once

#include "common/element.h"
#include "common/sparse/operand.h"
#include "src/sparse/call.h"
#include "src/sparse/transpose.h"
#include "src/sparse/values.h"

namespace ozr::sparse {

// op(A) in the lines of the matrix's own format
template <class T, class I>
status prepare(handle<I>& matrix, operation op, operand<T, I>& prepared) {
  if (op != operation::plain) {
    read_values_anew(matrix);
    const status made = ensure_transposed(matrix, op);
    if (made != status::success) return made;
  }
  const storage<I>* const from = op == operation::plain ? matrix.storage : matrix.transposed_storage;
  if (!from) return status::failed;
  const bool conjugated = is_complex<T> && op == operation::conj_transposed;
  prepared = operand<T, I>(matrix.format, *from, conjugated ? from->conj_values : from->values);
  return prepared.is_pattern() ? status::unsupported : status::success;
}

}  // namespace ozr::sparse
