// OpenBLAS runs every call on the thread that makes it, and starts no thread of its own.
#include <cmath>

#include "platform/core/services.h"

extern "C" {

extern int blas_num_threads;
extern int blas_cpu_number;

// OpenBLAS reads both counts when it starts, in a constructor of the same priority. This one runs before it,
// because the core's objects stand before the archive on the linker's command line.
[[gnu::constructor(101)]] static void run_on_the_calling_thread() { blas_num_threads = blas_cpu_number = 1; }

// Its routines report invalid arguments here. Some pad the name with blanks, or count the 0 at its end.
void xerbla_(const char* routine, const int64_t* position, int64_t length) {
  while (length > 0 && (routine[length - 1] == ' ' || routine[length - 1] == 0)) --length;
  ozr_serv_xerbla(routine, position, length);
}

// Stands in for its namesake, which adds wrongly on processors with bf16 instructions.
float scasum_(const int64_t* n, const ozr_complex8* x, const int64_t* incx) {
  constexpr int64_t lanes = 32;  // sums that don't wait for each other
  const float* const parts = reinterpret_cast<const float*>(x);
  float sums[lanes] = {}, sum = 0;
  int64_t k = 0;
  if (*incx == 1) {
    for (; k + lanes <= 2 * *n; k += lanes)
      for (int64_t lane = 0; lane < lanes; ++lane) sums[lane] += std::fabs(parts[k + lane]);
    k /= 2;
  }
  for (; *incx > 0 && k < *n; ++k) sum += std::fabs(x[k * *incx].real()) + std::fabs(x[k * *incx].imag());
  for (const float lane : sums) sum += lane;
  return sum;
}
}
