// Finds the core and the scheduler when a function of theirs is first called, in places fixed relative to
// this library. A missing library or function ends the process with a message that names it: the call can't
// return.
#include <dlfcn.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <span>

#include "src/runtime/unload.h"

namespace {

// Tables that make_jumps.sh writes.
struct late_library {
  const char* const* names;
  std::atomic<void*>* slots;
};
struct own_entry {
  const char* name;
  void* address;
};

// The loader replaces $ORIGIN with the folder of this library. A name without a folder takes its default
// search.
constexpr const char* core_places[] = {"$ORIGIN/libozr_core.so.1", "libozr_core.so.1"};
constexpr const char* scheduler_places[] = {"$ORIGIN/../wvt/vc14/libwvt.so.12", "$ORIGIN/libwvt.so.12",
                                            "libwvt.so.12"};

// Made before any code runs. Function-local statics would need guards from a library that may not be bound
// yet.
constinit std::atomic<void*> core_handle{nullptr};
constinit std::atomic<void*> scheduler_handle{nullptr};

void* open(std::span<const char* const> places) {
  for (const char* place : places) {
    if (void* handle = dlopen(place, RTLD_NOW | RTLD_LOCAL)) return handle;
  }
  std::fprintf(stderr, "ozr_threads: can't load %s\n", places.back());
  for (const char* place : places) {
    if (!dlopen(place, RTLD_NOW | RTLD_LOCAL)) std::fprintf(stderr, "  %s\n", dlerror());
  }
  std::abort();
}

}  // namespace

extern "C" {

extern late_library ozr_late_core, ozr_late_scheduler;
extern const own_entry ozr_own_entries[], ozr_own_entries_end[];
bool ozr_late_wide_vectors = __builtin_cpu_supports("avx512f");

// The layer's own entry point of this name, or null. The core's front doors find the layer's steps through
// it.
static void* own_entry_of(const char* name) {
  const own_entry* found = std::lower_bound(
      ozr_own_entries, ozr_own_entries_end, name,
      [](const own_entry& entry, const char* text) { return std::strcmp(entry.name, text) < 0; });
  return found != ozr_own_entries_end && std::strcmp(found->name, name) == 0 ? found->address : nullptr;
}

// Several threads may bind a library or a function at once: all find the same address.
static void* bind_core() {
  void* handle = core_handle.load(std::memory_order_acquire);
  if (handle) return handle;
  handle = open(core_places);
  using look_up = void* (*)(const char*);
  using receiver = look_up (*)(look_up);
  void* hand_over = dlsym(handle, "ozr_serv_set_layer_lookup");
  if (hand_over) reinterpret_cast<receiver>(hand_over)(own_entry_of);
  void* unbound = nullptr;
  if (core_handle.compare_exchange_strong(unbound, handle, std::memory_order_acq_rel) && hand_over) {
    // The core stays loaded when this library goes: callers may still hold its memory.
    ozr::at_unload([](void* hand_over) { reinterpret_cast<receiver>(hand_over)(nullptr); }, hand_over);
  }
  return handle;
}

static void* bind_scheduler() {
  void* handle = scheduler_handle.load(std::memory_order_acquire);
  if (!handle) scheduler_handle.store(handle = open(scheduler_places), std::memory_order_release);
  return handle;
}

void* ozr_late_bind(const late_library* library, std::uint64_t number) {
  const char* name = library->names[number];
  void* function = dlsym(library == &ozr_late_core ? bind_core() : bind_scheduler(), name);
  if (!function) {
    std::fprintf(stderr, "ozr_threads: the library lacks %s\n", name);
    std::abort();
  }
  // A thread that still sees the old slot binds again: no order is needed.
  library->slots[number].store(function, std::memory_order_relaxed);
  return function;
}
}
