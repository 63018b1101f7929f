// The number of threads that calls may use. Each thread sets its own; settings for the whole process, or for
// one domain of the library, are accepted and have no effect.
#include "src/runtime/budget.h"

#include "src/runtime/topology.h"

namespace {

// 0 or below: none. Every call of the library asks for it, so it takes one of the few places that a thread
// keeps at a fixed distance for libraries which are loaded late.
[[gnu::tls_model("initial-exec")]] thread_local int budget = 0;

}  // namespace

int ozr_serv_set_num_threads_local(int threads) {
  const int previous = budget;
  budget = threads;
  return previous;
}

int ozr_serv_get_max_threads() {
  const int own = budget;
  return own > 0 ? own : ozr::machine().cores();
}

int ozr_serv_get_thread_layer() { return 4; }

// The export list gives these three bodies to every question and setting that has one answer here.
int ozr_serv_get_dynamic() { return 1; }
int ozr_serv_omp_in_parallel() { return 0; }
void ozr_serv_set_dynamic(int) {}
