// Copies of a general CSR matrix that suit the processor better than the lines themselves.
// See packed_product.
#pragma once

#include "common/sparse/operand.h"
#include "common/work_time.h"
#include "src/sparse/products.h"

namespace ozr::sparse {

// Whether so many products with the transposed matrix would be faster with a copy, given how long it takes to transpose
// it. The stored lines lie one behind the other.
template <class T, class I>
bool suits_transposed_copies(const operand<T, I>& stored, I expected_calls, work_time transposing);

// Prepares the storage of an operation for many products with a vector, and says by which function: null when the lines
// are the better choice. Expected calls of 199 and 299 ask for slices and for slabs. The values of `rows` are conjugated when
// `conjugated` is set, and `stored` is what a product takes that needs none of these lines. A function that an earlier
// analysis has chosen stays. After a failure there is no copy.
template <class T, class I>
status pack(storage<I>& of, const operand<T, I>& rows, bool conjugated, I expected_calls, work_time stored,
            bool may_use_slabs, prepared_product<T, I>*& function);

}  // namespace ozr::sparse
