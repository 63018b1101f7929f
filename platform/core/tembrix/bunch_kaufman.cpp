// The solve with a block L D L' of Bunch-Kaufman pivots, cut in three. A positive pivot entry is a block of
// 1 x 1 and names the row that it was exchanged with; a block of 2 x 2 has the negated row of its second one
// twice. Interchanges alternate with the columns of L, so the forward piece leaves the rows in their final
// order, and undoing and redoing all interchanges between two pieces changes nothing.
#include "common/core/bunch_kaufman.h"

#include <utility>

#include "common/core/blas.h"
#include "common/tembrix/factor_form.h"
#include "common/workspace.h"
#include "ozr/types.h"

namespace ozr_core::tembrix {
namespace {

using namespace ozr::tembrix;
using ozr::side, ozr::transpose, ozr::triangle;
constexpr ozr::diagonal unit = ozr::diagonal::unit;

template <class T, class Int, int sign>
struct pivoted_block {
  int64_t order;
  const T* values;
  int64_t ld;
  const Int* pivots;

  const T* column(int64_t k) const { return values + k * ld; }

  // The unit L with all interchanges carried through its earlier columns, so that one trsm does for all
  // columns of x. None where that doesn't pay or memory is refused.
  ozr::workspace<T> plain_triangle(int64_t columns) const {
    constexpr int64_t least_columns = 4, least_order = 8;
    if (columns < least_columns || order < least_order) return {};
    ozr::workspace<T> l(order * order);
    for (int64_t k = 0; l && k < order;) {
      const int64_t begin = k, end = k + (pivots[k] > 0 ? 1 : 2), partner = std::abs(pivots[k]) - 1;
      for (int64_t j = 0; j < begin && partner != end - 1; ++j)
        std::swap(l[end - 1 + j * order], l[partner + j * order]);
      for (; k < end; ++k) {
        std::fill(&l[k + k * order], &l[end + k * order], T(0));
        std::copy(column(k) + end, column(k) + order, &l[end + k * order]);
      }
    }
    return l;
  }

  void forward(vectors<T> x) const {
    if (const auto l = plain_triangle(x.count)) {
      interchange(pivots, order, false, false, x);
      return ozr::core::trsm(side::left, triangle::lower, transpose::no, unit, order, x.count, T(1), l.data(),
                             order, x.values, x.ld);
    }
    for (int64_t j = 0; j < x.count; ++j) forward(x.column(j));
  }

  void solve_diagonal(vectors<T> x) const {
    diagonal_step(plain_panel<T, Int>{0, order, ld, nullptr, values, nullptr, pivots, nullptr},
                  {factor_kind::bunch_kaufman, sign < 0}, x);
  }

  void backward(vectors<T> x) const {
    if (const auto l = plain_triangle(x.count)) {
      ozr::core::trsm(side::left, triangle::lower, sign < 0 ? transpose::conjugate : transpose::yes, unit,
                      order, x.count, T(1), l.data(), order, x.values, x.ld);
      return interchange(pivots, order, false, true, x);
    }
    for (int64_t j = 0; j < x.count; ++j) backward(x.column(j));
  }

  void forward(T* __restrict x) const {
    for (int64_t k = 0; k < order;) {
      const int64_t end = k + (pivots[k] > 0 ? 1 : 2);
      std::swap(x[end - 1], x[std::abs(pivots[k]) - 1]);
      for (; k < end; ++k) {
        const T* const l = column(k);
        const T known = x[k];
        for (int64_t i = end; i < order; ++i) x[i] -= l[i] * known;
      }
    }
  }

  void backward(T* x) const {
    for (int64_t end = order; end > 0;) {
      const int64_t begin = end - (pivots[end - 1] > 0 ? 1 : 2);
      for (int64_t k = begin; k < end; ++k) {
        const T* const l = column(k);
        T sum = 0;
        for (int64_t i = end; i < order; ++i) sum += mirror(l[i], sign) * x[i];
        x[k] -= sum;
      }
      std::swap(x[end - 1], x[std::abs(pivots[end - 1]) - 1]);
      end = begin;
    }
  }
};

}  // namespace

#define OZR_EXPORT_PIECE(name, T, Int, sign, piece)                                                   \
  extern "C" OZR_API void name(const char*, const Int* order, const Int* columns, const T* values,    \
                               const Int* ld, const Int* pivots, T* x, const Int* ldx, Int* status) { \
    pivoted_block<T, Int, sign>{*order, values, *ld, pivots}.piece(vectors<T>{x, *ldx, *columns});    \
    *status = 0;                                                                                      \
  }
#define OZR_EXPORT_PIECES(family, T, Int, sign)                                       \
  OZR_EXPORT_PIECE(ozr_pds_##family##_bklfw_noscal_tembrix, T, Int, sign, forward)    \
  OZR_EXPORT_PIECE(ozr_pds_##family##_bkl_scal_tembrix, T, Int, sign, solve_diagonal) \
  OZR_EXPORT_PIECE(ozr_pds_##family##_bklbw_tembrix, T, Int, sign, backward)
#define OZR_EXPORT_BUNCH_KAUFMAN(mark, Int, R)             \
  OZR_EXPORT_PIECES(mark##dsytrs, R, Int, 1)               \
  OZR_EXPORT_PIECES(mark##zsytrs, std::complex<R>, Int, 1) \
  OZR_EXPORT_PIECES(mark##zhetrs, std::complex<R>, Int, -1)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT_BUNCH_KAUFMAN)

}  // namespace ozr_core::tembrix
