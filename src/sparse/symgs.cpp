// symgs and symgs_mv. A plan's function comes first; without one a single thread takes the matrix as it is
// stored, and all of them compute a long product.
#include "src/sparse/symgs.h"

#include "common/workspace.h"
#include "src/sparse/call.h"
#include "src/sparse/products.h"
#include "src/sparse/row_loop.h"
#include "src/spblas/dense_lines.h"

namespace ozr::sparse {

template <class T, class I>
void step_by_rows(const operand<T, I>& a, const interpretation& read, const gauss_seidel_step<T>& step,
                  T* rest, const I* diagonal) {
  // The sweep works on x in place, so alpha has to be applied before it. The length is the width
  // and not the number of lines, since a matrix may have more columns than rows and its rows read
  // those elements of x too.
  spblas::scale(spblas::vector_lines(step.x, a.width), step.alpha);
  core::run(symmetric_sweep<T, I>{a, read, step.b, step.x, rest, diagonal}, 0, a.lines);
  if (!step.y) return;
  // Runs after the sweep, so y gets the product with the new x. With beta = 0 the old contents of
  // y don't count.
  const dense_product<T, I> product{
      .a = a, .how = read, .alpha = T(1), .in = step.x, .beta = T(0), .out = step.y};
  // The next step of this thread writes x again.
  const bool is_shared = is_worth_threads(element_time<T>(a) - take_back_time<T>(a.width));
  // Either way all lines are computed. Threads are used only if the product is still long enough
  // after the time for getting x back is taken off.
  is_shared ? multiply(product) : core::run(product, 0, a.lines);
}
#define OZR_INSTANTIATE(p, T, w, I)                                                                        \
  template void step_by_rows(const operand<T, I>&, const interpretation&, const gauss_seidel_step<T>&, T*, \
                             const I*);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE)

namespace {

template <class T, class I>
status step_stored(const handle<I>& matrix, descriptor how, const gauss_seidel_step<T>& step) {
  // A symmetric matrix that is stored whole needs no mirror.
  if (is_symmetric(how.type) && how.fill == fill_mode::full && how.diagonal == diagonal_kind::stored) {
    // As a general matrix it also makes `mirrored` false below, so no extra vector is allocated.
    how.type = matrix_type::general;
  }
  const bool mirrored = is_symmetric(how.type);
  // The sweep solves row i for x[i], so there can't be more rows than columns. A mirrored entry
  // (i, j) stands for (j, i) as well, which needs a square matrix.
  if (matrix.rows > matrix.columns || (mirrored && matrix.rows != matrix.columns)) return status::invalid;
  const operand<T, I> a(matrix.format, *matrix.storage);
  if (a.is_pattern()) return status::unsupported;
  workspace<T> rest;
  // Memory is requested only where entries are mirrored; otherwise step_by_rows gets an empty
  // workspace's pointer.
  if (mirrored && !(rest = workspace<T>(a.lines))) return status::no_memory;
  step_by_rows(a, read_lines(matrix.format, operation::plain, how), step, rest.data());
  return status::success;
}

// Serves both entry points: Output is empty for symgs and holds the one vector y for symgs_mv.
template <class T, class I, class... Output>
status symgs(operation op, const handle<I>* matrix, const descriptor& how, T alpha, const T* b, T* x,
             Output*... y) {
  if (op != operation::plain) return status::unsupported;
  const status checked = check_call<T>(matrix, op, how, b, x, y...);
  // The null case is excluded first because the matrix itself may be the null argument, and its
  // format is read here. Any other failed check gives way to the unsupported format.
  if (checked != status::null_argument && matrix->format != storage_format::csr) return status::unsupported;
  if (checked != status::success) return checked;
  constexpr bool multiplies = sizeof...(Output) > 0;
  const auto function = multiplies ? &plan_node<I>::mv_callback : &plan_node<I>::callback;
  // Without an output, y keeps its default of null, which makes step_by_rows stop after the sweep.
  const gauss_seidel_step<T> step = {alpha, b, x, y...};
  const plan_node<I>* const plan = find_plan(matrix->plans[symgs_plans], op, how, {}, function);
  // The plan keeps its function under a general pointer type. The cast must restore the exact type
  // with which it was stored, so a function put into either field has to be a prepared_step of the
  // same T and I.
  return plan ? reinterpret_cast<prepared_step<T, I>*>(plan->*function)(*matrix, *plan, step)
              : step_stored(*matrix, how, step);
}

}  // namespace
}  // namespace ozr::sparse

// The two entries differ only in the trailing y, and its presence alone selects the product and
// the plan's other callback.
#define OZR_EXPORT(p, T, w, I)                                                                            \
  int ozr_sparse_##p##_symgs_##w(int32_t op, const ozr_sparse_matrix_##w* matrix,                         \
                                 ozr_sparse_descriptor descriptor, T alpha, const T* b, T* x) {           \
    using namespace ozr::sparse;                                                                          \
    return static_cast<int>(symgs<T, I>(ozr::operation{op}, matrix, decode(descriptor), alpha, b, x));    \
  }                                                                                                       \
  int ozr_sparse_##p##_symgs_mv_##w(int32_t op, const ozr_sparse_matrix_##w* matrix,                      \
                                    ozr_sparse_descriptor descriptor, T alpha, const T* b, T* x, T* y) {  \
    using namespace ozr::sparse;                                                                          \
    return static_cast<int>(symgs<T, I>(ozr::operation{op}, matrix, decode(descriptor), alpha, b, x, y)); \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
