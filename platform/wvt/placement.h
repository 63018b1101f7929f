// Which slot each piece of a placed loop is meant for, and which pieces have been taken.
#pragma once

#include <atomic>
#include <cstdint>

#include "platform/wvt/workers.h"
#include "platform/wvt/wvt.h"

namespace wvt {

class placement {
 public:
  placement(const partitioner& cut, std::int64_t pieces) noexcept
      : slots_(cut.slots), pieces_(pieces), threads_(max_concurrency()), caller_(current_slot()) {}

  // The slots that pieces are meant for, one bit each modulo 64.
  std::uint64_t expected() const noexcept {
    if (pieces_ >= threads_) return ~std::uint64_t{0};
    std::uint64_t bits = 0;
    for (std::int64_t piece = 0; piece < pieces_; ++piece) bits |= std::uint64_t{1} << slot_of(piece) % 64;
    return bits;
  }

  // The first piece from `piece` on that is meant for the slot and hasn't been taken; the number of pieces if
  // there is none.
  std::int64_t next_of(int slot, std::int64_t piece) const noexcept {
    while (piece < pieces_ && (slot_of(piece) != slot || is_taken(piece))) ++piece;
    return piece;
  }

  // False when somebody else was faster.
  bool take(std::int64_t piece, int slot) noexcept {
    if (is_taken(piece) || taken_[piece / 64].fetch_or(bit(piece), relaxed) & bit(piece)) return false;
    if (slots_ && remembered(piece).load(relaxed) != slot)
      remembered(piece).store(static_cast<std::uint16_t>(slot), relaxed);
    return true;
  }

 private:
  static constexpr auto relaxed = std::memory_order_relaxed;  // the region orders everything else
  static constexpr std::uint64_t bit(std::int64_t piece) noexcept { return std::uint64_t{1} << piece % 64; }

  bool is_taken(std::int64_t piece) const noexcept { return taken_[piece / 64].load(relaxed) & bit(piece); }
  std::atomic_ref<std::uint16_t> remembered(std::int64_t piece) const noexcept {
    return std::atomic_ref(slots_[piece]);
  }

  int slot_of(std::int64_t piece) const noexcept {
    if (slots_) {
      const int last = remembered(piece).load(relaxed);
      if (last < threads_) return last;
    }
    // Neighbours go to one slot, or to slots that follow each other.
    const std::int64_t turn = pieces_ > threads_ ? piece * threads_ / pieces_ : piece;
    return static_cast<int>((caller_ + turn) % threads_);
  }

  std::uint16_t* const slots_;
  const std::int64_t pieces_;
  const int threads_, caller_;
  std::atomic<std::uint64_t> taken_[affinity_partitioner::pieces_per_slot * most_threads / 64] = {};
};

}  // namespace wvt
