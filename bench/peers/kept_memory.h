// For peers that ask malloc() for large results. It would fetch new pages for each, which can cost more than the work, while
// the library keeps what was freed.
#pragma once

#include <malloc.h>

inline const bool keeps_freed_memory =
    mallopt(M_MMAP_THRESHOLD, 1 << 30) != 0 && mallopt(M_TRIM_THRESHOLD, 1 << 30) != 0;
