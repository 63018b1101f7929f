// Sparse products of two sparse matrices that are given as plain arrays, in one step or in stages.
#include "src/sparse/spmm.h"

namespace ozr::sparse {

// Forms the rows of a in parts, which run_two_pass hands to the lambda together with the place for
// their result. Every return before hand_out leaves that step out, so it is reached only with a
// complete result.
template <class T, class I>
status multiply(const result_request& request, const operand<T, I>& a, const operand<T, I>& b,
                result_part formed, std::int64_t base, I** row_start, I** col_index, T** values) {
  result_arrays<I, T> arrays(request, row_start, col_index, values);
  const std::int64_t parts = result_parts(a.lines, longest_product<T>(a.total(), b));
  // Each part has marks of its own, as wide as b.
  const result_marks<I> marks(parts, b.width);
  // A full product skips nothing and asks for size 0. That must still count as obtained, or the
  // test below would end every full product with no_memory.
  const skipped_entries<I> skipped(parts, formed == result_part::all ? 0 : b.lines);
  if (!marks || !skipped) return status::no_memory;
  const status done = run_two_pass(request, parts, a.lines, base, a.entry_size, arrays,
                                   [&](std::int64_t part, const range& rows, sparse_result<T, I> c) {
                                     // c is a copy for this call, so parts can set their fields
                                     // without disturbing each other.
                                     c.marks = marks.of_part(part);
                                     if (formed == result_part::upper_triangle)
                                       c.skipped = skipped.of_part(part, c.pass);
                                     core::run(sparse_product<T, I>{a, b, c}, rows.begin, rows.end);
                                   });
  if (done == status::success) arrays.hand_out();
  return done;
}
// The template's body is in this file, so other files can link only to the types instantiated
// here.
#define OZR_INSTANTIATE(p, T, w, I)                                                                        \
  template status multiply(const result_request&, const operand<T, I>&, const operand<T, I>&, result_part, \
                           std::int64_t, I**, I**, T**);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE)

}  // namespace ozr::sparse

// CSR is taken as BSR with blocks of 1 by 1, where both layouts are the same, hence 0, 0, 1. The
// width of a and the number of lines of b aren't among the arguments and are given as 0. multiply
// itself reads b.lines only for an upper triangle, which isn't asked for here. *jc is read before
// anything is formed, so the caller must have set it, to null if there is no array yet.
#define OZR_EXPORT(p, T, w, I)                                                                               \
  int ozr_sparse_##p##_csr__g_n_spmm_##w(I m, I n, I a_base, const T* a, const I* ja, const I* ia,           \
                                         const I* ia_end, I b_base, const T* b, const I* jb, const I* ib,    \
                                         const I* ib_end, I c_base, T** c, I** jc, I** ic, int32_t stage) {  \
    return ozr_sparse_##p##_bsr__g_n_spmm_##w(m, n, a_base, a, ja, ia, ia_end, b_base, b, jb, ib, ib_end,    \
                                              c_base, c, jc, ic, stage, 0, 0, 1);                            \
  }                                                                                                          \
  int ozr_sparse_##p##_bsr__g_n_spmm_##w(I m, I n, I a_base, const T* a, const I* ja, const I* ia,           \
                                         const I* ia_end, I b_base, const T* b, const I* jb, const I* ib,    \
                                         const I* ib_end, I c_base, T** c, I** jc, I** ic, int32_t stage,    \
                                         I a_layout, I b_layout, I block_size) {                             \
    using namespace ozr::sparse;                                                                             \
    return static_cast<int>(multiply<T, I>(                                                                  \
        decode_stage(stage, *jc != nullptr), {m, 0, a_base, a, ja, ia, ia_end, block_size, a_layout != 0},   \
        {0, n, b_base, b, jb, ib, ib_end, block_size, b_layout != 0}, result_part::all, c_base, ic, jc, c)); \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
