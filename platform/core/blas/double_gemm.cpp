// Blocks of op(A) and op(B) are copied into panels: a few lines side by side, rows of A or columns of B, one
// step of the inner dimension after the other. A kernel multiplies one panel of each and keeps the sums in
// registers. The block of A stays in the second cache meanwhile, the panel of B in the first.
#include "platform/core/blas/double_gemm.h"

#include <algorithm>
#include <cstring>

#include "common/times.h"
#include "ozr/types.h"
#include "platform/core/blas/compact.h"
#include "platform/core/openblas/buffers.h"

namespace ozr_core {
namespace {

using compact::element;
using compact::reals;

constexpr int lanes = 8;
typedef double vector __attribute__((vector_size(8 * lanes)));
typedef int64_t places __attribute__((vector_size(8 * lanes)));

// Sums for some rows and columns of C. They fill 24 of the 32 registers.
template <class T>
struct tile {
  static constexpr int parts = element<T>::parts;  // real, imaginary
  static constexpr int vectors = parts == 1 ? 3 : 2, columns = parts == 1 ? 8 : 6, rows = vectors * lanes;

  vector sums[parts][columns][vectors] = {};
};

// Sizes of the blocks and of a panel of B, in bytes. Eight threads at once share the last cache for their
// blocks of B.
constexpr int64_t most_of_a = 480 << 10, most_of_b = 1920 << 10, longest_panel = 30 << 10;

// A matrix whose element (line, l) stands at data[line * across + l * along].
template <class T>
struct lines {
  const T* data;
  int64_t across, along;
  bool conjugated;

  OZR_INLINE lines from(int64_t line, int64_t l) const {
    return {data + line * across + l * along, across, along, conjugated};
  }
};

// Copies `count` lines into panels of `width`, each `inner` steps long. Zeros fill the last one. Real and
// imaginary parts of a step stand apart.
template <int width, class T>
OZR_INLINE void pack(lines<T> from, int64_t count, int64_t inner, double* to) {
  constexpr int parts = element<T>::parts;
  const double signs[] = {1, from.conjugated ? -1.0 : 1.0};
  for (; count > 0; count -= width, from = from.from(width, 0), to += inner * parts * width) {
    int64_t l = 0;
    if (parts == 1 && from.along == 1 && count >= width) {
      for (; l + lanes <= inner; l += lanes) {
        for (int w = 0; w < width; w += lanes) {
          vector square[lanes];
          for (int i = 0; i < lanes; ++i) square[i] = compact::load<vector>(from.from(w + i, l).data);
          compact::transpose(square);
          for (int i = 0; i < lanes; ++i) compact::store(square[i], to + (l + i) * width + w);
        }
      }
    }
    for (; l < inner; ++l) {
      double* const step = to + l * parts * width;
      if (count < width) std::fill_n(step, parts * width, 0.0);
      const int used = static_cast<int>(std::min<int64_t>(width, count));
      const double* const line = reals(from.from(0, l).data);
      const int64_t next = from.across * parts;
      for (int part = 0; part < parts; ++part) {
        for (int w = 0; w < used; ++w) step[part * width + w] = signs[part] * line[w * next + part];
      }
    }
  }
}

// Adds the product of a panel of A and one of B.
template <class T>
OZR_INLINE void multiply(int64_t inner, const double* a, const double* b, tile<T>& c) {
  constexpr int parts = c.parts, vectors = c.vectors, ahead = 8 * parts * c.rows;
  for (int64_t l = 0; l < inner; ++l, a += parts * c.rows, b += parts * c.columns) {
    vector rows[parts][vectors];
#pragma GCC unroll 8
    for (int part = 0; part < parts; ++part) {
#pragma GCC unroll 8
      for (int v = 0; v < vectors; ++v) {
        const double* const from = a + (part * vectors + v) * lanes;
        rows[part][v] = *reinterpret_cast<const vector*>(from);
        __builtin_prefetch(from + ahead);
      }
    }
#pragma GCC unroll 8
    for (int j = 0; j < c.columns; ++j) {
#pragma GCC unroll 8
      for (int v = 0; v < vectors; ++v) {
        c.sums[0][j][v] += rows[0][v] * b[j];
        if constexpr (parts == 2) {
          const double im = b[c.columns + j];
          c.sums[1][j][v] += rows[0][v] * im;
          c.sums[0][j][v] -= rows[1][v] * im;
          c.sums[1][j][v] += rows[1][v] * b[j];
        }
      }
    }
  }
}

// C, or the part of it that a block or a tile belongs to.
template <class T>
struct target {
  T* data;
  int64_t ld, rows, columns;
  T alpha, beta;

  OZR_INLINE target part(int64_t i, int64_t j, int64_t most_rows, int64_t most_columns) const {
    return {data + i + j * ld,
            ld,
            std::min(most_rows, rows - i),
            std::min(most_columns, columns - j),
            alpha,
            beta};
  }

  // Calls for the lines of memory that a tile will be stored to.
  OZR_INLINE void prefetch() const {
#pragma GCC unroll 8
    for (int j = 0; j < tile<T>::columns; ++j) {
#pragma GCC unroll 8
      for (int i = 0; i < tile<T>::rows * static_cast<int>(sizeof(T)); i += 64) {
        __builtin_prefetch(reinterpret_cast<const char*>(data + j * ld) + i, 1);
      }
    }
  }
};

// C := alpha sums + beta C for a whole tile.
OZR_INLINE void store_tile(const tile<double>& from, const target<double>& c) {
#pragma GCC unroll 8
  for (int j = 0; j < from.columns; ++j) {
#pragma GCC unroll 8
    for (int v = 0; v < from.vectors; ++v) {
      double* const to = c.data + j * c.ld + v * lanes;
      vector value = c.alpha * from.sums[0][j][v];
      if (c.beta != 0) {
        vector before;
        std::memcpy(&before, to, sizeof before);
        value += c.beta * before;
      }
      std::memcpy(to, &value, sizeof value);
    }
  }
}

// `is_added` tells that beta is 1. Then the parts of C's elements stay apart, as in times(): LAPACK also adds to Hermitian
// blocks, whose diagonals may have anything for imaginary parts.
template <bool is_added>
OZR_INLINE void store_complex_tile(const tile<ozr_complex16>& from, const target<ozr_complex16>& c) {
  const double alpha_re = c.alpha.real(), alpha_im = c.alpha.imag(), beta_re = c.beta.real(),
               beta_im = c.beta.imag();
#pragma GCC unroll 8
  for (int j = 0; j < from.columns; ++j) {
#pragma GCC unroll 8
    for (int v = 0; v < from.vectors; ++v) {
      ozr_complex16* const to = c.data + j * c.ld + v * lanes;
      vector re = alpha_re * from.sums[0][j][v] - alpha_im * from.sums[1][j][v];
      vector im = alpha_re * from.sums[1][j][v] + alpha_im * from.sums[0][j][v];
      vector pairs[2];
      if (is_added || c.beta != 0.0) {
        std::memcpy(pairs, to, sizeof pairs);
        const vector old_re = __builtin_shuffle(pairs[0], pairs[1], places{0, 2, 4, 6, 8, 10, 12, 14});
        const vector old_im = __builtin_shuffle(pairs[0], pairs[1], places{1, 3, 5, 7, 9, 11, 13, 15});
        re += is_added ? old_re : beta_re * old_re - beta_im * old_im;
        im += is_added ? old_im : beta_re * old_im + beta_im * old_re;
      }
      pairs[0] = __builtin_shuffle(re, im, places{0, 8, 1, 9, 2, 10, 3, 11});
      pairs[1] = __builtin_shuffle(re, im, places{4, 12, 5, 13, 6, 14, 7, 15});
      std::memcpy(to, pairs, sizeof pairs);
    }
  }
}

OZR_INLINE void store_tile(const tile<ozr_complex16>& from, const target<ozr_complex16>& c) {
  c.beta == 1.0 ? store_complex_tile<true>(from, c) : store_complex_tile<false>(from, c);
}

// The same at the edges of C, which has only a part of the tile.
template <class T>
OZR_INLINE void store_edge(const tile<T>& from, const target<T>& c) {
  const double* const sums = reinterpret_cast<const double*>(from.sums);
  for (int64_t j = 0; j < c.columns; ++j) {
    T* const to = c.data + j * c.ld;
    for (int64_t i = 0; i < c.rows; ++i) {
      T sum;
      for (int part = 0; part < from.parts; ++part)
        reals(&sum)[part] = sums[i + (j + part * from.columns) * from.rows];
      to[i] = c.beta == T(0) ? c.alpha * sum : c.alpha * sum + ozr::times(c.beta, to[i]);
    }
  }
}

// Length of the pieces when n is cut evenly: each but the last a multiple of `unit`, and no longer than
// `most`, rounded up to one.
int64_t even_piece(int64_t n, int64_t most, int64_t unit) {
  const int64_t pieces = (n + most - 1) / most, length = (n + pieces - 1) / pieces;
  return (length + unit - 1) / unit * unit;
}

// Multiplies the panels of a block of A by those of a block of B, which are as many steps long.
template <class T>
OZR_INLINE void multiply_panels(const double* a, const double* b, int64_t steps, const target<T>& c) {
  constexpr int parts = tile<T>::parts, tile_rows = tile<T>::rows, tile_columns = tile<T>::columns;
  for (int64_t j = 0; j < c.columns; j += tile_columns) {
    for (int64_t i = 0; i < c.rows; i += tile_rows) {
      const target<T> part = c.part(i, j, tile_rows, tile_columns);
      part.prefetch();
      tile<T> sums;
      multiply(steps, a + i * steps * parts, b + j * steps * parts, sums);
      if (part.rows == tile_rows && part.columns == tile_columns) {
        store_tile(sums, part);
      } else {
        store_edge(sums, part);
      }
    }
  }
}

template <class T>
OZR_WIDE void multiply(const lines<T>& a, const lines<T>& b, const target<T>& c, int64_t inner,
                       double* memory) {
  const int64_t steps = even_piece(inner, longest_panel / (tile<T>::columns * sizeof(T)), lanes),
                rows = even_piece(c.rows, most_of_a / (steps * sizeof(T)), tile<T>::rows),
                columns = even_piece(c.columns, most_of_b / (steps * sizeof(T)), tile<T>::columns);
  double *const panels_a = memory, *const panels_b = memory + steps * rows * tile<T>::parts;
  for (int64_t j = 0; j < c.columns; j += columns) {
    target<T> strip = c.part(0, j, c.rows, columns);
    for (int64_t l = 0; l < inner; l += steps, strip.beta = 1) {
      const int64_t depth = std::min(steps, inner - l);
      pack<tile<T>::columns>(b.from(j, l), strip.columns, depth, panels_b);
      for (int64_t i = 0; i < c.rows; i += rows) {
        const target<T> part = strip.part(i, 0, rows, strip.columns);
        pack<tile<T>::rows>(a.from(i, l), part.rows, depth, panels_a);
        multiply_panels(panels_a, panels_b, depth, part);
      }
    }
  }
}

}  // namespace

template <class T>
void multiply_by_panels(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                        int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  const bool plain_a = transa == 'N', plain_b = transb == 'N';
  const lines<T> rows = {a, plain_a ? 1 : lda, plain_a ? lda : 1, transa == 'C'};
  const lines<T> columns = {b, plain_b ? ldb : 1, plain_b ? 1 : ldb, transb == 'C'};
  void* const memory = blas_memory_alloc(0);
  multiply(rows, columns, target<T>{c, ldc, m, n, alpha, beta}, k, static_cast<double*>(memory));
  blas_memory_free(memory);
}

#define OZR_INSTANTIATE(T)                                                                                \
  template void multiply_by_panels(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, \
                                   int64_t, T, T*, int64_t);
OZR_INSTANTIATE(double)
OZR_INSTANTIATE(ozr_complex16)

}  // namespace ozr_core
