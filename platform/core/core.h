// What the core's own sources share.
#pragma once

#include <cstdint>
#include <cstdio>

namespace ozr_core {

// An exported function of the threaded layer, or null when no layer is bound or it has no such name. Front
// doors of the core run steps of the layer through it.
void* layer_entry(const char* name);

// The same as a pointer to a function, for a name that the parts make up.
template <class Function, class... Parts>
Function layer_function(const char* format, Parts... parts) {
  char name[64];
  std::snprintf(name, sizeof name, format, parts...);
  return reinterpret_cast<Function>(layer_entry(name));
}

// Prints a line to the warning channel.
[[gnu::format(printf, 1, 2)]] void warn(const char* format, ...);

// The answer to a question that steers the layer or a kernel, unless a test has set another one
// (test_hooks.h). The detail tells apart questions of one name, as the number of a query does.
int64_t tuned(const char* question, int64_t detail, int64_t answer);
inline int64_t tuned(const char* question, int64_t answer) { return tuned(question, 0, answer); }

}  // namespace ozr_core
