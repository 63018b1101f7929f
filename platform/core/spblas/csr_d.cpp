/*
 * Applies OZR_CSR to double, with 64-bit and 32-bit indices.
 */
#include "platform/core/spblas/csr.h"

OZR_CSR(d, double, i8, int64_t)
OZR_CSR(d, double, i4, int32_t)
