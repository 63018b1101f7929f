// Dense operands of sparse routines, and what is done to them before a kernel runs.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/times.h"

namespace ozr::spblas {

// Lines of neighbouring elements: a vector is one line, a matrix its columns or its rows.
template <class T>
struct dense_lines {
  T* first;
  std::int64_t lines;
  std::int64_t length;
  std::int64_t step;  // from line to line

  T* line(std::int64_t i) const { return first + i * step; }
};

template <class T>
dense_lines<T> vector_lines(T* first, std::int64_t length) {
  return {first, 1, length, 0};
}
template <class T>
dense_lines<T> matrix_lines(T* first, std::int64_t rows, std::int64_t columns, std::int64_t ld,
                            bool by_rows) {
  return by_rows ? dense_lines<T>{first, rows, columns, ld} : dense_lines<T>{first, columns, rows, ld};
}

// to := factor to. For 0 nothing is read.
template <class T>
void scale(const dense_lines<T>& to, T factor) {
  if (factor == T(1)) return;
  for (std::int64_t i = 0; i < to.lines; ++i) {
    T* out = to.line(i);
    for (std::int64_t k = 0; k < to.length; ++k) out[k] = factor == T(0) ? T(0) : factor * out[k];
  }
}

// to := factor from. Both may be the same.
template <class T>
void load_scaled(const dense_lines<T>& to, T factor, const dense_lines<const T>& from) {
  for (std::int64_t i = 0; i < to.lines; ++i) {
    const T* in = from.line(i);
    T* out = to.line(i);
    for (std::int64_t k = 0; k < to.length; ++k) out[k] = times(factor, in[k]);
  }
}

// to := to + factor from. For 0 nothing is read.
template <class T>
void add_scaled(const dense_lines<T>& to, T factor, const dense_lines<const T>& from) {
  if (factor == T(0)) return;
  for (std::int64_t i = 0; i < to.lines; ++i) {
    const T* in = from.line(i);
    T* out = to.line(i);
    for (std::int64_t k = 0; k < to.length; ++k) out[k] += times(factor, in[k]);
  }
}

}  // namespace ozr::spblas
