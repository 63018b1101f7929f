/*
 * Exports products for double, with 64-bit and 32-bit indices.
 */
#include "platform/core/spblas/csr_products.h"

extern "C" {
OZR_CSR_PRODUCTS(d, double, , int64_t)
OZR_CSR_PRODUCTS(d, double, lp64_, int32_t)
}
