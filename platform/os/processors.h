// What this process may use of the machine.
#pragma once

#include <filesystem>
#include <span>

namespace ozr::os {

struct processors {
  int cores = 1;
  int nodes = 1;    // of memory
  int logical = 1;  // a core that runs two threads counts twice
};

// Counts what the process's affinity mask and its container leave to it; 1 of each where the system doesn't
// say.
processors usable_processors() noexcept;

// The same for logical processors of given numbers on a system whose files stand below `root`.
processors count_processors(std::span<const int> logical, const std::filesystem::path& root);

}  // namespace ozr::os
