// Generated kernels for products of small matrices. This core generates none, and callers do without.
#include "platform/core/services.h"

extern "C" {
OZR_API int32_t ozr_blas_ozr_jit_destroy(void*);
}

int32_t ozr_blas_ozr_jit_destroy(void*) { return 0; }
