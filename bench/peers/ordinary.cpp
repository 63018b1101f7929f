// The library's ordinary routines, in the place of its special forms.
#include "bench/product_forms.h"

namespace {
const bool added = measure_forms(true);
}
