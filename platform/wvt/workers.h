// The worker threads, and what each thread knows about itself.
#pragma once

#include <cstdint>

namespace wvt {

class region;

struct thread_state {
  int slot = 0;                // workers have 1 and up; of the other threads a region never has more than one
  int helped_last = 0;         // the record where it found a piece
  region* helps_in = nullptr;  // the innermost region of which it runs a piece that it took as a helper
};
// At a fixed distance in every thread. That is faster than memory which the loader allocates, and the address
// sanitizer of a caller now and then misreads a block as small as this one, and crashes at exit.
[[gnu::tls_model("initial-exec")]] extern constinit thread_local thread_state self;

// Starts the workers that aren't running yet.
void start_workers() noexcept;

// Whether any worker sleeps; how many look for work; and a call for some that sleep, among slots of which each
// has a bit modulo 64.
bool workers_sleep() noexcept;
int free_workers() noexcept;
void wake_workers(int wanted, std::uint64_t slots) noexcept;

}  // namespace wvt
