// Sequential LAPACK kernels of the core, one overload per element type. Options are enums, scalars go by
// value, and `info` is the result.
#pragma once

#include <cstdint>

#include "ozr/lapack.h"
#include "src/runtime/element.h"
#include "src/runtime/options.h"

extern "C" std::int64_t core_ozr_lapack_ilaenv(const std::int64_t*, const char*, const char*,
                                               const std::int64_t*, const std::int64_t*, const std::int64_t*,
                                               const std::int64_t*);
extern "C" std::int32_t core_ozr_blas_get_kernel_api_version();

namespace ozr::core {

// A routine's name in capitals, as the core's services know it: the letter of the element type, then the
// rest.
template <class T>
class routine_name {
 public:
  constexpr explicit routine_name(const char* rest) {
    for (int i = 1; (text_[i] = *rest) != 0; ++i) ++rest;
  }
  constexpr operator const char*() const { return text_; }

 private:
  char text_[8] = {"SDCZ"[type_index<T>]};
};

// The core's advice on a routine. What a query and the four sizes mean stands in the core's table.
inline std::int64_t tuning(std::int64_t query, const char* routine, const char* options, std::int64_t n1,
                           std::int64_t n2, std::int64_t n3, std::int64_t n4) {
  return core_ozr_lapack_ilaenv(&query, routine, options, &n1, &n2, &n3, &n4);
}

// Packed operands: made once, multiplied often. The last use comes after the last product with what was
// packed.
enum class packed_step : std::int64_t { create, pack, multiply, last_use, release };

inline bool keeps_packed_operands() { return core_ozr_blas_get_kernel_api_version() >= 2; }

#define OZR_CORE_LU(p, T)                                                                                    \
  extern "C" decltype(ozr_lapack_##p##getrf) core_ozr_lapack_x##p##getrf;                                    \
  inline std::int64_t getrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, std::int64_t* ipiv) {    \
    std::int64_t info = 0;                                                                                   \
    core_ozr_lapack_x##p##getrf(&m, &n, a, &lda, ipiv, &info);                                               \
    return info;                                                                                             \
  }                                                                                                          \
  extern "C" std::int64_t core_ozr_lapack_x##p##getrf_local(                                                 \
      const std::int64_t*, const std::int64_t*, T*, const std::int64_t*, std::int64_t*, std::int64_t*,       \
      const std::int64_t*, const std::int64_t*);                                                             \
  /* For a block that starts at a row of a larger matrix: pivots and info count from there. False when the   \
   */                                                                                                        \
  /* block couldn't be factored. */                                                                          \
  [[nodiscard]] inline bool getrf_local(std::int64_t m, std::int64_t n, T* a, std::int64_t lda,              \
                                        std::int64_t* ipiv, std::int64_t& info, std::int64_t first_row) {    \
    const std::int64_t worker = 0;                                                                           \
    return core_ozr_lapack_x##p##getrf_local(&m, &n, a, &lda, ipiv, &info, &worker, &first_row) == 0;        \
  }                                                                                                          \
  extern "C" decltype(ozr_lapack_##p##laswp) core_ozr_lapack_x##p##laswp;                                    \
  inline void laswp(std::int64_t n, T* a, std::int64_t lda, std::int64_t k1, std::int64_t k2,                \
                    const std::int64_t* ipiv) {                                                              \
    const std::int64_t one = 1;                                                                              \
    core_ozr_lapack_x##p##laswp(&n, a, &lda, &k1, &k2, ipiv, &one);                                          \
  }                                                                                                          \
  extern "C" std::int32_t core_ozr_blas_x##p##gemm_internal(                                                 \
      const char*, const char*, const std::int64_t*, const std::int64_t*, const std::int64_t*, const T*,     \
      const T*, const std::int64_t*, const T*, const std::int64_t*, const T*, T*, const std::int64_t*,       \
      const std::int64_t*, void**);                                                                          \
  /* One step in the life of a packed operand A. */                                                          \
  [[nodiscard]] inline bool gemm_step(packed_step step, void*& packed, std::int64_t m, std::int64_t n,       \
                                      std::int64_t k, T alpha, const T* a, std::int64_t lda, const T* b,     \
                                      std::int64_t ldb, T beta, T* c, std::int64_t ldc) {                    \
    const auto code = static_cast<std::int64_t>(step);                                                       \
    return core_ozr_blas_x##p##gemm_internal("N", "N", &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc, \
                                             &code, &packed) == 0;                                           \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_LU)
#undef OZR_CORE_LU

}  // namespace ozr::core
