// The semirings that fill the table of a product with a sparse vector. Where one product of a row is enough,
// the values of the matrix are never read.

#include "src/graph/vector_product.h"

namespace ozr::graph {

using namespace core::graph;

const sparse_kernel sparse_plus_times_fp32 = {type_code::fp32, fill_table<plus_times<fp32>, true>};
const sparse_kernel sparse_plus_times_int32 = {type_code::int32, fill_table<plus_times<i32>, true>};
const sparse_kernel sparse_min_plus_int32 = {type_code::int32, fill_table<min_plus<i32>, true>};
const sparse_kernel sparse_any_fp32 = {type_code::fp32, fill_table<any_times<fp32>, false>};
const sparse_kernel sparse_any_int32 = {type_code::int32, fill_table<any_times<i32>, false>};
const sparse_kernel sparse_any_pair = {type_code::boolean, fill_table<any_times<bl>, false>};

}  // namespace ozr::graph
