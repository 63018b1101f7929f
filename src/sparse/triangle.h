// A symmetric matrix of which one triangle counts, completed: products, solves, sweeps and triple products
// all read the same copy.
//
// It holds the entries of that triangle, their mirror images and one diagonal entry in every row. Indices
// count from 0, rows are sorted and lie one behind the other; diagonal->diag_pos tells where the diagonal is.
// Entries that a row stores twice stay two, except on the diagonal, where they are added up.
#pragma once

#include "common/sparse/records.h"

namespace ozr::sparse {

// The handle's place for the copy. Every fill but `lower` means the upper triangle.
template <class I>
storage<I>*& triangle_of(handle<I>& matrix, fill_mode fill) {
  return fill == fill_mode::lower ? matrix.lower_storage : matrix.upper_storage;
}

template <class I>
const storage<I>* triangle_of(const handle<I>& matrix, fill_mode fill) {
  return fill == fill_mode::lower ? matrix.lower_storage : matrix.upper_storage;
}

// Makes sure that the copy is there. In its `values` mirrored entries are equal, and 0 stands on the diagonal
// where the matrix stores nothing.
//
// CSR and BSR only. A matrix that isn't square: unsupported; an index outside of it: invalid; more entries
// than the index type counts: no_memory. Nothing has changed then.
template <class I>
status ensure_triangle(handle<I>& matrix, fill_mode fill);

// The same copy read as Hermitian: mirrored entries are conjugated, and a unit diagonal is 1 where nothing is
// stored. The values stay right until the next call for the other kind of diagonal.
template <class T, class I>
status ensure_hermitian(handle<I>& matrix, fill_mode fill, diagonal_kind diagonal, const T*& values);

}  // namespace ozr::sparse
