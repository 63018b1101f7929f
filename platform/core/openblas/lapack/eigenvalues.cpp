// Eigenvalues of general matrices. The iteration takes small matrices for zero, and doesn't end for elements that aren't
// numbers.
#include <algorithm>

#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"
#include "platform/core/openblas/lapack/matrices.h"

namespace {

using namespace ozr;
using namespace ozr_core;

// The arguments of a sweep from the seventh on, as they lie on the stack.
struct sweep_rest {
  void* others[19];
};
using sweep = void(const void*, const void*, const void*, const void*, const int64_t* first,
                   const int64_t* last, sweep_rest);

template <class T>
void clear_below(int64_t first, int64_t last, void* const* matrix) {
  T* const h = static_cast<T*>(matrix[0]);
  const int64_t ldh = *static_cast<const int64_t*>(matrix[1]);
  for (int64_t j = first - 1; j < last; ++j)
    for (int64_t i = j + 2; i < std::min(j + 4, last); ++i) h[i + j * ldh] = T(0);
}

}  // namespace

// Balancing refuses a matrix with elements that aren't numbers, but its callers go on with what it should have written.
#define OZR_BALANCE(p, T)                                                                            \
  OZR_ORIGINAL(p##gebal)                                                                             \
  void __wrap_##p##gebal_(const char* job, const int64_t* n, T* a, const int64_t* lda, int64_t* ilo, \
                          int64_t* ihi, real_of<T>* scale, int64_t* info) {                          \
    const bool scales = is_letter(*job, 'S') || is_letter(*job, 'B');                                \
    if (!scales || *lda < *n || has_numbers(*n, a, *lda, *n))                                        \
      return call(__real_##p##gebal_, job, n, a, lda, ilo, ihi, scale, info);                        \
    *info = -3;                                                                                      \
    *ilo = 1;                                                                                        \
    *ihi = *n;                                                                                       \
    std::fill_n(scale, *n, real_of<T>(1));                                                           \
  }
OZR_FOR_ALL_TYPES(OZR_BALANCE)

// The QR iteration doesn't end for such a matrix. Real types have an array for imaginary parts.
#define OZR_HSEQR(p, T, ...)                                                                                \
  OZR_ORIGINAL(p##hseqr)                                                                                    \
  void __wrap_##p##hseqr_(const char* job, const char* compz, const int64_t* n, const int64_t* ilo,         \
                          const int64_t* ihi, T* h, const int64_t* ldh, T* w,                               \
                          __VA_OPT__(T* __VA_ARGS__, ) T* z, const int64_t* ldz, T* work,                   \
                          const int64_t* lwork, int64_t* info) {                                            \
    if (is_idle(*n, *ilo, *ihi, *lwork, *ldh) || *ldz < rows_for(compz, *n) || has_numbers(*n, h, *ldh, 1)) \
      return call(__real_##p##hseqr_, job, compz, n, ilo, ihi, h, ldh, w, __VA_OPT__(__VA_ARGS__, ) z, ldz, \
                  work, lwork, info);                                                                       \
    leave_unknown(*n, w);                                                                                   \
    __VA_OPT__(leave_unknown(*n, __VA_ARGS__);)                                                             \
    leave_identity(compz, *n, z, *ldz);                                                                     \
    *info = *ihi;                                                                                           \
  }
OZR_HSEQR(s, float, wi)
OZR_HSEQR(d, double, wi)
OZR_HSEQR(c, ozr_complex8)
OZR_HSEQR(z, ozr_complex16)

// Its sweeps take a subdiagonal element for zero when it is small beside its neighbours on the diagonal or, where these are
// zero, beside the elements around. That looks two diagonals further down, where LAPACK's deflation has left workspace:
// numbers near 1, beside which a matrix of small elements vanishes. So these diagonals are cleared.
#define OZR_CLEAN_SWEEP(name, T, place_of_h)                                                             \
  extern "C" sweep __real_##name;                                                                        \
  extern "C" void __wrap_##name(const void* wantt, const void* wantz, const void* kacc22, const void* n, \
                                const int64_t* first, const int64_t* last, sweep_rest rest) {            \
    clear_below<T>(*first, *last, rest.others + place_of_h);                                             \
    __real_##name(wantt, wantz, kacc22, n, first, last, rest);                                           \
  }
OZR_CLEAN_SWEEP(slaqr5_, float, 3)
OZR_CLEAN_SWEEP(dlaqr5_, double, 3)
OZR_CLEAN_SWEEP(claqr5_, ozr_complex8, 2)
OZR_CLEAN_SWEEP(zlaqr5_, ozr_complex16, 2)
