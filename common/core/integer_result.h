// How integer matrix products end: C := alpha S + beta C + offset, rounded and clamped to 32 bits. The core's
// kernels and the layer's own product both do it here, so that they store the same numbers.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "common/options.h"

namespace ozr {

// The offsets of C: one for all elements, one for each row or one for each column.
struct result_offsets {
  enum kind_type : char { fixed = 'F', by_row = 'C', by_column = 'R' };

  kind_type kind;
  const std::int32_t* values;

  static constexpr kind_type parse(char letter) {
    return is_letter(letter, 'C') ? by_row : is_letter(letter, 'R') ? by_column : fixed;
  }
  constexpr const std::int32_t* at(std::int64_t row, std::int64_t column) const {
    return values + (kind == by_row ? row : kind == by_column ? column : 0);
  }
};

struct integer_result {
  double alpha, beta;
  result_offsets offsets;

  // Stores some rows of a column of C. With beta 0 what stood there isn't read.
  void store(std::int64_t row, std::int64_t column, std::int64_t rows, const double* sums,
             std::int32_t* c) const {
    const std::int32_t* const offset = offsets.at(row, column);
    const std::int64_t step = offsets.kind == offsets.by_row;
    for (std::int64_t i = 0; i < rows; ++i) {
      const double old = beta == 0 ? 0 : beta * c[i];
      // One rounding here, so that no compiler chooses another one.
      c[i] = round(std::fma(alpha, sums[i], old) + offset[i * step]);
    }
  }

  // Halves go away from zero; a NaN becomes the least number.
  static std::int32_t round(double value) {
    constexpr double least = std::numeric_limits<std::int32_t>::min(),
                     most = std::numeric_limits<std::int32_t>::max();
    return static_cast<std::int32_t>(std::min(std::max(least, value + std::copysign(0.5, value)), most));
  }
};

}  // namespace ozr
