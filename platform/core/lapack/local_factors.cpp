// Factorisations of a block inside a larger matrix, for the tasks that bring the whole one forward. They run
// on the calling thread alone and answer 0, or another number when the block couldn't be factored. Pivots and
// `info` count from the block's own first row. A zero pivot or a minor that isn't positive is told by `info`.
#include <cstddef>

#include "ozr/types.h"
#include "platform/core/core.h"

// Tests make the block fail that starts at a row of the whole matrix.
#define OZR_DEFINE_LOCAL_FACTORS(p, T)                                                                      \
  void p##getrf_(const int64_t*, const int64_t*, T*, const int64_t*, int64_t*, int64_t*);                   \
  void p##potrf_(const char*, const int64_t*, T*, const int64_t*, int64_t*, size_t);                        \
  OZR_API int64_t ozr_lapack_##p##getrf_local(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, \
                                              int64_t* ipiv, int64_t* info, const int64_t*,                 \
                                              const int64_t* first_row) {                                   \
    p##getrf_(m, n, a, lda, ipiv, info);                                                                    \
    return ozr_core::tuned("local getrf fails", *first_row, *info < 0);                                     \
  }                                                                                                         \
  OZR_API decltype(ozr_lapack_##p##getrf_local) ozr_lapack_x##p##getrf_local                                \
      __attribute__((alias("ozr_lapack_" #p "getrf_local")));                                               \
  OZR_API int64_t ozr_lapack_##p##potrf_local(const char* uplo, const int64_t* n, T* a, const int64_t* lda, \
                                              int64_t* info, const int64_t*,                                \
                                              const int64_t* before_first_row) {                            \
    p##potrf_(uplo, n, a, lda, info, 1);                                                                    \
    return ozr_core::tuned("local potrf fails", *before_first_row + 1, *info < 0);                          \
  }

extern "C" {
OZR_FOR_ALL_TYPES(OZR_DEFINE_LOCAL_FACTORS)
}
