#include "src/runtime/topology.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <map>
#include <numeric>
#include <string>
#include <vector>

#include "ozr/service.h"
#include "src/runtime/launcher.h"

namespace {

namespace fs = std::filesystem;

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

// A system's files in a folder of their own: 2 packages of 2 cores with 2 threads each, and a node of memory
// for each package. Both packages number their cores from 0, and the threads of a core lie 4 apart.
class SystemFiles : public testing::Test {
 protected:
  SystemFiles() {
    char name[] = "/tmp/ozr_system_XXXXXX";
    root = mkdtemp(name);
    for (int i = 0; i < 8; ++i) {
      const std::string cpu = "cpu" + std::to_string(i);
      const int package = i / 2 % 2;
      write("sys/devices/system/cpu/" + cpu + "/topology/physical_package_id", std::to_string(package));
      write("sys/devices/system/cpu/" + cpu + "/topology/core_id", std::to_string(i % 2));
      write("sys/devices/system/node/node" + std::to_string(package) + "/" + cpu, "");
    }
  }
  ~SystemFiles() override { fs::remove_all(root); }

  void write(const std::string& file, const std::string& text) {
    fs::create_directories((root / file).parent_path());
    std::ofstream(root / file) << text << "\n";
  }
  std::vector<int> count(std::vector<int> logical) {
    const ozr::os::processors usable = ozr::os::count_processors(logical, root);
    return {usable.cores, usable.nodes, usable.logical};
  }

  fs::path root;
};

TEST_F(SystemFiles, OnlyUsableProcessorsCount) {
  EXPECT_EQ(count({0, 1, 2, 3, 4, 5, 6, 7}), (std::vector{4, 2, 8}));
  EXPECT_EQ(count({0, 4, 5}), (std::vector{2, 1, 3}));
  EXPECT_EQ(count({1, 2}), (std::vector{2, 2, 2}));
}

TEST_F(SystemFiles, TheContainersTimeLimitCounts) {
  write("proc/self/cgroup", "1:name=systemd:/\n0::/machine/job");
  write("sys/fs/cgroup/machine/job/cpu.max", "max 100000");
  EXPECT_EQ(count({0, 1, 2, 3}), (std::vector{4, 2, 4}));
  write("sys/fs/cgroup/machine/cpu.max", "250000 100000");
  EXPECT_EQ(count({0, 1, 2, 3}), (std::vector{3, 2, 3}));
  write("sys/fs/cgroup/cpu.max", "50000 100000");
  EXPECT_EQ(count({0, 1, 2, 3}), (std::vector{1, 1, 1}));
}

std::map<std::string, std::string> environment;

TEST(Launcher, TheFirstVariableOfTheAcceptedFormSaysHowManyProcessesThereAre) {
  const struct {
    std::map<std::string, std::string> environment;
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
