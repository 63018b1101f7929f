// What this process may use of the machine.
#pragma once

#include <pthread.h>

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

// A new thread has the class, priority and processors of the one that started it. These two give it the main thread's
// class, priority and all usable processors, as far as the system allows. The class comes from outside: a thread of class
// SCHED_IDLE may not run for seconds on a busy machine.
void give_class_of_the_process(pthread_t thread) noexcept;
void run_for_the_process() noexcept;

// Moves the calling thread if it runs on one of the processors that are taken and may use another one, and
// answers where it runs then. It isn't bound to that place.
int move_apart(std::span<const int> taken) noexcept;

}  // namespace ozr::os
