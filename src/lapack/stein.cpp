// Eigenvectors of a real symmetric tridiagonal matrix, on the calling thread.
#include "common/lapack/inverse_iteration.h"
#include "src/lapack/invalid.h"

namespace ozr::lapack {
namespace {

// The answer is `info`.
template <class T>
std::int64_t stein(std::int64_t n, const T* d, const T* e, std::int64_t m, const T* w,
                   const std::int64_t* iblock, const std::int64_t* isplit, T* z, std::int64_t ldz, T* work,
                   std::int64_t* iwork, std::int64_t* ifail) {
  // This comes before the check, so ifail holds zeros even when an argument is refused. As m
  // hasn't been checked yet, a negative one is taken as 0 and nothing is written.
  std::fill_n(ifail, std::max<std::int64_t>(m, 0), 0);
  // A nonzero position ends the call here, before the search for eigenvectors begins.
  if (const std::int64_t position = invalid_argument(n, m, w, iblock, ldz))
    return refuse<T>("STEIN", position);
  // The search gets ifail already zeroed, and its result becomes info unchanged.
  return find_eigenvectors(n, d, e, m, w, iblock, isplit, z, ldz, work, iwork, ifail);
}

}  // namespace
}  // namespace ozr::lapack

// The sizes n, m and ldz arrive by address and are passed on by value, while work and iwork are
// the caller's own arrays.
#define OZR_EXPORT_STEIN(p, T)                                                                       \
  void ozr_lapack_##p##stein(const int64_t* n, const T* d, const T* e, const int64_t* m, const T* w, \
                             const int64_t* iblock, const int64_t* isplit, T* z, const int64_t* ldz, \
                             T* work, int64_t* iwork, int64_t* ifail, int64_t* info) {               \
    *info = ozr::lapack::stein(*n, d, e, *m, w, iblock, isplit, z, *ldz, work, iwork, ifail);        \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT_STEIN)
