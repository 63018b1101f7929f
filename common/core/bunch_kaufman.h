// The solve with a diagonal block that was factorised with Bunch-Kaufman pivots, as sytrf and hetrf leave a
// lower factor, in the two pieces that the sweeps of the direct solver take from the core.
#pragma once

#include <cstdint>

#include "common/tembrix/builds.h"

namespace ozr::core {

enum class bunch_kaufman_piece {
  forward,   // interchanges and the unit L
  backward,  // the transpose of L and the interchanges undone
};

template <class T, class Int>
using bunch_kaufman_kernel = void(const char* uplo, const Int* order, const Int* columns, const T* block,
                                  const Int* ld, const Int* pivots, T* x, const Int* ldx, Int* status);

// Behind the mark of single precision the letters d and z stay.
#define OZR_CORE_BUNCH_KAUFMAN_PIECES(family, T, Int)                                               \
  extern "C" bunch_kaufman_kernel<T, Int> core_ozr_pds_##family##_bklfw_noscal_tembrix,             \
      core_ozr_pds_##family##_bklbw_tembrix;                                                        \
  inline bunch_kaufman_kernel<T, Int>* family##_piece(bunch_kaufman_piece piece) {                  \
    if (piece == bunch_kaufman_piece::forward) return core_ozr_pds_##family##_bklfw_noscal_tembrix; \
    return core_ozr_pds_##family##_bklbw_tembrix;                                                   \
  }
#define OZR_CORE_BUNCH_KAUFMAN(mark, Int, R)                                                               \
  OZR_CORE_BUNCH_KAUFMAN_PIECES(mark##dsytrs, R, Int)                                                      \
  OZR_CORE_BUNCH_KAUFMAN_PIECES(mark##zsytrs, std::complex<R>, Int)                                        \
  OZR_CORE_BUNCH_KAUFMAN_PIECES(mark##zhetrs, std::complex<R>, Int)                                        \
  inline auto* bunch_kaufman_kernel_for(bunch_kaufman_piece piece, bool, const R*, const Int*) {           \
    return mark##dsytrs_piece(piece);                                                                      \
  }                                                                                                        \
  inline auto* bunch_kaufman_kernel_for(bunch_kaufman_piece piece, bool hermitian, const std::complex<R>*, \
                                        const Int*) {                                                      \
    return hermitian ? mark##zhetrs_piece(piece) : mark##zsytrs_piece(piece);                              \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_CORE_BUNCH_KAUFMAN)
#undef OZR_CORE_BUNCH_KAUFMAN
#undef OZR_CORE_BUNCH_KAUFMAN_PIECES

// Overwrites `columns` columns of x; answers the kernel's status.
template <class T, class Int>
std::int64_t bunch_kaufman_solve(bunch_kaufman_piece piece, bool hermitian, std::int64_t order,
                                 std::int64_t columns, const T* block, std::int64_t ld, const Int* pivots,
                                 T* x, std::int64_t ldx) {
  const Int sizes[] = {Int(order), Int(columns), Int(ld), Int(ldx)};
  Int status = 0;
  bunch_kaufman_kernel_for(piece, hermitian, block, pivots)("L", &sizes[0], &sizes[1], block, &sizes[2],
                                                            pivots, x, &sizes[3], &status);
  return status;
}

}  // namespace ozr::core
