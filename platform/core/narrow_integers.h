// Adapters between callers with 32-bit integers and kernels with 64-bit ones. Each lives for one call: it
// offers the kernel a wide copy, and what the kernel may write goes back to the caller when the call is over.
#pragma once

#include <cstdint>

#include "include/ozr/types.h"

namespace ozr_core {

class read_integer {
public:
  explicit read_integer(const int32_t* from) : wide_(*from) {}
  operator void*() { return &wide_; }

private:
  int64_t wide_;
};

class written_integer {
public:
  explicit written_integer(int32_t* home) : home_(home), wide_(*home) {}
  ~written_integer() { *home_ = static_cast<int32_t>(wide_); }
  written_integer(const written_integer&) = delete;
  operator void*() { return &wide_; }

private:
  int32_t* home_;
  int64_t wide_;
};

}  // namespace ozr_core

using ozr_core::read_integer;
using ozr_core::written_integer;
