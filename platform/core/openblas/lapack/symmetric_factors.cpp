// Factors of symmetric and Hermitian matrices by Bunch and Kaufman. LAPACK stores those of singular matrices wrongly, and
// may write outside the arrays of packed ones.
#include <algorithm>
#include <cmath>
#include <limits>

#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"
#include "platform/os/resources.h"

namespace {

using namespace ozr;
using namespace ozr_core;

// A column without a pivot is zero by now, but the original leaves it as it was before the panel's updates. The workspace
// has it as it should be.
template <class T>
void clear_columns_without_pivot(bool is_upper, int64_t n, int64_t nb, int64_t count, T* a, int64_t lda,
                                 const int64_t* pivots, const T* w, int64_t ldw) {
  for (int64_t k = is_upper ? n - count : 0, end = k + count; k < end; ++k) {
    const int64_t column = is_upper ? k + nb - n : k;
    if (pivots[k] < 0 || w[k + column * ldw] != T(0)) continue;
    T* const first = a + k * lda;
    std::fill(first + (is_upper ? 0 : k), first + (is_upper ? k + 1 : n), T(0));
  }
}

// Whether products of a few elements and their reciprocals are numbers.
template <class T>
bool are_moderate(int64_t n, const T* x) {
  using R = real_of<T>;
  const R largest = std::pow(std::numeric_limits<R>::max(), R(0.25));
  const R* const parts = reinterpret_cast<const R*>(x);
  return std::all_of(parts, parts + n * (sizeof(T) / sizeof(R)), [=](R part) {
    return part == 0 || (std::abs(part) >= 1 / largest && std::abs(part) <= largest);
  });
}

// Whether that much memory can be filled: the system promises more. It is asked for what is large beside the answer's cost.
bool is_free(int64_t bytes) { return bytes < (int64_t{1} << 28) || bytes <= os::free_memory(); }

}  // namespace

#define OZR_MEND_PANEL(name, T)                                                                              \
  OZR_ORIGINAL(name)                                                                                         \
  void __wrap_##name##_(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, T* a,            \
                        const int64_t* lda, int64_t* ipiv, T* w, const int64_t* ldw, int64_t* info) {        \
    call(__real_##name##_, uplo, n, nb, kb, a, lda, ipiv, w, ldw, info);                                     \
    if (*info > 0) clear_columns_without_pivot(is_letter(*uplo, 'U'), *n, *nb, *kb, a, *lda, ipiv, w, *ldw); \
  }
#define OZR_MEND_SYMMETRIC_PANEL(p, T) OZR_MEND_PANEL(p##lasyf, T)
#define OZR_MEND_HERMITIAN_PANEL(p, T) OZR_MEND_PANEL(p##lahef, T)
OZR_FOR_ALL_TYPES(OZR_MEND_SYMMETRIC_PANEL)
OZR_FOR_COMPLEX_TYPES(OZR_MEND_HERMITIAN_PANEL)

// Factors of packed matrices. Very large and very small elements may become infinite on the way, and so may what rounding
// leaves below the rank of a matrix. So they go into ordinary storage, for which LAPACK looks out for that. In small
// matrices roundings never get that far, and in double precision it takes more of them. But who packs a matrix may have no
// room for it twice.
#define OZR_PACKED(p, name, ordinary, T)                                                           \
  OZR_ORIGINAL(name)                                                                               \
  void __wrap_##name##_(const char* uplo, const int64_t* n, T* ap, int64_t* ipiv, int64_t* info) { \
    const int64_t order = *n, room = order * order;                                                \
    constexpr int64_t most_small = sizeof(real_of<T>) == sizeof(float) ? 19 : 47;                  \
    const bool stays_packed = order <= most_small || !is_free(room * sizeof(T));                   \
    const bool is_refused = !is_letter(*uplo, 'U') && !is_letter(*uplo, 'L');                      \
    if (order <= 0 || is_refused || (stays_packed && are_moderate(order * (order + 1) / 2, ap)))   \
      return call(__real_##name##_, uplo, n, ap, ipiv, info);                                      \
    const workspace<T> a(room);                                                                    \
    *info = core::kernel_failed;                                                                   \
    if (!a) return;                                                                                \
    int64_t copied;                                                                                \
    ozr_lapack_##p##tpttr(uplo, n, ap, a.data(), n, &copied);                                      \
    ozr_lapack_##ordinary(uplo, n, a.data(), n, ipiv, info);                                       \
    ozr_lapack_##p##trttp(uplo, n, a.data(), n, ap, &copied);                                      \
  }
OZR_PACKED(s, ssptrf, ssytf2, float)
OZR_PACKED(d, dsptrf, dsytf2, double)
OZR_PACKED(c, csptrf, csytf2, ozr_complex8)
OZR_PACKED(z, zsptrf, zsytf2, ozr_complex16)
OZR_PACKED(c, chptrf, chetf2, ozr_complex8)
OZR_PACKED(z, zhptrf, zhetf2, ozr_complex16)
