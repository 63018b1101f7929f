// How a kernel reads the stored entries of a sparse matrix.
#pragma once

#include <limits>

#include "common/sparse/kernel_records.h"

namespace ozr_core::spblas {

using ozr::sparse::interpretation;

struct range {
  int64_t begin, end;
};

// Which stored entries count, and where op(M) has them: an entry (i, j) acts in its own place, in place (j,
// i) when transposed, or in both when mirrored.
struct request {
  bool by_rows : 1;  // layout of the dense operands
  bool lower : 1, upper : 1;
  bool off_diagonal : 1, on_diagonal : 1;
  bool unit : 1;        // ones on the diagonal, whatever is stored there
  bool conjugated : 1;  // all values; what follows comes on top of it
  bool transposed : 1;
  bool mirrored : 1, mirror_conjugated : 1, mirror_negated : 1;

  constexpr bool all_count() const { return lower && upper && off_diagonal && on_diagonal; }

  // The columns of row i in which stored entries count.
  constexpr range columns_of(int64_t i) const {
    if (!off_diagonal) return {i, i + on_diagonal};
    return {lower ? 0 : i + !on_diagonal, upper ? std::numeric_limits<int64_t>::max() : i + on_diagonal};
  }
};

// What is left to ask of a matrix that is read as its transpose.
constexpr request without_transposition(request ask) {
  if (!ask.transposed) return ask;
  ask.transposed = false;
  const bool lower = ask.lower;
  ask.lower = ask.upper;
  ask.upper = lower;
  return ask;
}

// Alpha for a kernel, which takes an antisymmetric matrix for its transpose.
template <class T>
T factor_for(const interpretation& how, T alpha) {
  return how.type == ozr::sparse::matrix_type::antisymmetric && transposes(how.op) ? -alpha : alpha;
}

// With whole blocks the matrix itself tells which of them count.
constexpr request request_of(const interpretation& how, bool by_rows, bool whole_blocks = false) {
  using enum ozr::sparse::matrix_type;
  const auto is = [&](auto... types) { return (... || (how.type == types)); };
  const bool conjugated = conjugates(how.op), transposed = transposes(how.op);
  const bool mirrored = is(symmetric, hermitian, antisymmetric);
  const bool one_triangle = mirrored || is(triangular) || (is(block_triangular) && !whole_blocks);
  const bool one_diagonal = is(diagonal) || (is(block_diagonal) && !whole_blocks);
  const bool unit = how.unit && !is(general, antisymmetric);
  return {
      .by_rows = by_rows,
      .lower = !one_triangle || how.lower,
      .upper = !one_triangle || !how.lower,
      .off_diagonal = !one_diagonal,
      .on_diagonal = !is(antisymmetric) && (!unit || whole_blocks),
      .unit = unit,
      // The transpose of a Hermitian matrix is its conjugate.
      .conjugated = conjugated != (is(hermitian) && transposed),
      .transposed = transposed && !mirrored,
      .mirrored = mirrored,
      .mirror_conjugated = is(hermitian),
      .mirror_negated = is(antisymmetric),
  };
}

}  // namespace ozr_core::spblas
