// Services of the core that the threaded layer, and callers through it, use by name. All are safe to call
// from any thread at any time.
#pragma once

#include <cstdarg>
#include <cstdint>

#include "ozr/service.h"

extern "C" {

// Memory. Both pairs give null when there is none, take any power of two as alignment and 0 for the default
// of 64, and release nothing for null. Sizes are in bytes; a size of 0 gives a valid block.
OZR_API void* ozr_serv_malloc(uint64_t size, int32_t alignment);
OZR_API void ozr_serv_free(void* block);
OZR_API void* ozr_serv_allocate(uint64_t size, int32_t alignment);
OZR_API void ozr_serv_deallocate(void* block);
OZR_API void* ozr_serv_calloc(uint64_t count, uint64_t size, int32_t alignment);
// The new block is aligned as the old one was, up to a page. After a failure the old block is still there.
OZR_API void* ozr_serv_realloc(void* block, uint64_t size);
// The bytes that a block takes, which may be more than were asked for. 0 for null.
OZR_API int64_t ozr_serv_block_size(const void* block);
// 0 when the block is usable; otherwise 1, after a warning that names the routine.
OZR_API int32_t ozr_serv_check_ptr(const void* block, const char* routine);
OZR_API int32_t ozr_serv_check_ptr_and_warn(const void* block, const char* routine);

// Copies that refuse, with a result other than 0, what doesn't fit into the target.
OZR_API int32_t ozr_serv_memcpy_s(void* to, uint64_t room, const void* from, uint64_t size);
OZR_API int32_t ozr_serv_memcpy_unbounded_s(void* to, uint64_t room, const void* from, uint64_t size);
OZR_API int32_t ozr_serv_memmove_s(void* to, uint64_t room, const void* from, uint64_t size);

// Mutual exclusion on a word that starts at 0. Not for a thread that already holds the word.
OZR_API void ozr_serv_lock(int32_t* word);
OZR_API void ozr_serv_unlock(int32_t* word);
OZR_API void ozr_serv_thread_yield();

// Processor class: 7 with 512-bit vectors, else 5.
OZR_API int32_t ozr_serv_cpu_detect();
// Whether this is the many-core line of processors.
OZR_API int32_t ozr_serv_cpuisrtw();
// Asks for kernels of an instruction set. The answer 0 refuses: the core chooses by the processor, once.
OZR_API int32_t ozr_serv_enable_instructions(int32_t set);
OZR_API uint64_t ozr_serv_get_cpu_clocks();
OZR_API double ozr_serv_get_cpu_frequency();      // GHz, now
OZR_API double ozr_serv_get_max_cpu_frequency();  // GHz
OZR_API double ozr_serv_get_clocks_frequency();   // GHz, of get_cpu_clocks

OZR_API int32_t ozr_serv_cbwr_get_nolock(int32_t what);

// Seconds from a fixed point in the past.
OZR_API double ozr_serv_dsecnd();
// Length of a variable's value, copied with a closing 0; 0 when it is absent or doesn't fit.
OZR_API int32_t ozr_serv_getenv(const char* name, char* value, int32_t room);
[[noreturn]] OZR_API void ozr_serv_exit(int32_t code);

OZR_API void ozr_serv_get_version_string_c(char* text, int32_t room);
// 0 when the core keeps some freed memory for the next request, which it does.
OZR_API int32_t ozr_serv_get_fast_mm_status();
OZR_API void ozr_serv_thread_free_buffers();
// Bytes that are kept, and the number of their blocks.
OZR_API int64_t ozr_serv_mem_stat(int32_t* blocks);

// Text. A channel is 0 for standard output, 1 for warnings. The counts of arguments may be ignored.
OZR_API int32_t ozr_serv_printf_s(const char* format, ...);
OZR_API int32_t ozr_serv_format_print(int32_t channel, const char* format, int32_t count, ...);
OZR_API int32_t ozr_serv_file_format_print(void* file, const char* format, int32_t count, ...);
OZR_API void* ozr_serv_fopen(const char* name, const char* mode);
OZR_API int32_t ozr_serv_fclose(void* file);
// Writes at most `limit` characters and a closing 0. Returns the length of the whole text, or -1.
OZR_API int32_t ozr_serv_vsnprintf_s(char* text, uint64_t room, uint64_t limit, const char* format,
                                     va_list arguments);
OZR_API int32_t ozr_serv_sprintf_s(char* text, uint64_t limit, const char* format, ...);
// Name of the file that takes the verbose lines; empty for standard output.
OZR_API const char* ozr_serv_verbose_output_file_mode();
// A message of the catalogue.
OZR_API const char* ozr_serv_get_msg(int32_t message);
// Prints one to the warning channel, with the first of `count` texts behind it.
OZR_API void ozr_serv_print(int32_t kind, int32_t message, int32_t count, ...);

// Reports an invalid argument of a routine.
OZR_API void ozr_serv_xerbla(const char* routine, const int64_t* position, int64_t length);

// Long phases report here and stop when the answer isn't 0. Without a caller's function the answer is 0.
// Callers pass addresses of 32- or 64-bit words; their low half is what counts.
OZR_API int32_t ozr_serv_progress(const int32_t* thread, const int32_t* per_cent, const char* stage,
                                  int64_t length);

// Whether two letters are the same but for their case. The lengths of the texts are ignored.
OZR_API int32_t ozr_serv_lsame(const char* left, const char* right, int64_t, int64_t);

// First item of a part when `items` are shared among `parts`, the longer shares first, and its `count`.
OZR_API int64_t ozr_serv_divbythreads(const int64_t* part, const int64_t* parts, const int64_t* items,
                                      int64_t* count);
// The same in whole blocks; the last part that has any takes the incomplete one.
OZR_API int64_t ozr_serv_divbythreadsnb(const int64_t* part, const int64_t* parts, const int64_t* items,
                                        const int64_t* block, int64_t* count);

// The smallest floating-point number that isn't below an integer: sizes come back to callers in these types.
OZR_API float ozr_serv_int2f_ceil(const int64_t* value);
OZR_API double ozr_serv_int2d_ceil(const int64_t* value);
}
