// Solves with an upper triangle and a shift for each column, (tscal (T - w I)) x = scale b or the conjugate
// transposed system, as back substitution for eigenvectors needs them. Columns are independent, and threads
// take them one by one.
//
// The pivots may be tiny and the solution huge. Before a step that could overflow, the column and its scale
// are made smaller; cnorm tells how much a step can add at most. |z| below is |re z| + |im z|.

#include <algorithm>
#include <limits>

#include "common/core/blas.h"
#include "common/core/lapack.h"
#include "common/magnitude.h"
#include "common/share.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

template <class T>
struct shifted_triangle {
  using R = real_of<T>;
  const T* t;
  std::int64_t ldt;
  const R* cnorm;
  R smin, tscal;

  const T& at(std::int64_t row, std::int64_t column) const { return t[row + column * ldt]; }
};

template <class T>
class scaled_column {
  using R = real_of<T>;

 public:
  scaled_column(const shifted_triangle<T>& t, T shift, T* x, range rows, R& scale)
      : t_(t),
        shift_(shift),
        x_(x),
        rows_(rows),
        scale_(scale),
        least_pivot_(std::max(t.smin, epsilon * magnitude(shift))) {
    scale_ = 1;
    // Halves, as |z| itself may overflow.
    R half = 0;
    for (std::int64_t i = rows.begin; i < rows.end; ++i) half = std::max(half, magnitude(x[i] * R(0.5)));
    if (half > huge / 2) {
      shrink(huge / 2 / half);
      largest_ = huge;
    } else {
      largest_ = 2 * half;
    }
  }

  // From the last row up.
  void solve() {
    for (std::int64_t j = rows_.end - 1; j >= rows_.begin; --j) {
      const R norm = t_.cnorm[j];
      divide(j, pivot(t_.at(j, j) - shift_), norm);
      const R xj = magnitude(x_[j]);
      if (xj > 1) {
        if (norm > (huge - largest_) / xj) shrink(R(0.5) / xj);
      } else if (xj * norm > huge - largest_) {
        shrink(R(0.5));
      }
      const std::int64_t above = j - rows_.begin;
      if (above == 0) continue;
      core::axpy(above, -x_[j] * t_.tscal, &t_.at(rows_.begin, j), 1, x_ + rows_.begin, 1);
      largest_ = magnitude(x_[rows_.begin + core::iamax(above, x_ + rows_.begin, 1) - 1]);
    }
  }

  // From the first row down.
  void solve_transposed() {
    for (std::int64_t j = rows_.begin; j < rows_.end; ++j) {
      const T d = pivot(std::conj(t_.at(j, j) - shift_));
      T factor = t_.tscal;  // of the sum below
      R smaller = 1 / std::max(largest_, R(1));
      if (t_.cnorm[j] > (huge - magnitude(x_[j])) * smaller) {
        smaller /= 2;
        if (magnitude(d) > 1) {
          smaller = std::min(R(1), smaller * magnitude(d));
          factor /= d;
        }
        if (smaller < 1) shrink(smaller);
      }
      const std::int64_t above = j - rows_.begin;
      const T* const column = &t_.at(rows_.begin, j);
      T sum = 0;
      if (factor == T(1)) {
        sum = core::dotc(above, column, 1, x_ + rows_.begin, 1);
      } else {  // term by term, as the plain sum may overflow
        for (std::int64_t i = 0; i < above; ++i) sum += std::conj(column[i]) * factor * x_[rows_.begin + i];
      }
      if (factor == T(t_.tscal)) {
        x_[j] -= sum;
        divide(j, d, 0);
      } else {
        x_[j] = x_[j] / d - sum;
      }
      largest_ = std::max(largest_, magnitude(x_[j]));
    }
    scale_ /= t_.tscal;
  }

 private:
  static constexpr R epsilon = std::numeric_limits<R>::epsilon(),
                     tiny = std::numeric_limits<R>::min() / epsilon, huge = 1 / tiny;

  T pivot(T shifted) const {
    return t_.tscal * (magnitude(shifted) < least_pivot_ ? T(least_pivot_) : shifted);
  }

  void shrink(R factor) {
    core::scal(rows_.size(), factor, x_ + rows_.begin, 1);
    scale_ *= factor;
    largest_ *= factor;
  }

  // x(j) := x(j) / d. A zero makes x a solution for the right-hand side 0.
  void divide(std::int64_t j, T d, R norm) {
    const R dj = magnitude(d), xj = magnitude(x_[j]);
    if (dj == 0) {
      std::fill(x_ + rows_.begin, x_ + rows_.end, T(0));
      x_[j] = T(1);
      scale_ = largest_ = 0;
      return;
    }
    if (dj > tiny) {
      if (dj < 1 && xj > dj * huge) shrink(1 / xj);
    } else if (xj > dj * huge) {
      shrink(dj * huge / xj / std::max(norm, R(1)));
    }
    x_[j] /= d;
  }

  const shifted_triangle<T>& t_;
  const T shift_;
  T* const x_;
  const range rows_;
  R& scale_;
  const R least_pivot_;
  R largest_ = 0;  // a bound for |x|
};

template <class T>
void solve_shifted(bool transposed, std::int64_t n, std::int64_t columns, const shifted_triangle<T>& t, T* x,
                   std::int64_t ldx, real_of<T>* scale, const T* w) {
  if (n == 0) return;
  parallel_pieces(thread_budget(), columns, [&](std::int64_t number) {
    // The longest columns first: the last ones, or the first when transposed.
    const std::int64_t k = transposed ? number : columns - 1 - number;
    const range rows =
        transposed ? range{std::min(k, n), n} : range{0, std::max<std::int64_t>(n - number, 0)};
    scaled_column<T> column(t, w[k], x + k * ldx, rows, scale[k]);
    transposed ? column.solve_transposed() : column.solve();
  });
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_LATRSM(p, T)                                                                              \
  void ozr_lapack_##p##latrsm_uxny(const char* opt, const int64_t* n, const int64_t* columns, const T* t,    \
                                   const int64_t* ldt, T* x, const int64_t* ldx, ozr::real_of<T>* scale,     \
                                   const ozr::real_of<T>* cnorm, const T* w, const ozr::real_of<T>* smin,    \
                                   const ozr::real_of<T>* tscal) {                                           \
    ozr::lapack::solve_shifted<T>(!ozr::is_letter(*opt, 'N'), *n, *columns, {t, *ldt, cnorm, *smin, *tscal}, \
                                  x, *ldx, scale, w);                                                        \
  }
OZR_FOR_COMPLEX_TYPES(OZR_EXPORT_LATRSM)
