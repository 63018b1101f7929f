// Small steps around a solve, all on the calling thread: right-hand sides into the factor's order, solutions
// out of it, and the solve with a diagonal that the caller holds.
#include <algorithm>
#include <complex>
#include <cstdint>

#include "common/tembrix/builds.h"
#include "common/tembrix/scalars.h"
#include "ozr/types.h"
#include "src/tembrix/record/rows.h"
#include "src/tembrix/record/steps.h"

namespace ozr::tembrix {
namespace {

// Where the caller of the distributed solver has b and wants x.
template <class Int>
Int distribution_of(const record_ranks<Int>& ranks) {
  return ranks.is_distributed ? ranks.record.control[control::distributed_input] : 0;
}

}  // namespace

// Rank 0 reads the right-hand sides, and every rank gets them.
template <class T, class Int>
std::int32_t permute_in(const record_ranks<Int>& ranks) {
  const pds_factor_record<Int>& record = ranks.record;
  const record_rows<Int> rows = rows_of(record);
  const std::int64_t n = rows.n, columns = std::max<Int>(record.nrhs, 0);
  const std::int64_t first =
      cuts_forward(record.control[control::partial_solve]) ? n - record.trailing_size : 0;
  const T* const b = static_cast<const T*>(distribution_of(ranks) > 0 ? record.rhs_buffer : record.rhs);
  T* const work = static_cast<T*>(record.work_vector);
  for (std::int64_t j = 0; j < columns && record.rank == 0; ++j) {
    std::fill_n(work + j * n, first, T{});
    for (std::int64_t k = first; k < n; ++k) work[j * n + k] = b[j * n + rows.perm[k]];
  }
  ranks.broadcast(work, columns * n);
  return 0;
}

// Rank 0 has the solutions. Rows that a partial solve leaves out keep what they hold.
template <class T, class Int>
std::int32_t permute_out(const record_ranks<Int>& ranks) {
  const pds_factor_record<Int>& record = ranks.record;
  const record_rows<Int> rows = rows_of(record);
  const std::int64_t n = rows.n, columns = std::max<Int>(record.nrhs, 0);
  const std::int64_t first =
      cuts_backward(record.control[control::partial_solve]) ? n - record.trailing_size : 0;
  void* const whole = record.control[control::overwrite_rhs] ? record.rhs : record.solution;
  T* const x = static_cast<T*>(distribution_of(ranks) == distribution::x_by_rows ? record.rhs_buffer : whole);
  const T* const work = static_cast<const T*>(record.work_vector);
  for (std::int64_t j = 0; j < columns && record.rank == 0; ++j) {
    if (first == 0) {
      for (std::int64_t row = 0; row < n; ++row) x[j * n + row] = work[j * n + rows.iperm[row]];
    } else {
      for (std::int64_t k = first; k < n; ++k) x[j * n + rows.perm[k]] = work[j * n + k];
    }
  }
  if (distribution_of(ranks) == distribution::x_everywhere) ranks.broadcast(x, columns * n);
  return 0;
}

namespace {

// Ranks that get nothing needn't call, so nobody may wait for them.
template <class T, class Int>
std::int32_t permute_out_of(pds_factor_record<Int>* record, reach how) {
  const record_ranks<Int> ranks(*record, how);
  const bool alone = ranks && distribution_of(ranks) != distribution::x_everywhere;
  return alone ? permute_out<T>(ranks) : run_step(record, how, permute_out<T, Int>);
}

template <class T>
struct diagonal_system {
  std::int64_t n, columns;
  const T* d;
  T *b, *x;
  bool solves, copies_back, conjugated;
};

// Answers 0, or the negated row from 1 of the first zero: then nothing is written.
template <class T>
std::int64_t solve_with_diagonal(const diagonal_system<T>& system) {
  const auto& [n, columns, d, b, x, solves, copies_back, conjugated] = system;
  if (n <= 0) return 0;
  if (const T* const zero = std::find(d, d + n, T{}); zero != d + n) return -(zero - d + 1);
  for (std::int64_t j = 0; j < columns && solves; ++j) {
    for (std::int64_t row = 0; row < n; ++row)
      x[j * n + row] = divide(b[j * n + row], conjugated ? conjugate(d[row]) : d[row]);
    if (copies_back && b != x) std::copy_n(x + j * n, n, b + j * n);
  }
  return 0;
}

// The counts end at the first zero. What is not a number counts as negative.
template <class R, class Int>
void solve_with_inertia(const diagonal_system<R>& system, Int& error, Int& positive, Int& negative) {
  error = solve_with_diagonal(system);
  const std::int64_t counted = error != 0 ? -error - 1 : std::max<std::int64_t>(system.n, 0);
  positive = std::count_if(system.d, system.d + counted, [](R pivot) { return pivot > 0; });
  negative = counted - positive;
}

}  // namespace

#define OZR_EXPORT_STEPS(prefix, how, field, Int, T)                                        \
  OZR_EXPORT_STEP(prefix##fwd_perm_sol_##field, how, Int, permute_in<T, Int>)               \
  extern "C" OZR_API int32_t prefix##bwd_perm_sol_##field(pds_factor_record<Int>* record) { \
    return permute_out_of<T>(record, reach::how);                                           \
  }
#define OZR_EXPORT(b, field, Int, T)                              \
  template std::int32_t permute_in<T>(const record_ranks<Int>&);  \
  template std::int32_t permute_out<T>(const record_ranks<Int>&); \
  OZR_EXPORT_STEPS(ozr_pds_##b##pds_, in_core, field, Int, T)     \
  OZR_EXPORT_STEPS(ozr_cpds_##b, distributed, field, Int, T)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)

// The eleventh argument cuts the rows into parts that run one after another, which changes no result.
#define OZR_EXPORT_DIAGONAL(mark, Int, R)                                                                    \
  extern "C" OZR_API void ozr_pds_##mark##diag_tembrix(                                                      \
      const Int* n, const Int* nrhs, const void*, const void*, const R* d, R* b, R* x, Int* error,           \
      const Int* copy, const Int* solve, const Int*, Int* positive, Int* negative) {                         \
    solve_with_inertia<R>({*n, *nrhs, d, b, x, *solve == 1, *copy == 1, false}, *error, *positive,           \
                          *negative);                                                                        \
  }                                                                                                          \
  extern "C" OZR_API void ozr_pds_##mark##c_diag_tembrix(                                                    \
      const Int* n, const Int* nrhs, const void*, const void*, const std::complex<R>* d, std::complex<R>* b, \
      std::complex<R>* x, Int* error, const Int* copy, const Int* solve, const Int*,                         \
      const Int* conjugated) {                                                                               \
    *error = solve_with_diagonal<std::complex<R>>(                                                           \
        {*n, *nrhs, d, b, x, *solve == 1, *copy == 1, *conjugated == 1});                                    \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT_DIAGONAL)

}  // namespace ozr::tembrix
