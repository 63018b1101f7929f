// Loops: a range is cut into pieces, which the threads of its region take one by one.
#include <algorithm>
#include <atomic>

#include "platform/wvt/placement.h"
#include "platform/wvt/region.h"
#include "platform/wvt/workers.h"
#include "platform/wvt/wvt.h"

namespace wvt {
namespace {

std::int64_t pieces_of(const loop& wanted) noexcept {
  const std::int64_t finest = (wanted.last - wanted.first - 1) / wanted.grain + 1;
  switch (wanted.cut.kind) {
    case partitioner::in_order:
      return std::min(finest, region::most_pieces);
    case partitioner::automatic:
      return std::min<std::int64_t>(finest, 8 * max_concurrency());  // so that unequal ones fill all threads
    case partitioner::placed:
      break;
  }
  return std::min<std::int64_t>(finest, wanted.cut.slots ? wanted.cut.slot_count : max_concurrency());
}

// What helpers read fills one cache line.
class alignas(64) running_loop {
 public:
  running_loop(const loop& wanted, std::int64_t pieces, placement* places) noexcept
      : run_(wanted.run),
        body_(wanted.body),
        first_(wanted.first),
        pieces_(pieces),
        length_((wanted.last - wanted.first) / pieces_),
        longer_((wanted.last - wanted.first) % pieces_),
        stop_(wanted.stop),
        places_(places) {}

  void run() noexcept {
    region* const home = region::open(help, this);
    if (!home) {
      for (std::int64_t piece = 0; piece < pieces_; ++piece) run_piece(piece);
      return;
    }
    // The first piece is the caller's.
    home->offer(pieces_ - 1, places_ ? places_->expected() : region::everybody);
    const std::int64_t own = run_pieces(*home, pieces_);
    const std::int64_t others = pieces_ - own - home->withdraw();
    if (others) home->help_until([&] { return finished_.load() == others; });
    home->close();
  }

 private:
  static void help(void* work, region& home, std::int64_t left) noexcept {
    running_loop& loop = *static_cast<running_loop*>(work);
    const std::int64_t count = loop.run_pieces(home, left);
    loop.finished_.fetch_add(count);  // the caller may leave now
    home.wake_waiter();
  }

  // Starts with a piece of which the thread knows that it is there, and answers how many it ran.
  std::int64_t run_pieces(region& home, std::int64_t left) noexcept {
    if (places_) return run_placed_pieces(home);
    std::int64_t count = 0;
    do {
      run_piece(pieces_ - left);
      ++count;
    } while (!stopped() && (left = home.take()));
    return count;
  }

  // First those that are meant for this thread, in ascending order, then those of others, from the end.
  std::int64_t run_placed_pieces(region& home) noexcept {
    const int slot = current_slot();
    std::int64_t count = 0, own = places_->next_of(slot, 0), other = pieces_;
    do {
      while (own < pieces_ && !places_->take(own, slot)) own = places_->next_of(slot, own);
      if (own < pieces_) {
        run_piece(own);
        own = places_->next_of(slot, own);
        if (own == pieces_) home.give_way();
      } else {
        do --other;
        while (!places_->take(other, slot));
        run_piece(other);
      }
      ++count;
    } while (!stopped() && home.take());
    return count;
  }

  // The first `longer_` pieces have one index more than the others.
  std::int64_t start_of(std::int64_t piece) const noexcept {
    return first_ + piece * length_ + std::min(piece, longer_);
  }
  void run_piece(std::int64_t piece) const noexcept {
    if (!stopped()) run_(body_, start_of(piece), start_of(piece + 1));
  }
  bool stopped() const noexcept { return stop_ && stop_->cancelled(); }

  void (*const run_)(const void* body, std::int64_t begin, std::int64_t end) noexcept;
  const void* const body_;
  const std::int64_t first_, pieces_, length_, longer_;
  const context* const stop_;
  placement* const places_;  // null when pieces go out in order

  alignas(64) std::atomic<std::int64_t> finished_{0};  // pieces that helpers have run
};

}  // namespace
}  // namespace wvt

void wvt_run_loop(const wvt::loop& wanted) noexcept {
  using namespace wvt;
  const std::int64_t pieces = pieces_of(wanted);
  if (wanted.cut.kind != partitioner::placed) return running_loop(wanted, pieces, nullptr).run();
  placement places(wanted.cut, pieces);
  running_loop(wanted, pieces, &places).run();
}
