// Calls Fortran-style routines as if they took their arguments by value.
#pragma once

#include <type_traits>

namespace ozr::test {

// An argument on its way into a routine that expects a P: a value is kept here and goes by its address, an
// address goes as it is.
template <class P>
class argument {
  using target = std::remove_const_t<std::remove_pointer_t<P>>;
  using value_type = std::conditional_t<std::is_void_v<target>, char, target>;

 public:
  argument(P address) : address_(address) {}
  argument(const value_type& value) requires std::is_pointer_v<P> : value_(value), address_(&value_) {}
  operator P() const { return address_; }

 private:
  value_type value_{};
  P address_;
};

template <class R, class... P, class... A>
R call(R (*routine)(P...), A... arguments) {
  return routine(argument<P>(arguments)...);
}

}  // namespace ozr::test
