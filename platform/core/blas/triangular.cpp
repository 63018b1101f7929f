// Triangular solves on the calling thread, op(A) X = alpha B and X op(A) = alpha B, and products with a triangle. They take
// the place of OpenBLAS's, whose kernels compute one number at a time or, in products, most of the zeros beside the
// triangle.
//
// A large triangle is halved: one half of the unknowns is found first, and what it contributes to the other
// half is a general product. With a small triangle several lines of B are solved at a time, one in each lane
// of vectors. A line is a column of B when the triangle stands on the left, else a row. Products take the same steps
// the other way round, down to larger triangles. Without 512-bit vectors OpenBLAS is nearly as fast, and does them.
#include <algorithm>
#include <cmath>

#include "common/core/blas.h"
#include "common/core/services.h"
#include "common/magnitude.h"
#include "common/unset_array.h"
#include "platform/core/blas/cblas.h"
#include "platform/core/blas/compact.h"
#include "platform/core/blas/small_products.h"
#include "platform/core/services.h"

namespace ozr_core {
namespace {

using namespace ozr;

using compact::element;
using compact::pair;
using compact::reals;

// Processors add up two vectors at a time, and several sums at once: group * 2 vectors keep them busy.
constexpr int64_t group = 4;  // unknowns that are computed together

// Two vectors of reals side by side.
template <class V>
struct twice {
  V first, second;

  friend twice operator-(const twice& x, const twice& y) { return {x.first - y.first, x.second - y.second}; }
};

// A small triangle, read as a lower one whose first unknown comes first. Rows lie in groups, column after
// column, and the diagonal holds reciprocals.
template <class T>
struct small_triangle {
  static constexpr int64_t most = 32;
  int64_t order;  // rounded up to whole groups, with the identity behind the end
  unset_array<T, most * most> elements;
};

template <class V, class R>
[[gnu::always_inline]] inline twice<V> times(R factor, const twice<V>& x) {
  return {factor * x.first, factor * x.second};
}
template <class V, class R>
[[gnu::always_inline]] inline pair<V> times(std::complex<R> factor, const pair<V>& x) {
  return {factor.real() * x.re - factor.imag() * x.im, factor.real() * x.im + factor.imag() * x.re};
}

// Solves as many lines as a number has lanes.
template <class T, class Number>
[[gnu::always_inline]] inline void substitute(const small_triangle<T>& triangle, Number* x) {
  for (int64_t i = 0; i < triangle.order; i += group) {
    const T* l = triangle.elements.data() + i * triangle.most;
    Number sums[group] = {x[i], x[i + 1], x[i + 2], x[i + 3]};
    for (int64_t j = 0; j < i; ++j, l += group) {
      const Number known = x[j];
      for (int r = 0; r < group; ++r) sums[r] = sums[r] - times(l[r], known);
    }
    for (int r = 0; r < group; ++r) {
      for (int j = 0; j < r; ++j) sums[r] = sums[r] - times(l[j * group + r], sums[j]);
      x[i + r] = sums[r] = times(l[r * group + r], sums[r]);
    }
  }
}

// B as lines: unknown p of line l.
template <class T>
struct line_view {
  T* data;
  int64_t unknown_step, line_step, lines;
};

// Copies the unknowns of `count` lines into the lanes of x, or back.
enum class way { in, out };

template <way where, class V, class T, class Number>
[[gnu::always_inline]] inline void move(Number* x, int64_t order, int64_t count, const line_view<T>& b) {
  using R = typename element<T>::real;
  constexpr int64_t parts = element<T>::parts, lanes = sizeof(Number) / sizeof(T), n = sizeof(V) / sizeof(R),
                    together = n / parts;
  // Each number lies in `parts` planes of lanes.
  R* const planes = reinterpret_cast<R*>(x);
  const auto move_one = [&](T & element, int64_t p, int64_t lane) __attribute__((always_inline)) {
    R* const place = planes + p * lanes * parts + lane;
    for (int64_t part = 0; part < parts; ++part)
      where == way::in ? void(place[part * lanes] = reals(&element)[part])
                       : void(reals(&element)[part] = place[part * lanes]);
  };
  if (b.line_step == 1) {
    const auto move_rows = [&](int64_t length) __attribute__((always_inline)) {
      for (int64_t p = 0; p < order; ++p)
        for (int64_t lane = 0; lane < length; ++lane) move_one(b.data[p * b.unknown_step + lane], p, lane);
    };
    return count == lanes ? move_rows(lanes) : move_rows(count);  // whole vectors are quicker
  }
  // Squares of columns turn in registers. Down the columns first: processors that see steps across them fetch the next ones,
  // too, which another thread may be writing.
  const int64_t turned = order / together * together;
  for (int64_t lane = 0; lane < count; lane += n) {
    for (int64_t p = 0; p < turned; p += together) {
      T* const corner = b.data + (b.unknown_step > 0 ? p : -(p + together - 1));
      V square[n];
      const auto plane = [&](int64_t i) {
        const int64_t unknown = b.unknown_step > 0 ? i / parts : together - 1 - i / parts;
        return planes + ((p + unknown) * parts + i % parts) * lanes + lane;
      };
      const auto column = [&](int64_t i) {
        return reals(corner + std::min(lane + i, count - 1) * b.line_step);
      };
      for (int64_t i = 0; i < n; ++i) square[i] = compact::load<V>(where == way::in ? column(i) : plane(i));
      compact::transpose(square);
      for (int64_t i = 0; i < n; ++i) compact::store(square[i], where == way::in ? plane(i) : column(i));
    }
  }
  for (int64_t lane = 0; lane < count; ++lane)
    for (int64_t p = turned; p < order; ++p)
      move_one(b.data[p * b.unknown_step + lane * b.line_step], p, lane);
}

template <int bytes, class T>
[[gnu::always_inline]] inline void solve_lines(const small_triangle<T>& triangle, int64_t order, T scale,
                                               line_view<T> b) {
  using V = typename compact::vector_of<typename element<T>::real, bytes>::type;
  using Number = std::conditional_t<element<T>::parts == 2, pair<V>, twice<V>>;
  constexpr int64_t lanes = sizeof(Number) / sizeof(T);
  if (b.lines == 0) return;
  Number x[small_triangle<T>::most];
  // Lanes without a line hold zeros, and so do unknowns behind the end.
  std::fill(x + (b.lines < lanes ? 0 : order), x + triangle.order, Number());
  for (; b.lines > 0; b.lines -= lanes, b.data += lanes * b.line_step) {
    const int64_t count = std::min(b.lines, lanes);
    move<way::in, V>(x, order, count, b);
    if (scale != T(1))
      for (int64_t p = 0; p < order; ++p) x[p] = times(scale, x[p]);
    substitute(triangle, x);
    move<way::out, V>(x, order, count, b);
  }
}

template <class T>
OZR_WIDE void solve_lines_wide(const small_triangle<T>& triangle, int64_t order, T scale,
                               const line_view<T>& b) {
  solve_lines<64>(triangle, order, scale, b);
}

enum class task { solve, multiply };

template <class T>
struct triangular_system {
  bool left, lower, unit;  // lower after op()
  transpose trans;
  const T* a;
  int64_t lda;
  T* b;
  int64_t ldb;
  int64_t lines;

  // From the left a lower triangle gives its first unknown first; from the right an upper one does.
  bool ascending() const { return lower == left; }
  T* unknown(int64_t p) const { return b + p * (left ? 1 : ldb); }
  // Element (i, j) of op(A).
  const T* at(int64_t i, int64_t j) const {
    return trans == transpose::no ? a + i + j * lda : a + j + i * lda;
  }

  // Finds the unknowns from `first` on, or multiplies them. B takes the factor `scale` on the way.
  template <task what>
  void run(int64_t first, int64_t order, T scale) const {
    constexpr int64_t most = small_triangle<T>::most;
    if constexpr (what == task::solve) {
      if (order <= most) return solve_small(first, order, scale);
    } else if (order <= largest_triangle) {
      return multiply_by_small_triangle(left, lower, trans, unit, left ? order : lines, left ? lines : order,
                                        scale, at(first, first), lda, unknown(first), ldb);
    }
    const int64_t half = (order / 2 + most - 1) / most * most;
    const int64_t known = ascending() ? first : first + order - half;
    const int64_t rest = order - half, next = ascending() ? first + half : first;
    // What is known contributes to the rest, which keeps so much of its own.
    const auto contribute = [&](T factor, T kept) {
      if (left) {
        core::gemm(trans, transpose::no, rest, lines, half, factor, at(next, known), lda, unknown(known), ldb,
                   kept, unknown(next), ldb);
      } else {
        core::gemm(transpose::no, trans, lines, rest, half, factor, unknown(known), ldb, at(known, next), lda,
                   kept, unknown(next), ldb);
      }
    };
    if constexpr (what == task::solve) {
      run<what>(known, half, scale);
      contribute(T(-1), scale);
      run<what>(next, rest, T(1));
    } else {
      run<what>(next, rest, scale);
      contribute(scale, T(1));
      run<what>(known, half, scale);
    }
  }

  // Rows and columns of the copy lie so far apart in A. A unit diagonal isn't read. False when a reciprocal overflows.
  bool copy(const T* from, int64_t order, int64_t row_step, int64_t column_step,
            small_triangle<T>& to) const {
    const bool conjugated = trans == transpose::conjugate;
    to.order = (order + group - 1) / group * group;
    typename element<T>::real largest = 0;
    for (int64_t i = 0; i < order; i += group) {
      const T* const source = from + i * row_step;
      T* l = to.elements.data() + i * to.most;
      const int64_t count = std::min(group, order - i);
      for (int64_t j = 0; j < i; ++j, l += group)
        for (int64_t r = 0; r < group; ++r) {
          const T element = r < count ? source[j * column_step + r * row_step] : T(0);
          l[r] = conjugated ? conjugate(element) : element;
        }
      for (int64_t j = 0; j < group; ++j, l += group) {
        for (int64_t r = j; r < group; ++r) {
          const bool stored = r < count && !(unit && r == j);
          const T element = stored ? source[(i + j) * column_step + r * row_step] : T(r == j);
          l[r] = conjugated ? conjugate(element) : element;
        }
        if (!unit && j < count) {
          l[j] = T(1) / l[j];
          largest = std::max(largest, magnitude(l[j]));
        }
      }
    }
    return !std::isinf(largest);
  }

  // Divides by the diagonal, which the smallest numbers and zeros need.
  void divide(int64_t begin, int64_t order, int64_t step, T scale) const {
    const auto factor = [&](int64_t i, int64_t j) {
      const T element =
          left ? *at(begin + i * step, begin + j * step) : *at(begin + j * step, begin + i * step);
      return trans == transpose::conjugate ? conjugate(element) : element;
    };
    for (int64_t line = 0; line < lines; ++line) {
      const auto x = [&](int64_t i) -> T& { return unknown(begin + i * step)[line * (left ? ldb : 1)]; };
      for (int64_t i = 0; i < order; ++i) {
        x(i) *= scale;
        for (int64_t j = 0; j < i; ++j) x(i) -= factor(i, j) * x(j);
        x(i) /= factor(i, i);
      }
    }
  }

  void solve_small(int64_t first, int64_t order, T scale) const {
    const int64_t begin = ascending() ? first : first + order - 1, step = ascending() ? 1 : -1;
    small_triangle<T> triangle;
    if (!copy(at(begin, begin), order, step * (left ? at(1, 0) - a : at(0, 1) - a),
              step * (left ? at(0, 1) - a : at(1, 0) - a), triangle))
      return divide(begin, order, step, scale);
    const line_view<T> view{unknown(begin), unknown(step) - unknown(0), left ? ldb : 1, lines};
    // Shorter vectors for a rest that would leave most lanes of a long one empty.
    constexpr int64_t lanes = 64 / sizeof(typename element<T>::real) * (element<T>::parts == 2 ? 1 : 2);
    const int64_t over = lines % lanes;
    const int64_t wide = ozr_serv_cpu_detect() != 7 ? 0 : over <= lanes / 2 ? lines - over : lines;
    if (wide > 0)  // Merely to enter it takes a processor with such vectors.
      solve_lines_wide(triangle, order, scale, {view.data, view.unknown_step, view.line_step, wide});
    const line_view<T> rest{view.data + wide * view.line_step, view.unknown_step, view.line_step,
                            lines - wide};
    rest.lines <= lanes / 4 ? solve_lines<16>(triangle, order, scale, rest)
                            : solve_lines<32>(triangle, order, scale, rest);
  }
};

// The position of the first invalid argument, or 0.
int64_t invalid_argument(char side, char uplo, char trans, char diag, int64_t m, int64_t n, int64_t lda,
                         int64_t ldb) {
  const auto is_one_of = [](char letter, char first, char second) {
    return letter == first || letter == second;
  };
  if (!is_one_of(side, 'L', 'R')) return 1;
  if (!is_one_of(uplo, 'L', 'U')) return 2;
  if (!is_one_of(trans, 'N', 'T') && trans != 'C') return 3;
  if (!is_one_of(diag, 'N', 'U')) return 4;
  if (m < 0) return 5;
  if (n < 0) return 6;
  if (lda < std::max(side == 'L' ? m : n, int64_t{1})) return 9;
  if (ldb < std::max(m, int64_t{1})) return 11;
  return 0;
}

// OpenBLAS is fast for a single right side.
#define OZR_TRSV(p, T)                                                                                 \
  extern "C" decltype(ozr_blas_##p##trsv) p##trsv_;                                                    \
  void trsv(const char* uplo, const char* trans, const char* diag, int64_t n, const T* a, int64_t lda, \
            T* x) {                                                                                    \
    const int64_t one = 1;                                                                             \
    p##trsv_(uplo, trans, diag, &n, a, &lda, x, &one);                                                 \
  }
OZR_FOR_ALL_TYPES(OZR_TRSV)

extern "C" void cblas_strsm(int32_t layout, int32_t side, int32_t uplo, int32_t trans, int32_t diag,
                            int64_t m, int64_t n, float alpha, const float* a, int64_t lda, float* b,
                            int64_t ldb);

// OpenBLAS multiplies by the reciprocals of the diagonal, whatever they are.
bool has_reciprocals(int64_t order, const float* a, int64_t lda) {
  float least = 1;
  for (int64_t i = 0; i < order; ++i) least = std::min(least, std::abs(a[i * (lda + 1)]));
  return !std::isinf(1 / least);
}

template <class T>
void trsm(const char* routine, const char* side_letter, const char* uplo_letter, const char* trans_letter,
          const char* diag_letter, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, T* b,
          int64_t ldb) {
  const char side = capital(*side_letter), uplo = capital(*uplo_letter), trans = capital(*trans_letter),
             diag = capital(*diag_letter);
  if (const int64_t position = invalid_argument(side, uplo, trans, diag, m, n, lda, ldb); position != 0)
    return core::report_invalid(routine, position);
  if (m == 0 || n == 0) return;
  if (alpha == T(0)) {
    for (int64_t j = 0; j < n; ++j) std::fill_n(b + j * ldb, m, T(0));
    return;
  }
  if (side == 'L' && n == 1) {
    for (int64_t i = 0; i < m && alpha != T(1); ++i) b[i] *= alpha;
    return trsv(uplo_letter, trans_letter, diag_letter, m, a, lda, b);
  }
  const bool left = side == 'L', lower = (uplo == 'L') == (trans == 'N');
  const int64_t order = left ? m : n, lines = left ? n : m;
  // Without 512-bit vectors OpenBLAS's kernels for floats are the faster ones, where there is enough to do after they
  // have copied the triangle.
  if constexpr (std::is_same_v<T, float>) {
    constexpr int64_t few_lines = 8, few_elements = 128;
    if (lines > few_lines && order * lines > few_elements && ozr_serv_cpu_detect() != 7 &&
        (diag == 'U' || has_reciprocals(order, a, lda)))
      return cblas_strsm(by_columns, cblas_side(side), cblas_uplo(uplo), cblas_trans(trans), cblas_diag(diag),
                         m, n, alpha, a, lda, b, ldb);
  }
  const triangular_system<T> system{left, lower, diag == 'U', parse_transpose<T>(trans), a, lda,
                                    b,    ldb,   lines};
  system.template run<task::solve>(0, order, alpha);
}

// Answers false when the product is one for OpenBLAS, as are those with invalid arguments.
template <class T>
bool multiply_by_triangle(char side, char uplo, char trans, char diag, int64_t m, int64_t n, T alpha,
                          const T* a, int64_t lda, T* b, int64_t ldb) {
  if (ozr_serv_cpu_detect() != 7 || std::min(m, n) < 1 || alpha == T(0) ||
      invalid_argument(side, uplo, trans, diag, m, n, lda, ldb) != 0)
    return false;
  const bool left = side == 'L', lower = (uplo == 'L') == (trans == 'N');
  const triangular_system<T> system{left, lower, diag == 'U', parse_transpose<T>(trans), a, lda,
                                    b,    ldb,   left ? n : m};
  system.template run<task::multiply>(0, left ? m : n, alpha);
  return true;
}

}  // namespace
}  // namespace ozr_core

// The names by which OpenBLAS itself calls them.
#define OZR_DEFINE_TRSM(p, T, name)                                                                 \
  extern "C" void p##trsm_(const char* side, const char* uplo, const char* trans, const char* diag, \
                           const int64_t* m, const int64_t* n, const T* alpha, const T* a,          \
                           const int64_t* lda, T* b, const int64_t* ldb) {                          \
    ozr_core::trsm(name, side, uplo, trans, diag, *m, *n, *alpha, a, *lda, b, *ldb);                \
  }
OZR_DEFINE_TRSM(s, float, "STRSM")
OZR_DEFINE_TRSM(d, double, "DTRSM")
OZR_DEFINE_TRSM(c, ozr_complex8, "CTRSM")
OZR_DEFINE_TRSM(z, ozr_complex16, "ZTRSM")
#define OZR_TRMM(p, T, scalar, address)                                                                    \
  extern "C" void cblas_##p##trmm(int32_t layout, int32_t side, int32_t uplo, int32_t trans, int32_t diag, \
                                  int64_t m, int64_t n, scalar alpha, const T* a, int64_t lda, T* b,       \
                                  int64_t ldb);                                                            \
  extern "C" decltype(ozr_blas_##p##trmm) p##trmm_;                                                        \
  void p##trmm_(const char* side, const char* uplo, const char* trans, const char* diag, const int64_t* m, \
                const int64_t* n, const T* alpha, const T* a, const int64_t* lda, T* b,                    \
                const int64_t* ldb) {                                                                      \
    using namespace ozr_core;                                                                              \
    if (multiply_by_triangle(capital(*side), capital(*uplo), capital(*trans), capital(*diag), *m, *n,      \
                             *alpha, a, *lda, b, *ldb))                                                    \
      return;                                                                                              \
    cblas_##p##trmm(by_columns, cblas_side(capital(*side)), cblas_uplo(capital(*uplo)),                    \
                    cblas_trans(capital(*trans)), cblas_diag(capital(*diag)), *m, *n, address alpha, a,    \
                    *lda, b, *ldb);                                                                        \
  }
OZR_TRMM(d, double, double, *)
OZR_TRMM(c, ozr_complex8, const ozr_complex8*, )
OZR_TRMM(z, ozr_complex16, const ozr_complex16*, )
