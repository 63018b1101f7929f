#include "src/lapack/task_graph.h"

#include <atomic>
#include <new>

#include "platform/wvt/wvt.h"

namespace ozr::lapack {

struct lookahead_graph::run_state {
  const lookahead_graph& graph;
  factorisation_steps& steps;
  wvt::wait_context tasks;
  // A late reader only does work that the caller throws away, so the flag needs no order.
  std::atomic<bool> stopped{false};
};

struct lookahead_graph::task final : wvt::task {
  task(run_state& run, std::int64_t step, std::int64_t column)
      : run(run), step(step), column(column), awaited(step == 0 ? 0 : 2) {}

  bool advances() const { return column == step + 1 && column < run.graph.steps_; }

  // A stopped run still goes through all tasks, so that it ends in the same way.
  wvt::task* execute() override {
    if (!run.stopped.load(std::memory_order_relaxed)) {
      if (!advances()) {
        run.steps.update(step, column);
      } else if (!run.steps.advance(step)) {
        run.stopped.store(true, std::memory_order_relaxed);
      }
    }
    return release_successors();
  }
  wvt::task* cancel() override { return execute(); }  // nobody can cancel these tasks

  // The chain of advances decides how long a factorisation takes: the next one goes on here at once.
  wvt::task* release_successors() {
    if (step + 1 == run.graph.steps_) return nullptr;
    task* next = nullptr;
    const auto release = [&](task& successor) {
      // Both predecessors' results must be seen by whoever runs the successor.
      if (successor.awaited.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
      if (successor.advances()) {
        next = &successor;
      } else {
        wvt::spawn(successor, run.tasks);
      }
    };
    if (column > step + 1) {
      release(run.graph.at(step + 1, column));
    } else {
      for (std::int64_t k = column + 1; k < run.graph.columns_; ++k) release(run.graph.at(step + 1, k));
    }
    return next;
  }

  run_state& run;
  const std::int64_t step, column;
  std::atomic<int> awaited;
};

// Step i has a task for each column from i + 1 on.
lookahead_graph::lookahead_graph(std::int64_t steps, std::int64_t columns)
    : steps_(steps), columns_(columns), tasks_(steps * (2 * columns - steps - 1) / 2) {}

lookahead_graph::task& lookahead_graph::at(std::int64_t step, std::int64_t column) const {
  return tasks_[step * (2 * columns_ - step - 1) / 2 + column - step - 1];
}

bool lookahead_graph::run(factorisation_steps& steps) {
  if (steps_ == 0) return true;
  run_state state{*this, steps, {}};
  for (std::int64_t step = 0; step < steps_; ++step)
    for (std::int64_t column = step + 1; column < columns_; ++column)
      new (&at(step, column)) task(state, step, column);
  for (std::int64_t column = 2; column < columns_; ++column) wvt::spawn(at(0, column), state.tasks);
  wvt::execute_and_wait(at(0, 1), state.tasks);
  return !state.stopped.load(std::memory_order_relaxed);
}

}  // namespace ozr::lapack
