// Ranks that are threads of this process; the process alone is a group of one of them.
//
// Nothing is buffered: a sender lays the address of its data into the receiver's mailbox and waits until they
// were read. That is the strictest that a message-passing library may be, so what runs here hangs nowhere.
// Sums are formed in a fixed order.
#include <immintrin.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/core/messages/transport.h"
#include "platform/core/test_hooks.h"
#include "platform/os/futex.h"

namespace ozr_core::messages {
namespace {

constexpr int32_t collective_tag = -1;  // callers' tags aren't negative

// From one rank to one other. It holds one letter, since its sender waits.
class mailbox {
 public:
  void offer(const void* data, int64_t bytes, int32_t tag) {
    data_ = data, bytes_ = bytes;
    announce(tag);
  }
  void await_empty() const { await(empty); }
  // Calls read(data, bytes) for the next letter with this tag.
  template <class Read>
  void take(int32_t tag, const Read& read) {
    await(tag);
    read(data_, bytes_);
    announce(empty);
  }

 private:
  static constexpr uint32_t empty = -2;

  void announce(uint32_t tag) {
    tag_ = tag;
    if (sleepers_ > 0) ozr::os::futex_wake(tag_);
  }
  // Sleeps soon, and never yields: a thread that yields on a busy machine comes last, one that is woken first.
  void await(uint32_t tag) const {
    for (int look = 0; look < 2000; ++look) {
      if (tag_ == tag) return;
      _mm_pause();
    }
    ++sleepers_;
    for (uint32_t seen; (seen = tag_) != tag;) ozr::os::futex_wait(tag_, seen);
    --sleepers_;
  }

  // It hands the letter to and fro. Both are in the strongest order, so that one side sees the other.
  std::atomic<uint32_t> tag_{empty};
  mutable std::atomic<int> sleepers_{0};
  const void* data_ = nullptr;
  int64_t bytes_ = 0;
};

void copy(void* to, const void* from, int64_t bytes) {
  if (bytes > 0 && to != from) std::memmove(to, from, bytes);
}

// A group as one of its ranks sees it.
struct member {
  int32_t rank = 0;
  int32_t size = 1;
  std::shared_ptr<mailbox[]> mailboxes;  // size x size

  static member first_of(int32_t size) { return {0, size, std::make_unique<mailbox[]>(size * size)}; }

  mailbox& to(int32_t other) const { return mailboxes[rank * size + other]; }
  mailbox& from(int32_t other) const { return mailboxes[other * size + rank]; }

  template <class Visit>
  void for_others(const Visit& visit) const {
    for (int32_t other = 0; other < size; ++other)
      if (other != rank) visit(other);
  }

  void send(const void* data, int64_t bytes, int32_t other, int32_t tag = collective_tag) const {
    to(other).offer(data, bytes, tag);
    to(other).await_empty();
  }
  // Fails when the message is longer than the room for it.
  int32_t receive(void* data, int64_t room, int32_t other, int32_t tag = collective_tag) const {
    int32_t status = 0;
    from(other).take(tag, [&](const void* letter, int64_t bytes) {
      copy(data, letter, std::min(bytes, room));
      if (bytes > room) status = failed;
    });
    return status;
  }

  // piece(r) tells where the bytes of rank r lie in the root's array.
  struct place {
    int64_t offset, bytes;
  };
  template <class Piece>
  int32_t gather(const void* own, int64_t bytes, void* all, const Piece& piece, int32_t root) const {
    if (rank != root) return send(own, bytes, root), 0;
    const auto at = [&](int32_t r) { return static_cast<char*>(all) + piece(r).offset; };
    int32_t status = 0;
    copy(at(rank), own, bytes);
    for_others([&](int32_t other) { status |= receive(at(other), piece(other).bytes, other); });
    return status;
  }
  template <class Piece>
  int32_t scatter(const void* all, const Piece& piece, void* own, int64_t bytes, int32_t root) const {
    if (rank != root) return receive(own, bytes, root);
    const auto at = [&](int32_t r) { return static_cast<const char*>(all) + piece(r).offset; };
    for_others([&](int32_t other) { to(other).offer(at(other), piece(other).bytes, collective_tag); });
    copy(own, at(rank), bytes);
    for_others([&](int32_t other) { to(other).await_empty(); });
    return 0;
  }

  int32_t broadcast(void* data, int64_t bytes, int32_t root) const {
    return scatter(
        data,
        [&](int32_t) {
          return place{0, bytes};
        },
        data, bytes, root);
  }
  int32_t gather_everywhere(const void* own, void* all, int64_t bytes) const {
    const int32_t status = gather(
        own, bytes, all,
        [&](int32_t r) {
          return place{r * bytes, bytes};
        },
        0);
    return status | broadcast(all, size * bytes, 0);
  }
  int32_t sum_to(const void* own, void* sum, int64_t count, message_type type, int32_t root) const {
    const int64_t bytes = bytes_of(count, type);
    if (rank != root) return send(own, bytes, root), 0;
    copy(sum, own, bytes);
    int32_t status = 0;
    for_others([&](int32_t other) {
      from(other).take(collective_tag, [&](const void* terms, int64_t their_bytes) {
        if (their_bytes != bytes) return void(status = failed);
        with_element(type, [&]<class T>(T) {
          for (int64_t i = 0; i < count; ++i) static_cast<T*>(sum)[i] += static_cast<const T*>(terms)[i];
        });
      });
    });
    return status;
  }
};

// Every rank has handles of its own, so a handle tells who calls.
class handle_table {
 public:
  int32_t add(member made) {
    std::lock_guard lock(mutex_);
    int32_t handle = 1;
    while (members_.contains(handle)) ++handle;
    members_.emplace(handle, std::move(made));
    return handle;
  }
  void remove(int32_t handle) {
    std::lock_guard lock(mutex_);
    members_.erase(handle);
  }
  const member* find(int32_t handle) {
    if (handle == ozr::core::this_process_alone) return &alone_;
    std::lock_guard lock(mutex_);
    const auto found = members_.find(handle);
    return found == members_.end() ? nullptr : &found->second;
  }
  int64_t size() {
    std::lock_guard lock(mutex_);
    return std::ssize(members_);
  }

 private:
  const member alone_;
  std::mutex mutex_;
  std::map<int32_t, member> members_;
} handles;

class threads final : public transport {
  static const member& of(int32_t group) { return *handles.find(group); }

  static auto pieces(const int64_t* counts, const int64_t* offsets, message_type type) {
    return [=](int32_t r) { return member::place{bytes_of(offsets[r], type), bytes_of(counts[r], type)}; };
  }

  int32_t rank(int32_t group, int32_t* rank) const override { return *rank = of(group).rank, 0; }
  int32_t size(int32_t group, int32_t* size) const override { return *size = of(group).size, 0; }

  // Rank 0 makes the handles of all.
  int32_t split(int32_t group, int32_t colour, int32_t key, int32_t* part) const override {
    const member& me = of(group);
    if (me.size == 1) return *part = ozr::core::this_process_alone, 0;
    struct wish {
      int32_t colour, key, rank;
      auto operator<=>(const wish&) const = default;
    };
    const wish own{colour, key, me.rank};
    std::vector<wish> wishes(me.size);
    std::vector<int32_t> made(me.size);
    me.gather_everywhere(&own, wishes.data(), sizeof own);
    if (me.rank == 0) {
      std::ranges::sort(wishes);
      for (auto next = wishes.begin(); next != wishes.end();) {
        member joined = member::first_of(std::ranges::count(wishes, next->colour, &wish::colour));
        for (; joined.rank < joined.size; ++joined.rank) made[next++->rank] = handles.add(joined);
      }
    }
    const int32_t status = me.broadcast(made.data(), me.size * sizeof made[0], 0);
    *part = made[me.rank];
    return status;
  }
  int32_t free(int32_t group) const override {
    if (group != ozr::core::this_process_alone) handles.remove(group);
    return 0;
  }
  int32_t barrier(int32_t group) const override {
    int32_t token = 0;
    return sum(group, &token, &token, 1, message_type::int32);
  }

  int32_t broadcast(int32_t group, void* data, int64_t count, message_type type,
                    int32_t root) const override {
    return of(group).broadcast(data, bytes_of(count, type), root);
  }
  int32_t sum(int32_t group, const void* own, void* sum, int64_t count, message_type type) const override {
    const int32_t status = sum_to(group, own, sum, count, type, 0);
    return status | broadcast(group, sum, count, type, 0);
  }
  int32_t sum_to(int32_t group, const void* own, void* sum, int64_t count, message_type type,
                 int32_t root) const override {
    return of(group).sum_to(own, sum, count, type, root);
  }
  int32_t gather_everywhere(int32_t group, const void* own, void* all, int64_t count,
                            message_type type) const override {
    return of(group).gather_everywhere(own, all, bytes_of(count, type));
  }
  int32_t gather(int32_t group, const void* own, int64_t own_count, void* all, const int64_t* counts,
                 const int64_t* offsets, message_type type, int32_t root) const override {
    return of(group).gather(own, bytes_of(own_count, type), all, pieces(counts, offsets, type), root);
  }
  int32_t scatter(int32_t group, const void* all, const int64_t* counts, const int64_t* offsets, void* own,
                  int64_t own_count, message_type type, int32_t root) const override {
    return of(group).scatter(all, pieces(counts, offsets, type), own, bytes_of(own_count, type), root);
  }
  int32_t send(int32_t group, const void* data, int64_t count, message_type type, int32_t to,
               int32_t tag) const override {
    const member& me = of(group);
    if (to == me.rank) return failed;  // it would wait for ever
    return me.send(data, bytes_of(count, type), to, tag), 0;
  }
  int32_t receive(int32_t group, void* data, int64_t count, message_type type, int32_t from,
                  int32_t tag) const override {
    const member& me = of(group);
    return from == me.rank ? failed : me.receive(data, bytes_of(count, type), from, tag);
  }
};

}  // namespace

const transport* thread_transport(int32_t group) {
  static constexpr threads carrier;
  return handles.find(group) ? &carrier : nullptr;
}

}  // namespace ozr_core::messages

int64_t ozr_test_run_ranks(int32_t count, ozr_test_rank_body body, void* data) {
  using namespace ozr_core::messages;
  const int64_t handles_before = handles.size();
  {
    std::vector<std::jthread> ranks;
    for (member next = member::first_of(count); next.rank < count; ++next.rank) {
      ranks.emplace_back([=, handle = handles.add(next), rank = next.rank] {
        body(handle, rank, data);
        handles.remove(handle);
      });
    }
  }
  return handles.size() - handles_before;
}
