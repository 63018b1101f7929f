// Products and triangular solves in the compact format, in which a few matrices at a time lie interleaved.
// The core works on whole packs of them; this layer rounds the number of matrices up.

#include "common/core/services.h"
#include "common/element.h"
#include "ozr/blas.h"

namespace ozr::blas {
namespace {

// The format for a processor with vectors of 16, 32 or 64 bytes.
constexpr std::int32_t narrow_packs = 181, wide_packs = 182, widest_packs = 183;

// Gives the number of matrices the core is told to work on. In format 182 a pack of double holds
// 32 / 8 = 4 matrices, so 5 become 8, and the arrays must have room for the last pack in full.
template <class T>
constexpr std::int64_t whole_packs(std::int32_t format, std::int64_t count) {
  // Unknown formats and counts go to the core as they came. A format below 181 would shift by a
  // negative number, and a negative count could be rounded to zero: with packs of 4, -5 would
  // become 0.
  if (format < narrow_packs || format > widest_packs || count <= 0) return count;
  // A complex matrix counts by its real type, so a pack holds as many complex matrices as real
  // ones of the same precision: 64 / 4 = 16 for both c and s in format 183.
  const std::int64_t width = (std::int64_t{16} << (format - narrow_packs)) / sizeof(real_of<T>);
  // A count that already fills its packs stays as it is: with a width of 4, 8 gives 11 / 4 * 4 =
  // 8.
  return (count + width - 1) / width * width;
}

}  // namespace
}  // namespace ozr::blas

// The answer depends on the processor alone, not on the scalar type. The same value has to go with
// the data into the products and solves, since the size of a pack is derived from it.
std::int32_t ozr_blas_get_format_compact() {
  switch (ozr::core::processor_class()) {
    case 4:
    case 5:
      return ozr::blas::wide_packs;
    case 6:
    case 7:
    case 8:
    case 9:
      return ozr::blas::widest_packs;
    // A processor class without a case of its own gets the narrowest format.
    default:
      return ozr::blas::narrow_packs;
  }
}

// The core takes complex scalars by value as well.
#define OZR_EXPORT_COMPACT(p, T, scalar, value)                                                              \
  extern "C" void core_ozr_blas_x##p##gemm_compact(int32_t, int32_t, int32_t, int64_t, int64_t, int64_t, T,  \
                                                   const T*, int64_t, const T*, int64_t, T, T*, int64_t,     \
                                                   int32_t, int64_t);                                        \
  void ozr_blas_##p##gemm_compact(int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n,      \
                                  int64_t k, scalar alpha, const T* a, int64_t lda, const T* b, int64_t ldb, \
                                  scalar beta, T* c, int64_t ldc, int32_t format, int64_t count) {           \
    core_ozr_blas_x##p##gemm_compact(layout, transa, transb, m, n, k, value alpha, a, lda, b, ldb,           \
                                     value beta, c, ldc, format, ozr::blas::whole_packs<T>(format, count));  \
  }                                                                                                          \
  extern "C" void core_ozr_blas_x##p##trsm_compact(int32_t, int32_t, int32_t, int32_t, int32_t, int64_t,     \
                                                   int64_t, T, const T*, int64_t, T*, int64_t, int32_t,      \
                                                   int64_t);                                                 \
  void ozr_blas_##p##trsm_compact(int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag,  \
                                  int64_t m, int64_t n, scalar alpha, const T* a, int64_t lda, T* b,         \
                                  int64_t ldb, int32_t format, int64_t count) {                              \
    core_ozr_blas_x##p##trsm_compact(layout, side, uplo, transa, diag, m, n, value alpha, a, lda, b, ldb,    \
                                     format, ozr::blas::whole_packs<T>(format, count));                      \
  }
// For real types the last argument is empty, so alpha and beta pass straight through.
OZR_EXPORT_COMPACT(s, float, float, )
OZR_EXPORT_COMPACT(d, double, double, )
OZR_EXPORT_COMPACT(c, ozr_complex8, const ozr_complex8*, *)
OZR_EXPORT_COMPACT(z, ozr_complex16, const ozr_complex16*, *)
