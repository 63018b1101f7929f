// The task scheduler: loops and reductions on worker threads that start with the first region.
//
// A region is a loop that one thread waits for. Callers may build on this:
//
// - The waiting thread takes part, and it runs nothing but work of its own region and of regions opened
//   inside it. Locks, scratch memory and thread-local settings of a running body never meet another body.
// - A thread keeps its slot number, and no two threads of one region have the same.
// - With the simple partitioner pieces begin in ascending order, and one that has begun goes on running. So
//   a body may wait for what a lower index does. The other partitioners place pieces and promise no order.
// - Every write of a region is visible to the thread that waited for it.
// - Bodies round, and treat tiny numbers, as the thread did that opened the region.
// - Bodies don't throw: an exception that leaves one ends the process.
//
// Everything here is inline except the functions wvt_*, which are all that the library exports.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <type_traits>
#include <utility>

namespace wvt {

struct loop;

}  // namespace wvt

#pragma GCC visibility push(default)
extern "C" {
int wvt_max_concurrency() noexcept;
int wvt_current_slot() noexcept;
void wvt_run_loop(const wvt::loop& loop) noexcept;
void wvt_mutex_wait(std::atomic<std::uint32_t>& state) noexcept;
void wvt_mutex_wake(std::atomic<std::uint32_t>& state) noexcept;
void* wvt_allocate(std::size_t bytes) noexcept;
void wvt_deallocate(void* block) noexcept;
}
#pragma GCC visibility pop

namespace wvt {

constexpr int most_threads = 512;

// How many threads may work on one region, from 1 to most_threads. It doesn't change while the process runs.
inline int max_concurrency() noexcept { return wvt_max_concurrency(); }

// The calling thread's number within its region, from 0 to max_concurrency() - 1.
inline int current_slot() noexcept { return wvt_current_slot(); }

// Memory that starts on a cache line of its own; null when it is refused.
inline void* allocate(std::size_t bytes) noexcept { return wvt_allocate(bytes); }
inline void deallocate(void* block) noexcept { wvt_deallocate(block); }

// For short sections that threads seldom meet in; works with std::lock_guard.
class mutex {
 public:
  mutex() = default;
  mutex(const mutex&) = delete;
  mutex& operator=(const mutex&) = delete;

  bool try_lock() noexcept {
    std::uint32_t expected = free;
    return state_.compare_exchange_strong(expected, taken, std::memory_order_acquire,
                                          std::memory_order_relaxed);
  }
  void lock() noexcept {
    if (!try_lock()) wvt_mutex_wait(state_);
  }
  void unlock() noexcept {
    if (state_.exchange(free, std::memory_order_release) == contended) wvt_mutex_wake(state_);
  }

  enum : std::uint32_t { free, taken, contended };

 private:
  std::atomic<std::uint32_t> state_{free};
};

// How a loop is cut and where its pieces run. Callers name one of the four kinds below.
struct partitioner {
  enum kind_type { in_order, several_a_slot, one_a_slot };

  kind_type kind = in_order;
  std::uint16_t* slots = nullptr;  // for each piece the slot that ran it last, where that is remembered
  int threads = most_threads;      // that may take part, where pieces have slots
};

// Pieces of at most the grain: with grain 1 every index is a call of its own.
struct simple_partitioner : partitioner {};

// Several pieces a thread, none shorter than half the grain. Neighbours go to the same thread, and threads
// that have finished help the others.
struct auto_partitioner : partitioner {
  constexpr auto_partitioner() noexcept : partitioner{several_a_slot} {}
};

// One piece a thread, of equal lengths, on the slots from the caller's on.
struct static_partitioner : partitioner {
  constexpr static_partitioner() noexcept : partitioner{one_a_slot} {}
};

// Remembers which slot ran each piece, and the next loop of the same length runs it there again where it
// can. Loops that run at the same time need one each. When its memory is refused, loops run as with the
// simple partitioner.
class affinity_partitioner {
 public:
  affinity_partitioner() = default;
  affinity_partitioner(const affinity_partitioner&) = delete;
  affinity_partitioner& operator=(const affinity_partitioner&) = delete;
  ~affinity_partitioner() { deallocate(slots_); }

  // The slots that ran the pieces, 16 for each unit of concurrency, `no_slot` where none did; null before the
  // first loop.
  const std::uint16_t* slots() const noexcept { return slots_; }
  std::uint64_t slot_count() const noexcept { return slot_count_; }

  // What the next loop works with.
  operator partitioner() noexcept {
    const std::uint64_t wanted = pieces_per_slot * static_cast<std::uint64_t>(max_concurrency());
    if (slot_count_ != wanted) {
      deallocate(slots_);
      slots_ = static_cast<std::uint16_t*>(allocate(wanted * sizeof *slots_));
      slot_count_ = slots_ ? wanted : 0;
      std::fill_n(slots_, slot_count_, no_slot);
    }
    return slots_ ? partitioner{partitioner::several_a_slot, slots_} : simple_partitioner();
  }

  static constexpr std::uint16_t no_slot = 0xffff;
  static constexpr int pieces_per_slot = 16;

 private:
  std::uint16_t* slots_ = nullptr;
  std::uint64_t slot_count_ = 0;
};

// A loop as the scheduler sees it: the body is a function and an address.
struct loop {
  void (*run)(const void* body, std::int64_t begin, std::int64_t end) noexcept;
  const void* body;
  std::int64_t first, last, grain;
  partitioner cut;
};

// Calls body(begin, end) for pieces that cover [first, last) exactly once, and returns when all have
// finished. A range no longer than the grain is a plain call on the calling thread.
template <class Body>
void parallel_for(std::int64_t first, std::int64_t last, std::int64_t grain, partitioner cut,
                  const Body& body) noexcept {
  if (first >= last) return;
  if (last - first <= grain) {
    body(first, last);
    return;
  }
  wvt_run_loop({[](const void* data, std::int64_t begin, std::int64_t end) noexcept {
                  (*static_cast<const Body*>(data))(begin, end);
                },
                &body, first, last, grain, cut});
}

// Joins the whole numbers that body(begin, end) returns for each piece. The order of joins is open, so
// `join` must be associative and commutative, with `identity` as its neutral value.
template <class Body, class Join>
std::int64_t parallel_reduce(std::int64_t first, std::int64_t last, std::int64_t grain, partitioner cut,
                             std::int64_t identity, const Body& body, const Join& join) noexcept {
  std::atomic<std::int64_t> result{identity};
  const auto run_and_join = [&](std::int64_t begin, std::int64_t end) {
    const std::int64_t value = body(begin, end);
    std::int64_t seen = result.load(std::memory_order_relaxed);
    while (!result.compare_exchange_weak(seen, join(seen, value), std::memory_order_relaxed)) {
    }
  };
  parallel_for(first, last, grain, cut, run_and_join);
  return result.load(std::memory_order_relaxed);
}

// First in, first out, without a limit. Any number of threads may push and pop.
template <class T>
class queue {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  queue() = default;
  queue(const queue&) = delete;
  queue& operator=(const queue&) = delete;
  ~queue() { deallocate(items_); }

  // Answers false, and leaves the queue as it was, when memory is refused.
  [[nodiscard]] bool push(const T& item) noexcept {
    const std::lock_guard guard(lock_);
    if (end_ == capacity_ && !make_room()) return false;
    items_[end_++] = item;
    return true;
  }

  // Answers false when the queue is empty.
  bool try_pop(T& item) noexcept {
    const std::lock_guard guard(lock_);
    if (begin_ == end_) return false;
    item = items_[begin_++];
    return true;
  }

 private:
  // Doubles the array unless half of it has been popped. Each push therefore moves two items at most,
  // on average.
  bool make_room() noexcept {
    const std::size_t count = end_ - begin_;
    T* target = items_;
    if (count > capacity_ / 2 || capacity_ == 0) {
      const std::size_t wanted = capacity_ ? 2 * capacity_ : 64;
      target = static_cast<T*>(allocate(wanted * sizeof(T)));
      if (target == nullptr) return false;
      capacity_ = wanted;
    }
    if (count) std::memmove(target, items_ + begin_, count * sizeof(T));
    if (target != items_) deallocate(std::exchange(items_, target));
    begin_ = 0;
    end_ = count;
    return true;
  }

  mutex lock_;
  T* items_ = nullptr;
  std::size_t begin_ = 0, end_ = 0, capacity_ = 0;
};

}  // namespace wvt
