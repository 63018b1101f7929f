// Products with a Q of few reflectors, in place of LAPACK's orm2r and its kin, where every product with such
// a Q ends. Those write ones into the caller's reflectors while they work, and conjugate them.
#include <algorithm>
#include <cstring>

#include "common/lapack/q_application.h"
#include "platform/core/services.h"

namespace {

using namespace ozr;
using core::q_form;

template <class T>
void apply(const lapack::application<T>& q) {
  constexpr int64_t most_reflectors = 32, most_lines = 128;
  alignas(64) real_of<T> room[(most_reflectors + most_lines) * most_reflectors * (is_complex<T> ? 2 : 1)];
  T *const factor = reinterpret_cast<T*>(room), *const work = factor + most_reflectors * most_reflectors;
  // The triangular factor of a block costs as much as applying it to a quarter as many lines.
  const int64_t size = std::min(q.lines(), most_reflectors), blocks = (q.k - 1) / size + 1;
  for (int64_t step = 0; step < blocks; ++step) {
    const int64_t first = (q.is_ascending() ? step : blocks - 1 - step) * size;
    const range block{first, std::min(first + size, q.k)};
    q.make_factor(block, factor, size);
    for (int64_t line = 0; line < q.lines(); line += most_lines)
      q.apply(block, factor, size, {line, std::min(line + most_lines, q.lines())}, work);
  }
}

template <class T>
int64_t checked_apply(const char* routine, char side_letter, char trans, const lapack::application<T>& q) {
  const int64_t position = !is_letter(side_letter, 'L') && !is_letter(side_letter, 'R') ? 1
                           : !is_letter(trans, 'N') && !is_letter(trans, is_complex<T> ? 'C' : 'T')
                               ? 2
                               : q.invalid_argument();
  if (position != 0) {
    ozr_serv_xerbla(routine, &position, std::strlen(routine));
  } else if (std::min({q.m, q.n, q.k}) > 0) {
    apply(q);
  }
  return -position;
}

}  // namespace

#define OZR_FEW_REFLECTORS(name, routine, T, form)                                                     \
  extern "C" void name##_(const char* side, const char* trans, const int64_t* m, const int64_t* n,     \
                          const int64_t* k, const T* a, const int64_t* lda, const T* tau, T* c,        \
                          const int64_t* ldc, T*, int64_t* info) {                                     \
    *info = checked_apply<T>(                                                                          \
        routine, *side, *trans,                                                                        \
        {q_form::form, parse_side(*side), is_letter(*trans, 'N'), *m, *n, *k, a, *lda, tau, c, *ldc}); \
  }
#define OZR_ALL_FORMS(name, routine, T)             \
  OZR_FEW_REFLECTORS(name##2r, routine "2R", T, qr) \
  OZR_FEW_REFLECTORS(name##l2, routine "L2", T, lq) \
  OZR_FEW_REFLECTORS(name##2l, routine "2L", T, ql) \
  OZR_FEW_REFLECTORS(name##r2, routine "R2", T, rq)
OZR_ALL_FORMS(sorm, "SORM", float)
OZR_ALL_FORMS(dorm, "DORM", double)
OZR_ALL_FORMS(cunm, "CUNM", ozr_complex8)
OZR_ALL_FORMS(zunm, "ZUNM", ozr_complex16)
