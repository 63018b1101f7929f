// What the child of a fork finds. It has just the thread that forked, so whatever another thread had begun
// stays as it was for ever: a lock that it held, a value that it was making, a library that it was loading.
//
// Each library has these for itself. One that a section calls into must not begin sections of its own there.
#pragma once

#include <atomic>
#include <mutex>
#include <type_traits>

namespace ozr::os {

// Forks of other threads wait for the end of a section, so it must be short. Sections may lie within each
// other, and many threads may be in theirs at the same time.
class unforked_section {
 public:
  // Waits while a fork is under way.
  unforked_section() noexcept;
  // Doesn't wait: while a fork is under way, it is false and protects nothing.
  explicit unforked_section(std::try_to_lock_t) noexcept : is_begun_(try_begin()) {}
  unforked_section(const unforked_section&) = delete;
  ~unforked_section();

  explicit operator bool() const noexcept { return is_begun_; }

 private:
  static bool try_begin() noexcept;

  bool is_begun_;
};

// The result of the first call of make(), for the life of the process. Each lambda has its own. Takes the
// place of function-local statics that aren't constants.
template <class Make>
const auto& made_once(const Make& make) {
  static_assert(std::is_class_v<Make>, "functions of one type would share the result");
  using value = std::invoke_result_t<const Make&>;
  static_assert(std::is_trivially_destructible_v<value>, "threads may use it while the process ends");
  static constinit std::atomic<const value*> known{nullptr};
  if (const value* const made = known.load(std::memory_order_acquire)) return *made;
  const unforked_section section;
  static const value made = make();
  known.store(&made, std::memory_order_release);
  return made;
}

// For what other threads hold too long to be waited for: every child calls reset() before it goes on. To be
// made while the library is loaded, for as long as it is.
struct child_reset {
  explicit child_reset(void (*reset)()) noexcept;
  child_reset(const child_reset&) = delete;

  void (*const reset)();
  const child_reset* const next;
};

// For a library of ours that this one has just opened, still within the section. A fork that had begun by then
// calls none of the new library's handlers, so those of this one call them.
void join_forks(void* library) noexcept;

}  // namespace ozr::os
