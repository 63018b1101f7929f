// General matrix products: C := alpha op(A) op(B) + beta C.
//
// C is cut into a grid of blocks; large ones may change threads on their way along the inner dimension. A
// small C with a long inner dimension has no blocks for all threads: there each part multiplies a slice of
// the inner dimension, the first one into C, the others into private blocks that are added to C in the end.
// Without memory for these the grid does the work.

#include "common/core/blas.h"
#include "common/core/extents.h"
#include "common/workspace.h"
#include "ozr/blas.h"
#include "src/blas/drivers.h"
#include "src/blas/pieces.h"

namespace ozr::blas {
namespace {

constexpr const char* routine_names[] = {"SGEMM", "DGEMM", "CGEMM", "ZGEMM"};

// Parts along the inner dimension; 1 where the grid serves better. Blocks of a small C would copy nearly all
// of A and B.
std::int64_t inner_parts(std::int64_t m, std::int64_t n, std::int64_t k, work_time work,
                         std::int64_t threads) {
  constexpr std::int64_t most_rows = 128, most_columns = 256, least_inner = 336;
  if (m > most_rows || n > most_columns || k < threads * std::max(m, n)) return 1;
  return std::clamp<std::int64_t>(k / least_inner, 1, threads_worth(work, threads));
}

// Answers whether there was memory for the private blocks.
template <class T>
bool multiply_by_inner_slices(std::int64_t parts, transpose transa, transpose transb, std::int64_t m,
                              std::int64_t n, std::int64_t k, T alpha, const T* a, std::int64_t lda,
                              const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {
  const std::int64_t block_size = m * n;
  const workspace<T> blocks((parts - 1) * block_size, 2048);
  if (core::refused(blocks.data(), routine_names[type_index<T>])) return false;

  affinity places;
  parallel_run(parts, places, [&](std::int64_t part) {
    const range inner = share(part, parts, k);
    const bool into_c = part == 0;
    core::gemm(transa, transb, m, n, inner.size(), alpha, at(transa, a, lda, 0, inner.begin), lda,
               at(transb, b, ldb, inner.begin, 0), ldb, into_c ? beta : T(0),
               into_c ? c : blocks.data() + (part - 1) * block_size, into_c ? ldc : m);
  });
  parallel_run(parts, places, [&](std::int64_t part) {
    const range columns = share(part, parts, n);
    for (std::int64_t j = columns.begin; j < columns.end; ++j) {
      T* const sum = blocks.data() + j * m;
      for (const T* block = sum + block_size; block < blocks.end(); block += block_size) {
        for (std::int64_t i = 0; i < m; ++i) sum[i] += block[i];
      }
      for (std::int64_t i = 0; i < m; ++i) c[i + j * ldc] += sum[i];
    }
  });
  return true;
}

// A product with a single column or row is one with a vector, C = op(A) b or C^T = op(B)^T a. False when that
// doesn't exist because the vector would have to be conjugated.
template <class T>
bool multiply_vector(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k,
                     T alpha, const T* a, std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c,
                     std::int64_t ldc) {
  const auto conjugates = [](transpose trans) { return is_complex<T> && trans == transpose::conjugate; };
  const bool plain_a = transa == transpose::no, plain_b = transb == transpose::no;
  if (conjugates(transb) || (n != 1 && conjugates(transa))) return false;
  if (n == 1) {
    gemv(transa, plain_a ? m : k, plain_a ? k : m, alpha, a, lda, b, plain_b ? 1 : ldb, beta, c,
         std::int64_t{1});
  } else {
    gemv(plain_b ? transpose::yes : transpose::no, plain_b ? k : n, plain_b ? n : k, alpha, b, ldb, a,
         plain_a ? lda : 1, beta, c, ldc);
  }
  return true;
}

}  // namespace

template <class T>
void gemm(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k, T alpha,
          const T* a, std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {
  if (m == 0 || n == 0) return;
  if ((m == 1 || n == 1) && k != 0 && !core::strict_reproducibility() &&
      multiply_vector(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc)) {
    return;
  }
  const work_time work = product_time<T>(m * n * k);
  if (is_worth_threads(work) && !core::strict_reproducibility()) {
    const std::int64_t slices = inner_parts(m, n, k, work, thread_budget());
    if (slices > 1 &&
        multiply_by_inner_slices(slices, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc)) {
      return;
    }
  }
  for_blocks_and_slices(m, n, k, work, [&](range rows, range columns, range inner) {
    core::gemm(transa, transb, rows.size(), columns.size(), inner.size(), alpha,
               at(transa, a, lda, rows.begin, inner.begin), lda,
               at(transb, b, ldb, inner.begin, columns.begin), ldb, inner.begin == 0 ? beta : T(1),
               c + rows.begin + columns.begin * ldc, ldc);
  });
}

namespace {

// Whether the core's generated code for small matrices serves a product better than threads would. Operands
// of up to 32 KiB fit its needs, and complex vectors of up to 32 elements.
template <class T>
bool fits_generated_code(std::int64_t m, std::int64_t n, std::int64_t k) {
  constexpr std::int64_t longest_vector = 32;
  if (is_complex<T> && m == 1 && std::max(n, k) > longest_vector) return false;
  if (is_complex<T> && n == 1 && k > longest_vector) return false;
  constexpr std::int64_t most_elements = 32768 / sizeof(T), most_work = 1048576 / sizeof(T);
  return std::max(n, k) * m <= most_elements && m * n * k <= most_work;
}

}  // namespace
}  // namespace ozr::blas

using namespace ozr::core;

#define OZR_EXPORT_GEMM(p, T)                                                                               \
  template decltype(ozr::blas::gemm<T>) ozr::blas::gemm<T>;                                                 \
  void ozr_blas_##p##gemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n,       \
                          const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,     \
                          const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                    \
    if (ozr::blas::is_small_product<T>(*m, *n, *k)) {                                                       \
      return ozr::core::core_ozr_blas_x##p##gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c,   \
                                                 ldc);                                                      \
    }                                                                                                       \
    /* Apart: a small product would save registers for it. */                                               \
    [=] [[gnu::noinline]] {                                                                                 \
      if (refuses(#p "gemm", option{transa, transpositions}, option{transb, transpositions}) ||             \
          refuses_product(#p "gemm", *transa, *transb, *m, *n, *k, *lda, *ldb, *ldc))                       \
        return;                                                                                             \
      ozr::blas::gemm<T>(ozr::parse_transpose<T>(*transa), ozr::parse_transpose<T>(*transb), *m, *n, *k,    \
                         *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                                         \
    }();                                                                                                    \
  }                                                                                                         \
  extern "C" decltype(ozr_blas_##p##gemm) core_ozr_blas_ozr_##p##gemm_jit;                                  \
  void ozr_blas_ozr_##p##gemm_direct_jit(const char* transa, const char* transb, const int64_t* m,          \
                                         const int64_t* n, const int64_t* k, const T* alpha, const T* a,    \
                                         const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, \
                                         T* c, const int64_t* ldc) {                                        \
    const bool small = ozr::blas::fits_generated_code<T>(*m, *n, *k);                                       \
    const auto multiply = small ? core_ozr_blas_ozr_##p##gemm_jit : ozr_blas_##p##gemm;                     \
    multiply(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                                 \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GEMM)
