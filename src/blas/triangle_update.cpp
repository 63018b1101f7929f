// Updates of one triangle of a square matrix: gemmt, syrk, herk, syr2k and her2k. The triangle is cut
// into blocks. One on the diagonal goes to a kernel of the routine's own; any other is an ordinary
// product, or two for the rank-2k updates. A small triangle with a long inner dimension is cut along that
// instead (split_k.h).

#include "common/core/blas.h"
#include "common/core/extents.h"
#include "ozr/blas.h"
#include "src/blas/drivers.h"
#include "src/blas/pieces.h"
#include "src/blas/split_k.h"

namespace ozr::blas {
namespace {

// `diagonal(first, order, block)` computes the block of rows and columns from `first` on, which starts at the
// address `block`.
template <class T, class Diagonal>
void run(const triangle_update<T>& update, const Diagonal& diagonal) {
  // k isn't tested along with n: with k = 0 the products are empty, but C still has to be scaled
  // by beta, so the blocks are visited all the same.
  const auto [kind, routine, uplo, n, k, beta, c, ldc, product_count, products] = update;
  if (n <= 0) return;
  // One triangle holds about half of the n * n elements, and each takes k steps per product: n =
  // 1000, k = 100 and two products make 500000 * 100 * 2 = 100000000. The division rounds down, so
  // n = 1 counts as no work, which only steers how the update is cut.
  const work_time work = product_time<T>(n * n / 2 * k * product_count);
  const std::int64_t threads = is_worth_threads(work) ? thread_budget() : 1;
  const std::int64_t sharing = threads_for_inner_dimension<T>(n, work, threads);
  // Cutting k changes the order in which the terms of an element are summed, and so the rounding,
  // hence the test for strict reproducibility. True from share_inner_dimension means that the
  // whole update is done. After false the blocks below apply beta and add the products from the
  // start, which is right only if C still holds its old values.
  if (sharing > 1 && core::kernel_version() == 2 && !core::strict_reproducibility() &&
      share_inner_dimension(update, sharing)) {
    return;
  }
  // Each call writes its own block of C and otherwise only reads the operands, so no block waits
  // for the result of another.
  for_triangle_blocks(uplo, n, work, [&](range rows, range columns) {
    T* const block = c + rows.begin + columns.begin * ldc;
    // Equal ranges mean a block on the diagonal, where only the uplo half may be written. A gemm
    // would fill the whole square and overwrite elements of the other triangle, which the caller
    // expects to keep.
    if (rows == columns) return diagonal(rows.begin, rows.size(), block);
    for (int i = 0; i < product_count; ++i) {
      const auto& [alpha, left, right] = products[i];
      // Only the first product applies beta; the second must add to what the first left. With beta
      // = 2, an old element 5 and contributions 3 and 4, the steps give 2 * 5 + 3 = 13 and 13 + 4
      // = 17. Scaling twice would give 30.
      core::gemm(left.trans, right.trans, rows.size(), columns.size(), k, alpha, left.at(rows.begin, 0),
                 left.ld, right.at(0, columns.begin), right.ld, i == 0 ? beta : T(1), block, ldc);
    }
  });
}

// The part of rank_k and rank_2k that differs between the symmetric and the Hermitian updates,
// passed to them as Kind. The names are looked up with type_index<T>, so they must stay in the
// order S, D, C, Z.
struct symmetric {
  static constexpr auto rank_k_kind = gemm_kernel_kind::syrk, rank_2k_kind = gemm_kernel_kind::syr2k;
  static constexpr const char* rank_k_names[] = {"SSYRK", "DSYRK", "CSYRK", "ZSYRK"};
  static constexpr const char* rank_2k_names[] = {"SSYR2K", "DSYR2K", "CSYR2K", "ZSYR2K"};
  static constexpr transpose flipped = transpose::yes;
  // The kernels are overloads, one per element type, and can't be passed on as a single function.
  // The wrapper leaves the choice to each call, by the types of the arguments.
  static void rank_k(auto... arguments) { core::syrk(arguments...); }
  static void rank_2k(auto... arguments) { core::syr2k(arguments...); }
  template <class T>
  static T mirrored(T alpha) {
    return alpha;
  }
};

struct hermitian {
  static constexpr auto rank_k_kind = gemm_kernel_kind::herk, rank_2k_kind = gemm_kernel_kind::her2k;
  // The first two entries keep the places of the real types, so that type_index<T> finds the
  // complex names at 2 and 3. The Hermitian routines are exported for complex types only.
  static constexpr const char* rank_k_names[] = {"", "", "CHERK", "ZHERK"};
  static constexpr const char* rank_2k_names[] = {"", "", "CHER2K", "ZHER2K"};
  static constexpr transpose flipped = transpose::conjugate;
  static void rank_k(auto... arguments) { core::herk(arguments...); }
  static void rank_2k(auto... arguments) { core::her2k(arguments...); }
  template <class T>
  static T mirrored(T alpha) {
    // The second product of her2k is the conjugate transpose of the first, which makes their sum
    // Hermitian. That needs the conjugate factor: 2 + 3i in the first product becomes 2 - 3i in
    // the second.
    return conjugate(alpha);
  }
};

// The letters of op(A) and of its transpose, which stands on the right.
template <class Kind>
std::pair<transpose, transpose> both_letters(transpose trans) {
  // Without a transpose the update is A times its flipped self, otherwise the flipped A times A.
  // Any value but no turns into the flipped letter of the Kind, so both letters always suit its
  // kernels.
  if (trans == transpose::no) return {transpose::no, Kind::flipped};
  return {Kind::flipped, transpose::no};
}

// S is the type of the scalars that are real in a Hermitian update.
template <class Kind, class T, class S>
void rank_k(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, S alpha, const T* a,
            std::int64_t lda, S beta, T* c, std::int64_t ldc) {
  const auto [op, other] = both_letters<Kind>(trans);
  // A small product goes to the kernel as one whole triangle and skips the planning in run.
  if (is_small_product<T>(n, n, k)) return Kind::rank_k(uplo, op, n, k, alpha, a, lda, beta, c, ldc);
  const factor<T> left{op, a, lda}, right{other, a, lda};
  // One product fills the first place of the array; the second is zeroed, with a null pointer, and
  // product_count = 1 keeps the loop in run away from it. For herk the real alpha and beta become
  // T here because gemm takes them so, while the diagonal kernel below gets them as S.
  run<T>({Kind::rank_k_kind,
          Kind::rank_k_names[type_index<T>],
          uplo,
          n,
          k,
          beta,
          c,
          ldc,
          1,
          {{{alpha, left, right}}}},
         [&](std::int64_t first, std::int64_t order, T* block) {
           // Only the rows of op(A) from `first` on matter for this block, over the full k. For
           // first = 64 that is a + 64 without a transpose, and a + 64 * lda with one.
           Kind::rank_k(uplo, op, order, k, alpha, left.at(first, 0), lda, beta, block, ldc);
         });
}

template <class Kind, class T, class S>
void rank_2k(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, T alpha, const T* a,
             std::int64_t lda, const T* b, std::int64_t ldb, S beta, T* c, std::int64_t ldc) {
  const auto [op, other] = both_letters<Kind>(trans);
  if (is_small_product<T>(n, n, k)) return Kind::rank_2k(uplo, op, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  const factor<T> left_a{op, a, lda}, left_b{op, b, ldb};
  // A and B change places in the second product, each keeping its own leading dimension. Both use
  // the same pair of letters, so the two products are mirror images of each other.
  const product<T> products[] = {{alpha, left_a, {other, b, ldb}},
                                 {Kind::mirrored(alpha), left_b, {other, a, lda}}};
  run<T>({Kind::rank_2k_kind,
          Kind::rank_2k_names[type_index<T>],
          uplo,
          n,
          k,
          beta,
          c,
          ldc,
          2,
          {products[0], products[1]}},
         [&](std::int64_t first, std::int64_t order, T* block) {
           // This kernel adds both products in one call, so it takes the plain alpha, does the
           // mirroring itself and applies beta once.
           Kind::rank_2k(uplo, op, order, k, alpha, left_a.at(first, 0), lda, left_b.at(first, 0), ldb, beta,
                         block, ldc);
         });
}

}  // namespace

template <class T>
void gemmt(triangle uplo, transpose transa, transpose transb, std::int64_t n, std::int64_t k, T alpha,
           const T* a, std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {
  const factor<T> left{transa, a, lda}, right{transb, b, ldb};
  constexpr const char* names[] = {"SGEMMT", "DGEMMT", "CGEMMT", "ZGEMMT"};
  run<T>(
      {gemm_kernel_kind::gemmt, names[type_index<T>], uplo, n, k, beta, c, ldc, 1, {{{alpha, left, right}}}},
      [&](std::int64_t first, std::int64_t order, T* block) {
        // The block starts at the same index in rows and columns, so the left factor moves down to
        // row `first` and the right one across to column `first`.
        core::gemmt(uplo, transa, transb, order, k, alpha, left.at(first, 0), lda, right.at(0, first), ldb,
                    beta, block, ldc);
      });
}

template <class T>
void syrk(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, T alpha, const T* a,
          std::int64_t lda, T beta, T* c, std::int64_t ldc) {
  rank_k<symmetric>(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
}

// Both scalars are real, as a complex one could give the diagonal of C an imaginary part and C
// would no longer be Hermitian.
template <class T>
void herk(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, real_of<T> alpha, const T* a,
          std::int64_t lda, real_of<T> beta, T* c, std::int64_t ldc) {
  rank_k<hermitian>(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
}

template <class T>
void syr2k(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, T alpha, const T* a,
           std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {
  rank_2k<symmetric>(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

// Here alpha may be complex, since on the diagonal a term and its conjugate add up to a real
// number, but beta scales C itself and must be real.
template <class T>
void her2k(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, T alpha, const T* a,
           std::int64_t lda, const T* b, std::int64_t ldb, real_of<T> beta, T* c, std::int64_t ldc) {
  rank_2k<hermitian>(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

}  // namespace ozr::blas

using namespace ozr::core;

// The numbers are the places of the arguments in the list, uplo being 1. The letters are checked
// first because the least lda and ldb depend on them: A is n by k but B is k by n, hence the
// swapped sizes. A refused call returns before C is touched.
#define OZR_EXPORT_GEMMT(p, T)                                                                               \
  template decltype(ozr::blas::gemmt<T>) ozr::blas::gemmt<T>;                                                \
  void ozr_blas_##p##gemmt(const char* uplo, const char* transa, const char* transb, const int64_t* n,       \
                           const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,     \
                           const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                    \
    if (refuses(#p "gemmt", option{uplo, triangles}, option{transa, transpositions},                         \
                option{transb, transpositions}) ||                                                           \
        refuses_extents(#p "gemmt", size_at(4, *n), size_at(5, *k),                                          \
                        leading_or_0_at(8, *lda, *transa, *n, *k),                                           \
                        leading_or_0_at(10, *ldb, *transb, *k, *n), leading_or_0_at(13, *ldc, *n)))          \
      return;                                                                                                \
    ozr::blas::gemmt<T>(ozr::parse_triangle(*uplo), ozr::parse_transpose<T>(*transa),                        \
                        ozr::parse_transpose<T>(*transb), *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc); \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GEMMT)

#define OZR_EXPORT_RANK_K(p, routine, known, T, S)                                                        \
  template decltype(ozr::blas::routine<T>) ozr::blas::routine<T>;                                         \
  void ozr_blas_##p##routine(const char* uplo, const char* trans, const int64_t* n, const int64_t* k,     \
                             const S* alpha, const T* a, const int64_t* lda, const S* beta, T* c,         \
                             const int64_t* ldc) {                                                        \
    if (refuses(#p #routine, option{uplo, triangles}, option{trans, known}) ||                            \
        refuses_update(#p #routine, *trans, *n, *k, *lda, *ldc))                                          \
      return;                                                                                             \
    ozr::blas::routine<T>(ozr::parse_triangle(*uplo), ozr::parse_transpose<T>(*trans), *n, *k, *alpha, a, \
                          *lda, *beta, c, *ldc);                                                          \
  }
#define OZR_EXPORT_RANK_2K(p, routine, known, T, S)                                                          \
  template decltype(ozr::blas::routine<T>) ozr::blas::routine<T>;                                            \
  void ozr_blas_##p##routine(const char* uplo, const char* trans, const int64_t* n, const int64_t* k,        \
                             const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                             const S* beta, T* c, const int64_t* ldc) {                                      \
    if (refuses(#p #routine, option{uplo, triangles}, option{trans, known}) ||                               \
        refuses_extents(#p #routine, size_at(3, *n), size_at(4, *k), leading_at(7, *lda, *trans, *n, *k),    \
                        leading_at(9, *ldb, *trans, *n, *k), leading_at(12, *ldc, *n)))                      \
      return;                                                                                                \
    ozr::blas::routine<T>(ozr::parse_triangle(*uplo), ozr::parse_transpose<T>(*trans), *n, *k, *alpha, a,    \
                          *lda, b, *ldb, *beta, c, *ldc);                                                    \
  }
#define OZR_EXPORT_SYMMETRIC(p, T)                                                            \
  OZR_EXPORT_RANK_K(p, syrk, ozr::is_complex<T> ? plain_or_transposed : transpositions, T, T) \
  OZR_EXPORT_RANK_2K(p, syr2k, ozr::is_complex<T> ? plain_or_transposed : transpositions, T, T)
#define OZR_EXPORT_HERMITIAN(p, T)                                  \
  OZR_EXPORT_RANK_K(p, herk, plain_or_conjugated, T, T::value_type) \
  OZR_EXPORT_RANK_2K(p, her2k, plain_or_conjugated, T, T::value_type)
OZR_FOR_ALL_TYPES(OZR_EXPORT_SYMMETRIC)
OZR_FOR_COMPLEX_TYPES(OZR_EXPORT_HERMITIAN)
