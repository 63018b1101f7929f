/*
 * Applies OZR_CSR to ozr_complex16, with 64-bit and 32-bit indices.
 */
#include "platform/core/spblas/csr.h"

OZR_CSR(z, ozr_complex16, i8, int64_t)
OZR_CSR(z, ozr_complex16, i4, int32_t)
