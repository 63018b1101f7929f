#include "ozr/service.h"

namespace {
thread_local int budget = 0;
}

int ozr_serv_set_num_threads_local(int threads) {
  const int previous = budget;
  budget = threads;
  return previous;
}
int ozr_serv_get_max_threads() {
  return budget > 0 ? budget : ozr_serv_get_ncpus() * ozr_serv_get_ncorespercpu();
}
int ozr_serv_get_ncpus() { return 1; }
int ozr_serv_get_ncorespercpu() { return 8; }
int ozr_serv_get_thread_layer() { return 4; }
