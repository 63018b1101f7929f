// OpenBLAS as a part of the core: it runs every call on the thread that makes it, starts no thread of its
// own, reports through the core, and works for as long as the process lives.
#include <cstdlib>

#include "ozr/types.h"
#include "platform/core/services.h"

namespace {

constinit thread_local int64_t refused_argument = 0;  // by the thread's last report

}  // namespace

extern "C" {

extern int blas_num_threads;
extern int blas_cpu_number;

// OpenBLAS reads both counts when it starts, in a constructor of the same priority. This one runs before it,
// because the core's objects stand before the archive on the linker's command line.
[[gnu::constructor(101)]] static void run_on_the_calling_thread() { blas_num_threads = blas_cpu_number = 1; }

// The linker sends its destructor here, which would take the table of kernels away from threads that still
// compute while the process ends.
void __wrap_gotoblas_dynamic_quit() {}

// Its products of a matrix and a vector on several threads never run here. They would take 61 KB of
// thread-local memory from the stack of every thread in the process.
#define OZR_WITHOUT_THREADS(name) \
  void name() { std::abort(); }
OZR_WITHOUT_THREADS(sgemv_thread_n)
OZR_WITHOUT_THREADS(dgemv_thread_n)
#define OZR_COMPLEX_WITHOUT_THREADS(p, T) \
  OZR_WITHOUT_THREADS(p##gemv_thread_n)   \
  OZR_WITHOUT_THREADS(p##gemv_thread_r)   \
  OZR_WITHOUT_THREADS(p##gemv_thread_o)   \
  OZR_WITHOUT_THREADS(p##gemv_thread_s)
OZR_FOR_COMPLEX_TYPES(OZR_COMPLEX_WITHOUT_THREADS)

// Its routines report invalid arguments here. Some pad the name with blanks, or count the 0 at its end.
void xerbla_(const char* routine, const int64_t* position, int64_t length) {
  while (length > 0 && (routine[length - 1] == ' ' || routine[length - 1] == 0)) --length;
  refused_argument = *position;
  ozr_serv_xerbla(routine, position, length);
}

// It divides by zero to see whether that works, which a caller may have made a trap. It always does.
int64_t __wrap_ieeeck_(const int64_t*, const float*, const float*) { return 1; }

// Its getrs reports them, but leaves info alone (0.3.21).
#define OZR_TELL_REFUSAL(p, T)                                                                   \
  void __real_##p##getrs_(const char*, const int64_t*, const int64_t*, const T*, const int64_t*, \
                          const int64_t*, T*, const int64_t*, int64_t*);                         \
  void __wrap_##p##getrs_(const char* trans, const int64_t* n, const int64_t* nrhs, const T* a,  \
                          const int64_t* lda, const int64_t* ipiv, T* b, const int64_t* ldb,     \
                          int64_t* info) {                                                       \
    refused_argument = 0;                                                                        \
    __real_##p##getrs_(trans, n, nrhs, a, lda, ipiv, b, ldb, info);                              \
    *info = -refused_argument;                                                                   \
  }
OZR_FOR_ALL_TYPES(OZR_TELL_REFUSAL)
}
