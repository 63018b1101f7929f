#include "platform/os/resources.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <limits>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/os/cancellation.h"

namespace ozr::os {
namespace {

namespace fs = std::filesystem;

using mask = std::vector<cpu_set_t>;
std::size_t bytes_of(const mask& set) { return set.size() * sizeof(cpu_set_t); }

// Where a thread may run, 0 being the calling one; empty where the system doesn't say.
mask mask_of(pid_t thread) {
  // The system refuses a mask that is shorter than its own.
  for (int room = CPU_SETSIZE; room <= 1 << 20; room *= 2) {
    mask own(room / CPU_SETSIZE);
    if (sched_getaffinity(thread, bytes_of(own), own.data()) == 0) return own;
    if (errno != EINVAL) break;
  }
  return {};
}

// Those of the calling thread and of the main thread together.
mask usable_mask() {
  mask own = mask_of(0);
  const mask main = mask_of(getpid());
  if (own.size() == main.size()) CPU_OR_S(bytes_of(own), own.data(), own.data(), main.data());
  return own;
}

std::vector<int> numbers_in(const mask& set) {
  std::vector<int> numbers;
  for (int i = 0; i < std::ssize(set) * CPU_SETSIZE; ++i) {
    if (CPU_ISSET_S(i, bytes_of(set), set.data())) numbers.push_back(i);
  }
  return numbers;
}

// Lets the calling thread run there. It asks for every processor first: who has asked for some keeps to them when the
// process's control group is given others.
void allow(const mask& wanted) {
  mask every(wanted.size());
  std::memset(every.data(), 0xff, bytes_of(every));
  sched_setaffinity(0, bytes_of(every), every.data());
  if (!std::ranges::includes(numbers_in(wanted), numbers_in(mask_of(0))))
    sched_setaffinity(0, bytes_of(wanted), wanted.data());
}

int number_in(const fs::path& file, int otherwise) {
  int number = otherwise;
  std::ifstream(file) >> number;
  return number;
}

// The folders of the process's control group and of the groups around it, in both versions of the mechanism.
// Version 1 has a tree for each controller. A container may show its own group as the top of the tree.
std::vector<fs::path> control_groups(const fs::path& root, const std::string& controller) {
  std::vector<fs::path> groups;
  std::ifstream memberships(root / "proc/self/cgroup");
  std::string number, controllers, path;
  while (std::getline(memberships, number, ':') && std::getline(memberships, controllers, ':') &&
         std::getline(memberships, path)) {
    fs::path top = root / "sys/fs/cgroup";
    if (!controllers.empty()) {
      if (("," + controllers + ",").find("," + controller + ",") == std::string::npos) continue;
      top /= controller;
    }
    for (fs::path inner = fs::path(path).relative_path(); !inner.empty(); inner = inner.parent_path())
      groups.push_back(top / inner);
    groups.push_back(top);
  }
  return groups;
}

// Processors' worth of time that the process may use, rounded up.
double time_limit(const fs::path& root) {
  double least = std::numeric_limits<double>::infinity();
  for (const fs::path& group : control_groups(root, "cpu")) {
    double quota, period;  // "max" in place of a quota reads as no number, and version 1 has -1
    if (std::ifstream(group / "cpu.max") >> quota >> period ||
        (std::ifstream(group / "cpu.cfs_quota_us") >> quota && quota > 0 &&
         std::ifstream(group / "cpu.cfs_period_us") >> period))
      least = std::min(least, std::ceil(quota / period));
  }
  return std::max(1.0, least);
}

constexpr std::int64_t unlimited = std::numeric_limits<std::int64_t>::max();

// The number behind a word, in a file of such pairs; 0 where there is none.
std::int64_t number_after(std::string_view word, const fs::path& file) {
  std::int64_t number = 0;
  std::ifstream pairs(file);
  for (std::string found; pairs >> found;) {
    if (found == word && pairs >> number) break;
  }
  return number;
}

std::int64_t left_by(const fs::path& group) {
  constexpr struct {
    const char *limit, *used, *kept_files;
  } versions[] = {{"memory.max", "memory.current", "inactive_file"},
                  {"memory.limit_in_bytes", "memory.usage_in_bytes", "total_inactive_file"}};
  for (const auto& names : versions) {
    std::int64_t limit, used;  // "max" in place of a limit reads as no number
    if (std::ifstream(group / names.limit) >> limit && std::ifstream(group / names.used) >> used)
      return limit - used + std::min(used, number_after(names.kept_files, group / "memory.stat"));
  }
  return unlimited;
}

std::int64_t limit_of(int resource) {
  rlimit limit;
  const bool limited = getrlimit(resource, &limit) == 0 && limit.rlim_cur < unlimited;
  return limited ? static_cast<std::int64_t>(limit.rlim_cur) : unlimited;
}

}  // namespace

processors count_processors(std::span<const int> logical, const fs::path& root) {
  const fs::path system = root / "sys/devices/system";
  std::set<std::pair<int, int>> cores;  // core numbers repeat in every package
  for (const int number : logical) {
    const fs::path folder = system / ("cpu/cpu" + std::to_string(number)) / "topology";
    cores.emplace(number_in(folder / "physical_package_id", 0), number_in(folder / "core_id", number));
  }
  int nodes = 0;
  std::error_code no_nodes;
  for (const fs::directory_entry& node : fs::directory_iterator(system / "node", no_nodes)) {
    if (!node.path().filename().string().starts_with("node")) continue;
    nodes += std::ranges::any_of(
        logical, [&](int number) { return fs::exists(node.path() / ("cpu" + std::to_string(number))); });
  }
  const double limit = time_limit(root);
  const auto limited = [&](std::size_t count) {
    return static_cast<int>(std::clamp<double>(count, 1, limit));
  };
  return {limited(cores.size()), limited(nodes), limited(logical.size())};
}

processors usable_processors() noexcept {
  const uncancelled_section section;
  try {
    return count_processors(numbers_in(usable_mask()), "/");
  } catch (...) {
    return {};
  }
}

bool processors_are_short() noexcept {
  const uncancelled_section section;
  static constinit std::atomic<int> processors{0};
  if (processors == 0) processors = get_nprocs();
  const int file = open("/proc/loadavg", O_RDONLY | O_CLOEXEC);
  if (file < 0) return false;
  char text[100];
  const ssize_t length = read(file, text, sizeof text - 1);
  close(file);
  text[std::max<ssize_t>(length, 0)] = 0;
  int runnable = 0;  // the number behind three averages
  std::sscanf(text, "%*s %*s %*s %d", &runnable);
  return runnable > processors;
}

std::int64_t free_memory(const fs::path& root) {
  std::int64_t least = number_after("MemAvailable:", root / "proc/meminfo") * 1024;
  for (const fs::path& group : control_groups(root, "memory")) least = std::min(least, left_by(group));

  // In pages: all that is mapped, three kinds of it, nothing, and the private data.
  std::int64_t mapped = 0, unused, data = 0;
  std::ifstream(root / "proc/self/statm") >> mapped >> unused >> unused >> unused >> unused >> data;
  const std::int64_t page = sysconf(_SC_PAGESIZE);
  least = std::min({least, limit_of(RLIMIT_AS) - mapped * page, limit_of(RLIMIT_DATA) - data * page});
  return std::max<std::int64_t>(0, least);
}

std::int64_t free_memory() noexcept {
  const uncancelled_section section;
  try {
    return free_memory("/");
  } catch (...) {
    return 0;
  }
}

std::int64_t most_address_space() noexcept { return std::min(limit_of(RLIMIT_AS), limit_of(RLIMIT_DATA)); }

void give_class_of_the_process(pthread_t thread) noexcept {
  const pid_t main = getpid();
  sched_param urgency;
  if (sched_getparam(main, &urgency) == 0) pthread_setschedparam(thread, sched_getscheduler(main), &urgency);
}

void run_for_the_process() noexcept {
  setpriority(PRIO_PROCESS, gettid(), getpriority(PRIO_PROCESS, getpid()));
  try {
    allow(usable_mask());
  } catch (...) {
    // It stays where it is.
  }
}

int move_apart(std::span<const int> taken) noexcept {
  const int here = sched_getcpu();
  if (std::ranges::find(taken, here) == taken.end()) return here;
  try {
    const mask allowed = mask_of(0);
    for (const int other : numbers_in(allowed)) {
      if (std::ranges::find(taken, other) != taken.end()) continue;
      mask target(allowed.size());
      CPU_SET_S(other, bytes_of(target), target.data());
      sched_setaffinity(0, bytes_of(target), target.data());
      allow(allowed);
      return other;
    }
  } catch (...) {
    // It stays where it is.
  }
  return here;
}

}  // namespace ozr::os
