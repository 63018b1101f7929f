// Where transforms take memory from.
#pragma once

#include <cstdint>

namespace ozr::dft {

// A caller's piece of memory, used from front to back and never given back in parts. One thread at a time.
// Without memory behind it, it counts the bytes that a caller must supply.
struct memory_record {
  std::uint64_t next;     // address, or count
  std::uint64_t present;  // whether there is memory
};

// Each takes a record, which the core's own memory has no use for.
struct allocators {
  void (*free)(void* block);
  void* (*calloc)(std::uint64_t count, std::uint64_t size, std::uint64_t alignment, memory_record* record);
  void* (*malloc)(std::uint64_t bytes, std::uint64_t alignment, memory_record* record);
  void* (*allocate)(std::uint64_t bytes, std::uint64_t alignment, memory_record* record);
  void (*deallocate)(void* block);
};

// The first call decides for the process: records where the descriptor has a context, else the core's memory.
void choose_allocators(const void* context);
const allocators& chosen_allocators();

// Scratch memory of one computation, without a record: the core's under either choice. 0 bytes are none, and
// no failure.
class scratch {
 public:
  scratch(std::uint64_t bytes, std::uint64_t alignment)
      : block_(bytes ? chosen_allocators().allocate(bytes, alignment, nullptr) : nullptr),
        refused_(bytes && !block_) {}
  ~scratch();
  scratch(const scratch&) = delete;
  scratch& operator=(const scratch&) = delete;

  explicit operator bool() const { return !refused_; }
  void* data() const { return block_; }

 private:
  void* block_;
  bool refused_;
};

}  // namespace ozr::dft
