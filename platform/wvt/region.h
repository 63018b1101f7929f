// Open regions, and how threads come to help in them.
//
// A region offers a number of pieces. Whoever takes one off that number must run it, and the thread that
// opened the region doesn't leave before it has finished. That alone protects the region's data: helpers
// register nowhere, and a region that no other thread notices costs next to nothing.
//
// Records of regions stand in a table and are used again, never freed, so that idle threads may watch them at
// any time. The number that they watch shares its cache line with nothing that changes while pieces run.
#pragma once

#include <atomic>
#include <cstdint>

#include "platform/wvt/float_mode.h"
#include "platform/wvt/sleeper.h"
#include "platform/wvt/spin_wait.h"

namespace wvt {

class region;

// A piece that the calling thread has taken and must run.
struct taken_piece {
  region* home = nullptr;
  std::int64_t left = 0;  // how many pieces the region had before this one was taken

  explicit operator bool() const noexcept { return left != 0; }
  void run() const noexcept;
};

class alignas(64) region {
 public:
  // Runs a piece of `work` that was taken when `left` were there, and then as many more as it can take.
  using helper = void (*)(void* work, region& home, std::int64_t left) noexcept;

  // Opens a region inside the one that the calling thread helps in. Null when all records are in use: the
  // work is then for the caller alone.
  static region* open(helper help, void* work) noexcept;

  // Ends a region that has no piece left and none unfinished.
  void close() noexcept;

  // Adds pieces and calls threads to them. The slots in `first`, one bit each modulo 64, have a head start.
  void offer(std::int64_t pieces, std::uint64_t first = everybody) noexcept;

  // Takes one piece and answers how many there were, 0 for none.
  std::int64_t take() noexcept { return take_inside_of(nullptr); }

  // Takes all pieces that are left, without running them.
  std::int64_t withdraw() noexcept;

  // Runs pieces of this region and of those inside it until `done()` holds. For the thread that waits for the
  // region; who makes `done()` hold calls wake_waiter() afterwards.
  template <class Condition>
  void help_until(const Condition& done) noexcept {
    spin_wait idle;
    while (!done()) {
      if (const taken_piece piece = take_for_waiter()) {
        piece.run();
        idle = spin_wait();
      } else if (!idle.spin()) {
        waiter_.sleep_unless([&] { return done() || any_inside(this); });
      }
    }
  }
  void wake_waiter() noexcept { waiter_.wake(); }

  // A piece of `outer` or of a region inside it; of any region when `outer` is null.
  static taken_piece take_inside(const region* outer) noexcept;
  static bool any_inside(const region* outer) noexcept;

  // For the child of a fork, which has none of the threads that worked in the regions of its parent.
  static void forget_all() noexcept;

  static constexpr std::uint64_t everybody = ~std::uint64_t{0};
  static constexpr std::int64_t most_pieces = (std::int64_t{1} << 40) - 1;  // at once: hours of empty ones

 private:
  friend taken_piece;

  // `left_` holds the number of pieces and, above it, a number that changes with each opening: a thread that
  // looks at a region and then takes a piece never gets one of a later region in the same record.
  static constexpr std::uint64_t opening = most_pieces + 1;

  std::int64_t take_inside_of(const region* outer) noexcept;
  taken_piece take_for_waiter() noexcept;
  void call_workers() const noexcept;
  bool has_pieces_inside_of(const region* outer) const noexcept;
  bool inside(const region* outer) const noexcept;

  // Leaves the pieces to the slots that have a head start, for a few microseconds.
  void give_way() const noexcept;

  std::atomic<std::uint64_t> left_{0};
  std::atomic<std::uint64_t> first_{everybody};
  std::atomic<helper> help_{nullptr};
  std::atomic<void*> work_{nullptr};
  std::atomic<region*> parent_{nullptr};
  std::atomic<float_mode> mode_{};  // of the thread that opened it

  alignas(64) std::atomic<bool> in_use_{false};
  std::atomic<bool> has_inner_{false};  // regions were opened inside this one
  sleeper waiter_;
};

}  // namespace wvt
