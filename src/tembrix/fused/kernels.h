// The kernels behind the fused drivers. They work on the current matrix number of a solver record, and
// allocate nothing. Vectors stand in the factor's order, their columns n apart.
#pragma once

#include <cstdint>

#include "common/tembrix/builds.h"
#include "common/tembrix/records.h"
#include "ozr/types.h"
#include "src/tembrix/fused/variants.h"

namespace ozr::tembrix {

// Substitutes forward with the supernodes from `first` to `last`. Updates of their own rows go into x, those
// of later rows into `spill`, at row - `first_top_row`. `scratch` holds the `update_rows` of the solver's
// words for each column.
template <class Int>
using fused_forward_kernel = void(std::int64_t first, std::int64_t last, Int first_top_row, Int levels,
                                  void* scratch, void* x, void* spill, pds_solver_record<Int>* record,
                                  Int columns);
template <class Int>
using fused_backward_kernel = void(std::int64_t first, std::int64_t last, void* scratch, void* x,
                                   pds_solver_record<Int>* record, Int columns);

// Factorises a range of supernodes; the kernels for a single one get it as `first`, and as `last` the first
// of its pass. With `low_rank` 1 only those marked in the work buffer need be made anew. A factorisation
// begins with the record's `kernel_scratch` and `supernode_state` cleared, and hands over every supernode
// once, behind its sources. For one column, pass 0 of the phases 13 and 23 also substitutes forward.
// The kernels add to the two counts, and set the status as a launcher sets its error word.
template <class Int>
using fused_factor_kernel = void(Int member, std::int32_t low_rank, Int team, Int first_top_row,
                                 std::int64_t first, std::int64_t last, Int levels, Int pass, void* work,
                                 void* more_work, std::int64_t* scratch, void* spill,
                                 std::int64_t kernel_word, void* member_vector, const Int* ia, const Int* ja,
                                 const void* a, void* x, const void* b, pds_solver_record<Int>* record,
                                 Int* bad_pivots, std::int64_t* operations, Int* status);

template <class Int>
struct fused_kernels {
  fused_factor_kernel<Int>*range, *single;
  fused_forward_kernel<Int>* forward;
  fused_backward_kernel<Int>* backward;
};

// What a matrix number needs before it is factorised, to be asked for in this order.
enum class fused_data { factor = 8, kernels = 9 };

// Expands X(Int, stem, word of the range kernel, word of the others, tail) for the four sets of a variant's
// kernels: for one column, then for several; for a small matrix, then for a large one.
#define OZR_FOR_FUSED_KERNEL_SETS(X, w, Int, kind, mark, field)          \
  X(Int, ozr_pds_##w##pds_##kind, mark##_seq, mark##_seq, _##field)      \
  X(Int, ozr_pds_##w##pds_##kind, mark##_loop, mark##_par, _##field)     \
  X(Int, ozr_pds_##w##pds_##kind, mark##_seq, mark##_seq, _nrhs_##field) \
  X(Int, ozr_pds_##w##pds_##kind, mark##_loop, mark##_par, _nrhs_##field)

#define OZR_DECLARE_SET(Int, stem, range, word, tail)                                               \
  extern "C" OZR_API fused_factor_kernel<Int> stem##_ker##range##tail, stem##_ker_sngl##word##tail; \
  extern "C" OZR_API fused_forward_kernel<Int> stem##_fwd_ker##word##tail;                          \
  extern "C" OZR_API fused_backward_kernel<Int> stem##_bwd_ker##word##tail;
#define OZR_LIST_SET(Int, stem, range, word, tail)                                   \
  {stem##_ker##range##tail, stem##_ker_sngl##word##tail, stem##_fwd_ker##word##tail, \
   stem##_bwd_ker##word##tail},
#define OZR_DECLARE_SETS(w, Int, kind, mark, field, ...) \
  OZR_FOR_FUSED_KERNEL_SETS(OZR_DECLARE_SET, w, Int, kind, mark, field)
#define OZR_LIST_SETS(w, Int, kind, mark, field, ...) \
  {OZR_FOR_FUSED_KERNEL_SETS(OZR_LIST_SET, w, Int, kind, mark, field)},

// `variant` is a place in fused_variants. provide() is false when memory was refused; it leaves what the
// number has as it is.
#define OZR_FUSED_KERNELS(w, Int)                                                                     \
  OZR_FOR_FUSED_VARIANTS(OZR_DECLARE_SETS, w, Int)                                                    \
  inline const fused_kernels<Int>& fused_kernels_for(const pds_solver_record<Int>&, int variant,      \
                                                     bool several, bool large) {                      \
    static constexpr fused_kernels<Int> table[][4] = {OZR_FOR_FUSED_VARIANTS(OZR_LIST_SETS, w, Int)}; \
    return table[variant][2 * several + large];                                                       \
  }                                                                                                   \
  extern "C" OZR_API Int ozr_pds_##w##alloc_data(Int what, Int, pds_solver_record<Int>*);             \
  inline bool provide(pds_solver_record<Int>& record, fused_data what) {                              \
    return ozr_pds_##w##alloc_data(static_cast<Int>(what), 0, &record) == 0;                          \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_FUSED_KERNELS)
#undef OZR_FUSED_KERNELS
#undef OZR_FOR_FUSED_KERNEL_SETS
#undef OZR_LIST_SETS
#undef OZR_DECLARE_SETS
#undef OZR_LIST_SET
#undef OZR_DECLARE_SET

}  // namespace ozr::tembrix
