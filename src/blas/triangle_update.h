// What the updates of one triangle of a square matrix have in common: C := beta C plus one or two products.
#pragma once

#include <array>
#include <cstdint>

#include "common/core/gemm_records.h"
#include "common/options.h"
#include "src/blas/split.h"

namespace ozr::blas {

// op(A) or op(B) of a product.
template <class T>
struct factor {
  transpose trans;
  const T* data;
  std::int64_t ld;

  const T* at(std::int64_t row, std::int64_t column) const { return blas::at(trans, data, ld, row, column); }
};

template <class T>
struct product {
  T alpha;
  factor<T> left, right;
};

template <class T>
struct triangle_update {
  gemm_kernel_kind kind;
  const char* routine;  // its name, for warnings
  triangle uplo;
  std::int64_t n, k;
  T beta;
  T* c;
  std::int64_t ldc;
  int product_count;
  std::array<product<T>, 2> products;
};

}  // namespace ozr::blas
