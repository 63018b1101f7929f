// The same sums by CXSparse, which leaves their rows unsorted.
#include <suitesparse/cs.h>

#include "bench/peers/kept_memory.h"
#include "bench/sums.h"

namespace {

cs_dl matrix_of(summands::matrix& a) {
  return {static_cast<std::int64_t>(a.column.size()),
          summands::order,
          summands::order,
          a.row_start.data(),
          a.column.data(),
          a.values.data(),
          -1};
}

const bool added = measure_sums([](summands& of) {
  return [a = matrix_of(of.a), b = matrix_of(of.b)] { cs_dl_spfree(cs_dl_add(&a, &b, 2, 1)); };
});

}  // namespace
