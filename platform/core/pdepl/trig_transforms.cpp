// Sine and cosine transforms of length n, each by one complex Fourier transform of that length. Half the
// length would do with a running sum afterwards, but its error grows with n and lands in the low modes, which
// a Poisson solve magnifies.
//
// The integer parameters hold kind and length. The real ones hold n turns, then the Fourier
// transform's tables.
#include <pthread.h>

#include <algorithm>
#include <complex>
#include <cstdlib>
#include <new>
#include <optional>

#include "ozr/pdepl.h"
#include "platform/core/dft/line.h"
#include "platform/os/forks.h"

namespace ozr_core {
namespace {

// A sine, a cosine or a staggered cosine: the periodic kinds are such of half their length.
struct plan {
  int64_t kind, length;
};

std::optional<plan> plan_for(int64_t kind, int64_t length) {
  constexpr int64_t longest = int64_t{1} << 54;  // beyond any memory, and no count of bytes overflows
  if (kind < OZR_PDETT_SINE || kind > OZR_PDETT_PERIODIC_ODD || length < 1 || length > longest) return {};
  if (kind < OZR_PDETT_PERIODIC_EVEN) return plan{kind, length};
  if (length % 2 != 0) return {};
  return plan{kind == OZR_PDETT_PERIODIC_EVEN ? OZR_PDETT_COSINE : OZR_PDETT_SINE, length / 2};
}

// The calling thread's scratch memory, or null. It belongs to a key and to the system's allocator: it goes
// with its thread, is no block that a call has left behind, and can be had anew in a caller's destructor.
void* thread_scratch(uint64_t bytes) {
  struct alignas(64) header {
    uint64_t bytes;
  };
  static pthread_key_t key;
  if (!ozr::os::made_once([] { return pthread_key_create(&key, free) == 0; })) return nullptr;
  auto* const held = static_cast<header*>(pthread_getspecific(key));
  if (held && held->bytes >= bytes) return held + 1;

  void* block = nullptr;
  if (posix_memalign(&block, alignof(header), sizeof(header) + bytes) != 0) return nullptr;
  const bool kept = pthread_setspecific(key, block) == 0;
  free(kept ? held : block);
  return kept ? new (block) header{bytes} + 1 : nullptr;
}

template <class R>
class trig_transform {
 public:
  using complex = std::complex<R>;

  trig_transform(int64_t length, const complex* tables)
      : n_(length),
        turns_(tables),
        fourier_(length, tables + length),
        z_(static_cast<complex*>(thread_scratch((length + fourier_.work_size()) * sizeof(complex)))) {}

  explicit operator bool() const { return z_ != nullptr; }

  // f(k) := scale * sum of f(i) sin(k pi i / n), from the odd continuation of f.
  void sine(R* f, R scale) const {
    R* const x = continue_line(f, -1);
    x[0] = x[n_] = 0;
    unpack(
        f, -scale, [](complex value) { return value.imag(); }, -1);
  }

  // The same with cosines and halved outer terms, from the even continuation.
  void cosine(R* f, R scale) const {
    R* const x = continue_line(f, 1);
    x[0] = f[0];
    x[n_] = f[n_];
    unpack(
        f, scale, [](complex value) { return value.real(); }, 1);
    f[0] = scale / 2 * (z_[0].real() + z_[0].imag());
    f[n_] = scale / 2 * (z_[0].real() - z_[0].imag());
  }

  // With the even modes in order and the odd ones from the end, (2k + 1) pi i / (2n) is the angle of a
  // Fourier transform and one turn.
  void staggered_forward(R* f, R scale) const {
    z_[0] = f[0] / 2;
    for (int64_t i = 1; i < n_; ++i) z_[i] = turns_[i] * f[i];
    run_fourier();
    for (int64_t j = 0; 2 * j < n_; ++j) f[2 * j] = scale * z_[j].real();
    for (int64_t j = 0; 2 * j + 1 < n_; ++j) f[2 * j + 1] = scale * z_[n_ - 1 - j].real();
  }

  void staggered_backward(R* f) const {
    for (int64_t j = 0; 2 * j < n_; ++j) z_[j] = f[2 * j];
    for (int64_t j = 0; 2 * j + 1 < n_; ++j) z_[n_ - 1 - j] = f[2 * j + 1];
    run_fourier();
    for (int64_t i = 0; i < n_; ++i) f[i] = (turns_[i] * z_[i]).real();
  }

 private:
  void run_fourier() const { fourier_.template run<true>(z_, z_, z_ + n_); }

  // The inner points and their mirror image as 2n reals, which are also the n complex numbers of z.
  R* continue_line(const R* f, R sign) const {
    R* const x = reinterpret_cast<R*>(z_);
    std::copy(f + 1, f + n_, x + 1);
    for (int64_t i = 1; i < n_; ++i) x[n_ + i] = sign * f[n_ - i];
    return x;
  }

  // The inner points of f := scale / 2 * one part of the transform of those 2n reals. That of z holds the
  // transforms of the reals in even and in odd places, whose terms k and n - k are conjugate.
  template <class Part>
  void unpack(R* f, R scale, const Part& part, R conjugate_sign) const {
    run_fourier();
    const R* __restrict const z = reinterpret_cast<const R*>(z_);
    const R* __restrict const turns = reinterpret_cast<const R*>(turns_);
    const int64_t n = n_;
    for (int64_t k = 1; k <= n / 2; ++k) {
      const R a = z[2 * k], b = z[2 * k + 1], c = z[2 * (n - k)], d = z[2 * (n - k) + 1];
      const R even = part({a + c, b - d});
      const R odd = part(complex(turns[2 * k], turns[2 * k + 1]) * complex(b + d, c - a));
      f[k] = scale / 4 * (even + odd);
      f[n - k] = conjugate_sign * scale / 4 * (even - odd);
    }
  }

  int64_t n_;
  const complex* turns_;
  line_transform<R> fourier_;
  complex* z_;  // n numbers, then the Fourier transform's work array
};

template <class R>
int64_t real_count(int32_t kind, int64_t length) {
  const std::optional<plan> made = plan_for(kind, length);
  return made ? 2 * (made->length + line_transform<R>::table_size(made->length)) : -1;
}

template <class R>
int64_t prepare(int32_t kind, int64_t length, int64_t* handle, int64_t* integers, R* reals) {
  const std::optional<plan> made = plan_for(kind, length);
  if (!made) return OZR_PDETT_INVALID;
  const int64_t n = made->length;
  auto* const turns = reinterpret_cast<std::complex<R>*>(reals);
  if (!line_transform<R>::fill_tables(n, turns + n)) return OZR_PDETT_NO_MEMORY;
  const int64_t steps = made->kind == OZR_PDETT_STAGGERED_COSINE ? 2 * n : n;
  for (int64_t k = 0; k < n; ++k) turns[k] = half_turns<R>(k, steps);
  integers[0] = made->kind;
  integers[1] = n;
  *handle = 0;
  return 0;
}

template <class R>
int64_t transform(bool forward, R* data, const int64_t* integers, const R* reals) {
  const std::optional<plan> given = plan_for(integers[0], integers[1]);
  if (!given) return OZR_PDETT_INVALID;
  const trig_transform<R> line(given->length, reinterpret_cast<const std::complex<R>*>(reals));
  if (!line) return OZR_PDETT_NO_MEMORY;
  const R scale = forward ? 2 / static_cast<R>(given->length) : 1;
  if (given->kind == OZR_PDETT_SINE) {
    line.sine(data, scale);
  } else if (given->kind == OZR_PDETT_COSINE) {
    line.cosine(data, scale);
  } else if (forward) {
    line.staggered_forward(data, scale);
  } else {
    line.staggered_backward(data);
  }
  return 0;
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_TRANSFORM(p, T, way, forward)                                                          \
  void ozr_pdett_##p##_##way##_trig_transform(T* data, int64_t*, const int64_t* integers, const T* reals, \
                                              int64_t* status) {                                          \
    if (const int64_t failure = ozr_core::transform(forward, data, integers, reals)) *status = failure;   \
  }
#define OZR_EXPORT_PDETT(p, T)                                                                             \
  int64_t ozr_pdett_##p##_real_count(int32_t kind, int64_t length) {                                       \
    return ozr_core::real_count<T>(kind, length);                                                          \
  }                                                                                                        \
  void ozr_pdett_##p##_prepare(int32_t kind, int64_t length, int64_t* handle, int64_t* integers, T* reals, \
                               int64_t* status) {                                                          \
    *status = ozr_core::prepare(kind, length, handle, integers, reals);                                    \
  }                                                                                                        \
  OZR_EXPORT_TRANSFORM(p, T, forward, true)                                                                \
  OZR_EXPORT_TRANSFORM(p, T, backward, false)
OZR_FOR_REAL_TYPES(OZR_EXPORT_PDETT)
