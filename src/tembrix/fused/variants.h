// The fused drivers factorise and solve in one call. Each exists for one kind of factor and one operation;
// this list of them makes their exported names and the table of what differs.
#pragma once

#include <complex>
#include <cstdint>
#include <type_traits>

#include "common/tembrix/factor_form.h"

// Expands X(w, Int, kind, mark, field, type, pivoting, op, sides), with the pivoting and the operation as the
// control array has them. The driver is ozr_pds_##w##pds_##kind##_fct_slv##mark[_seq][_nrhs]_##field.
// clang-format off
#define OZR_FOR_FUSED_VARIANTS(X, w, Int)                     \
  X(w, Int, unsym,            , real,  11, 0, 0, plain)       \
  X(w, Int, unsym,          _t, real,  11, 0, 2, exchanged)   \
  X(w, Int, sym_pos,          , real,   2, 0, 0, plain)       \
  X(w, Int, sym_indef_diag,   , real,  -2, 0, 0, plain)       \
  X(w, Int, sym_indef_bk,     , real,  -2, 1, 0, plain)       \
  X(w, Int, unsym,            , cmplx, 13, 0, 0, plain)       \
  X(w, Int, unsym,          _t, cmplx, 13, 0, 2, exchanged)   \
  X(w, Int, unsym,          _c, cmplx, 13, 0, 1, exchanged)   \
  X(w, Int, her_pos,          , cmplx,  4, 0, 0, plain)       \
  X(w, Int, her_pos,        _t, cmplx,  4, 0, 2, exchanged)   \
  X(w, Int, her_indef_diag,   , cmplx, -4, 0, 0, plain)       \
  X(w, Int, her_indef_diag, _t, cmplx, -4, 0, 2, plain)       \
  X(w, Int, her_indef_bk,     , cmplx, -4, 1, 0, plain)       \
  X(w, Int, her_indef_bk,   _t, cmplx, -4, 1, 2, exchanged)   \
  X(w, Int, sym_indef_diag,   , cmplx,  6, 0, 0, plain)       \
  X(w, Int, sym_indef_diag, _c, cmplx,  6, 0, 1, exchanged)   \
  X(w, Int, sym_indef_bk,     , cmplx,  6, 1, 0, plain)       \
  X(w, Int, sym_indef_bk,   _c, cmplx,  6, 1, 1, exchanged)
// clang-format on

namespace ozr::tembrix {

// There are no fused drivers in single precision.
template <std::int64_t type>
using fused_element = std::conditional_t<is_complex_type(type), std::complex<double>, double>;

// Plain: b meets the rows of the matrix, with their matching and scaling, and x its columns.
enum class fused_sides { plain, exchanged };

// What the sweeps do for a word of the control array; one that isn't 1 or 2 counts as 0.
constexpr operation fused_operation(std::int64_t type, std::int64_t op) {
  const operation how = solve_operation(form_of_type(type, 0), op == 1 || op == 2 ? op_of_control(op) : 0);
  if (is_complex_type(type)) return how;
  return transposes(how) ? operation::transposed : operation::plain;
}

struct fused_variant {
  std::int64_t type;
  factor_form form;
  operation op;
  fused_sides sides;

  // For complex LU transposed, `_seq` is only a second name.
  constexpr bool has_one_level_twin() const { return type != 13 || op != operation::transposed; }
};

#define OZR_DESCRIBE(w, Int, kind, mark, field, type, pivoting, op, sides) \
  {type, form_of_type(type, pivoting), fused_operation(type, op), fused_sides::sides},
inline constexpr fused_variant fused_variants[] = {OZR_FOR_FUSED_VARIANTS(OZR_DESCRIBE, , )};
#undef OZR_DESCRIBE

// The place in that table for a type of matrix and two words of the control array.
constexpr int fused_variant_for(std::int64_t type, std::int64_t pivoting, std::int64_t op) {
  const auto suits = [&](const fused_variant& variant) {
    return is_complex_type(variant.type) == is_complex_type(type) &&
           variant.form == form_of_type(type, pivoting) && variant.op == fused_operation(type, op);
  };
  return static_cast<int>(std::ranges::find_if(fused_variants, suits) - fused_variants);
}

}  // namespace ozr::tembrix
