// OpenBLAS runs every call on the thread that makes it, and starts no thread of its own.
#include <atomic>

#include "platform/core/services.h"

// Every kernel asks for memory for the copies that it makes of its operands. OpenBLAS looks for it under one
// mutex and hands out what comes first: threads at work on parts of a small product wait for each other, and
// then fetch their memory from the cache of whoever had it before. Here a thread gets the memory back that it
// had last.
namespace {

struct alignas(64) memory_place {
  std::atomic<bool> taken{false};
  std::atomic<void*> memory{nullptr};  // stays once it is there
};
constexpr int place_count = 128;  // as many as OpenBLAS has
constinit memory_place places[place_count];
thread_local int last_place = 0;

// The first place from the last one on for which test(place) holds, or null.
template <class Test>
memory_place* find_place(const Test& test) {
  for (int tried = 0; tried < place_count; ++tried, last_place = (last_place + 1) % place_count)
    if (test(places[last_place])) return &places[last_place];
  return nullptr;
}

}  // namespace

extern "C" {

// The linker sends calls of blas_memory_alloc and blas_memory_free here.
void* __real_blas_memory_alloc(int);
void __real_blas_memory_free(void* memory);

void* __wrap_blas_memory_alloc(int) {
  memory_place* const place = find_place([](memory_place& here) {
    return !here.taken.load(std::memory_order_relaxed) &&
           !here.taken.exchange(true, std::memory_order_acquire);
  });
  if (!place) return __real_blas_memory_alloc(0);
  if (!place->memory.load(std::memory_order_relaxed)) place->memory = __real_blas_memory_alloc(0);
  return place->memory.load(std::memory_order_relaxed);
}

void __wrap_blas_memory_free(void* memory) {
  memory_place* const place =
      find_place([=](memory_place& here) { return here.memory.load(std::memory_order_relaxed) == memory; });
  if (!place) return __real_blas_memory_free(memory);
  place->taken.store(false, std::memory_order_release);
}

extern int blas_num_threads;
extern int blas_cpu_number;

// OpenBLAS reads both counts when it starts, in a constructor of the same priority. This one runs before it,
// because the core's objects stand before the archive on the linker's command line.
[[gnu::constructor(101)]] static void run_on_the_calling_thread() { blas_num_threads = blas_cpu_number = 1; }

// Its routines report invalid arguments here. Some pad the name with blanks, or count the 0 at its end.
void xerbla_(const char* routine, const int64_t* position, int64_t length) {
  while (length > 0 && (routine[length - 1] == ' ' || routine[length - 1] == 0)) --length;
  ozr_serv_xerbla(routine, position, length);
}
}
