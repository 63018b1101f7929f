// How many threads a call may use.
#pragma once

#include <algorithm>

#include "ozr/service.h"
#include "platform/wvt/wvt.h"
#include "src/runtime/topology.h"

namespace ozr {

// The calling thread's own budget, or every core. Never below 1, nor above what the scheduler can ever run:
// callers say INT_MAX for "no limit", and drivers count their parts and their memory by it.
inline int thread_budget() { return std::min(ozr_serv_get_max_threads(), wvt::most_threads); }

// Every core of the machine, whatever the calling thread's budget.
inline int machine_cores() { return machine().cores(); }

// Library calls that this thread makes while the object lives run on this thread alone.
class single_thread_scope {
 public:
  single_thread_scope() : previous_(ozr_serv_set_num_threads_local(1)) {}
  ~single_thread_scope() { ozr_serv_set_num_threads_local(previous_); }
  single_thread_scope(const single_thread_scope&) = delete;
  single_thread_scope& operator=(const single_thread_scope&) = delete;

 private:
  int previous_;
};

}  // namespace ozr
