// The core's message passing by name. The handle decides who carries a message; with one that nobody answers
// for, every operation fails and touches nothing.
#include <algorithm>
#include <vector>

#include "ozr/types.h"
#include "platform/core/messages/transport.h"
#include "platform/core/test_hooks.h"
#include "platform/os/cancellation.h"

namespace {

using namespace ozr_core::messages;
using ozr::core::communicator_table;
using ozr::core::reduction;

// Asks MPICH about the handle first and the table of split-off groups second, then calls the
// operation on whichever answers. If neither does, the outputs keep what they held, so callers
// here set theirs beforehand, such as the 0 in size_of().
template <class Operation, class... Arguments>
int32_t carry(Operation operation, int64_t communicator, Arguments... arguments) {
  const ozr::os::uncancelled_section section;
  // Transports know handles of 32 bits, so the upper half of the caller's 64 doesn't count:
  // 2214592513 and -2080374783 both name 0x84000001.
  const auto group = static_cast<int32_t>(communicator);
  const transport* carrier = mpich_transport(group);
  if (!carrier) carrier = transport_of_group(group);
  return carrier ? (carrier->*operation)(group, arguments...) : failed;
}

// Of a message_loss: the thread's messages up to and including the one that gets lost.
constinit thread_local int64_t messages_to_loss = 0;

// Calls carry(), unless this is the message to lose: then the other ranks get theirs, and the target, of room()
// bytes, stays as it is.
template <class Room, class Carry>
int32_t unless_lost(void* target, const Room& room, const Carry& carry) {
  // From 3, two calls count down to 2 and 1 and go through, the third reaches 0 and is lost, and
  // later ones find 0 and go through again.
  if (messages_to_loss == 0 || --messages_to_loss > 0) return carry();
  char* const bytes = static_cast<char*>(target);
  // Has to come before carry(), which overwrites the target. room() may ask for rank and size,
  // which doesn't count as a message, since those calls go past this function.
  const std::vector<char> kept(bytes, bytes + room());
  carry();
  if (bytes) std::ranges::copy(kept, bytes);  // a message that leaves has no target
  return failed;
}

int32_t size_of(int64_t communicator) {
  int32_t size = 0;
  carry(&transport::size, communicator, &size);
  return size;
}
// Without a carrier own stays -1, which no root from 0 up equals.
bool is_rank(int32_t rank, int64_t communicator) {
  int32_t own = -1;
  carry(&transport::rank, communicator, &own);
  return own == rank;
}

constinit const communicator_table table = [] {
  communicator_table made{};
  made.barrier = [](int64_t group) { return carry(&transport::barrier, group); };
  made.rank = [](int64_t group, int32_t* rank) { return carry(&transport::rank, group, rank); };
  made.size = [](int64_t group, int32_t* size) { return carry(&transport::size, group, size); };
  // The transport writes 32 bits but the slot has 64, so the handle goes through a local that sets
  // them all. If nobody answers, the slot becomes 0, which free() takes for nothing to free.
  made.split = [](int64_t group, int32_t colour, int32_t key, int64_t* slot) {
    int32_t part = 0;
    const int32_t status = carry(&transport::split, group, colour, key, &part);
    *slot = part;
    return status;
  };
  // The slot is cleared even when the transport fails, so a second call with it does nothing and
  // succeeds.
  made.free = [](int64_t* slot) {
    if (!slot || *slot == 0) return 0;
    const int32_t status = carry(&transport::free, *slot);
    *slot = 0;
    return status;
  };
  // Every transport's handles are the same in C and in Fortran.
  made.from_fortran = [](int64_t handle) -> int64_t { return static_cast<int32_t>(handle); };
  return made;
}();

}  // namespace

// The count belongs to the thread, so this acts only on calls from the thread that made it. A
// second one made there overwrites the count of the first.
ozr_core::message_loss::message_loss(int64_t lose) : lose_(lose) { messages_to_loss = lose; }
ozr_core::message_loss::~message_loss() { messages_to_loss = 0; }
// A count of 0 also means that no loss was asked for, hence the look at lose_.
bool ozr_core::message_loss::happened() const { return lose_ > 0 && messages_to_loss == 0; }

extern "C" {

OZR_API const communicator_table* ozr_serv_get_mpi_wrappers() { return &table; }

OZR_API int32_t ozr_cpds_cpds_mpi_bcast(void* data, int64_t count, message_type type, int32_t root,
                                        int64_t group) {
  return unless_lost(
      data, [&] { return bytes_of(count, type); },
      [&] { return carry(&transport::broadcast, group, data, count, type, root); });
}

OZR_API int32_t ozr_cpds_cpds_mpi_allgather(const void* own, int64_t, message_type, void* all, int64_t count,
                                            message_type type, int64_t group) {
  return unless_lost(
      all, [&] { return size_of(group) * bytes_of(count, type); },
      [&] { return carry(&transport::gather_everywhere, group, own, all, count, type); });
}

OZR_API int32_t ozr_cpds_cpds_mpi_allreduce(const void* own, void* sum, int64_t count, message_type type,
                                            reduction how, int64_t group) {
  if (how != reduction::sum) return failed;
  return unless_lost(
      sum, [&] { return bytes_of(count, type); },
      [&] { return carry(&transport::sum, group, own, sum, count, type); });
}

OZR_API int32_t ozr_cpds_cpds_mpi_reduce(const void* own, void* sum, int64_t count, message_type type,
                                         reduction how, int32_t root, int64_t group) {
  if (how != reduction::sum) return failed;
  // Only the root's sum is written, so the other ranks have nothing to keep, and their pointer may
  // be null.
  return unless_lost(
      sum, [&] { return is_rank(root, group) ? bytes_of(count, type) : 0; },
      [&] { return carry(&transport::sum_to, group, own, sum, count, type, root); });
}

OZR_API int32_t ozr_cpds_cpds_mpi_gatherv(const void* own, int64_t own_count, message_type type, void* all,
                                          const int64_t* counts, const int64_t* offsets, message_type,
                                          int32_t root, int64_t group) {
  const auto room = [&] {
    int64_t end = 0;
    // Pieces may lie in any order, so the furthest end counts: offsets {5, 0} with counts {2, 3}
    // give 7 elements. The rank is tested first, so that only the root's arrays are read.
    for (int32_t r = 0; is_rank(root, group) && r < size_of(group); ++r)
      end = std::max(end, offsets[r] + counts[r]);
    return bytes_of(end, type);
  };
  return unless_lost(all, room, [&] {
    return carry(&transport::gather, group, own, own_count, all, counts, offsets, type, root);
  });
}

OZR_API int32_t ozr_cpds_cpds_mpi_scatterv(const void* all, const int64_t* counts, const int64_t* offsets,
                                           message_type, void* own, int64_t own_count, message_type type,
                                           int32_t root, int64_t group) {
  return unless_lost(
      own, [&] { return bytes_of(own_count, type); },
      [&] { return carry(&transport::scatter, group, all, counts, offsets, own, own_count, type, root); });
}

OZR_API int32_t ozr_cpds_cpds_mpi_send(const void* data, int64_t count, message_type type, int32_t to,
                                       int32_t tag, int64_t group) {
  // A lost message still reaches its receiver; only the sender is told that it failed.
  return unless_lost(
      nullptr, [] { return 0; }, [&] { return carry(&transport::send, group, data, count, type, to, tag); });
}

OZR_API int32_t ozr_cpds_cpds_mpi_recv(void* data, int64_t count, message_type type, int32_t from,
                                       int32_t tag, int64_t group, ozr::core::receive_status*) {
  return unless_lost(
      data, [&] { return bytes_of(count, type); },
      [&] { return carry(&transport::receive, group, data, count, type, from, tag); });
}
}
