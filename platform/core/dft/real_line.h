// Fourier transforms of one line of real numbers.
#pragma once

#include "platform/core/dft/line.h"

namespace ozr_core {

// Keeps the first length / 2 + 1 results, as the rest is their mirror image. Neighbouring elements of an even
// length are taken for one complex number: their line is half as long. The tables belong to the caller.
template <class R>
class real_line_transform {
 public:
  using complex = std::complex<R>;

  static int64_t table_size(int64_t length);
  // False when memory is refused.
  [[nodiscard]] static bool fill_tables(int64_t length, complex* tables);

  real_line_transform() = default;
  real_line_transform(int64_t length, const complex* tables);

  int64_t work_size() const { return line_.work_size() + (length_ % 2 == 0 ? 0 : length_); }

  // Forward from real numbers, one after another, to complex ones, and backward the other way round. Both may
  // be the same, and have room for the complex ones.
  template <bool forward>
  void run(const complex* source, complex* target, complex* work) const;

 private:
  // Between the transform of the pairs and that of the line.
  template <bool forward>
  void convert(const complex* source, complex* target) const;
  template <bool forward>
  void run_odd(const complex* source, complex* target, complex* work) const;

  int64_t length_ = 0;
  line_transform<R> line_;
  const complex* turns_ = nullptr;  // -i e^(-2 pi i k / length), for an even length
};

extern template class real_line_transform<float>;
extern template class real_line_transform<double>;

}  // namespace ozr_core
