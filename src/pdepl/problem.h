// The block that describes a Poisson or Helmholtz problem, and the lines of its grid.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "ozr/pdepl.h"

namespace ozr::pdepl {

// The conditions at the first and the last point of a line: Dirichlet, Neumann or periodic.
enum class ends { dd, dn, nd, nn, pp };

constexpr bool neumann_first(ends pair) { return pair == ends::nd || pair == ends::nn; }
constexpr bool neumann_last(ends pair) { return pair == ends::dn || pair == ends::nn; }

enum dimension { x, y, z, none };

// How a stage goes through the grid.
struct walk {
  dimension along;  // the direction of its lines
  dimension outer;  // the index that is cut into chunks
  dimension inner;  // the one that is left in 3-D
};

// Single precision in 3-D is a solver with habits of its own: it alone reads the extension count, and its
// transforms leave alone the points that are no unknowns.
template <class T>
constexpr bool is_extensible(walk through) {
  return std::is_same_v<T, float> && through.inner != none;
}

template <class T>
struct strided_line {
  T* first;
  std::int64_t step;

  T& operator[](std::int64_t i) const { return first[i * step]; }
};

// A copy of the caller's block. Where a word exists in both precisions, it is named by its double one.
class block {
 public:
  explicit block(const std::int64_t* words) { std::copy_n(words, OZR_PDEPL_WORDS, words_.begin()); }

  std::int64_t& operator[](int word) { return words_[word]; }
  std::int64_t operator[](int word) const { return words_[word]; }

  template <class T>
  T* array(int double_word) const {
    return reinterpret_cast<T*>(words_[word_for<T>(double_word)]);
  }
  template <class T>
  T scalar(int double_word) const {
    T value;
    std::memcpy(&value, &words_[word_for<T>(double_word)], sizeof value);
    return value;
  }
  const std::int64_t* integers() const {
    return reinterpret_cast<const std::int64_t*>(words_[OZR_PDEPL_INTEGERS]);
  }

  std::int64_t intervals(dimension along) const {
    return along == none ? 0 : words_[OZR_PDEPL_NX + static_cast<int>(along)];
  }
  std::int64_t points(dimension along) const { return intervals(along) + 1; }
  std::int64_t step(dimension along) const {
    return along == z ? points(x) * points(y) : along == y ? points(x) : 1;
  }
  template <class T>
  std::int64_t extension(walk through) const {
    return is_extensible<T>(through) ? words_[OZR_PDEPL_EXTENSION] : 0;
  }
  template <class T>
  strided_line<T> line(walk through, std::int64_t outer, std::int64_t inner) const {
    return {array<T>(OZR_PDEPL_GRID_D) + outer * step(through.outer) + inner * step(through.inner),
            step(through.along)};
  }

  // Work arrays count from 0.
  std::int64_t& work_bytes(int k) { return words_[OZR_PDEPL_WORK + 2 * k + 1]; }
  void set_work(int k, void* address) {
    words_[OZR_PDEPL_WORK + 2 * k] = reinterpret_cast<std::int64_t>(address);
  }
  template <class T>
  T* work(int k) const {
    return reinterpret_cast<T*>(words_[OZR_PDEPL_WORK + 2 * k]);
  }

 private:
  template <class T>
  static constexpr int word_for(int double_word) {
    return double_word + std::is_same_v<T, float>;
  }

  std::array<std::int64_t, OZR_PDEPL_WORDS> words_;
};

static_assert(OZR_PDEPL_NX == 15 && OZR_PDEPL_LINES == 24 && sizeof(block) == 39 * sizeof(std::int64_t));

}  // namespace ozr::pdepl
