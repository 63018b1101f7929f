// Makes a separator lighter. A move takes one of its vertices to a side, and pulls that vertex's neighbours
// on the other side in. A pass makes the best move again and again, also one that loses, moves no vertex
// twice, and keeps the best state that it has met.
#pragma once

#include "common/tembrix/bisection.h"

namespace ozr_core::tembrix {

using namespace ozr::tembrix;
using ozr::needed;
using ozr::workspace;

// Vertices by their gains, the largest first.
template <class Int>
class gain_queue {
 public:
  explicit gain_queue(Int vertices) : heap_(needed<entry>(vertices)), place_(needed<Int>(vertices, absent)) {}

  bool empty() const { return size_ == 0; }
  Int top() const { return heap_[0].vertex; }
  Int top_gain() const { return heap_[0].gain; }

  void insert(Int vertex, Int gain) { settle(size_++, {gain, vertex}); }
  // These two pass over a vertex that isn't there.
  void add(Int vertex, Int change) {
    if (const Int at = place_[vertex]; at != absent) settle(at, {heap_[at].gain + change, vertex});
  }
  void remove(Int vertex) {
    const Int at = std::exchange(place_[vertex], absent);
    if (at != absent && at != --size_) settle(at, heap_[size_]);
  }
  void clear() {
    while (size_ > 0) place_[heap_[--size_].vertex] = absent;
  }

 private:
  static constexpr Int absent = -1;
  struct entry {
    Int gain, vertex;
  };

  // Fills the hole at `at`. An entry passes its equals on the way up, so that moves stay close to the
  // last one.
  void settle(std::int64_t at, entry moved) {
    for (; at > 0 && heap_[(at - 1) / 2].gain <= moved.gain; at = (at - 1) / 2) put(at, heap_[(at - 1) / 2]);
    for (std::int64_t child; (child = 2 * at + 1) < size_; at = child) {
      if (child + 1 < size_ && heap_[child + 1].gain > heap_[child].gain) ++child;
      if (heap_[child].gain <= moved.gain) break;
      put(at, heap_[child]);
    }
    put(at, moved);
  }
  void put(std::int64_t at, entry moved) {
    heap_[at] = moved;
    place_[moved.vertex] = static_cast<Int>(at);
  }

  workspace<entry> heap_;
  workspace<Int> place_;
  Int size_ = 0;
};

// Of two bisections of a graph the better one has no side above `heaviest_side`, then the lighter separator.
// That of uneven sides counts for more, by 16 % at 70 : 30; else every cut would drift to the bound.
inline bool better(const side_weights& one, const side_weights& other, std::int64_t heaviest_side) {
  const auto rank = [&](const side_weights& weights) {
    const double unevenness = static_cast<double>(weights.heavier() - weights.lighter()) /
                              static_cast<double>(weights.heavier() + weights.lighter() + 1);
    return std::pair(std::max(weights.heavier(), heaviest_side),
                     static_cast<double>(weights[separator]) * (1 + unevenness * unevenness));
  };
  return rank(one) < rank(other);
}

// Serves a graph and all coarser forms of it.
template <class Int>
class separator_refinement {
 public:
  separator_refinement(Int most_vertices, std::int64_t heaviest_side)
      : heaviest_side_(heaviest_side),
        toward_{gain_queue<Int>(most_vertices), gain_queue<Int>(most_vertices)},
        members_(needed<Int>(most_vertices)),
        marked_(needed<bool>(most_vertices, false)),
        changes_(needed<change>(3 * std::int64_t{most_vertices})) {}

  side_weights refine(const graph_view<Int>& graph, side* sides) {
    graph_ = graph;
    sides_ = sides;
    weights_ = weigh(graph, sides);
    member_count_ = 0;
    for (Int v = 0; v < graph.vertices; ++v)
      if (sides[v] == separator) members_[member_count_++] = v;
    // Moves to one side only carry a separator across the graph; moves to both smooth it where it lies.
    side growing = weights_.lighter_side();
    for (int pass = 0, in_vain = 0; pass < most_passes && in_vain < 2; ++pass, growing = opposite(growing))
      in_vain = improve(growing) ? 0 : in_vain + 1;
    for (int pass = 0; pass < most_passes && improve(both_sides); ++pass) {
    }
    return weights_;
  }

 private:
  static constexpr int most_passes = 8;
  static constexpr side both_sides = separator;
  // A pass ends after so many moves without gain, by the size of the separator.
  static constexpr std::int64_t least_patience = 50, most_patience = 2000;

  // In a pass a vertex is pulled in, moved, and pulled in again, at most.
  struct change {
    Int vertex;
    side from;
  };

  bool improve(side growing) {
    growing_ = growing;
    for (Int i = 0; i < member_count_; ++i) enqueue(members_[i], [](Int) {});
    const std::int64_t patience = std::clamp<std::int64_t>(3 * member_count_, least_patience, most_patience);
    side_weights best = weights_;
    std::int64_t kept_changes = change_count_ = 0;
    for (std::int64_t in_vain = 0; in_vain < patience; ++in_vain) {
      const side to = next_side();
      if (to == separator) break;
      move(toward_[to].top(), to);
      if (better(weights_, best, heaviest_side_)) {
        best = weights_;
        kept_changes = change_count_;
        in_vain = -1;
      }
    }
    for (gain_queue<Int>& queue : toward_) queue.clear();
    for (std::int64_t i = change_count_ - 1; i >= 0; --i) {
      marked_[changes_[i].vertex] = false;
      if (i >= kept_changes) sides_[changes_[i].vertex] = changes_[i].from;
    }
    weights_ = best;
    update_members(kept_changes);
    return kept_changes > 0;
  }

  // The side that the best move leads to, or `separator` when none is left.
  side next_side() const {
    const auto open = [&](side to) {
      return !toward_[to].empty() && weights_[to] + graph_.weight(toward_[to].top()) <= heaviest_side_;
    };
    const side light = weights_.lighter_side(), heavy = opposite(light);
    if (!open(heavy)) return open(light) ? light : separator;
    return open(light) && toward_[light].top_gain() >= toward_[heavy].top_gain() ? light : heavy;
  }

  void move(Int v, side to) {
    const side other = opposite(to);
    for (gain_queue<Int>& queue : toward_) queue.remove(v);
    marked_[v] = true;
    set_side(v, to);
    for (const Int u : graph_.around(v)) {
      if (sides_[u] == separator) {
        toward_[other].add(u, -graph_.weight(v));
      } else if (sides_[u] == other) {
        set_side(u, separator);
        enqueue(u, [&](Int x) { toward_[to].add(x, graph_.weight(u)); });
      }
    }
  }

  void set_side(Int v, side to) {
    changes_[change_count_++] = {v, sides_[v]};
    weights_[sides_[v]] -= graph_.weight(v);
    weights_[to] += graph_.weight(v);
    sides_[v] = to;
  }

  // The gain of a move is the weight that leaves the separator less the weight that it pulls in. What has been moved
  // waits for the next pass. Calls visit(u) for the neighbours in the separator.
  template <class Visit>
  void enqueue(Int v, const Visit& visit) {
    Int beside[3] = {};
    for (const Int u : graph_.around(v)) {
      beside[sides_[u]] += graph_.weight(u);
      if (sides_[u] == separator) visit(u);
    }
    if (marked_[v]) return;
    for (const side to : {lower_side, upper_side})
      if (growing_ != opposite(to)) toward_[to].insert(v, graph_.weight(v) - beside[opposite(to)]);
  }

  void update_members(std::int64_t kept_changes) {
    const Int before = std::exchange(member_count_, 0);
    const auto list = [&](Int v) {
      if (sides_[v] == separator && !std::exchange(marked_[v], true)) members_[member_count_++] = v;
    };
    for (Int i = 0; i < before; ++i) list(members_[i]);
    for (std::int64_t i = 0; i < kept_changes; ++i) list(changes_[i].vertex);
    for (Int i = 0; i < member_count_; ++i) marked_[members_[i]] = false;
  }

  const std::int64_t heaviest_side_;
  gain_queue<Int> toward_[2];
  workspace<Int> members_;  // of the separator, between passes
  workspace<bool> marked_;  // in a pass: has been moved
  workspace<change> changes_;
  Int member_count_ = 0;
  std::int64_t change_count_ = 0;

  graph_view<Int> graph_;
  side* sides_ = nullptr;
  side growing_ = both_sides;
  side_weights weights_{};
};

}  // namespace ozr_core::tembrix
