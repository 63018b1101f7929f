// Cuts a small graph between the levels of a breadth-first search from an outlying vertex. On a mesh these
// are fronts that run from corner to corner, and shorter than those parallel to its faces.
#pragma once

#include "common/tembrix/bisection.h"

namespace ozr::tembrix {

template <class Int>
class level_structure {
 public:
  // The search for an outlying vertex ends when it has read about `effort` vertices and neighbours.
  level_structure(const graph_view<Int>& graph, std::int64_t effort, std::int64_t widest_level)
      : graph_(graph),
        searches_left_(effort / (std::int64_t{graph.vertices} + graph.entries()) + 2),
        widest_level_(widest_level) {}

  // The lowest levels, until they hold more than half of the weight, are the lower side. No separator yet. Empty where
  // more vertices than allowed share a level with the median one, seen from the first root.
  bisection cut() {
    const Int root = outlying_vertex();
    if (root == nobody) return {};
    // Vertices of other components keep the levels that the search for the root left them with.
    search_from(root);
    balance();
    const std::int64_t half = graph_.total_weight() / 2;
    const grouping<Int> levels = by_level(0);
    bisection sides = needed<side>(graph_.vertices, upper_side);
    for (const Int v : levels.members_of(0)) sides[v] = lower_side;
    std::int64_t weight = 0;
    for (Int i = 0; i < levels.start[depth_ + 1] && weight <= half; ++i) {
      sides[levels.members[i]] = lower_side;
      weight += graph_.weight(levels.members[i]);
    }
    return sides;
  }

 private:
  static constexpr Int nobody = -1;

  // Writes the levels of the root's component, and answers how many vertices it has.
  Int search_from(Int root) {
    std::ranges::fill(reached_, false);
    Int end = 0;
    const auto reach = [&](Int v, Int level) {
      reached_[v] = true;
      depth_ = level_[v] = level;
      queue_[end++] = v;
    };
    reach(root, 0);
    for (Int next = 0; next < end; ++next)
      for (const Int u : graph_.around(queue_[next]))
        if (!reached_[u]) reach(u, level_[queue_[next]] + 1);
    return end;
  }

  Int search_afresh(Int root) {
    --searches_left_;
    tried_[root] = true;
    std::ranges::fill(level_, 0);
    return search_from(root);
  }

  // The first of the least degree among the vertices that are neither tried nor reached.
  Int next_root() const {
    Int root = nobody;
    for (Int v = 0; v < graph_.vertices; ++v)
      if (!tried_[v] && !reached_[v] && (root == nobody || graph_.degree(v) < graph_.degree(root))) root = v;
    return root;
  }

  // Looks for a component that holds most of the graph, and in it for the deepest structure.
  Int outlying_vertex() {
    for (Int root = next_root();;) {
      const std::int64_t inside = search_afresh(root), outside = graph_.vertices - inside;
      // The component and the rest are the two sides already.
      if (depth_ > 0 && 2 * std::min(inside, outside) > std::max(inside, outside)) return root;
      const Int other = outside > inside && searches_left_ > 0 ? next_root() : nobody;
      if (other == nobody) {
        const Int median = level_[queue_[inside / 2]];
        return std::ranges::count(level_, median) > widest_level_ ? nobody : deepest_root(root);
      }
      root = other;
    }
  }

  // Tries roots in the last level of the best structure so far. Of two that are equally deep the one with the
  // lighter middle level is better.
  Int deepest_root(Int best_root) {
    std::ranges::fill(tried_, false);
    tried_[best_root] = true;
    const workspace<Int> best_level = needed<Int>(graph_.vertices);
    std::ranges::copy(level_, best_level.data());
    Int best_depth = depth_;
    std::int64_t best_middle = std::ranges::count(level_, depth_ / 2);
    const auto candidate = [&](Int v) { return best_level[v] == best_depth && !tried_[v]; };
    for (Int next = 0; next < graph_.vertices && searches_left_ > 0;) {
      const Int v = next++;
      if (!candidate(v)) continue;
      Int root = v;
      for (const Int u : graph_.around(v))
        if (candidate(u) && graph_.degree(u) < graph_.degree(root)) root = u;
      for (const Int u : graph_.around(root))
        if (candidate(u)) tried_[u] = true;
      search_afresh(root);
      const std::int64_t middle = balance();
      if (depth_ > best_depth || (depth_ == best_depth && middle < best_middle)) {
        std::ranges::copy(level_, best_level.data());
        best_root = root;
        best_depth = depth_;
        best_middle = middle;
        next = 0;
      }
    }
    return best_root;
  }

  // Group k holds level `lowest` + k, up to the depth. The last group holds all others.
  grouping<Int> by_level(Int lowest) const {
    const Int others = depth_ - lowest + 1;
    workspace<Int> group_of = needed<Int>(graph_.vertices);
    for (Int v = 0; v < graph_.vertices; ++v)
      group_of[v] = level_[v] < lowest || level_[v] > depth_ ? others : level_[v] - lowest;
    return group_by(std::move(group_of), Int{others + 1});
  }

  bool is_dead_end(Int v) const {
    return std::ranges::none_of(graph_.around(v), [&](Int u) { return level_[u] > level_[v]; });
  }

  static double evenness(const side_weights& weights) {
    return static_cast<double>(weights.lighter() + 1) / static_cast<double>(weights.heavier() + 1);
  }

  // Lets the dead ends sink below the middle level, those of one higher level after the other, as long as the
  // weights below and above the middle get no less even. Answers the weight that stays in the middle.
  std::int64_t balance() {
    const Int middle = depth_ / 2;
    const auto side_of = [&](Int level) {
      return level < middle ? lower_side : level > middle ? upper_side : separator;
    };
    side_weights weights{}, best{};
    for (Int v = 0; v < graph_.vertices; ++v) {
      weights[side_of(level_[v])] += graph_.weight(v);
      best[level_[v] == middle && is_dead_end(v) ? lower_side : side_of(level_[v])] += graph_.weight(v);
    }
    const grouping<Int> levels = by_level(middle - 1);
    // The vertices that a step has lowered, each with the level that it came from.
    Int lowered = 0;
    const auto lower = [&](Int v) {
      if (!std::exchange(is_lowered_[v], true)) lowered_[lowered++] = {v, level_[v]};
      weights[side_of(level_[v])] -= graph_.weight(v);
      weights[side_of(--level_[v])] += graph_.weight(v);
    };
    for (Int top = middle; top < depth_; ++top) {
      sink(levels.members_of(top - middle + 1), top, middle - 1, lower);
      if (top == middle) sink(levels.members_of(0), middle - 1, middle - 1, lower);
      const bool worse = evenness(best) > evenness(weights);
      for (const auto& [v, level] : std::span(lowered_.data(), std::exchange(lowered, 0))) {
        is_lowered_[v] = false;
        if (worse) level_[v] = level;
      }
      if (worse) break;
      best = weights;
    }
    return best[separator];
  }

  // Lowers the dead ends among some vertices of level `top`, and those that become dead ends by that, down to
  // level `bottom`. Only a lowered vertex and its neighbours can.
  template <class Lower>
  void sink(std::span<const Int> vertices, Int top, Int bottom, const Lower& lower) {
    Int suspects = static_cast<Int>(std::ranges::copy(vertices, queue_.data()).out - queue_.data());
    for (Int level = top; suspects > 0; --level) {
      Int sunk = 0;
      for (const Int v : std::span(queue_.data(), std::exchange(suspects, 0))) {
        is_suspect_[v] = false;
        if (level_[v] == level && is_dead_end(v)) lower(sunk_[sunk++] = v);
      }
      if (level == bottom) return;
      const auto suspect = [&](Int v) {
        if (level_[v] == level - 1 && !std::exchange(is_suspect_[v], true)) queue_[suspects++] = v;
      };
      for (const Int v : std::span(sunk_.data(), sunk)) {
        suspect(v);
        for (const Int u : graph_.around(v)) suspect(u);
      }
    }
  }

  struct lowered_vertex {
    Int vertex, from;
  };

  const graph_view<Int> graph_;
  std::int64_t searches_left_;
  const std::int64_t widest_level_;
  Int depth_ = 0;
  workspace<Int> level_ = needed<Int>(graph_.vertices);
  workspace<Int> queue_ = needed<Int>(graph_.vertices), sunk_ = needed<Int>(graph_.vertices);
  workspace<lowered_vertex> lowered_ = needed<lowered_vertex>(graph_.vertices);
  workspace<bool> reached_ = needed<bool>(graph_.vertices, false),
                  tried_ = needed<bool>(graph_.vertices, false);
  workspace<bool> is_lowered_ = needed<bool>(graph_.vertices, false);
  workspace<bool> is_suspect_ = needed<bool>(graph_.vertices, false);
};

}  // namespace ozr::tembrix
