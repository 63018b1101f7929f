// The direct solver exists four times, for two precisions and two integer widths, and each of these builds
// serves real and complex matrices. A mark in every function's name tells the builds apart.
#pragma once

#include <cstdint>

#include "common/element.h"

// Expands X(mark, integer, real) for the builds: ozr_pds_##mark##NAME.
#define OZR_FOR_TEMBRIX_BUILDS(X) \
  X(, std::int64_t, double)       \
  X(sp_, std::int64_t, float)     \
  X(lp64_, std::int32_t, double)  \
  X(lp64_sp_, std::int32_t, float)

// Expands X(mark, field, integer, element) for real and complex matrices in every
// build: ozr_pds_##mark##NAME_##field.
#define OZR_FOR_TEMBRIX_ELEMENTS(X)                   \
  X(, real, std::int64_t, double)                     \
  X(, cmplx, std::int64_t, std::complex<double>)      \
  X(sp_, real, std::int64_t, float)                   \
  X(sp_, cmplx, std::int64_t, std::complex<float>)    \
  X(lp64_, real, std::int32_t, double)                \
  X(lp64_, cmplx, std::int32_t, std::complex<double>) \
  X(lp64_sp_, real, std::int32_t, float)              \
  X(lp64_sp_, cmplx, std::int32_t, std::complex<float>)

// Expands X(mark, integer) for what handles no values.
#define OZR_FOR_TEMBRIX_WIDTHS(X) X(, std::int64_t) X(lp64_, std::int32_t)
