/* Scaled copies of matrices, transposed or not. */
#ifndef OZR_TRANS_H
#define OZR_TRANS_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* B := alpha op(A), for a rows by cols matrix A, and the same in place, where ldb holds for the result.
   Arguments go by value. ordering is 'R' for matrices by rows and 'C' for those by columns; trans is 'N', 'T',
   'C' or, to conjugate only, 'R'. Other letters are reported, and nothing is copied. omatcopy2_seq has a distance
   between neighbours in a column (or row), too. */
#define OZR_DECLARE_MATRIX_COPIES(p, T)                                                                    \
  OZR_API void ozr_trans_ozr_##p##omatcopy(char ordering, char trans, int64_t rows, int64_t cols, T alpha, \
                                           const T* a, int64_t lda, T* b, int64_t ldb);                    \
  OZR_API void ozr_trans_ozr_##p##imatcopy(char ordering, char trans, int64_t rows, int64_t cols, T alpha, \
                                           T* a, int64_t lda, int64_t ldb);                                \
  OZR_API void ozr_trans_ozr_##p##omatcopy2_seq(char ordering, char trans, int64_t rows, int64_t cols,     \
                                                T alpha, const T* a, int64_t lda, int64_t stridea, T* b,   \
                                                int64_t ldb, int64_t strideb);
OZR_FOR_ALL_TYPES(OZR_DECLARE_MATRIX_COPIES)
#undef OZR_DECLARE_MATRIX_COPIES

OZR_END_DECLARATIONS

#endif
