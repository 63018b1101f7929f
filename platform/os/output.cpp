#include "platform/os/output.h"

#include <cstdio>

void ozr::os::flush_standard_output() noexcept { std::fflush(stdout); }
