/*
 * Exports the products with dense matrices for double, under both index widths.
 */
#include "platform/core/sparse/products.h"

OZR_PRODUCTS(d, double, i8, int64_t)
OZR_PRODUCTS(d, double, i4, int32_t)
