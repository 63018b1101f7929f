// The in-core factorisation on all cores.
#pragma once

#include "src/runtime/budget.h"
#include "src/tembrix/factor_arguments.h"

namespace ozr::tembrix {

template <class T, class Int>
void factorise_by_queue(const factor_arguments<T, Int>& given, std::int64_t team = machine_cores());

}  // namespace ozr::tembrix
