#include "src/runtime/unload.h"

#include <dlfcn.h>

#include <mutex>

#include "common/core/services.h"
#include "ozr/service.h"

namespace {

struct registration {
  void (*callback)(void*);
  void* data;
};

constexpr int room = 8;
std::mutex lock;  // guards the two below, and is never held while a callback runs
registration registrations[room];
int count = 0;

// A library that came with the program is never unloaded. One that is opened later doesn't stand among the
// program's names while it is being initialised, whatever the flags.
bool came_with_the_program() {
  void* const program = dlopen(nullptr, RTLD_LAZY);
  const bool found =
      dlsym(program, "ozr_serv_get_thread_layer") == reinterpret_cast<void*>(ozr_serv_get_thread_layer);
  dlclose(program);  // also forgets the error of a name that wasn't found
  return found;
}
const bool stays_loaded = came_with_the_program();

// Of a library that was opened later, exit() destroys the static objects before it runs the destructor
// functions; dlclose() takes the other order.
bool process_ends = false;
struct exit_watch {
  ~exit_watch() { process_ends = true; }
} watch;

[[gnu::destructor]] void unload() {
  if (!stays_loaded && !process_ends) ozr::run_unload_callbacks();
}

}  // namespace

void ozr::at_unload(void (*callback)(void*), void* data) {
  {
    const std::lock_guard guard(lock);
    if (count < room) {
      registrations[count++] = {callback, data};
      return;
    }
  }
  core::exit_process(3);
}

void ozr::run_unload_callbacks() {
  for (;;) {
    registration last;
    {
      const std::lock_guard guard(lock);
      if (count == 0) return;
      last = registrations[--count];
    }
    last.callback(last.data);
  }
}
