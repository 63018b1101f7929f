// How dense BLAS routines cut their work.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "common/options.h"
#include "common/share.h"
#include "common/work_time.h"

namespace ozr::blas {

// The address from which a kernel reads or writes one slice of a vector of n elements. With a negative
// increment the vector runs backwards in memory and the slice's last element has the lowest address.
template <class T>
constexpr T* at_slice(T* vector, std::int64_t increment, range slice, std::int64_t n) {
  return vector + (increment >= 0 ? slice.begin * increment : (slice.end - n) * increment);
}

// The address of element (row, column) of op(A).
template <class T>
constexpr T* at(transpose trans, T* a, std::int64_t lda, std::int64_t row, std::int64_t column) {
  return trans == transpose::no ? a + row + column * lda : a + column + row * lda;
}

// Whether the core's kernel is to take a product of matrices as it came: what little there is to do before would show
// in its time, even making a time of its size. Threads pay later than elsewhere, as each copies operands for its kernel.
template <class T>
bool is_small_product(std::int64_t m, std::int64_t n, std::int64_t k) {
  constexpr auto most = static_cast<std::int64_t>(7 * thread_start / fastest_product_time<T>(1));
  const std::int64_t multiplications = m * n * k;
  // The smallest ones are that at any pace, and asking for it would show, too.
  return std::min(m, n) > 1 && (multiplications < most / 2 || multiplications < most / product_pace());
}

// The same for a matrix and a vector.
template <class T>
bool is_small_product(std::int64_t m, std::int64_t n) {
  constexpr auto elements = static_cast<std::int64_t>(least_shared / transfer_time<T>(1));
  return m * n < elements;
}

// Kernels compute so many rows or columns together.
inline constexpr std::int64_t least_lines = 4;

// Pieces of a level-3 routine. Large ones come two a thread, so that a fast thread helps a slow one; more
// would cost too much, as kernels copy the operands of each piece.
inline std::int64_t pieces_for_work(work_time work, std::int64_t threads) {
  constexpr work_time large_piece{1300};
  if (threads == 1) return 1;
  return work >= 2 * threads * large_piece ? 2 * threads : threads_worth(work, threads);
}

// The same for a routine that is cut into lines, rows or columns.
inline std::int64_t pieces_for_lines(std::int64_t lines, work_time work, std::int64_t threads,
                                     std::int64_t least = least_lines) {
  return std::clamp<std::int64_t>(lines / least, 1, pieces_for_work(work, threads));
}

// A piece's share of the lines. Kernels take them in eights, so wide slices are cut between those.
constexpr range slice_of_lines(std::int64_t piece, std::int64_t pieces, std::int64_t lines,
                               std::int64_t wide = 64) {
  constexpr std::int64_t together = 8;
  if (lines < pieces * wide) return share(piece, pieces, lines);
  const range groups = share(piece, pieces, (lines - 1) / together + 1);
  return {groups.begin * together, std::min(groups.end * together, lines)};
}

// The columns of a triangle of order n that a part owns: each part gets about the same number of elements.
inline range triangle_slice(triangle uplo, std::int64_t part, std::int64_t parts, std::int64_t n) {
  const std::int64_t elements = n * (n + 1) / 2 / parts;
  // How many leading columns of an upper triangle hold the elements of `count` parts.
  const auto columns = [&](std::int64_t count) -> std::int64_t {
    if (count <= 0) return 0;
    if (count >= parts) return n;
    return static_cast<std::int64_t>((std::sqrt(8.0 * static_cast<double>(count * elements) + 1.0) - 1.0) *
                                     0.5);
  };
  // A lower triangle is an upper one read backwards.
  if (uplo == triangle::upper) return {columns(part), columns(part + 1)};
  return {n - columns(parts - part), n - columns(parts - part - 1)};
}

// Into how many strips of rows and columns a triangle of order n is cut. Its blocks are several to a thread,
// so that those on the diagonal, with half the work of the others, fill up what these leave.
inline std::int64_t triangle_strips(std::int64_t n, work_time work, std::int64_t threads) {
  constexpr std::int64_t blocks_per_thread = 4;
  if (threads == 1) return 1;
  const std::int64_t most = threads_worth(work, blocks_per_thread * threads);
  std::int64_t strips = 1;
  while ((strips + 1) * (strips + 1) <= 2 * most && (strips + 1) * least_lines <= n) ++strips;
  return strips;
}

// A matrix cut into rows x columns blocks, numbered along the rows of blocks.
struct grid {
  std::int64_t rows = 1, columns = 1;

  constexpr std::int64_t size() const { return rows * columns; }
  constexpr range rows_of(std::int64_t block, std::int64_t m) const {
    return share(block / columns, rows, m);
  }
  constexpr range columns_of(std::int64_t block, std::int64_t n) const {
    return share(block % columns, columns, n);
  }
};

// The grid of at most `pieces` blocks that finishes an m by n product first. For each step of the inner
// dimension a block multiplies its rows by its columns, after it has copied both: a copied element costs as
// much as `copy_cost` multiplications. `work` is the time of the whole product on one thread.
//
// Processors fetch what follows in a column, which is another thread's where rows are cut. So columns that several
// threads write take them some time, however little there is to compute.
inline grid product_grid(std::int64_t m, std::int64_t n, std::int64_t pieces, work_time work) {
  constexpr std::int64_t copy_cost = 16;
  constexpr work_time shared_column{0.08};
  const work_time element = work / (static_cast<double>(m) * static_cast<double>(n));
  grid best;
  work_time least = work_time::max();
  for (std::int64_t rows = 1; rows <= pieces; ++rows) {
    const grid candidate{rows, pieces / rows};
    const std::int64_t height = candidate.rows_of(0, m).size(), width = candidate.columns_of(0, n).size();
    work_time time = static_cast<double>(height * width + copy_cost * (height + width)) * element;
    if (rows > 1) time = std::max(time, static_cast<double>(width) * shared_column);
    if (time < least) {
      least = time;
      best = candidate;
    }
  }
  return best;
}

}  // namespace ozr::blas
