// How a thread computes: its direction of rounding, whether tiny numbers count as 0, and which errors trap.
#pragma once

#include <fpu_control.h>
#include <xmmintrin.h>

#include <cstdint>

namespace wvt {

struct alignas(4) float_mode {
  static float_mode current() noexcept {
    float_mode mode{static_cast<std::uint16_t>(_mm_getcsr() & ~_MM_EXCEPT_MASK), 0};
    _FPU_GETCW(mode.long_doubles);
    return mode;
  }

  // The thread keeps its record of the errors that it has met, unless one is to trap now: the unit for long doubles
  // would do so for those of the past.
  void enter() const noexcept {
    _mm_setcsr(_MM_GET_EXCEPTION_STATE() | vectors);
    std::uint16_t met;
    asm volatile("fnstsw %0" : "=a"(met));
    if (met & ~long_doubles & all_errors) asm volatile("fnclex");
    _FPU_SETCW(long_doubles);
  }

  friend bool operator==(const float_mode&, const float_mode&) = default;

  static constexpr int all_errors = 0x3f;

  // The control words of the two units.
  std::uint16_t vectors;
  fpu_control_t long_doubles;
};

}  // namespace wvt
