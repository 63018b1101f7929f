// Blocks of reflectors from the left. LAPACK copies the rows of C that meet the triangle one by one, and subtracts from
// them in the same way. Where columns lie a power of two apart, the elements of a row compete for a few places in the
// caches, and that took as long as all the arithmetic. Here a few columns at a time give all these rows. The steps are
// LAPACK's, and so are the results.
#include <algorithm>

#include "common/core/blas.h"
#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"

namespace {

using namespace ozr;

// Calls body(element of C, its place in W) for W := C^H with k rows of C.
template <class T, class Body>
void for_each_pair(int64_t n, int64_t k, T* c, int64_t ldc, T* w, int64_t ldw, const Body& body) {
  constexpr int64_t together = 8;  // columns, so that each finds a place in the first cache
  for (int64_t first = 0; first < n; first += together) {
    const int64_t end = std::min(first + together, n);
    for (int64_t j = 0; j < k; ++j)
      for (int64_t i = first; i < end; ++i) body(c[j + i * ldc], w[i + j * ldw]);
  }
}

// C := (I - V op(T) V^H) C with a block V = [V1; V2], of which V1 is a triangle. Backwards that comes last. V may be
// stored as V^H.
template <class T>
void apply_from_left(bool backward, bool rowwise, transpose trans, int64_t m, int64_t n, int64_t k,
                     const T* v, int64_t ldv, const T* t, int64_t ldt, T* c, int64_t ldc, T* w, int64_t ldw) {
  constexpr transpose adjoint = transpose::conjugate;
  const transpose as_v = rowwise ? adjoint : transpose::no, as_adjoint = rowwise ? transpose::no : adjoint;
  const triangle of_v = backward == rowwise ? triangle::lower : triangle::upper,
                 of_t = backward ? triangle::lower : triangle::upper;
  const int64_t rest = m - k, row1 = backward ? rest : 0, row2 = backward ? 0 : k, next = rowwise ? ldv : 1;
  const T *const v1 = v + row1 * next, *const v2 = v + row2 * next;
  T *const c1 = c + row1, *const c2 = c + row2;
  const T one = 1;
  const auto multiply = [&](triangle uplo, transpose form, diagonal diag, const T* a, int64_t lda) {
    core::trmm(side::right, uplo, form, diag, n, k, one, a, lda, w, ldw);
  };

  for_each_pair(n, k, c1, ldc, w, ldw, [](const T& in_c, T& in_w) { in_w = conjugate(in_c); });
  multiply(of_v, as_v, diagonal::unit, v1, ldv);                                            // W := C1^H V1
  if (rest > 0) core::gemm(adjoint, as_v, n, k, rest, one, c2, ldc, v2, ldv, one, w, ldw);  // W += C2^H V2
  multiply(of_t, trans == transpose::no ? adjoint : transpose::no, diagonal::stored, t, ldt);
  if (rest > 0) core::gemm(as_v, adjoint, rest, n, k, -one, v2, ldv, w, ldw, one, c2, ldc);  // C2 -= V2 W^H
  multiply(of_v, as_adjoint, diagonal::unit, v1, ldv);
  for_each_pair(n, k, c1, ldc, w, ldw,
                [](T& in_c, const T& in_w) { in_c -= conjugate(in_w); });  // C1 -= V1 W^H
}

}  // namespace

#define OZR_BLOCK_REFLECTOR(p, T)                                                                            \
  OZR_ORIGINAL(p##larfb)                                                                                     \
  void __wrap_##p##larfb_(const char* side, const char* trans, const char* direct, const char* storev,       \
                          const int64_t* m, const int64_t* n, const int64_t* k, const T* v,                  \
                          const int64_t* ldv, const T* t, const int64_t* ldt, T* c, const int64_t* ldc,      \
                          T* work, const int64_t* ldwork) {                                                  \
    if (!is_letter(*side, 'L') || *m <= 0 || *n <= 0)                                                        \
      return __real_##p##larfb_(side, trans, direct, storev, m, n, k, v, ldv, t, ldt, c, ldc, work, ldwork); \
    apply_from_left(is_letter(*direct, 'B'), is_letter(*storev, 'R'), parse_transpose<T>(*trans), *m, *n,    \
                    *k, v, *ldv, t, *ldt, c, *ldc, work, *ldwork);                                           \
  }
OZR_FOR_ALL_TYPES(OZR_BLOCK_REFLECTOR)
