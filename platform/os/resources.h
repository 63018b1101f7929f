// What this process may use of the machine.
#pragma once

#include <cstdint>
#include <filesystem>
#include <span>

namespace ozr::os {

struct processors {
  int cores = 1;
  int nodes = 1;    // of memory
  int logical = 1;  // a core that runs two threads counts twice
};

// Counts the processors on which the calling thread or the main thread may run, within the limit of the
// container; 1 of each where the system doesn't say. One thread that is pinned doesn't speak for the process.
processors usable_processors() noexcept;

// The same for logical processors of given numbers on a system whose files stand below `root`.
processors count_processors(std::span<const int> logical, const std::filesystem::path& root);

// Whether more threads want to run at this moment than the machine has processors; false where the system
// doesn't say. Takes some 10 microseconds.
bool processors_are_short() noexcept;

// Bytes that this process can still fill without being refused, killed or made to swap: the least of what the
// machine has free, what each control group around the process leaves, and what the process's own limits
// leave. Files that the system merely keeps in memory count as free. 0 where it can't be found out.
std::int64_t free_memory() noexcept;

// The same on a system whose files stand below `root`.
std::int64_t free_memory(const std::filesystem::path& root);

// Bytes that this process may map, whether or not it fills them.
std::int64_t most_address_space() noexcept;

// Lets the calling thread run on all usable processors, with the class and priority of the main thread. Without this it
// has those of the thread that started it, and it keeps a priority where the system allows no other.
void run_for_the_process() noexcept;

// Moves the calling thread if it runs on one of the processors that are taken and may use another one, and
// answers where it runs then. It isn't bound to that place.
int move_apart(std::span<const int> taken) noexcept;

}  // namespace ozr::os
