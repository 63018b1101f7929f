// Elements on the stack that nobody has set. Complex ones in an ordinary array begin as zeros, which small kernels would
// feel.
#pragma once

#include <cstddef>

#include "common/element.h"

namespace ozr {

template <class T, std::size_t count>
class unset_array {
 public:
  T* data() { return reinterpret_cast<T*>(reals_); }
  const T* data() const { return reinterpret_cast<const T*>(reals_); }

 private:
  alignas(64) real_of<T> reals_[count * sizeof(T) / sizeof(real_of<T>)];
};

}  // namespace ozr
