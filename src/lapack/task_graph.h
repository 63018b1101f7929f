// The task graph of a factorisation by block columns, from left to right.
#pragma once

#include <cstdint>

#include "src/runtime/workspace.h"

namespace ozr::lapack {

// What the tasks of a factorisation do. Panel i is block column i once it is factored.
class factorisation_steps {
 public:
  // Applies a panel to one block column further right.
  virtual void update(std::int64_t panel, std::int64_t column) = 0;

  // Applies a panel to the next block column and factors that as the next panel. False ends the run: what
  // hasn't begun is skipped.
  [[nodiscard]] virtual bool advance(std::int64_t panel) = 0;

 protected:
  ~factorisation_steps() = default;
};

// Applies each of `steps` panels to all block columns on its right, and factors the next panel as soon as its
// own column is up to date, while the other columns still take their updates:
//
//   step 0   advance(0)   update(0, 2)   update(0, 3)
//   step 1                advance(1)     update(1, 3)
//   step 2                               update(2, 3)
//
// A task waits for the one above it, in its own column, and for the advance that factored its panel. The
// caller factors panel 0 before the run and block column `steps`, with all that is right of it, afterwards:
// the last step only updates.
class lookahead_graph {
 public:
  // Takes all memory that the run needs, for steps < columns.
  lookahead_graph(std::int64_t steps, std::int64_t columns);

  // False when the memory was refused.
  explicit operator bool() const { return static_cast<bool>(tasks_); }

  // Returns when every task has finished; false when an advance failed. The steps run on all workers and on
  // the calling thread, several at a time; advances come one after another.
  [[nodiscard]] bool run(factorisation_steps& steps);

 private:
  struct task;
  struct run_state;

  task& at(std::int64_t step, std::int64_t column) const;

  std::int64_t steps_, columns_;
  workspace<task> tasks_;
};

}  // namespace ozr::lapack
