// Adapters between callers with 32-bit integers and kernels with 64-bit ones. Each lives for one call: it
// offers the kernel a wide copy, and returns to the caller what the kernel may have written.
#pragma once

#include <cstdint>

#include "ozr/types.h"

namespace ozr_core {

// For the lengths of arrays.
constexpr int64_t min(int64_t a, int64_t b) { return a < b ? a : b; }
constexpr int64_t max(int64_t a, int64_t b) { return a < b ? b : a; }

// What `info` says when the wide copy of an array has no place. No argument has this position.
constexpr int32_t no_memory = -1002;

// Callers may pass null for an integer that the options make meaningless, such as `il` and `iu`.
class read_integer {
 public:
  explicit read_integer(const int32_t* from) : wide_(from ? *from : 0) {}
  operator void*() { return &wide_; }

 private:
  int64_t wide_;
};

class written_integer {
 public:
  explicit written_integer(int32_t* home) : home_(home), wide_(home ? *home : 0) {}
  ~written_integer() {
    if (home_) *home_ = static_cast<int32_t>(wide_);
  }
  written_integer(const written_integer&) = delete;
  operator void*() { return &wide_; }

 private:
  int32_t* home_;
  int64_t wide_;
};

class read_integers {
 public:
  read_integers(const int32_t* from, int64_t count);
  ~read_integers();
  read_integers(const read_integers&) = delete;
  explicit operator bool() const { return wide_ != nullptr; }
  operator void*() { return wide_; }

 protected:
  int64_t count_;
  int64_t near_[64];  // small problems need no memory
  int64_t* wide_;
};

class written_integers : public read_integers {
 public:
  written_integers(int32_t* home, int64_t count) : read_integers(home, count), home_(home) {}
  ~written_integers();

 private:
  int32_t* home_;
};

}  // namespace ozr_core
