// The library's ordinary routines in the place of its special forms, and its calls without a hint.
#include "bench/announced_calls.h"
#include "bench/product_forms.h"

namespace {
const bool added = measure_forms(true) && measure_announced_calls(false);
}
