// Orders vertices so that eliminating them adds few edges: next comes always one with about the
// fewest neighbours.
//
// The graph stays as small as it was. What eliminating a vertex would join, all its neighbours, is kept as
// one list, an element; a vertex lists the elements that it belongs to, and those neighbours that no element
// tells of. Vertices with equal lists are eliminated as one. Counting neighbours exactly would cost more than
// all the rest, so a count may be too high where elements overlap.
#pragma once

#include <algorithm>
#include <bit>
#include <functional>
#include <limits>

#include "common/tembrix/weighted_graph.h"

namespace ozr_core::tembrix {

using namespace ozr::tembrix;
using ozr::needed;
using ozr::workspace;

// `Index` counts the entries of all lists.
template <class Index>
class elimination_graph {
 public:
  // The vertices from `eliminated` on stay, and only count as neighbours. The lists of the others have
  // `entries` entries.
  elimination_graph(std::int64_t vertices, std::int64_t eliminated, std::int64_t entries);

  // The lists come in their vertices' order, each entry by add() and each list's end by close().
  void add(Index neighbour) { lists_[end_++] = neighbour; }
  void close() {
    node& own = nodes_[closed_++];
    own.length = end_ - own.start;
    nodes_[closed_].start = end_;
  }

  // Answers the vertices in their order. The lists are used up.
  workspace<Index> eliminate();
  // About the sum of the squares of the columns' lengths in the factor.
  double operations() const { return operations_; }

 private:
  static constexpr Index none = -1;

  // Of a vertex, or of the element that it has become.
  struct node {
    Index start;     // of its list; `none` once it's part of another
    Index length;    // of the list
    Index elements;  // that begin a vertex's list
    Index weight;    // the vertices that it stands for, negative in the element at work, 0 when eliminated
    Index degree;    // about the weight of a vertex's neighbours; an element's exact weight
    Index mark;      // of an element: 0 once it's part of another
    // Among vertices of equal degree or, in the element at work, of equal hash.
    Index next, previous;
  };

  static void absorb(node& element, Index into) {
    element.start = none;
    element.mark = 0;
    element.next = into;
  }

  void list_staying();
  void enlist(Index v);
  void delist(Index v);
  Index lightest();
  void make_element(Index pivot);
  void count_overlaps(Index pivot);
  void update_members(Index pivot);
  void join_equal_members(Index pivot);
  void settle_members(Index pivot);
  bool equal_lists(const node& one, const node& other) const;
  void append(Index v, Index to);
  void compact();
  void raise_stamp(Index distance);
  void order_by_subtrees(const Index* pivots, Index count, Index end, Index* order);

  bool stays(Index v) const { return v >= eliminated_; }
  std::span<const Index> members(Index element) const {
    return {&lists_[nodes_[element].start], static_cast<std::size_t>(nodes_[element].length)};
  }

  Index vertices_, eliminated_;
  workspace<node> nodes_;
  workspace<Index> lists_;
  workspace<Index> first_of_degree_, first_of_hash_;
  // What each vertex stands for, in the order of its elimination.
  workspace<Index> follower_, last_follower_;
  Index closed_ = 0, end_ = 0;
  Index least_degree_ = 0;
  Index left_ = 0;   // the weight of what isn't eliminated
  Index stamp_ = 1;  // marks from here on are of this step
  Index heaviest_element_ = 0;
  double operations_ = 0;
};

// Numbers vertices from 0 in the order in which they are first asked for, without an array over all of them.
template <class Int>
class local_numbers {
 public:
  explicit local_numbers(std::uint64_t most) : slots_(needed<slot>(std::bit_ceil(2 * most + 1), slot{})) {}

  Int count() const { return count_; }
  Int operator()(Int vertex) const {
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
  mutable Int count_ = 0;
};

// The same with such an array, which is smaller where most vertices may be asked for.
template <class Int>
class numbers_of_many {
 public:
  explicit numbers_of_many(std::int64_t vertices) : numbers_(needed<Int>(vertices, -1)) {}

  Int count() const { return count_; }
  Int operator()(Int vertex) const {
    if (numbers_[vertex] < 0) numbers_[vertex] = count_++;
    return numbers_[vertex];
  }

 private:
  const workspace<Int> numbers_;
  mutable Int count_ = 0;
};

// Puts the vertices `own` of a graph in order, by an elimination graph in which number(v) stands for v: 0, 1
// and so on for them, and up to `vertices` for those around them. Answers its operations.
template <class Int, class Number>
double order_by_minimum_degree(const graph_view<Int>& graph, std::span<const Int> own, std::int64_t vertices,
                               const Number& number, Int* order) {
  std::int64_t entries = 0;
  for (const Int v : own) entries += graph.degree(v);
  const auto run = [&]<class Index>(Index) {
    elimination_graph<Index> lists(vertices, std::ssize(own), entries);
    for (const Int v : own) {
      for (const Int u : graph.around(v)) lists.add(static_cast<Index>(number(u)));
      lists.close();
    }
    std::ranges::transform(lists.eliminate(), order, [&](Index v) { return own[v]; });
    return lists.operations();
  };
  constexpr std::int64_t most_narrow = std::numeric_limits<std::int32_t>::max() / 4;
  return std::max(entries, vertices) < most_narrow ? run(std::int32_t{}) : run(std::int64_t{});
}

// Whether the neighbours of each vertex are all those up to `width` away.
template <class Int>
bool is_full_band(const graph_view<Int>& graph, Int width) {
  for (Int v = 0; v < graph.vertices; ++v) {
    const Int first = std::max(v - width, Int{0}), last = std::min(v + width, graph.vertices - 1);
    if (graph.degree(v) != last - first) return false;
    if (!std::ranges::all_of(graph.around(v), [&](Int u) { return first <= u && u <= last; })) return false;
  }
  return true;
}

template <class Int>
double order_by_minimum_degree(const graph_view<Int>& graph, Int* order) {
  const workspace<Int> all = counting<Int>(graph.vertices);
  const std::span<const Int> vertices{all.begin(), all.end()};
  const Int width = graph.vertices > 0 ? graph.degree(0) : 0, end = 2 * width + 2;
  if (graph.vertices <= end || !is_full_band(graph, width))
    return order_by_minimum_degree<Int>(graph, vertices, graph.vertices, std::identity{}, order);
  // In a full band the first vertex always has the fewest neighbours, until the end is near.
  const Int before = graph.vertices - end;
  std::copy_n(all.begin(), before, order);
  const double operations =
      order_by_minimum_degree(subgraph(graph, vertices.subspan(before)), order + before);
  for (Int k = before; k < graph.vertices; ++k) order[k] += before;
  return before * (width + 1.0) * (width + 1.0) + operations;
}

// Gives the vertices `leaf` of the graph the positions from `first` on. All their other neighbours come
// later, but fill the factor as well.
template <class Int>
void order_leaf(const graph_view<Int>& graph, std::span<const Int> leaf, Int first, Int* position) {
  std::int64_t entries = 0;
  for (const Int v : leaf) entries += graph.degree(v);
  const auto order_by = [&](const auto& number) {
    for (const Int v : leaf) number(v);
    for (const Int v : leaf)
      for (const Int u : graph.around(v)) number(u);
    const workspace<Int> order = needed<Int>(std::ssize(leaf));
    order_by_minimum_degree(graph, leaf, number.count(), number, order.data());
    for (const Int v : order) position[v] = first++;
  };
  const std::int64_t most = std::ssize(leaf) + entries;
  constexpr int table_elements = 4;  // for each vertex, at least
  if (table_elements * most < graph.vertices) {
    order_by(local_numbers<Int>(most));
  } else {
    order_by(numbers_of_many<Int>(graph.vertices));
  }
}

}  // namespace ozr_core::tembrix
