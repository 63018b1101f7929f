#include "src/sparse/row_loop.h"

#include <atomic>
#include <new>

namespace ozr::sparse {
namespace {

// Neither has a destructor: callers multiply in theirs, and while the process ends.
constinit std::atomic<bool> lent{false};  // a lock that nobody waits for
constinit affinity* places = nullptr;

// Keeps the lock, so that loops which come later do without.
[[gnu::destructor]] void free_places() {
  if (!lent.exchange(true, std::memory_order_acquire)) delete places;
}

}  // namespace

row_places::row_places()
    : borrowed_(!lent.load(std::memory_order_relaxed) && !lent.exchange(true, std::memory_order_acquire)) {
  if (borrowed_ && !places) places = new (std::nothrow) affinity;
}

row_places::~row_places() {
  if (borrowed_) lent.store(false, std::memory_order_release);
}

wvt::partitioner row_places::cut() const {
  if (borrowed_ && places) return *places;
  return wvt::auto_partitioner();
}

}  // namespace ozr::sparse
