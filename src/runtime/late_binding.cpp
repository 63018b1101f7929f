// Finds the core and the scheduler when a function of theirs is first called, in places fixed relative to
// this library. A missing library or function ends the process with a message that names it: the call can't
// return.

#include <dlfcn.h>

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

struct late_library {
  const char* const* names;
  std::atomic<void*>* slots;
};

struct own_entry {
  const char* name;
  void* address;
};

constexpr const char* core_name = "libozr_core.so.1";
constexpr const char* scheduler_name = "libwvt.so.12";

// The loader replaces $ORIGIN with the folder of this library. A name without a folder takes its default
// search.
constexpr const char* core_places[] = {"$ORIGIN/libozr_core.so.1", core_name};
constexpr const char* scheduler_places[] = {"$ORIGIN/../wvt/vc14/libwvt.so.12", "$ORIGIN/libwvt.so.12",
                                            scheduler_name};

// Plain pointers, and no function-local statics: their guards would need a library that may not be bound yet.
std::atomic<void*> core_handle{nullptr};
std::atomic<void*> scheduler_handle{nullptr};

template <std::size_t N>
void* open_first(const char* const (&places)[N]) {
  for (const char* place : places) {
    if (void* handle = dlopen(place, RTLD_NOW | RTLD_LOCAL)) return handle;
  }
  return nullptr;
}

[[noreturn]] void fail(const char* what, const char* name) {
  std::fprintf(stderr, "ozr_threads: %s %s\n", what, name);
  std::abort();
}

}  // namespace

extern "C" {

extern late_library ozr_late_core, ozr_late_scheduler;
extern const own_entry ozr_own_entries[];
bool ozr_late_wide_vectors = __builtin_cpu_supports("avx512f");

// The layer's own entry point of this name, or null. The core's front doors find the layer's steps through
// it.
static void* own_entry_of(const char* name) {
  for (const own_entry* entry = ozr_own_entries; entry->name; ++entry) {
    if (std::strcmp(entry->name, name) == 0) return entry->address;
  }
  return nullptr;
}

// Two threads may bind the same library or function at once: both find the same address.
void* ozr_late_bind(const late_library* library, std::uint64_t number) {
  const bool is_core = library == &ozr_late_core;
  std::atomic<void*>& known = is_core ? core_handle : scheduler_handle;
  void* handle = known.load(std::memory_order_acquire);
  if (!handle) {
    handle = is_core ? open_first(core_places) : open_first(scheduler_places);
    if (!handle) fail("can't load", is_core ? core_name : scheduler_name);
    if (is_core) {
      using lookup = void* (*)(const char*);
      if (void* hand_over = dlsym(handle, "ozr_serv_set_layer_lookup")) {
        reinterpret_cast<void (*)(lookup)>(hand_over)(own_entry_of);
      }
    }
    known.store(handle, std::memory_order_release);
  }
  const char* name = library->names[number];
  void* function = dlsym(handle, name);
  if (!function) fail("the library lacks", name);
  // A thread that still sees the old slot binds again: no order is needed.
  library->slots[number].store(function, std::memory_order_relaxed);
  return function;
}
}
