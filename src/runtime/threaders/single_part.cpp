// Entry points of the convolution and cluster-FFT families that run their work as one part, on the
// calling thread.
#include <cstdint>

#include "ozr/types.h"

extern "C" {

using part_function = std::int64_t(std::int64_t part, std::int64_t parts, void* context, void* data);

// Also ozr_conv_do_parallel.
OZR_API std::int64_t ozr_cfft_do_parallel(part_function* run, void* context, void*, void* data) {
  return run(0, 1, context, data);
}

// Also ozr_cfft_dsoi_compute_par. That transform isn't part of this layer.
OZR_API std::int32_t ozr_cfft_dsoi_create_par() { return 1001; }

// Also ..._single: the descriptor, which comes first, knows the function for its precision. Only that
// function knows the other arguments, so they all stay where they are.
[[gnu::naked]] OZR_API void ozr_cfft_compute_1d_c2c_9step_double() {
  asm("movq 152(%rdi), %r11\n\t"  // the descriptor's table of functions
      "jmp *32(%r11)");
}
}
