// The three arrays of a sparse result, as the stages of its calls hand them on.
#pragma once

#include "platform/core/services.h"
#include "platform/core/test_hooks.h"
#include "tests/sparse/matrices.h"

namespace ozr::test {

// Has threads share work that is too small for it.
struct test_of_all_threads : testing::Test {
  const ozr_core::tuned_answer any_work{"nanoseconds worth other threads", 0};
};

template <class T, class I>
struct result_arrays {
  result_arrays() = default;
  result_arrays(const result_arrays&) = delete;
  ~result_arrays() {
    ozr_serv_free(row_start);
    ozr_serv_free(col_index);
    ozr_serv_free(values);
  }

  // Sizes count blocks.
  dense<T> as_dense(std::int64_t rows, std::int64_t columns, std::int64_t n, bool by_columns) const {
    dense<T> c(rows * n, columns * n);
    for (std::int64_t row = 0; row < rows; ++row) {
      for (std::int64_t p = row_start[row] - base; p < row_start[row + 1] - base; ++p) {
        for (std::int64_t i = 0; i < n * n; ++i) {
          const std::int64_t r = by_columns ? i % n : i / n, k = by_columns ? i / n : i % n;
          c(row * n + r, (col_index[p] - base) * n + k) += values[p * n * n + i];
        }
      }
    }
    return c;
  }

  // A caller may sort the columns before it asks for the values.
  void sort_columns(std::int64_t rows) {
    for (std::int64_t row = 0; row < rows; ++row) {
      std::sort(col_index + row_start[row] - base, col_index + row_start[row + 1] - base);
    }
  }

  I base = 1;
  I* row_start = nullptr;
  I* col_index = nullptr;
  T* values = nullptr;
};

}  // namespace ozr::test
