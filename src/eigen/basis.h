// The vectors of a Krylov basis and the threaded work on them, which takes most of a solver's time. Kernels of the core
// work on blocks of rows; whatever follows a step is done to a block while it is still in the cache.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "common/core/blas.h"
#include "common/workspace.h"
#include "src/eigen/row_blocks.h"

namespace ozr::eigen {

template <class T>
class basis {
 public:
  basis(std::int64_t n, std::int64_t columns)
      : n_(n),
        ld_(whole_lines(n)),
        sums_ld_(whole_lines(columns)),
        blocks_(n, block_rows),
        vectors_(ld_ * columns),
        sums_(workspace<T>::zeroed(sums_ld_ * blocks_.count())) {}

  explicit operator bool() const { return vectors_ && sums_; }
  T* column(std::int64_t j) const { return vectors_.data() + j * ld_; }

  // h := V' w, with the given columns of V.
  void coefficients(range columns, const T* w, T* h) {
    blocks_.run(columns.size(), [&](std::int64_t block, range rows) { sum_block(block, rows, columns, w); });
    add_sums(columns.size(), h);
  }

  // w := w - V h, then next_h := V' w with the next columns.
  void project(range columns, const T* h, T* w, range next_columns, T* next_h) {
    blocks_.run(next_columns.size(), [&](std::int64_t block, range rows) {
      subtract_block(rows, columns, h, w);
      sum_block(block, rows, next_columns, w);
    });
    add_sums(next_columns.size(), next_h);
  }

  // w := w - V h. Returns the length of what is left.
  T subtract(range columns, const T* h, T* w) {
    blocks_.run(columns.size() + 1, [&](std::int64_t block, range rows) {
      subtract_block(rows, columns, h, w);
      *sums_of(block) = core::nrm2(rows.size(), w + rows.begin, 1);
    });
    return core::nrm2(blocks_.count(), sums_.data(), sums_ld_);
  }

  T length(const T* w) {
    blocks_.run(1, [&](std::int64_t block, range rows) {
      *sums_of(block) = core::nrm2(rows.size(), w + rows.begin, 1);
    });
    return core::nrm2(blocks_.count(), sums_.data(), sums_ld_);
  }

  void copy(std::int64_t from, std::int64_t to) {
    blocks_.run(2, [=, this](std::int64_t, range rows) {
      std::copy_n(column(from) + rows.begin, rows.size(), column(to) + rows.begin);
    });
  }

  // Divides, since the reciprocal of a tiny length may be out of range.
  void divide(T* w, T by) {
    blocks_.run(1, [=](std::int64_t, range rows) {
      for (std::int64_t i = rows.begin; i < rows.end; ++i) w[i] /= by;
    });
  }

  // The largest magnitude in x - factor y; not a number if one is among them.
  T largest_difference(const T* x, T factor, const T* y) {
    const auto larger = [](T a, T b) { return b > a || std::isnan(b) ? b : a; };
    blocks_.run(2, [&](std::int64_t block, range rows) {
      T largest = 0;
      for (std::int64_t i = rows.begin; i < rows.end; ++i)
        largest = larger(largest, std::abs(x[i] - factor * y[i]));
      *sums_of(block) = largest;
    });
    T largest = 0;
    for (std::int64_t block = 0; block < blocks_.count(); ++block) largest = larger(largest, *sums_of(block));
    return largest;
  }

  // X := V Y, with the first m columns of V and a matrix Y of m by k. X and Y have no gaps.
  void combine(std::int64_t m, std::int64_t k, const T* y, T* x) {
    blocks_.run(m, [&](std::int64_t, range rows) { combine_block(rows, m, k, y, x + rows.begin, n_); });
  }

  // The same into the first k columns of V, behind which column m moves. False when memory is refused.
  [[nodiscard]] bool rotate(std::int64_t m, std::int64_t k, const T* q) {
    const row_blocks<T> strips(n_, strip_rows);
    const std::int64_t parts = std::min(strips.threads_for(m), strips.count());
    const workspace<T> scratch(parts * strip_rows * k);
    if (!scratch) return false;
    parallel_run(parts, [&](std::int64_t part) {
      T* const rotated = scratch.data() + part * strip_rows * k;
      const range own = share(part, parts, strips.count());
      for (std::int64_t strip = own.begin; strip < own.end; ++strip) {
        const range rows = strips.rows_of(strip);
        combine_block(rows, m, k, q, rotated, strip_rows);
        for (std::int64_t j = 0; j < k; ++j)
          std::copy_n(rotated + j * strip_rows, rows.size(), column(j) + rows.begin);
        std::copy_n(column(m) + rows.begin, rows.size(), column(k) + rows.begin);
      }
    });
    return true;
  }

 private:
  // Long enough for the prefetcher, and short enough that a block of some 50 columns stays in a core's cache.
  static constexpr std::int64_t block_rows = 1024;
  // A rotation holds three copies of its rows: the old ones, the kernel's own and the new ones.
  static constexpr std::int64_t strip_rows = 512;

  // No two blocks write to one cache line.
  static constexpr std::int64_t whole_lines(std::int64_t count) {
    constexpr std::int64_t line = 64 / sizeof(T);
    return (count + line - 1) / line * line;
  }

  T* sums_of(std::int64_t block) const { return sums_.data() + block * sums_ld_; }

  void sum_block(std::int64_t block, range rows, range columns, const T* w) const {
    core::gemv(transpose::yes, rows.size(), columns.size(), T{1}, column(columns.begin) + rows.begin, ld_,
               w + rows.begin, 1, T{0}, sums_of(block), 1);
  }

  void add_sums(std::int64_t count, T* h) const {
    std::fill_n(h, count, T{0});
    for (std::int64_t block = 0; block < blocks_.count(); ++block) {
      for (std::int64_t j = 0; j < count; ++j) h[j] += sums_of(block)[j];
    }
  }

  void subtract_block(range rows, range columns, const T* h, T* w) const {
    core::gemv(transpose::no, rows.size(), columns.size(), T{-1}, column(columns.begin) + rows.begin, ld_, h,
               1, T{1}, w + rows.begin, 1);
  }

  void combine_block(range rows, std::int64_t m, std::int64_t k, const T* y, T* x, std::int64_t ldx) const {
    core::gemm(transpose::no, transpose::no, rows.size(), k, m, T{1}, column(0) + rows.begin, ld_, y, m, T{0},
               x, ldx);
  }

  std::int64_t n_, ld_, sums_ld_;
  row_blocks<T> blocks_;
  workspace<T> vectors_;
  workspace<T> sums_;  // of each block
};

}  // namespace ozr::eigen
