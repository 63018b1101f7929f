#include "src/runtime/launcher.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "ozr/service.h"
#include "platform/os/forks.h"

int ozr::processes_per_node(const char* (*variable)(const char*)) {
  // In order of rank, with the character that must follow the number.
  constexpr struct {
    const char* name;
    char end;
  } sources[] = {{"OZR_MPI_PPN", 0},
                 {"VX_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", 0},
                 {"VX_MPI_PIN_MAPPING", ':'},
                 {"OMPI_COMM_WORLD_LOCAL_SIZE", 0},
                 {"MPI_LOCALNRANKS", 0}};
  for (const auto& [name, end] : sources) {
    const char* text = variable(name);
    if (!text) continue;
    char* stop;
    const long number = std::strtol(text, &stop, 10);
    if (number > 0 && *stop == end) return static_cast<int>(std::min<long>(number, INT_MAX));
  }
  return -1;
}

int ozr_serv_mpi_get_ppn() {
  return ozr::os::made_once([] {
    return ozr::processes_per_node([](const char* name) -> const char* { return std::getenv(name); });
  });
}
