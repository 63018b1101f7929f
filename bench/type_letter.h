// The letter with which the names of dense routines begin.
#pragma once

#include "common/element.h"

template <class T>
inline constexpr char type_letter = "sdcz"[ozr::type_index<T>];
