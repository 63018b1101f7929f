// The operands of sums and products that take a whole sparse handle.
#pragma once

#include "common/element.h"
#include "common/sparse/operand.h"
#include "src/sparse/call.h"
#include "src/sparse/transpose.h"
#include "src/sparse/values.h"

namespace ozr::sparse {

// Whether two handles can give a new one, apart from their sizes: two CSR matrices, or two BSR matrices of one
// block size, with values of one type.
template <class I>
status check_pair(operation op, const handle<I>& a, const handle<I>& b) {
  if (!is_known(op) || a.elements != b.elements) return status::invalid;
  if (a.format != b.format || (a.format != storage_format::csr && a.format != storage_format::bsr)) {
    return status::unsupported;
  }
  if (!a.storage || !b.storage) return status::failed;
  const operand<char, I> left(a.format, *a.storage), right(b.format, *b.storage);
  const bool differ = left.block_size != right.block_size;
  return left.is_pattern() || right.is_pattern() || differ ? status::unsupported : status::success;
}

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
