/*
 * Hands out memory through one of two tables of functions: one over the core's allocator, one that
 * cuts pieces from a caller's record and turns to the core when no record is given. The first
 * commit settles which table serves the process, and until then the core's is used. Pieces of a
 * record are not given back singly, so its free and deallocate do nothing.
 */
#include "src/dft/memory.h"

#include <atomic>
#include <cstring>
#include <utility>

#include "common/core/services.h"

extern "C" {
void* core_ozr_serv_calloc(std::uint64_t count, std::uint64_t size, std::int32_t alignment);
void* core_ozr_serv_allocate(std::uint64_t bytes, std::int32_t alignment);
void core_ozr_serv_deallocate(void* block);
}

namespace ozr::dft {
namespace {

constexpr allocators core_memory = {
    core_ozr_serv_free,
    [](std::uint64_t count, std::uint64_t size, std::uint64_t alignment, memory_record*) {
      return core_ozr_serv_calloc(count, size, static_cast<std::int32_t>(alignment));
    },
    [](std::uint64_t bytes, std::uint64_t alignment, memory_record*) {
      return core_ozr_serv_malloc(bytes, static_cast<std::int32_t>(alignment));
    },
    [](std::uint64_t bytes, std::uint64_t alignment, memory_record*) {
      return core_ozr_serv_allocate(bytes, static_cast<std::int32_t>(alignment));
    },
    core_ozr_serv_deallocate,
};

// Pieces stay aligned to 64 bytes when the record's start is.
void* take(std::uint64_t bytes, memory_record& record) {
  // exchange answers the old position and moves next on by the size rounded up to 64: 100 bytes
  // take 128.
  return reinterpret_cast<void*>(
      std::exchange(record.next, record.next + ((bytes + 63) & ~std::uint64_t{63})));
}

// Calls without a record get the core's memory.
constexpr allocators record_memory = {
    [](void*) {},
    [](std::uint64_t count, std::uint64_t size, std::uint64_t alignment, memory_record* record) {
      if (!record) return core_memory.calloc(count, size, alignment, nullptr);
      void* block = take(count * size, *record);
      // While the record only counts, next is no address, so the block must be neither cleared nor
      // returned.
      return record->present ? std::memset(block, 0, count * size) : nullptr;
    },
    [](std::uint64_t bytes, std::uint64_t alignment, memory_record* record) {
      if (!record) return core_memory.malloc(bytes, alignment, nullptr);
      void* block = take(bytes, *record);
      return record->present ? block : nullptr;
    },
    // While the record only counts, this one answers the count.
    [](std::uint64_t bytes, std::uint64_t alignment, memory_record* record) {
      return record ? take(bytes, *record) : core_memory.allocate(bytes, alignment, nullptr);
    },
    [](void*) {},
};

constinit std::atomic<const allocators*> chosen{nullptr};

}  // namespace

void choose_allocators(const void* context) {
  const allocators* nobody_yet = nullptr;
  // Stores only while nothing is chosen; later calls change nothing, whatever their context.
  chosen.compare_exchange_strong(nobody_yet, context ? &record_memory : &core_memory);
}

// The block was asked for without a record, so even the record table took it from the core, and
// that table's deallocate would not release it.
scratch::~scratch() { core_memory.deallocate(block_); }

const allocators& chosen_allocators() {
  const allocators* const known = chosen.load(std::memory_order_acquire);
  return known ? *known : core_memory;
}

}  // namespace ozr::dft
