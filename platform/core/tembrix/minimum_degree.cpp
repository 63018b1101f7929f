#include "platform/core/tembrix/minimum_degree.h"

#include <cmath>

namespace ozr_core::tembrix {

// Eliminating frees at least as much of the lists as it adds. The rest is room for the new element, and some
// more so that the lists needn't be moved together often.
template <class Index>
elimination_graph<Index>::elimination_graph(std::int64_t vertices, std::int64_t eliminated,
                                            std::int64_t entries)
    : vertices_(static_cast<Index>(vertices)),
      eliminated_(static_cast<Index>(eliminated)),
      nodes_(needed<node>(vertices + 1)),
      lists_(needed<Index>((vertices > eliminated ? 2 : 1) * entries + entries / 5 + vertices)),
      first_of_degree_(needed<Index>(vertices, none)),
      first_of_hash_(needed<Index>(vertices, none)),
      follower_(needed<Index>(vertices, none)),
      last_follower_(counting<Index>(vertices)) {
  nodes_[0].start = 0;
}

template <class Index>
workspace<Index> elimination_graph<Index>::eliminate() {
  workspace<Index> order = needed<Index>(eliminated_);
  const workspace<Index> pivots = needed<Index>(eliminated_);
  if (vertices_ > eliminated_) list_staying();
  // Vertices with very many neighbours make every step slow. They come last, and count as neighbours of all.
  const double mean = end_ / (vertices_ + 1.0), dense = std::max({16.0, 3 * std::sqrt(vertices_), 8 * mean});
  Index placed = 0, pivot_count = 0, end = eliminated_;
  for (Index v = vertices_ - 1; v >= 0; --v) {
    node& own = nodes_[v];
    own.elements = 0;
    own.mark = 1;
    own.degree = own.length;
    own.weight = 1;
    if (stays(v)) continue;
    if (own.length > dense) {
      own.weight = 0;
      own.start = none;
      order[--end] = v;
    } else {
      enlist(v);
    }
  }
  left_ = vertices_ - (eliminated_ - end);
  while (placed < end) {
    const Index pivot = lightest();
    make_element(pivot);
    count_overlaps(pivot);
    update_members(pivot);
    join_equal_members(pivot);
    settle_members(pivot);
    double length = nodes_[pivot].degree + (eliminated_ - end);
    pivots[pivot_count++] = pivot;
    const Index before = placed;
    for (Index v = pivot; v != none; v = follower_[v]) {
      ++placed;
      ++length;
      operations_ += length * length;
    }
    nodes_[pivot].previous = placed - before;
  }
  for (double length = eliminated_ - end; length > 0; --length) operations_ += length * length;
  order_by_subtrees(pivots.data(), pivot_count, end, order.data());
  return order;
}

// Whoever goes through the order finds the neighbours of a vertex nearby. `previous` has the vertices that an
// element stands for, `next` the element that it became part of.
template <class Index>
void elimination_graph<Index>::order_by_subtrees(const Index* pivots, Index count, Index end, Index* order) {
  const workspace<Index>& room =
      first_of_hash_;  // the size of each subtree, then the end of what it has left
  for (Index k = 0; k < count; ++k) room[pivots[k]] = 0;
  for (Index k = 0; k < count; ++k) {
    const node& own = nodes_[pivots[k]];
    room[pivots[k]] += own.previous;
    if (own.mark == 0) room[own.next] += room[pivots[k]];
  }
  for (Index k = count; k-- > 0;) {
    const Index pivot = pivots[k];
    const node& own = nodes_[pivot];
    Index& left = own.mark == 0 ? room[own.next] : end;
    const Index top = std::exchange(left, left - room[pivot]);
    Index at = room[pivot] = top - own.previous;
    for (Index v = pivot; v != none; v = follower_[v]) order[at++] = v;
  }
}

// Their edges among each other never count.
template <class Index>
void elimination_graph<Index>::list_staying() {
  const Index entries = end_;
  for (Index v = eliminated_; v < vertices_; ++v) nodes_[v].length = 0;
  for (Index p = 0; p < entries; ++p)
    if (stays(lists_[p])) ++nodes_[lists_[p]].length;
  for (Index v = eliminated_; v < vertices_; ++v) {
    nodes_[v].start = end_;
    end_ += std::exchange(nodes_[v].length, 0);
  }
  for (Index v = 0; v < eliminated_; ++v) {
    for (Index p = nodes_[v].start; p < nodes_[v].start + nodes_[v].length; ++p) {
      if (!stays(lists_[p])) continue;
      node& staying = nodes_[lists_[p]];
      lists_[staying.start + staying.length++] = v;
    }
  }
}

template <class Index>
void elimination_graph<Index>::enlist(Index v) {
  node& own = nodes_[v];
  Index& first = first_of_degree_[own.degree];
  if (first != none) nodes_[first].previous = v;
  own.next = std::exchange(first, v);
  own.previous = none;
  least_degree_ = std::min(least_degree_, own.degree);
}

template <class Index>
void elimination_graph<Index>::delist(Index v) {
  const node& own = nodes_[v];
  if (own.next != none) nodes_[own.next].previous = own.previous;
  (own.previous != none ? nodes_[own.previous].next : first_of_degree_[own.degree]) = own.next;
}

template <class Index>
Index elimination_graph<Index>::lightest() {
  while (first_of_degree_[least_degree_] == none) ++least_degree_;
  const Index pivot = first_of_degree_[least_degree_];
  delist(pivot);
  return pivot;
}

// Its list takes in those of the pivot's elements.
template <class Index>
void elimination_graph<Index>::make_element(Index pivot) {
  node& own = nodes_[pivot];
  left_ -= own.weight;
  own.weight = 0;
  own.degree = 0;
  const auto take_from = [&](Index from, Index count, Index& to) {
    for (const Index last = from + count; from < last; ++from) {
      const Index v = lists_[from];
      node& member = nodes_[v];
      if (member.weight <= 0) continue;
      own.degree += member.weight;
      member.weight = -member.weight;
      if (!stays(v)) delist(v);
      lists_[to++] = v;
    }
  };
  if (own.elements == 0) {
    Index to = own.start;
    take_from(own.start, own.length, to);
    own.length = to - own.start;
    return;
  }
  std::int64_t most = own.length;
  for (Index k = 0; k < own.elements; ++k) most += nodes_[lists_[own.start + k]].length;
  if (end_ + std::min<std::int64_t>(most, vertices_) > lists_.size()) compact();
  const Index begin = end_;
  for (Index k = 0; k < own.elements; ++k) {
    node& element = nodes_[lists_[own.start + k]];
    take_from(element.start, element.length, end_);
    absorb(element, pivot);
  }
  take_from(own.start + own.elements, own.length - own.elements, end_);
  own.start = begin;
  own.length = end_ - begin;
}

// The mark of every element that the members belong to becomes the stamp and the weight of its other members.
template <class Index>
void elimination_graph<Index>::count_overlaps(Index pivot) {
  heaviest_element_ = std::max(heaviest_element_, nodes_[pivot].degree);
  raise_stamp(1);
  for (const Index v : members(pivot)) {
    const node& member = nodes_[v];
    for (Index p = member.start; p < member.start + member.elements; ++p) {
      node& element = nodes_[lists_[p]];
      if (element.mark >= stamp_) {
        element.mark += member.weight;
      } else if (element.mark != 0) {
        element.mark = element.degree + stamp_ + member.weight;
      }
    }
  }
}

// Drops what the new element tells of, and counts the neighbours outside it.
template <class Index>
void elimination_graph<Index>::update_members(Index pivot) {
  node& own = nodes_[pivot];
  for (const Index v : members(pivot)) {
    node& member = nodes_[v];
    Index to = member.start, outside = 0;
    std::uint64_t hash = 0;
    for (Index p = member.start; p < member.start + member.elements; ++p) {
      const Index e = lists_[p];
      node& element = nodes_[e];
      if (element.mark == 0) continue;
      if (element.mark == stamp_) {  // it lies in the new one
        absorb(element, pivot);
        continue;
      }
      outside += element.mark - stamp_;
      hash += lists_[to++] = e;
    }
    const Index elements = to - member.start, first_vertex = to;
    for (Index p = member.start + member.elements; p < member.start + member.length; ++p) {
      // Whether it's still there can't be foreseen, so this has no branches.
      const Index u = lists_[p], weight = nodes_[u].weight, stays_listed = weight > 0;
      outside += weight * stays_listed;
      hash += u * stays_listed;
      lists_[to] = u;
      to += stays_listed;
    }
    if (to == member.start && !stays(v)) {
      // Eliminating it next adds nothing.
      own.degree += member.weight;
      left_ += member.weight;
      append(v, pivot);
      continue;
    }
    lists_[to] = lists_[first_vertex];
    lists_[first_vertex] = lists_[member.start];
    lists_[member.start] = pivot;
    member.elements = elements + 1;
    member.length = to + 1 - member.start;
    member.degree = std::min(member.degree, outside);
    member.previous = static_cast<Index>((hash * 0x9e3779b97f4a7c15 >> 32) * vertices_ >> 32);
    member.next = std::exchange(first_of_hash_[member.previous], v);
  }
}

template <class Index>
void elimination_graph<Index>::join_equal_members(Index pivot) {
  raise_stamp(heaviest_element_);
  for (const Index v : members(pivot)) {
    if (nodes_[v].weight == 0) continue;
    Index one = std::exchange(first_of_hash_[nodes_[v].previous], none);
    for (; one != none && nodes_[one].next != none; one = nodes_[one].next) {
      raise_stamp(1);
      for (Index p = nodes_[one].start + 1; p < nodes_[one].start + nodes_[one].length; ++p)
        nodes_[lists_[p]].mark = stamp_;
      for (Index before = one, other = nodes_[one].next; other != none; other = nodes_[before].next) {
        if (stays(one) != stays(other) || !equal_lists(nodes_[one], nodes_[other])) {
          before = other;
          continue;
        }
        nodes_[before].next = nodes_[other].next;
        nodes_[one].weight += nodes_[other].weight;
        append(other, one);
      }
    }
  }
}

// The first one's entries are marked.
template <class Index>
bool elimination_graph<Index>::equal_lists(const node& one, const node& other) const {
  return one.length == other.length && one.elements == other.elements &&
         std::all_of(&lists_[other.start + 1], &lists_[other.start + other.length],
                     [&](Index entry) { return nodes_[entry].mark == stamp_; });
}

template <class Index>
void elimination_graph<Index>::settle_members(Index pivot) {
  node& own = nodes_[pivot];
  Index to = own.start;
  for (const Index v : members(pivot)) {
    node& member = nodes_[v];
    if (member.weight == 0) continue;
    member.weight = -member.weight;
    member.degree = std::min(member.degree + own.degree, left_) - member.weight;
    if (!stays(v)) enlist(v);
    lists_[to++] = v;
  }
  if (own.start + own.length == end_) end_ = to;
  own.length = to - own.start;
}

// Vertex v is eliminated right behind `to` and what follows that.
template <class Index>
void elimination_graph<Index>::append(Index v, Index to) {
  nodes_[v].weight = 0;
  nodes_[v].start = none;
  follower_[last_follower_[to]] = v;
  last_follower_[to] = last_follower_[v];
}

// Moves the lists together. Meanwhile a list's first entry stands in its node, and the node's number,
// inverted, in its place.
template <class Index>
void elimination_graph<Index>::compact() {
  for (Index v = 0; v < vertices_; ++v) {
    node& own = nodes_[v];
    if (own.start != none && own.length > 0) own.start = std::exchange(lists_[own.start], ~v);
  }
  const Index last = std::exchange(end_, 0);
  for (Index p = 0; p < last;) {
    if (lists_[p] >= 0) {
      ++p;
      continue;
    }
    node& own = nodes_[~lists_[p]];
    lists_[p] = own.start;
    own.start = end_;
    std::copy_n(&lists_[p], own.length, &lists_[end_]);
    end_ += own.length;
    p += own.length;
  }
}

// Above all marks, which are below the old stamp and `distance`.
template <class Index>
void elimination_graph<Index>::raise_stamp(Index distance) {
  stamp_ += distance;
  if (stamp_ < std::numeric_limits<Index>::max() - 2 * vertices_) return;
  for (Index v = 0; v < vertices_; ++v) nodes_[v].mark = std::min<Index>(nodes_[v].mark, 1);
  stamp_ = 2;
}

template class elimination_graph<std::int32_t>;
template class elimination_graph<std::int64_t>;

}  // namespace ozr_core::tembrix
