// Which slot each piece of a loop is meant for, and which pieces have been taken.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "platform/wvt/workers.h"
#include "platform/wvt/wvt.h"

namespace wvt {

class placement {
 public:
  // Takes size(pieces) bytes of memory at the start of a cache line.
  placement(const partitioner& cut, std::int64_t pieces, void* memory) noexcept
      : taken_(static_cast<std::uint32_t*>(memory)),
        slots_(cut.slots ? cut.slots : reinterpret_cast<std::uint16_t*>(taken_ + pieces)),
        pieces_(pieces) {
    std::fill_n(taken_, pieces, false);
    if (!cut.slots) std::fill_n(slots_, pieces, affinity_partitioner::no_slot);

    // Pieces that no slot has run go to the slots from the caller's on, neighbours together.
    const int threads = max_concurrency(), wanted = std::min(threads, cut.threads), caller = current_slot();
    std::int64_t piece = 0;
    for (int turn = 0; piece < pieces; ++turn) {
      const int slot = (caller + turn) % threads;
      const std::int64_t end = std::max<std::int64_t>(piece + 1, (turn + 1) * pieces / wanted);
      for (; piece < end; ++piece)
        if (slots_[piece] >= threads) slots_[piece] = static_cast<std::uint16_t>(slot);
    }
  }

  static constexpr std::size_t size(std::int64_t pieces) noexcept {
    return pieces * (sizeof(std::uint32_t) + sizeof(std::uint16_t));
  }

  // The slots that pieces are meant for, one bit each modulo 64.
  std::uint64_t expected() const noexcept {
    std::uint64_t bits = 0;
    for (std::int64_t piece = 0; piece < pieces_ && ~bits; ++piece)
      bits |= std::uint64_t{1} << slots_[piece] % 64;
    return bits;
  }

  // The first piece from `piece` on that is meant for the slot; the number of pieces if there is none.
  std::int64_t next_of(int slot, std::int64_t piece) noexcept {
    while (piece < pieces_ && slot_of(piece).load(relaxed) != slot) ++piece;
    return piece;
  }

  // The last piece up to `piece` that nobody has taken; -1 if there is none.
  std::int64_t last_free(std::int64_t piece) noexcept {
    while (piece >= 0 && flag(piece).load(relaxed)) --piece;
    return piece;
  }

  // False when somebody else was faster.
  bool take(std::int64_t piece, int slot) noexcept {
    if (flag(piece).load(relaxed) || flag(piece).exchange(true, relaxed)) return false;
    if (slot_of(piece).load(relaxed) != slot) slot_of(piece).store(static_cast<std::uint16_t>(slot), relaxed);
    return true;
  }

 private:
  static constexpr auto relaxed = std::memory_order_relaxed;  // the region orders everything else

  std::atomic_ref<std::uint32_t> flag(std::int64_t piece) noexcept { return std::atomic_ref(taken_[piece]); }
  std::atomic_ref<std::uint16_t> slot_of(std::int64_t piece) noexcept {
    return std::atomic_ref(slots_[piece]);
  }

  // So wide that the pieces of one slot fill a cache line, which no other thread touches before it has run
  // out of pieces of its own.
  std::uint32_t* const taken_;
  std::uint16_t* const slots_;  // behind these where the caller remembers none
  const std::int64_t pieces_;
};

}  // namespace wvt
