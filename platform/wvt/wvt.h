// The task scheduler: loops, reductions and tasks on worker threads that start with the first region.
//
// A region is a loop or a group of tasks that one thread waits for. Callers may build on this:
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
#include <iterator>
#include <memory>
#include <mutex>
#include <new>
#include <type_traits>
#include <utility>

namespace wvt {

class context;
class task;
class wait_context;
struct loop;

}  // namespace wvt

#pragma GCC visibility push(default)
extern "C" {
int wvt_max_concurrency() noexcept;
int wvt_current_slot() noexcept;
void wvt_run_loop(const wvt::loop& loop) noexcept;
void wvt_open(wvt::wait_context& tasks) noexcept;
void wvt_close(wvt::wait_context& tasks) noexcept;
void wvt_spawn(wvt::task& task, wvt::wait_context& tasks) noexcept;
void wvt_wait(wvt::wait_context& tasks) noexcept;
void wvt_release(wvt::wait_context& tasks, std::int64_t count) noexcept;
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

// Stops the region that it is handed to: pieces and tasks that haven't begun are skipped, running ones
// finish, and the region returns normally. It reaches that region alone, neither the ones around it nor
// those opened inside.
class context {
 public:
  context() = default;
  context(const context&) = delete;
  context& operator=(const context&) = delete;

  void cancel() noexcept { cancelled_.store(true, std::memory_order_relaxed); }
  bool cancelled() const noexcept { return cancelled_.load(std::memory_order_relaxed); }

 private:
  std::atomic<bool> cancelled_{false};  // a request, not a message: it orders no other memory
};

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

// Remembers which slot ran each piece, and the next loop of the same length runs it there again where it can.
// Loops that run at the same time need one each. When its memory is refused, loops run as with the simple
// partitioner.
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
  const context* stop;  // may be null
};

// Calls body(begin, end) for pieces that cover [first, last) exactly once, and returns when all have
// finished. A range no longer than the grain is a plain call on the calling thread.
template <class Body>
void parallel_for(std::int64_t first, std::int64_t last, std::int64_t grain, partitioner cut,
                  const Body& body, const context* stop = nullptr) noexcept {
  if (first >= last || (stop && stop->cancelled())) return;
  if (last - first <= grain) {
    body(first, last);
    return;
  }
  wvt_run_loop({[](const void* data, std::int64_t begin, std::int64_t end) noexcept {
                  (*static_cast<const Body*>(data))(begin, end);
                },
                &body, first, last, grain, cut, stop});
}

// Joins the whole numbers that body(begin, end) returns for each piece. The order of joins is open, so
// `join` must be associative and commutative, with `identity` as its neutral value.
template <class Body, class Join>
std::int64_t parallel_reduce(std::int64_t first, std::int64_t last, std::int64_t grain, partitioner cut,
                             std::int64_t identity, const Body& body, const Join& join,
                             const context* stop = nullptr) noexcept {
  std::atomic<std::int64_t> result{identity};
  const auto run_and_join = [&](std::int64_t begin, std::int64_t end) {
    const std::int64_t value = body(begin, end);
    std::int64_t seen = result.load(std::memory_order_relaxed);
    while (!result.compare_exchange_weak(seen, join(seen, value), std::memory_order_relaxed)) {
    }
  };
  parallel_for(first, last, grain, cut, run_and_join, stop);
  return result.load(std::memory_order_relaxed);
}

// A piece of work that is started by spawn(). It belongs to its maker: the scheduler doesn't touch a task
// once its execute() or cancel() has been entered, so it may free itself there.
class task {
 public:
  virtual ~task() = default;

  // Does the work. A task that it returns runs next on the same thread, without having been spawned.
  virtual task* execute() = 0;

  // Called instead of execute() once the tasks' context is cancelled.
  virtual task* cancel() = 0;

 private:
  friend class task_list;
  task* next_ = nullptr;
};

// Tasks in the order in which they were spawned.
class task_list {
 public:
  void push(task& added) noexcept {
    added.next_ = nullptr;
    (head_ ? tail_->next_ : head_) = &added;
    tail_ = &added;
  }

  task* pop() noexcept {
    task* const first = head_;
    if (first) head_ = first->next_;
    return first;
  }

 private:
  task* head_ = nullptr;
  task* tail_ = nullptr;
};

// The region of a group of tasks. It counts those that were spawned and haven't finished; a task that spawns
// others keeps the count above 0 until they are counted, so one wait() covers a whole graph. The thread that
// makes it is the one that waits.
class wait_context : public context {
 public:
  wait_context() noexcept { wvt_open(*this); }
  ~wait_context() { wvt_close(*this); }

  // Keeps wait() from returning until as many have been released: for work that isn't a spawned task.
  void reserve(std::int64_t count = 1) noexcept { unfinished_.fetch_add(count, std::memory_order_relaxed); }
  void release(std::int64_t count = 1) noexcept { wvt_release(*this, count); }

 private:
  friend class task_group;  // the scheduler's side

  void* region_ = nullptr;
  std::atomic<std::int64_t> unfinished_{0};
  mutex lock_;  // guards `ready_`
  task_list ready_;
};

// Runs a task, and those that it and its followers hand back, on the calling thread.
inline void execute(task& first, const context& stop) noexcept {
  for (task* next = &first; next;) next = stop.cancelled() ? next->cancel() : next->execute();
}

// Hands the task to whichever thread is free first.
inline void spawn(task& added, wait_context& tasks) noexcept { wvt_spawn(added, tasks); }

// Runs tasks of the group until none is left and every reservation has been released.
inline void wait(wait_context& tasks) noexcept { wvt_wait(tasks); }

// Runs the first task on the calling thread, then waits.
inline void execute_and_wait(task& first, wait_context& tasks) noexcept {
  execute(first, tasks);
  wait(tasks);
}

// One item of parallel_for_each, to which its body adds further ones.
template <class Item, class Body>
class feeder final : task {
 public:
  // Add items last and with no lock held: one whose memory is refused runs at once, inside this call.
  void add(const Item& item) noexcept {
    if (has_next_) return start(item, body_, items_);
    next_ = item;
    has_next_ = true;
  }

  static void start(const Item& item, const Body& body, wait_context& items) noexcept {
    if (void* const block = allocate(sizeof(feeder))) {
      spawn(*new (block) feeder(item, body, items, true), items);
    } else {
      feeder here(item, body, items, false);
      wvt::execute(here, items);
    }
  }

 private:
  feeder(const Item& item, const Body& body, wait_context& items, bool on_heap)
      : item_(item), next_(item), body_(body), items_(items), on_heap_(on_heap) {}

  // The first item that a body adds takes the place of the finished one, so that chains need no memory.
  task* execute() noexcept override {
    has_next_ = false;
    body_(std::as_const(item_), *this);
    if (has_next_) {
      item_ = next_;
      return this;
    }
    if (on_heap_) {
      this->~feeder();
      deallocate(this);
    }
    return nullptr;
  }
  task* cancel() noexcept override { return execute(); }  // nobody can cancel these tasks

  Item item_, next_;
  const Body& body_;
  wait_context& items_;
  const bool on_heap_;
  bool has_next_ = false;
};

// Calls body(item, feeder) for every item of `seeds` and every one that bodies hand to feeder.add(item), in
// no fixed order, and returns when none is left. Write the body as a lambda with `auto& feeder`.
template <class Seeds, class Body>
void parallel_for_each(const Seeds& seeds, const Body& body) noexcept {
  using item_type = std::remove_cvref_t<decltype(*std::begin(seeds))>;
  wait_context items;
  for (const item_type& seed : seeds) feeder<item_type, Body>::start(seed, body, items);
  wait(items);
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
  // Doubles the array unless half of it has been popped. Each push therefore moves two items at most, on
  // average.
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

// One value for each thread of a region. Make it before the region and read all values after it; those of
// threads that took no part are as they were made. False when memory was refused.
template <class T>
class per_thread {
  struct alignas(64) cell {
    T value{};
  };

 public:
  per_thread() noexcept : cells_(static_cast<cell*>(allocate(max_concurrency() * sizeof(cell)))) {
    if (cells_) std::uninitialized_value_construct_n(cells_, count_ = max_concurrency());
  }
  per_thread(const per_thread&) = delete;
  per_thread& operator=(const per_thread&) = delete;
  ~per_thread() {
    std::destroy_n(cells_, count_);
    deallocate(cells_);
  }

  explicit operator bool() const noexcept { return cells_ != nullptr; }

  // The value of the calling thread.
  T& local() noexcept { return cells_[current_slot()].value; }

  template <class Visit>
  void for_each(const Visit& visit) {
    for (int slot = 0; slot < count_; ++slot) visit(cells_[slot].value);
  }

 private:
  cell* cells_;
  int count_ = 0;
};

}  // namespace wvt
