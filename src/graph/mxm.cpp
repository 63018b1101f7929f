// The matrix product's front door: which semiring, and which of two methods.

#include "src/graph/matrix_product.h"

namespace ozr::graph {
namespace {

namespace kernels = core::graph;

// A semiring's kernels for both methods; there may be none at a mask.
struct matrix_semiring {
  // Used without a mask and with a dense one.
  gustavson_kernels by_rows;
  // Used with a sparse mask. Null makes multiply() refuse such masks.
  const dot_kernels* at_mask;
};

// The empty braces leave all four aliased pointers null, so only the general masked kernel exists
// for fp32.
constexpr dot_kernels dots_fp32 = {type_code::fp32, &kernels::mxm_dot_fallback_phase2_plus_times_fp32, {}};
// The aliased kernels are indexed by values that are read: [0][1] reads the mask's values but not
// the matrices'. The tables by rows below count the other way, by values that are ignored.
constexpr dot_kernels dots_int32 = {type_code::int32,
                                    &kernels::mxm_dot_fallback_phase2_plus_times_i32,
                                    {{&kernels::mxm_dot_aliased_phase2_plus_times_i32_nomatval_nomaskval,
                                      &kernels::mxm_dot_aliased_phase2_plus_times_i32_nomatval},
                                     {&kernels::mxm_dot_aliased_phase2_plus_times_i32_nomaskval,
                                      &kernels::mxm_dot_aliased_phase2_plus_times_i32}}};
constexpr dot_kernels dots_int64 = {type_code::int64,
                                    &kernels::mxm_dot_fallback_phase2_plus_times_i64,
                                    {{&kernels::mxm_dot_aliased_phase2_plus_times_i64_nomatval_nomaskval,
                                      &kernels::mxm_dot_aliased_phase2_plus_times_i64_nomatval},
                                     {&kernels::mxm_dot_aliased_phase2_plus_times_i64_nomaskval,
                                      &kernels::mxm_dot_aliased_phase2_plus_times_i64}}};

// Indexed by left ignored, then right ignored. Ignoring the right values gives [0][1], plus_first;
// ignoring the left ones gives [1][0], plus_second. There is no fp32 kernel that ignores both.
constexpr matrix_semiring plus_times_fp32 = {
    {type_code::fp32,
     {{&kernels::mxm_gus_phase2_plus_times_fp32, &kernels::mxm_gus_phase2_plus_first_fp32},
      {&kernels::mxm_gus_phase2_plus_second_fp32, nullptr}}},
    &dots_fp32};
// Only [0][0] is filled by rows, the other three being null. Kernels that go without matrix
// values, as the pair semiring asks, are found only among the aliased dot kernels.
constexpr matrix_semiring plus_times_int32 = {{type_code::int32, {{&kernels::mxm_gus_phase2_plus_times_i32}}},
                                              &dots_int32};
constexpr matrix_semiring plus_times_int64 = {{type_code::int64, {{&kernels::mxm_gus_phase2_plus_times_i64}}},
                                              &dots_int64};
// Pair reads no values, so the same kernel serves whether both operands' values are ignored or
// neither's. The mixed cases are null, which a descriptor that ignores just one operand's values
// would select.
constexpr matrix_semiring any_times_bl = {
    {type_code::boolean,
     {{&kernels::mxm_gus_phase2_any_pair_bl, nullptr}, {nullptr, &kernels::mxm_gus_phase2_any_pair_bl}}},
    nullptr};

// The underlying type is fixed, so a caller's integer can be cast to this type even if it names no
// method. multiply() has to test for that.
enum class method : std::int32_t {
  automatic = OZR_GRAPH_AUTOMATIC,
  masked_dot = OZR_GRAPH_MASKED_DOT,
  gustavson = OZR_GRAPH_GUSTAVSON
};

// A 3 by 4 mask is dense with 12 entries and sparse with 11. The test for zero keeps an empty
// mask, where 0 == 0 * 0, from counting as dense.
bool is_dense(const matrix& mask) { return mask.entries != 0 && mask.entries == mask.rows * mask.columns; }

// A dense mask is applied by its values, which have the type of A's.
bool fits_dense_mask(const matrix_product& product, matrix& mask) {
  // A structural mask goes by places and not by values, which this way of applying it can't
  // honour.
  if (product.how.structural_mask) return false;
  matrix& a = product.a.of;
  const compressed_form places = rows(mask);
  // The first side of A that has arrays decides, rows before columns.
  for (const compressed_form& form : {rows(a), columns(a)}) {
    if (form.has_arrays()) return places.came_with_values() && places.values.type() == form.values.type();
  }
  // With no arrays on either side there is no type to compare, so the mask isn't refused on this
  // ground.
  return true;
}

// Chooses the method by the mask: none or a dense one goes row by row, a sparse one goes to dot
// products. An explicit method never changes that choice; it is refused if it contradicts it.
status multiply(const matrix_semiring& semiring, const matrix_product& product, matrix* mask, method how) {
  if (!is_known(product.stage)) return status::unsupported;
  if (how != method::automatic && how != method::masked_dot && how != method::gustavson) {
    return status::unsupported;
  }
  if (!mask) {
    if (how == method::masked_dot) return status::unsupported;
    return multiply_rows(semiring.by_rows, product, nullptr);
  }
  // Comes before the test for density, which would take a mask without entries for a sparse one.
  if (mask->entries == 0 || mask->rows == 0 || mask->columns == 0) return status::unsupported;
  if (!is_dense(*mask)) {
    if (how == method::gustavson || !semiring.at_mask) return status::unsupported;
    return multiply_at_mask(*semiring.at_mask, product, mask);
  }
  if (how == method::masked_dot || !fits_dense_mask(product, *mask)) return status::unsupported;
  return multiply_rows(semiring.by_rows, product, mask);
}

// Semirings that don't read all values run on the kernels of those that do.
status multiply(std::int32_t code, matrix* c, matrix* mask, std::int32_t accumulator, matrix* a, matrix* b,
                const descriptor* from, request stage, method how) {
  // Must come before the handles are turned into references in run. The mask may be null, which
  // means that there is none.
  if (!c || !a || !b) return status::null_handle;
  if (accumulator != OZR_GRAPH_REPLACE) return status::unsupported;
  product_options options(from);
  // The flags have to be set before the product is built, because its constructor copies them into
  // the operands. With |= a descriptor that already ignores values keeps its say. For
  // PLUS_FIRST_FP32 the right values become ignored, which leads to fill[0][1], the plus_first
  // kernel.
  const auto run = [&](const matrix_semiring& semiring, bool first_ignored, bool second_ignored) {
    options.first.values_ignored |= first_ignored;
    options.second.values_ignored |= second_ignored;
    return multiply(semiring, {*c, *a, *b, options, stage}, mask, how);
  };
  switch (code) {
    case OZR_GRAPH_PLUS_TIMES_FP32:
      return run(plus_times_fp32, false, false);
    case OZR_GRAPH_PLUS_FIRST_FP32:
      return run(plus_times_fp32, false, true);
    case OZR_GRAPH_PLUS_SECOND_FP32:
      return run(plus_times_fp32, true, false);
    case OZR_GRAPH_PLUS_TIMES_INT32:
      return run(plus_times_int32, false, false);
    case OZR_GRAPH_PLUS_PAIR_INT32:
      return run(plus_times_int32, true, true);
    case OZR_GRAPH_PLUS_TIMES_INT64:
      return run(plus_times_int64, false, false);
    case OZR_GRAPH_PLUS_PAIR_INT64:
      return run(plus_times_int64, true, true);
    case OZR_GRAPH_ANY_PAIR_BOOL:
      return run(any_times_bl, false, false);
  }
  return status::unsupported;
}

// The drivers take handles that are there.
matrix_product product_of(matrix* c, matrix* a, matrix* b, const descriptor* from, std::int32_t stage) {
  // The handles are dereferenced here without a test, and the stage is cast as it comes.
  return {*c, *a, *b, product_options(from), request{stage}};
}

}  // namespace
}  // namespace ozr::graph

// The only entry here that checks handles and the accumulator, and that finds the semiring by its
// code.
int ozr_graph_mxm_internal(ozr_graph_matrix* c, ozr_graph_matrix* mask, int32_t accumulator, int32_t semiring,
                           ozr_graph_matrix* a, ozr_graph_matrix* b, const ozr_graph_descriptor* descriptor,
                           int32_t request, int32_t method) {
  return answer(ozr::graph::multiply(semiring, c, mask, accumulator, a, b, descriptor,
                                     ozr::graph::request{request}, ozr::graph::method{method}));
}

// The semiring is fixed by the name, so only the descriptor can ignore values: plus_times_fp32
// with the second operand's values ignored still ends at the plus_first kernel. The unnamed
// integer, where the general entry has its accumulator, isn't looked at. The dispatch driver
// chooses a method as the general entry does, while the gus driver goes straight to the rows and
// takes no mask.
#define OZR_EXPORT_DRIVERS(name)                                                                             \
  int ozr_graph_mxm_##name##_dispatch_thr(                                                                   \
      ozr_graph_matrix* c, ozr_graph_matrix* mask, int32_t, ozr_graph_matrix* a, ozr_graph_matrix* b,        \
      const ozr_graph_descriptor* descriptor, int32_t request, int32_t method) {                             \
    return answer(ozr::graph::multiply(ozr::graph::name,                                                     \
                                       ozr::graph::product_of(c, a, b, descriptor, request), mask,           \
                                       ozr::graph::method{method}));                                         \
  }                                                                                                          \
  int ozr_graph_mxm_##name##_gus_thr(ozr_graph_matrix* c, ozr_graph_matrix* mask, int32_t,                   \
                                     ozr_graph_matrix* a, ozr_graph_matrix* b,                               \
                                     const ozr_graph_descriptor* descriptor, int32_t request) {              \
    if (mask) return OZR_GRAPH_UNSUPPORTED;                                                                  \
    return answer(ozr::graph::multiply_rows(ozr::graph::name.by_rows,                                        \
                                            ozr::graph::product_of(c, a, b, descriptor, request), nullptr)); \
  }
// Dereferences at_mask, so it may be used only for semirings that have dot kernels. any_times_bl
// has none and is left out below.
#define OZR_EXPORT_DOT_DRIVER(name)                                                                          \
  int ozr_graph_mxm_##name##_dot_thr(ozr_graph_matrix* c, ozr_graph_matrix* mask, int32_t,                   \
                                     ozr_graph_matrix* a, ozr_graph_matrix* b,                               \
                                     const ozr_graph_descriptor* descriptor, int32_t request) {              \
    return answer(ozr::graph::multiply_at_mask(*ozr::graph::name.at_mask,                                    \
                                               ozr::graph::product_of(c, a, b, descriptor, request), mask)); \
  }
OZR_EXPORT_DRIVERS(plus_times_fp32)
OZR_EXPORT_DRIVERS(plus_times_int32)
OZR_EXPORT_DRIVERS(plus_times_int64)
OZR_EXPORT_DRIVERS(any_times_bl)
OZR_EXPORT_DOT_DRIVER(plus_times_fp32)
OZR_EXPORT_DOT_DRIVER(plus_times_int32)
OZR_EXPORT_DOT_DRIVER(plus_times_int64)
