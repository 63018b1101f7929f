/*
 * Checks two pure calculations against tables of examples: how usable processors become a
 * topology, and how launcher variables become a count of processes per node. The second takes its
 * lookup as a function, so the examples don't touch the real environment; the last test does, to
 * show that the first answer is kept.
 */
#include "src/runtime/topology.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <string>

#include "ozr/service.h"
#include "src/runtime/launcher.h"

namespace {

TEST(Topology, CoresAreSharedEvenlyAmongNodesAndNeverRunOut) {
  const struct {
    ozr::os::processors usable;  // cores, nodes, logical
    ozr::topology expected;      // nodes, cores of each, logical, hyper-threading
    int budget;
  } examples[] = {{{16, 2, 32}, {2, 8, 32, true}, 16},
                  {{8, 1, 8}, {1, 8, 8, false}, 8},
                  {{13, 2, 13}, {2, 6, 13, false}, 12},
                  {{2, 4, 4}, {4, 1, 4, true}, 4},
                  {{}, {1, 1, 1, false}, 1}};
  for (const auto& [usable, expected, budget] : examples) {
    EXPECT_EQ(ozr::topology_of(usable), expected) << usable.cores << " cores";
    EXPECT_EQ(ozr::topology_of(usable).cores(), budget);
  }
}

// Stands outside the test because the lookup is a lambda without captures.
std::map<std::string, std::string> environment;

TEST(Launcher, TheFirstVariableOfTheAcceptedFormSaysHowManyProcessesThereAre) {
  const struct {
    std::map<std::string, std::string> environment;
    // The count is -1 if no variable fits. Values of 0, below 0 or with a letter behind them are
    // passed over, the mapping needs its colon and gives the number before it, and a number too
    // large for an int stops at the largest one.
    int expected;
  } examples[] = {{{}, -1},
                  {{{"OZR_MPI_PPN", "3"}, {"MPI_LOCALNRANKS", "2"}}, 3},
                  {{{"OZR_MPI_PPN", "0"}, {"VX_MPI_PIN_MAPPING", "4:0-3"}}, 4},
                  {{{"VX_MPI_PIN_MAPPING", "4"}}, -1},
                  {{{"OZR_MPI_PPN", "4x"}, {"VX_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", "-2"}}, -1},
                  {{{"OMPI_COMM_WORLD_LOCAL_SIZE", "6"}, {"MPI_LOCALNRANKS", "2"}}, 6},
                  {{{"MPI_LOCALNRANKS", "99999999999"}}, 2147483647}};
  for (const auto& example : examples) {
    environment = example.environment;
    EXPECT_EQ(ozr::processes_per_node([](const char* name) -> const char* {
                const auto found = environment.find(name);
                return found == environment.end() ? nullptr : found->second.c_str();
              }),
              example.expected);
  }
}

TEST(Launcher, TheAnswerOutlivesTheVariables) {
  const int first = ozr_serv_mpi_get_ppn();
  setenv("OZR_MPI_PPN", "77", 1);
  EXPECT_EQ(ozr_serv_mpi_get_ppn(), first);
  unsetenv("OZR_MPI_PPN");
}

}  // namespace
