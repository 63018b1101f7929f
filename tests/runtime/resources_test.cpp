// What this process may use of a machine, its container and its own limits.
#include "platform/os/resources.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <atomic>
#include <cstdlib>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "tests/support/new_process.h"

namespace {

namespace fs = std::filesystem;

// A system's files in a folder of their own: 2 packages of 2 cores with 2 threads each, and a node of memory
// for each package. Both packages number their cores from 0, and the threads of a core lie 4 apart.
class SystemFiles : public testing::Test {
 protected:
  SystemFiles() {
    // mkdtemp writes the folder's name over the X's, so this has to be an array that can be
    // changed.
    char name[] = "/tmp/ozr_system_XXXXXX";
    root = mkdtemp(name);
    for (int i = 0; i < 8; ++i) {
      const std::string cpu = "cpu" + std::to_string(i);
      // Processors 0, 1, 4 and 5 fall to package 0, and 2, 3, 6 and 7 to package 1. With the core
      // number i % 2, processors 0 and 4 are threads of one core.
      const int package = i / 2 % 2;
      write("sys/devices/system/cpu/" + cpu + "/topology/physical_package_id", std::to_string(package));
      write("sys/devices/system/cpu/" + cpu + "/topology/core_id", std::to_string(i % 2));
      // The entry's name in the node's folder tells where the processor belongs; its text is
      // empty.
      write("sys/devices/system/node/node" + std::to_string(package) + "/" + cpu, "");
    }
  }
  ~SystemFiles() override { fs::remove_all(root); }

  // Replaces a file that exists, so a test can tighten a limit step by step. The stream closes at
  // the end of its statement, before anything reads the file.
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
  // 0 and 4 share a core and 5 has the next one of the same package: 2 cores, 1 node, 3 logical.
  EXPECT_EQ(count({0, 4, 5}), (std::vector{2, 1, 3}));
  // Core 1 of package 0 and core 0 of package 1 are two cores on two nodes.
  EXPECT_EQ(count({1, 2}), (std::vector{2, 2, 2}));
}

TEST_F(SystemFiles, TheContainersTimeLimitCounts) {
  write("proc/self/cgroup", "1:name=systemd:/\n0::/machine/job");
  write("sys/fs/cgroup/machine/job/cpu.max", "max 100000");
  EXPECT_EQ(count({0, 1, 2, 3}), (std::vector{4, 2, 4}));
  // A limit on the parent group holds for the job too: 250000 / 100000 is 2.5 processors, rounded
  // up to 3.
  write("sys/fs/cgroup/machine/cpu.max", "250000 100000");
  EXPECT_EQ(count({0, 1, 2, 3}), (std::vector{3, 2, 3}));
  // The tightest limit on the way up to the root wins. Half a processor counts as 1, and there
  // can't be more nodes than cores.
  write("sys/fs/cgroup/cpu.max", "50000 100000");
  EXPECT_EQ(count({0, 1, 2, 3}), (std::vector{1, 1, 1}));
}

TEST_F(SystemFiles, TimeLimitsOfTheFirstVersionCount) {
  write("proc/self/cgroup", "3:cpuset:/other\n2:cpu,cpuacct:/job");
  // This quota lies under another controller than cpu and must not count.
  write("sys/fs/cgroup/cpuset/other/cpu.cfs_quota_us", "100000");
  // A quota of -1 is no limit.
  write("sys/fs/cgroup/cpu/cpu.cfs_quota_us", "-1");
  write("sys/fs/cgroup/cpu/cpu.cfs_period_us", "100000");
  EXPECT_EQ(count({0, 1, 2, 3}), (std::vector{4, 2, 4}));
  // 150000 / 100000 is 1.5, rounded up to 2.
  write("sys/fs/cgroup/cpu/job/cpu.cfs_quota_us", "150000");
  write("sys/fs/cgroup/cpu/job/cpu.cfs_period_us", "100000");
  EXPECT_EQ(count({0, 1, 2, 3}), (std::vector{2, 2, 2}));
}

TEST_F(SystemFiles, EveryGroupLimitsTheFreeMemoryByWhatItsProcessesLeave) {
  // Without any files to read the answer is 0.
  EXPECT_EQ(ozr::os::free_memory(root), 0);
  // MemAvailable counts and not MemFree, and the kB are units of 1024 bytes.
  write("proc/meminfo", "MemTotal: 9000 kB\nMemFree: 100 kB\nMemAvailable: 8000 kB");
  EXPECT_EQ(ozr::os::free_memory(root), 8000 * 1024);

  write("proc/self/cgroup", "4:memory:/machine/job\n0::/user");
  const std::string outer = "sys/fs/cgroup/memory/machine/", inner = outer + "job/";
  // A limit this large leaves the machine's available memory as the smaller number.
  write(inner + "memory.limit_in_bytes", "9223372036854771712");
  write(inner + "memory.usage_in_bytes", "700000");
  EXPECT_EQ(ozr::os::free_memory(root), 8000 * 1024);
  write(outer + "memory.limit_in_bytes", "5000000");
  write(outer + "memory.usage_in_bytes", "900000");
  // The outer group leaves 5000000 - 900000 bytes, although the inner one sets no real limit.
  EXPECT_EQ(ozr::os::free_memory(root), 4100000);
  // File pages that are not in active use can be reclaimed, so they are added: 4100000 + 300000.
  // In this version of the groups the total, which includes the groups below, is the one that
  // counts.
  write(outer + "memory.stat", "inactive_file 50000\ntotal_inactive_file 300000");
  EXPECT_EQ(ozr::os::free_memory(root), 4400000);

  write("sys/fs/cgroup/user/memory.max", "max");
  write("sys/fs/cgroup/user/memory.current", "1000");
  EXPECT_EQ(ozr::os::free_memory(root), 4400000);
  write("sys/fs/cgroup/user/memory.max", "1000000");
  write("sys/fs/cgroup/user/memory.current", "800000");
  write("sys/fs/cgroup/user/memory.stat", "inactive_file 50000\nactive_file 9");
  // 1000000 - 800000 + 50000 is 250000. Here the plain inactive_file counts.
  EXPECT_EQ(ozr::os::free_memory(root), 250000);
  write("sys/fs/cgroup/user/memory.current", "1200000");
  // Usage lies 150000 above what the limit and the inactive pages allow, and the result stops at
  // 0.
  EXPECT_EQ(ozr::os::free_memory(root), 0);
}

// Keeps one thread more than the processors spinning. The flag is declared before the threads, so
// it outlives them.
TEST(Processors, AreShortWhereMoreThreadsAreBusy) {
  std::atomic<bool> done{false};
  std::vector<std::jthread> busy(std::thread::hardware_concurrency() + 1);
  for (std::jthread& thread : busy)
    thread = std::jthread([&] {
      while (!done) {
      }
    });
  EXPECT_TRUE(ozr::os::processors_are_short());
  // The threads are joined when the vector goes, which would never end if they still waited for
  // this.
  done = true;
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they need address space of their own

TEST(FreeMemory, EndsWhereTheProcessHasMappedAllThatItMay) {
  // The limit would hold for the rest of the tests if it were set in this process.
  ozr::test::in_new_process([] {
    const rlim_t room = 50 << 20, limit = ozr::test::limit_address_space(room);
    EXPECT_NEAR(ozr::os::free_memory(), room, 1 << 20);
    // Half of the room is taken, so the free memory must fall by as much.
    const std::vector<char> taken(room / 2);
    EXPECT_NEAR(ozr::os::free_memory(), room / 2, 1 << 20);
    // This is the whole limit and not what is left of it.
    EXPECT_EQ(ozr::os::most_address_space(), limit);
  });
}

#endif

}  // namespace
