/* Stages of the Poisson and Helmholtz solvers on regular grids, and the trigonometric transforms under them.

   A solve transforms the grid along every direction but one (ft), solves a tridiagonal system for every mode
   along the last (lu), and transforms back (inv_ft), all in place. A grid of nx, ny and nz intervals has
   (nx + 1) (ny + 1) (nz + 1) points, and x runs fastest.

   A stage's name ends in the conditions at the first and the last point of its lines: d for Dirichlet, n for
   Neumann, pp for a period. Right-hand sides on a Neumann end arrive halved. The values on a Dirichlet end
   count as 0, and are the caller's to set after the solve.

   On the sphere every row has a weight w. With h0 and h1, the means of w(k) and its neighbours, row k says
     (h0 + h1 + term w(k) + mode / w(k)) u(k) - h0 u(k - 1) - h1 u(k + 1) = f(k),
   and at a pole, where only the constant mode has a value,
     (term + 4) u(0) - 4 u(1) = f(0). */
#ifndef OZR_PDEPL_H
#define OZR_PDEPL_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* The words of the block that describes a problem. Those with _D serve double precision, those with _S single
   precision; an array stands there by its address. Words that a solve doesn't use are 0. */
enum {
  OZR_PDEPL_GRID_D,
  OZR_PDEPL_GRID_S,
  OZR_PDEPL_REALS_D, /* the real parameters */
  OZR_PDEPL_REALS_S,

  /* The diagonal of each mode's system: its coefficient in 2-D and on the sphere, the sum of two in 3-D. With
     equal steps that is 2, the Helmholtz term, and 2 - 2 cos(angle) for each transform. Lines that hold no
     mode are solved as well, and need more than 2. */
  OZR_PDEPL_MODES_D,
  OZR_PDEPL_MODES_S,
  OZR_PDEPL_X_MODES_D,
  OZR_PDEPL_X_MODES_S, /* on a nonuniform grid the modes along z */
  OZR_PDEPL_Y_MODES_D,
  OZR_PDEPL_Y_MODES_S,

  OZR_PDEPL_INTEGERS,  /* the integer parameters, of 64 bits */
  OZR_PDEPL_WEIGHTS_D, /* on the sphere, one for each row */
  OZR_PDEPL_WEIGHTS_S,
  OZR_PDEPL_SPHERE_TERM_D, /* the Helmholtz term: the number itself, in the word's first bytes */
  OZR_PDEPL_SPHERE_TERM_S,
  OZR_PDEPL_NX,
  OZR_PDEPL_NY,
  OZR_PDEPL_NZ,
  OZR_PDEPL_ALLOW_SINGULAR, /* 1: mode 0 may be singular, and its last unknown then becomes 0 */
  OZR_PDEPL_STATUS,         /* when negative, a stage returns it and does nothing */

  /* 0 or 1, for single precision in 3-D. With 1 the Dirichlet ends lie one step outside the grid, and a
     period is one step longer, except that of lu_3d_pp. */
  OZR_PDEPL_EXTENSION,

  OZR_PDEPL_HANDLE_2D, /* of the transforms; these three may be 0 */
  OZR_PDEPL_HANDLE_XZ,
  OZR_PDEPL_HANDLE_Y,

  /* The stages fill these in their own copies: a count, and the address and the bytes of each work array. */
  OZR_PDEPL_LINES,
  OZR_PDEPL_WORK,
  OZR_PDEPL_WORK_ARRAYS = 7,
  OZR_PDEPL_WORDS = OZR_PDEPL_WORK + 2 * OZR_PDEPL_WORK_ARRAYS
};

/* Places in the integer parameters, an array of 121. A transform has its own integers there (_PLAN), and the
   place of its own reals among the real parameters, counted from 1 (_TABLES). A periodic direction has a second
   transform, for the even part of its lines. Lines along z, and those of 2-D grids, take the places of x. */
enum {
  OZR_PDEPL_X_TABLES = 19,
  OZR_PDEPL_Y_TABLES = 21,
  OZR_PDEPL_X_EVEN_TABLES = 25,
  OZR_PDEPL_Y_EVEN_TABLES = 27,
  OZR_PDEPL_X_PLAN = 40,
  OZR_PDEPL_Y_PLAN = 60,
  OZR_PDEPL_X_EVEN_PLAN = 80,
  OZR_PDEPL_Y_EVEN_PLAN = 100,

  /* For a grid that is nonuniform along x: whether the solution is negated, and where the reciprocals of the
     steps begin among the real parameters, counted from 0. */
  OZR_PDEPL_NEGATE = 3,
  OZR_PDEPL_INVERSE_STEPS = 120
};

/* The place of that grid's Helmholtz term in the real parameters. Its modes' coefficients hold neither this
   term nor the 2. */
enum { OZR_PDEPL_NONUNIFORM_TERM = 3 };

/* These expand X(letter, type, family, ends) for the transforms, and for the solves: lu_2d and lu_sph_2d run
   along y, lu_3d along z, lu_nonuniform_3d along x. The ends of lu_sph_2d_pp are the poles. */
#define OZR_PDEPL_FOR_ENDS(X, p, T, family) \
  X(p, T, family, dd) X(p, T, family, dn) X(p, T, family, nd) X(p, T, family, nn) X(p, T, family, pp)
#define OZR_PDEPL_FOR_BOTH_TYPES(X, family) \
  OZR_PDEPL_FOR_ENDS(X, s, float, family) OZR_PDEPL_FOR_ENDS(X, d, double, family)
#define OZR_PDEPL_FOR_TRANSFORMS(X) \
  OZR_PDEPL_FOR_BOTH_TYPES(X, 2d)   \
  OZR_PDEPL_FOR_BOTH_TYPES(X, 3d_x) \
  OZR_PDEPL_FOR_BOTH_TYPES(X, 3d_y) \
  OZR_PDEPL_FOR_ENDS(X, s, float, 3d_z)
#define OZR_PDEPL_FOR_SOLVES(X)                  \
  OZR_PDEPL_FOR_BOTH_TYPES(X, 2d)                \
  OZR_PDEPL_FOR_BOTH_TYPES(X, 3d)                \
  OZR_PDEPL_FOR_ENDS(X, s, float, nonuniform_3d) \
  X(s, float, sph_2d, dd) X(s, float, sph_2d, pp) X(d, double, sph_2d, dd) X(d, double, sph_2d, pp)

/* A stage, such as ozr_pdepl_d_ft_2d_dd, works in chunks of about six lines, or planes in 3-D. It returns 0,
   or minus the number of chunks that met a failed transform or a zero pivot, or got no memory. */
#define OZR_DECLARE_TRANSFORMS(p, T, family, ends)                            \
  OZR_API int64_t ozr_pdepl_##p##_ft_##family##_##ends(const int64_t* block); \
  OZR_API int64_t ozr_pdepl_##p##_inv_ft_##family##_##ends(const int64_t* block);
#define OZR_DECLARE_SOLVE(p, T, family, ends) \
  OZR_API int64_t ozr_pdepl_##p##_lu_##family##_##ends(const int64_t* block);
OZR_PDEPL_FOR_TRANSFORMS(OZR_DECLARE_TRANSFORMS)
OZR_PDEPL_FOR_SOLVES(OZR_DECLARE_SOLVE)
#undef OZR_DECLARE_TRANSFORMS
#undef OZR_DECLARE_SOLVE

/* Answers 1 and 0, whatever the budget: the stages share out their work themselves. */
OZR_API void ozr_pdepl_pl_get_max_thread(int64_t* threads, int64_t* status);

/* Kinds of transforms of length n. The backward transforms are the sums below, the forward ones their
   inverses. */
enum {
  OZR_PDETT_SINE = 1,             /* dd: F(k) sin(k pi i / n), i and k from 1 to n - 1 */
  OZR_PDETT_COSINE = 2,           /* nn: F(k) cos(k pi i / n), from 0 to n, the outer terms halved */
  OZR_PDETT_STAGGERED_COSINE = 3, /* nd and dn: F(k) cos((2 k + 1) pi i / (2 n)), from 0 to n - 1 */
  OZR_PDETT_PERIODIC_EVEN = 4,    /* pp, with an even period n: the cosine of length n / 2 */
  OZR_PDETT_PERIODIC_ODD = 5      /* and the sine */
};

enum { OZR_PDETT_INVALID = 1, OZR_PDETT_NO_MEMORY = 2 };

/* prepare writes at most 20 integers and real_count reals, and holds no memory. For an invalid kind or length
   real_count is -1. A transform sets its status only when it fails, and then leaves the data alone. Many
   threads may use the same parameters at once. */
#define OZR_DECLARE_PDETT(p, T)                                                                           \
  OZR_API int64_t ozr_pdett_##p##_real_count(int32_t kind, int64_t length);                               \
  OZR_API void ozr_pdett_##p##_prepare(int32_t kind, int64_t length, int64_t* handle, int64_t* integers,  \
                                       T* reals, int64_t* status);                                        \
  OZR_API void ozr_pdett_##p##_forward_trig_transform(T* data, int64_t* handle, const int64_t* integers,  \
                                                      const T* reals, int64_t* status);                   \
  OZR_API void ozr_pdett_##p##_backward_trig_transform(T* data, int64_t* handle, const int64_t* integers, \
                                                       const T* reals, int64_t* status);
OZR_FOR_REAL_TYPES(OZR_DECLARE_PDETT)
#undef OZR_DECLARE_PDETT

OZR_END_DECLARATIONS

#endif
