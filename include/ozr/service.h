/* Services for the whole library: how many threads a call may use, who is told of errors and progress, sums in one
 * order, kept memory, the machine and the version. */
#ifndef OZR_SERVICE_H
#define OZR_SERVICE_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* Sets the number of threads that calls made by this thread may use, and returns the number set before. 0 or
   less means no number of its own: calls then use every core. Only gemv, and gemm with one row or column, may do so
   whatever the number. */
OZR_API int ozr_serv_set_num_threads_local(int threads);
OZR_API int ozr_serv_get_max_threads(void);

/* Settings for the whole process, or for one domain of the library, are accepted and have no effect. The
   queries answer 1. */
OZR_API void ozr_serv_set_num_threads(int threads);
OZR_API void ozr_serv_set_dynamic(int on);
OZR_API int ozr_serv_get_dynamic(void);
OZR_API int ozr_serv_domain_set_num_threads(int threads, int domain);
OZR_API int ozr_serv_domain_get_max_threads(int domain);

/* Whether the caller runs inside a parallel region: 0, as regions of this layer are no concern of its
 * callers. */
OZR_API int ozr_serv_omp_in_parallel(void);

/* Is told of an invalid argument: the routine's name, which has `length` characters and no closing 0, and the
 * argument's position. Without a handler a message goes to standard error. Null takes a handler out again; the
 * answer is the one that was there. getsqr, gemtsqr, sbrdbn, hbrdbn, tppack, tpunpack, gelqf_pf, geqlf_pf and the
 * compact forms of LAPACK only set `info`. */
typedef void (*ozr_xerbla_handler)(const char* routine, const int64_t* position, int64_t length);
OZR_API ozr_xerbla_handler ozr_serv_set_xerbla_interface(ozr_xerbla_handler handler);

/* Is told how far a factorisation of the direct solver has come, on the calling thread, and stops it with an
 * answer other than 0. `stage` has `length` characters, which may count a closing 0. Null takes a handler
 * out again. */
typedef int32_t (*ozr_progress_handler)(const int32_t* thread, const int32_t* per_cent, const char* stage,
                                        int64_t length);
OZR_API ozr_progress_handler ozr_serv_set_progress_interface(ozr_progress_handler handler);

/* Sums in one order: after mode 0x10001 the products of BLAS give the same bits on any number of threads, until
 * mode 1. 0x10002 and 2 do the same. set answers 0, or -1 for any other mode, which changes nothing. get(-1)
 * answers the mode, get(1) the mode without the bit 0x10000; get_auto_branch numbers this processor's kernels. */
OZR_API int32_t ozr_serv_cbwr_set(int32_t mode);
OZR_API int32_t ozr_serv_cbwr_get(int32_t what);
OZR_API int32_t ozr_serv_cbwr_get_auto_branch(void);

/* Gives memory back to the system that the library keeps for its next calls: up to 256 MiB of large blocks, some
 * smaller ones, and the buffers of kernels. Free memory of the program's own malloc() goes back, too. */
OZR_API void ozr_serv_free_buffers(void);

/* Nodes of memory, cores of each, whether cores run several threads, and the processors that the system
 * offers. */
OZR_API int ozr_serv_get_ncpus(void);
OZR_API int ozr_serv_get_ncorespercpu(void);
OZR_API int ozr_serv_get_ht(void);
OZR_API int ozr_serv_get_nlogicalcores(void);

/* Processes of a distributed run on this machine, or -1 where no launcher says. */
OZR_API int ozr_serv_mpi_get_ppn(void);

/* 4: this layer runs its work on the task scheduler. */
OZR_API int ozr_serv_get_thread_layer(void);

typedef struct ozr_version {
  int32_t major, minor, update;
  const char* release;
  const char* build;
  const char* processor;
  const char* platform;
} ozr_version;
OZR_API void ozr_serv_get_version(ozr_version* version);
/* The same as one line of at most room - 1 characters and a closing 0. */
OZR_API void ozr_serv_get_version_string(char* text, int32_t room);

OZR_END_DECLARATIONS

#endif
