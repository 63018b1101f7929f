// Fourier transforms of one line, of any length.
#pragma once

#include <cmath>
#include <complex>
#include <cstdint>
#include <numbers>

namespace ozr_core {

// e^(-pi i numerator / denominator), as exact as R can hold it.
template <class R>
std::complex<R> half_turns(int64_t numerator, int64_t denominator) {
  const double angle = std::numbers::pi * static_cast<double>(numerator) / static_cast<double>(denominator);
  return {static_cast<R>(std::cos(angle)), static_cast<R>(-std::sin(angle))};
}

// Makes a pass over the line for each factor of its length. With a large prime among them the transform becomes a
// cyclic convolution instead, whose length has small factors. The tables belong to the caller, so a transform
// costs next to nothing to make.
template <class R>
class line_transform {
 public:
  using complex = std::complex<R>;

  static int64_t table_size(int64_t length);
  // False when memory is refused.
  [[nodiscard]] static bool fill_tables(int64_t length, complex* tables);

  line_transform() = default;
  line_transform(int64_t length, const complex* tables);

  int64_t length() const { return length_; }
  int64_t work_size() const { return convolution_length_ > 0 ? 2 * convolution_length_ : length_; }

  // target[j] := the sum of source[k] e^(-2 pi i j k / length), or with + for the backward transform. Both
  // may be the same.
  template <bool forward>
  void run(const complex* source, complex* target, complex* work) const;

 private:
  template <bool forward>
  void convolve(const complex* source, complex* target, complex* work) const;

  int64_t length_ = 0;
  int64_t convolution_length_ = 0;
  // The roots e^(-2 pi i k / length). With a convolution they are of its length, and two tables follow: the
  // response by which it multiplies, and the chirp e^(-pi i k^2 / length).
  const complex* tables_ = nullptr;
};

extern template class line_transform<float>;
extern template class line_transform<double>;

}  // namespace ozr_core
