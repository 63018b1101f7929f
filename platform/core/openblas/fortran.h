// Calls of LAPACK's own routines from the functions that the linker puts in their place.
#pragma once

#include <cstddef>
#include <type_traits>

namespace ozr_core {

// Compiled Fortran expects the length of each letter behind the arguments. Those that are too many do no harm.
template <class... Parameters>
void call(void (*routine)(Parameters...), std::type_identity_t<Parameters>... arguments) {
  using with_lengths = void(Parameters..., std::size_t, std::size_t, std::size_t);
  reinterpret_cast<with_lengths*>(reinterpret_cast<void*>(routine))(arguments..., 1, 1, 1);
}

}  // namespace ozr_core
