// What solves and sweeps need to know about the diagonal of a storage.
#pragma once

#include "common/sparse/records.h"

namespace ozr::sparse {

// Fills the diagonal record of a CSR or BSR storage of the handle with what a call of this kind reads: the
// positions and, for a stored diagonal, the values with their reciprocals or, of real blocks in the block types,
// LU factors. The ends of both triangles are there, too, unless a stored diagonal has a single entry in every
// row. What is there already stays, so calls of every kind can follow each other; ask again before each analysis.
//
// Sorts the handle's own storage first. Entries that a row stores twice are added up. After a failure the
// record holds what it held before.
template <class I>
status ensure_diagonal(handle<I>& matrix, storage<I>& of, const descriptor& how);

// Whether a solve can divide by the stored diagonal that was analysed; if not, callers answer invalid.
template <class I>
bool can_divide_by_diagonal(const storage<I>& of, const descriptor& how);

// Whether solves can multiply by what was made of the stored diagonal. Reciprocals of the smallest numbers overflow, so
// these have to be divided by.
template <class T, class I>
bool has_reciprocals(const storage<I>& of, const descriptor& how);

// The least that a solve with a CSR matrix row by row needs: the positions where every row is sorted and stores a single
// entry on the diagonal, which has a reciprocal where it is divided by. Answers false for all others, which take one of
// the functions around this one.
template <class T, class I>
bool find_regular_diagonal(handle<I>& matrix, const descriptor& how);

// The same for calls that aren't worth an analysis: answers invalid where they can't divide, and keeps nothing.
template <class T, class I>
status check_diagonal(const handle<I>& matrix, const descriptor& how);

// Lets the diagonal record of a triangle copy point to the values of the storage that it was made from.
template <class I>
void lend_diagonal_values(const storage<I>& of, storage<I>* copy);

}  // namespace ozr::sparse
