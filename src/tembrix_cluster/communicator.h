// The ranks that solve one system together, and what they tell each other.
//
// Three rules keep a failure on one rank from hanging the others or getting lost:
// - A step allocates all that it needs, the ranks `agree`, then they exchange.
// - A rank keeps its `first_failure`, whatever comes after it.
// - A rank that has failed goes on with every split, broadcast and sum, and leaves out the arithmetic.
// A message that fails is such a failure too, and the next `agree` tells all ranks of it. What it should have
// brought may be anything, so they agree before that counts or points to something.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "common/core/messages.h"

namespace ozr::tembrix {

inline constexpr int message_lost = -2;  // as the steps report a lack of memory

// All operations but send and receive are collective: every rank calls them, in the same order. None of them
// allocates. Counts and offsets are in elements of T: a real or complex number, int32 or int64.
class communicator {
 public:
  // This process alone: rank 0 of 1.
  communicator() = default;
  // The ranks behind a handle, which stays its owner's.
  explicit communicator(std::int64_t handle) : handle_(handle) {
    if (core::communicators().size(handle, &size_) != 0 || core::communicators().rank(handle, &rank_) != 0)
      size_ = 0;
  }
  // The same for the handle that a caller of the library passed.
  static communicator of_caller(std::int32_t handle) {
    return communicator(core::communicators().from_fortran(handle));
  }
  // Takes over what `release_to_owner` gave.
  static communicator of_owner(std::int64_t handle) {
    communicator taken(handle);
    taken.owned_ = true;
    return taken;
  }
  communicator(communicator&& other) noexcept { swap(other); }
  communicator& operator=(communicator&& other) noexcept {
    communicator(std::move(other)).swap(*this);
    return *this;
  }
  ~communicator() {
    if (owned_) core::communicators().free(&handle_);
  }

  // False when nobody answers for the handle, as in a program without a message-passing library.
  explicit operator bool() const { return size_ > 0; }
  int rank() const { return rank_; }
  int size() const { return size_; }
  bool is_root() const { return rank_ == 0; }
  std::int64_t handle() const { return handle_; }
  [[nodiscard]] std::int64_t release_to_owner() {
    owned_ = false;
    return handle_;
  }

  // The ranks that pass the same colour, 0 or more, in the order that they have here.
  communicator split(int colour) const {
    std::int64_t part = 0;
    note(core::communicators().split(handle_, colour, 0, &part));
    return of_owner(part);
  }

  std::int32_t barrier() const { return note(core::communicators().barrier(handle_)); }

  template <class T>
  void broadcast(T* data, std::int64_t count, int root = 0) const {
    note(core::core_ozr_cpds_cpds_mpi_bcast(data, count, type<T>, root, handle_));
  }
  template <class T>
  [[nodiscard]] T value_of(int root, T value) const {
    broadcast(&value, 1, root);
    return value;
  }

  // Rank r has the piece of `all` from start_of(r) to start_of(r + 1); afterwards every rank has them all.
  template <class T, class Start>
  void share_pieces(T* all, const Start& start_of) const {
    for (int root = 0; root < size_; ++root)
      broadcast(all + start_of(root), start_of(root + 1) - start_of(root), root);
  }

  // Replaces `data` by the sum of all ranks' data, element by element.
  template <class T>
  void sum(T* data, std::int64_t count) const {
    note(core::core_ozr_cpds_cpds_mpi_allreduce(data, data, count, type<T>, core::reduction::sum, handle_));
  }
  template <class T>
  [[nodiscard]] T sum(T value) const {
    sum(&value, 1);
    return value;
  }
  // The same on `root` alone; the others' data stay.
  template <class T>
  void sum_to(int root, T* data, std::int64_t count) const {
    note(
        core::core_ozr_cpds_cpds_mpi_reduce(data, data, count, type<T>, core::reduction::sum, root, handle_));
  }

  // Replaces an even count of numbers by the largest of all ranks, element by element. The core's messages know
  // neither this reduction nor such short numbers, so these go up a tree of the ranks in pairs. `room` is for as many.
  void find_largest(std::int16_t* data, std::int64_t count, std::int16_t* room) const {
    const auto pairs = [](std::int16_t* numbers) { return reinterpret_cast<std::int32_t*>(numbers); };
    int step = 1;
    for (; step < size_ && (rank_ & step) == 0; step *= 2) {
      if (rank_ + step >= size_) continue;
      receive(pairs(room), count / 2, rank_ + step, largest_tag);
      std::transform(data, data + count, room, data,
                     [](auto own, auto other) { return std::max(own, other); });
    }
    if (rank_ != 0) send(pairs(data), count / 2, rank_ - step, largest_tag);
    broadcast(pairs(data), count / 2);
  }

  // Every rank gets the `count` elements of rank r at all[r * count].
  template <class T>
  void gather_everywhere(const T* own, std::int64_t count, T* all) const {
    note(core::core_ozr_cpds_cpds_mpi_allgather(own, count, type<T>, all, count, type<T>, handle_));
  }
  // The root gets the counts[r] elements of rank r at all[offsets[r]]; these three are read there only. With
  // an `own_count` of 0 the root's own piece stays as it is.
  template <class T>
  void gather(const T* own, std::int64_t own_count, T* all, const std::int64_t* counts,
              const std::int64_t* offsets, int root = 0) const {
    note(core::core_ozr_cpds_cpds_mpi_gatherv(own, own_count, type<T>, all, counts, offsets, type<T>, root,
                                              handle_));
  }

  // A send may wait until the other rank receives.
  template <class T>
  void send(const T* data, std::int64_t count, int to, int tag) const {
    note(core::core_ozr_cpds_cpds_mpi_send(data, count, type<T>, to, tag, handle_));
  }
  template <class T>
  void receive(T* data, std::int64_t count, int from, int tag) const {
    core::receive_status unread;
    note(core::core_ozr_cpds_cpds_mpi_recv(data, count, type<T>, from, tag, handle_, &unread));
  }

  // Whether a message of this rank has failed since it was last asked.
  static bool lost_message() { return std::exchange(lost_message_, false); }

  // One status for all ranks: the smallest positive one, which is the first column that failed; else the
  // first negative one in the order of the ranks; else 0. A lost message comes before all these.
  [[nodiscard]] std::int64_t agree(std::int64_t status) const {
    const std::int32_t failed = sum<std::int32_t>(status != 0);
    // In a round of its own, since a rank that misses the first doesn't know how the others go on.
    if (sum<std::int32_t>(lost_message()) != 0) return message_lost;
    if (failed == 0) return 0;
    std::int64_t agreed = 0;
    for (int from = 0; from < size_; ++from) {
      const std::int64_t theirs = value_of(from, status);
      if (agreed == 0 || (theirs > 0 && (agreed < 0 || theirs < agreed))) agreed = theirs;
    }
    return agreed != 0 ? agreed : message_lost;
  }
  // Whether it holds on every rank, as in `if (!ranks.all(first && second)) return no_memory`.
  [[nodiscard]] bool all(bool holds) const { return agree(holds ? 0 : -1) == 0; }

 private:
  static constexpr int largest_tag = 20;

  template <class T>
  static constexpr core::message_type type = core::message_type_of<T>();

  static std::int32_t note(std::int32_t status) {
    if (status != 0) lost_message_ = true;
    return status;
  }

  void swap(communicator& other) noexcept {
    std::swap(handle_, other.handle_);
    std::swap(rank_, other.rank_);
    std::swap(size_, other.size_);
    std::swap(owned_, other.owned_);
  }

  // Every step makes its groups anew, and what fails in one of them must reach the next agreement of all. So
  // this is the rank's, not the object's.
  static inline constinit thread_local bool lost_message_ = false;

  std::int64_t handle_ = core::this_process_alone;
  std::int32_t rank_ = 0;
  std::int32_t size_ = 1;
  bool owned_ = false;
};

// The first status other than 0 that a rank met.
class first_failure {
 public:
  void note(std::int64_t status) {
    if (status_ == 0) status_ = status;
  }
  explicit operator bool() const { return status_ != 0; }
  std::int64_t status() const { return status_; }

 private:
  std::int64_t status_ = 0;
};

}  // namespace ozr::tembrix
