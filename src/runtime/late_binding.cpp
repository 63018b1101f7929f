// Finds the core and the scheduler when a function of theirs is first called, in places fixed relative to
// this library. A missing library or function ends the process with a message that names it: the call
// can't return.
#include <dlfcn.h>
#include <link.h>
#include <sys/platform/x86.h>

#include <atomic>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <span>

#include "platform/os/cancellation.h"
#include "platform/os/forks.h"

namespace {

// Tables that make_jumps.sh writes.
struct late_library {
  std::uint64_t count;
  const char* const* names;
  std::atomic<void*>* found;  // addresses that were looked up ahead of their first call
  std::atomic<void*>* slots;
};

// A library's file, and the folders in which it may stand, relative to this library's. The system's search
// comes after them.
struct companion {
  const char* file;
  std::span<const char* const> folders;
};
constexpr const char* core_folders[] = {"/"};
constexpr const char* scheduler_folders[] = {"/../wvt/vc14/", "/"};
constexpr companion core{"libozr_core.so.1", core_folders}, scheduler{"libwvt.so.12", scheduler_folders};

// Made before any code runs. Function-local statics would need guards from a library that may not be
// bound yet.
constinit std::atomic<void*> core_handle{nullptr};
constinit std::atomic<void*> scheduler_handle{nullptr};
constinit std::atomic<bool> all_found{false};

// False where the layer is part of a program. ($ORIGIN won't do: a sanitizer opens libraries in our place,
// and makes it its own folder.)
bool find_own_folder(char (&folder)[PATH_MAX]) {
  Dl_info unused;
  link_map* self = nullptr;
  return dladdr1(&core, &unused, reinterpret_cast<void**>(&self), RTLD_DL_LINKMAP) && *self->l_name &&
         dlinfo(self, RTLD_DI_ORIGIN, folder) == 0;
}

// Null when it is nowhere. The reasons go to `complaints`, if that isn't null.
void* try_open(const companion& library, std::FILE* complaints = nullptr) {
  const auto try_path = [&](const char* path) {
    void* const handle = dlopen(path, RTLD_NOW | RTLD_LOCAL);
    if (!handle && complaints) std::fprintf(complaints, "  %s\n", dlerror());
    return handle;
  };
  if (char own[PATH_MAX]; find_own_folder(own)) {
    for (const char* folder : library.folders) {
      char path[PATH_MAX];
      if (std::snprintf(path, sizeof path, "%s%s%s", own, folder, library.file) >= PATH_MAX) continue;
      if (void* handle = try_path(path)) return handle;
    }
  }
  return try_path(library.file);
}

void* open(const companion& library) {
  if (void* handle = try_open(library)) return handle;
  std::fprintf(stderr, "ozr_threads: can't load %s\n", library.file);
  try_open(library, stderr);
  std::abort();
}

}  // namespace

// Any call may meet an instruction that an older processor lacks. Who only loads the library goes on.
[[gnu::constructor(101)]] static void look_at_processor() {
  if (!CPU_FEATURE_ACTIVE(AVX2))  // __builtin_cpu_supports() knows the processors of two makers only
    std::fputs("ozr_threads: this processor lacks AVX2, so the first call will end the process\n", stderr);
}

extern "C" {

extern late_library ozr_late_core, ozr_late_scheduler;
bool ozr_late_wide_vectors = CPU_FEATURE_ACTIVE(AVX512F);

// Several threads may bind a library or a function at once: all find the same address.
static void* bind(const companion& library, std::atomic<void*>& bound) {
  void* handle = bound.load(std::memory_order_acquire);
  if (!handle) {
    ozr::os::join_forks(handle = open(library));
    bound.store(handle, std::memory_order_release);
  }
  return handle;
}
static void* bind_core() { return bind(core, core_handle); }
static void* bind_scheduler() { return bind(scheduler, scheduler_handle); }

static void find_all(const late_library& library, void* handle) {
  for (std::uint64_t number = 0; number < library.count; ++number)
    library.found[number].store(dlsym(handle, library.names[number]), std::memory_order_relaxed);
}

// Workers must never ask the loader: the caller that waits for them holds its lock when it calls from a
// constructor or a destructor of a library. So the scheduler's first call looks up all that they may need.
static void find_ahead_of_workers() {
  if (all_found.load(std::memory_order_acquire)) return;
  find_all(ozr_late_scheduler, bind_scheduler());
  if (try_open(core)) find_all(ozr_late_core, bind_core());
  all_found.store(true, std::memory_order_release);
}

void* ozr_late_bind(const late_library* library, std::uint64_t number) {
  const ozr::os::uncancelled_section whole_call;
  const bool of_core = library == &ozr_late_core;
  {
    const ozr::os::unforked_section loading;
    of_core ? void(bind_core()) : find_ahead_of_workers();
  }
  // A fork that waited for that comes first: it doesn't know yet what the new library does in a child.
  const ozr::os::unforked_section section;
  const char* name = library->names[number];
  void* function = all_found.load(std::memory_order_acquire)
                       ? library->found[number].load(std::memory_order_relaxed)
                       : nullptr;
  if (!function) function = dlsym(of_core ? bind_core() : bind_scheduler(), name);
  if (!function) {
    std::fprintf(stderr, "ozr_threads: the library lacks %s\n", name);
    std::abort();
  }
  // A thread that still sees the old slot binds again: no order is needed.
  library->slots[number].store(function, std::memory_order_relaxed);
  return function;
}
}
