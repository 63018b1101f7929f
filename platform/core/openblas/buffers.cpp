// The memory in which kernels copy their operands. A kernel takes one buffer for the time of its call, and
// can't fail: where no further one can be had, it waits for another kernel to end.
//
// This stands in for OpenBLAS's own store, which has one mutex for all threads, tries for ever when memory is
// refused, and unmaps its buffers while the process ends. Ours stay, and a thread gets the one back that it
// had last, which is still in its cache. Seen in OpenBLAS 0.3.21.
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <span>

#include "platform/core/core.h"
#include "platform/core/services.h"
#include "platform/os/forks.h"
#include "platform/os/resources.h"

namespace {

constexpr int64_t buffer_size = 128 << 20;  // OpenBLAS sizes its blocks for it; most is never touched
constexpr int most_buffers = 512;           // one for each thread of the largest scheduler

struct alignas(64) buffer {
  std::atomic<bool> taken{false};
  void* memory = nullptr;
};
constinit buffer buffers[most_buffers];
constinit std::atomic<int> mapped{0};  // those before it have their memory, which its release publishes
constinit thread_local int own = 0;    // the one that this thread has, or had last

// Threads that find none free stand in line at this lock. The first of them maps another, or else waits. Its
// word and the return of a buffer are sequentially consistent, so one side sees the other.
constinit int32_t line = 0;
constinit std::atomic<int> waiting{0};

bool take_free() {
  const int count = mapped.load(std::memory_order_acquire);
  for (int tried = 0; tried < count; ++tried, own = (own + 1) % count)
    if (!buffers[own].taken.load() && !buffers[own].taken.exchange(true)) return true;
  return false;
}

// A quarter of what the process may map, and one at least: the rest is for the program.
int allowed_buffers() {
  return std::clamp<int64_t>(ozr::os::most_address_space() / 4 / buffer_size, 1, most_buffers);
}

// For the first in line. False when the process can't spare another.
bool map_another() {
  const int count = mapped.load(std::memory_order_relaxed);
  if (count >= allowed_buffers()) return false;
  void* const memory =
      mmap(nullptr, buffer_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) return false;
  buffers[count].memory = memory;
  mapped.store(count + 1, std::memory_order_release);
  return true;
}

void take_in_turn() {
  ozr_serv_lock(&line);
  for (waiting = 1; !take_free(); waiting = 1) {
    if (map_another()) continue;
    if (mapped == 0) {
      ozr_core::warn("ozr_core: no address space for the kernels' buffer of %d MiB\n",
                     int{buffer_size >> 20});
      std::abort();
    }
    waiting.wait(1);
  }
  waiting = 0;
  ozr_serv_unlock(&line);
}

// Before the stacks and heaps of workers take what a limit leaves.
[[gnu::constructor]] void map_first() { map_another(); }

void release(buffer& held) {
  held.taken.store(false);
  if (waiting.load() && waiting.exchange(0)) waiting.notify_one();
}

// The child of a fork has none of the threads that held buffers or stood in line.
const ozr::os::child_reset all_free([] {
  for (int i = 0; i < mapped; ++i) buffers[i].taken = false;
  waiting = line = 0;
});

}  // namespace

// The linker sends calls of blas_memory_alloc and blas_memory_free here.
extern "C" void* __wrap_blas_memory_alloc(int user) {
  // Later versions ask for one at their start, and keep it for a thread of their own. There is none.
  constexpr int own_thread = 2;
  if (user == own_thread) return nullptr;
  const bool others_first = std::atomic_ref(line).load(std::memory_order_relaxed) != 0;
  if (others_first || !take_free()) take_in_turn();
  return buffers[own].memory;
}

extern "C" void __wrap_blas_memory_free(void* memory) {
  if (!memory) return;
  while (buffers[own].memory != memory) own = (own + 1) % mapped.load(std::memory_order_acquire);
  release(buffers[own]);
}

void ozr_core::empty_kernel_buffers() {
  for (buffer& each : std::span(buffers, mapped.load(std::memory_order_acquire))) {
    if (each.taken.load() || each.taken.exchange(true)) continue;
    madvise(each.memory, buffer_size, MADV_DONTNEED);
    release(each);
  }
}
