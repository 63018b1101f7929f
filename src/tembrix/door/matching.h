// What the values of a matrix say about good pivots. Pivots are chosen inside a supernode only, so large
// entries must be near the diagonal before the matrix is ordered.
//
// Both forms rest on the matching of rows to columns that has the largest product of moduli, each rounded up to a
// power of two: a good pivot needs no more, and with whole numbers the search is several times as fast. It comes with
// an exact scaling, by powers of two, after which matched entries are at least 1/2 and no entry is above 2. They throw
// a `failure`, OZR_TEMBRIX_SINGULAR when there is no matching.
#pragma once

#include <cstdint>

#include "common/tembrix/failure.h"

namespace ozr::tembrix::door {

// An array that isn't there asks for nothing.
template <class Int>
struct pivot_aids {
  workspace<Int> matched_row;  // LU: the row that comes to the diagonal of each column, from 0
  workspace<Int> partner;      // symmetric: the row that each must stay beside, from 0, or -1
  workspace<double> scaling;   // a factor for each column, then one for each row
};

// The sizes of all entries of a square matrix in compressed rows from 0, without repeats, as exponent_of tells them.
template <class Int>
struct sizes_by_rows {
  int64_t n;
  const int64_t* row_start;
  const Int* col_index;
  const std::int16_t* exponents;
};

// The matched rows and the scaling. Factors lie between 2^-most_exponent and 2^most_exponent; where the
// matching's own don't, rows and columns are only scaled by their largest entries.
template <class Int>
pivot_aids<Int> match_rows(const sizes_by_rows<Int>& matrix, int most_exponent);

// For a symmetric matrix: equal factors on both sides, and the matched rows that need each other for a 2 x 2
// pivot because one has a weak diagonal.
template <class Int>
pivot_aids<Int> match_pairs(const sizes_by_rows<Int>& matrix, int most_exponent);

}  // namespace ozr::tembrix::door
