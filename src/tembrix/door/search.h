// What solutions are mended with: a matrix whose factor may belong to another one, its systems in rows that can be
// compared, and a search for solutions that refinement doesn't find.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <utility>
#include <vector>

#include "common/core/blas.h"
#include "common/workspace.h"
#include "src/tembrix/door/measure.h"

namespace ozr::tembrix::door {

// A matrix with its factor; `op` is as in the control array. Vectors are in double precision, columns lie one
// behind the other.
template <class V>
struct factored_matrix {
  int64_t order;
  // r = b - op(A) x, and the sums of its terms' magnitudes, |b| + |op(A)| |x|
  std::function<void(int64_t op, int64_t columns, const V* b, const V* x, V* r, double* terms)> subtract;
  // d = op(A)^-1 r, as well as the factor can
  std::function<void(int64_t op, int64_t columns, const V* r, V* d)> solve;
};

// One column of op(A) x = b, in rows of size 1. Rows have units of their own, and penalties make some of them
// huge, so their sizes |op(A)| 1 are divided out. These are taken as powers of 2, so nothing is rounded.
template <class V>
class even_system {
 public:
  even_system(const factored_matrix<V>& matrix, int64_t op)
      : matrix_(matrix), op_(op), sizes_(needed<double>(order())) {
    const workspace<V> ones = needed<V>(order(), V(1)), r = needed<V>(order(), V(0));
    matrix_.subtract(op_, 1, r.data(), ones.data(), r.data(), sizes_.data());
    constexpr uint64_t exponent = uint64_t{0x7ff} << 52;
    for (double& size : sizes_) {
      size = in_range(size);
      size = std::isnormal(size) ? std::bit_cast<double>(std::bit_cast<uint64_t>(size) & exponent) : 1;
    }
  }

  int64_t order() const { return matrix_.order; }
  const workspace<double>& sizes() const { return sizes_; }

  // Raises terms that are nothing beside the largest: they may be all rounding, as where a load doesn't reach.
  void subtract(const V* b, const V* x, V* r, double* terms) const {
    constexpr double nothing = 1e-12;
    matrix_.subtract(op_, 1, in_given_rows(b).data(), x, r, terms);
    std::transform(r, r + order(), sizes_.data(), r, std::divides());
    std::transform(terms, terms + order(), sizes_.data(), terms,
                   [](double sum, double size) { return in_range(sum) / size; });
    const double least = nothing * in_range(largest_of(order(), terms));
    std::for_each(terms, terms + order(), [=](double& sum) { sum = std::max(sum, least); });
  }
  void solve(const V* r, V* d) const { matrix_.solve(op_, 1, in_given_rows(r).data(), d); }

  workspace<V> in_even_rows(const V* b) const {
    workspace<V> made = needed<V>(order());
    std::transform(b, b + order(), sizes_.data(), made.data(), std::divides());
    return made;
  }

 private:
  workspace<V> in_given_rows(const V* b) const {
    workspace<V> made = needed<V>(order());
    std::transform(b, b + order(), sizes_.data(), made.data(), std::multiplies());
    return made;
  }

  const factored_matrix<V>& matrix_;
  const int64_t op_;
  const workspace<double> sizes_;
};

// Replaced pivots change the factor by low rank. Refinement doesn't undo that, but a Krylov method with the factor as
// preconditioner does, in a step or two for each.
template <class V>
class krylov_search {
 public:
  // What is left of b counts beside the weight of its row.
  krylov_search(const even_system<V>& system, const workspace<double>& weights)
      : system_(system), n_(system.order()), weights_(weights) {}

  // Goes on from x until is_over(r, terms), or until nothing helps. Answers the steps.
  template <class Judge>
  int64_t run(const V* b, V* x, const Judge& is_over) {
    // Reactor models come to a halt for some 25 steps before they go on.
    constexpr int64_t patience = 30, most_steps = 200, most_bytes = int64_t{1} << 28;
    const int64_t room = std::clamp(most_bytes / (2 * n_ * int64_t{sizeof(V)}), patience, most_steps);
    const workspace<V> r = needed<V>(n_), weighted = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_);
    double shortest = std::numeric_limits<double>::infinity();
    for (int64_t in_vain = 0;; ++in_vain) {
      const int64_t steps = std::ssize(directions_);
      system_.subtract(b, x, r.data(), terms.data());
      if (is_over(r.data(), terms.data())) return steps;
      std::ranges::transform(r, weights_, weighted.data(), std::divides());
      const double length = core::nrm2(n_, weighted.data(), 1);
      if (length < shortest / 2) shortest = length, in_vain = 0;
      if (in_vain == patience || steps == room || !add_direction(r.data())) return steps;
      // Along all of them, as rounding leaves some of r on the earlier ones.
      for (const direction& known : directions_)
        core::axpy(n_, -core::dotc(n_, known.image.data(), 1, weighted.data(), 1), known.step.data(), 1, x,
                   1);
    }
  }

 private:
  // A step, and -op(A) step in weighted rows: of length 1, and orthogonal to the others'.
  struct direction {
    workspace<V> step, image;
  };

  // Adds the direction that the factor makes of r. False where rounding alone is left of it beside the others.
  bool add_direction(const V* r) {
    constexpr int most_looks = 8;
    direction next{needed<V>(n_), needed<V>(n_)};
    V *const step = next.step.data(), *const image = next.image.data();
    const workspace<V> zeros = needed<V>(n_, V(0));
    const workspace<double> terms = needed<double>(n_);
    system_.solve(r, step);
    // Replaced pivots make the steps huge and nearly parallel, so what is left of one is looked at again until it stands
    // across the others.
    for (int look = 0; look < most_looks; ++look) {
      system_.subtract(zeros.data(), step, image, terms.data());
      std::transform(image, image + n_, weights_.data(), image, std::divides());
      const double whole = core::nrm2(n_, image, 1);
      for (const direction& other : directions_) {
        const V share = -core::dotc(n_, other.image.data(), 1, image, 1);
        core::axpy(n_, share, other.step.data(), 1, step, 1);
        core::axpy(n_, share, other.image.data(), 1, image, 1);
      }
      const double rest = core::nrm2(n_, image, 1);
      core::scal(n_, 1 / rest, step, 1);
      core::scal(n_, 1 / rest, image, 1);
      if (look > 0 && rest > whole / 2) {
        directions_.push_back(std::move(next));
        return true;
      }
    }
    return false;
  }

  const even_system<V>& system_;
  const int64_t n_;
  const workspace<double>& weights_;
  std::vector<direction> directions_;
};

}  // namespace ozr::tembrix::door
