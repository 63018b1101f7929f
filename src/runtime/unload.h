// Callbacks for the moment at which a host unloads this library while the process goes on.
#pragma once

namespace ozr {

// Has callback(data) run then, the last registered first. A ninth registration ends the process with code 3.
// At the end of the process nothing runs: other libraries may be gone by then.
void at_unload(void (*callback)(void* data), void* data);

// Runs and forgets them all, those included that a callback registers.
void run_unload_callbacks();

}  // namespace ozr
