// The memory in which a kernel copies its operands: more than enough, and at hand since the last call.
#pragma once

extern "C" void* blas_memory_alloc(int user);  // 0 for a kernel
extern "C" void blas_memory_free(void* memory);
