// Scratch memory of kernels.
#pragma once

#include <memory>

#include "platform/core/services.h"

namespace ozr_core {

struct block_releaser {
  void operator()(void* block) const { ozr_serv_free(block); }
};
template <class T>
using scratch = std::unique_ptr<T[], block_releaser>;

// Both are null when memory is refused.
template <class T>
scratch<T> new_scratch(int64_t count) {
  return scratch<T>(static_cast<T*>(ozr_serv_malloc(count * sizeof(T), 0)));
}
template <class T>
scratch<T> new_zeroed_scratch(int64_t count) {
  return scratch<T>(static_cast<T*>(ozr_serv_calloc(count, sizeof(T), 0)));
}

}  // namespace ozr_core
