// Row pointers that count from 1.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace ozr::spblas {

// Turns the lengths of rows, at ic[1] to ic[rows], into row pointers. When there are too many entries for
// them, info names the first row that can't be told, and that one is left empty with all that follow.
template <class I>
void add_up_rows(I* ic, I rows, I* info) {
  ic[0] = 1;
  for (I i = 1; i <= rows; ++i) {
    I next;
    if (__builtin_add_overflow(ic[i - 1], ic[i], &next)) {
      *info = i;
      return std::fill(ic + i, ic + rows + 1, ic[i - 1]);
    }
    ic[i] = next;
  }
}

}  // namespace ozr::spblas
