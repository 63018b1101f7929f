#include "platform/wvt/region.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <utility>

#include "platform/wvt/workers.h"

namespace wvt {
namespace {

constinit region records[512];
constinit std::atomic<int> watched{0};  // the records from here on have never been used

}  // namespace

region* region::open(helper help, void* work) noexcept {
  start_workers();
  // Each thread comes back to the record that it used last, so callers that work at the same time don't meet.
  thread_local region* last = records;
  region* free = last;
  while (free->in_use_.load(std::memory_order_relaxed) ||
         free->in_use_.exchange(true, std::memory_order_acquire)) {
    if (++free == std::end(records)) free = records;
    if (free == last) return nullptr;
  }
  last = free;

  const int needed = static_cast<int>(free - records) + 1;
  int seen = watched.load(std::memory_order_relaxed);
  while (seen < needed && !watched.compare_exchange_weak(seen, needed)) {
  }

  if (free->has_inner_.load(std::memory_order_relaxed))
    free->has_inner_.store(false, std::memory_order_relaxed);
  free->help_.store(help, std::memory_order_relaxed);
  free->work_.store(work, std::memory_order_relaxed);
  free->parent_.store(self.helps_in, std::memory_order_relaxed);
  free->mode_.store(float_mode::current(), std::memory_order_relaxed);
  free->left_.store(free->left_.load(std::memory_order_relaxed) + opening, std::memory_order_release);
  return free;
}

void region::close() noexcept {
  // A closed record has no parent, so inside() comes to an end even when records change under it.
  if (parent_.load(std::memory_order_relaxed)) parent_.store(nullptr, std::memory_order_relaxed);
  in_use_.store(false, std::memory_order_release);
}

void region::offer(std::int64_t pieces, std::uint64_t first) noexcept {
  if (first_.load(std::memory_order_relaxed) != first) first_.store(first, std::memory_order_relaxed);
  left_.fetch_add(pieces);
  // Threads that wait for this region or one around it may help as well.
  wake_waiter();
  for (region* outer = parent_.load(std::memory_order_relaxed); outer;
       outer = outer->parent_.load(std::memory_order_relaxed)) {
    outer->has_inner_.store(true, std::memory_order_relaxed);
    outer->wake_waiter();
  }
  call_workers();
}

// Waking costs some 10 microseconds a thread, and a short region ends before anybody is awake. So few are
// woken at once; each of them calls others if it still finds pieces. Those with a head start are woken even
// when others are free: these would come late, again and again.
void region::call_workers() const noexcept {
  if (!workers_sleep()) return;
  // Counted in this order, a worker that takes a piece meanwhile makes the difference smaller, never larger.
  const std::int64_t free = free_workers();
  const std::int64_t left = left_.load() % opening;
  const std::uint64_t first = first_.load(std::memory_order_relaxed);
  if (left > free) {
    wake_workers(static_cast<int>(std::min<std::int64_t>(left - free, 2)), everybody);
  } else if (left && first != everybody) {
    wake_workers(2, first);
  }
}

std::int64_t region::take_inside_of(const region* outer) noexcept {
  std::uint64_t seen = left_.load(std::memory_order_acquire);
  while (const std::int64_t left = seen % opening) {
    if (outer && !inside(outer)) return 0;
    if (left_.compare_exchange_weak(seen, seen - 1, std::memory_order_acquire)) return left;
  }
  return 0;
}

std::int64_t region::withdraw() noexcept {
  std::uint64_t seen = left_.load(std::memory_order_relaxed);
  while (seen % opening &&
         !left_.compare_exchange_weak(seen, seen - seen % opening, std::memory_order_relaxed)) {
  }
  return seen % opening;
}

void region::give_way() const noexcept {
  for (int round = 0; round < 100 && left_.load(std::memory_order_relaxed) % opening; ++round) _mm_pause();
}

// Looks at other records only when it must: their owners are at work there.
taken_piece region::take_for_waiter() noexcept {
  if (const std::int64_t left = take()) return {this, left};
  return has_inner_.load(std::memory_order_relaxed) ? take_inside(this) : taken_piece();
}

taken_piece region::take_inside(const region* outer) noexcept {
  const int count = watched.load(std::memory_order_relaxed);
  for (int i = 0, at = self.helped_last; i < count; ++i, ++at) {
    if (at >= count) at = 0;
    region* const r = &records[at];
    if (!r->has_pieces_inside_of(outer)) continue;
    __builtin_prefetch(r->work_.load(std::memory_order_relaxed));  // comes while this thread takes a piece
    if (!(r->first_.load(std::memory_order_relaxed) >> self.slot % 64 & 1)) r->give_way();
    if (const std::int64_t left = r->take_inside_of(outer)) {
      self.helped_last = at;
      return {r, left};
    }
  }
  return {};
}

bool region::any_inside(const region* outer) noexcept {
  return std::any_of(records, records + watched.load(),
                     [&](const region& r) { return r.has_pieces_inside_of(outer); });
}

bool region::has_pieces_inside_of(const region* outer) const noexcept {
  return left_.load() % opening && (!outer || inside(outer));
}

bool region::inside(const region* outer) const noexcept {
  const region* inner = this;
  while (inner && inner != outer) inner = inner->parent_.load(std::memory_order_relaxed);
  return inner == outer;
}

void taken_piece::run() const noexcept {
  if (left > 1) home->call_workers();
  region* const before = std::exchange(self.helps_in, home);
  const float_mode own = float_mode::current(), wanted = home->mode_.load(std::memory_order_relaxed);
  if (wanted != own) wanted.enter();
  home->help_.load(std::memory_order_relaxed)(home->work_.load(std::memory_order_relaxed), *home, left);
  if (wanted != own) own.enter();
  self.helps_in = before;
}

void region::forget_all() noexcept {
  for (region& record : records) new (&record) region;
}

}  // namespace wvt
