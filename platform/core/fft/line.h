// Fourier transforms of one line, of any length.
#pragma once

#include <array>
#include <complex>
#include <cstdint>

#include "common/workspace.h"

namespace ozr_core {

using ozr::workspace;

// Splits the length into factors up to 13, and combines the transforms of the parts. Any other length becomes
// a cyclic convolution, whose length is a power of two.
template <class R>
class line_transform {
 public:
  using complex = std::complex<R>;

  // False when memory is refused; the transform then is as it was.
  bool prepare(int64_t length);

  int64_t length() const { return length_; }
  int64_t work_size() const { return convolution_length_ > 0 ? 2 * convolution_length_ : length_; }

  // target[j] := the sum of source[k] e^(-2 pi i j k / length), or with + for the backward transform. Both
  // may be the same.
  template <bool forward>
  void run(const complex* source, complex* target, complex* work) const;

 private:
  template <bool forward>
  void combine(const complex* source, int64_t stride, complex* target, int64_t length,
               const int64_t* factor) const;
  template <bool forward, int parts>
  void join(complex* target, int64_t part_length) const;
  template <bool forward>
  void convolve(const complex* source, complex* target, complex* work) const;

  int64_t length_ = 0;
  std::array<int64_t, 64> factors_;
  workspace<complex> roots_;  // e^(-2 pi i k / length), of the convolution's length when there is one
  int64_t convolution_length_ = 0;
  workspace<complex> chirp_;     // e^(-pi i k^2 / length)
  workspace<complex> response_;  // transform of its conjugate, by which the convolution multiplies
};

extern template class line_transform<float>;
extern template class line_transform<double>;

}  // namespace ozr_core
