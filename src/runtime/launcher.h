// What the launcher of a distributed run tells its processes.
#pragma once

namespace ozr {

// Processes on this machine according to the environment, or -1. `variable` finds a value by its name,
// or null.
int processes_per_node(const char* (*variable)(const char* name));

}  // namespace ozr
