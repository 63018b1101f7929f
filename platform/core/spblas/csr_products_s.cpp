/*
 * Exports products for float, with 64-bit and 32-bit indices.
 */
#include "platform/core/spblas/csr_products.h"

extern "C" {
OZR_CSR_PRODUCTS(s, float, , int64_t)
OZR_CSR_PRODUCTS(s, float, lp64_, int32_t)
}
