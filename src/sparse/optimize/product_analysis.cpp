// Prepares announced products. Each storage that they need is made once; the plan gets the function that
// works on it. Plans without one are passed over, and their calls work on the matrix as it is.
#include "common/element.h"
#include "platform/os/output.h"
#include "src/sparse/call.h"
#include "src/sparse/optimize/entry_points.h"
#include "src/sparse/optimize/packed_copies.h"
#include "src/sparse/optimize/worth.h"
#include "src/sparse/storage.h"
#include "src/sparse/transpose.h"
#include "src/sparse/triangle.h"
#include "src/sparse/width_rules.h"

namespace ozr::sparse {
namespace {

// The storage whose lines give the rows of op(A), and how to read them.
template <class T, class I>
dense_product<T, I> with_prepared_operand(const handle<I>& matrix, const plan_node<I>& plan,
                                          dense_product<T, I> product) {
  const descriptor& how = plan.how;
  const bool transposed = plan.op != operation::plain;
  const bool mirrored = is_symmetric(how.type);
  const storage<I>* const from = mirrored     ? triangle_of(matrix, how.fill)
                                 : transposed ? matrix.transposed_storage
                                              : matrix.storage;
  if (!from) return product;
  const bool conjugated = is_complex<T> && plan.op == operation::conj_transposed;
  product.a = operand<T, I>(matrix.format, *from, conjugated ? from->conj_values : from->values);
  // Copies of a triangle hold the whole matrix. A transposed matrix has its triangle on the other side. The
  // diagonal is that of the call: plans for block types serve both kinds.
  const bool lower = (how.fill == fill_mode::lower) != transposed;
  product.how =
      mirrored ? interpretation{} : interpretation{operation::plain, how.type, lower, product.how.unit};
  return product;
}

template <class T, class I>
status multiply_prepared(const handle<I>& matrix, const plan_node<I>& plan,
                         const dense_product<T, I>& product) {
  const dense_product<T, I> whole = with_prepared_operand(matrix, plan, product);
  if (!whole.a.row_start || whole.a.is_pattern()) return status::failed;
  multiply(whole);
  return status::success;
}

// For calls that are too few for more.
template <class T, class I>
status multiply_stored(const handle<I>& matrix, const plan_node<I>&, const dense_product<T, I>& product) {
  dense_product<T, I> whole = product;
  whole.a = operand<T, I>(matrix.format, *matrix.storage);
  multiply(whole);
  return status::success;
}

enum class preparation {
  unsupported,
  none,  // the matrix serves such calls as it is
  lines,
  triangle
};

template <class I>
preparation preparation_for(const handle<I>& matrix, plan_list list, const plan_node<I>& plan) {
  using enum matrix_type;
  using rules = width_rules<I>;
  const bool is_bsr = matrix.format == storage_format::bsr, is_mm = list == mm_plans;
  const bool has_gaps = !matrix.storage->three_array;
  const matrix_type type = plan.how.type;
  const bool is_stored = plan.how.diagonal == diagonal_kind::stored;
  const bool refuses_gaps = has_gaps && (rules::refuses_four_array_hints || (!is_bsr && !is_mm));
  if (type == general) {
    // The transposed storage has no gaps.
    const bool refused = has_gaps && plan.op == operation::plain && (!is_mm || refuses_gaps);
    return refused ? preparation::unsupported : preparation::lines;
  }
  if (type == symmetric && is_stored && plan.op != operation::conj_transposed) {
    return refuses_gaps || (!is_mm && has_odd_blocks(matrix)) ? preparation::unsupported
                                                              : preparation::triangle;
  }
  if (is_mm && !is_bsr) {
    return is_block_type(type) && rules::refuses_block_type_mm_hints ? preparation::unsupported
                                                                     : preparation::none;
  }
  if (is_mm || !is_bsr || (has_gaps && plan.op == operation::plain)) return preparation::unsupported;
  if (type == block_triangular) return preparation::lines;
  if (type != triangular) return preparation::unsupported;
  return is_stored && plan.op != operation::conj_transposed ? preparation::lines : preparation::none;
}

// Whether the calls of a plan are worth a copy that threads can share out. Without one a single thread scatters the
// entries into the output.
template <class T, class I>
bool is_worth_threads_copy(const handle<I>& matrix, const plan_node<I>& plan, double scattering,
                           double copying) {
  const work_time walk = element_time<T>(row_view<I>(matrix));
  const double columns = 1 + static_cast<double>(plan.dense_columns / 4);
  return pays(plan.expected_calls, scattering * columns * walk, shared_time(columns * walk), copying * walk);
}

// What an earlier analysis has chosen for the same announcement. Only values have changed since.
template <class T, class I>
prepared_product<T, I>* function_of(const plan_node<I>& plan) {
  return reinterpret_cast<prepared_product<T, I>*>(plan.callback);
}

template <class T, class I>
status prepare_lines(handle<I>& matrix, plan_list list, plan_node<I>& plan) {
  const bool transposed = plan.op != operation::plain;
  const bool may_pack = matrix.format == storage_format::csr && list != mm_plans &&
                        plan.how.type == matrix_type::general && matrix.memory == memory_hint::copies;
  bool stays_stored = false;
  if (transposed && plan.how.type == matrix_type::general) {
    const operand<T, I> stored(matrix.format, *matrix.storage);
    if (stored.is_pattern()) return status::failed;
    if (function_of<T>(plan) == multiply_stored<T, I>) return status::success;
    constexpr int transposing = 9;  // in walks over the entries
    stays_stored = !is_worth_threads_copy<T>(matrix, plan, 1, transposing);
    // One thread gains by a copy for vectors alone.
    if (stays_stored && !(may_pack && stored.contiguous &&
                          suits_transposed_copies<T, I>(stored, plan.expected_calls,
                                                        transposing * element_time<T>(stored)))) {
      set_function(plan, multiply_stored<T, I>);
      return status::success;
    }
  }
  if (transposed) {
    const status made = ensure_transposed(matrix, plan.op);
    if (made != status::success) {
      plan.drop_functions();
      return made;
    }
  }
  const operand<T, I> rows = with_prepared_operand(matrix, plan, dense_product<T, I>{}).a;
  if (!rows.row_start || rows.is_pattern()) return status::failed;
  prepared_product<T, I>* function = may_pack ? function_of<T>(plan) : nullptr;
  status packed = status::success;
  if (may_pack) {
    packed = pack(transposed ? *matrix.transposed_storage : *matrix.storage, rows,
                  is_complex<T> && plan.op == operation::conj_transposed, plan.expected_calls,
                  stays_stored ? element_time<T>(row_view<I>(matrix)) : work_time::max(), list == mv_plans,
                  function);
    // The first time a plan does without its copy. Whoever asks again learns why there is none.
    if (!plan.callback) packed = status::success;
  }
  if (!function) function = stays_stored ? multiply_stored<T, I> : multiply_prepared<T, I>;
  set_function(plan, function);
  return packed;
}

template <class T, class I>
status prepare_triangle(handle<I>& matrix, plan_node<I>& plan) {
  if (operand<T, I>(matrix.format, *matrix.storage).is_pattern()) return status::failed;
  plan.drop_functions();  // a copy that can't be renewed has old values

  constexpr double mirroring = 1.1, completing = 15;  // in walks over the entries
  if (!is_worth_threads_copy<T>(matrix, plan, mirroring, completing)) {
    set_function(plan, multiply_stored<T, I>);
    return status::success;
  }
  const status made = ensure_triangle(matrix, plan.how.fill);
  if (made != status::success) return made;
  set_function(plan, multiply_prepared<T, I>);
  return status::success;
}

template <class I>
status analyse(handle<I>* matrix, plan_node<I>* plan, plan_list list) {
  if (!matrix || !plan) return status::null_argument;
  if (!matrix->storage) return status::failed;
  return with_value_type(matrix->elements, status::unsupported, [&]<class T>() {
    switch (preparation_for(*matrix, list, *plan)) {
      case preparation::lines:
        os::flush_standard_output();
        return prepare_lines<T>(*matrix, list, *plan);
      case preparation::triangle:
        os::flush_standard_output();
        return prepare_triangle<T>(*matrix, *plan);
      case preparation::none:
        return status::success;
      case preparation::unsupported:
        break;
    }
    return status::unsupported;
  });
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(format, routine, w, I)                                                      \
  int ozr_sparse_optimize_##format##_##routine##_##w(ozr::sparse::handle<I>* matrix,           \
                                                     ozr::sparse::plan_node<I>* plan) {        \
    return static_cast<int>(ozr::sparse::analyse(matrix, plan, ozr::sparse::routine##_plans)); \
  }
#define OZR_EXPORTS(w, I)   \
  OZR_EXPORT(csr, mv, w, I) \
  OZR_EXPORT(csr, dotmv, w, I) OZR_EXPORT(csr, mm, w, I) OZR_EXPORT(bsr, mv, w, I) OZR_EXPORT(bsr, mm, w, I)
OZR_FOR_BOTH_WIDTHS(OZR_EXPORTS)
