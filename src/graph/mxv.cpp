// The front doors of products with a vector: what may be multiplied, and by which driver.

#include "src/graph/vector_product.h"

namespace ozr::graph {
namespace {

namespace kernels = core::graph;

// In each pair the first kernel does without the matrix's values and the second reads them;
// multiply_dense picks by !values_ignored. The accumulating pair serves products by rows. By
// columns the usual kernel adds to what y holds, and accumulation just skips clearing y first.
constexpr dense_kernels dense_plus_times_fp32 = {
    .result = type_code::fp32,
    .by_rows = {&kernels::mxv_plus_times_fp32_nomatval, &kernels::mxv_plus_times_fp32},
    .by_columns = {&kernels::mxv_csc_plus_times_fp32_nomatval, &kernels::mxv_csc_plus_times_fp32},
    .accumulator = OZR_GRAPH_ADD,
    .accumulating = {&kernels::mxv_plus_times_fp32_nomatval_plus, &kernels::mxv_plus_times_fp32_plus}};
constexpr dense_kernels dense_plus_times_int32 = {
    .result = type_code::int32,
    .by_rows = {&kernels::mxv_plus_times_i32_nomatval, &kernels::mxv_plus_times_i32},
    .by_columns = {&kernels::mxv_csc_plus_times_i32_nomatval, &kernels::mxv_csc_plus_times_i32}};
// takes_any makes the estimate of work count rows alone and not entries, which decides whether
// threads are worth starting.
constexpr dense_kernels dense_any_fp32 = {
    .result = type_code::fp32,
    .by_rows = {&kernels::mxv_any_times_fp32_nomatval, &kernels::mxv_any_times_fp32},
    .by_columns = {&kernels::mxv_csc_any_times_fp32_nomatval, &kernels::mxv_csc_any_times_fp32},
    .takes_any = true};
constexpr dense_kernels dense_any_int32 = {
    .result = type_code::int32,
    .by_rows = {&kernels::mxv_any_times_i32_nomatval, &kernels::mxv_any_times_i32},
    .by_columns = {&kernels::mxv_csc_any_times_i32_nomatval, &kernels::mxv_csc_any_times_i32},
    .takes_any = true};
// By columns y is filled with none before the kernel runs, so it must be the neutral element of
// min: starting from 0, a result of 5 would come out as 0. reads_own_type_only refuses an x that
// isn't int32, even where the matrix's values are ignored.
constexpr dense_kernels dense_min_plus_int32 = {
    .result = type_code::int32,
    .none = kernels::min_plus<kernels::i32>::none,
    .by_rows = {&kernels::mxv_min_plus_i32_nomatval, &kernels::mxv_min_plus_i32},
    .by_columns = {&kernels::mxv_csc_min_plus_i32_nomatval, &kernels::mxv_csc_min_plus_i32},
    .accumulator = OZR_GRAPH_MIN,
    .accumulating = {&kernels::mxv_min_plus_i32_nomatval_min, &kernels::mxv_min_plus_i32_min},
    .reads_own_type_only = true};

// What the front door knows of a semiring. A null dense or sparse pointer means that products with
// such an x are unsupported.
struct vector_semiring {
  std::int32_t code;
  // If false, the matrix's values are marked as ignored before a driver runs.
  bool reads_matrix;
  bool takes_any_matrix;  // whose values have another type than x's
  const dense_kernels* dense;
  const sparse_kernel* sparse;
};
// Second semirings share the kernels of the semirings that read both operands: with the matrix's
// values ignored, plus_times adds up x's values and min_plus takes their minimum.
constexpr vector_semiring semirings[] = {
    {OZR_GRAPH_PLUS_TIMES_FP32, true, false, &dense_plus_times_fp32, &sparse_plus_times_fp32},
    {OZR_GRAPH_PLUS_TIMES_INT32, true, false, &dense_plus_times_int32, &sparse_plus_times_int32},
    {OZR_GRAPH_PLUS_SECOND_FP32, false, true, &dense_plus_times_fp32, nullptr},
    {OZR_GRAPH_MIN_PLUS_INT32, true, false, &dense_min_plus_int32, &sparse_min_plus_int32},
    {OZR_GRAPH_ANY_SECOND_FP32, false, false, &dense_any_fp32, &sparse_any_fp32},
    {OZR_GRAPH_ANY_SECOND_INT32, false, true, &dense_any_int32, &sparse_any_int32},
    {OZR_GRAPH_ANY_PAIR_BOOL, false, false, nullptr, &sparse_any_pair},
    {OZR_GRAPH_MIN_SECOND_INT32, false, true, &dense_min_plus_int32, nullptr}};

// Null for a code that no product with a vector takes, though the table of result types below may
// still know it.
const vector_semiring* find_semiring(std::int32_t code) {
  for (const vector_semiring& known : semirings) {
    if (known.code == code) return &known;
  }
  return nullptr;
}

// By the codes of all semirings, also of those that no product takes.
constexpr type_code types_of_results[] = {
    type_code::fp32,  type_code::fp64,    type_code::int32, type_code::int64, type_code::fp32,
    type_code::fp32,  type_code::boolean, type_code::int32, type_code::int64, type_code::fp32,
    type_code::fp64,  type_code::int32,   type_code::int64, type_code::fp32,  type_code::fp64,
    type_code::fp32,  type_code::int32,   type_code::fp32,  type_code::fp64,  type_code::int32,
    type_code::int64, type_code::boolean, type_code::int32, type_code::int64, type_code::int32,
    type_code::int64, type_code::int32,   type_code::int64, type_code::int32, type_code::fp32};

// The code is unsigned, so a negative one from a signed caller turns into a huge number and gives
// unset, like the others past the 30 entries.
type_code type_of_result(std::uint32_t semiring) {
  return semiring < std::size(types_of_results) ? types_of_results[semiring] : type_code::unset;
}

// Sees the code after a vector-matrix product has exchanged its operands, so there PLUS_FIRST_FP32
// may be used with ADD as well: it arrives as PLUS_SECOND_FP32.
status check_accumulator(const vector_product& product, std::int32_t semiring) {
  const vector& w = product.w;
  if (product.accumulator == OZR_GRAPH_REPLACE) return status::success;
  const bool known = product.accumulator == OZR_GRAPH_ADD
                         ? semiring == OZR_GRAPH_PLUS_SECOND_FP32
                         : product.accumulator == OZR_GRAPH_MIN && (semiring == OZR_GRAPH_MIN_PLUS_INT32 ||
                                                                    semiring == OZR_GRAPH_MIN_SECOND_INT32);
  // Accumulation reads the old values of w, so they must exist. They must not be x's array either,
  // since writing results would change the input.
  const bool has_own_values = w.length != 0 && w.format == dense && !product.shares_values();
  return known && has_own_values ? status::success : status::unsupported;
}

// Checks run from sizes to types, and only then is a driver chosen. Nothing is written to w before
// that.
status multiply(std::int32_t code, const vector_product& product, std::int32_t method) {
  const auto& [w, mask, accumulator, given, x, how, stage] = product;
  // For a matrix of 3 rows and 4 columns, after transposition, x needs length 4 and w length 3. A
  // w of length 0 has no size yet and fits every product. The length of x isn't compared once x is
  // gone.
  if (x.length == 0 || given.of.rows == 0 || (x.length != given.column_count() && !product.x_is_gone()) ||
      (w.length > 0 && w.length != given.row_count())) {
    return status::invalid;
  }
  if (method != OZR_GRAPH_AUTOMATIC) return status::unsupported;
  // A mask of length 0 passes here whatever its format.
  if (mask && mask->length != 0 && x.format == dense && mask->format != dense) return status::unsupported;
  const status checked = check_accumulator(product, code);
  if (checked != status::success) return checked;
  // Such a w has no type of values to compare, so the next test has to leave it out.
  const bool awaits_nothing = w.kept && !w.values;  // the first phase found an empty result
  if (w.length > 0 && !awaits_nothing && w.values.type() != type_of_result(code)) return status::unsupported;

  const vector_semiring* const semiring = find_semiring(code);
  if (!semiring) return status::unsupported;
  // The matrix may hold only one of its sides, so a match with either is enough.
  const bool same_type =
      x.values.type() == rows(given.of).values.type() || x.values.type() == columns(given.of).values.type();
  // This goes by the caller's flag and not by reads_matrix. ANY_SECOND_FP32 therefore still needs
  // matching types unless the descriptor ignores the matrix's values, although its kernels won't
  // read them.
  if (!same_type && !given.values_ignored && !semiring->takes_any_matrix && !product.x_is_gone()) {
    return status::unsupported;
  }

  // The product is const, so the flag is set in a copy, after the type check above has used the
  // caller's own.
  vector_product run = product;
  run.a.values_ignored |= !semiring->reads_matrix;
  // The format of x alone picks the driver.
  if (x.format == dense) return semiring->dense ? multiply_dense(*semiring->dense, run) : status::unsupported;
  return semiring->sparse ? multiply_sparse(*semiring->sparse, run) : status::unsupported;
}

// x A is the product of the transposed A and x. Semirings that read one operand's values read the other's.
std::int32_t with_operands_exchanged(std::int32_t semiring) {
  // In x A, first means x. Once the transposed A stands on the left, x is the second operand, so
  // PLUS_FIRST_FP32 has to become PLUS_SECOND_FP32 to go on reading x.
  switch (semiring) {
    case OZR_GRAPH_PLUS_FIRST_FP32:
      return OZR_GRAPH_PLUS_SECOND_FP32;
    case OZR_GRAPH_ANY_FIRST_FP32:
      return OZR_GRAPH_ANY_SECOND_FP32;
    case OZR_GRAPH_ANY_FIRST_INT32:
      return OZR_GRAPH_ANY_SECOND_INT32;
    case OZR_GRAPH_MIN_FIRST_INT32:
      return OZR_GRAPH_MIN_SECOND_INT32;
  }
  return semiring;
}

}  // namespace
}  // namespace ozr::graph

using ozr::graph::product_options;
using ozr::graph::request;

int ozr_graph_mxv_internal(ozr_graph_vector* w, const ozr_graph_vector* mask, int32_t accumulator,
                           int32_t semiring, ozr_graph_matrix* a, ozr_graph_vector* x,
                           const ozr_graph_descriptor* descriptor, int32_t stage, int32_t method) {
  // Comes before the handles are dereferenced below. A null mask is allowed.
  if (!w || !a || !x) return OZR_GRAPH_NULL_HANDLE;
  const product_options how(descriptor);
  return answer(ozr::graph::multiply(
      semiring, {*w, mask, accumulator, {*a, how.first}, *x, how, request{stage}}, method));
}

int ozr_graph_vxm_internal(ozr_graph_vector* w, const ozr_graph_vector* mask, int32_t accumulator,
                           int32_t semiring, ozr_graph_vector* x, ozr_graph_matrix* a,
                           const ozr_graph_descriptor* descriptor, int32_t stage, int32_t method) {
  if (!w || !a || !x) return OZR_GRAPH_NULL_HANDLE;
  const product_options how(descriptor);
  // The matrix is the second operand here, so the descriptor's second settings apply to it, where
  // the matrix-vector entry uses the first.
  ozr::graph::operand matrix(*a, how.second);
  // Flips the flag instead of setting it, so that a transposition asked for by the descriptor
  // cancels out. For x of length 2 and a 2 by 3 matrix, the operand has 3 rows and 2 columns, and
  // w gets length 3.
  matrix.transposed = !matrix.transposed;
  return answer(ozr::graph::multiply(ozr::graph::with_operands_exchanged(semiring),
                                     {*w, mask, accumulator, matrix, *x, how, request{stage}}, method));
}

// Knows more codes than the products above take, so a type in the answer doesn't mean that a
// product with that semiring will run.
int32_t ozr_graph_compute_semiring_data_type_thr(uint32_t semiring) {
  return static_cast<int32_t>(ozr::graph::type_of_result(semiring));
}

// The drivers take a matrix as it stands, whatever the descriptor says about transposition.
#define OZR_EXPORT_DRIVER(name, multiply, kernels)                                                   \
  int ozr_graph_##name##_thr(ozr_graph_vector* w, const ozr_graph_vector* mask, int32_t accumulator, \
                             ozr_graph_matrix* a, ozr_graph_vector* x,                               \
                             const ozr_graph_descriptor* descriptor, int32_t stage, int32_t) {       \
    const product_options how(descriptor);                                                           \
    return answer(ozr::graph::multiply(                                                              \
        ozr::graph::kernels,                                                                         \
        {*w, mask, accumulator, {*a, {false, how.first.values_ignored}}, *x, how, request{stage}})); \
  }
// These drivers skip the front door's checks, so w, a and x must not be null, and the method is
// ignored. The accumulator goes to multiply_dense, which compares it only with the one in the
// kernels. This driver can therefore add to w while reading the matrix's values, where the general
// entry allows ADD only for PLUS_SECOND_FP32.
OZR_EXPORT_DRIVER(mxv_plus_times_fp32, multiply_dense, dense_plus_times_fp32)
OZR_EXPORT_DRIVER(mxv_plus_times_int32, multiply_dense, dense_plus_times_int32)
OZR_EXPORT_DRIVER(mxspv_plus_times_fp32, multiply_sparse, sparse_plus_times_fp32)
