/* Services for the whole process: who is told of errors and progress, sums in one order, kept memory, the version. */
#ifndef OZR_SETTINGS_H
#define OZR_SETTINGS_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* Is told of an invalid argument: the routine's name, which has `length` characters and no closing 0, and the
 * argument's position. Without a handler a message goes to standard error. Null takes a handler out again; the
 * answer is the one that was there. */
typedef void (*ozr_xerbla_handler)(const char* routine, const int64_t* position, int64_t length);
OZR_API ozr_xerbla_handler ozr_serv_set_xerbla_interface(ozr_xerbla_handler handler);

/* Is told how far a factorisation of the direct solver has come, on the thread that reports it, and stops it
 * with an answer other than 0. `stage` has `length` characters. Null takes a handler out again. */
typedef int32_t (*ozr_progress_handler)(const int32_t* thread, const int32_t* per_cent, const char* stage,
                                        int64_t length);
OZR_API ozr_progress_handler ozr_serv_set_progress_interface(ozr_progress_handler handler);

/* Reproducibility: with mode 0x10001 the products of BLAS add up in one order, whatever the number of threads,
 * and 1 lifts that. 2 in the place of 1 does the same. Any other mode changes nothing and gives -1. The query
 * answers the whole mode for -1 and leaves out the bit 0x10000 for 1; auto_branch names the kernels of this
 * processor. */
OZR_API int32_t ozr_serv_cbwr_set(int32_t mode);
OZR_API int32_t ozr_serv_cbwr_get(int32_t what);
OZR_API int32_t ozr_serv_cbwr_get_auto_branch(void);

/* Gives memory back to the system that the library keeps for its next calls. */
OZR_API void ozr_serv_free_buffers(void);

/* The version as one line of at most room - 1 characters and a closing 0. */
OZR_API void ozr_serv_get_version_string(char* text, int32_t room);

OZR_END_DECLARATIONS

#endif
