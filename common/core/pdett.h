// The core's trigonometric transforms. They are called by their exported names, which the layer forwards.
#pragma once

#include <cstdint>

#include "ozr/pdepl.h"

namespace ozr::core {

enum class direction { forward, backward };

// Transforms the data in place, and tells whether that succeeded.
#define OZR_CORE_TRIG_TRANSFORM(p, T)                                                      \
  [[nodiscard]] inline bool trig_transform(direction way, T* data, std::int64_t* handle,   \
                                           const std::int64_t* integers, const T* reals) { \
    const auto run = way == direction::forward ? ozr_pdett_##p##_forward_trig_transform    \
                                               : ozr_pdett_##p##_backward_trig_transform;  \
    std::int64_t status = 0;                                                               \
    run(data, handle, integers, reals, &status);                                           \
    return status == 0;                                                                    \
  }
OZR_FOR_REAL_TYPES(OZR_CORE_TRIG_TRANSFORM)
#undef OZR_CORE_TRIG_TRANSFORM

}  // namespace ozr::core
