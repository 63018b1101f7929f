// What a kernel is asked for, read from the letters of its name.
#pragma once

#include <cstdint>
#include <limits>

namespace ozr_core::spblas {

struct range {
  int64_t begin, end;
};

// Which stored entries count, and where op(M) has them: an entry (i, j) acts in its own place, in place (j,
// i) when transposed, or in both when mirrored.
struct request {
  bool zero_based : 1;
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

constexpr request read(const char* letters) {
  const char operation = letters[1], type = letters[2], triangle = letters[3];
  const bool unit = letters[4] == 'u';
  return {
      .zero_based = letters[0] == '0',
      .by_rows = letters[5] == 'c',
      .lower = triangle != 'u',
      .upper = triangle != 'l',
      .off_diagonal = type != 'd',
      .on_diagonal = !unit && type != 'a',
      .unit = unit,
      // The transpose of a Hermitian matrix is its conjugate.
      .conjugated = operation == 'c' || operation == 's' || (operation == 't' && type == 'h'),
      .transposed = (operation == 't' || operation == 'c') && (type == 'g' || type == 't'),
      .mirrored = type == 's' || type == 'h' || type == 'a',
      .mirror_conjugated = type == 'h',
      .mirror_negated = type == 'a',
  };
}

}  // namespace ozr_core::spblas
