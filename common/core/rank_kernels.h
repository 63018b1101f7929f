// The core's kernels over a distributed factor record. Each works on this rank's share of one level, and
// those of a shared level talk to the other members of its group. A kernel that finds a failure in its status
// word only makes its exchanges.
#pragma once

#include "common/core/record_kernels.h"

namespace ozr::core {

// Factorisation:
//   alone      factorises a run whose sources are all this rank's. On disk it lies in the buffers, where `prepare`
//              has put the matrix and the updates of all panels before the run.
//   update     subtracts what this rank's lower levels contribute to a member's run: in its own storage, or from
//              zero in `range_work` and `solve_work`. On disk it subtracts the loaded sources in the update area,
//              which the driver has cleared, and first puts the matrix there if the run is this rank's.
//   together   factorises the runs of all members, once they have their sums.
// The sweeps sum and hand on the rows of a shared level themselves.
template <class T, class Int>
struct rank_kernels;
#define OZR_DECLARE(b, field, Int, T)                                                                   \
  extern "C" record_factor_kernel<Int> core_ozr_cpds_##b##cpds_fct_single_##field,                      \
      core_ozr_cpds_##b##cpds_fct_right_single_##field, core_ozr_cpds_##b##cpds_fct_update_##field,     \
      core_ozr_cpds_##b##cpds_fct_right_##field;                                                        \
  extern "C" record_sweep_kernel<Int> OZR_SWEEPS(core_ozr_cpds_##b##cpds_slv_, _##field),               \
      OZR_SWEEPS(core_ozr_cpds_##b##cpds_slv_, _nrhs_##field);                                          \
  template <>                                                                                           \
  struct rank_kernels<T, Int> {                                                                         \
    static constexpr auto* alone = core_ozr_cpds_##b##cpds_fct_single_##field;                          \
    static constexpr auto* prepare = core_ozr_cpds_##b##cpds_fct_right_single_##field;                  \
    static constexpr auto* update = core_ozr_cpds_##b##cpds_fct_update_##field;                         \
    static constexpr auto* together = core_ozr_cpds_##b##cpds_fct_right_##field;                        \
    static constexpr sweep_kernels<Int> one_column{OZR_SWEEPS(core_ozr_cpds_##b##cpds_slv_, _##field)}; \
    static constexpr sweep_kernels<Int> all_columns{                                                    \
        OZR_SWEEPS(core_ozr_cpds_##b##cpds_slv_, _nrhs_##field)};                                       \
  };
#define OZR_SWEEPS(prefix, suffix)                                                    \
  prefix##fwd_single##suffix, prefix##bwd_single##suffix, prefix##fwd_update##suffix, \
      prefix##bwd_update##suffix
OZR_FOR_TEMBRIX_ELEMENTS(OZR_DECLARE)
#undef OZR_SWEEPS
#undef OZR_DECLARE

}  // namespace ozr::core
