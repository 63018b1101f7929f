/*
 * Flushes standard output with cancellation held off, since fflush may write.
 */
#include "platform/os/output.h"

#include <cstdio>

#include "platform/os/cancellation.h"

void ozr::os::flush_standard_output() noexcept {
  const uncancelled_section section;
  std::fflush(stdout);
}
