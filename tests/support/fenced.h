// Arrays that touch a page which can't be read: one step outside them ends the test.
#pragma once

#include <sys/mman.h>

#include <algorithm>
#include <cstddef>
#include <vector>

namespace ozr::test {

enum class fence { before, behind };
inline constexpr fence fences[] = {fence::before, fence::behind};

// A copy of `values` that begins at such a page, or ends at one.
template <class T>
class fenced {
 public:
  fenced(const std::vector<T>& values, fence side) : count_(values.size()) {
    const std::size_t open = (count_ * sizeof(T) / page + 1) * page;
    mapped_ = open + 2 * closed;
    map_ = static_cast<char*>(mmap(nullptr, mapped_, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    mprotect(map_ + closed, open, PROT_READ | PROT_WRITE);
    data_ = reinterpret_cast<T*>(map_ + closed + (side == fence::before ? 0 : open - count_ * sizeof(T)));
    std::ranges::copy(values, data_);
  }
  ~fenced() { munmap(map_, mapped_); }
  fenced(const fenced&) = delete;

  // Writing to it ends the test too.
  void make_read_only() const { mprotect(map_ + closed, mapped_ - 2 * closed, PROT_READ); }

  T* data() const { return data_; }
  std::vector<T> values() const { return {data_, data_ + count_}; }

 private:
  static constexpr std::size_t page = 4096;
  static constexpr std::size_t closed = 256 * page;  // a step may be a whole column

  std::size_t count_, mapped_;
  char* map_;
  T* data_;
};

}  // namespace ozr::test
