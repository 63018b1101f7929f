// What kind of mesh a large graph is, by the levels of a breadth-first search from a vertex at its end. Regular ones in
// the plane are cut at such levels, and their parts ordered by minimum degree. That takes no longer than minimum degree
// alone, and leaves up to half as many operations. Parts share no neighbours, so they are ordered side by side.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <utility>

#include "common/core/partitioner.h"
#include "common/share.h"
#include "common/tembrix/weighted_graph.h"
#include "common/workspace.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::tembrix {

template <class Int>
class mesh_levels {
 public:
  // Both arrays have an element for each vertex, and receive the order.
  mesh_levels(const graph_view<Int>& graph, Int* vertex_at, Int* position)
      : graph_(graph), vertex_at_(vertex_at), position_(position), queue_(graph.vertices) {
    if (!queue_) return;
    std::iota(vertex_at, vertex_at + graph.vertices, Int{0});
    std::fill_n(position, graph.vertices, Int{0});
    // Small parts that hang on nothing often stand at the ends.
    search({0, graph.vertices}, graph.vertices / 2);
    if (are_connected() || are_regular()) search({0, graph.vertices}, queue_[reached_ - 1]);
  }

  explicit operator bool() const { return static_cast<bool>(queue_); }

  // There levels are as wide as separators. Where far vertices are neighbours they are wider still. A few such edges give
  // a plane levels like those in space, but not near the end.
  bool are_in_space() const {
    // Times the root of the entries. Graded meshes come near, others to half of it.
    constexpr double widest_in_plane = 1.7;
    const double surface = std::pow(static_cast<double>(graph_.vertices), 2.0 / 3),
                 widest = static_cast<double>(widest_);
    // From the corner of a cube there are 17, and in such planes 25 or more.
    constexpr std::int64_t most_near_levels = 20;
    return are_connected() && widest > widest_in_plane * std::sqrt(graph_.entries()) &&
           widest < 3 * surface && near_levels_ < most_near_levels;
  }

  bool are_regular_in_plane() const { return are_regular() && cross({0, graph_.vertices}); }

  // Cuts the mesh, and orders the parts. Answers the core's error word.
  Int order() {
    cut({0, graph_.vertices}, 1);
    // Among equals minimum degree takes the first, and does best in the order that the mesh came in. What has no
    // position yet has that where its part begins.
    std::iota(queue_.begin(), queue_.end(), Int{0});
    for (Int v = 0; v < graph_.vertices; ++v) vertex_at_[queue_[std::max(position_[v], ~position_[v])]++] = v;
    metis_control_record<Int> control{};
    metis_graph_record<Int> whole{};
    whole.vertices = graph_.vertices;
    whole.start = graph_.start;
    whole.neighbours = graph_.neighbours;
    Int errors[1 + most_parts] = {};
    core::partitioner::allocate_workspace(&control, &whole, Int{1}, &errors[most_parts]);
    if (errors[most_parts]) return errors[most_parts];
    parallel_pieces(thread_budget(), part_count_, [&](std::int64_t i) {
      metis_graph_record<Int> part{};
      part.vertices = static_cast<Int>(parts_[i].size());
      part.labels = &vertex_at_[parts_[i].begin];
      core::partitioner::order_by_degree(&control, &part, position_, static_cast<Int>(parts_[i].end),
                                         &errors[i]);
    });
    core::partitioner::free_workspace(&control, &whole);
    // A part that failed has no positions.
    for (const Int error : errors)
      if (error) return error;
    for (Int v = 0; v < graph_.vertices; ++v) vertex_at_[position_[v]] = v;
    return 0;
  }

 private:
  // On top of each other: further ones take as long as they save.
  static constexpr int most_cuts = 3, most_parts = 1 << most_cuts;
  static constexpr std::int64_t near_vertices = 1000;  // the first of a search

  bool are_connected() const { return reached_ == graph_.vertices; }

  // Nearly all vertices lead on to the next level. Of other meshes half or two thirds do: their levels are ragged, and
  // minimum degree finds far smaller separators.
  bool are_regular() const {
    constexpr double nearly_all = 0.9;
    return static_cast<double>(leading_) > nearly_all * static_cast<double>(graph_.vertices);
  }

  // Whether the middle level is about as long as the side of a square. In narrow strips minimum degree is as good.
  bool cross(range part) const {
    const double across = std::pow(static_cast<double>(middle_.size()), 2) / static_cast<double>(part.size());
    return across > 1.0 / 16 && across < 4;
  }

  // Queues the vertices of a part by their distance from one of them; those out of reach come last. Those within reach
  // change to the other mark of their part: its first position, or the complement of that.
  void search(range part, Int from) {
    const Int own = position_[from];
    Int* const queue = &queue_[part.begin];
    reached_ = widest_ = leading_ = near_levels_ = 0;
    const auto reach = [&](Int v) {
      if (position_[v] != own) return;
      position_[v] = ~own;
      queue[reached_++] = v;
    };
    reach(from);
    for (range level = {0, 1}; !level.empty(); level = {level.end, reached_}) {
      if (level.begin <= part.size() / 2) middle_ = level;
      widest_ = std::max(widest_, level.size());
      near_levels_ += level.end < near_vertices;
      for (std::int64_t k = level.begin; k < level.end; ++k) {
        const std::int64_t before = reached_;
        for (const Int v : graph_.around(queue[k])) reach(v);
        leading_ += reached_ > before;
      }
    }
    if (reached_ < part.size())
      std::copy_if(&vertex_at_[part.begin], &vertex_at_[part.end], queue + reached_,
                   [&](Int v) { return position_[v] == own; });
  }

  // Puts the middle level behind the two sides that it leaves, and goes on with those.
  void cut(range part, int cuts) {
    if (!cross(part)) return void(parts_[part_count_++] = part);
    const Int* const queue = &queue_[part.begin];
    std::rotate_copy(queue + middle_.begin, queue + middle_.end, queue + part.size(),
                     std::copy_n(queue, middle_.begin, &vertex_at_[part.begin]));
    const std::int64_t upper = part.begin + middle_.begin, separator = part.end - middle_.size();
    for (std::int64_t k = upper; k < part.end; ++k)
      position_[vertex_at_[k]] = static_cast<Int>(k < separator ? upper : k);
    // Levels come in the order of those before them, so these two stand at the ends of the separator.
    const std::pair<range, Int> sides[] = {{{part.begin, upper}, vertex_at_[upper - 1]},
                                           {{upper, separator}, vertex_at_[upper]}};
    for (const auto& [side, end] : sides) {
      middle_ = {};
      if (cuts < most_cuts && side.size() > most_leaf_vertices) search(side, end);
      cut(side, cuts + 1);
    }
  }

  const graph_view<Int> graph_;
  Int *const vertex_at_, *const position_;
  const workspace<Int> queue_;
  // Of the last search: the vertices within reach, those that lead on to others, the most in one level, the levels of those
  // near the end, and the level in the middle.
  std::int64_t reached_ = 0, leading_ = 0, widest_ = 0, near_levels_ = 0;
  range middle_;
  range parts_[most_parts];
  int part_count_ = 0;
};

}  // namespace ozr::tembrix
