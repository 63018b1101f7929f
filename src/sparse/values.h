// How old the copies are that a handle keeps of its values.
//
// A generation of copies begins with every optimise step, and when a call has changed values. Their structures
// stay; values are copied again where they are needed. So one call never mixes two moments, though callers may
// change the arrays that they lent at any time.
#pragma once

#include "common/sparse/row_view.h"

namespace ozr::sparse {

// Begins a new generation. A storage that had to leave the caller's arrays takes over what these hold now.
template <class I>
void renew_values(handle<I>& matrix);

// Ends what a rearranged storage has to do with the caller's arrays: it keeps what they hold now.
template <class I>
void forget_lent_values(handle<I>& matrix);

// For calls that nobody announced, before they ask for a copy: it has to be of this moment.
template <class I>
void read_values_anew(handle<I>& matrix) {
  if (!matrix.storage || !has_lines(matrix.format)) return;  // lists of entries have no copies
  if (!matrix.storage->owns_arrays) matrix.outdated = every_copy;
}

// Whether the copy was made from older values. Whoever asks brings it up to date.
template <class I>
bool is_outdated(const handle<I>& matrix, outdated_copy copy) {
  return (matrix.outdated & copy) != 0;
}
template <class I>
void mark_renewed(handle<I>& matrix, outdated_copy copy) {
  matrix.outdated &= ~I{copy};
}

}  // namespace ozr::sparse
