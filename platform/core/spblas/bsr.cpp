// Products and solves with block rows (BSR). Blocks are stored by rows when indices count from 0, else by
// columns, and so are dense operands. Triangles and diagonals are those of elements. Products add to an
// output that beta is applied to, unless they get a beta; solves find alpha applied.
#include "common/spblas/spblas_kernels.def"
#include "ozr/spblas.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {
namespace {

template <class T, class I>
struct bsr_matrix {
  static constexpr bool hot = false;
  static constexpr int64_t base = 0;

  bool by_rows;
  int64_t index_base;
  int64_t block;
  const T* values;
  const I* block_column;
  const I* row_start;
  const I* row_end;

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    const int64_t block_row = i / block, in_block = i % block;
    const T* row = values + (by_rows ? in_block * block : in_block);
    const int64_t first = row_start[0], step = by_rows ? 1 : block;
    for (int64_t p = row_start[block_row] - first; p < row_end[block_row] - first; ++p) {
      const int64_t column = (block_column[p] - index_base) * block;
      for (int64_t j = 0; j < block; ++j) visit(column + j, row[p * block * block + j * step]);
    }
  }
};

// What the letters of a name ask for; here some of them arrive as flags.
request request_of(bool zero_based, char operation, char type, char triangle, char diagonal) {
  const char letters[] = {zero_based ? '0' : '1', operation, type, triangle, diagonal,
                          zero_based ? 'c' : 'f'};
  return read(letters);
}

// Callers add the unit diagonal of symmetric and Hermitian matrices themselves.
request without_unit(request ask) {
  ask.unit = false;
  return ask;
}

// other_base is 1 when the indices count from the other base than the kernel's name says.
template <class T, class I>
[[gnu::noinline, gnu::noclone]] void bsr_mm(const request& ask, const I* m, const I* n, const I* block,
                                            const T* alpha, const T* values, const I* block_column,
                                            const I* row_start, const I* row_end, const T* b, const I* ldb,
                                            T beta, T* c, const I* ldc, const I* other_base) {
  const int64_t order = int64_t{*m} * *block;
  const bsr_matrix<T, I> matrix{
      ask.by_rows, ask.zero_based == (*other_base != 0), *block, values, block_column, row_start, row_end};
  multiply_matrix(product{ask, matrix, order, order, *alpha, b, *ldb, beta, c, *ldc}, {0, order}, {0, *n});
}

template <class T, class I>
[[gnu::noinline, gnu::noclone]] void bsr_sm(const request& ask, const I* m, const I* n, const I* block,
                                            const T* values, const I* block_column, const I* row_start,
                                            const I* row_end, T* c, const I* ldc, const I* other_base) {
  const bsr_matrix<T, I> matrix{
      ask.by_rows, ask.zero_based == (*other_base != 0), *block, values, block_column, row_start, row_end};
  solve(triangular_system{ask, matrix, int64_t{*m} * *block, c, *ldc}, {0, *n});
}

// Products with a vector, over a range of block rows.
template <class T, class I>
[[gnu::noinline, gnu::noclone]] void bsr_mv(const request& ask, const I* first, const I* last, const I* m,
                                            const I* block, const T* alpha, const T* values,
                                            const I* block_column, const I* row_start, const I* row_end,
                                            const T* x, T beta, T* y) {
  const int64_t order = int64_t{*m} * *block;
  const bsr_matrix<T, I> matrix{ask.by_rows,  !ask.zero_based, *block, values,
                                block_column, row_start,       row_end};
  multiply_vector(product{ask, matrix, order, order, *alpha, x, 1, beta, y, 1},
                  {int64_t{*first - 1} * *block, int64_t{*last} * *block});
}

}  // namespace
}  // namespace ozr_core::spblas

using namespace ozr_core::spblas;

#define OZR_BSR(T, I) const T *values, const I *block_column, const I *row_start, const I *row_end
#define OZR_MM_PARAMETERS(T, I)                                                                          \
  const I *m, const I *n, const I *block, const T *alpha, OZR_BSR(T, I), const T *b, const I *ldb, T *c, \
      const I *ldc, const I *other_base
#define OZR_MM_ARGUMENTS(T) \
  m, n, block, alpha, values, block_column, row_start, row_end, b, ldb, T(1), c, ldc, other_base
#define OZR_TRIANGLE (*lower ? 'l' : 'u')
#define OZR_DIAGONAL (*stored ? 'n' : 'u')

#define OZR_PRODUCTS(p, T, w, I, name, zero_based)                                                         \
  OZR_API void ozr_spblas_##w##name##p##bsrmmgen(const I* selector, OZR_MM_PARAMETERS(T, I)) {             \
    bsr_mm(request_of(zero_based, "tnc"[*selector], 'g', '_', '_'), OZR_MM_ARGUMENTS(T));                  \
  }                                                                                                        \
  OZR_API void ozr_spblas_##w##name##p##bsrmmtr(const I* plain, const I* lower, const I* stored,           \
                                                OZR_MM_PARAMETERS(T, I)) {                                 \
    bsr_mm(request_of(zero_based, *plain ? 'n' : 't', 't', OZR_TRIANGLE, OZR_DIAGONAL),                    \
           OZR_MM_ARGUMENTS(T));                                                                           \
  }                                                                                                        \
  OZR_API void ozr_spblas_##w##name##p##bsrmmsym(const I* conjugated, const I* lower, const I* stored,     \
                                                 OZR_MM_PARAMETERS(T, I)) {                                \
    bsr_mm(without_unit(request_of(zero_based, *conjugated ? 'c' : 'n', 's', OZR_TRIANGLE, OZR_DIAGONAL)), \
           OZR_MM_ARGUMENTS(T));                                                                           \
  }                                                                                                        \
  OZR_API void ozr_spblas_##w##name##p##bsrmmskew(const I* lower, OZR_MM_PARAMETERS(T, I)) {               \
    bsr_mm(request_of(zero_based, 'n', 'a', OZR_TRIANGLE, '_'), OZR_MM_ARGUMENTS(T));                      \
  }                                                                                                        \
  OZR_API void ozr_spblas_##w##name##p##bsrmmdiag(const I* stored, OZR_MM_PARAMETERS(T, I)) {              \
    bsr_mm(request_of(zero_based, 'n', 'd', '_', OZR_DIAGONAL), OZR_MM_ARGUMENTS(T));                      \
  }
#define OZR_HERMITIAN(p, T, w, I, name, zero_based)                                                        \
  OZR_API void ozr_spblas_##w##name##p##bsrmmher(const I* transposed, const I* lower, const I* stored,     \
                                                 OZR_MM_PARAMETERS(T, I)) {                                \
    bsr_mm(without_unit(request_of(zero_based, *transposed ? 't' : 'n', 'h', OZR_TRIANGLE, OZR_DIAGONAL)), \
           OZR_MM_ARGUMENTS(T));                                                                           \
  }

#define OZR_GEMV(p, T, w, I, letters)                                                                        \
  OZR_API void ozr_spblas_##w##p##bsr##letters##__gemvout_par(const I* first, const I* last, const I* m,     \
                                                              const I* block, const T* alpha, OZR_BSR(T, I), \
                                                              const T* x, const T* beta, T* y) {             \
    bsr_mv(read(#letters), first, last, m, block, alpha, values, block_column, row_start, row_end, x, *beta, \
           y);                                                                                               \
  }
#define OZR_MV(p, T, w, I, letters)                                                                         \
  OZR_API void ozr_spblas_##w##p##bsr##letters##__mvout_par(const I* first, const I* last, const I* m,      \
                                                            const I* block, const T* alpha, OZR_BSR(T, I),  \
                                                            const T* x, T* y) {                             \
    bsr_mv(read(#letters), first, last, m, block, alpha, values, block_column, row_start, row_end, x, T(1), \
           y);                                                                                              \
  }

// The bsc kernels read the arrays as the transpose, and their triangle is that of the transpose.
#define OZR_SOLVES(p, T, w, I, name, zero_based)                                                             \
  OZR_API void ozr_spblas_##w##p##bsr##name##_gauss(const I* lower, const I* stored, const I* m, const I* n, \
                                                    const I* block, OZR_BSR(T, I), T* c, const I* ldc,       \
                                                    const I* other_base) {                                   \
    bsr_sm(request_of(zero_based, 'n', 't', OZR_TRIANGLE, OZR_DIAGONAL), m, n, block, values, block_column,  \
           row_start, row_end, c, ldc, other_base);                                                          \
  }                                                                                                          \
  OZR_API void ozr_spblas_##w##p##bsc##name##_gauss(const I* lower, const I* stored, const I* m, const I* n, \
                                                    const I* block, OZR_BSR(T, I), T* c, const I* ldc,       \
                                                    const I* other_base) {                                   \
    bsr_sm(request_of(zero_based, 't', 't', *lower ? 'u' : 'l', OZR_DIAGONAL), m, n, block, values,          \
           block_column, row_start, row_end, c, ldc, other_base);                                            \
  }                                                                                                          \
  OZR_API void ozr_spblas_##w##p##bsr##name##_invdiag(const I* m, const I* n, const I* block, OZR_BSR(T, I), \
                                                      T* c, const I* ldc, const I* other_base) {             \
    bsr_sm(request_of(zero_based, 'n', 'd', '_', 'n'), m, n, block, values, block_column, row_start,         \
           row_end, c, ldc, other_base);                                                                     \
  }

#define OZR_DEFINE(p, T, w, I)             \
  OZR_PRODUCTS(p, T, w, I, , false)        \
  OZR_PRODUCTS(p, T, w, I, cspblas_, true) \
  OZR_GEMV(p, T, w, I, 1ng__f)             \
  OZR_GEMV(p, T, w, I, 0ng__c)             \
  OZR_MV(p, T, w, I, 1nslnf)               \
  OZR_MV(p, T, w, I, 1nsunf)               \
  OZR_MV(p, T, w, I, 0nslnc)               \
  OZR_MV(p, T, w, I, 0nsunc)               \
  OZR_SOLVES(p, T, w, I, , false)          \
  OZR_SOLVES(p, T, w, I, _cspblas, true)   \
  OZR_IF_COMPLEX_##p(OZR_HERMITIAN(p, T, w, I, , false) OZR_HERMITIAN(p, T, w, I, cspblas_, true))

extern "C" {
OZR_FOR_ALL_WIDTHS(OZR_DEFINE)
}
