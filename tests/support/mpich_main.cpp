// The main function of a test program whose ranks are the processes that mpiexec started.
#define MPICH_SKIP_MPICXX
#include <mpi.h>

#include "tests/support/ranks.h"

int main(int argc, char** argv) {
  MPI_Init(&argc, &argv);
  testing::InitGoogleTest(&argc, argv);
  ozr::test::start_ranks = [](std::int32_t count, ozr_test_rank_body body, void* data) -> std::int64_t {
    const ozr::tembrix::communicator world(MPI_COMM_WORLD);
    if (!world) ADD_FAILURE() << "the core didn't find MPICH";
    if (count == world.size()) body(MPI_COMM_WORLD, world.rank(), data);
    return 0;
  };
  const int status = RUN_ALL_TESTS();
  MPI_Finalize();
  return status;
}
