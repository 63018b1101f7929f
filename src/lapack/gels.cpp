// Least squares and solutions of smallest norm, op(A) X = B, for a matrix of full rank. A tall one is
// factored as A = Q R, a wide one as A = L Q, and each step uses all threads.
//
// With more equations than unknowns B is multiplied by Q and then solved with the triangle. With fewer the
// triangle comes first, and Q is applied to its solution and zeros.

#include <algorithm>
#include <limits>

#include "common/core/lapack.h"
#include "src/lapack/apply_q.h"
#include "src/lapack/gelqf.h"
#include "src/lapack/geqrf.h"
#include "src/lapack/invalid.h"
#include "src/lapack/solve_steps.h"
#include "src/lapack/work_array.h"

namespace ozr::lapack {
namespace {

// The nearest size with which nothing overflows or vanishes on the way.
template <class R>
R safe_size(R size) {
  constexpr R least = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
  return size > 0 && size < least ? least : size > 1 / least ? 1 / least : size;
}

template <class T>
void rescale(real_of<T> from, real_of<T> to, std::int64_t m, std::int64_t n, T* a, std::int64_t lda) {
  if (from < to || from > to) core::lascl(from, to, m, n, a, lda);
}

// The answer is `info`.
template <class T>
std::int64_t gels(char trans_letter, std::int64_t m, std::int64_t n, std::int64_t nrhs, T* a,
                  std::int64_t lda, T* b, std::int64_t ldb, T* work, std::int64_t lwork) {
  const bool tall = m >= n, plain = is_letter(trans_letter, 'N');
  const transpose adjoint = is_complex<T> ? transpose::conjugate : transpose::yes;
  const std::int64_t k = std::min(m, n), longest = std::max(m, n);
  work_array<T> array(work, lwork);
  if (!plain && !is_letter(trans_letter, *letter(adjoint))) return refuse<T>("GELS", 1);
  if (m < 0) return refuse<T>("GELS", 2);
  if (n < 0) return refuse<T>("GELS", 3);
  if (nrhs < 0) return refuse<T>("GELS", 4);
  if (lda < std::max<std::int64_t>(m, 1)) return refuse<T>("GELS", 6);
  if (ldb < std::max<std::int64_t>(longest, 1)) return refuse<T>("GELS", 8);
  if (lwork < std::max<std::int64_t>(k + std::max(k, nrhs), 1) && !array.is_query())
    return refuse<T>("GELS", 10);

  const auto factor = [&](T* own, std::int64_t length) {
    return tall ? geqrf(m, n, a, lda, work, own, length) : gelqf(m, n, a, lda, work, own, length);
  };
  const auto apply = [&](T* own, std::int64_t length) {
    const transpose trans = plain ? adjoint : transpose::no;
    return apply_q<T>(tall ? core::q_form::qr : core::q_form::lq, "L", letter(trans), longest, nrhs, k, a,
                      lda, work, b, ldb, own, length);
  };
  const std::int64_t best_length =
      std::max<std::int64_t>(k + std::max(wish_of<T>(factor), wish_of<T>(apply)), 1);
  if (array.is_query()) {
    array.tell(best_length);
    return 0;
  }

  const real_of<T> size_a = core::largest(m, n, a, lda), safe_a = safe_size(size_a);
  if (k == 0 || nrhs == 0 || size_a == 0) {
    for (std::int64_t j = 0; j < nrhs; ++j) std::fill_n(b + j * ldb, longest, T(0));
    array.tell(best_length);
    return 0;
  }
  const bool multiply_first = tall == plain;  // by Q
  const std::int64_t equations = plain ? m : n, unknowns = plain ? n : m;
  const real_of<T> size_b = core::largest(equations, nrhs, b, ldb), safe_b = safe_size(size_b);
  rescale(size_a, safe_a, m, n, a, lda);
  rescale(size_b, safe_b, equations, nrhs, b, ldb);

  T* const rest = work + k;  // behind the scalars of the reflectors
  std::int64_t info = factor(rest, lwork - k);
  if (multiply_first && info == 0) info = apply(rest, lwork - k);
  if (info == 0)
    info = solve_triangle(tall ? triangle::upper : triangle::lower, plain ? transpose::no : adjoint,
                          diagonal::stored, k, nrhs, a, lda, b, ldb);
  if (info != 0) return info;
  if (!multiply_first) {
    for (std::int64_t j = 0; j < nrhs; ++j) std::fill(b + k + j * ldb, b + longest + j * ldb, T(0));
    info = apply(rest, lwork - k);
  }

  rescale(size_a, safe_a, unknowns, nrhs, b, ldb);
  rescale(safe_b, size_b, unknowns, nrhs, b, ldb);
  array.tell(best_length);
  return info;
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_GELS(p, T)                                                                           \
  void ozr_lapack_##p##gels(const char* trans, const int64_t* m, const int64_t* n, const int64_t* nrhs, \
                            T* a, const int64_t* lda, T* b, const int64_t* ldb, T* work,                \
                            const int64_t* lwork, int64_t* info) {                                      \
    *info = ozr::lapack::gels(*trans, *m, *n, *nrhs, a, *lda, b, *ldb, work, *lwork);                   \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GELS)
