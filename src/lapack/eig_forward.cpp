// Steps of singular value problems that the core does on the calling thread, after a check.

#include <algorithm>

#include "common/core/eigen.h"
#include "common/core/lapack.h"
#include "src/lapack/invalid.h"
#include "src/lapack/work_array.h"

namespace ozr::lapack {
namespace {

// Reduction of a band to bidiagonal form. The answer is `info`, or 1 when the core has still to do the work.
template <class T>
std::int64_t check_gbbrdm(char vect, std::int64_t m, std::int64_t n, std::int64_t ncc, std::int64_t kl,
                          std::int64_t ku, std::int64_t ldab, std::int64_t ldq, std::int64_t ldpt,
                          std::int64_t ldc, T* work, std::int64_t lwork) {
  // "B" asks for both factors and "N" for neither. The two flags decide below how large ldq and
  // ldpt must be.
  const bool both = is_letter(vect, 'B'), wants_q = both || is_letter(vect, 'Q'),
             wants_p = both || is_letter(vect, 'P');
  // For m = 100, n = 80, kl = 2 and ku = 3 this is 2 * (100 + 2 + 3) = 210.
  const std::int64_t longest = std::max(m, n), least_length = 2 * (longest + kl + ku);
  const work_array<T> array(work, lwork);
  // The first argument that fails, in the order of the list, gives the number. The numbers leave
  // out a2 of the entry point: vect is 1, m is 2, and lwork is 16. ldq and ldpt must be at least 1
  // even when their factor isn't wanted, and a short lwork counts only if the call isn't a query.
  const std::int64_t position = !wants_q && !wants_p && !is_letter(vect, 'N') ? 1
                                : m < 0                                       ? 2
                                : n < 0                                       ? 3
                                : ncc < 0                                     ? 4
                                : kl < 0                                      ? 5
                                : ku < 0                                      ? 6
                                : ldab < m                                    ? 8
                                : ldq < std::max<std::int64_t>(wants_q ? m : 1, 1)  ? 10
                                : ldpt < std::max<std::int64_t>(wants_p ? n : 1, 1) ? 12
                                : ldc < 1                                   ? 14
                                : !array.is_query() && lwork < least_length ? 16
                                                                            : 0;
  if (position != 0) return refuse<T>("GBBRDM", position);
  // An empty matrix is done at this point, with an info of 0, so the core isn't called for it.
  if (m == 0 || n == 0) return 0;
  // The 1 is a signal to the entry point and not a result: the core gets the address of info
  // afterwards.
  if (!array.is_query()) return 1;
  // The advice is more than the least length: in the example above 211 for real types, and 211 +
  // 100 = 311 for complex ones.
  array.tell(least_length + 1 + (is_complex<T> ? longest : 0));
  return 0;
}

}  // namespace
}  // namespace ozr::lapack

// info carries the answer of the check first. Only a 1 leads on to the core; anything else is what
// the caller gets. The core's routine takes no lwork, so the length of work has to be checked
// before the call.
#define OZR_EXPORT_GBBRDM(p, T)                                                                           \
  void ozr_lapack_##p##gbbrdm(const char* vect, void* a2, const int64_t* m, const int64_t* n,             \
                              const int64_t* ncc, const int64_t* kl, const int64_t* ku, T* ab,            \
                              const int64_t* ldab, T* q, const int64_t* ldq, T* pt, const int64_t* ldpt,  \
                              T* c, const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info) {   \
    *info =                                                                                               \
        ozr::lapack::check_gbbrdm(*vect, *m, *n, *ncc, *kl, *ku, *ldab, *ldq, *ldpt, *ldc, work, *lwork); \
    if (*info == 1)                                                                                       \
      ozr::core::core_ozr_lapack_x##p##gbbrdm(vect, a2, m, n, ncc, kl, ku, ab, ldab, q, ldq, pt, ldpt, c, \
                                              ldc, work, info);                                           \
  }
// The check deduces its element type from work, so the macro needs no template argument there.
OZR_FOR_ALL_TYPES(OZR_EXPORT_GBBRDM)

// What it computes is the core's matter. Sizes below 1 leave nothing to do, and the core takes no
// argument 13.
#define OZR_EXPORT_LASINC(p, T)                                                                            \
  void ozr_lapack_##p##lasinc(void* a1, void* a2, const int64_t* a3, const int64_t* a4, const int64_t* a5, \
                              const int64_t* a6, void* a7, void* a8, void* a9, void* a10, void* a11,       \
                              void* a12, void*, void* a14, void* a15, void* a16, void* a17) {              \
    if (std::min({*a3, *a4, *a5, *a6}) < 1) return;                                                        \
    ozr::core::core_ozr_lapack_x##p##lasinc(a1, a2, a3, a4, a5, a6, a7, a8, a9, a10, a11, a12, a14, a15,   \
                                            a16, a17);                                                     \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT_LASINC)
