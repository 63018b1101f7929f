// Kernels of OpenBLAS that are faulty as they come. Most of them read one step past an operand's end: they
// never use what they find there, but crash where the page can't be read.
//
// Its other routines call kernels through a table for each kind of processor, so the mends stand between
// those tables and the kernels: the linker sends NAME to __wrap_NAME, and __real_NAME to the original
// (platform/CMakeLists.txt). What a mend does never depends on an address, so that results repeat.
// Seen in OpenBLAS 0.3.21.
#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <cstdint>
#include <limits>

#include "ozr/types.h"

namespace {

using std::complex;

// Arguments that a mend only passes on are records here. They lie on the stack as their members would, and stay there,
// where the compiler would load each of them first.
template <class R>
struct gemv_output {
  int64_t incx;
  complex<R>* y;
  int64_t incy;
  void* buffer;
};
struct scal_rest {
  void* unused[3];
};

// Vectors come by their first element, whatever the sign of their step.
template <class R>
using dot_kernel = complex<R>(int64_t n, const complex<R>* x, int64_t incx, const complex<R>* y,
                              int64_t incy);
template <class R>
using gemv_kernel = int(int64_t m, int64_t n, int64_t unused, R alpha_real, R alpha_imag, const complex<R>* a,
                        int64_t lda, const complex<R>* x, gemv_output<R> output);
using hemv_kernel = int(int64_t n, int64_t columns, double alpha_real, double alpha_imag,
                        const ozr_complex16* a, int64_t lda, const ozr_complex16* x, int64_t incx,
                        ozr_complex16* y, int64_t incy, void* buffer);
using scal_kernel = int(int64_t n, int64_t, int64_t, float alpha, float* x, int64_t incx, void*, scal_rest);
template <class R>
using rank_2_routine = void(const char* uplo, const int64_t* n, const R* alpha, const R* x,
                            const int64_t* incx, const R* y, const int64_t* incy, R* a, const int64_t* lda);
template <class R>
using rotation_routine = void(R* d1, R* d2, R* x1, const R* y1, R* param);

// A sum of products x y, in four real sums that serve every conjugation. The vectors are written out: g++ 12
// makes of a plain loop over elements with gaps the very code that reads one step too far.
template <class R>
class product_sum {
 public:
  void add(const complex<R>& x, const complex<R>& y) {
    const parts left = std::bit_cast<parts>(x), right = std::bit_cast<parts>(y);
    like_ += left * right;
    crossed_ += left * parts{right[1], right[0]};
  }

  complex<R> total(bool conjugate_x, bool conjugate_y) const {
    const R sign_x = conjugate_x ? -1 : 1, sign_y = conjugate_y ? -1 : 1;
    return {like_[0] - sign_x * sign_y * like_[1], sign_y * crossed_[0] + sign_x * crossed_[1]};
  }

 private:
  using parts [[gnu::vector_size(2 * sizeof(R))]] = R;  // real, imaginary
  parts like_{}, crossed_{};
};

// The original is sound where neither vector has gaps.
template <bool conjugate_x, class R>
complex<R> dot_with_gaps(int64_t n, const complex<R>* x, int64_t incx, const complex<R>* y, int64_t incy) {
  product_sum<R> sum;
  for (int64_t i = 0; i < n; ++i) sum.add(x[i * incx], y[i * incy]);
  return sum.total(conjugate_x, false);
}

// y += alpha A x, where m is 2 above a multiple of 4: the original takes rows in fours, and then reads past x.
template <auto original, bool conjugate_a, bool conjugate_x, class R>
int gemv_with_two_left(int64_t m, int64_t n, int64_t unused, R alpha_real, R alpha_imag, const complex<R>* a,
                       int64_t lda, const complex<R>* x, gemv_output<R> output) {
  m -= 2;
  if (m > 0) original(m, n, unused, alpha_real, alpha_imag, a, lda, x, output);
  product_sum<R> sums[2];
  for (int64_t j = 0; j < n; ++j)
    for (int i = 0; i < 2; ++i) sums[i].add(a[m + i + j * lda], x[j * output.incx]);
  const complex<R> alpha(alpha_real, alpha_imag);
  for (int i = 0; i < 2; ++i)
    output.y[(m + i) * output.incy] += alpha * sums[i].total(conjugate_a, conjugate_x);
  return 0;
}

// The original reads past y, unless y has gaps: then it works on a copy in its buffer. Here it always does.
template <auto original>
int hemv(int64_t n, int64_t columns, ozr_complex16 alpha, const ozr_complex16* a, int64_t lda,
         const ozr_complex16* x, int64_t incx, ozr_complex16* y, int64_t incy, ozr_complex16* buffer) {
  if (incy != 1) return original(n, columns, alpha.real(), alpha.imag(), a, lda, x, incx, y, incy, buffer);
  constexpr int64_t per_page = 4096 / sizeof(ozr_complex16);  // the rest of the buffer keeps its alignment
  std::copy_n(y, n, buffer);
  original(n, columns, alpha.real(), alpha.imag(), a, lda, x, incx, buffer, 1,
           buffer + (n / per_page + 1) * per_page);
  std::copy_n(buffer, n, y);
  return 0;
}

// The original takes a factor that is not a number for 0.
int scal_by_nan(int64_t n, int64_t, int64_t, float nan, float* x, int64_t incx, void*, scal_rest) {
  for (int64_t i = 0; i < n; ++i) x[i * incx] = nan;
  return 0;
}

// For a vector that runs backwards, syr2 and spr2 step to its first element as if it were real: half the way.
// This is the other half.
template <class R>
const R* half_way(int64_t n, const R* x, int64_t incx) {
  return n > 0 && incx < 0 ? x - (n - 1) * incx : x;
}

}  // namespace

#define OZR_MEND_DOT(name, R, conjugate_x)                                                                \
  dot_kernel<R> __real_##name;                                                                            \
  complex<R> __wrap_##name(int64_t n, const complex<R>* x, int64_t incx, const complex<R>* y,             \
                           int64_t incy) {                                                                \
    return (incx == 1 && incy == 1 ? __real_##name : dot_with_gaps<conjugate_x, R>)(n, x, incx, y, incy); \
  }
#define OZR_MEND_GEMV(name, R, conjugate_a, conjugate_x)                                                \
  gemv_kernel<R> __real_##name;                                                                         \
  int __wrap_##name(int64_t m, int64_t n, int64_t unused, R re, R im, const complex<R>* a, int64_t lda, \
                    const complex<R>* x, gemv_output<R> output) {                                       \
    constexpr auto mended = gemv_with_two_left<__real_##name, conjugate_a, conjugate_x, R>;             \
    return (m % 4 == 2 ? mended : __real_##name)(m, n, unused, re, im, a, lda, x, output);              \
  }
#define OZR_MEND_HEMV(name)                                                                                \
  hemv_kernel __real_##name;                                                                               \
  int __wrap_##name(int64_t n, int64_t columns, double re, double im, const ozr_complex16* a, int64_t lda, \
                    const ozr_complex16* x, int64_t incx, ozr_complex16* y, int64_t incy,                  \
                    ozr_complex16* buffer) {                                                               \
    return hemv<__real_##name>(n, columns, {re, im}, a, lda, x, incx, y, incy, buffer);                    \
  }
#define OZR_MEND_SCAL(name)                                                                        \
  scal_kernel __real_##name;                                                                       \
  int __wrap_##name(int64_t n, int64_t a, int64_t b, float alpha, float* x, int64_t incx, void* c, \
                    scal_rest rest) {                                                              \
    return (std::isnan(alpha) ? scal_by_nan : __real_##name)(n, a, b, alpha, x, incx, c, rest);    \
  }
#define OZR_MEND_TYPE(p, R, set)                  \
  OZR_MEND_DOT(p##dotu_k_##set, R, false)         \
  OZR_MEND_DOT(p##dotc_k_##set, R, true)          \
  OZR_MEND_GEMV(p##gemv_n_##set, R, false, false) \
  OZR_MEND_GEMV(p##gemv_r_##set, R, true, false)  \
  OZR_MEND_GEMV(p##gemv_o_##set, R, false, true)  \
  OZR_MEND_GEMV(p##gemv_s_##set, R, true, true)
#define OZR_MEND_SET(set)      \
  OZR_MEND_TYPE(c, float, set) \
  OZR_MEND_TYPE(z, double, set) OZR_MEND_HEMV(zhemv_U_##set) OZR_MEND_SCAL(sscal_k_##set)

// In place of lda, spr2 gets the length of its letter, and doesn't look at it.
#define OZR_MEND_RANK_2(name, R)                                                                          \
  rank_2_routine<R> __real_##name;                                                                        \
  void __wrap_##name(const char* uplo, const int64_t* n, const R* alpha, const R* x, const int64_t* incx, \
                     const R* y, const int64_t* incy, R* a, const int64_t* lda) {                         \
    __real_##name(uplo, n, alpha, half_way(*n, x, *incx), incx, half_way(*n, y, *incy), incy, a, lda);    \
  }

// The weights of a modified rotation are scaled until they are moderate, which infinite and negative ones never are. Where the
// second is negative, they may first grow by the reciprocal of a rounding error, or the first becomes so when squares vanish.
#define OZR_MEND_ROTATION(name, R)                                                                     \
  rotation_routine<R> __real_##name;                                                                   \
  void __wrap_##name(R* d1, R* d2, R* x1, const R* y1, R* param) {                                     \
    using limits = std::numeric_limits<R>;                                                             \
    const R most = limits::max() * (*d2 < 0 ? limits::epsilon() / 4 : 1),                              \
            y = *d2 < 0 && *d2 * *y1 * *y1 == 0 ? 0 : *y1;                                             \
    if (std::fabs(*d1) <= most && std::fabs(*d2) <= most) return __real_##name(d1, d2, x1, &y, param); \
    *d1 = *d2 = *x1 = limits::quiet_NaN();                                                             \
    std::fill_n(param + 1, 4, *d1);                                                                    \
    *param = -1; /* all elements of the matrix are given */                                            \
  }

extern "C" {

OZR_MEND_RANK_2(csyr2_, float)
OZR_MEND_RANK_2(zsyr2_, double)
OZR_MEND_RANK_2(cspr2_, float)
OZR_MEND_RANK_2(zspr2_, double)
OZR_MEND_ROTATION(srotmg_, float)
OZR_MEND_ROTATION(drotmg_, double)
OZR_MEND_SET(HASWELL)
OZR_MEND_SET(ZEN)
OZR_MEND_SET(SKYLAKEX)
OZR_MEND_SET(COOPERLAKE)

// Stands in for its namesake, which adds wrongly on processors with bf16 instructions.
float scasum_(const int64_t* n, const ozr_complex8* x, const int64_t* incx) {
  constexpr int64_t lanes = 32;  // sums that don't wait for each other
  const float* const parts = reinterpret_cast<const float*>(x);
  float sums[lanes] = {}, sum = 0;
  int64_t k = 0;
  if (*incx == 1) {
    for (; k + lanes <= 2 * *n; k += lanes)
      for (int64_t lane = 0; lane < lanes; ++lane) sums[lane] += std::fabs(parts[k + lane]);
    k /= 2;
  }
  for (; *incx > 0 && k < *n; ++k) sum += std::fabs(x[k * *incx].real()) + std::fabs(x[k * *incx].imag());
  for (const float lane : sums) sum += lane;
  return sum;
}
}
