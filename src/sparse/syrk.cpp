// Products of a sparse matrix and its transpose, A A' or A' A, with a sparse result. Both matrices come as
// plain arrays; the upper triangle of the result is formed.
#include "src/sparse/spmm.h"

namespace ozr::sparse {
namespace {

// Every stage but the two known ones makes the whole product.
constexpr result_request decode(std::int32_t stage) {
  const bool fills = stage != OZR_SPARSE_COUNT;
  return {.row_starts = stage != OZR_SPARSE_FINISH, .columns = fills, .values = fills};
}

template <class T, class I>
status multiply(std::int32_t stage, operation op, const operand<T, I>& a, const operand<T, I>& transposed,
                std::int64_t base, I** row_start, I** col_index, T** values) {
  *col_index = nullptr;  // callers needn't set what a stage only writes
  *values = nullptr;
  const bool plain = op == operation::plain;
  return multiply(decode(stage), plain ? a : transposed, plain ? transposed : a, result_part::upper_triangle,
                  base, row_start, col_index, values);
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(p, T, w, I)                                                                               \
  int ozr_sparse_##p##_csr__g_n_syrk_##w(int32_t stage, int32_t op, I rows, I columns, int32_t a_base,       \
                                         const T* a, const I* ja, const I* ia, const I* ia_end,              \
                                         int32_t t_base, const T* t, const I* jt, const I* it,               \
                                         const I* it_end, int32_t c_base, T** c, I** jc, I** ic) {           \
    return ozr_sparse_##p##_bsr__g_n_syrk_##w(stage, op, rows, columns, a_base, a, ja, ia, ia_end, t_base,   \
                                              t, jt, it, it_end, c_base, c, jc, ic, 0, 1);                   \
  }                                                                                                          \
  int ozr_sparse_##p##_bsr__g_n_syrk_##w(                                                                    \
      int32_t stage, int32_t op, I rows, I columns, int32_t a_base, const T* a, const I* ja, const I* ia,    \
      const I* ia_end, int32_t t_base, const T* t, const I* jt, const I* it, const I* it_end,                \
      int32_t c_base, T** c, I** jc, I** ic, I layout, I block_size) {                                       \
    using namespace ozr::sparse;                                                                             \
    if (layout != 0 && layout != 1) return OZR_SPARSE_INVALID;                                               \
    return static_cast<int>(multiply<T, I>(                                                                  \
        stage, ozr::operation{op}, {rows, columns, a_base != 0, a, ja, ia, ia_end, block_size, layout != 0}, \
        {columns, rows, t_base != 0, t, jt, it, it_end, block_size, layout != 0}, c_base != 0, ic, jc, c));  \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
