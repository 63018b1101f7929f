// The core's kernels over a factor record, and its reports of progress.
#pragma once

#include <cstdint>
#include <string_view>
#include <type_traits>

#include "common/tembrix/builds.h"
#include "common/tembrix/records.h"

extern "C" std::int32_t core_ozr_serv_progress(const std::int32_t*, const std::int32_t*, const char*,
                                               std::int64_t);

namespace ozr::core {

// Works on the supernodes from `first` to `last`, adds to the three statistics words and sets the status when
// it fails. With a Schur block and `schur_completion` 0 its supernodes take the updates of the others, but
// are not factorised; with 1 they take each other's, and are.
template <class Int>
using record_factor_kernel = void(tembrix::pds_factor_record<Int>* record, Int member, Int team,
                                  void* work_area, void* parameters, Int first, Int last, Int level,
                                  Int* statistics, Int* status);

// The same for a sweep over `work_vector`, with the operation that `solve_op` names. It passes over what lies
// outside solved_supernodes (record_panels.h).
template <class Int>
using record_sweep_kernel = void(tembrix::pds_factor_record<Int>* record, Int member, Int team,
                                 void* barriers, void* unused, Int first, Int last, Int level, Int* status);

template <class Int>
struct sweep_kernels {
  record_sweep_kernel<Int>*forward, *backward;
  record_sweep_kernel<Int>*shared_forward = nullptr,
  *shared_backward = nullptr;  // for a level of several ranks
};

enum class factor_store { lower, upper };

// Moves `count` values of `size` bytes between a buffer and a store, from value `first` on, counted from 0.
// Answers 0 or the code of the file's failure.
template <class Int>
using store_service = std::int32_t(const tembrix::pds_factor_record<Int>* record, factor_store store,
                                   void* buffer, std::int64_t first, std::int64_t count, std::int64_t size);

using per_cent_printer = void(const std::int32_t* mode, const std::int32_t* per_cent);

// What a build has for real and complex matrices alike.
template <class R, class Int>
struct build_services;
#define OZR_DECLARE(b, Int, R)                                                                              \
  extern "C" store_service<Int> core_ozr_pds_##b##pds_ooc_read, core_ozr_pds_##b##pds_ooc_write;            \
  extern "C" per_cent_printer core_ozr_pds_##b##prints_per_cent;                                            \
  extern "C" record_factor_kernel<Int> core_ozr_pds_##b##pds_inverse_single_real;                           \
  template <>                                                                                               \
  struct build_services<R, Int> {                                                                           \
    static constexpr auto *read = core_ozr_pds_##b##pds_ooc_read, *write = core_ozr_pds_##b##pds_ooc_write; \
    static constexpr auto* prints_per_cent = core_ozr_pds_##b##prints_per_cent;                             \
    /* Real matrices only: the diagonal blocks of the inverse, by columns, into inverse_values. */          \
    static constexpr auto* inverse = core_ozr_pds_##b##pds_inverse_single_real;                             \
  };
OZR_FOR_TEMBRIX_BUILDS(OZR_DECLARE)
#undef OZR_DECLARE

// Out of core `prepare` fills a run's panels in the buffers and applies the sources before the run, which
// it reads back; `factor` then finishes them. In core `factor` does it all. The sweeps take one column,
// or `nrhs`.
template <class T, class Int>
struct record_kernels;
#define OZR_DECLARE(b, field, Int, T)                                                                   \
  extern "C" record_factor_kernel<Int> core_ozr_pds_##b##pds_fct_single_##field,                        \
      core_ozr_pds_##b##pds_fct_right_single_##field;                                                   \
  extern "C" record_sweep_kernel<Int> core_ozr_pds_##b##pds_slv_fwd_single_##field,                     \
      core_ozr_pds_##b##pds_slv_bwd_single_##field, core_ozr_pds_##b##pds_slv_fwd_single_nrhs_##field,  \
      core_ozr_pds_##b##pds_slv_bwd_single_nrhs_##field;                                                \
  template <>                                                                                           \
  struct record_kernels<T, Int> : build_services<real_of<T>, Int> {                                     \
    static constexpr auto* prepare = core_ozr_pds_##b##pds_fct_right_single_##field;                    \
    static constexpr auto* factor = core_ozr_pds_##b##pds_fct_single_##field;                           \
    static constexpr sweep_kernels<Int> one_column{core_ozr_pds_##b##pds_slv_fwd_single_##field,        \
                                                   core_ozr_pds_##b##pds_slv_bwd_single_##field};       \
    static constexpr sweep_kernels<Int> all_columns{core_ozr_pds_##b##pds_slv_fwd_single_nrhs_##field,  \
                                                    core_ozr_pds_##b##pds_slv_bwd_single_nrhs_##field}; \
  };
OZR_FOR_TEMBRIX_ELEMENTS(OZR_DECLARE)
#undef OZR_DECLARE

// The display of a factorisation's progress: its first line, and one for each percentage.
template <class T, class Int>
void open_per_cent_display() {
  const std::int32_t mode = -1, per_cent = 0;
  record_kernels<T, Int>::prints_per_cent(&mode, &per_cent);
}
template <class T, class Int>
void print_per_cent(std::int32_t per_cent) {
  const std::int32_t mode = 1;
  record_kernels<T, Int>::prints_per_cent(&mode, &per_cent);
}

// Tells the caller's progress handler how far a factorisation has come. True when it asks to stop.
inline bool progress_must_stop(std::string_view stage, std::int32_t per_cent) {
  const std::int32_t thread = 0;
  return core_ozr_serv_progress(&thread, &per_cent, stage.data(), std::ssize(stage)) != 0;
}
// The same for the drivers in memory, which count the zero behind the stage's text in its length.
inline bool factorisation_must_stop(std::string_view stage, std::int32_t per_cent) {
  return progress_must_stop({stage.data(), stage.size() + 1}, per_cent);
}

}  // namespace ozr::core
