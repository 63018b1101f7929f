/*
 * Widens up to 64 integers inside the object and longer arrays in allocated memory, which the
 * destructors copy back, if written, and then release.
 */
#include "platform/core/narrow_integers.h"

#include <algorithm>
#include <iterator>

#include "platform/core/services.h"

namespace ozr_core {

// Kept out of line: a thousand wrappers use them.

read_integers::read_integers(const int32_t* from, int64_t count) : count_(max(count, 0)), wide_(near_) {
  if (count_ > std::ssize(near_))
    wide_ = static_cast<int64_t*>(ozr_serv_allocate(count_ * sizeof(int64_t), 0));
  if (wide_) std::copy_n(from, count_, wide_);
}

read_integers::~read_integers() {
  if (wide_ != near_) ozr_serv_deallocate(wide_);
}

// Runs before the base destructor, so wide_ still exists; if its allocation failed, the caller's
// array stays untouched.
written_integers::~written_integers() {
  if (wide_)
    std::transform(wide_, wide_ + count_, home_, [](int64_t wide) { return static_cast<int32_t>(wide); });
}

}  // namespace ozr_core
