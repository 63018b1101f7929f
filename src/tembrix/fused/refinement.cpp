// Refines a solution with the factor of a solver record, on the calling thread:
//
//   r = op(A) x - b,   op(A) d = r,   x = x - d
//
// until the control array's limit of steps, or until r is small beside b over all columns together. r and d
// lie in the record's work buffer. When a correction fails, x stays as the step before left it.
#include <algorithm>
#include <cmath>
#include <complex>

#include "ozr/tembrix.h"
#include "src/tembrix/door/fused_state.h"
#include "src/tembrix/fused/driver.h"
#include "src/tembrix/fused/variants.h"
#include "src/tembrix/products.h"

namespace ozr::tembrix {
namespace {

constexpr double small_residual = 1e-9;
constexpr int steps_before_test = 2;

template <class T>
double norm_of(const T* values, std::int64_t count) {
  double squares = 0;
  for (std::int64_t i = 0; i < count; ++i) squares += std::norm(values[i]);
  return std::sqrt(squares);
}

}  // namespace

template <class T, class Int>
void refine_with_fused_factor(fused_mode mode, const fused_arguments<Int>& given) {
  pds_solver_record<Int>& record = *given.handle->solver;
  const Int limit = given.control[control::refinement_limit];
  Int& steps = given.control[control::refinement_steps];
  steps = *given.error = 0;
  if (limit <= 0) return;

  // Before r and d are placed: a correction would let the buffer grow under them.
  const Int columns = mode.several ? std::max<Int>(record.rhs_count, 0) : 1;
  if (!work_buffer<T, Int>::reserve(record, columns)) {
    *given.error = fused_without_memory;
    return;
  }
  const work_buffer<T, Int> work(record, columns);
  T *const r = work.residual().values, *const d = work.correction().values;
  T* const x = static_cast<T*>(given.x);
  const T* const b = static_cast<const T*>(given.b);
  const std::int64_t values = std::int64_t{record.n} * columns;

  const std::int64_t type = record.words->data->matrix_type, op = given.control[control::solve_op];
  const int variant = fused_variant_for(type, given.control[control::pivoting], op);
  const pds_index_copy<Int> pattern = given.control[control::zero_based] != 0
                                          ? *given.handle->index_copy
                                          : pds_index_copy<Int>{given.ia, given.ja};
  const solver_matrix<T, Int> matrix{type, record.n, pattern.ia, pattern.ja, static_cast<const T*>(given.a)};

  const Int phase = OZR_TEMBRIX_SOLVE;
  fused_arguments<Int> correction = given;
  correction.phase = &phase;
  correction.x = d;
  correction.b = r;

  const double size = norm_of(b, values);
  for (; steps < limit; ++steps) {
    matrix.multiply(op == 1 || op == 2 ? op_of_control(op) : 0, columns, x, r, mode.several);
    double squares = 0;
    for (std::int64_t i = 0; i < values; ++i) squares += std::norm(r[i] -= b[i]);
    if (steps >= steps_before_test && std::sqrt(squares) / size <= small_residual) return;

    if (mode.several && record.fused_solve != 1) {
      solve_with_fused_factor<T>(correction);
    } else {
      factorise_and_solve<T>(variant, mode, correction);
    }
    if (*given.error != 0) return;
    for (std::int64_t i = 0; i < values; ++i) x[i] -= d[i];
  }
}

#define OZR_EXPORT_REFINEMENT(name, Int, T, sequential, several)                    \
  extern "C" OZR_API void name(OZR_FUSED_PARAMETERS(Int)) {                         \
    refine_with_fused_factor<T, Int>({sequential, several}, {OZR_FUSED_ARGUMENTS}); \
  }
#define OZR_EXPORT_FIELD(w, Int, field, T)                                            \
  template void refine_with_fused_factor<T>(fused_mode, const fused_arguments<Int>&); \
  OZR_EXPORT_REFINEMENT(ozr_pds_##w##iter_ref_par_##field, Int, T, false, false)      \
  OZR_EXPORT_REFINEMENT(ozr_pds_##w##iter_ref_seq_##field, Int, T, true, false)       \
  OZR_EXPORT_REFINEMENT(ozr_pds_##w##iter_ref_par_nrhs_##field, Int, T, false, true)  \
  OZR_EXPORT_REFINEMENT(ozr_pds_##w##iter_ref_seq_nrhs_##field, Int, T, true, true)
#define OZR_EXPORT(w, Int) \
  OZR_EXPORT_FIELD(w, Int, real, double) OZR_EXPORT_FIELD(w, Int, cmplx, std::complex<double>)
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT)

}  // namespace ozr::tembrix
