// Where a routine of ours has taken the place of OpenBLAS's, that remains behind the name of its C interface. These are
// the codes of options there, for capitals; 0 for a letter that is invalid.
#pragma once

#include <cstdint>

namespace ozr_core {

inline constexpr int32_t by_columns = 102;
constexpr int32_t cblas_trans(char trans) {
  return trans == 'N' ? 111 : trans == 'T' ? 112 : trans == 'C' ? 113 : 0;
}
constexpr int32_t cblas_uplo(char uplo) { return uplo == 'U' ? 121 : uplo == 'L' ? 122 : 0; }
constexpr int32_t cblas_diag(char diag) { return diag == 'N' ? 131 : diag == 'U' ? 132 : 0; }
constexpr int32_t cblas_side(char side) { return side == 'L' ? 141 : side == 'R' ? 142 : 0; }

}  // namespace ozr_core
