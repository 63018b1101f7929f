// The optimise step.
#pragma once

#include "common/sparse/records.h"

namespace ozr::sparse {

// Prepares all calls that were announced. Answers the first failure; a call that can't be prepared is none.
template <class I>
status optimize(handle<I>* matrix);

}  // namespace ozr::sparse
