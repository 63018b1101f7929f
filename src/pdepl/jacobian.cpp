// The Jacobian of a caller's function by central differences, column by column on the calling thread. After a
// failure nothing is written and the function hasn't been called.
#include <cmath>
#include <cstdint>

#include "common/workspace.h"
#include "ozr/trs.h"
#include "platform/os/cancellation.h"

namespace ozr::pdepl {
namespace {

// `user_data` is one pointer or none.
template <class T, class Function, class... UserData>
std::int32_t jacobi(Function* function, const std::int64_t* variables, const std::int64_t* values,
                    T* jacobian, T* x, const T* step, UserData... user_data) {
  if (!function || !variables || !values || !jacobian || !x || !step || (!user_data || ...))
    return OZR_TRS_INVALID;
  const std::int64_t n = *variables, m = *values;
  const T eps = *step;
  if (n <= 0 || m <= 0 || eps <= 0) return OZR_TRS_INVALID;

  constexpr std::int32_t alignment = 128;
  const workspace<T> above(m, alignment), below(m, alignment);
  if (!above || !below) return OZR_TRS_NO_MEMORY;

  const os::uncancelled_section section;
  const auto evaluate = [&](T* f) {
    std::int64_t own_m = m, own_n = n;  // the function may write to them
    function(&own_m, &own_n, x, f, user_data...);
  };
  for (std::int64_t i = 0; i < n; ++i) {
    const T centre = x[i];
    const bool absolute = eps > std::abs(centre);
    x[i] = absolute ? centre + eps : static_cast<T>(centre * (1.0 + eps));
    evaluate(above.data());
    x[i] = absolute ? centre - eps : static_cast<T>(centre * (1.0 - eps));
    evaluate(below.data());
    x[i] = centre;

    // Not by scal, whose kernels may turn a NaN into 0.
    const T per_distance = 1 / (absolute ? 2 * eps : centre * (2 * eps));
    for (std::int64_t j = 0; j < m; ++j) jacobian[j + m * i] = (above[j] - below[j]) * per_distance;
  }
  return OZR_TRS_SUCCESS;
}

}  // namespace
}  // namespace ozr::pdepl

#define OZR_EXPORT_JACOBI(p, T)                                                                      \
  int32_t ozr_trs_##p##jacobi(ozr_trs_##p##function* function, const int64_t* n, const int64_t* m,   \
                              T* jacobian, T* x, const T* eps) {                                     \
    return ozr::pdepl::jacobi(function, n, m, jacobian, x, eps);                                     \
  }                                                                                                  \
  int32_t ozr_trs_##p##jacobix(ozr_trs_##p##functionx* function, const int64_t* n, const int64_t* m, \
                               T* jacobian, T* x, const T* eps, void* user_data) {                   \
    return ozr::pdepl::jacobi(function, n, m, jacobian, x, eps, user_data);                          \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT_JACOBI)
