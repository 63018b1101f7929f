// Memory services. Large blocks are laid out for huge pages: the first touch of fresh memory otherwise costs
// more than many a kernel that runs in it.
#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "platform/core/allocation_count.h"
#include "platform/core/core.h"
#include "platform/core/services.h"

namespace {

namespace count = ozr_core::allocation_count;

constexpr uint64_t default_alignment = 64;  // a cache line, and a 512-bit vector
constexpr uint64_t page = 4096;
constexpr uint64_t huge_page = uint64_t{1} << 21;
constexpr uint64_t huge_block =
    2 * huge_page;  // from here on the unused end of the last page is a small loss

void* new_block(uint64_t size, uint64_t alignment) {
  const bool watched = count::watched.load(std::memory_order_relaxed);
  if (watched && count::refuses_next()) return nullptr;

  if (!std::has_single_bit(alignment)) alignment = default_alignment;
  alignment = std::max(alignment, size >= huge_block ? huge_page : uint64_t{sizeof(void*)});
  void* block = nullptr;
  if (posix_memalign(&block, alignment, std::max(size, uint64_t{1})) != 0) return nullptr;
  // Only advice: without huge pages the block works as well, if slower.
  if (size >= huge_block) madvise(block, size & ~(huge_page - 1), MADV_HUGEPAGE);
  if (watched) count::block_made();
  return block;
}

void free_block(void* block) {
  if (!block) return;
  if (count::watched.load(std::memory_order_relaxed)) count::block_freed();
  free(block);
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
  const uint64_t alignment = uint64_t{1} << std::countr_zero(reinterpret_cast<uint64_t>(block) | page);
  void* moved = new_block(size, alignment);
  if (!moved) return nullptr;
  memcpy(moved, block, std::min<uint64_t>(size, malloc_usable_size(block)));
  free_block(block);
  return moved;
}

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
