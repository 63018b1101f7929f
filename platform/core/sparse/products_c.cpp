/*
 * Exports the products with dense matrices for ozr_complex8, under both index widths.
 */
#include "platform/core/sparse/products.h"

OZR_PRODUCTS(c, ozr_complex8, i8, int64_t)
OZR_PRODUCTS(c, ozr_complex8, i4, int32_t)
