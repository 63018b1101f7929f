// Eigenvalues of pairs of general matrices, by the QZ iteration. Its steps ask for less workspace than they take, and read
// what nobody has set. It doesn't end for elements that aren't numbers.
#include <algorithm>
#include <cstdint>

#include "platform/core/openblas/lapack/fortran.h"
#include "platform/core/openblas/lapack/matrices.h"

namespace {

using namespace ozr;
using namespace ozr_core;

// Iterates with as much workspace as laqz0 wants. From order 75 on that is more than the n elements that it documents, and
// it refuses what ggev3 and gges3 accept.
template <class T, class Iterate>
void iterate_in_blocks(T* work, const int64_t* lwork, int64_t* info, const Iterate& iterate) {
  T wanted = 0;
  const int64_t asks = -1;
  iterate(&wanted, &asks);
  if (*info == 0) with_length(static_cast<int64_t>(std::real(wanted)), work, lwork, info, iterate);
}

// The aggressive deflation of laqz0. How much workspace it needs doesn't depend on the matrices. But when LAPACK's own is
// asked for that, it reads the element beside its window, and callers may have no matrix yet.
//
// The eigenvalues that a window keeps are the shifts of the sweep after it. But laqz0 looks for them too early, by as many
// places as others were deflated, and takes what the caller's arrays happen to hold. A NaN there ends all convergence. Of
// real matrices it wants them in pairs, and swaps an odd one with what lies behind the arrays.
//
// These are its arguments from the seventh on, as they lie on the stack.
struct deflation_rest {
  const int64_t* window;  // its greatest order
  void* matrices[8];
  int64_t* kept;
  const int64_t* deflated;
  void* others[10];  // the eigenvalues first
  const int64_t* info;
};

using deflation = void(const void*, const void*, const void*, const int64_t* n, const int64_t* ilo,
                       const int64_t* ihi, deflation_rest);

// Puts the last of the shifts where laqz0 looks for the first. Where that place would lie before the arrays, it is told that
// none was kept: then no sweep follows, as when most eigenvalues were deflated.
template <class T, int arrays>
void place_shifts(int64_t end, const deflation_rest& rest) {
  const int64_t deflated = *rest.deflated;
  T* values[arrays];
  for (int k = 0; k < arrays; ++k)
    values[k] = static_cast<T*>(rest.others[k]) + (end - deflated - *rest.kept);
  if (arrays == 3 && *rest.kept % 2 != 0) {  // one that has no partner is real, and steps aside
    const int64_t single = std::find(values[1], values[1] + *rest.kept, T(0)) - values[1];
    for (T*& first : values) {
      if (single < *rest.kept) std::rotate(first, first + single, first + single + 1);
      ++first;
    }
    --*rest.kept;
  }
  if (deflated > *rest.kept) return;
  if (deflated > values[0] - static_cast<T*>(rest.others[0])) *rest.kept = 0;
  for (T* const first : values)
    if (*rest.kept > 0) std::copy_n(first + *rest.kept - deflated, deflated, first - deflated);
}

// Nothing stands beside a window that starts at the first row. Eigenvalues lie in two arrays or, for real matrices, in
// three.
template <class T, int arrays>
void deflate(deflation* original, const void* ilschur, const void* ilq, const void* ilz, const int64_t* n,
             const int64_t* ilo, const int64_t* ihi, const deflation_rest& rest) {
  const bool asks = *static_cast<const int64_t*>(rest.others[arrays + 5]) == -1;
  const int64_t end = asks ? std::min(*ihi, *ilo + *rest.window - 1) : *ihi;
  original(ilschur, ilq, ilz, n, ilo, &end, rest);
  if (!asks && *rest.info == 0) place_shifts<T, arrays>(end, rest);
}

}  // namespace

// Takes the parentheses off a list that is one argument of a macro.
#define OZR_UNWRAP(...) __VA_ARGS__

// The iteration doesn't end for elements that aren't numbers.
#define OZR_QZ(name, T, rest, passed, ...)                                                           \
  OZR_ORIGINAL(name)                                                                                 \
  void __wrap_##name##_(const char* job, const char* compq, const char* compz, const int64_t* n,     \
                        const int64_t* ilo, const int64_t* ihi, T* h, const int64_t* ldh, T* t,      \
                        const int64_t* ldt, T* alpha, __VA_OPT__(T* __VA_ARGS__, ) T* beta, T* q,    \
                        const int64_t* ldq, T* z, const int64_t* ldz, T* work, const int64_t* lwork, \
                        OZR_UNWRAP rest int64_t* info) {                                             \
    const auto iterate = [&](T* room, const int64_t* length) {                                       \
      call(__real_##name##_, job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, alpha,                  \
           __VA_OPT__(__VA_ARGS__, ) beta, q, ldq, z, ldz, room, length, OZR_UNWRAP passed info);    \
    };                                                                                               \
    if (is_idle(*n, *ilo, *ihi, *lwork, std::min(*ldh, *ldt)) || *ldq < rows_for(compq, *n) ||       \
        *ldz < rows_for(compz, *n))                                                                  \
      return iterate(work, lwork);                                                                   \
    if (has_numbers(*n, h, *ldh, 1) && has_numbers(*n, t, *ldt, 0))                                  \
      return iterate_in_blocks(work, lwork, info, iterate);                                          \
    leave_unknown(*n, alpha);                                                                        \
    __VA_OPT__(leave_unknown(*n, __VA_ARGS__);)                                                      \
    leave_unknown(*n, beta);                                                                         \
    leave_identity(compq, *n, q, *ldq);                                                              \
    leave_identity(compz, *n, z, *ldz);                                                              \
    *info = *ihi;                                                                                    \
  }
OZR_QZ(shgeqz, float, (), (), alphai)
OZR_QZ(dhgeqz, double, (), (), alphai)
OZR_QZ(chgeqz, ozr_complex8, (float* rwork, ), (rwork, ))
OZR_QZ(zhgeqz, ozr_complex16, (double* rwork, ), (rwork, ))
OZR_QZ(slaqz0, float, (const int64_t* rec, ), (rec, ), alphai)
OZR_QZ(dlaqz0, double, (const int64_t* rec, ), (rec, ), alphai)
OZR_QZ(claqz0, ozr_complex8, (float* rwork, const int64_t* rec, ), (rwork, rec, ))
OZR_QZ(zlaqz0, ozr_complex16, (double* rwork, const int64_t* rec, ), (rwork, rec, ))

// gghd3, which prepares a pair for the iteration, reduces up to 128 rows in blocks whether `work` has room for them or not,
// and then writes far behind it. gghrd does the same without blocks, once the arguments are found sound.
#define OZR_REDUCTION(p, T)                                                                             \
  OZR_ORIGINAL(p##gghd3)                                                                                \
  void __wrap_##p##gghd3_(const char* compq, const char* compz, const int64_t* n, const int64_t* ilo,   \
                          const int64_t* ihi, T* a, const int64_t* lda, T* b, const int64_t* ldb, T* q, \
                          const int64_t* ldq, T* z, const int64_t* ldz, T* work, const int64_t* lwork,  \
                          int64_t* info) {                                                              \
    constexpr int64_t block = 32, most_rows = 128, asks = -1;                                           \
    const bool is_short = 0 < *lwork && *lwork < 6 * *n * block && *ihi - *ilo < most_rows;             \
    call(__real_##p##gghd3_, compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, work,           \
         is_short ? &asks : lwork, info);                                                               \
    if (is_short && *info == 0)                                                                         \
      ozr_lapack_##p##gghrd(compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, info);           \
  }
OZR_FOR_ALL_TYPES(OZR_REDUCTION)

#define OZR_MEND_DEFLATION(name, T, arrays)                                                              \
  extern "C" deflation __real_##name;                                                                    \
  extern "C" void __wrap_##name(const void* ilschur, const void* ilq, const void* ilz, const int64_t* n, \
                                const int64_t* ilo, const int64_t* ihi, deflation_rest rest) {           \
    deflate<T, arrays>(__real_##name, ilschur, ilq, ilz, n, ilo, ihi, rest);                             \
  }
OZR_MEND_DEFLATION(slaqz3_, float, 3)
OZR_MEND_DEFLATION(dlaqz3_, double, 3)
OZR_MEND_DEFLATION(claqz2_, ozr_complex8, 2)
OZR_MEND_DEFLATION(zlaqz2_, ozr_complex16, 2)

// tgsyl, from which tgsen, tgsna and the drivers above them learn how well a deflating subspace is separated from the
// others. With the workspace that tgsen documents, nothing is left for the one element that tgsyl wants. It wrote behind the
// array then and refused, and tgsen made up its answer from an equation that wasn't solved.
#define OZR_DISTANCE(p, T)                                                                                  \
  OZR_ORIGINAL(p##tgsyl)                                                                                    \
  void __wrap_##p##tgsyl_(const char* trans, const int64_t* ijob, const int64_t* m, const int64_t* n,       \
                          const T* a, const int64_t* lda, const T* b, const int64_t* ldb, T* c,             \
                          const int64_t* ldc, const T* d, const int64_t* ldd, const T* e,                   \
                          const int64_t* lde, T* f, const int64_t* ldf, real_of<T>* scale, real_of<T>* dif, \
                          T* work, const int64_t* lwork, int64_t* iwork, int64_t* info) {                   \
    T element;                                                                                              \
    const int64_t one = 1;                                                                                  \
    const bool has_none = *lwork == 0;                                                                      \
    call(__real_##p##tgsyl_, trans, ijob, m, n, a, lda, b, ldb, c, ldc, d, ldd, e, lde, f, ldf, scale, dif, \
         has_none ? &element : work, has_none ? &one : lwork, iwork, info);                                 \
  }
OZR_FOR_ALL_TYPES(OZR_DISTANCE)
