// Makes a separator lighter by growing one side: a move takes a vertex of the separator to that side, and
// pulls its neighbours on the other side in. Moves that gain come first, then those that cost nothing, each
// in the order in which they became so, then the cheapest. A pass keeps the moves up to its best state.
#pragma once

#include <bit>
#include <limits>

#include "common/tembrix/bisection.h"

namespace ozr::tembrix {

// A growing list of numbers that finds the first one to reach a bound.
template <class Int>
class maximum_tree {
 public:
  static constexpr Int none = std::numeric_limits<Int>::min();

  explicit maximum_tree(Int room)
      : leaves_(std::bit_ceil(static_cast<std::uint64_t>(room))), nodes_(needed<Int>(2 * leaves_, none)) {}

  Int maximum() const { return nodes_[1]; }
  // The bound is at most maximum().
  Int first_reaching(Int bound) const {
    std::int64_t node = 1;
    while (node < leaves_) node = 2 * node + (nodes_[2 * node] < bound);
    return static_cast<Int>(node - leaves_);
  }

  Int append(Int number) {
    set(size_, number);
    return size_++;
  }
  void set(Int place, Int number) {
    for (std::int64_t node = leaves_ + place; node > 0 && nodes_[node] != number; node /= 2) {
      nodes_[node] = number;
      number = std::max(number, nodes_[node ^ 1]);
    }
  }
  void clear() {
    while (size_ > 0) set(--size_, none);
  }

 private:
  const std::int64_t leaves_;
  workspace<Int> nodes_;  // each the larger of nodes 2 k and 2 k + 1
  Int size_ = 0;
};

template <class Int>
class one_sided_refinement {
 public:
  // On the finest level the gains aren't updated after a move that gains.
  one_sided_refinement(const graph_view<Int>& graph, bool finest)
      : graph_(graph), finest_(finest), losses_(graph.vertices) {}

  // Grows either side and keeps the better outcome, then grows the lighter side twice.
  void refine(bisection& sides) {
    const Int limit = graph_.vertices / 6;
    bisection other = needed<side>(graph_.vertices);
    std::ranges::copy(sides, other.data());
    const std::int64_t lower_gain = pass(other.data(), lower_side, limit).gain;
    if (lower_gain >= pass(sides.data(), upper_side, limit).gain) sides = std::move(other);
    if (limit == 1) return;
    const Int moves = pass(sides.data(), weigh(graph_, sides.data()).lighter_side(), limit).moves;
    pass(sides.data(), weigh(graph_, sides.data()).lighter_side(), std::max<Int>(moves, 1));
  }

 private:
  // The heavier side's share of both, from which on a lighter separator is no improvement.
  static constexpr double worst_balance = 0.58;
  // Pulled in, but without a gain of its own. A move beside such a vertex pulls it again.
  static constexpr side pulled = side{3};
  static constexpr Int nobody = -1;

  struct prefix {
    Int moves = 0;
    std::int64_t gain = 0;
  };

  // Vertices, first in, first out. None comes twice in a pass.
  struct queue {
    workspace<Int> vertices;
    Int next = 0, end = 0;

    void push(Int v) { vertices[end++] = v; }
  };

  static double balance(const side_weights& weights) {
    return static_cast<double>(weights.heavier()) /
           static_cast<double>(weights.heavier() + weights.lighter());
  }

  // Makes up to limit + 1 moves.
  prefix pass(side* sides, side growing, Int limit) {
    start_pass(sides, growing);
    prefix now, best;
    std::int64_t best_separator = weights_[separator];
    double balance_now = 0, best_balance = balance(weights_);
    for (Int v; now.moves <= limit && (v = select()) != nobody;) {
      const Int gain = gain_[v];
      if (balance_now > worst_balance && balance_now > best_balance && gain <= 0) break;
      move(v);
      moves_[now.moves++] = v;
      now.gain += gain;
      if (gain <= 0 || !finest_) update_gains(v);
      balance_now = balance(weights_);
      if ((weights_[separator] < best_separator && balance_now < worst_balance) ||
          (weights_[separator] <= best_separator && balance_now < best_balance)) {
        best = now;
        best_separator = weights_[separator];
        best_balance = balance_now;
      }
    }
    for (const Int v : std::span(moves_.data(), best.moves)) {
      sides[v] = growing;
      for (const Int u : graph_.around(v))
        if (sides[u] != growing) sides[u] = separator;
    }
    return best;
  }

  void start_pass(const side* sides, side growing) {
    growing_ = growing;
    std::copy_n(sides, graph_.vertices, sides_.data());
    weights_ = weigh(graph_, sides);
    gaining_.next = gaining_.end = free_.next = free_.end = 0;
    losses_.clear();
    good_loss_ = maximum_tree<Int>::none;
    for (Int v = 0; v < graph_.vertices; ++v) {
      if (sides[v] != separator) continue;
      Int beside[3] = {};
      for (const Int u : graph_.around(v)) beside[sides[u]] += graph_.weight(u);
      gain_[v] = graph_.weight(v) - beside[opposite(growing)];
      loss_place_[v] = nobody;
      // A vertex that would rather go to the other side waits until its gain has risen.
      if (gain_[v] > 0 || beside[growing] > beside[opposite(growing)]) file(v);
    }
  }

  void file(Int v) {
    if (gain_[v] >= 0) return (gain_[v] > 0 ? gaining_ : free_).push(v);
    losing_[loss_place_[v] = losses_.append(gain_[v])] = v;
    good_loss_ = std::max(good_loss_, gain_[v]);
  }

  // Gains only rise.
  void raise_gain(Int v, Int by) {
    const Int before = std::exchange(gain_[v], gain_[v] + by);
    if (before > 0) return;
    if (before < 0 && loss_place_[v] != nobody)
      losses_.set(loss_place_[v], gain_[v] < 0 ? gain_[v] : maximum_tree<Int>::none);
    if (gain_[v] >= 0) return file(v);
    good_loss_ = std::max(good_loss_, gain_[v]);
  }

  Int select() {
    if (gaining_.next < gaining_.end) return gaining_.vertices[gaining_.next++];
    while (free_.next < free_.end)
      if (const Int v = free_.vertices[free_.next++]; gain_[v] == 0) return v;
    if (losses_.maximum() == maximum_tree<Int>::none) return nobody;
    const Int place = losses_.first_reaching(std::min(good_loss_, losses_.maximum()));
    losses_.set(place, maximum_tree<Int>::none);
    good_loss_ = gain_[losing_[place]];
    return losing_[place];
  }

  void move(Int v) {
    sides_[v] = growing_;
    weights_[growing_] += graph_.weight(v);
    weights_[separator] -= graph_.weight(v);
    for (const Int u : graph_.around(v)) {
      if (sides_[u] == growing_ || sides_[u] == separator) continue;
      sides_[u] = pulled;
      weights_[opposite(growing_)] -= graph_.weight(u);
      weights_[separator] += graph_.weight(u);
    }
  }

  void update_gains(Int moved) {
    const side shrinking = opposite(growing_);
    for (const Int u : graph_.around(moved)) {
      if (sides_[u] != pulled) continue;
      Int gain = graph_.weight(u);
      for (const Int x : graph_.around(u)) {
        if (sides_[x] == separator) raise_gain(x, graph_.weight(u));
        if (sides_[x] == shrinking) gain -= graph_.weight(x);
      }
      gain_[u] = gain;
    }
    for (const Int u : graph_.around(moved)) {
      if (sides_[u] != pulled) continue;
      sides_[u] = separator;
      file(u);
    }
  }

  const graph_view<Int> graph_;
  const bool finest_;
  side growing_ = lower_side;
  bisection sides_ = needed<side>(graph_.vertices);
  side_weights weights_{};
  workspace<Int> gain_ = needed<Int>(graph_.vertices);  // the weight that leaves less that pulled in
  workspace<Int> moves_ = needed<Int>(graph_.vertices / 6 + 2);
  queue gaining_{needed<Int>(graph_.vertices)}, free_{needed<Int>(graph_.vertices)};

  // The moves that lose: their gains, the vertex at each place and the place of each vertex.
  maximum_tree<Int> losses_;
  workspace<Int> losing_ = needed<Int>(graph_.vertices), loss_place_ = needed<Int>(graph_.vertices);
  Int good_loss_ = 0;  // a move that loses no more is taken without looking further
};

}  // namespace ozr::tembrix
