// Memory services. Large blocks fill huge pages: the first touch of fresh memory otherwise costs more than
// many a kernel that runs in it.
#include <immintrin.h>
#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <mutex>
#include <span>
#include <utility>

#include "platform/core/core.h"
#include "platform/core/services.h"
#include "platform/core/test_hooks.h"
#include "platform/os/forks.h"

namespace {

// What a test's allocation_watch sees. While there is none, that costs one relaxed load a call.
std::atomic<bool> watched{false};
std::atomic<int64_t> requests{0}, live_blocks{0}, refused_request{0};
// Of a thread_refusal: the thread's requests up to and including the one that is refused.
[[gnu::tls_model("initial-exec")]] constinit thread_local int64_t requests_to_refusal = 0;

constexpr uint64_t default_alignment = 64;  // a cache line, and a 512-bit vector
constexpr uint64_t page = 4096;
constexpr uint64_t huge_page = uint64_t{1} << 21;
// Longer blocks are mapped, each for itself. The system's allocator would keep megabytes for every thread that had some,
// or fetch their pages anew for every call.
constexpr uint64_t longest_small_block = uint64_t{1} << 16;
#ifdef __SANITIZE_ADDRESS__
constexpr bool is_sanitized = true;  // the sanitizer must see every block come and go
#else
constexpr bool is_sanitized = false;
#endif

constexpr uint64_t whole_units(uint64_t size, uint64_t unit) { return (size + unit - 1) & ~(unit - 1); }
// The pages that a large block fills: huge ones, where that wastes half of its size at most. On some virtual machines each
// page costs ten microseconds when it is first touched, however small.
constexpr uint64_t page_for(uint64_t size) {
  return whole_units(size, huge_page) <= size + size / 2 ? huge_page : page;
}

// Stands in front of every block.
struct block_head {
  void* memory;     // what the system gave
  uint64_t mapped;  // its length, or 0 if it came from malloc()
  uint64_t size;    // of the block, at least what was asked for
};
block_head& head_of(void* block) { return static_cast<block_head*>(block)[-1]; }

// Null when the system refuses it.
void* get_block(uint64_t size, uint64_t alignment) {
  void* memory = nullptr;
  if (posix_memalign(&memory, alignment, alignment + size) != 0) return nullptr;
  void* const block = static_cast<char*>(memory) + alignment;
  head_of(block) = {memory, 0, size};
  return block;
}

// The same for whole pages.
void* map_block(uint64_t size, uint64_t alignment) {
  const uint64_t length = alignment + size;
  void* const mapped = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (mapped == MAP_FAILED) return nullptr;
  // The head has one page. What lies before it and behind the block goes back at once.
  char *const start = static_cast<char*>(mapped), *const end = start + length;
  char* const memory = start + (-(reinterpret_cast<uint64_t>(start) + page) & (alignment - 1));
  char* const block = memory + page;
  if (memory != start) munmap(start, memory - start);
  if (block + size != end) munmap(block + size, end - (block + size));
  // Only advice: without huge pages the block works as well, if slower.
  if (page_for(size) == huge_page) madvise(memory, page + size, MADV_HUGEPAGE);
  head_of(block) = {memory, page + size, size};
  return block;
}

// Gives the pages behind the first `size` bytes back. The block keeps their addresses, for whoever gets it next.
void empty_end(void* block, uint64_t size) {
  const block_head& head = head_of(block);
  if (!head.mapped) return;
  const uint64_t kept = whole_units(size, page_for(head.size));
  if (kept < head.size) madvise(static_cast<char*>(block) + kept, head.size - kept, MADV_DONTNEED);
}

void give_back(void* block) {
  if (!block) return;
  const auto [memory, mapped, size] = head_of(block);
  mapped ? void(munmap(memory, mapped)) : free(memory);
}

// Large blocks that were freed wait here for the next request, since fresh pages cost several times what a
// kernel takes to fill them: 8 threads that each get, fill and free 8 MB need 0.12 ms a round, else 0.6 ms.
//
// No request waits for long, nor for a fork: it goes to the system then. Only one that the system refuses waits, to give
// back what is kept.
class kept_blocks {
 public:
  // A kept block that fits and isn't much too large, or null.
  void* take(uint64_t size, uint64_t alignment) {
    const ozr::os::unforked_section section(std::try_to_lock);
    const std::unique_lock lock = lock_soon();
    if (!section || !lock) return nullptr;
    kept* best = nullptr;
    for (kept& one : std::span(blocks_, count_))
      if (one.size >= size && one.size <= 2 * size && (!best || one.size < best->size) &&
          reinterpret_cast<uint64_t>(one.block) % alignment == 0)
        best = &one;
    if (!best) return nullptr;
    total_ -= best->size;
    void* const block = best->block;
    std::shift_left(best, blocks_ + count_--, 1);
    return block;
  }

  // Whether the block stays here. If not, the caller still owns it. The oldest ones make room: of some sizes nobody
  // may want another block.
  bool keep(void* block, uint64_t size) {
    void* dropped = nullptr;  // each begins with the address of the next; the system takes its time with them
    {
      const ozr::os::unforked_section section(std::try_to_lock);
      const std::unique_lock lock = lock_soon();
      if (!section || !lock || size > most_kept) return false;
      uint64_t old = 0;
      for (; count_ - old == std::size(blocks_) || size > most_kept - total_; ++old) {
        total_ -= blocks_[old].size;
        *static_cast<void**>(blocks_[old].block) = dropped;
        dropped = blocks_[old].block;
      }
      std::shift_left(blocks_, blocks_ + count_, old);
      count_ -= old;
      blocks_[count_++] = {block, size};
      total_ += size;
    }
    while (dropped) give_back(std::exchange(dropped, *static_cast<void**>(dropped)));
    return true;
  }

  void release() {
    const ozr::os::unforked_section section;
    const std::lock_guard lock(mutex_);
    while (count_ > 0) give_back(blocks_[--count_].block);
    total_ = 0;
  }

  uint64_t size(int32_t* blocks) {
    const ozr::os::unforked_section section;
    const std::lock_guard lock(mutex_);
    *blocks = static_cast<int32_t>(count_);
    return total_;
  }

 private:
  static constexpr uint64_t most_kept = uint64_t{256} << 20;

  // Without the mutex when others had it for some microseconds: then new memory comes sooner.
  std::unique_lock<std::mutex> lock_soon() {
    std::unique_lock lock(mutex_, std::defer_lock);
    for (int looks = 200; !lock.try_lock() && looks > 0; --looks) _mm_pause();
    return lock;
  }

  struct kept {
    void* block = nullptr;
    uint64_t size = 0;
  };
  std::mutex mutex_;
  // The oldest first. Eight threads in a dissection take turns with more than 128.
  kept blocks_[256];
  uint64_t count_ = 0;
  uint64_t total_ = 0;
};
constinit kept_blocks large_blocks;

// Smaller blocks come in eight sizes to each power of two, and none differ by less than a cache line. This is the one
// that serves a request.
constexpr uint64_t list_size(uint64_t wanted) {
  const uint64_t unit = std::max(default_alignment, std::bit_floor(wanted) / 8);
  return (wanted + unit - 1) / unit * unit;
}
// The number of the last one that a block is large enough for.
constexpr int size_list(uint64_t size) {
  constexpr int first_shift = std::countr_zero(default_alignment);
  const int shift = std::max<int>(first_shift, std::bit_width(size) - 4);
  return (shift - first_shift) * 8 + static_cast<int>(size >> shift);
}

// Smaller blocks that were freed, in lists by size and by whether they begin with a page. The system's allocator
// takes ten times as long to find one that begins with a cache line, and a small call needs dozens. Now and then it
// gives their pages back, and fetches them anew, with every call. Here, too, nobody waits.
class small_blocks {
 public:
  // Of the calling thread, which shares it with few others.
  static small_blocks& own();
  static void release_all();

  void* take(uint64_t size, uint64_t alignment) {
    return take_from(size_list(list_size(size)), alignment > default_alignment);
  }

  // Whether the block stays here. If not, the caller still owns it.
  bool keep(void* block, uint64_t size) {
    const bool has_page = reinterpret_cast<uint64_t>(block) % page == 0;
    const attempt held(taken_);
    freed_blocks& freed = lists_[has_page][size_list(size)];
    const uint64_t kept = freed.count * (has_page ? std::max(size, page) : size);
    // The indices of a sparse matrix often take as much as its values.
    if (!held || (freed.count > 1 && kept > most_kept)) return false;
    ++freed.count;
    *static_cast<void**>(block) = std::exchange(freed.first, block);
    return true;
  }

 private:
  static constexpr uint64_t most_kept = 64 << 10;  // bytes of each size
  static constexpr int list_count = size_list(longest_small_block) + 1;

  void* take_from(int list, bool has_page) {
    const attempt held(taken_);
    if (!held) return nullptr;
    freed_blocks& freed = lists_[has_page][list];
    if (!freed.first) return nullptr;
    --freed.count;
    return std::exchange(freed.first, *static_cast<void**>(freed.first));
  }

  struct attempt {
    explicit attempt(std::atomic_flag& taken)
        : taken(taken), holds(!taken.test_and_set(std::memory_order_acquire)) {}
    ~attempt() {
      if (holds) taken.clear(std::memory_order_release);
    }
    explicit operator bool() const { return holds; }
    std::atomic_flag& taken;
    const bool holds;
  };
  struct freed_blocks {
    void* first = nullptr;  // each block begins with the address of the next
    uint64_t count = 0;
  };
  alignas(64) std::atomic_flag taken_{};
  freed_blocks lists_[2][list_count];
};

constinit small_blocks all_small_blocks[8];

small_blocks& small_blocks::own() {
  return all_small_blocks[reinterpret_cast<uint64_t>(&requests_to_refusal) / page %
                          std::size(all_small_blocks)];
}

void small_blocks::release_all() {
  for (small_blocks& some : all_small_blocks)
    for (const bool has_page : {false, true})
      for (int list = 0; list < list_count; ++list)
        while (void* block = some.take_from(list, has_page)) give_back(block);
}

void* new_small_block(uint64_t size, uint64_t alignment) {
  if (void* kept = small_blocks::own().take(size, alignment)) return kept;
  return get_block(list_size(size), alignment > default_alignment ? page : default_alignment);
}

void* new_large_block(uint64_t size, uint64_t alignment) {
  const uint64_t unit = page_for(size);
  size = whole_units(size, unit);
  alignment = std::max(alignment, unit);
  void* block = large_blocks.take(size, alignment);
  if (!block) block = map_block(size, alignment);
  return block ? block : get_block(size, alignment);  // the system limits how many may be mapped
}

void release_kept_blocks() {
  large_blocks.release();
  small_blocks::release_all();
}

void* new_block(uint64_t size, uint64_t alignment) {
  const bool counted = watched.load(std::memory_order_relaxed);
  if (counted && ++requests == refused_request) return nullptr;
  if (requests_to_refusal > 0 && --requests_to_refusal == 0) return nullptr;

  if (size > std::numeric_limits<int64_t>::max()) return nullptr;
  size = std::max(size, uint64_t{1});
  alignment = std::has_single_bit(alignment) ? std::max(alignment, default_alignment) : default_alignment;
  const bool is_small = size <= longest_small_block && alignment <= page;
  const auto find = is_sanitized ? get_block : is_small ? new_small_block : new_large_block;
  void* block = find(size, alignment);
  if (!block) {  // the kept blocks count in what the process may map
    release_kept_blocks();
    block = find(size, alignment);
  }
  if (counted && block) {
    ++live_blocks;
    // With every bit set, numbers of both precisions are NaN.
    if (ozr_core::tuned("watched blocks start as NaN", 0)) memset(block, 0xff, size);
  }
  return block;
}

void free_block(void* block) {
  if (!block) return;
  if (watched.load(std::memory_order_relaxed)) --live_blocks;
  const uint64_t size = head_of(block).size;
  const bool is_kept = !is_sanitized && (size <= longest_small_block ? small_blocks::own().keep(block, size)
                                                                     : large_blocks.keep(block, size));
  if (!is_kept) give_back(block);
}

int32_t report_missing(const void* block, const char* routine) {
  if (block) return 0;
  ozr_core::warn("%s: not enough memory\n", routine);
  return 1;
}

int32_t copy(void* to, uint64_t room, const void* from, uint64_t size) {
  if (size > room) return ERANGE;
  if (size > 0) memmove(to, from, size);
  return 0;
}

}  // namespace

ozr_core::allocation_watch::allocation_watch(int64_t refuse) {
  ::requests = 0;
  ::live_blocks = 0;
  refused_request = refuse;
  watched = true;
}

ozr_core::allocation_watch::~allocation_watch() { watched = false; }
int64_t ozr_core::allocation_watch::requests() const { return ::requests; }
int64_t ozr_core::allocation_watch::live_blocks() const { return ::live_blocks; }
bool ozr_core::allocation_watch::refused() const {
  return refused_request > 0 && ::requests >= refused_request;
}

ozr_core::thread_refusal::thread_refusal(int64_t refuse) : refuse_(refuse) { requests_to_refusal = refuse; }
ozr_core::thread_refusal::~thread_refusal() { requests_to_refusal = 0; }
bool ozr_core::thread_refusal::refused() const { return refuse_ > 0 && requests_to_refusal == 0; }

void* ozr_serv_malloc(uint64_t size, int32_t alignment) { return new_block(size, alignment); }
void ozr_serv_free(void* block) { free_block(block); }
void* ozr_serv_allocate(uint64_t size, int32_t alignment) { return new_block(size, alignment); }
void ozr_serv_deallocate(void* block) { free_block(block); }

void* ozr_serv_calloc(uint64_t number, uint64_t size, int32_t alignment) {
  uint64_t total;
  if (__builtin_mul_overflow(number, size, &total)) return nullptr;
  void* block = new_block(total, alignment);
  if (block) memset(block, 0, total);
  return block;
}

void* ozr_serv_realloc(void* block, uint64_t size) {
  if (!block) return new_block(size, default_alignment);
  if (!is_sanitized && size <= head_of(block).size) {
    empty_end(block, size);
    return block;
  }
  const uint64_t alignment = uint64_t{1} << std::countr_zero(reinterpret_cast<uint64_t>(block) | page);
  void* moved = new_block(size, alignment);
  if (!moved) return nullptr;
  memcpy(moved, block, std::min(size, head_of(block).size));
  free_block(block);
  return moved;
}

int64_t ozr_serv_block_size(const void* block) { return block ? head_of(const_cast<void*>(block)).size : 0; }

int32_t ozr_serv_check_ptr(const void* block, const char* routine) { return report_missing(block, routine); }
int32_t ozr_serv_check_ptr_and_warn(const void* block, const char* routine) {
  return report_missing(block, routine);
}

int32_t ozr_serv_memcpy_s(void* to, uint64_t room, const void* from, uint64_t size) {
  return copy(to, room, from, size);
}
int32_t ozr_serv_memcpy_unbounded_s(void* to, uint64_t room, const void* from, uint64_t size) {
  return copy(to, room, from, size);
}
int32_t ozr_serv_memmove_s(void* to, uint64_t room, const void* from, uint64_t size) {
  return copy(to, room, from, size);
}

int32_t ozr_serv_get_fast_mm_status() { return 0; }
void ozr_serv_free_buffers() {
  release_kept_blocks();
  ozr_core::empty_kernel_buffers();
  malloc_trim(0);
}
void ozr_serv_thread_free_buffers() { ozr_serv_free_buffers(); }
int64_t ozr_serv_mem_stat(int32_t* blocks) { return large_blocks.size(blocks); }
