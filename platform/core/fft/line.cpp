#include "platform/core/fft/line.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

namespace ozr_core {
namespace {

// e^(-pi i numerator / denominator), as exact as R can hold it.
template <class R>
std::complex<R> half_turns(int64_t numerator, int64_t denominator) {
  const double angle = std::numbers::pi * static_cast<double>(numerator) / static_cast<double>(denominator);
  return {static_cast<R>(std::cos(angle)), static_cast<R>(-std::sin(angle))};
}

template <bool forward, class R>
std::complex<R> turned(std::complex<R> value) {
  return forward ? value : std::conj(value);
}

template <bool forward, class R>
std::complex<R> quarter_turn(std::complex<R> value) {  // times -i, or i backward
  return forward ? std::complex<R>(value.imag(), -value.real())
                 : std::complex<R>(-value.imag(), value.real());
}

}  // namespace

template <class R>
bool line_transform<R>::prepare(int64_t length) {
  line_transform made;
  made.length_ = length;
  int64_t rest = length, count = 0;
  for (const int64_t factor : {4, 2, 3, 5, 7, 11, 13})
    for (; rest % factor == 0; rest /= factor) made.factors_[count++] = factor;

  if (rest > 1) {
    const int64_t m = made.convolution_length_ = std::bit_ceil(static_cast<uint64_t>(2 * length - 1));
    made.factors_.fill(4);
    if (std::countr_zero(static_cast<uint64_t>(m)) % 2 != 0) made.factors_[0] = 2;
    made.chirp_ = workspace<complex>(length);
    made.response_ = workspace<complex>::zeroed(m);
    if (!made.chirp_ || !made.response_) return false;
  }
  const int64_t roots = made.convolution_length_ > 0 ? made.convolution_length_ : length;
  made.roots_ = workspace<complex>(roots);
  if (!made.roots_) return false;
  for (int64_t k = 0; k < roots; ++k) made.roots_[k] = half_turns<R>(2 * k, roots);

  if (const int64_t m = made.convolution_length_; m > 0) {
    const workspace<complex> impulse = workspace<complex>::zeroed(m);
    if (!impulse) return false;
    // k^2 modulo 2 * length, which neither overflows nor spoils the angle.
    for (int64_t k = 0, square = 0; k < length; square = (square + 2 * k + 1) % (2 * length), ++k) {
      made.chirp_[k] = half_turns<R>(square, length);
      impulse[k] = impulse[(m - k) % m] = std::conj(made.chirp_[k]) / static_cast<R>(m);
    }
    made.template combine<true>(impulse.data(), 1, made.response_.data(), m, made.factors_.data());
  }
  *this = std::move(made);
  return true;
}

template <class R>
template <bool forward>
void line_transform<R>::run(const complex* source, complex* target, complex* work) const {
  if (convolution_length_ > 0) return convolve<forward>(source, target, work);
  if (source == target) source = std::copy_n(source, length_, work) - length_;
  if (length_ == 1) {
    *target = *source;
  } else {
    combine<forward>(source, 1, target, length_, factors_.data());
  }
}

// Every `parts`-th element belongs to one part. Those are transformed first, each to its own run of the
// target.
template <class R>
template <bool forward>
void line_transform<R>::combine(const complex* source, int64_t stride, complex* target, int64_t length,
                                const int64_t* factor) const {
  const int64_t parts = *factor, part_length = length / parts;
  for (int64_t q = 0; q < parts; ++q) {
    if (part_length == 1) {
      target[q] = source[q * stride];
    } else {
      combine<forward>(source + q * stride, stride * parts, target + q * part_length, part_length,
                       factor + 1);
    }
  }
  switch (parts) {
    case 2:
      return join<forward, 2>(target, part_length);
    case 3:
      return join<forward, 3>(target, part_length);
    case 4:
      return join<forward, 4>(target, part_length);
    case 5:
      return join<forward, 5>(target, part_length);
    case 7:
      return join<forward, 7>(target, part_length);
    case 11:
      return join<forward, 11>(target, part_length);
    case 13:
      return join<forward, 13>(target, part_length);
  }
}

// Element k of every part makes element k of every run of the result.
template <class R>
template <bool forward, int parts>
void line_transform<R>::join(complex* target, int64_t part_length) const {
  const int64_t roots = convolution_length_ > 0 ? convolution_length_ : length_;
  const int64_t step = roots / (parts * part_length);
  const auto root = [&](int64_t k) { return turned<forward>(roots_[k]); };
  complex turns[parts];
  for (int q = 0; q < parts; ++q) turns[q] = root(q * (roots / parts));

  for (int64_t k = 0; k < part_length; ++k) {
    complex terms[parts];
    terms[0] = target[k];
    for (int q = 1; q < parts; ++q) terms[q] = target[k + q * part_length] * root(q * k * step);
    if constexpr (parts == 4) {
      const complex even = terms[0] + terms[2], odd = terms[0] - terms[2];
      const complex sum = terms[1] + terms[3], difference = quarter_turn<forward>(terms[1] - terms[3]);
      target[k] = even + sum;
      target[k + part_length] = odd + difference;
      target[k + 2 * part_length] = even - sum;
      target[k + 3 * part_length] = odd - difference;
    } else {
      for (int r = 0; r < parts; ++r) {
        complex sum = terms[0];
        for (int q = 1; q < parts; ++q) sum += terms[q] * turns[q * r % parts];
        target[k + r * part_length] = sum;
      }
    }
  }
}

// With jk = (j^2 + k^2 - (j - k)^2) / 2 the sum is a convolution with a chirp.
template <class R>
template <bool forward>
void line_transform<R>::convolve(const complex* source, complex* target, complex* work) const {
  const int64_t m = convolution_length_;
  complex *signal = work, *spectrum = work + m;
  for (int64_t k = 0; k < length_; ++k) signal[k] = turned<forward>(source[k]) * chirp_[k];
  std::fill(signal + length_, signal + m, complex());
  combine<true>(signal, 1, spectrum, m, factors_.data());
  for (int64_t k = 0; k < m; ++k) spectrum[k] *= response_[k];
  combine<false>(spectrum, 1, signal, m, factors_.data());
  for (int64_t k = 0; k < length_; ++k) target[k] = turned<forward>(signal[k] * chirp_[k]);
}

template class line_transform<float>;
template class line_transform<double>;
#define OZR_INSTANTIATE(R)                                                                                \
  template void line_transform<R>::run<true>(const std::complex<R>*, std::complex<R>*, std::complex<R>*)  \
      const;                                                                                              \
  template void line_transform<R>::run<false>(const std::complex<R>*, std::complex<R>*, std::complex<R>*) \
      const;
OZR_INSTANTIATE(float)
OZR_INSTANTIATE(double)

}  // namespace ozr_core
