// Message passing as the core offers it. The operations mean what they mean in the Message Passing Interface,
// with 64-bit counts of elements, and return when the caller's part is done; 0 is success. Beyond that:
// - The communicator -1 is this process alone.
// - A sum may get the same array as source and target.
// - Empty messages may have null arrays. A root that gathers 0 elements from itself keeps its own in place.
// Drivers use them through src/tembrix_cluster/communicator.h.
#pragma once

#include <complex>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace ozr::core {

inline constexpr std::int32_t this_process_alone = -1;

enum class message_type : std::int64_t {
  complex_single = 100000005,
  real_double = 100000006,
  complex_double = 100000008,
  real_single = 100000013,
  int32 = 100000014,
  int64 = 100000016,
};
enum class reduction : std::int64_t { sum = 100000024 };

template <class T>
constexpr message_type message_type_of() {
  if constexpr (std::is_same_v<T, float>) return message_type::real_single;
  if constexpr (std::is_same_v<T, double>) return message_type::real_double;
  if constexpr (std::is_same_v<T, std::complex<float>>) return message_type::complex_single;
  if constexpr (std::is_same_v<T, std::complex<double>>) return message_type::complex_double;
  if constexpr (std::is_same_v<T, std::int32_t>) return message_type::int32;
  if constexpr (std::is_same_v<T, std::int64_t>) return message_type::int64;
}

// Where a receive may describe its message. Nobody reads it.
struct receive_status {
  std::int64_t words[8];
};

// The operations without data: a table of functions by slot.
struct communicator_table {
  void* slots_0_to_5[6];
  std::int32_t (*barrier)(std::int64_t communicator);
  void* slots_7_to_14[8];
  std::int32_t (*free)(std::int64_t* communicator);  // leaves 0, and does nothing for 0
  void* slots_16_and_17[2];
  std::int32_t (*rank)(std::int64_t communicator, std::int32_t* rank);
  std::int32_t (*size)(std::int64_t communicator, std::int32_t* size);
  std::int32_t (*split)(std::int64_t communicator, std::int32_t colour, std::int32_t key, std::int64_t* part);
  void* slots_21_to_61[41];
  std::int64_t (*from_fortran)(std::int64_t handle);
};
static_assert(offsetof(communicator_table, barrier) == 6 * 8 &&
              offsetof(communicator_table, free) == 15 * 8 && offsetof(communicator_table, rank) == 18 * 8 &&
              offsetof(communicator_table, split) == 20 * 8 &&
              offsetof(communicator_table, from_fortran) == 62 * 8);

extern "C" {
const communicator_table* core_ozr_serv_get_mpi_wrappers();
std::int32_t core_ozr_cpds_cpds_mpi_bcast(void* data, std::int64_t count, message_type type,
                                          std::int32_t root, std::int64_t communicator);
std::int32_t core_ozr_cpds_cpds_mpi_allgather(const void* own, std::int64_t own_count, message_type own_type,
                                              void* all, std::int64_t count, message_type type,
                                              std::int64_t communicator);
std::int32_t core_ozr_cpds_cpds_mpi_allreduce(const void* own, void* sum, std::int64_t count,
                                              message_type type, reduction how, std::int64_t communicator);
std::int32_t core_ozr_cpds_cpds_mpi_reduce(const void* own, void* sum, std::int64_t count, message_type type,
                                           reduction how, std::int32_t root, std::int64_t communicator);
std::int32_t core_ozr_cpds_cpds_mpi_gatherv(const void* own, std::int64_t own_count, message_type own_type,
                                            void* all, const std::int64_t* counts,
                                            const std::int64_t* offsets, message_type type, std::int32_t root,
                                            std::int64_t communicator);
std::int32_t core_ozr_cpds_cpds_mpi_scatterv(const void* all, const std::int64_t* counts,
                                             const std::int64_t* offsets, message_type type, void* own,
                                             std::int64_t own_count, message_type own_type, std::int32_t root,
                                             std::int64_t communicator);
std::int32_t core_ozr_cpds_cpds_mpi_send(const void* data, std::int64_t count, message_type type,
                                         std::int32_t to, std::int32_t tag, std::int64_t communicator);
std::int32_t core_ozr_cpds_cpds_mpi_recv(void* data, std::int64_t count, message_type type, std::int32_t from,
                                         std::int32_t tag, std::int64_t communicator, receive_status* status);
}

inline const communicator_table& communicators() { return *core_ozr_serv_get_mpi_wrappers(); }

}  // namespace ozr::core
