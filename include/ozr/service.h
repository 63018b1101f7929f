/* Services of the library: how many threads a call may use, and on what machine it runs. */
#ifndef OZR_SERVICE_H
#define OZR_SERVICE_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* Sets the number of threads that calls made by this thread may use, and returns the number set before. 0 or
   less means no number of its own: calls then use every core. */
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

OZR_END_DECLARATIONS

#endif
