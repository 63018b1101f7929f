/* The Jacobian of a caller's function by central differences, for the trust-region solvers. */
#ifndef OZR_TRS_H
#define OZR_TRS_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

enum {
  OZR_TRS_SUCCESS = 1501,
  OZR_TRS_INVALID = 1502, /* a null pointer, user_data included, or n, m or eps of 0 or less */
  OZR_TRS_NO_MEMORY = 1503
};

/* The function fills f with its m values at the n variables x; the Jacobian has m rows and n columns, and is
   column-major. Each variable in turn moves up and down by eps, relative to its size unless it is smaller
   than eps, and then gets its value back. All of this happens on the calling thread. */
#define OZR_DECLARE_JACOBI(p, T)                                                                             \
  typedef void ozr_trs_##p##function(int64_t* m, int64_t* n, T* x, T* f);                                    \
  typedef void ozr_trs_##p##functionx(int64_t* m, int64_t* n, T* x, T* f, void* user_data);                  \
  OZR_API int32_t ozr_trs_##p##jacobi(ozr_trs_##p##function* function, const int64_t* n, const int64_t* m,   \
                                      T* jacobian, T* x, const T* eps);                                      \
  OZR_API int32_t ozr_trs_##p##jacobix(ozr_trs_##p##functionx* function, const int64_t* n, const int64_t* m, \
                                       T* jacobian, T* x, const T* eps, void* user_data);
OZR_FOR_REAL_TYPES(OZR_DECLARE_JACOBI)
#undef OZR_DECLARE_JACOBI

OZR_END_DECLARATIONS

#endif
