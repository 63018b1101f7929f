// The fused drivers as the layer calls them.
#pragma once

#include "src/tembrix/fused/arguments.h"

namespace ozr::tembrix {

// What the name of a driver says beside its variant.
struct fused_mode {
  bool sequential;  // `_seq`: the tree counts as one level
  bool several;     // `_nrhs`
};

// `variant` is a place in fused_variants. Answers the error word, or 0 where it leaves that alone.
template <class T, class Int>
Int factorise_and_solve(int variant, fused_mode mode, const fused_arguments<Int>& given);

// The whole solve for the record's columns, in one level, with the variant that the type of the matrix and
// the control array ask for.
template <class T, class Int>
void solve_with_fused_factor(const fused_arguments<Int>& given);

// Refines x by as many steps as the control array allows.
template <class T, class Int>
void refine_with_fused_factor(fused_mode mode, const fused_arguments<Int>& given);

}  // namespace ozr::tembrix
