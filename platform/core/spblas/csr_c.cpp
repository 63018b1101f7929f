/*
 * Exports CSR products and solves for ozr_complex8, with both index widths.
 */
#include "platform/core/spblas/csr.h"

OZR_CSR(c, ozr_complex8, i8, int64_t)
OZR_CSR(c, ozr_complex8, i4, int32_t)
