// Who carries the messages of a communicator. The operations are those of common/core/messages.h.
#pragma once

#include <algorithm>
#include <complex>
#include <cstdint>

#include "common/core/messages.h"

namespace ozr_core::messages {

using ozr::core::message_type;

inline constexpr int32_t failed = 1;

// Calls visit(T{}) for the element type that a code stands for.
template <class Visit>
auto with_element(message_type type, const Visit& visit) {
  switch (type) {
    case message_type::real_single:
      return visit(float{});
    case message_type::real_double:
      return visit(double{});
    case message_type::complex_single:
      return visit(std::complex<float>{});
    case message_type::complex_double:
      return visit(std::complex<double>{});
    case message_type::int32:
      return visit(int32_t{});
    default:
      return visit(int64_t{});
  }
}

inline int64_t bytes_of(int64_t count, message_type type) {
  return count * with_element(type, [](auto element) { return static_cast<int64_t>(sizeof element); });
}

// Calls carry(offset in bytes, elements) for one piece of a message after the other, and answers the first failure.
template <class Carry>
int32_t in_pieces(int64_t count, message_type type, int64_t piece_bytes, const Carry& carry) {
  const int64_t piece = piece_bytes / bytes_of(1, type);
  int32_t failure = 0;
  for (int64_t done = 0; done < count; done += piece) {
    const int32_t status = carry(bytes_of(done, type), std::min(piece, count - done));
    if (failure == 0) failure = status;
  }
  return failure;
}

class transport {
 public:
  virtual int32_t rank(int32_t group, int32_t* rank) const = 0;
  virtual int32_t size(int32_t group, int32_t* size) const = 0;
  virtual int32_t split(int32_t group, int32_t colour, int32_t key, int32_t* part) const = 0;
  virtual int32_t free(int32_t group) const = 0;
  virtual int32_t barrier(int32_t group) const = 0;

  virtual int32_t broadcast(int32_t group, void* data, int64_t count, message_type type,
                            int32_t root) const = 0;
  virtual int32_t sum(int32_t group, const void* own, void* sum, int64_t count, message_type type) const = 0;
  virtual int32_t sum_to(int32_t group, const void* own, void* sum, int64_t count, message_type type,
                         int32_t root) const = 0;
  virtual int32_t gather_everywhere(int32_t group, const void* own, void* all, int64_t count,
                                    message_type type) const = 0;
  virtual int32_t gather(int32_t group, const void* own, int64_t own_count, void* all, const int64_t* counts,
                         const int64_t* offsets, message_type type, int32_t root) const = 0;
  virtual int32_t scatter(int32_t group, const void* all, const int64_t* counts, const int64_t* offsets,
                          void* own, int64_t own_count, message_type type, int32_t root) const = 0;
  virtual int32_t send(int32_t group, const void* data, int64_t count, message_type type, int32_t to,
                       int32_t tag) const = 0;
  virtual int32_t receive(int32_t group, void* data, int64_t count, message_type type, int32_t from,
                          int32_t tag) const = 0;

 protected:
  ~transport() = default;
};

// For the groups of groups.h, this process alone among them. Null when the handle is no such group's.
const transport* transport_of_group(int32_t handle);
// For the communicators of MPICH. Null when the handle can't be one of its own, or the program doesn't run it.
const transport* mpich_transport(int32_t handle);

}  // namespace ozr_core::messages
