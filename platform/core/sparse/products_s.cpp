/*
 * Exports the products with dense matrices for float, under both index widths.
 */
#include "platform/core/sparse/products.h"

OZR_PRODUCTS(s, float, i8, int64_t)
OZR_PRODUCTS(s, float, i4, int32_t)
