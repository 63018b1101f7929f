// The entries on one side of the diagonal, apart from the others: calls that need no more then read less.
#pragma once

#include "src/sparse/operand.h"
#include "src/sparse/two_pass.h"

namespace ozr::sparse {

// Copies what lies below or above the diagonal in the square part of a matrix. Rows keep their order; indices
// count from 0.
template <class T, class I>
status copy_strict_triangle(const operand<T, I>& a, bool lower, line_arrays<I, T>& copy) {
  const std::int64_t size = a.entry_size;
  return run_two_pass(decode_stage(OZR_SPARSE_WHOLE, false), result_parts(a.lines), a.lines, 0, size, copy,
                      [&](std::int64_t, const range& own, const sparse_result<T, I>& to) {
                        const bool counts = to.pass == result_pass::count;
                        for (std::int64_t row = own.begin; row < own.end; ++row) {
                          I next = counts ? 0 : to.row_start[row];
                          for (std::int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
                            const std::int64_t column = a.column(p);
                            if (lower ? column >= row : column <= row || column >= a.lines) continue;
                            if (!counts) {
                              to.col_index[next] = static_cast<I>(column);
                              for (std::int64_t i = 0; i < size; ++i)
                                to.values[next * size + i] = a.values[p * size + i];
                            }
                            ++next;
                          }
                          if (counts) to.row_start[row + 1] = next;
                        }
                      });
}

}  // namespace ozr::sparse
