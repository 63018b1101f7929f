#include "platform/os/processors.h"

#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <fstream>
#include <limits>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace ozr::os {
namespace {

namespace fs = std::filesystem;

using mask = std::vector<cpu_set_t>;
std::size_t bytes_of(const mask& set) { return set.size() * sizeof(cpu_set_t); }

// Those of the calling thread and of the main thread together; empty where the system doesn't say.
mask usable_mask() {
  // The system refuses a mask that is shorter than its own.
  for (int room = CPU_SETSIZE; room <= 1 << 20; room *= 2) {
    mask own(room / CPU_SETSIZE), main(own);
    const std::size_t size = bytes_of(own);
    if (sched_getaffinity(0, size, own.data()) == 0) {
      if (sched_getaffinity(getpid(), size, main.data()) == 0)
        CPU_OR_S(size, own.data(), own.data(), main.data());
      return own;
    }
    if (errno != EINVAL) break;
  }
  return {};
}

std::vector<int> numbers_in(const mask& set) {
  std::vector<int> numbers;
  for (int i = 0; i < std::ssize(set) * CPU_SETSIZE; ++i) {
    if (CPU_ISSET_S(i, bytes_of(set), set.data())) numbers.push_back(i);
  }
  return numbers;
}

int number_in(const fs::path& file, int otherwise) {
  int number = otherwise;
  std::ifstream(file) >> number;
  return number;
}

// Processors' worth of time that the process's control group and the groups around it may use, rounded up.
double time_limit(const fs::path& root) {
  const fs::path groups = root / "sys/fs/cgroup";
  double least = std::numeric_limits<double>::infinity();
  std::ifstream memberships(root / "proc/self/cgroup");
  for (std::string line; std::getline(memberships, line);) {
    if (!line.starts_with("0::/")) continue;
    for (fs::path group = groups / line.substr(4);; group = group.parent_path()) {
      double quota, period;  // "max" in place of a quota reads as no number
      if (std::ifstream(group / "cpu.max") >> quota >> period)
        least = std::min(least, std::ceil(quota / period));
      if (group == groups || !group.has_relative_path()) break;
    }
  }
  return std::max(1.0, least);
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
  try {
    return count_processors(numbers_in(usable_mask()), "/");
  } catch (...) {
    return {};
  }
}

void allow_usable_processors(pthread_t thread) noexcept {
  try {
    const mask usable = usable_mask();
    pthread_setaffinity_np(thread, bytes_of(usable), usable.data());
  } catch (...) {
    // It stays where it is.
  }
}

}  // namespace ozr::os
