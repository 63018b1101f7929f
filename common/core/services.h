// Services of the core as the layer calls them.
#pragma once

#include <cstdint>
#include <cstring>

extern "C" {
void* core_ozr_serv_malloc(std::uint64_t bytes, std::int32_t alignment);
void* core_ozr_serv_realloc(void* block, std::uint64_t bytes);
void core_ozr_serv_free(void* block);
std::int64_t core_ozr_serv_block_size(const void* block);
std::int32_t core_ozr_serv_check_ptr_and_warn(const void* block, const char* routine);
void core_ozr_serv_lock(std::int32_t* word);
void core_ozr_serv_unlock(std::int32_t* word);
std::int32_t core_ozr_serv_printf_s(const char* format, ...);
void core_ozr_serv_xerbla(const char* routine, const std::int64_t* position, std::int64_t length);
std::int32_t core_ozr_serv_cpu_detect();
std::int32_t core_ozr_serv_cbwr_get(std::int32_t what);
float core_ozr_serv_int2f_ceil(const std::int64_t* value);
double core_ozr_serv_int2d_ceil(const std::int64_t* value);
[[noreturn]] void core_ozr_serv_exit(std::int32_t code);
}

namespace ozr::core {

inline void* allocate(std::int64_t bytes, std::int32_t alignment) {
  return core_ozr_serv_malloc(bytes, alignment);
}
// The block to use from now on, or null: then the old one is still there.
inline void* reallocate(void* block, std::int64_t bytes) { return core_ozr_serv_realloc(block, bytes); }
inline void release(void* block) { core_ozr_serv_free(block); }
// The bytes that a block takes: at least those asked for, and the same for as long as it lives.
inline std::int64_t block_size(const void* block) { return core_ozr_serv_block_size(block); }

// Whether memory was refused; the core then has warned in the routine's name.
inline bool refused(const void* block, const char* routine) {
  return core_ozr_serv_check_ptr_and_warn(block, routine) != 0;
}

// Tells the caller's error handler, or whoever reads the warnings, which argument of a routine is invalid.
inline void report_invalid(const char* routine, std::int64_t position) {
  core_ozr_serv_xerbla(routine, &position, static_cast<std::int64_t>(std::strlen(routine)));
}

// Mutual exclusion; works with std::lock_guard.
class mutex {
 public:
  mutex() = default;
  mutex(const mutex&) = delete;
  void lock() { core_ozr_serv_lock(&word_); }
  void unlock() { core_ozr_serv_unlock(&word_); }

 private:
  std::int32_t word_ = 0;
};

// A size as a number that isn't below it: sizes of work arrays come back to callers in the element type.
template <class R>
R round_up(std::int64_t size) {
  if constexpr (sizeof(R) == sizeof(double)) {
    return core_ozr_serv_int2d_ceil(&size);
  } else {
    return core_ozr_serv_int2f_ceil(&size);
  }
}

// Writes to standard output, as printf does.
template <class... Arguments>
void print(const char* format, Arguments... arguments) {
  core_ozr_serv_printf_s(format, arguments...);
}

[[noreturn]] inline void exit_process(int code) { core_ozr_serv_exit(code); }

inline int processor_class() { return core_ozr_serv_cpu_detect(); }  // 7 with 512-bit vectors, else 5

// Code of the branch of kernels that reproducibility asks for.
inline int reproducibility_branch() { return core_ozr_serv_cbwr_get(1); }
// Whether results must not depend on the number of threads.
inline bool strict_reproducibility() { return (core_ozr_serv_cbwr_get(-1) & 0x10000) != 0; }

}  // namespace ozr::core
