// Runs a level-3 routine piece by piece, on as many threads as the caller's budget allows. A small routine is
// a single piece, and a plain call on the calling thread that asks for nothing.
#pragma once

#include <atomic>

#include "common/core/services.h"
#include "src/blas/split.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::blas {

// For how many threads a routine is cut. Kernels round differently in blocks of different shape: where
// results must not depend on the number of threads, neither may the cut.
inline std::int64_t threads_to_cut_for(std::int64_t threads) {
  constexpr std::int64_t same_for_all = 8;
  return core::strict_reproducibility() ? same_for_all : threads;
}

// Threads that are in a product at the same time. When they take most processors, helpers share theirs with callers, and
// may lose it for milliseconds in the middle of a piece. So each caller does short products alone: with the same cut, as
// results mustn't depend on what others do.
class crowd {
 public:
  crowd() { callers_.fetch_add(1, std::memory_order_relaxed); }
  ~crowd() { callers_.fetch_sub(1, std::memory_order_relaxed); }
  crowd(const crowd&) = delete;
  crowd& operator=(const crowd&) = delete;

  // How many of the threads are to take a product of this length.
  std::int64_t threads_for(work_time work, std::int64_t threads) const {
    constexpr work_time short_product{100};
    return work < short_product && 2 * callers_.load(std::memory_order_relaxed) > threads ? 1 : threads;
  }

 private:
  // A hint only: the child of a fork that ran beside products goes on counting them, and does short ones alone.
  static inline constinit std::atomic<std::int64_t> callers_{0};
};

// Calls body(piece, pieces) for a routine that is cut into lines, rows or columns that don't depend on
// each other. A piece has `least` of them or more.
template <class Body>
void for_pieces(std::int64_t lines, work_time work, const Body& body, std::int64_t least = least_lines) {
  if (!is_worth_threads(work)) return body(std::int64_t{0}, std::int64_t{1});
  const std::int64_t threads = thread_budget();
  const std::int64_t pieces = pieces_for_lines(lines, work, threads_to_cut_for(threads), least);
  if (pieces == 1) return body(std::int64_t{0}, std::int64_t{1});
  // With a long piece for each thread, it pays to wake the one that has worked there before and has it in its cache.
  constexpr wvt::static_partitioner places;
  constexpr work_time long_piece{20};
  if (pieces <= threads && work >= pieces * long_piece)
    return parallel_run(pieces, places, [&](std::int64_t piece) { body(piece, pieces); });
  parallel_pieces(threads, pieces, [&](std::int64_t piece) { body(piece, pieces); });
}

// Calls body(slice) for slices of the lines.
template <class Body>
void for_slices(std::int64_t lines, work_time work, const Body& body) {
  for_pieces(lines, work,
             [&](std::int64_t piece, std::int64_t pieces) { body(slice_of_lines(piece, pieces, lines)); });
}

// Calls body(rows, columns) for blocks of an m by n result.
template <class Body>
void for_blocks(std::int64_t m, std::int64_t n, work_time work, const Body& body) {
  if (!is_worth_threads(work)) return body(range{0, m}, range{0, n});
  const std::int64_t threads = thread_budget();
  const grid blocks = product_grid(m, n, pieces_for_work(work, threads_to_cut_for(threads)), work);
  if (blocks.size() == 1) return body(range{0, m}, range{0, n});
  parallel_pieces(threads, blocks.size(),
                  [&](std::int64_t block) { body(blocks.rows_of(block, m), blocks.columns_of(block, n)); });
}

// Calls body(rows, columns, inner) for blocks of an m by n product, and for each of them slices of the
// inner dimension in ascending order. Kernels take that dimension in slices anyway, so this finer cut
// costs nothing.
template <class Body>
void for_blocks_and_slices(std::int64_t m, std::int64_t n, std::int64_t k, work_time work, const Body& body) {
  if (!is_worth_threads(work)) return body(range{0, m}, range{0, n}, range{0, k});
  constexpr std::int64_t depth = 768;  // a multiple of the slices that kernels take
  const std::int64_t threads = thread_budget(), cut_for = threads_to_cut_for(threads);
  const grid blocks = product_grid(m, n, pieces_for_work(work, cut_for), work);
  if (blocks.size() == 1) return body(range{0, m}, range{0, n}, range{0, k});
  // With one block a thread, nobody could take over from another.
  const std::int64_t slices = blocks.size() > cut_for ? (k - 1) / depth + 1 : 1;
  const crowd callers;
  const std::int64_t workers = callers.threads_for(work, threads);
  parallel_steps(workers, blocks.size(), slices, [&](std::int64_t block, std::int64_t slice) {
    const range inner{slice * depth, slice + 1 < slices ? (slice + 1) * depth : k};
    body(blocks.rows_of(block, m), blocks.columns_of(block, n), inner);
  });
}

// Calls body(rows, columns) for blocks that cover a triangle of order n. Blocks on the diagonal have the same
// rows as columns; they come last, since they are the smaller pieces.
template <class Body>
void for_triangle_blocks(triangle uplo, std::int64_t n, work_time work, const Body& body) {
  if (!is_worth_threads(work)) return body(range{0, n}, range{0, n});
  const std::int64_t threads = thread_budget();
  const std::int64_t strips = triangle_strips(n, work, threads_to_cut_for(threads));
  if (strips == 1) return body(range{0, n}, range{0, n});
  const std::int64_t beside = strips * (strips - 1) / 2;
  const crowd callers;
  const std::int64_t workers = callers.threads_for(work, threads);
  parallel_pieces(workers, beside + strips, [&](std::int64_t piece) {
    // Block (i, j) with i > j has the number i (i - 1) / 2 + j.
    std::int64_t i = piece - beside, j = i;
    if (piece < beside) {
      for (i = 1; i * (i + 1) / 2 <= piece; ++i) {
      }
      j = piece - i * (i - 1) / 2;
    }
    const range longer = share(i, strips, n), shorter = share(j, strips, n);
    uplo == triangle::lower ? body(longer, shorter) : body(shorter, longer);
  });
}

}  // namespace ozr::blas
