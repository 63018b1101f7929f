// Products of a matrix and a vector: what the drivers for dense and for sparse vectors share.
#pragma once

#include <cstdint>

#include "src/graph/options.h"
#include "src/graph/selected_columns.h"

namespace ozr::graph {

// Whether a vector has arrays for its entries. One that waits for its second phase doesn't.
inline bool is_readable(const vector& x) {
  if (x.entries == 0) return true;
  return x.values && (x.format == dense || (x.indices && is_index(x.indices.type())));
}

// w := op(A) x, where w may take part and a mask may choose its places.
struct vector_product {
  vector& w;
  const vector* mask;
  std::int32_t accumulator;
  operand a;
  vector& x;
  product_options how;
  request stage;

  vector_product(vector& w, const vector* mask, std::int32_t accumulator, operand a, vector& x,
                 const product_options& how, request stage)
      : w(w), mask(mask), accumulator(accumulator), a(a), x(x), how(how), stage(stage) {}

  // W computes into x's own values.
  bool shares_values() const { return w.values && w.values.data() == x.values.data(); }
  // A product in place has given its operand up when the second phase comes.
  bool x_is_gone() const { return stage == request::second_phase && &w == &x && w.kept; }
  bool mask_fits() const { return !mask || mask->length == 0 || mask->length == a.row_count(); }
  // What w owns is about to go: an array that x uses too now belongs to x.
  void leave_shared_arrays_to_x() const {
    if (&w == &x) return;
    w.values.leave_to(x.values);
    w.indices.leave_to(x.indices);
  }
};

// The core's kernels of a semiring for dense x, each pair by whether the values of the matrix are read.
struct dense_kernels {
  using pair = const core::graph::kernel_table<core::graph::mxv_kernel>* [2];
  type_code result;
  std::int32_t none = 0;  // what rows without entries get, as the bits of a result
  pair by_rows, by_columns;
  std::int32_t accumulator = OZR_GRAPH_REPLACE;  // by which these join the product with w, if there are any
  pair accumulating = {};
  bool reads_own_type_only = false;  // x has the type of the result
  bool takes_any = false;            // the first entry of a row settles it
};
status multiply_dense(const dense_kernels& kernels, const vector_product& product);

// How a semiring fills the hash table of a product with sparse x.
struct sparse_kernel {
  type_code result;
  void (*fill)(const hash_table& table, const selected_columns& columns);
};
status multiply_sparse(const sparse_kernel& kernel, const vector_product& product);

extern const sparse_kernel sparse_plus_times_fp32, sparse_plus_times_int32, sparse_any_fp32, sparse_any_int32,
    sparse_min_plus_int32, sparse_any_pair;

}  // namespace ozr::graph
