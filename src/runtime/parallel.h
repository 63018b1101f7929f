// Runs the numbered parts of a call.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <iterator>

#include "platform/wvt/wvt.h"

namespace ozr {

// Keeps part i of several runs on the worker that ran it before. Owned by the driver whose runs share it; two
// runs at the same time must not.
using affinity = wvt::affinity_partitioner;

// The same for loops that come again and again from anywhere in the process. It is a static object without a
// destructor: callers run loops in theirs, and while the process ends.
class shared_places {
 public:
  // Borrows the places for one loop, which this object outlives. A loop that starts meanwhile does without.
  class loan {
   public:
    explicit loan(shared_places& places) : places_(places.lend() ? &places : nullptr) {}
    ~loan() {
      if (places_) places_->lent_.store(false, std::memory_order_release);
    }
    loan(const loan&) = delete;
    loan& operator=(const loan&) = delete;

    operator wvt::partitioner() const {
      if (!places_) return wvt::auto_partitioner();
      return {wvt::partitioner::several_a_slot, places_->slots_};
    }

   private:
    shared_places* const places_;
  };

 private:
  bool lend() {
    if (lent_.load(std::memory_order_relaxed) || lent_.exchange(true, std::memory_order_acquire))
      return false;
    if (!begun_) std::fill(std::begin(slots_), std::end(slots_), affinity::no_slot);
    return begun_ = true;
  }

  std::atomic<bool> lent_{false};  // a lock that nobody waits for
  bool begun_ = false;
  std::uint16_t slots_[affinity::pieces_per_slot * wvt::most_threads] = {};
};

// Calls body(part) for every part from 0 to parts - 1 and returns when all have finished. The caller takes
// part. Parts may run at the same time or one after another; one part is a plain call.
template <class Body>
void parallel_run(std::int64_t parts, const Body& body) {
  if (parts == 1) return void(body(std::int64_t{0}));
  wvt::parallel_for(0, parts, 1, wvt::simple_partitioner{}, [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t part = begin; part < end; ++part) body(part);
  });
}

// `places` is such an affinity, or a partitioner that knows the places without one.
template <class Places, class Body>
void parallel_run(std::int64_t parts, Places& places, const Body& body) {
  if (parts == 1) return void(body(std::int64_t{0}));
  wvt::parallel_for(0, parts, 1, places, [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t part = begin; part < end; ++part) body(part);
  });
}

// Calls body(piece) for every piece from 0 to pieces - 1, on at most `threads` threads. Whoever is free takes
// the next piece, so it pays to cut finer than one piece a thread.
template <class Body>
void parallel_pieces(std::int64_t threads, std::int64_t pieces, const Body& body) {
  std::atomic<std::int64_t> next{0};  // the region orders everything else
  parallel_run(std::clamp<std::int64_t>(pieces, 1, threads), [&](std::int64_t) {
    for (std::int64_t piece; (piece = next.fetch_add(1, std::memory_order_relaxed)) < pieces;) body(piece);
  });
}

// Calls body(piece, step) for pieces that take several steps, one after the other. After each step a piece
// goes to the end of the line, so all advance alike: a slow thread delays the end by one step, not by a
// whole piece.
template <class Body>
void parallel_steps(std::int64_t threads, std::int64_t pieces, std::int64_t steps, const Body& body) {
  struct turn {
    std::int64_t piece, step;
  };
  std::atomic<std::int64_t> next{0};  // for first steps; the line orders the later ones
  wvt::queue<turn> line;
  parallel_run(std::clamp<std::int64_t>(pieces, 1, threads), [&](std::int64_t) {
    for (;;) {
      turn own{next.fetch_add(1, std::memory_order_relaxed), 0};
      if (own.piece >= pieces && (steps == 1 || !line.try_pop(own))) return;
      // Without memory for the line, the piece stays with this thread.
      do body(own.piece, own.step);
      while (++own.step < steps && !line.push(own));
    }
  });
}

}  // namespace ozr
