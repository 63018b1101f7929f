// Ranks that are processes under MPICH. The core doesn't link that library: a program that has a handle of it
// has loaded it, and the functions are looked up there.
//
// MPICH waits busily, and so takes the cores that other ranks or rank 0's threads need. Hence only calls that
// don't wait are used, and a rank that waits here gives its core away.
#define MPICH_SKIP_MPICXX
#include <dlfcn.h>
#include <link.h>
#include <mpi.h>
#include <sched.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstring>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "platform/core/messages/groups.h"
#include "platform/os/forks.h"

namespace ozr_core::messages {
namespace {

// Its handles of communicators begin here, taken as unsigned numbers.
constexpr uint32_t first_handle = 0x44000000;

// It takes a fresh temporary as long as the message for every sum, and untouched memory is dear: 80 MB over 4
// ranks take 400 ms whole and 28 ms in pieces of this size.
constexpr int64_t sum_piece_bytes = 16 << 10;

static_assert(sizeof(MPI_Count) == sizeof(int64_t) && sizeof(MPI_Aint) == sizeof(int64_t));

// In later versions the type has another name for the same numbers.
const MPI_Count* as_counts(const int64_t* counts) { return reinterpret_cast<const MPI_Count*>(counts); }

MPI_Datatype datatype(message_type type) {
  switch (type) {
    case message_type::real_single:
      return MPI_FLOAT;
    case message_type::real_double:
      return MPI_DOUBLE;
    case message_type::complex_single:
      return MPI_C_FLOAT_COMPLEX;
    case message_type::complex_double:
      return MPI_C_DOUBLE_COMPLEX;
    case message_type::int32:
      return MPI_INT32_T;
    default:
      return MPI_INT64_T;
  }
}

// What a rank does between two looks for a message: at first nothing, then it lets others run, and in the end it
// sleeps for a small part of the time that it has waited.
class patience {
 public:
  void pause() {
    using namespace std::chrono_literals;
    if (++looks_ < busy_looks) return;
    const auto now = std::chrono::steady_clock::now();
    if (looks_ == busy_looks) start_ = now;
    if (now - start_ < 5ms) {
      sched_yield();
    } else {
      std::this_thread::sleep_for(std::min<std::chrono::nanoseconds>((now - start_) / 16, 1ms));
    }
  }

 private:
  static constexpr int busy_looks = 100;

  int looks_ = 0;
  std::chrono::steady_clock::time_point start_;
};

class mpich final : public transport {
 public:
  explicit mpich(void* library) : library_(library) {}

  // Before its start and after its end the library answers a call by ending the process.
  bool running() const {
    int started = 0, ended = 0;
    return complete_ && Initialized(&started) == 0 && started && Finalized(&ended) == 0 && !ended;
  }

 private:
  int32_t rank(int32_t group, int32_t* rank) const override { return Comm_rank(group, rank); }
  int32_t size(int32_t group, int32_t* size) const override { return Comm_size(group, size); }
  int32_t split(int32_t group, int32_t colour, int32_t key, int32_t* part) const override {
    int32_t me = 0, count = 0;
    rank(group, &me), size(group, &count);
    if (count == 1) return *part = ozr::core::this_process_alone, 0;
    std::shared_ptr<own_communicator> post;
    std::optional<messages::group> all;  // even the group of one process has memory
    int32_t refused = !has_room([&] {
      post = std::make_shared<own_communicator>(*this);
      all.emplace(post, me, count);
    });
    const int32_t lost = sum(group, &refused, &refused, 1, message_type::int32);
    if (lost != 0 || refused != 0) return *part = 0, failed;
    const int32_t status =
        finished([&](MPI_Request* request) { return Comm_idup(group, &post->communicator, request); });
    return status != 0 ? status : all->split(colour, key, part);
  }
  int32_t free(int32_t group) const override { return Comm_free(&group); }
  int32_t barrier(int32_t group) const override {
    return finished([&](MPI_Request* request) { return Ibarrier(group, request); });
  }

  int32_t broadcast(int32_t group, void* data, int64_t count, message_type type,
                    int32_t root) const override {
    return finished(
        [&](MPI_Request* request) { return Ibcast_c(data, count, datatype(type), root, group, request); });
  }
  int32_t sum(int32_t group, const void* own, void* sum, int64_t count, message_type type) const override {
    return in_pieces(count, type, sum_piece_bytes, [&](int64_t offset, int64_t length) {
      return finished([&](MPI_Request* request) {
        return Iallreduce_c(own == sum ? MPI_IN_PLACE : static_cast<const char*>(own) + offset,
                            static_cast<char*>(sum) + offset, length, datatype(type), MPI_SUM, group,
                            request);
      });
    });
  }
  int32_t sum_to(int32_t group, const void* own, void* sum, int64_t count, message_type type,
                 int32_t root) const override {
    const bool receives = is(root, group);
    return in_pieces(count, type, sum_piece_bytes, [&](int64_t offset, int64_t length) {
      const void* terms = static_cast<const char*>(own) + offset;
      // Version 4.0 crashes when it sums in place on a root other than 0.
      alignas(64) char copy[sum_piece_bytes];
      if (receives && own == sum) terms = std::memcpy(copy, terms, bytes_of(length, type));
      return finished([&](MPI_Request* request) {
        return Ireduce_c(terms, receives ? static_cast<char*>(sum) + offset : nullptr, length, datatype(type),
                         MPI_SUM, root, group, request);
      });
    });
  }
  int32_t gather_everywhere(int32_t group, const void* own, void* all, int64_t count,
                            message_type type) const override {
    int32_t me = 0;
    rank(group, &me);
    const bool in_place = own == static_cast<char*>(all) + bytes_of(me * count, type);
    return finished([&](MPI_Request* request) {
      return Iallgather_c(in_place ? MPI_IN_PLACE : own, count, datatype(type), all, count, datatype(type),
                          group, request);
    });
  }
  int32_t gather(int32_t group, const void* own, int64_t own_count, void* all, const int64_t* counts,
                 const int64_t* offsets, message_type type, int32_t root) const override {
    const bool in_place =
        is(root, group) && (own_count == 0 || own == static_cast<char*>(all) + bytes_of(offsets[root], type));
    return finished([&](MPI_Request* request) {
      return Igatherv_c(in_place ? MPI_IN_PLACE : own, own_count, datatype(type), all, as_counts(counts),
                        offsets, datatype(type), root, group, request);
    });
  }
  int32_t scatter(int32_t group, const void* all, const int64_t* counts, const int64_t* offsets, void* own,
                  int64_t own_count, message_type type, int32_t root) const override {
    const bool in_place = is(root, group) && (own_count == 0 || own == static_cast<const char*>(all) +
                                                                           bytes_of(offsets[root], type));
    return finished([&](MPI_Request* request) {
      return Iscatterv_c(all, as_counts(counts), offsets, datatype(type), in_place ? MPI_IN_PLACE : own,
                         own_count, datatype(type), root, group, request);
    });
  }
  int32_t send(int32_t group, const void* data, int64_t count, message_type type, int32_t to,
               int32_t tag) const override {
    return finished(
        [&](MPI_Request* request) { return Isend_c(data, count, datatype(type), to, tag, group, request); });
  }
  int32_t receive(int32_t group, void* data, int64_t count, message_type type, int32_t from,
                  int32_t tag) const override {
    return finished([&](MPI_Request* request) {
      return Irecv_c(data, count, datatype(type), from, tag, group, request);
    });
  }

  // Calls start(request), and waits for what it has started.
  template <class Start>
  int32_t finished(const Start& start) const {
    MPI_Request request = MPI_REQUEST_NULL;
    const int32_t status = start(&request);
    return status != 0 ? status : await(request);
  }
  int32_t await(MPI_Request request) const {
    int done = 0;
    for (patience wait;; wait.pause()) {
      const int32_t status = Test(&request, &done, MPI_STATUS_IGNORE);
      if (status != 0 || done) return status;
    }
  }

  // Carries the messages of the groups that are split from a caller's communicator. MPICH can't split one without
  // waiting busily.
  struct own_communicator final : post {
    explicit own_communicator(const mpich& library) : library(library) {}
    ~own_communicator() override {
      if (communicator != MPI_COMM_NULL && library.running()) library.Comm_free(&communicator);
    }

    int32_t send(const void* data, int64_t bytes, std::span<const int32_t> to, int32_t tag) const override {
      std::array<MPI_Request, most_receivers> requests;
      int32_t status = 0;
      for (std::size_t k = 0; k < to.size(); ++k) {
        requests[k] = MPI_REQUEST_NULL;
        status |= library.Isend_c(data, bytes, MPI_BYTE, to[k], tag + 1, communicator, &requests[k]);
      }
      for (std::size_t k = 0; k < to.size(); ++k) status |= library.await(requests[k]);
      return status;
    }
    int32_t receive(void* data, int64_t room, int32_t from, int32_t tag) const override {
      return library.finished([&](MPI_Request* request) {
        return library.Irecv_c(data, room, MPI_BYTE, from, tag + 1, communicator, request);
      });
    }

    const mpich& library;
    MPI_Comm communicator = MPI_COMM_NULL;
  };

  bool is(int32_t root, int32_t group) const {
    int32_t me = 0;
    return rank(group, &me) == 0 && me == root;
  }

  void* find(const char* name) {
    void* function = dlsym(library_, name);
    if (!function) complete_ = false;
    return function;
  }

  void* library_;
  bool complete_ = true;
#define OZR_MPICH_FUNCTION(name) \
  decltype(&MPI_##name) name = reinterpret_cast<decltype(&MPI_##name)>(find("MPI_" #name))
  OZR_MPICH_FUNCTION(Initialized);
  OZR_MPICH_FUNCTION(Finalized);
  OZR_MPICH_FUNCTION(Comm_rank);
  OZR_MPICH_FUNCTION(Comm_size);
  OZR_MPICH_FUNCTION(Comm_idup);
  OZR_MPICH_FUNCTION(Comm_free);
  OZR_MPICH_FUNCTION(Test);
  OZR_MPICH_FUNCTION(Ibarrier);
  OZR_MPICH_FUNCTION(Ibcast_c);
  OZR_MPICH_FUNCTION(Iallreduce_c);
  OZR_MPICH_FUNCTION(Ireduce_c);
  OZR_MPICH_FUNCTION(Iallgather_c);
  OZR_MPICH_FUNCTION(Igatherv_c);
  OZR_MPICH_FUNCTION(Iscatterv_c);
  OZR_MPICH_FUNCTION(Isend_c);
  OZR_MPICH_FUNCTION(Irecv_c);
#undef OZR_MPICH_FUNCTION
};

// The library may have any file name. It and its kin alone have this function, to which their header turns
// MPI_DUP_FN; the handles of others are something else.
void* find_library() {
  std::vector<std::string> loaded;  // the program itself has no name
  dl_iterate_phdr(
      [](dl_phdr_info* object, size_t, void* names) {
        static_cast<std::vector<std::string>*>(names)->emplace_back(object->dlpi_name);
        return 0;
      },
      &loaded);
  for (const std::string& name : loaded) {
    void* const library = dlopen(name.empty() ? nullptr : name.c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (!library) continue;
    if (dlsym(library, "MPIR_Dup_fn")) return library;
    dlclose(library);
  }
  return nullptr;
}

// Null until the program has loaded the library. From then on the reference taken here keeps it loaded.
const mpich* loaded() {
  // Release and acquire hand the filled table to threads that didn't make it.
  static constinit std::atomic<const mpich*> known{nullptr};
  if (const mpich* found = known.load(std::memory_order_acquire)) return found;
  void* library = find_library();
  if (!library) return nullptr;
  const ozr::os::unforked_section section;
  static const mpich carrier(library);
  known.store(&carrier, std::memory_order_release);
  return &carrier;
}

}  // namespace

const transport* mpich_transport(int32_t group) {
  if (group == ozr::core::this_process_alone || static_cast<uint32_t>(group) < first_handle) return nullptr;
  const mpich* carrier = loaded();
  return carrier && carrier->running() ? carrier : nullptr;
}

}  // namespace ozr_core::messages
