// Products with a Q of few reflectors, in place of LAPACK's orm2r and its kin, where every product with such
// a Q ends. Those write ones into the caller's reflectors while they work, and conjugate them.
//
// Many lines are worth a triangular factor for each block of reflectors. As in LAPACK nothing is touched by a
// reflector that is the identity, with tau = 0, nor by the zeros at the end of another one: callers may have
// left there what isn't a number. So these stay out of blocks.
#include <algorithm>

#include "common/core/blas.h"
#include "common/core/option_letters.h"
#include "common/lapack/q_application.h"
#include "common/unset_array.h"

namespace {

using namespace ozr;
using core::q_form;

#define OZR_CONJUGATING_AXPY(p, T)                                               \
  extern "C" decltype(ozr_blas_##p##axpy) p##axpyc_;                             \
  void axpyc(int64_t n, T alpha, const T* x, int64_t incx, T* y, int64_t incy) { \
    p##axpyc_(&n, &alpha, x, &incx, y, &incy);                                   \
  }
OZR_FOR_COMPLEX_TYPES(OZR_CONJUGATING_AXPY)

// A reflector H = I - tau v v^H, as far as it reaches. The 1 of v isn't stored, and the rows of A hold its conjugate.
template <class T>
struct reflector {
  T tau;
  const T* stored;
  int64_t step, length;  // of what is stored
  int64_t one, others;   // where a line of C meets the 1, and what is stored
  bool conjugated;       // lines change by multiples of the conjugate of what is stored
  bool is_full;          // reaches as far as its neighbours

  reflector(const lapack::application<T>& q, int64_t number) {
    const range self{number, number + 1};
    const bool rowwise = core::is_rowwise(q.form), backward = core::is_backward(q.form);
    tau = q.plain == rowwise ? conjugate(q.tau[number]) : q.tau[number];
    step = rowwise ? q.lda : 1;
    length = q.length(self) - 1;
    stored = q.vectors(self) + (backward ? 0 : step);
    one = q.first_line(self) + (backward ? length : 0);
    others = q.first_line(self) + (backward ? 0 : 1);
    conjugated = is_complex<T> && (q.where == side::left) == rowwise;
    const int64_t whole = length;
    while (!backward && length > 0 && stored[(length - 1) * step] == T(0)) --length;
    is_full = tau != T(0) && length == whole;
  }
};

// c -= tau v (v^H c) for a column c of C, and r -= tau (r v) v^H for a row r.
template <class T>
void apply_to_line(const reflector<T>& h, T* line, int64_t step) {
  T *const one = line + h.one * step, *const others = line + h.others * step;
  if constexpr (is_complex<T>) {
    if (h.conjugated) {
      const T factor = -h.tau * (*one + core::dotu(h.length, h.stored, h.step, others, step));
      *one += factor;
      return axpyc(h.length, factor, h.stored, h.step, others, step);
    }
  }
  const T factor = -h.tau * (*one + core::dotc(h.length, h.stored, h.step, others, step));
  *one += factor;
  core::axpy(h.length, factor, h.stored, h.step, others, step);
}

// The same for several columns, where v is stored as it is: w = C^H v and C -= tau v w^H.
template <class T>
void apply_to_columns(const reflector<T>& h, int64_t columns, T* c, int64_t ldc) {
  constexpr int64_t together = 32;
  for (; columns > 0; columns -= together, c += together * ldc) {
    const int64_t count = std::min(columns, together);
    T *const one = c + h.one, *const others = c + h.others;
    T w[together];
    for (int64_t j = 0; j < count; ++j) w[j] = conjugate(one[j * ldc]);
    core::gemv(transpose::conjugate, h.length, count, T(1), others, ldc, h.stored, h.step, T(1), w, 1);
    core::gerc(h.length, count, -h.tau, h.stored, h.step, w, 1, others, ldc);
    for (int64_t j = 0; j < count; ++j) one[j * ldc] -= h.tau * conjugate(w[j]);
  }
}

// And for many rows, whose elements are neighbours.
template <class T>
void apply_to_rows(const reflector<T>& h, int64_t rows, T* c, int64_t ldc) {
  constexpr int64_t together = 32;
  for (; rows > 0; rows -= together, c += together) {
    const int64_t count = std::min(rows, together);
    T *const one = c + h.one * ldc, *const others = c + h.others * ldc;
    T products[together];
    std::copy_n(one, count, products);
    for (int64_t j = 0; j < h.length; ++j) {
      const T v = h.conjugated ? h.stored[j * h.step] : conjugate(h.stored[j * h.step]);
      for (int64_t i = 0; i < count; ++i) products[i] += others[i + j * ldc] * v;
    }
    for (int64_t i = 0; i < count; ++i) one[i] -= products[i] *= h.tau;
    for (int64_t j = 0; j < h.length; ++j) {
      const T v = h.conjugated ? conjugate(h.stored[j * h.step]) : h.stored[j * h.step];
      for (int64_t i = 0; i < count; ++i) others[i + j * ldc] -= products[i] * v;
    }
  }
}

template <class T>
void apply(const lapack::application<T>& q, const reflector<T>& h) {
  if (h.tau == T(0)) return;
  const bool left = q.where == side::left;
  constexpr int64_t single_columns = 2;  // up to so many are quicker one by one
  if (!left && q.m > 1) return apply_to_rows(h, q.m, q.c, q.ldc);
  if (left && q.n > single_columns && !h.conjugated) return apply_to_columns(h, q.n, q.c, q.ldc);
  for (int64_t line = 0; line < q.lines(); ++line) apply_to_line(h, q.c + line * q.ldc, left ? 1 : q.ldc);
}

constexpr int64_t most_reflectors = 32;

template <class T>
void apply(const lapack::application<T>& q, range block) {
  constexpr int64_t most_lines = 128;
  unset_array<T, (most_reflectors + most_lines) * most_reflectors> room;
  T *const factor = room.data(), *const work = factor + most_reflectors * most_reflectors;
  q.make_factor(block, factor, most_reflectors);
  for (int64_t line = 0; line < q.lines(); line += most_lines)
    q.apply(block, factor, most_reflectors, {line, std::min(line + most_lines, q.lines())}, work);
}

// Whether triangular factors cost more than they save.
template <class T>
bool is_small(const lapack::application<T>& q) {
  constexpr int64_t short_row = 32, few_columns = 8, few_elements = is_complex<T> ? 4000 : 800;
  if (q.where == side::right) return q.m == 1 || q.n <= short_row;
  return q.n < few_columns || q.m * q.n < few_elements;
}

template <class T>
void apply(const lapack::application<T>& q) {
  // A factor costs as much as applying it to a quarter as many lines.
  const int64_t size = is_small(q) ? 1 : std::min(q.lines(), most_reflectors);
  for (int64_t done = 0, count; done < q.k; done += count) {
    const auto number = [&](int64_t ahead) {
      return q.is_ascending() ? done + ahead : q.k - 1 - done - ahead;
    };
    const reflector<T> next(q, number(0));
    count = 1;
    if (size == 1 || !next.is_full) {
      apply(q, next);
      continue;
    }
    while (count < size && done + count < q.k && reflector<T>(q, number(count)).is_full) ++count;
    const int64_t first = std::min(number(0), number(count - 1));
    apply(q, range{first, first + count});
  }
}

template <class T>
int64_t checked_apply(const char* routine, char side_letter, char trans, const lapack::application<T>& q) {
  const int64_t position = !core::sides.have(side_letter) ? 1
                           : !is_letter(trans, 'N') && !is_letter(trans, is_complex<T> ? 'C' : 'T')
                               ? 2
                               : q.invalid_argument();
  if (position != 0) {
    core::report_invalid(routine, position);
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
