// Groups of ranks whose operations are all made of messages between two ranks. Every group that is split off is one
// of them, whoever carries its messages.
#pragma once

#include <array>
#include <memory>
#include <new>
#include <span>
#include <vector>

#include "platform/core/messages/transport.h"

namespace ozr_core::messages {

inline constexpr int32_t collective_tag = -1;  // callers' tags aren't negative
inline constexpr int most_receivers = 31;      // the children of a root in a binomial tree of any size

// Carries messages between the ranks of a program. Those between two ranks arrive in order.
class post {
 public:
  virtual ~post() = default;
  // To up to most_receivers ranks at once. It may wait until they receive.
  virtual int32_t send(const void* data, int64_t bytes, std::span<const int32_t> to, int32_t tag) const = 0;
  // Fails when the message is longer than the room for it.
  virtual int32_t receive(void* data, int64_t room, int32_t from, int32_t tag) const = 0;
};

// A group as one of its ranks sees it, with the operations of a transport.
class group {
 public:
  group() = default;  // this process alone
  // All ranks of a post.
  group(std::shared_ptr<const post> carrier, int32_t rank, int32_t size);

  int32_t rank() const { return rank_; }
  int32_t size() const { return static_cast<int32_t>(members_.size()); }
  // Every rank has all its room before the ranks exchange anything. Where one gets none, all fail.
  int32_t split(int32_t colour, int32_t key, int32_t* part) const;

  int32_t send(const void* data, int64_t bytes, int32_t to, int32_t tag = collective_tag) const;
  int32_t receive(void* data, int64_t room, int32_t from, int32_t tag = collective_tag) const;
  int32_t broadcast(void* data, int64_t count, message_type type, int32_t root) const;
  int32_t sum_to(const void* own, void* sum, int64_t count, message_type type, int32_t root) const;
  int32_t gather_everywhere(const void* own, void* all, int64_t count, message_type type) const;
  // piece(r) tells where the bytes of rank r lie, in the root's array.
  struct place {
    int64_t offset, bytes;
  };
  template <class Piece>
  int32_t gather(const void* own, int64_t bytes, void* all, const Piece& piece, int32_t root) const {
    if (rank_ != root) return send(own, bytes, root);
    const auto at = [&](int32_t r) { return static_cast<char*>(all) + piece(r).offset; };
    copy(at(rank_), own, bytes);
    int32_t status = 0;
    for_others([&](int32_t other) { status |= receive(at(other), piece(other).bytes, other); });
    return status;
  }
  template <class Piece>
  int32_t scatter(const void* all, const Piece& piece, void* own, int64_t bytes, int32_t root) const {
    if (rank_ != root) return receive(own, bytes, root);
    const auto at = [&](int32_t r) { return static_cast<const char*>(all) + piece(r).offset; };
    copy(own, at(rank_), bytes);
    int32_t status = 0;
    for_others([&](int32_t other) { status |= send(at(other), piece(other).bytes, other); });
    return status;
  }

 private:
  // The neighbours of a rank in a tree over its group, as the post numbers them.
  struct neighbours {
    bool is_root;
    int32_t parent;
    std::array<int32_t, most_receivers> child;
    std::size_t count = 0;
    std::span<const int32_t> children() const { return {child.data(), count}; }
  };
  neighbours in_tree_from(int32_t root) const;

  static void copy(void* to, const void* from, int64_t bytes);
  template <class Visit>
  void for_others(const Visit& visit) const {
    for (int32_t other = 0; other < size(); ++other)
      if (other != rank_) visit(other);
  }

  std::shared_ptr<const post> post_;
  int32_t rank_ = 0;
  std::vector<int32_t> members_{0};  // as the post numbers them
};

// Whether make() got its memory.
template <class Make>
bool has_room(const Make& make) {
  try {
    return make(), true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

// Every rank has handles of its own, so a handle tells who calls.
int32_t add_group(group made);
void remove_group(int32_t handle);
int64_t count_groups();

}  // namespace ozr_core::messages
