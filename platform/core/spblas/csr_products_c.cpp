/*
 * Exports products for ozr_complex8, with 64-bit and 32-bit indices.
 */
#include "platform/core/spblas/csr_products.h"

extern "C" {
OZR_CSR_PRODUCTS(c, ozr_complex8, , int64_t)
OZR_CSR_PRODUCTS(c, ozr_complex8, lp64_, int32_t)
}
