/* The direct sparse solver on several processes, each of which keeps only its share of the factor. The calls
   have the arguments, phases, positions and errors of ozr/tembrix.h, and measure every solution in the same
   way.

   Their last argument is the address of a communicator's handle: MPICH's, as MPI_Comm_c2f gives it, or
   OZR_TEMBRIX_ALONE. The library doesn't link MPICH. It uses the shared one, of version 4 or later, that the program
   has loaded and started by MPI_Init; any other gives OZR_TEMBRIX_WRONG_CALL. Each handle holds a communicator, and
   MPICH has only so many: a few hundred handles can live at once.

   Every rank makes each call, with the same scalars, perm and control but for the two positions of its rows;
   scalars or positions that differ give OZR_TEMBRIX_WRONG_CALL. The caller's own messages may be under way.
   All get the same error and the same written positions. Only a release is each rank's own: it waits for nobody,
   also after MPI_Finalize, and the others learn of it in their next call together. A rank factorises and solves on
   one thread. Only the progress handler of rank 0 can stop a call. */
#ifndef OZR_TEMBRIX_CLUSTER_H
#define OZR_TEMBRIX_CLUSTER_H

#include "tembrix.h"

OZR_BEGIN_DECLARATIONS

enum { OZR_TEMBRIX_ALONE = -1 /* the communicator of this process alone */ };

/* The analysis reads these for a, ia and ja; each solve reads them for b and x. */
enum ozr_tembrix_cluster_position {
  OZR_TEMBRIX_DISTRIBUTION = 39, /* see below */
  /* The rank's rows, from 1 in either base, and counted as n counts; none when the last is below the first.
   */
  OZR_TEMBRIX_FIRST_ROW = 40,
  OZR_TEMBRIX_LAST_ROW = 41
};

/* With all but the first, each rank passes its rows of the matrix, with ia from the base, and its rows of b,
   in columns as long as that. Rows that several ranks give add up, in b too. A Schur block comes on rank 0.

   Marked rows and a factor in a file need such rows, disjoint and in the order of the ranks, and no block
   order; they drop the matching. The first factorisation makes the files. OZR_TEMBRIX_OVERWRITE_B needs an x that has
   the shape of b. */
enum ozr_tembrix_distribution {
  OZR_TEMBRIX_ALL_ON_RANK_0 = 0, /* a, ia, ja, b and x; the other ranks may pass null */
  OZR_TEMBRIX_X_ON_RANK_0 = 1,
  OZR_TEMBRIX_X_BY_ROWS = 2,
  OZR_TEMBRIX_X_EVERYWHERE = 3
};

OZR_API void ozr_cpds_tembrix(void* handle, const int64_t* factors_kept, const int64_t* factor_number,
                              const int64_t* type, const int64_t* phase, const int64_t* n, const void* a,
                              const int64_t* ia, const int64_t* ja, const int64_t* perm, const int64_t* nrhs,
                              int64_t* control, const int64_t* message_level, void* b, void* x,
                              int64_t* error, const int32_t* communicator);
OZR_API void ozr_cpds_lp64_tembrix(void* handle, const int32_t* factors_kept, const int32_t* factor_number,
                                   const int32_t* type, const int32_t* phase, const int32_t* n, const void* a,
                                   const int32_t* ia, const int32_t* ja, const int32_t* perm,
                                   const int32_t* nrhs, int32_t* control, const int32_t* message_level,
                                   void* b, void* x, int32_t* error, const int32_t* communicator);

OZR_END_DECLARATIONS

#endif
