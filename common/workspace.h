// Scratch memory and arrays on their way into a handle.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

#include "common/core/services.h"

namespace ozr {

// An array of `count` elements from the core's allocator, uninitialised. It is false when the memory was
// refused, the size doesn't fit 64 bits or `count` is negative; an array of 0 elements is a real block.
template <class T>
class workspace {
 public:
  workspace() = default;
  explicit workspace(std::int64_t count, std::int32_t alignment = 64) : count_(count) {
    std::int64_t bytes = 0;
    if (count < 0 || __builtin_mul_overflow(count, static_cast<std::int64_t>(sizeof(T)), &bytes)) return;
    data_ = static_cast<T*>(core::allocate(bytes > 0 ? bytes : 1, alignment));
  }
  // The same with every element set to `value`.
  static workspace filled(std::int64_t count, T value) {
    workspace made(count);
    if (made) std::fill(made.begin(), made.end(), value);
    return made;
  }
  static workspace zeroed(std::int64_t count) { return filled(count, T{}); }
  // Takes over a block of the core's allocator, or none.
  static workspace of_owner(T* block) {
    workspace taken;
    taken.data_ = block;
    return taken;
  }
  workspace(workspace&& other) noexcept { swap(other); }
  workspace& operator=(workspace&& other) noexcept {
    workspace(std::move(other)).swap(*this);
    return *this;
  }
  ~workspace() {
    if (data_) core::release(data_);
  }

  explicit operator bool() const { return data_ != nullptr; }
  T* data() const { return data_; }
  std::int64_t size() const { return count_; }
  T& operator[](std::int64_t i) const { return data_[i]; }
  T* begin() const { return data_; }
  T* end() const { return data_ + count_; }

  // Gives back what lies behind the first `count` elements.
  void shrink(std::int64_t count) {
    void* const shorter = core::reallocate(data_, std::max<std::int64_t>(count * sizeof(T), 1));
    if (shorter) data_ = static_cast<T*>(shorter);
    count_ = count;
  }

  // Hands the block to a new owner, who gives it back to the core's allocator.
  [[nodiscard]] T* release_to_owner() { return std::exchange(data_, nullptr); }

 private:
  void swap(workspace& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(count_, other.count_);
  }

  T* data_ = nullptr;
  std::int64_t count_ = 0;
};

// For code that asks for memory at every step and can do nothing without it: throws std::bad_alloc, which the
// entry point turns into its status.
template <class T>
workspace<T> needed(std::int64_t count) {
  workspace<T> made(count);
  if (!made) throw std::bad_alloc();
  return made;
}

template <class T>
workspace<T> needed(std::int64_t count, T value) {
  workspace<T> made = needed<T>(count);
  std::fill(made.begin(), made.end(), value);
  return made;
}

// For a std::vector of thousands of elements. Whatever the system's allocator gives back, it has to fetch anew, page by
// page, in the next call.
template <class T>
struct core_memory {
  using value_type = T;

  T* allocate(std::size_t count) { return needed<T>(count).release_to_owner(); }
  void deallocate(T* block, std::size_t) { core::release(block); }
  bool operator==(const core_memory&) const = default;
};

}  // namespace ozr
