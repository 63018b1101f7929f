// Sequences of plane rotations, applied from the left, A := P A, or from the right, A := A P^T. The lines
// that they don't mix, columns or rows, are cut into strips, and threads share these.
//
// A few lines are rotated as they are. The sequences then go together in waves: each takes k planes at a time
// and stays one plane behind the sequence before it, so that they all find the same k + 1 lines in the cache.
//
// For many lines the rotations are first multiplied together. Those that start in 2 k neighbouring rows (or
// columns) make an orthogonal matrix W of that order, with which each strip is multiplied. Consecutive blocks
// overlap by k rows, and what the next block needs of them is carried over beside A. W has a triangle of
// zeros in two of its corners, which the products leave out.

#include <algorithm>
#include <utility>

#include "common/core/blas.h"
#include "common/core/eigen.h"
#include "common/core/lapack.h"
#include "common/share.h"
#include "common/work_time.h"
#include "src/lapack/row_view.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

template <class T>
struct rotations {
  bool forward;  // the planes of a sequence ascend
  std::int64_t order, k;
  const T* cs;
  std::int64_t ldcs;

  // Of sequence i, from a plane on. All count from 0.
  const T* cosines(std::int64_t i, std::int64_t plane) const { return cs + 2 * i * ldcs + plane; }
  const T* sines(std::int64_t i, std::int64_t plane) const { return cosines(i, plane) + ldcs; }
};

template <class T>
void rotate_in_waves(const rotations<T>& r, const row_view<T>& a) {
  const std::int64_t planes = r.order - 1, waves = (planes + r.k - 1) / r.k + 1;
  for (std::int64_t wave = 0; wave < waves; ++wave) {
    for (std::int64_t i = 0; i < r.k; ++i) {
      range taken{std::clamp<std::int64_t>(wave * r.k - i, 0, planes),
                  std::clamp<std::int64_t>((wave + 1) * r.k - i, 0, planes)};
      if (taken.empty()) continue;
      if (!r.forward) taken = {planes - taken.end, planes - taken.begin};
      const std::int64_t rows = taken.size() + 1;
      core::lasr(a.where, r.forward ? "F" : "B", a.height(rows), a.width(rows), r.cosines(i, taken.begin),
                 r.sines(i, taken.begin), a.row(taken.begin), a.ld);
    }
  }
}

// Rotations multiplied together, for neighbouring rows of A.
template <class T>
class rotation_block {
 public:
  struct place {
    std::int64_t offset, order;
    bool first, last;  // in the order in which blocks are applied
  };

  rotation_block(const rotations<T>& r, T* w) : r_(r), w_(w), ld_(2 * r.k) {}

  // Each sequence takes the planes that the blocks before have left to this one, as far as its rows reach. W
  // is kept transposed: rotations then mix its columns, which are zero outside the rows `low` to `high`.
  void accumulate(const place& at) {
    at_ = at;
    for (std::int64_t j = 0; j < at.order; ++j) {
      std::fill_n(w_ + j * ld_, at.order, T(0));
      w_[j * (ld_ + 1)] = T(1);
    }
    const std::int64_t s = at.order, k = r_.k;
    const auto rotate = [&](std::int64_t i, std::int64_t plane, std::int64_t low, std::int64_t high) {
      const T c = *r_.cosines(i, at.offset + plane), sine = *r_.sines(i, at.offset + plane);
      if (c == T(1) && sine == T(0)) return;
      core::rot(high - low, w_ + low + plane * ld_, 1, w_ + low + (plane + 1) * ld_, 1, c, sine);
    };
    for (std::int64_t i = 0; i < k; ++i) {
      if (r_.forward) {
        const std::int64_t begin = at.first ? 0 : k - i - 1, end = at.last ? s - 1 : 2 * k - i - 1;
        for (std::int64_t plane = begin; plane < end; ++plane)
          rotate(i, plane, begin, std::min(plane + i + 2, s));
      } else {
        const std::int64_t begin = at.last ? 0 : i, end = at.first ? s - 1 : k + i;
        for (std::int64_t plane = end - 1; plane >= begin; --plane)
          rotate(i, plane, std::max<std::int64_t>(plane - i, 0), at.first ? s : k + i + 1);
      }
    }
  }

  // X := W X in one product, by way of other rows.
  void apply_whole(const row_view<T>& x, const row_view<T>& spare) const {
    multiply(0, 0, at_.order, at_.order, x, 0, T(0), spare, 0);
    copy_rows(spare, 0, at_.order, x, 0);
  }

  // Applies the block to its rows. `carried` has k rows, which come from the block before and go to the next.
  void apply(const row_view<T>& a, const row_view<T>& carried) const {
    const row_view<T> x{a.where, a.row(at_.offset), a.ld, a.lines};
    // Where in the block the finished rows go and the ones for the next block come from; where the rows stand
    // that this block is the first to touch, and those that it isn't.
    const std::int64_t k = r_.k, d = at_.order - k;
    const std::int64_t out = r_.forward ? 0 : k, carry = r_.forward ? d : 0, pass = r_.forward ? k : 0,
                       edge = r_.forward ? 0 : d;
    if (at_.first) {
      multiply(carry, edge, k, k, x, edge, T(0), carried, 0);
      multiply(carry, pass, k, d, x, pass, T(1), carried, 0);
      multiply_triangle(out, pass, d, r_.forward, x, pass);
      multiply(out, edge, d, k, x, edge, T(1), x, pass);
      copy_rows(x, pass, d, x, out);
      if (at_.last) copy_rows(carried, 0, k, x, carry);
      return;
    }
    copy_rows(x, pass, d, x, out);
    if (at_.last) {
      multiply(carry, pass, k, d, x, out, T(0), x, carry);
      multiply(carry, edge, k, k, carried, 0, T(1), x, carry);
    }
    multiply_triangle(out, pass, d, r_.forward, x, out);
    multiply(out, edge, d, k, carried, 0, T(1), x, out);
    if (!at_.last) {
      multiply_triangle(carry, edge, k, !r_.forward, carried, 0);
      multiply(carry, pass, k, d, x, pass, T(1), carried, 0);
    }
  }

 private:
  // Rows of `to` := W(i, j) rows of `from` + beta what stands there, with a piece of W that starts at row i
  // and column j.
  void multiply(std::int64_t i, std::int64_t j, std::int64_t rows, std::int64_t inner,
                const row_view<T>& from, std::int64_t from_row, T beta, const row_view<T>& to,
                std::int64_t to_row) const {
    const T* const w = w_ + j + i * ld_;
    if (from.where == side::left) {
      core::gemm(transpose::yes, transpose::no, rows, from.lines, inner, T(1), w, ld_, from.row(from_row),
                 from.ld, beta, to.row(to_row), to.ld);
    } else {
      core::gemm(transpose::no, transpose::no, from.lines, rows, inner, T(1), from.row(from_row), from.ld, w,
                 ld_, beta, to.row(to_row), to.ld);
    }
  }

  // Rows := W(i, j) rows, with a square piece of which one triangle isn't zero.
  void multiply_triangle(std::int64_t i, std::int64_t j, std::int64_t rows, bool lower, const row_view<T>& x,
                         std::int64_t row) const {
    const bool left = x.where == side::left;
    core::trmm(x.where, lower ? triangle::upper : triangle::lower, left ? transpose::yes : transpose::no,
               diagonal::stored, x.height(rows), x.width(rows), T(1), w_ + j + i * ld_, ld_, x.row(row),
               x.ld);
  }

  const rotations<T>& r_;
  T* const w_;
  const std::int64_t ld_;
  place at_{};
};

// A strip's lines, so that `rows` of them fit into the second cache together.
template <class T>
std::int64_t lines_in_strip(std::int64_t rows) {
  constexpr std::int64_t cached = 128 << 10;
  return std::max<std::int64_t>(cached / static_cast<std::int64_t>(sizeof(T)) / rows / 8 * 8, 8);
}

template <class T>
void lasr3(const char* side_letter, const char* pivot, const char* direct, std::int64_t m, std::int64_t n,
           std::int64_t k, const T* cs, std::int64_t ldcs, T* a, std::int64_t lda, T* work, void* a12,
           void* a13) {
  const side where = *side_letter == 'L' ? side::left : side::right;
  const bool left = where == side::left;
  const std::int64_t order = left ? m : n, lines = left ? n : m;
  if (order <= 1 || k < 1) return;

  // Up to how many lines rotations are applied as they come (1), or aren't multiplied together (3).
  const core::routine_name<T> name(left ? "BDSQR" : "STEQR");
  const auto crossover = [&](std::int64_t which) {
    return core::tuning(core::query::most_as_they_come, name, " ", which, k, -1, -1);
  };
  const std::int64_t threads = thread_budget();
  const bool known = *pivot == 'V' && (*direct == 'F' || *direct == 'B');
  if (!known || crossover(1) >= lines)
    return core::lasr3(side_letter, pivot, direct, m, n, k, cs, ldcs, a, lda, work, a12, a13);

  const rotations<T> r{*direct == 'F', order, k, cs, ldcs};
  const auto part_of = [&](T* data, std::int64_t ld, range part) {
    return row_view<T>{where, left ? data + part.begin * ld : data + part.begin, ld, part.size()};
  };
  if (crossover(3) >= lines) {
    // From the right threads share rows, and change each column once for every sequence.
    const work_time wait = left ? work_time(0) : row_slices_wait(k * order);
    const std::int64_t parts = threads_worth(transfer_time<T>(4 * k * order * lines) - wait, threads);
    const std::int64_t strips = std::max(parts, (lines - 1) / lines_in_strip<T>(std::min(2 * k, order)) + 1);
    parallel_pieces(parts, strips, [&](std::int64_t piece) {
      rotate_in_waves(r, part_of(a, lda, share(piece, strips, lines)));
    });
    return;
  }

  rotation_block<T> block(r, work);
  T* const spare = work + 4 * k * k;
  const std::int64_t ld_spare = left ? k : m;
  const auto run = [&](const typename rotation_block<T>::place& at) {
    block.accumulate(at);
    // Threads wait for W about as long as for slices of as many columns, of which they change two sets from the right.
    const work_time wait = row_slices_wait((left ? 1 : 3) * at.order);
    const std::int64_t parts = threads_worth(product_time<T>(3 * k * at.order * lines) - wait, threads);
    parallel_run(parts, [&](std::int64_t part) {
      const range own = share(part, parts, lines);
      if (own.empty()) return;
      const row_view<T> x = part_of(a, lda, own), other = part_of(spare, ld_spare, own);
      order <= k ? block.apply_whole(x, other) : block.apply(x, other);
    });
  };
  if (order <= 2 * k) return run({0, order, true, true});
  // All blocks but the one at the end have 2 k rows.
  const std::int64_t last = (order - 1) / k - 1;
  for (std::int64_t step = 0; step <= last; ++step) {
    const std::int64_t number = r.forward ? step : last - step;
    run({number * k, number == last ? order - last * k : 2 * k, step == 0, step == last});
  }
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_LASR3(p, T)                                                                           \
  void ozr_lapack_##p##lasr3(const char* side, const char* pivot, const char* direct, const int64_t* m,  \
                             const int64_t* n, const int64_t* k, const T* cs, const int64_t* ldcs, T* a, \
                             const int64_t* lda, T* work, void* a12, void* a13) {                        \
    ozr::lapack::lasr3(side, pivot, direct, *m, *n, *k, cs, *ldcs, a, *lda, work, a12, a13);             \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT_LASR3)
