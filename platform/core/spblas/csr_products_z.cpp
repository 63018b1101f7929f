/*
 * Exports products for ozr_complex16, with 64-bit and 32-bit indices.
 */
#include "platform/core/spblas/csr_products.h"

extern "C" {
OZR_CSR_PRODUCTS(z, ozr_complex16, , int64_t)
OZR_CSR_PRODUCTS(z, ozr_complex16, lp64_, int32_t)
}
