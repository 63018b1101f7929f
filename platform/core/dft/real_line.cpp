/*
 * Transforms real lines by way of line_transform, which makes the actual passes. An even length is
 * read as half as many complex numbers, and convert passes between their spectrum and that of the
 * reals: after the line when going forward, before it when going backward. An odd length is
 * widened to complex numbers in the work array. Neither direction divides by the length, so
 * forward and then backward multiplies the data by it.
 */
#include "platform/core/dft/real_line.h"

#include <algorithm>

namespace ozr_core {
namespace {

int64_t complex_length(int64_t length) { return length % 2 == 0 ? length / 2 : length; }

}  // namespace

template <class R>
int64_t real_line_transform<R>::table_size(int64_t length) {
  // The turns for convert lie behind the line's tables. Its loop ends at length / 4 rounded down:
  // length 8 uses k up to 2, so three entries.
  return line_transform<R>::table_size(complex_length(length)) + (length % 2 == 0 ? length / 4 + 1 : 0);
}

template <class R>
bool real_line_transform<R>::fill_tables(int64_t length, complex* tables) {
  const int64_t n = complex_length(length);
  if (length % 2 == 0) {
    complex* const turns = tables + line_transform<R>::table_size(n);
    // The added length is a quarter turn, and so the factor -i that takes i O[k] to O[k].
    for (int64_t k = 0; k <= length / 4; ++k) turns[k] = half_turns<R>(4 * k + length, 2 * length);
  }
  return line_transform<R>::fill_tables(n, tables);
}

template <class R>
real_line_transform<R>::real_line_transform(int64_t length, const complex* tables)
    : length_(length),
      line_(complex_length(length), tables),
      turns_(tables + line_transform<R>::table_size(complex_length(length))) {}

template <class R>
template <bool forward>
void real_line_transform<R>::run(const complex* source, complex* target, complex* work) const {
  if (length_ % 2 != 0) return run_odd<forward>(source, target, work);
  if constexpr (forward) {
    line_.template run<true>(source, target, work);
    convert<true>(target, target);
  } else {
    convert<false>(source, target);
    line_.template run<false>(target, target, work);
  }
}

// With Z = E + i O, the transforms of the elements at even and at odd places, E[k] is half of
// Z[k] + conj(Z[n - k]), i O[k] half of their difference, and the result E[k] + e^(-2 pi i k / length) O[k].
// The way back is the same with conjugate turns, and without halves.
template <class R>
template <bool forward>
void real_line_transform<R>::convert(const complex* source, complex* target) const {
  const int64_t n = length_ / 2;
  // Z[0] holds the sum over even places as its real part and over odd ones as its imaginary part.
  // Results 0 and n are their sum and difference, both real.
  const R first = source[0].real(), last = forward ? source[0].imag() : source[n].real();
  if constexpr (forward) {
    target[0] = first + last;
    target[n] = first - last;
  } else {
    target[0] = {first + last, first - last};
  }
  constexpr R factor = forward ? 0.5 : 1;
  // Both elements of a pair are read before either is written, so this works in place. For even n
  // they meet at k = n / 2, where the turn is -1 and both writes store the same value.
  for (int64_t k = 1; 2 * k <= n; ++k) {
    const complex a = source[k], b = std::conj(source[n - k]);
    const complex sum = factor * (a + b), difference = factor * (a - b);
    const complex turned = difference * (forward ? turns_[k] : std::conj(turns_[k]));
    target[k] = sum + turned;
    target[n - k] = std::conj(sum - turned);
  }
}

template <class R>
template <bool forward>
void real_line_transform<R>::run_odd(const complex* source, complex* target, complex* work) const {
  // Lies behind what the line itself needs as work. Copying here first lets target be the source.
  complex* const line = work + line_.work_size();
  const int64_t half = length_ / 2 + 1;
  if constexpr (forward) {
    std::copy_n(reinterpret_cast<const R*>(source), length_, line);
  } else {
    std::copy_n(source, half, line);
    // For length 5, three results are given: line[3] = conj(source[2]) and line[4] =
    // conj(source[1]).
    for (int64_t k = half; k < length_; ++k) line[k] = std::conj(source[length_ - k]);
  }
  line_.template run<forward>(line, line, work);
  if constexpr (forward) {
    std::copy_n(line, half, target);
  } else {
    for (int64_t k = 0; k < length_; ++k) reinterpret_cast<R*>(target)[k] = line[k].real();
  }
}

// Instantiating the class does not instantiate its member templates, so run is listed for each
// direction.
#define OZR_INSTANTIATE(R)                                                                   \
  template class real_line_transform<R>;                                                     \
  template void real_line_transform<R>::run<true>(const std::complex<R>*, std::complex<R>*,  \
                                                  std::complex<R>*) const;                   \
  template void real_line_transform<R>::run<false>(const std::complex<R>*, std::complex<R>*, \
                                                   std::complex<R>*) const;
OZR_INSTANTIATE(float)
OZR_INSTANTIATE(double)

}  // namespace ozr_core
