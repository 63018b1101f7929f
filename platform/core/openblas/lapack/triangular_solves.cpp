// Solves with triangular matrices. Those that take care against overflow leave out elements of bands.
#include <algorithm>

#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"

namespace {

using namespace ozr;
using namespace ozr_core;

// For the transpose of a lower triangle, complex latbs leaves out an element that stands alone below the diagonal: every one
// in a band of two diagonals, else the last. Estimates of a band's condition build on that. So it gets a diagonal of zeros
// more, and an equation for 0. An estimate doesn't look at `info` before it goes on, but a scale of 0 ends it.
template <class T, class Latbs>
void solve_transposed(Latbs* original, const char* trans, const char* diag, const char* normin, int64_t n,
                      int64_t kd, const T* ab, int64_t ldab, T* x, real_of<T>* scale, real_of<T>* cnorm,
                      int64_t* info) {
  const int64_t order = n + 1, beside = kd + 1, height = kd + 2;
  const auto band = workspace<T>::zeroed(height * order), solution = workspace<T>::zeroed(order);
  const auto norms = workspace<real_of<T>>::zeroed(order);
  *info = core::kernel_failed;
  *scale = 0;
  if (!band || !solution || !norms) return;
  for (int64_t j = 0; j < n; ++j) std::copy_n(ab + j * ldab, std::min(kd + 1, n - j), &band[j * height]);
  band[n * height] = 1;
  std::copy_n(x, n, solution.data());
  std::copy_n(cnorm, n, norms.data());
  call(original, "L", trans, diag, normin, &order, &beside, band.data(), &height, solution.data(), scale,
       norms.data(), info);
  std::copy_n(solution.data(), n, x);
  std::copy_n(norms.data(), n, cnorm);
}

}  // namespace

#define OZR_MEND_BAND_SOLVE(p, T)                                                                            \
  OZR_ORIGINAL(p##latbs)                                                                                     \
  void __wrap_##p##latbs_(const char* uplo, const char* trans, const char* diag, const char* normin,         \
                          const int64_t* n, const int64_t* kd, const T* ab, const int64_t* ldab, T* x,       \
                          real_of<T>* scale, real_of<T>* cnorm, int64_t* info) {                             \
    if (!is_letter(*uplo, 'L') || is_letter(*trans, 'N') || *n < 2 || *kd < 1 || *ldab <= *kd)               \
      return call(__real_##p##latbs_, uplo, trans, diag, normin, n, kd, ab, ldab, x, scale, cnorm, info);    \
    solve_transposed<T>(__real_##p##latbs_, trans, diag, normin, *n, *kd, ab, *ldab, x, scale, cnorm, info); \
  }
OZR_FOR_COMPLEX_TYPES(OZR_MEND_BAND_SOLVE)

// OpenBLAS's trtrs knows some letters only as capitals.
#define OZR_MEND_LETTERS(p, T)                                                                           \
  OZR_ORIGINAL(p##trtrs)                                                                                 \
  void __wrap_##p##trtrs_(const char* uplo, const char* trans, const char* diag, const int64_t* n,       \
                          const int64_t* nrhs, const T* a, const int64_t* lda, T* b, const int64_t* ldb, \
                          int64_t* info) {                                                               \
    const char letters[] = {capital(*uplo), capital(*diag)};                                             \
    call(__real_##p##trtrs_, &letters[0], trans, &letters[1], n, nrhs, a, lda, b, ldb, info);            \
  }
OZR_FOR_ALL_TYPES(OZR_MEND_LETTERS)
