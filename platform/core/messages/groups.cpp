// Long messages travel in pieces, down a tree of the ranks or up, so that all its levels work at once. Sums are
// formed in a fixed order. After a failure a rank goes on, since others wait for its messages.
#include "platform/core/messages/groups.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <numeric>
#include <utility>

#include "platform/os/forks.h"

namespace ozr_core::messages {
namespace {

constexpr int64_t piece_bytes = 32 << 10;  // a rank that adds has two of them on its stack

// The lock guards the table alone, not what is done with a group. The map keeps its entries in
// place while others come and go, so a pointer from find() holds after the lock is released, until
// that very handle is removed.
class handle_table {
 public:
  int32_t add(group made) {
    const locked in(*this);
    // Takes the lowest free number: with 1, 2 and 4 in use, the next is 3. 0 is never given out
    // and stands for no group.
    int32_t handle = 1;
    while (groups_.contains(handle)) ++handle;
    groups_.emplace(handle, std::move(made));
    return handle;
  }
  // Who takes a group out may let go of its post, which isn't to happen in here.
  auto remove(int32_t handle) {
    const locked in(*this);
    return groups_.extract(handle);
  }
  group* find(int32_t handle) {
    const locked in(*this);
    const auto found = groups_.find(handle);
    return found == groups_.end() ? nullptr : &found->second;
  }
  int64_t size() {
    const locked in(*this);
    return std::ssize(groups_);
  }

 private:
  struct locked {
    explicit locked(handle_table& table) : lock(table.mutex_) {}
    const ozr::os::unforked_section section;
    const std::lock_guard<std::mutex> lock;
  };

  std::mutex mutex_;
  // This entry is there from the start. Its group has no post and its collective operations need
  // none, as a lone rank has neither parent nor children.
  std::map<int32_t, group> groups_{{ozr::core::this_process_alone, group()}};
};

handle_table& handles() {
  return *ozr::os::made_once([] { return new handle_table; });
}

class group_transport final : public transport {
  // Doesn't test for null, since transport_of_group() hands out the carrier only for a handle in
  // the table. The handle mustn't be freed while an operation on it runs.
  static const group& of(int32_t handle) { return *handles().find(handle); }

  static auto pieces(const int64_t* counts, const int64_t* offsets, message_type type) {
    // Turns elements into bytes: offset 3 and count 2 of doubles give 24 and 16. The arrays are
    // read only when the root asks for a piece.
    return [=](int32_t r) { return group::place{bytes_of(offsets[r], type), bytes_of(counts[r], type)}; };
  }

  int32_t rank(int32_t handle, int32_t* rank) const override { return *rank = of(handle).rank(), 0; }
  int32_t size(int32_t handle, int32_t* size) const override { return *size = of(handle).size(), 0; }
  int32_t split(int32_t handle, int32_t colour, int32_t key, int32_t* part) const override {
    return of(handle).split(colour, key, part);
  }
  int32_t free(int32_t handle) const override {
    // Every split that leaves a rank alone gives out this same handle, so its entry has to outlast
    // them.
    if (handle != ozr::core::this_process_alone) remove_group(handle);
    return 0;
  }
  // Unless a message fails, no rank has the sum before all have added to it, so none leaves before
  // the last has come.
  int32_t barrier(int32_t handle) const override {
    int32_t token = 0;
    return sum(handle, &token, &token, 1, message_type::int32);
  }

  int32_t broadcast(int32_t handle, void* data, int64_t count, message_type type,
                    int32_t root) const override {
    return of(handle).broadcast(data, count, type, root);
  }
  int32_t sum(int32_t handle, const void* own, void* sum, int64_t count, message_type type) const override {
    // A statement of its own, since the operands of | have no fixed order. The broadcast follows
    // even after a failure, and hands all ranks the bits that rank 0 formed.
    const int32_t status = of(handle).sum_to(own, sum, count, type, 0);
    return status | of(handle).broadcast(sum, count, type, 0);
  }
  int32_t sum_to(int32_t handle, const void* own, void* sum, int64_t count, message_type type,
                 int32_t root) const override {
    return of(handle).sum_to(own, sum, count, type, root);
  }
  int32_t gather_everywhere(int32_t handle, const void* own, void* all, int64_t count,
                            message_type type) const override {
    return of(handle).gather_everywhere(own, all, count, type);
  }
  int32_t gather(int32_t handle, const void* own, int64_t own_count, void* all, const int64_t* counts,
                 const int64_t* offsets, message_type type, int32_t root) const override {
    return of(handle).gather(own, bytes_of(own_count, type), all, pieces(counts, offsets, type), root);
  }
  int32_t scatter(int32_t handle, const void* all, const int64_t* counts, const int64_t* offsets, void* own,
                  int64_t own_count, message_type type, int32_t root) const override {
    return of(handle).scatter(all, pieces(counts, offsets, type), own, bytes_of(own_count, type), root);
  }
  int32_t send(int32_t handle, const void* data, int64_t count, message_type type, int32_t to,
               int32_t tag) const override {
    return of(handle).send(data, bytes_of(count, type), to, tag);
  }
  int32_t receive(int32_t handle, void* data, int64_t count, message_type type, int32_t from,
                  int32_t tag) const override {
    return of(handle).receive(data, bytes_of(count, type), from, tag);
  }
};

}  // namespace

int32_t add_group(group made) { return handles().add(std::move(made)); }
void remove_group(int32_t handle) { handles().remove(handle); }
int64_t count_groups() { return handles().size(); }

const transport* transport_of_group(int32_t handle) {
  static constexpr group_transport carrier;
  return handles().find(handle) ? &carrier : nullptr;
}

group::group(std::shared_ptr<const post> carrier, int32_t rank, int32_t size)
    : post_(std::move(carrier)), rank_(rank), members_(size) {
  std::iota(members_.begin(), members_.end(), 0);
}

int32_t group::split(int32_t colour, int32_t key, int32_t* part) const {
  struct wish {
    int32_t colour, key, rank;
    auto operator<=>(const wish&) const = default;
  };
  const wish own{colour, key, rank_};
  std::vector<wish> wishes;
  int32_t handle = 0;
  // Whatever needs memory happens here: the wishes, and a copy of this group that holds the new
  // handle's place. add_group() comes last, so handle is still 0 if anything failed. The resizing
  // further down only shrinks.
  int32_t refused = !has_room([&] { wishes.resize(size()), handle = add_group(*this); });
  int32_t status = sum_to(&refused, &refused, 1, message_type::int32, 0);
  status |= broadcast(&refused, 1, message_type::int32, 0);
  if (refused != 0) {
    if (handle != 0) remove_group(handle);
    return *part = 0, failed;
  }

  status |= gather_everywhere(&own, wishes.data(), 3, message_type::int32);
  std::erase_if(wishes, [&](const wish& other) { return other.colour != colour; });
  // Orders by key and then by old rank, as the colours left are equal: keys 5, 1, 5, 0 on ranks 0
  // to 3 give the order 3, 1, 0, 2.
  std::ranges::sort(wishes);
  group& made = *handles().find(handle);
  made.rank_ = static_cast<int32_t>(std::ranges::find(wishes, own) - wishes.begin());
  made.members_.resize(wishes.size());
  // Stores the post's numbers rather than ranks of this group, so that a group split again still
  // reaches the post directly: from members {4, 6, 8}, old ranks 2 and 0 become {8, 4}.
  std::ranges::transform(wishes, made.members_.begin(),
                         [&](const wish& other) { return members_[other.rank]; });
  // Drops the copy along with its hold on the post; made refers to nothing after this.
  if (made.size() == 1) remove_group(std::exchange(handle, ozr::core::this_process_alone));
  *part = handle;
  return status;
}

int32_t group::send(const void* data, int64_t bytes, int32_t to, int32_t tag) const {
  if (to == rank_) return failed;  // it would wait for ever
  return post_->send(data, bytes, {&members_[to], 1}, tag);
}
int32_t group::receive(void* data, int64_t room, int32_t from, int32_t tag) const {
  return from == rank_ ? failed : post_->receive(data, room, members_[from], tag);
}

// Places are counted from the root, which has 0. Clearing the lowest set bit of a place gives the
// parent, and adding each power of two below that bit gives the children. Among 8 ranks with root
// 3, rank 1 has place 6: its parent is place 4, rank 7, and its child place 7, rank 2.
group::neighbours group::in_tree_from(int32_t root) const {
  const int32_t own = (rank_ - root + size()) % size();
  const auto member_at = [&](int64_t place) { return members_[(place + root) % size()]; };
  neighbours found{own == 0, member_at(own & (own - 1)), {}};
  for (int64_t step = 1; own + step < size() && (own & step) == 0; step *= 2)
    found.child[found.count++] = member_at(own + step);
  return found;
}

int32_t group::broadcast(void* data, int64_t count, message_type type, int32_t root) const {
  const neighbours tree = in_tree_from(root);
  // All pieces bear one tag and are told apart by their order alone, so every rank has to pass the
  // same count and type.
  return in_pieces(count, type, piece_bytes, [&](int64_t offset, int64_t length) {
    void* const piece = static_cast<char*>(data) + offset;
    const int64_t bytes = bytes_of(length, type);
    int32_t status = 0;
    if (!tree.is_root) status = post_->receive(piece, bytes, tree.parent, collective_tag);
    if (tree.count > 0) status |= post_->send(piece, bytes, tree.children(), collective_tag);
    return status;
  });
}

int32_t group::sum_to(const void* own, void* sum, int64_t count, message_type type, int32_t root) const {
  const neighbours tree = in_tree_from(root);
  return in_pieces(count, type, piece_bytes, [&](int64_t offset, int64_t length) {
    alignas(64) char subtotal[piece_bytes], terms[piece_bytes];
    // Only the root writes to sum; the others add up on their stack.
    char* const total = tree.is_root ? static_cast<char*>(sum) + offset : subtotal;
    const int64_t bytes = bytes_of(length, type);
    copy(total, static_cast<const char*>(own) + offset, bytes);
    int32_t status = 0;
    // Takes the children in their order, not as they arrive, so that rounding comes out the same
    // each time. 4 ranks with root 0 give (x0 + x1) + (x2 + x3).
    for (const int32_t child : tree.children()) {
      status |= post_->receive(terms, bytes, child, collective_tag);
      with_element(type, [&]<class T>(T) {
        for (int64_t i = 0; i < length; ++i)
          reinterpret_cast<T*>(total)[i] += reinterpret_cast<const T*>(terms)[i];
      });
    }
    if (!tree.is_root) status |= post_->send(total, bytes, {&tree.parent, 1}, collective_tag);
    return status;
  });
}

int32_t group::gather_everywhere(const void* own, void* all, int64_t count, message_type type) const {
  const int64_t bytes = bytes_of(count, type);
  const auto piece = [&](int32_t r) { return place{r * bytes, bytes}; };
  const int32_t status = gather(own, bytes, all, piece, 0);
  return status | broadcast(all, size() * count, type, 0);
}

void group::copy(void* to, const void* from, int64_t bytes) {
  // A root's own part may already be in place, which needs no copy. With no bytes the pointers may
  // be null.
  if (bytes > 0 && to != from) std::memmove(to, from, bytes);
}

}  // namespace ozr_core::messages
