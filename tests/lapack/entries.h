// The exported routines of an element type, under their common names.
#pragma once

#include "ozr/blas.h"
#include "ozr/lapack.h"
#include "tests/support/call.h"
#include "tests/support/matrix.h"

namespace ozr::test {

// Leads from an element type to the exported routines for it, so that a typed test can write
// entries<T>::getrf and reach the function for float, double or either complex type. The general
// template is declared but not defined, which makes any other type an error at compile time.
// Members are constant function pointers whose names the macro pastes together, so a routine added
// there must exist under all four prefixes. The arrays generate_q and apply_q hold their functions
// in the order QR, LQ, QL, RQ; tests that index them depend on it.
template <class T>
struct entries;

// The orthogonal factors have a name of their own for complex types.
#define OZR_ENTRIES(p, T, group)                                                                    \
  template <>                                                                                       \
  struct entries<T> {                                                                               \
    static constexpr auto getrf = ozr_lapack_##p##getrf;                                            \
    static constexpr auto getrs = ozr_lapack_##p##getrs;                                            \
    static constexpr auto gesv = ozr_lapack_##p##gesv;                                              \
    static constexpr auto getri = ozr_lapack_##p##getri;                                            \
    static constexpr auto potrf = ozr_lapack_##p##potrf;                                            \
    static constexpr auto potrs = ozr_lapack_##p##potrs;                                            \
    static constexpr auto posv = ozr_lapack_##p##posv;                                              \
    static constexpr auto gels = ozr_lapack_##p##gels;                                              \
    static constexpr auto trtri = ozr_lapack_##p##trtri;                                            \
    static constexpr auto trtrs = ozr_lapack_##p##trtrs;                                            \
    static constexpr auto geqrf = ozr_lapack_##p##geqrf;                                            \
    static constexpr auto gelqf = ozr_lapack_##p##gelqf;                                            \
    static constexpr auto geqrf_pf = ozr_lapack_##p##geqrf_pf;                                      \
    static constexpr auto geqrf_pfnr = ozr_lapack_##p##geqrf_pfnr;                                  \
    static constexpr auto gelqf_pf = ozr_lapack_##p##gelqf_pf;                                      \
    static constexpr auto geqlf_pf = ozr_lapack_##p##geqlf_pf;                                      \
    static constexpr auto geqrf_compact = ozr_lapack_##p##geqrf_compact;                            \
    static constexpr auto latrd = ozr_lapack_##p##latrd;                                            \
    static constexpr auto getsqr = ozr_lapack_##p##getsqr;                                          \
    static constexpr auto gemtsqr = ozr_lapack_##p##gemtsqr;                                        \
    static constexpr auto gbbrdm = ozr_lapack_##p##gbbrdm;                                          \
    static constexpr auto tppack = ozr_lapack_##p##tppack;                                          \
    static constexpr auto tpunpack = ozr_lapack_##p##tpunpack;                                      \
    static constexpr auto dttrsb = ozr_lapack_##p##dttrsb;                                          \
    static constexpr auto getrfnpi = ozr_lapack_##p##getrfnpi;                                      \
    static constexpr auto getrfnp_compact = ozr_lapack_##p##getrfnp_compact;                        \
    static constexpr auto getrinp_compact = ozr_lapack_##p##getrinp_compact;                        \
    static constexpr auto potrf_compact = ozr_lapack_##p##potrf_compact;                            \
    static constexpr auto gepack = ozr_blas_##p##gepack_compact;                                    \
    static constexpr auto geunpack = ozr_blas_##p##geunpack_compact;                                \
    static constexpr auto orgqr = ozr_lapack_##p##group##gqr;                                       \
    static constexpr decltype(orgqr) generate_q[] = {                                               \
        orgqr, ozr_lapack_##p##group##glq, ozr_lapack_##p##group##gql, ozr_lapack_##p##group##grq}; \
    static constexpr decltype(&ozr_lapack_##p##group##mqr) apply_q[] = {                            \
        ozr_lapack_##p##group##mqr, ozr_lapack_##p##group##mlq, ozr_lapack_##p##group##mql,         \
        ozr_lapack_##p##group##mrq};                                                                \
  };
// The first argument is the prefix letter and the last one the name of the factor's group, "or"
// for orthogonal and "un" for unitary. So orgqr becomes ozr_lapack_dorgqr for double and
// ozr_lapack_zungqr for std::complex<double>, and the first of apply_q becomes ozr_lapack_dormqr
// and ozr_lapack_zunmqr. The word or is also an operator in C++, but pasting works on its spelling
// and yields an ordinary identifier. Prefix and type have to agree, since the signatures come from
// the declarations and not from T. The macro ends with this header, so files that include it don't
// see the name.
OZR_ENTRIES(s, float, or)
OZR_ENTRIES(d, double, or)
OZR_ENTRIES(c, std::complex<float>, un)
OZR_ENTRIES(z, std::complex<double>, un)
#undef OZR_ENTRIES

}  // namespace ozr::test
