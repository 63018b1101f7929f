// Loops: a range is cut into pieces, and the threads of its region share them out.
#include <immintrin.h>

#include <algorithm>
#include <atomic>

#include "platform/wvt/placement.h"
#include "platform/wvt/region.h"
#include "platform/wvt/workers.h"
#include "platform/wvt/wvt.h"

namespace wvt {
namespace {

// What helpers read of it fills one cache line.
class alignas(64) running_loop {
 public:
  running_loop(const loop& wanted, std::int64_t pieces) noexcept
      : run_(wanted.run),
        body_(wanted.body),
        first_(wanted.first),
        pieces_(pieces),
        length_((wanted.last - wanted.first) / pieces),
        longer_((wanted.last - wanted.first) % pieces) {}

  // Runs the loop with the help of as many threads as take one of the other shares.
  void run(std::int64_t shares, std::uint64_t first_slots) noexcept {
    region* const home = region::open(help, this);
    if (!home) return run_alone();
    home->offer(shares - 1, first_slots);
    const std::int64_t own = take_part(*home, shares);
    const std::int64_t others = shares - own - home->withdraw();
    if (others) home->help_until([&] { return finished_.load() == others; });
    home->close();
  }

 protected:
  ~running_loop() = default;

  // Starts with a share that was taken when `left` were there, and answers how many it has had in the end.
  virtual std::int64_t take_part(region& home, std::int64_t left) noexcept = 0;

  void run_piece(std::int64_t piece) const noexcept { run_(body_, start_of(piece), start_of(piece + 1)); }
  std::int64_t pieces() const noexcept { return pieces_; }

 private:
  static void help(void* work, region& home, std::int64_t left) noexcept {
    running_loop& loop = *static_cast<running_loop*>(work);
    const std::int64_t shares = loop.take_part(home, left);
    loop.finished_.fetch_add(shares);  // the caller may leave now
    home.wake_waiter();
  }

  void run_alone() const noexcept {
    for (std::int64_t piece = 0; piece < pieces_; ++piece) run_piece(piece);
  }

  // The first `longer_` pieces have one index more than the others.
  std::int64_t start_of(std::int64_t piece) const noexcept {
    return first_ + piece * length_ + std::min(piece, longer_);
  }

  void (*const run_)(const void* body, std::int64_t begin, std::int64_t end) noexcept;
  const void* const body_;
  const std::int64_t first_, pieces_, length_, longer_;

  alignas(64) std::atomic<std::int64_t> finished_{0};  // shares that helpers have had
};

// Every piece is a share, so the region's own count hands them out in order.
class ordered_loop final : public running_loop {
 public:
  using running_loop::running_loop;

 private:
  std::int64_t take_part(region& home, std::int64_t left) noexcept override {
    std::int64_t count = 0;
    do {
      run_piece(pieces() - left);
      ++count;
    } while ((left = home.take()));
    return count;
  }
};

// A share is all that a thread can get: the pieces that are meant for it, then what others leave.
class placed_loop final : public running_loop {
 public:
  placed_loop(const loop& wanted, std::int64_t pieces, void* memory) noexcept
      : running_loop(wanted, pieces),
        threads_(std::min(wanted.cut.threads, max_concurrency())),
        places_(wanted.cut, pieces, memory) {}

  void run() noexcept { running_loop::run(std::min<std::int64_t>(pieces(), threads_), places_.expected()); }

 private:
  std::int64_t take_part(region&, std::int64_t) noexcept override {
    const int slot = current_slot();
    for (std::int64_t own = places_.next_of(slot, 0); own < pieces(); own = places_.next_of(slot, own + 1))
      if (places_.take(own, slot)) run_piece(own);

    // Threads that are merely late get a few microseconds.
    std::int64_t other = places_.last_free(pieces() - 1);
    for (int round = 0; round < 100 && other >= 0; ++round) {
      _mm_pause();
      other = places_.last_free(other);
    }
    for (; other >= 0; other = places_.last_free(other))
      if (places_.take(other, slot)) run_piece(other);
    return 1;
  }

  const int threads_;
  placement places_;
};

std::int64_t pieces_of(const loop& wanted) noexcept {
  const std::int64_t finest = (wanted.last - wanted.first - 1) / std::max<std::int64_t>(wanted.grain, 1) + 1;
  const std::int64_t threads = max_concurrency();
  switch (wanted.cut.kind) {
    case partitioner::in_order:
      return std::min(finest, region::most_pieces);
    case partitioner::one_a_slot:
      return std::min(finest, threads);
    case partitioner::several_a_slot:
      break;
  }
  // Few pieces are long ones as a rule, and worth moving about singly. Of many short ones, moving costs more
  // than it gains.
  return finest <= affinity_partitioner::pieces_per_slot * threads ? finest : 4 * threads;
}

}  // namespace
}  // namespace wvt

void wvt_run_loop(const wvt::loop& wanted) noexcept {
  using namespace wvt;
  const std::int64_t pieces = pieces_of(wanted);
  if (wanted.cut.kind == partitioner::in_order) {
    ordered_loop(wanted, pieces).run(pieces, region::everybody);
  } else {
    // As much as this loop needs: loops stand inside loops, and callers' threads may have small stacks.
    constexpr int line_in_bits = 512;
    placed_loop(wanted, pieces, __builtin_alloca_with_align(placement::size(pieces), line_in_bits)).run();
  }
}
