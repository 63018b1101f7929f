// The core's stores behind a factor record, and its reports of progress.
#pragma once

#include <cstdint>
#include <string_view>
#include <type_traits>

#include "common/tembrix/builds.h"
#include "common/tembrix/records.h"

extern "C" std::int32_t core_ozr_serv_progress(const std::int32_t*, const std::int32_t*, const char*,
                                               std::int64_t);

namespace ozr::core {

enum class factor_store { lower, upper };

// Moves `count` values of `size` bytes between a buffer and a store, from value `first` on, counted from 0.
// Answers 0 or the code of the file's failure.
template <class Int>
using store_service = std::int32_t(const tembrix::pds_factor_record<Int>* record, factor_store store,
                                   void* buffer, std::int64_t first, std::int64_t count, std::int64_t size);

using per_cent_printer = void(const std::int32_t* mode, const std::int32_t* per_cent);

template <class R, class Int>
struct record_services;
#define OZR_DECLARE(b, Int, R)                                                                              \
  extern "C" store_service<Int> core_ozr_pds_##b##pds_ooc_read, core_ozr_pds_##b##pds_ooc_write;            \
  extern "C" per_cent_printer core_ozr_pds_##b##prints_per_cent;                                            \
  template <>                                                                                               \
  struct record_services<R, Int> {                                                                          \
    static constexpr auto *read = core_ozr_pds_##b##pds_ooc_read, *write = core_ozr_pds_##b##pds_ooc_write; \
    static constexpr auto* prints_per_cent = core_ozr_pds_##b##prints_per_cent;                             \
  };
OZR_FOR_TEMBRIX_BUILDS(OZR_DECLARE)
#undef OZR_DECLARE

// The display of a factorisation's progress: its first line, and one for each percentage.
template <class T, class Int>
void open_per_cent_display() {
  const std::int32_t mode = -1, per_cent = 0;
  record_services<real_of<T>, Int>::prints_per_cent(&mode, &per_cent);
}
template <class T, class Int>
void print_per_cent(std::int32_t per_cent) {
  const std::int32_t mode = 1;
  record_services<real_of<T>, Int>::prints_per_cent(&mode, &per_cent);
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
