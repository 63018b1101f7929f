// Transposed matrices.
#pragma once

#include <cstdint>

#include "common/sparse/records.h"
#include "common/sparse/row_view.h"
#include "src/sparse/storage.h"

namespace ozr::sparse {

// Where a line names an index several times: the order in which its entries stand in the transposed matrix.
enum class repeated_entries { in_stored_order, reversed };

// The lines of the transposed matrix, sorted whatever the order in the source. Blocks are transposed within
// their layout. The result is the same for any number of parts; few are used where a matrix has many columns
// and few entries. Answers invalid when an index lies outside the matrix.
template <class I, class T>
status transpose_arrays(const row_view<I>& lines, const T* values, bool conjugated, repeated_entries repeated,
                        std::int64_t parts, line_arrays<I, T>& result);

// Makes sure that the handle of a CSR, CSC or BSR matrix has its transposed storage, with the values that the
// operation asks for: of complex matrices `values` when transposed, `conj_values` when conjugated.
template <class I>
status ensure_transposed(handle<I>& matrix, operation op);

// Makes sure of the conjugated values of a complex matrix whose lines lie one behind the other.
template <class T, class I>
status ensure_conjugated(handle<I>& matrix);

}  // namespace ozr::sparse
