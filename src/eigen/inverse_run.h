// The Lanczos method on the inverse of a shifted factor, which finds the eigenvalues next to the shift first.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

#include "src/eigen/krylov.h"
#include "src/eigen/projections.h"
#include "src/eigen/shifted_factor.h"

namespace ozr::eigen {

// inv(A - shift B) B, which has the eigenvalues 1 / (value - shift).
class inverse_operator final : public linear_operator<double> {
 public:
  inverse_operator(const pencil& matrices, shifted_factor& factor)
      : linear_operator<double>(matrices.order()),
        matrices_(matrices),
        factor_(factor),
        weighted_(matrices.b ? matrices.order() : 0) {}

  explicit operator bool() const { return static_cast<bool>(weighted_); }
  symmetry symmetric_in() const override { return matrices_.b ? symmetry::weighted : symmetry::plain; }

  status apply(const double* x, double* y, int64_t columns) override {
    if (matrices_.b) multiply(*matrices_.b, columns, x, weighted_.data());
    if (!factor_.solve(matrices_.b ? weighted_.data() : x, y, columns)) return status::failed;
    return weigh(y);
  }

  status weigh(const double* y) override {
    if (matrices_.b) multiply(*matrices_.b, 1, y, weighted_.data());
    return status::success;
  }
  const double* weighted(const double* y) const override { return matrices_.b ? weighted_.data() : y; }

 private:
  const pencil& matrices_;
  shifted_factor& factor_;
  workspace<double> weighted_;
};

class inverse_run {
 public:
  // Pairs are counted from this end of the inverse's spectrum.
  inverse_run(const pencil& matrices, shifted_factor& factor, int64_t capacity, spectrum_end end)
      : shift_(factor.shift()),
        op_(matrices, factor),
        krylov(op_, capacity, start_vectors),
        projection_(capacity, end) {}

  explicit operator bool() const { return op_ && krylov && projection_; }

  bool reach(int64_t size) {
    if (krylov.size() == 0 && krylov.start() != status::success) return false;
    while (krylov.size() < size) {
      if (krylov.step() != status::success) return false;
    }
    return projection_.solve(krylov) == status::success;
  }

  // Keeps the first pairs.
  bool cut(int64_t count) { return projection_.keep(count, krylov) == status::success; }

  double shift() const { return shift_; }
  double value(int64_t i) const { return shift_ + 1 / projection_.value(i); }
  double distance(int64_t i) const { return std::abs(1 / projection_.value(i)); }
  const double* coefficients(int64_t i) const { return projection_.vector(i); }
  bool has_converged(int64_t i) const { return krylov.residual_of(projection_.vector(i)) <= krylov.noise(); }
  // Of the value, as the residual has it. The square of a distance may leave the range.
  double error(int64_t i) const {
    return krylov.residual_of(projection_.vector(i)) * distance(i) * distance(i);
  }
  // A rounding error of an inverse comes back multiplied by the square of the distance.
  double rounding(double distance) const {
    return std::numeric_limits<double>::epsilon() * krylov.largest_coefficient() * distance * distance;
  }

 private:
  const double shift_;
  inverse_operator op_;

 public:
  krylov_decomposition<double> krylov;

 private:
  symmetric_projection<double> projection_;
};

}  // namespace ozr::eigen
