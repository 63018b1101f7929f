// The exported names of each build, as a C caller declares them.
#pragma once

#include <complex>

#include "common/tembrix/builds.h"
#include "src/tembrix_cluster/entries.h"

namespace ozr::test {

// Maps a real type and an integer type to the exported functions of that build, so that tests can
// be templates. The macro below declares the C functions and fills in one specialisation for each
// build, and the entries alias reduces a complex element to its real type first. The general
// template has no body, so a pair without a build does not compile.
template <class Real, class Int>
struct entries_of_build;

// Declarations with C linkage name the plain C symbols even inside this namespace. The overloads
// of product use their argument only for its type, so product(T{}) picks the real or the complex
// function.
#define OZR_DECLARE(mark, Int, Real)                                                           \
  extern "C" tembrix::assemble_matrix_entry<Int> ozr_pds_##mark##assemble_csr_full;            \
  extern "C" tembrix::assemble_vectors_entry<Int> ozr_pds_##mark##assemble_rhs_full;           \
  extern "C" tembrix::hand_out_vectors_entry<Int> ozr_pds_##mark##distr_sol;                   \
  extern "C" tembrix::product_entry<Real, Int> ozr_pds_##mark##amuxy_ctembrix;                 \
  extern "C" tembrix::product_entry<std::complex<Real>, Int> ozr_pds_##mark##c_amuxy_ctembrix; \
  template <>                                                                                  \
  struct entries_of_build<Real, Int> {                                                         \
    static constexpr auto assemble_matrix = ozr_pds_##mark##assemble_csr_full;                 \
    static constexpr auto assemble_vectors = ozr_pds_##mark##assemble_rhs_full;                \
    static constexpr auto hand_out_vectors = ozr_pds_##mark##distr_sol;                        \
    static auto product(Real) { return ozr_pds_##mark##amuxy_ctembrix; }                       \
    static auto product(std::complex<Real>) { return ozr_pds_##mark##c_amuxy_ctembrix; }       \
  };
OZR_FOR_TEMBRIX_BUILDS(OZR_DECLARE)
#undef OZR_DECLARE

template <class T, class Int>
using entries = entries_of_build<real_of<T>, Int>;

// These functions depend on the integer width alone: an empty mark gives ozr_pds_lnnt_ctembrix,
// the mark lp64_ gives ozr_pds_lp64_lnnt_ctembrix.
#define OZR_DECLARE(mark, Int)                                                \
  extern "C" tembrix::factor_counts_entry<Int> ozr_pds_##mark##lnnt_ctembrix; \
  extern "C" tembrix::help_factor_counts_entry<Int> ozr_pds_##mark##lnnt_ctembrix_slave;
OZR_FOR_TEMBRIX_WIDTHS(OZR_DECLARE)
#undef OZR_DECLARE

}  // namespace ozr::test
