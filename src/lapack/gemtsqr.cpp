// Products with the Q that the QR factorisation of a tall matrix leaves: C := op(Q) C or C op(Q).
// src/lapack/tall_qr.h tells how the matrix was cut.
//
// Q is the product of the reflectors of all chunks, the leaves, and those of the triangles above them. From
// the right, C Q, the rows below are columns of C. Threads share the ranges of rows:
//
//   Q^H C and C Q    apply the leaves, then gather the first n rows of each range, apply the reflectors of
//                    the triangles to these, and scatter them
//   Q C and C Q^H    gather, apply, scatter, then the leaves in opposite order
//
// Without memory info is -13 and C is as it was.

#include <algorithm>

#include "common/core/lapack.h"
#include "common/core/option_letters.h"
#include "common/core/reflectors.h"
#include "src/lapack/apply_q.h"
#include "src/lapack/row_view.h"
#include "src/lapack/tall_qr.h"
#include "src/lapack/work_array.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

template <class T>
struct leaf_memory {
  T* work;  // `length` elements
  std::int64_t length;
  T* vectors;        // height * n
  row_view<T> rows;  // a chunk of C below the first n rows of its range
};

template <class T>
struct tall_q {
  tall_qr cut;
  const T* a;
  std::int64_t lda;
  const T* scalars;  // the caller's array
  const char *side, *trans;
  std::int64_t k;  // reflectors that are applied

  // The reflectors of the triangles stand in the first n rows of each range, on and above the diagonal.
  void gather_vectors(std::int64_t number, T* vectors) const {
    const std::int64_t n = cut.n, ld = cut.order();
    T* const own = vectors + number * n;
    for (std::int64_t j = 0; j < n; ++j) std::fill_n(own + j * ld, n, T(0));
    core::lacpy(triangle::upper, n, n, a + cut.rows(number).begin, lda, own, ld);
  }

  // Applies the reflectors of a range's chunks, from the first one to the last or back.
  void apply_leaves(std::int64_t number, bool forward, const row_view<T>& c,
                    const leaf_memory<T>& own) const {
    const std::int64_t n = cut.n, ld = cut.height, chunks = cut.chunks(number);
    const range first = cut.chunk(number, 0);
    // The first n rows of the range take part in every chunk and stay in the copy in between.
    copy_rows(c, first.begin, n, own.rows, 0);
    for (std::int64_t step = 0; step < chunks; ++step) {
      const std::int64_t number_of_chunk = forward ? step : chunks - 1 - step;
      const range chunk = cut.chunk(number, number_of_chunk);
      // Those of the first chunk belong to it. Of the other reflectors only the rows below them are stored.
      const range rows{chunk.begin + (number_of_chunk == 0 ? n : 0), chunk.end};
      for (std::int64_t j = 0; j < n; ++j) std::fill_n(own.vectors + j * ld, n, T(0));
      if (number_of_chunk == 0) core::lacpy(triangle::lower, n, n, a + chunk.begin, lda, own.vectors, ld);
      core::lacpy(rows.size(), n, a + rows.begin, lda, own.vectors + n, ld);
      copy_rows(c, rows.begin, rows.size(), own.rows, n);
      const std::int64_t order = n + rows.size();
      core::apply_q(core::q_form::qr, side, trans, own.rows.height(order), own.rows.width(order), k,
                    own.vectors, ld, scalars + cut.scalars(number, number_of_chunk), own.rows.data,
                    own.rows.ld, own.work, own.length);
      copy_rows(own.rows, n, rows.size(), c, rows.begin);
    }
    copy_rows(own.rows, 0, n, c, first.begin);
  }
};

// The number in an element of the array's header, or 0 when it is none.
template <class T>
std::int64_t header_value(T element) {
  const double value = std::real(element);
  constexpr double most = 1LL << 52;
  return value >= 0 && value <= most ? static_cast<std::int64_t>(value) : 0;
}

// The answer is `info`.
template <class T>
std::int64_t gemtsqr(const char* side_letter, const char* trans_letter, std::int64_t m, std::int64_t n,
                     std::int64_t k, const T* a, std::int64_t lda, const T* t, T* c, std::int64_t ldc,
                     T* work, std::int64_t lwork) {
  if (!core::sides.have(*side_letter)) return -1;
  const bool plain = is_letter(*trans_letter, 'N');
  if (!plain && !is_letter(*trans_letter, is_complex<T> ? 'C' : 'T')) return -2;
  if (m < 0) return -3;
  if (n < 0) return -4;
  const side where = parse_side(*side_letter);
  const bool left = where == side::left;
  const tall_qr cut{left ? m : n, header_value(t[2]), header_value(t[3]), header_value(t[4])};
  if (cut.ranges < 1 || cut.height <= cut.n) return -8;
  work_array<T> array(work, lwork);
  if (std::min({m, n, k}) == 0) {
    array.tell(1);
    return 0;
  }
  if (k < 0 || k > cut.n) return -5;
  if (cut.ranges > cut.m / cut.n) return left ? -3 : -4;
  if (lda < cut.m) return -7;
  if (ldc < m) return -11;

  const std::int64_t order = cut.order(), lines = left ? n : m,
                     parts = std::min<std::int64_t>(thread_budget(), cut.ranges);
  // A view of some rows beside each other, as many elements long as those of C.
  const auto view = [&](T* data, std::int64_t rows) {
    return row_view<T>{where, data, left ? rows : m, lines};
  };
  const auto apply_triangles = [&](const T* vectors, const row_view<T>& rows, T* array, std::int64_t length) {
    return apply_q(core::q_form::qr, side_letter, trans_letter, rows.height(order), rows.width(order), k,
                   vectors, order, t + tall_qr::header, rows.data, rows.ld, array, length);
  };
  const std::int64_t triangles_length = wish_of<T>([&](T* array, std::int64_t length) {
    return apply_triangles(nullptr, view(nullptr, order), array, length);
  });
  const std::int64_t leaf_length = wish_of<T>([&](T* array, std::int64_t length) {
    const row_view<T> rows = view(nullptr, cut.height);
    return core::apply_q(core::q_form::qr, side_letter, trans_letter, rows.height(cut.height),
                         rows.width(cut.height), k, static_cast<const T*>(nullptr), cut.height, nullptr,
                         rows.data, rows.ld, array, length);
  });
  const std::int64_t shared_length = std::max(triangles_length, leaf_length * parts);
  const std::int64_t leaf_rows = cut.height * lines, leaf_vectors = cut.height * cut.n;
  const std::int64_t best_length =
      shared_length + order * (cut.n + lines) + parts * (leaf_rows + leaf_vectors);
  if (array.is_query()) {
    array.tell(best_length);
    return 0;
  }
  T* const own = array.take(best_length);
  if (!own) return -13;
  T* const vectors = own + shared_length;
  T* const gathered = vectors + order * cut.n;
  T* const leaves = gathered + order * lines;

  const tall_q<T> q{cut, a, lda, t, side_letter, trans_letter, k};
  const row_view<T> rows{where, c, ldc, lines}, top = view(gathered, order);
  const bool leaves_first = left != plain;
  const auto apply_leaves = [&](std::int64_t part, std::int64_t number) {
    T* const memory = leaves + part * (leaf_rows + leaf_vectors);
    q.apply_leaves(number, leaves_first, rows,
                   {own + part * leaf_length, leaf_length, memory, view(memory + leaf_vectors, cut.height)});
  };
  const auto for_each_range = [&](const auto& visit) {
    parallel_run(parts, [&](std::int64_t part) {
      const range numbers = share(part, parts, cut.ranges);
      for (std::int64_t number = numbers.begin; number < numbers.end; ++number) visit(part, number);
    });
  };
  for_each_range([&](std::int64_t part, std::int64_t number) {
    if (leaves_first) apply_leaves(part, number);
    q.gather_vectors(number, vectors);
    copy_rows(rows, cut.rows(number).begin, cut.n, top, number * cut.n);
  });
  const std::int64_t info = apply_triangles(vectors, top, own, shared_length);
  for_each_range([&](std::int64_t part, std::int64_t number) {
    copy_rows(top, number * cut.n, cut.n, rows, cut.rows(number).begin);
    if (!leaves_first) apply_leaves(part, number);
  });
  array.tell(best_length);
  return info;
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_GEMTSQR(p, T)                                                                             \
  void ozr_lapack_##p##gemtsqr(const char* side, const char* trans, const int64_t* m, const int64_t* n,      \
                               const int64_t* k, const T* a, const int64_t* lda, const T* t, const int64_t*, \
                               T* c, const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info) {     \
    *info = ozr::lapack::gemtsqr(side, trans, *m, *n, *k, a, *lda, t, c, *ldc, work, *lwork);                \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GEMTSQR)
