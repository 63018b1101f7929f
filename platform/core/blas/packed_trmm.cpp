// B := alpha op(A) B or alpha B op(A), with a triangle A in packed storage: its columns one after the other.
#include "ozr/blas.h"

#define OZR_TPMV(p, T)                                                                      \
  extern "C" void ozr_blas_##p##tpmv(const char* uplo, const char* trans, const char* diag, \
                                     const int64_t* n, const T* ap, T* x, const int64_t* incx);
OZR_FOR_REAL_TYPES(OZR_TPMV)

namespace {

// Each column of B is a product of its own; from the right each row is one with the transposed triangle.
template <class T, class Tpmv>
void multiply(const Tpmv& tpmv, bool left, const char* uplo, bool transposed, const char* diag, int64_t m,
              int64_t n, T alpha, const T* ap, T* b, int64_t ldb) {
  const char trans = transposed == left ? 'T' : 'N';
  const int64_t order = left ? m : n, lines = left ? n : m;
  const int64_t along = left ? 1 : ldb, across = left ? ldb : 1;
  for (int64_t line = 0; line < lines; ++line) {
    T* const x = b + line * across;
    if (alpha != T(0)) tpmv(uplo, &trans, diag, &order, ap, x, &along);
    for (int64_t i = 0; i < order; ++i) x[i * along] = alpha == T(0) ? T(0) : alpha * x[i * along];
  }
}

}  // namespace

#define OZR_PACKED_TRMM(p, T)                                                                          \
  extern "C" OZR_API decltype(ozr_blas_##p##ptrmm) ozr_blas_x##p##ptrmm;                               \
  void ozr_blas_x##p##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag,  \
                            const int64_t* m, const int64_t* n, const T* alpha, const T* ap, T* b,     \
                            const int64_t* ldb) {                                                      \
    multiply(ozr_blas_##p##tpmv, (*side & ~0x20) == 'L', uplo, (*transa & ~0x20) != 'N', diag, *m, *n, \
             *alpha, ap, b, *ldb);                                                                     \
  }
OZR_FOR_REAL_TYPES(OZR_PACKED_TRMM)
