// Chebyshev polynomials of an operator, applied to a block of vectors.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "common/workspace.h"
#include "src/eigen/linear_operator.h"
#include "src/eigen/row_blocks.h"

namespace ozr::eigen {

struct interval {
  double low, high;

  // About the same centre.
  constexpr interval widened(double factor) const {
    const double centre = (low + high) / 2, radius = (high - low) / 2 * factor;
    return {centre - radius, centre + radius};
  }
};

// The axis of the polynomials: x = (value - centre) / radius.
struct chebyshev_axis {
  double centre, radius;

  // Puts the spectrum on [-1, 0], with the given end at 0.
  static constexpr chebyshev_axis from(spectrum_end end, interval spectrum) {
    const double width = spectrum.high - spectrum.low;
    return end == spectrum_end::largest ? chebyshev_axis{spectrum.high, width}
                                        : chebyshev_axis{spectrum.low, -width};
  }
  constexpr double place_of(double value) const { return (value - centre) / radius; }
  constexpr double value_at(double x) const { return centre + radius * x; }
};

// The terms T_k(Op) V for k = 0, 1, ... Elements are worked on in pieces, whatever the layout of the block.
template <class T>
class chebyshev_terms {
 public:
  chebyshev_terms(linear_operator<T>& op, std::int64_t columns, chebyshev_axis axis)
      : op_(op),
        columns_(columns),
        axis_(axis),
        pieces_(op.order * columns, piece_length),
        latest_(op.order * columns),
        earlier_(op.order * columns),
        product_(op.order * columns) {}

  explicit operator bool() const { return latest_ && earlier_ && product_; }
  std::int64_t pieces() const { return pieces_.count(); }

  // Makes term k, which is 0 or follows the last one. Threads call use(piece, elements, term) for each piece
  // as soon as it is there.
  template <class Use>
  status make(std::int64_t k, const T* v, const Use& use) {
    if (k > 0) {
      const status done = op_.apply(latest_.data(), product_.data(), columns_);
      if (done != status::success) return done;
    }
    // T_1 = x T_0, and T_k = 2 x T_(k-1) - T_(k-2) in the place of the last of these.
    const double centre = axis_.centre, factor = (k == 1 ? 1 : 2) / axis_.radius;
    const T *const product = product_.data(), *const latest = latest_.data();
    T* const term = earlier_.data();
    pieces_.run(4, [=, &use](std::int64_t piece, range elements) {
      const auto [begin, end] = elements;
      if (k == 1) std::fill(term + begin, term + end, T{0});
      if (k == 0) {
        std::copy(v + begin, v + end, term + begin);
      } else {
        for (std::int64_t i = begin; i < end; ++i)
          term[i] = static_cast<T>((product[i] - centre * latest[i]) * factor - term[i]);
      }
      use(piece, elements, term);
    });
    std::swap(latest_, earlier_);
    return status::success;
  }

 private:
  // Four such pieces stay in a core's cache.
  static constexpr std::int64_t piece_length = 8192;

  linear_operator<T>& op_;
  std::int64_t columns_;
  chebyshev_axis axis_;
  row_blocks<T> pieces_;
  workspace<T> latest_, earlier_, product_;
};

}  // namespace ozr::eigen
