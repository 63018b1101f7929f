// Gather and scatter by their exported names, on the calling thread. `first` is a row of the factor, from 1.
#include "src/tembrix/right_hand_sides.h"

#include <algorithm>

#include "common/tembrix/builds.h"
#include "ozr/types.h"

namespace ozr::tembrix {
namespace {

// The unnamed first parameter is the caller's thread count, which has no effect here. Everything
// but the arrays also comes by pointer, and is only read.
template <class T, class Int>
void gather(const Int*, const Int* n, const Int* type, const Int* nrhs, T* rhs, const T* user_rhs,
            const Int* row_map, const Int* match, const real_of<T>* scaling, const Int* scaled,
            const Int* inverse, const Int* first, const Int* op) {
  // The two flags are tested differently: a negative `scaled` means no scaling, while a negative
  // `inverse` still counts as set. `first` becomes an offset from 0, so 1 turns into 0 and 5 into
  // 4.
  const auto side = vector_sides<real_of<T>, Int>{*n, *type, *op, row_map, match, scaling}.way_in(
      *scaled > 0, *inverse != 0, *first - 1);
  // Columns lie `n` apart in both arrays: with n = 4, column 2 begins at element 8. With `nrhs` at
  // zero or below nothing is written.
  for (std::int64_t j = 0; j < *nrhs; ++j) side.gather(user_rhs + j * *n, rhs + j * *n);
}

// `rhs` is not const because the in-place way writes the result over it. The two unnamed
// parameters, the threads and the columns, serve only the exported wrapper.
template <class T, class Int>
void scatter(const Int* into, Int*, const Int* n, const Int* type, const Int* nrhs, T* rhs, T* user_rhs,
             T* work, const Int* row_map, const real_of<T>* scaling, const Int* match, const Int*,
             const Int* scaled, const Int* inverse, const Int* first, const Int* op) {
  const auto side = vector_sides<real_of<T>, Int>{*n, *type, *op, row_map, match, scaling}.way_out(
      *scaled > 0, *inverse != 0, *first - 1);
  for (std::int64_t j = 0; j < *nrhs; ++j) {
    // All columns share the one `work`, so they must run one after another; running them in
    // parallel would need a separate one for each.
    if (*into == scatter_into::same_array) side.scatter_in_place(rhs + j * *n, work);
    // `user_rhs` is used only here. A value of `into` that matches neither constant leaves all
    // arrays as they were.
    if (*into == scatter_into::callers_array) side.scatter(rhs + j * *n, user_rhs + j * *n);
  }
}

}  // namespace

#define OZR_EXPORT_GATHER(name, Int, T)                                                                    \
  extern "C" OZR_API void name(const Int* threads, const Int* n, const Int* type, const Int* nrhs, T* rhs, \
                               const T* user_rhs, const Int* row_map, const Int* match,                    \
                               const real_of<T>* scaling, const Int* scaled, const Int* inverse,           \
                               const Int* first, const Int* op) {                                          \
    gather(threads, n, type, nrhs, rhs, user_rhs, row_map, match, scaling, scaled, inverse, first, op);    \
  }
// The extra argument is a statement that runs before the scatter, or nothing at all. `threads` is
// writable for its sake: 8 threads, 3 right-hand sides and 4 columns give the caller back 3.
#define OZR_EXPORT_SCATTER(name, Int, T, ...)                                                            \
  extern "C" OZR_API void name(const Int* into, Int* threads, const Int* n, const Int* type,             \
                               const Int* nrhs, T* rhs, T* user_rhs, T* work, const Int* row_map,        \
                               const real_of<T>* scaling, const Int* match, const Int* columns,          \
                               const Int* scaled, const Int* inverse, const Int* first, const Int* op) { \
    __VA_ARGS__;                                                                                         \
    scatter(into, threads, n, type, nrhs, rhs, user_rhs, work, row_map, scaling, match, columns, scaled, \
            inverse, first, op);                                                                         \
  }
// The scatter without `_hvy` also tells its caller how many threads the columns can keep busy.
#define OZR_EXPORT_FIELD(mark, Int, T)                                  \
  OZR_EXPORT_GATHER(ozr_pds_##mark##psol_fwgath_tembrix, Int, T)        \
  OZR_EXPORT_GATHER(ozr_pds_##mark##psol_fwgath_tembrix_hvy, Int, T)    \
  OZR_EXPORT_SCATTER(ozr_pds_##mark##psol_bwscat_tembrix_hvy, Int, T, ) \
  OZR_EXPORT_SCATTER(ozr_pds_##mark##psol_bwscat_tembrix, Int, T,       \
                     *threads = std::min({*threads, *nrhs, *columns}))
#define OZR_EXPORT(mark, Int, R) \
  OZR_EXPORT_FIELD(mark, Int, R) OZR_EXPORT_FIELD(mark##c_, Int, std::complex<R>)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
