#include "src/runtime/topology.h"

#include "ozr/service.h"
#include "platform/os/forks.h"

const ozr::topology& ozr::machine() {
  return os::made_once([] {
    // The launcher's variables are read at the same moment, before the program may change them.
    ozr_serv_mpi_get_ppn();
    return topology_of(os::usable_processors());
  });
}

int ozr_serv_get_ncpus() { return ozr::machine().nodes; }
int ozr_serv_get_ncorespercpu() { return ozr::machine().cores_per_node; }
int ozr_serv_get_ht() { return ozr::machine().hyper_threading; }
int ozr_serv_get_nlogicalcores() { return ozr::machine().logical; }
