#include "src/runtime/unload.h"

#include <mutex>

#include "common/core/services.h"

namespace {

struct registration {
  void (*callback)(void*);
  void* data;
};

constexpr int room = 8;
std::mutex lock;  // guards the two below, and is never held while a callback runs
registration registrations[room];
int count = 0;

// exit() destroys static objects before it runs the destructor functions of libraries; dlclose() takes the
// other order.
bool process_ends = false;
struct exit_watch {
  ~exit_watch() { process_ends = true; }
} watch;

[[gnu::destructor]] void unload() {
  if (!process_ends) ozr::run_unload_callbacks();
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
