// A product C := op(Q) C or C op(Q), by blocks of Q's reflectors. These are only read.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/core/reflectors.h"
#include "common/share.h"

namespace ozr::lapack {

using core::q_form;

template <class T>
struct application {
  q_form form;
  side where;
  bool plain;  // Q, not its transpose
  std::int64_t m, n, k;
  const T* a;
  std::int64_t lda;
  const T* tau;
  T* c;
  std::int64_t ldc;

  std::int64_t order() const { return where == side::left ? m : n; }
  std::int64_t lines() const { return where == side::left ? n : m; }  // of C, each transformed on its own

  // Its position in the lists of LAPACK, or 0.
  std::int64_t invalid_argument() const {
    const std::int64_t vectors = core::is_rowwise(form) ? k : order();
    return m < 0                                      ? 3
           : n < 0                                    ? 4
           : k < 0 || k > order()                     ? 5
           : lda < std::max<std::int64_t>(vectors, 1) ? 7
           : ldc < std::max<std::int64_t>(m, 1)       ? 10
                                                      : 0;
  }

  // QR and RQ factorisations leave Q = H1 H2 ... Hk: for Q C the last block comes first. The other forms have
  // it the other way round, and so have products from the right and transposed ones.
  bool is_ascending() const {
    return ((where == side::left) == plain) != (form == q_form::qr || form == q_form::rq);
  }

  // Reflector i reaches as far as the factorisation had got: up to the last line of Q, or from the first
  // one on.
  std::int64_t first_line(range block) const { return core::is_backward(form) ? 0 : block.begin; }
  std::int64_t length(range block) const {
    return core::is_backward(form) ? order() - k + block.end : order() - block.begin;
  }
  const T* vectors(range block) const {
    const std::int64_t row = core::is_rowwise(form) ? block.begin : first_line(block);
    const std::int64_t column = core::is_rowwise(form) ? first_line(block) : block.begin;
    return a + row + column * lda;
  }

  void make_factor(range block, T* t, std::int64_t ldt) const {
    core::larft(form, length(block), block.size(), vectors(block), lda, tau + block.begin, t, ldt);
  }

  // Applies a block to some lines of C. The work array holds an element for each line and reflector.
  void apply(range block, const T* t, std::int64_t ldt, range chunk, T* work) const {
    const bool left = where == side::left;
    const std::int64_t row = left ? first_line(block) : chunk.begin,
                       column = left ? chunk.begin : first_line(block);
    // Row by row the vectors are stored conjugated, which turns the operation round.
    const transpose other = is_complex<T> ? transpose::conjugate : transpose::yes;
    const transpose trans = plain != core::is_rowwise(form) ? transpose::no : other;
    core::larfb(where, trans, form, left ? length(block) : chunk.size(), left ? chunk.size() : length(block),
                block.size(), vectors(block), lda, t, ldt, c + row + column * ldc, ldc, work, chunk.size());
  }
};

}  // namespace ozr::lapack
