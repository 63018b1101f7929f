#include "platform/core/dft/line.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>
#include <limits>
#include <type_traits>
#include <utility>

#include "common/share.h"
#include "common/workspace.h"

namespace ozr_core {
namespace {

constexpr int factors[] = {8, 4, 2, 3, 5, 7, 11, 13};
// Larger primes share a pass. Beyond the largest a convolution takes no more time.
constexpr int first_prime = 17, largest_prime = 113;

// By which the next pass divides the length; 0 when no pass can.
int factor_of(int64_t length) {
  for (const int factor : factors)
    if (length % factor == 0) return factor;
  for (int factor = first_prime; factor * factor <= length && factor <= largest_prime; factor += 2)
    if (length % factor == 0) return factor;
  return length > 1 && length <= largest_prime ? static_cast<int>(length) : 0;
}

// 0 for a length that needs no convolution.
int64_t convolution_length(int64_t length) {
  int64_t rest = length;
  while (const int factor = factor_of(rest)) rest /= factor;
  if (rest == 1) return 0;
  // A multiple of a power of two by 8 to 16, all of which have passes.
  const int64_t least = 2 * length - 1, step = std::bit_floor(static_cast<uint64_t>(least)) / 8;
  return (least + step - 1) / step * step;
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
  neighbours operator*(R factor) const { return {values * factor}; }
  neighbours times_i() const { return {negated<true>(exchanged())}; }
  // Real and imaginary parts change places.
  vector exchanged() const {
    return [&]<size_t... k>(std::index_sequence<k...>) {
      return __builtin_shufflevector(values, values, (k ^ 1)...);
    }
    (std::make_index_sequence<2 * count>());
  }
  // Changes the signs of all real parts, or of all imaginary ones.
  template <bool real>
  static vector negated(vector parts) {
    using integer = std::conditional_t<sizeof(R) == 4, int32_t, int64_t>;
    typedef integer bits __attribute__((vector_size(sizeof(vector))));
    constexpr integer sign = std::numeric_limits<integer>::min();
    return [&]<size_t... k>(std::index_sequence<k...>) {
      return (vector)((bits)parts ^ bits{(k % 2 == real ? 0 : sign)...});
    }
    (std::make_index_sequence<2 * count>());
  }
};

// Factors for neighbours, one for each of them or one for all.
template <bool forward, class R, int count>
struct twiddles {
  using vector = typename neighbours<R, count>::vector;
  vector real, imaginary;

  twiddles() = default;
  explicit twiddles(std::complex<R> root)
      : real(root.real() - vector{}),
        imaginary(neighbours<R, count>::template negated<forward>(root.imag() - vector{})) {}
  // The second neighbour's root lies `step` behind the first one's.
  twiddles(const std::complex<R>* root, int64_t step) {
    const auto first = neighbours<R, 1>::load(root).values,
               second = neighbours<R, 1>::load(root + step).values;
    [&]<size_t... k>(std::index_sequence<k...>) {
      real = __builtin_shufflevector(first, second, (k % 4 / 2 * 2)...);
      imaginary = neighbours<R, count>::template negated<forward>(
          __builtin_shufflevector(first, second, (k % 4 / 2 * 2 + 1)...));
    }
    (std::make_index_sequence<2 * count>());
  }
  neighbours<R, count> operator*(neighbours<R, count> term) const {
    return {term.values * real + term.exchanged() * imaginary};
  }
};

template <bool forward, class Terms>
[[gnu::always_inline]] inline void transform_4(Terms& a, Terms& b, Terms& c, Terms& d) {
  const Terms even = a + c, odd = a - c;
  const Terms sum = b + d, difference = (b - d).times_i();
  a = even + sum;
  b = forward ? odd - difference : odd + difference;
  c = even - sum;
  d = forward ? odd + difference : odd - difference;
}

// The transform of a few terms, in place; turns[q] is the root of their number to the power of q.
template <bool forward, int parts, class Terms, class R>
[[gnu::always_inline]] inline void butterfly(Terms (&terms)[parts], const std::complex<R> (&turns)[parts]) {
  if constexpr (parts == 2) {
    const Terms sum = terms[0] + terms[1];
    terms[1] = terms[0] - terms[1];
    terms[0] = sum;
  } else if constexpr (parts == 4) {
    transform_4<forward>(terms[0], terms[1], terms[2], terms[3]);
  } else if constexpr (parts == 8) {
    auto& [a, b, c, d, e, f, g, h] = terms;
    transform_4<forward>(a, c, e, g);
    transform_4<forward>(b, d, f, h);
    const R half = turns[1].real();  // the square root of a half
    const auto turn = [](Terms x) { return forward ? Terms{} - x.times_i() : x.times_i(); };
    const Terms odd[] = {b, (d + turn(d)) * half, turn(f), (turn(h) - h) * half}, even[] = {a, c, e, g};
    for (int k = 0; k < 4; ++k) {
      terms[k] = even[k] + odd[k];
      terms[k + 4] = even[k] - odd[k];
    }
  } else {
    // The roots of q and -q are conjugate, and so are what they contribute.
    constexpr int pairs = parts / 2;
    Terms sums[pairs], differences[pairs];
    const Terms first = terms[0];
    for (int q = 1; q <= pairs; ++q) {
      sums[q - 1] = terms[q] + terms[parts - q];
      differences[q - 1] = (terms[q] - terms[parts - q]).times_i();
      terms[0] = terms[0] + sums[q - 1];
    }
    for (int r = 1; r <= pairs; ++r) {
      Terms along = first, across{};
      for (int q = 1; q <= pairs; ++q) {
        along = along + sums[q - 1] * turns[q * r % parts].real();
        across = across + differences[q - 1] * turns[q * r % parts].imag();
      }
      terms[r] = along + across;
      terms[parts - r] = along - across;
    }
  }
}

// Turns `lines` interleaved transforms into `parts` times as many of `part_length`, of which this makes its own.
// Interleaved lines share their roots, so `width` of them go at once. With a part length of 1 the target may be
// the source.
template <bool forward, int parts, int width, class R>
void split(ozr::range own, int64_t lines, int64_t part_length, const std::complex<R>* roots,
           const std::complex<R>* source, std::complex<R>* target) {
  const int64_t distance = lines * part_length;
  std::complex<R> turns[parts];
  for (int q = 0; q < parts; ++q) turns[q] = turned<forward>(roots[q * distance]);

  const auto split_element = [&](int64_t start, const auto& twist) {
    for (int64_t line = own.begin; line < own.end; line += width) {
      neighbours<R, width> terms[parts];
      for (int q = 0; q < parts; ++q) terms[q] = terms[q].load(source + start + q * distance + line);
      butterfly<forward>(terms, turns);
      twist(terms);
#pragma GCC unroll 16  // or the terms go through memory
      for (int q = 0; q < parts; ++q) terms[q].store(target + parts * start + q * lines + line);
    }
  };
  split_element(0, [](auto&) {});
  for (int64_t start = lines; start < distance; start += lines) {
    twiddles<forward, R, width> turning[parts];
    for (int q = 1; q < parts; ++q) turning[q] = twiddles<forward, R, width>(roots[q * start]);
    split_element(start, [&](auto& terms) {
      for (int q = 1; q < parts; ++q) terms[q] = turning[q] * terms[q];
    });
  }
}

// The same for a single line, of which two neighbours go at once.
template <bool forward, int parts, class R>
void split_line(int64_t part_length, const std::complex<R>* roots, const std::complex<R>* source,
                std::complex<R>* target) {
  std::complex<R> turns[parts];
  for (int q = 0; q < parts; ++q) turns[q] = turned<forward>(roots[q * part_length]);
  for (int64_t start = 0; start < part_length; start += 2) {
    neighbours<R, 2> terms[parts];
    for (int q = 0; q < parts; ++q) terms[q] = terms[q].load(source + start + q * part_length);
    butterfly<forward>(terms, turns);
    for (int q = 1; q < parts; ++q) terms[q] = twiddles<forward, R, 2>(roots + q * start, q) * terms[q];
    std::complex<R>* const to = target + parts * start;
    for (int q = 0; q < parts; q += 2) {
      const auto &a = terms[q].values, &b = terms[q + 1].values;
      neighbours<R, 2>{__builtin_shufflevector(a, b, 0, 1, 4, 5)}.store(to + q);
      neighbours<R, 2>{__builtin_shufflevector(a, b, 2, 3, 6, 7)}.store(to + parts + q);
    }
  }
}

// For each larger prime, the powers of a number that run through all residues but 0, and on from the start for
// as many results as are summed up at once.
struct residue_powers {
  static_assert(largest_prime < 256);
  static constexpr int most_results = 16;
  uint8_t of[largest_prime + 1][largest_prime + most_results] = {};

  constexpr residue_powers() {
    for (int prime = first_prime; prime <= largest_prime; prime += 2) {
      uint8_t* const sequence = of[prime];
      for (int base = 2, count = 0; base < prime && count != prime - 1; ++base) {
        int power = 1;
        for (count = 0; count < prime && (count == 0 || power > 1); power = power * base % prime)
          sequence[count++] = power;
      }
      std::copy_n(sequence, most_results, sequence + prime - 1);
    }
  }
};
constexpr residue_powers powers;

// The same for a larger prime number of parts, by the sums of the butterfly. With terms and results in the order
// of powers, term q counts in result r by root q + r: neighbouring results take neighbouring roots.
template <bool forward, class R>
void split_prime(int parts, int64_t lines, int64_t part_length, const std::complex<R>* roots,
                 const std::complex<R>* source, std::complex<R>* target) {
  using one = neighbours<R, 1>;
  // Sum and difference of opposite terms, or the cosine and the sine that multiply them.
  using two = neighbours<R, 2>;
  constexpr int width = 32 / sizeof(two), registers = 8, results = registers * width;
  typedef R vector __attribute__((vector_size(32)));
  static_assert(results <= powers.most_results);

  const int64_t distance = lines * part_length;
  const int pairs = parts / 2;
  const uint8_t* const order = powers.of[parts];
  two turns[largest_prime + results], terms[largest_prime / 2][width];
  for (int q = 0; q < parts - 1 + results; ++q) {
    const std::complex<R> root = turned<forward>(roots[order[q] * distance]);
    turns[q].values = typename two::vector{root.real(), root.real(), root.imag(), root.imag()};
  }
  const auto split_line = [&](int64_t start, const std::complex<R>* from, std::complex<R>* to) {
    const auto keep = [&](int q, one result) {
      if (start > 0) result = twiddles<forward, R, 1>(roots[q * start]) * result;
      result.store(to + q * lines);
    };
    const one first = one::load(from);
    one all = first;
    for (int q = 0; q < pairs; ++q) {
      const one a = one::load(from + order[q] * distance),
                b = one::load(from + (parts - order[q]) * distance);
      const one sum = a + b, difference = (a - b).times_i();
      all = all + sum;
      for (two& copy : terms[q]) copy = {__builtin_shufflevector(sum.values, difference.values, 0, 1, 2, 3)};
    }
    all.store(to);
    for (int r = 0; r < pairs; r += results) {
      vector totals[registers] = {};
      for (int q = 0; q < pairs; ++q) {
        for (int k = 0; k < registers; ++k) {
          vector term, turn;
          std::memcpy(&term, terms[q], sizeof(vector));
          std::memcpy(&turn, &turns[r + q + k * width], sizeof(vector));
          totals[k] += term * turn;
        }
      }
      one sums[results][2];
      std::memcpy(sums, totals, sizeof(sums));
      for (int k = 0; k < std::min(results, pairs - r); ++k) {
        const one along = first + sums[k][0], across = sums[k][1];
        const int up = order[r + k], down = parts - up;
        keep(up, along + across);
        keep(down, along - across);
      }
    }
  };
  for (int64_t start = 0; start < distance; start += lines)
    for (int64_t line = start; line < start + lines; ++line)
      split_line(start, source + line, target + (parts - 1) * start + line);
}

template <bool forward, int parts, class R>
void run_pass(int64_t lines, int64_t part_length, const std::complex<R>* roots, const std::complex<R>* source,
              std::complex<R>* target) {
  constexpr int widest = 32 / sizeof(std::complex<R>);
  if constexpr (parts % 2 == 0) {
    if (lines == 1 && part_length % 2 == 0)
      return split_line<forward, parts>(part_length, roots, source, target);
  }
  const int64_t whole = lines / widest * widest;
  if (whole > 0) split<forward, parts, widest>({0, whole}, lines, part_length, roots, source, target);
  if (whole < lines) split<forward, parts, 1>({whole, lines}, lines, part_length, roots, source, target);
}

// Stockham's order: the passes write to the work array and to the target in turn, and nothing is left
// to sort.
template <bool forward, class R>
void run_passes(int64_t length, const std::complex<R>* roots, const std::complex<R>* source,
                std::complex<R>* target, std::complex<R>* work) {
  if (length == 1) *target = *source;
  for (int64_t lines = 1, part_length = length; part_length > 1;) {
    const int parts = factor_of(part_length);
    part_length /= parts;
    std::complex<R>* const to = part_length == 1 || source == work ? target : work;
    [&]<size_t... k>(std::index_sequence<k...>) {
      ((parts == factors[k] ? run_pass<forward, factors[k]>(lines, part_length, roots, source, to) : void()),
       ...);
    }
    (std::make_index_sequence<std::size(factors)>());
    if (parts >= first_prime) split_prime<forward>(parts, lines, part_length, roots, source, to);
    source = to;
    lines *= parts;
  }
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
