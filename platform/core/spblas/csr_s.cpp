/*
 * Applies OZR_CSR to float, with 64-bit and 32-bit indices.
 */
#include "platform/core/spblas/csr.h"

OZR_CSR(s, float, i8, int64_t)
OZR_CSR(s, float, i4, int32_t)
