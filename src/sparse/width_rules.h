// The few answers that callers with 64-bit indices see and callers with 32-bit ones don't. Both rely
// on theirs.
#pragma once

#include <cstdint>

namespace ozr::sparse {

template <class I>
struct width_rules;

template <>
struct width_rules<std::int64_t> {
  // Hints for a symmetric BSR mv, a CSR mm or a BSR mm are refused while rows have ends of their own.
  static constexpr bool refuses_four_array_hints = true;
  // So are hints for a CSR mm of a block-triangular or block-diagonal matrix.
  static constexpr bool refuses_block_type_mm_hints = true;
  // A block-diagonal BSR trsm that was announced transposed solves with the transposed storage.
  static constexpr bool solves_transposed_block_diagonal = true;
  // The LU smoother takes complex matrices.
  static constexpr bool smooths_complex = false;
};

template <>
struct width_rules<std::int32_t> {
  static constexpr bool refuses_four_array_hints = false;
  static constexpr bool refuses_block_type_mm_hints = false;
  static constexpr bool solves_transposed_block_diagonal = false;
  static constexpr bool smooths_complex = true;
};

}  // namespace ozr::sparse
