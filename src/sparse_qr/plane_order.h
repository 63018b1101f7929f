// The order of a large mesh in the plane: a dissection whose separators are levels of a breadth-first search, then
// minimum degree in the parts that they leave. It takes hardly longer than minimum degree alone, and leaves up to half
// as many operations. Parts share no neighbours, so they are ordered side by side.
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

namespace ozr::sparse_qr {

template <class I>
class plane_order {
 public:
  // The graph is as order_to_factorise takes it. `position` receives that of each vertex.
  plane_order(const tembrix::graph_view<I>& graph, I* position)
      : graph_(graph),
        position_(position),
        vertex_at_(graph.vertices < smallest_mesh ? 0 : graph.vertices),
        queue_(vertex_at_.size()),
        mark_(workspace<I>::zeroed(vertex_at_.size())) {}

  explicit operator bool() const { return vertex_at_ && queue_ && mark_; }

  // False when the graph is small or no such mesh.
  bool cut() {
    if (vertex_at_.size() == 0) return false;
    std::iota(vertex_at_.begin(), vertex_at_.end(), I{0});
    std::copy(vertex_at_.begin(), vertex_at_.end(), position_);
    cut_part({0, graph_.vertices}, 0);
    return part_count_ > 1;
  }

  // Answers the core's error word.
  I order_parts() const {
    tembrix::metis_control_record<I> control{};
    tembrix::metis_graph_record<I> whole{};
    whole.vertices = graph_.vertices;
    whole.start = graph_.start;
    whole.neighbours = graph_.neighbours;
    I errors[1 + most_parts] = {};
    core::partitioner::allocate_workspace(&control, &whole, I{1}, &errors[most_parts]);
    if (errors[most_parts]) return errors[most_parts];
    parallel_pieces(thread_budget(), part_count_, [&](std::int64_t i) {
      tembrix::metis_graph_record<I> part{};
      part.vertices = static_cast<I>(parts_[i].size());
      part.labels = &vertex_at_[parts_[i].begin];
      core::partitioner::order_by_degree(&control, &part, position_, static_cast<I>(parts_[i].end),
                                         &errors[i]);
    });
    core::partitioner::free_workspace(&control, &whole);
    return *std::ranges::max_element(errors, {}, [](I error) { return error != 0; });
  }

 private:
  static constexpr std::int64_t smallest_mesh = 50'000;
  // On top of each other: further ones take as long as they save.
  static constexpr int most_cuts = 3, most_parts = 1 << most_cuts;

  // Puts a separator behind the two sides that it leaves of these positions, and goes on with those.
  void cut_part(range positions, int cuts) {
    const std::int64_t size = positions.size();
    const range middle = cuts < most_cuts ? find_middle(positions) : range();
    // It has a vertex for each step along the side of a square. In narrow strips minimum degree is as good.
    const double across = std::pow(static_cast<double>(middle.size()), 2) / static_cast<double>(size);
    if (across < 1.0 / 16 || across > 4) {
      // Among equals minimum degree takes the first, and does best in the order that the mesh came in.
      std::sort(&vertex_at_[positions.begin], &vertex_at_[positions.begin] + size);
      parts_[part_count_++] = positions;
      return;
    }
    std::rotate(&queue_[middle.begin], &queue_[middle.end], &queue_[size]);
    for (std::int64_t k = 0; k < size; ++k) {
      vertex_at_[positions.begin + k] = queue_[k];
      position_[queue_[k]] = static_cast<I>(positions.begin + k);
    }
    const std::int64_t upper = positions.begin + middle.begin;
    cut_part({positions.begin, upper}, cuts + 1);
    cut_part({upper, positions.end - middle.size()}, cuts + 1);
  }

  // Queues these vertices by their distance from one at the end, and answers the level in the middle. None if most
  // are out of reach; the others come last.
  range find_middle(range positions) {
    // Small parts that hang on nothing stand at the ends.
    I from = vertex_at_[positions.begin + positions.size() / 2];
    std::int64_t reached = 0;
    range middle;
    for (int pass = 0; pass < 2; ++pass) {
      const std::int64_t half = std::exchange(reached, 0) / 2;
      ++stamp_;
      const auto reach = [&](I vertex) {
        if (std::exchange(mark_[vertex], stamp_) != stamp_) queue_[reached++] = vertex;
      };
      reach(from);
      for (range level = {0, 1}; !level.empty(); level = {level.end, reached}) {
        if (level.begin <= half) middle = level;
        for (std::int64_t k = level.begin; k < level.end; ++k) {
          for (const I v : graph_.around(queue_[k]))
            if (position_[v] >= positions.begin && position_[v] < positions.end) reach(v);
        }
      }
      from = queue_[reached - 1];
    }
    if (2 * reached < positions.size()) return {};
    for (std::int64_t k = positions.begin; k < positions.end; ++k)
      if (mark_[vertex_at_[k]] != stamp_) queue_[reached++] = vertex_at_[k];
    return middle;
  }

  const tembrix::graph_view<I> graph_;
  I* const position_;
  workspace<I> vertex_at_, queue_, mark_;
  I stamp_ = 0;
  range parts_[most_parts];
  int part_count_ = 0;
};

}  // namespace ozr::sparse_qr
