// The core's steps of Fourier transforms.
#pragma once

#include <complex>
#include <cstdint>

#include "common/core/dft_records.h"
#include "ozr/types.h"

// Gives the four-step computation of long Fourier transforms one set of overloads for both complex
// precisions, over core functions whose names carry the precision. A plan splits a line into a
// matrix of `rows` by `length`: `first_steps` comes first, then `last_steps` on the data it left,
// both with the same plan and a line function from the caller. `transpose_matrix` and `scatter`
// rearrange elements around these steps, and `scale` multiplies a line by a real factor. The two
// steps hand back the core's status unchanged, so the caller has to check it before going on; the
// helpers that move or scale data report nothing.
extern "C" std::int32_t core_ozr_dft_create_node(ozr::dft_node** node, std::int32_t precision,
                                                 std::int32_t domain, std::int32_t rank,
                                                 const ozr::dft_dimension* dimensions, void* context);

// `p` and `q` are pasted into symbol names, `T` is the complex element and `R` its real part's
// type. Without gaps, the leading distance is `rows` before a transpose and `columns` after it, so
// element r + c * rows moves to c + r * columns: with 2 rows and 3 columns, element 3 (r = 1, c =
// 1) lands at 1 + 1 * 3 = 4. 'T' doesn't conjugate. `last_steps` has no direction argument, so its
// `line` must already match the direction given to `first_steps`. That call handles lines over
// `plan.length`, this one over `plan.rows`; swapping the two counts would break any matrix that
// isn't square.
#define OZR_CORE_FOUR_STEPS(p, T, q, R)                                                                      \
  extern "C" {                                                                                               \
  void core_ozr_trans_ozr_##p##omatcopy(char, char, std::int64_t, std::int64_t, T, const T*, std::int64_t,   \
                                        T*, std::int64_t);                                                   \
  void core_ozr_trans_ozr_##p##imatcopy(char, char, std::int64_t, std::int64_t, T, T*, std::int64_t,         \
                                        std::int64_t);                                                       \
  std::int32_t core_ozr_dft_x##p##_4step_1_2(const ozr::dft_node*, std::int64_t, std::int64_t, T*, T*,       \
                                             ozr::dft_line_function*, std::int64_t, void*,                   \
                                             const ozr::dft_four_step_plan*, std::int64_t, std::int64_t);    \
  std::int32_t core_ozr_dft_x##p##_4step_3(T*, std::int64_t, std::int64_t, std::int64_t,                     \
                                           ozr::dft_line_function*, std::int64_t, const ozr::dft_node*,      \
                                           void*, R);                                                        \
  void core_ozr_dft_dft_##q##scal(const std::int64_t*, const R*, T*, const std::int64_t*);                   \
  void core_ozr_dft_scatter_##p##_##p(std::int64_t, std::int64_t, const T*, std::int64_t, T*, std::int64_t,  \
                                      std::int64_t);                                                         \
  }                                                                                                          \
  namespace ozr::core {                                                                                      \
  /* target := the transpose of a column-major matrix without gaps. */                                       \
  inline void transpose_matrix(std::int64_t rows, std::int64_t columns, const T* source, T* target) {        \
    core_ozr_trans_ozr_##p##omatcopy('C', 'T', rows, columns, 1, source, rows, target, columns);             \
  }                                                                                                          \
  inline void transpose_matrix(std::int64_t rows, std::int64_t columns, T* data) {                           \
    core_ozr_trans_ozr_##p##imatcopy('C', 'T', rows, columns, 1, data, rows, columns);                       \
  }                                                                                                          \
  /* Transforms across the rows, and turns each element by its angle. Without a target it works in place. */ \
  inline std::int32_t first_steps(const dft_node& node, const dft_four_step_plan& plan, T* source,           \
                                  T* target, dft_line_function* line, void* workspace, int direction) {      \
    return core_ozr_dft_x##p##_4step_1_2(&node, plan.rows, plan.length, source, target, line, plan.length,   \
                                         workspace, &plan, 0, direction);                                    \
  }                                                                                                          \
  /* The rest, where the first steps left their result in the order of the final one. */                     \
  inline std::int32_t last_steps(const dft_four_step_plan& plan, T* data, dft_line_function* line,           \
                                 void* workspace, R scale) {                                                 \
    return core_ozr_dft_x##p##_4step_3(data, plan.rows, plan.length, plan.row_distance, line, plan.rows,     \
                                       plan.row_line, workspace, scale);                                     \
  }                                                                                                          \
  inline void scale(std::int64_t count, R by, T* line) {                                                     \
    const std::int64_t next = 1;                                                                             \
    core_ozr_dft_dft_##q##scal(&count, &by, line, &next);                                                    \
  }                                                                                                          \
  /* Writes rows to neighbouring columns of the target. */                                                   \
  inline void scatter(std::int64_t length, std::int64_t rows, const T* source, std::int64_t row_distance,    \
                      T* target, std::int64_t target_distance) {                                             \
    core_ozr_dft_scatter_##p##_##p(length, rows, source, row_distance, target, target_distance, 1);          \
  }                                                                                                          \
  }
// Overloads are told apart by the element pointer, and the two forms of `transpose_matrix` by
// their number of arguments. A null target for `first_steps` is fine, since the type of `source`
// still picks the precision. With single precision data, a double passed as `by` or `scale` is
// silently converted to float. Names with C linkage carry no argument types, so the linker can't
// notice a letter paired with the wrong element type: `c` must stay with `cs` and float, `z` with
// `zd` and double.
OZR_CORE_FOUR_STEPS(c, ozr_complex8, cs, float)
OZR_CORE_FOUR_STEPS(z, ozr_complex16, zd, double)
#undef OZR_CORE_FOUR_STEPS
