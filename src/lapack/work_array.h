// The arguments `work` and `lwork` of LAPACK routines.
#pragma once

#include <cstdint>

#include "common/core/services.h"
#include "common/element.h"
#include "common/workspace.h"

namespace ozr::lapack {

// The length that a routine asks for when it is called with (array, -1).
template <class T, class Routine>
std::int64_t wish_of(const Routine& routine) {
  T wish{};
  static_cast<void>(routine(&wish, -1));
  return static_cast<std::int64_t>(std::real(wish));
}

template <class T>
class work_array {
 public:
  work_array(T* work, std::int64_t length) : work_(work), length_(length) {}

  // Whether the caller only asks for the best length.
  bool is_query() const { return length_ == -1; }

  // Stores the best length in the first element.
  void tell(std::int64_t length) const { *work_ = T(core::round_up<real_of<T>>(length)); }

  // The caller's array when it is long enough, else one that lives as long as this object; null
  // without memory.
  T* take(std::int64_t length) {
    if (length_ >= length) return work_;
    own_ = workspace<T>(length, 128);
    return own_.data();
  }

  // Runs routine(array, its length) of the core with as much as it likes, or as there is. A routine that is
  // asked with the length -1 stores its wish. The answer is `info`.
  template <class Routine>
  std::int64_t lend_to(const Routine& routine) {
    T wish{};
    if (const std::int64_t info = routine(&wish, -1); info != 0) return info;
    const auto length = static_cast<std::int64_t>(std::real(wish));
    T* const array = take(length);
    return array ? routine(array, length) : routine(work_, length_);
  }

 private:
  T* const work_;
  const std::int64_t length_;
  workspace<T> own_;
};

}  // namespace ozr::lapack
