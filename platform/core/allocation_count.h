// The memory services tell tests what they do. While nobody watches, that costs one relaxed load.
#pragma once

#include <atomic>

namespace ozr_core::allocation_count {

extern std::atomic<bool> watched;
bool refuses_next();  // counts a request
void block_made();
void block_freed();

}  // namespace ozr_core::allocation_count
