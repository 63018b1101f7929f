// The exported routines of an element type, under their common names.
#pragma once

#include "ozr/lapack.h"
#include "tests/support/call.h"
#include "tests/support/matrix.h"

namespace ozr::test {

template <class T>
struct entries;

#define OZR_ENTRIES(p, T)                                \
  template <>                                            \
  struct entries<T> {                                    \
    static constexpr auto getrf = ozr_lapack_##p##getrf; \
    static constexpr auto potrf = ozr_lapack_##p##potrf; \
    static constexpr auto trtri = ozr_lapack_##p##trtri; \
  };
OZR_FOR_ALL_TYPES(OZR_ENTRIES)
#undef OZR_ENTRIES

}  // namespace ozr::test
