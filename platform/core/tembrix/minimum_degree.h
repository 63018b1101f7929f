// Orders the leaves of a dissection: the vertex with the fewest neighbours is eliminated next, and its
// neighbours become neighbours of each other. Neighbours in the separators around the leaf count too, for
// they fill the factor as well. The leaves are small, so a list of neighbours is a row of bits.
#pragma once

#include <bit>
#include <limits>

#include "common/tembrix/weighted_graph.h"

namespace ozr_core::tembrix {

using namespace ozr::tembrix;
using ozr::workspace;

// Numbers vertices from 0 in the order in which they are first asked for, without an array over all of them.
template <class Int>
class local_numbers {
 public:
  explicit local_numbers(std::uint64_t most) : slots_(needed<slot>(std::bit_ceil(2 * most + 1), slot{})) {}

  Int count() const { return count_; }
  Int operator()(Int vertex) {
    const std::uint64_t mask = slots_.size() - 1;
    std::uint64_t at = (vertex * std::uint64_t{0x9e3779b97f4a7c15} >> 32) & mask;
    while (slots_[at].vertex >= 0 && slots_[at].vertex != vertex) at = (at + 1) & mask;
    if (slots_[at].vertex < 0) slots_[at] = {vertex, count_++};
    return slots_[at].number;
  }

 private:
  struct slot {
    Int vertex = -1, number = 0;
  };
  workspace<slot> slots_;
  Int count_ = 0;
};

// Gives the vertices `leaf` of the graph the positions from `first` on. All their other neighbours come
// later.
template <class Int>
void order_by_minimum_degree(const graph_view<Int>& graph, std::span<const Int> leaf, Int first,
                             Int* position) {
  const std::int64_t count = std::ssize(leaf);
  std::int64_t entries = 0;
  for (const Int v : leaf) entries += graph.degree(v);
  local_numbers<Int> number(std::min<std::int64_t>(count + entries, graph.vertices));
  for (const Int v : leaf) number(v);
  for (const Int v : leaf)
    for (const Int u : graph.around(v)) number(u);

  // A row has the bit of its own vertex too.
  const std::int64_t words = (number.count() + std::int64_t{63}) / 64;
  const workspace<std::uint64_t> bits = needed<std::uint64_t>(count * words, 0);
  const auto row = [&](std::int64_t i) { return &bits[i * words]; };
  const auto bit = [](std::int64_t j) { return std::uint64_t{1} << j % 64; };
  const workspace<Int> degree = needed<Int>(count);
  for (std::int64_t i = 0; i < count; ++i) {
    row(i)[i / 64] = bit(i);
    for (const Int u : graph.around(leaf[i])) {
      const Int j = number(u);
      row(i)[j / 64] |= bit(j);
    }
    degree[i] = graph.degree(leaf[i]);
  }

  constexpr Int eliminated = std::numeric_limits<Int>::max();
  for (Int step = 0; step < count; ++step) {
    Int least = eliminated;
    for (const Int d : degree) least = std::min(least, d);
    const std::int64_t pivot = std::ranges::find(degree, least) - degree.begin();
    position[leaf[pivot]] = first + step;
    degree[pivot] = eliminated;
    std::uint64_t* const joined = row(pivot);
    joined[pivot / 64] &= ~bit(pivot);
    for (std::int64_t word = 0; word * 64 < count; ++word) {
      for (std::uint64_t left = joined[word]; left; left &= left - 1) {
        const std::int64_t i = word * 64 + std::countr_zero(left);
        if (i >= count) break;
        std::uint64_t* const own = row(i);
        own[pivot / 64] &= ~bit(pivot);
        Int ones = 0;
        for (std::int64_t w = 0; w < words; ++w) ones += std::popcount(own[w] |= joined[w]);
        degree[i] = ones - 1;
      }
    }
  }
}

}  // namespace ozr_core::tembrix
