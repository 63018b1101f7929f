/*
 * Exports the products with dense matrices for ozr_complex16, under both index widths.
 */
#include "platform/core/sparse/products.h"

OZR_PRODUCTS(z, ozr_complex16, i8, int64_t)
OZR_PRODUCTS(z, ozr_complex16, i4, int32_t)
