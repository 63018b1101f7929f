// Tells the LU smoother where each block row of a BSR matrix has its diagonal, so that no step looks at blocks
// that it doesn't need. The values are read where they are.
#include "src/sparse/call.h"
#include "src/sparse/diagonal.h"
#include "src/sparse/optimize/entry_points.h"
#include "src/sparse/solves.h"
#include "src/sparse/storage.h"

namespace ozr::sparse {
namespace {

// Steps take matrices that count from 0, as the positions do.
template <class T, class I>
void take_triangles(const handle<I>& matrix, smoother_solve<T, I>& solve) {
  const diagonal_record<I>& diagonal = *matrix.storage->diagonal;
  solve.lower.row_end = diagonal.lower_end;
  solve.upper.row_start = diagonal.upper_start;
}

template <class I>
status analyse(handle<I>* matrix, plan_node<I>* plan) {
  if (!matrix || !plan) return status::null_argument;
  if (plan->op != operation::plain || plan->how.type != matrix_type::general ||
      matrix->format != storage_format::bsr) {
    return status::unsupported;
  }
  if (!matrix->storage) return status::failed;
  plan->drop_functions();
  return with_value_type(matrix->elements, status::unsupported, [&]<class T>() {
    if (operand<T, I>(matrix->format, *matrix->storage).is_pattern()) return status::failed;
    constexpr descriptor positions = {matrix_type::block_diagonal, fill_mode::full, diagonal_kind::unit};
    const status found = ensure_diagonal(*matrix, *matrix->storage, positions);
    if (found == status::success) set_function(*plan, take_triangles<T, I>);
    return found;
  });
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(w, I)                                                         \
  int ozr_sparse_optimize_bsr_lu_smoother_##w(ozr::sparse::handle<I>* matrix,    \
                                              ozr::sparse::plan_node<I>* plan) { \
    return static_cast<int>(ozr::sparse::analyse(matrix, plan));                 \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT)
