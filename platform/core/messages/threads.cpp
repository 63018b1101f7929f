// Ranks that are threads of this process.
//
// Nothing is buffered: a sender lays the address of its data into the receiver's mailbox and waits until they
// were read. That is the strictest that a message-passing library may be, so what runs here hangs nowhere.
#include <immintrin.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <thread>
#include <vector>

#include "platform/core/messages/groups.h"
#include "platform/core/test_hooks.h"
#include "platform/os/futex.h"

namespace ozr_core::messages {
namespace {

// From one rank to one other. It holds one letter, since its sender waits.
class mailbox {
 public:
  void offer(const void* data, int64_t bytes, int32_t tag) {
    data_ = data, bytes_ = bytes;
    announce(tag);
  }
  void await_empty() const { await(empty); }
  // Answers the length of the next letter with this tag, of which it copies what there is room for.
  int64_t take(int32_t tag, void* data, int64_t room) {
    await(tag);
    const int64_t bytes = bytes_;
    if (bytes > 0) std::memcpy(data, data_, std::min(bytes, room));
    announce(empty);
    return bytes;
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

class post_of_thread final : public post {
 public:
  post_of_thread(std::shared_ptr<mailbox[]> mailboxes, int32_t rank, int32_t size)
      : mailboxes_(std::move(mailboxes)), rank_(rank), size_(size) {}

  int32_t send(const void* data, int64_t bytes, std::span<const int32_t> to, int32_t tag) const override {
    for (const int32_t other : to) mailboxes_[rank_ * size_ + other].offer(data, bytes, tag);
    for (const int32_t other : to) mailboxes_[rank_ * size_ + other].await_empty();
    return 0;
  }
  int32_t receive(void* data, int64_t room, int32_t from, int32_t tag) const override {
    return mailboxes_[from * size_ + rank_].take(tag, data, room) > room ? failed : 0;
  }

 private:
  std::shared_ptr<mailbox[]> mailboxes_;  // size x size
  int32_t rank_, size_;
};

}  // namespace
}  // namespace ozr_core::messages

int64_t ozr_test_run_ranks(int32_t count, ozr_test_rank_body body, void* data) {
  using namespace ozr_core::messages;
  const int64_t groups_before = count_groups();
  {
    const std::shared_ptr<mailbox[]> mailboxes = std::make_unique<mailbox[]>(count * count);
    std::vector<std::jthread> ranks;
    for (int32_t rank = 0; rank < count; ++rank) {
      ranks.emplace_back([=] {
        const int32_t handle =
            add_group({std::make_shared<post_of_thread>(mailboxes, rank, count), rank, count});
        body(handle, rank, data);
        remove_group(handle);
      });
    }
  }
  return count_groups() - groups_before;
}
