// The main function of a test program whose ranks are the processes that mpiexec started.
#define MPICH_SKIP_MPICXX
#include <mpi.h>
#include <sched.h>

#include "tests/support/ranks.h"

namespace {

// First with sends that nobody has received yet, then with receives from anybody that no message has met.
void run_amid_messages(const ozr::tembrix::communicator& ranks, const std::function<void()>& body) {
  constexpr int tags[] = {0, 21, 22, 23, 24, 78, 79, 91, 92}, count = std::size(tags);
  const auto group = static_cast<MPI_Comm>(ranks.handle());
  for (const bool sends_wait : {true, false}) {
    double sent[count], received[count] = {};
    MPI_Request requests[2 * count];
    const auto send = [&] {
      for (int k = 0; k < count; ++k) {
        sent[k] = 1000 + k;
        MPI_Isend(&sent[k], 1, MPI_DOUBLE, (ranks.rank() + 1) % ranks.size(), tags[k], group, &requests[k]);
      }
    };
    const auto receive = [&] {
      for (int k = 0; k < count; ++k)
        MPI_Irecv(&received[k], 1, MPI_DOUBLE, MPI_ANY_SOURCE, MPI_ANY_TAG, group, &requests[count + k]);
    };
    sends_wait ? send() : receive();
    body();
    sends_wait ? receive() : send();
    MPI_Waitall(2 * count, requests, MPI_STATUSES_IGNORE);
    EXPECT_TRUE(std::equal(sent, sent + count, received));
  }
}

// Leaves the process the first two of its cores.
void share_two_cores() {
  cpu_set_t cores;
  sched_getaffinity(0, sizeof cores, &cores);
  for (int core = 0, kept = 0; core < CPU_SETSIZE; ++core)
    if (CPU_ISSET(core, &cores) && ++kept > 2) CPU_CLR(core, &cores);
  sched_setaffinity(0, sizeof cores, &cores);
}

}  // namespace

int main(int argc, char** argv) {
  MPI_Init(&argc, &argv);
  int processes = 0;
  MPI_Comm_size(MPI_COMM_WORLD, &processes);
  if (processes == 3) share_two_cores();  // takes minutes when a rank that waits keeps its core
  testing::InitGoogleTest(&argc, argv);
  ozr::test::start_ranks = [](std::int32_t count, ozr_test_rank_body body, void* data) -> std::int64_t {
    const ozr::tembrix::communicator world(MPI_COMM_WORLD);
    if (!world) ADD_FAILURE() << "the core didn't find MPICH";
    if (count == world.size()) body(MPI_COMM_WORLD, world.rank(), data);
    return 0;
  };
  ozr::test::amid_messages = run_amid_messages;
  const int status = RUN_ALL_TESTS();
  MPI_Finalize();
  return status;
}
