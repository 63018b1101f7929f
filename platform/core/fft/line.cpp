#include "platform/core/fft/line.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "common/workspace.h"

namespace ozr_core {
namespace {

// Calls visit(factor), with the factor as a type, for the factors of the passes. Returns what is left of the
// length.
template <class Visit>
int64_t for_each_factor(int64_t length, const Visit& visit) {
  const auto take = [&](auto factor) {
    for (; length % factor == 0; length /= factor) visit(factor);
  };
  [&]<int... factors>(std::integer_sequence<int, factors...>) {
    (take(std::integral_constant<int, factors>()), ...);
  }
  (std::integer_sequence<int, 4, 2, 3, 5, 7, 11, 13>());
  return length;
}

// 0 for a length that needs no convolution.
int64_t convolution_length(int64_t length) {
  if (for_each_factor(length, [](int) {}) == 1) return 0;
  return std::bit_ceil(static_cast<uint64_t>(2 * length - 1));
}

template <bool forward, class R>
std::complex<R> turned(std::complex<R> value) {
  return forward ? value : std::conj(value);
}

// Neighbouring complex numbers in one register.
template <class R, int count>
struct neighbours {
  typedef R vector __attribute__((vector_size(2 * count * sizeof(R))));
  vector values;

  static neighbours load(const std::complex<R>* from) {
    neighbours loaded;
    std::memcpy(&loaded.values, from, sizeof(vector));
    return loaded;
  }
  void store(std::complex<R>* to) const { std::memcpy(static_cast<void*>(to), &values, sizeof(vector)); }

  neighbours operator+(neighbours other) const { return {values + other.values}; }
  neighbours operator-(neighbours other) const { return {values - other.values}; }
  neighbours operator*(std::complex<R> factor) const {
    return {values * factor.real() + times_i().values * factor.imag()};
  }
  neighbours times_i() const {
    return [&]<size_t... k>(std::index_sequence<k...>) {
      return neighbours{__builtin_shufflevector(values, values, (k ^ 1)...) * vector{(k % 2 ? 1 : -1)...}};
    }
    (std::make_index_sequence<2 * count>());
  }
};

// The transform of a few terms, in place; turns[q] is the root of their number to the power of q.
template <bool forward, int parts, class Terms, class R>
[[gnu::always_inline]] inline void butterfly(Terms (&terms)[parts], const std::complex<R> (&turns)[parts]) {
  if constexpr (parts == 2) {
    const Terms sum = terms[0] + terms[1];
    terms[1] = terms[0] - terms[1];
    terms[0] = sum;
  } else if constexpr (parts == 4) {
    const Terms even = terms[0] + terms[2], odd = terms[0] - terms[2];
    const Terms sum = terms[1] + terms[3], difference = (terms[1] - terms[3]).times_i();
    terms[0] = even + sum;
    terms[1] = forward ? odd - difference : odd + difference;
    terms[2] = even - sum;
    terms[3] = forward ? odd + difference : odd - difference;
  } else {
    Terms sums[parts];
    for (int r = 0; r < parts; ++r) {
      sums[r] = terms[0];
      for (int q = 1; q < parts; ++q) sums[r] = sums[r] + terms[q] * turns[q * r % parts];
    }
    std::copy_n(sums, parts, terms);
  }
}

// Turns `lines` interleaved transforms into `parts` times as many of `part_length`. Interleaved lines share
// their roots, so `width` of them go at once. With a part length of 1 the target may be the source.
template <bool forward, int parts, int width, class R>
void split(int64_t lines, int64_t part_length, const std::complex<R>* roots, const std::complex<R>* source,
           std::complex<R>* target) {
  const int64_t distance = lines * part_length;
  std::complex<R> turns[parts];
  for (int q = 0; q < parts; ++q) turns[q] = turned<forward>(roots[q * distance]);

  for (int64_t start = 0; start < distance; start += lines) {
    std::complex<R> twiddles[parts];
    for (int q = 1; q < parts; ++q) twiddles[q] = turned<forward>(roots[q * start]);
    for (int64_t line = 0; line < lines; line += width) {
      neighbours<R, width> terms[parts];
      for (int q = 0; q < parts; ++q) terms[q] = terms[q].load(source + start + q * distance + line);
      butterfly<forward>(terms, turns);
      for (int q = 1; q < parts; ++q) terms[q] = terms[q] * twiddles[q];
      for (int q = 0; q < parts; ++q) terms[q].store(target + parts * start + q * lines + line);
    }
  }
}

// Stockham's order: the passes write to the work array and to the target in turn, and nothing is left to
// sort.
template <bool forward, class R>
void run_passes(int64_t length, const std::complex<R>* roots, const std::complex<R>* source,
                std::complex<R>* target, std::complex<R>* work) {
  constexpr int widest = 32 / sizeof(std::complex<R>);
  if (length == 1) *target = *source;
  int64_t lines = 1, part_length = length;
  for_each_factor(length, [&](auto parts) {
    part_length /= parts;
    std::complex<R>* const to = part_length == 1 || source == work ? target : work;
    if (lines % widest == 0) {
      split<forward, parts, widest>(lines, part_length, roots, source, to);
    } else {
      split<forward, parts, 1>(lines, part_length, roots, source, to);
    }
    source = to;
    lines *= parts;
  });
}

}  // namespace

template <class R>
int64_t line_transform<R>::table_size(int64_t length) {
  return length + 2 * convolution_length(length);
}

template <class R>
bool line_transform<R>::fill_tables(int64_t length, complex* tables) {
  const int64_t m = convolution_length(length), roots = m > 0 ? m : length;
  for (int64_t k = 0; k < roots; ++k) tables[k] = half_turns<R>(2 * k, roots);
  if (m == 0) return true;

  // The response is the transform of the chirp's conjugate.
  const ozr::workspace<complex> work(m);
  if (!work) return false;
  complex *const response = tables + m, *const chirp = response + m;
  std::fill_n(response, m, complex());
  // k^2 modulo 2 * length, which neither overflows nor spoils the angle.
  for (int64_t k = 0, square = 0; k < length; square = (square + 2 * k + 1) % (2 * length), ++k) {
    chirp[k] = half_turns<R>(square, length);
    response[k] = response[(m - k) % m] = std::conj(chirp[k]) / static_cast<R>(m);
  }
  run_passes<true>(m, tables, response, response, work.data());
  return true;
}

template <class R>
line_transform<R>::line_transform(int64_t length, const complex* tables)
    : length_(length), convolution_length_(convolution_length(length)), tables_(tables) {}

template <class R>
template <bool forward>
void line_transform<R>::run(const complex* source, complex* target, complex* work) const {
  if (convolution_length_ > 0) return convolve<forward>(source, target, work);
  run_passes<forward>(length_, tables_, source, target, work);
}

// With jk = (j^2 + k^2 - (j - k)^2) / 2 the sum is a convolution with a chirp.
template <class R>
template <bool forward>
void line_transform<R>::convolve(const complex* source, complex* target, complex* work) const {
  const int64_t m = convolution_length_;
  const complex *const response = tables_ + m, *const chirp = response + m;
  complex* const signal = work + m;
  for (int64_t k = 0; k < length_; ++k) signal[k] = turned<forward>(source[k]) * chirp[k];
  std::fill(signal + length_, signal + m, complex());
  run_passes<true>(m, tables_, signal, signal, work);
  for (int64_t k = 0; k < m; ++k) signal[k] *= response[k];
  run_passes<false>(m, tables_, signal, signal, work);
  for (int64_t k = 0; k < length_; ++k) target[k] = turned<forward>(signal[k] * chirp[k]);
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
