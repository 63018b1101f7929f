// What the core's own sources share.
#pragma once

#include <cstdint>

namespace ozr_core {

// Prints a line to the warning channel.
[[gnu::format(printf, 1, 2)]] void warn(const char* format, ...);

// The answer to a question that steers the layer or a kernel, unless a test has set another one
// (test_hooks.h). The detail tells apart questions of one name, as the number of a query does.
int64_t tuned(const char* question, int64_t detail, int64_t answer);
inline int64_t tuned(const char* question, int64_t answer) { return tuned(question, 0, answer); }

// Gives the pages back of kernels' buffers that no kernel uses just now (openblas/buffers.cpp).
void empty_kernel_buffers();

}  // namespace ozr_core
