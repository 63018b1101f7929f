// Workers that each have jobs of their own, and help each other with the pieces of large ones.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "common/workspace.h"
#include "src/runtime/backoff.h"

namespace ozr::sparse_qr {

class crew {
 public:
  explicit crew(std::int64_t workers) : offers_(workers) {
    if (offers_) std::uninitialized_default_construct(offers_.begin(), offers_.end());
  }
  // False when memory was refused.
  explicit operator bool() const { return bool(offers_); }

  // Calls body(piece, worker) for every piece, starting with the first, and returns when all have finished.
  // The owner does those that nobody else takes. A piece shares nothing further.
  template <class Body>
  void share(std::int64_t owner, std::int64_t pieces, const Body& body) {
    if (pieces == 1) return body(0, owner);
    offer& own = offers_[owner];
    own.pieces = pieces;
    own.body = &body;
    own.call = [](const void* body, std::int64_t piece, std::int64_t worker) {
      (*static_cast<const Body*>(body))(piece, worker);
    };
    own.unfinished.store(pieces, std::memory_order_relaxed);
    own.unclaimed.store(pieces, std::memory_order_release);
    help_until(owner, [&] { return own.unfinished.load(std::memory_order_acquire) == 0; });
  }

  // Does pieces that are on offer, own ones first.
  template <class Condition>
  void help_until(std::int64_t worker, const Condition& is_over) {
    for (backoff wait; !is_over();) {
      std::int64_t tried = 0;
      while (tried < offers_.size() && !take_piece(offers_[(worker + tried) % offers_.size()], worker))
        ++tried;
      if (tried < offers_.size()) {
        wait = {};
      } else {
        wait.pause();
      }
    }
  }

 private:
  // `unclaimed` hands the plain fields to whoever lowers it, and they stay until that piece has finished.
  // `unfinished` hands the results back.
  struct alignas(64) offer {
    std::atomic<std::int64_t> unclaimed{0}, unfinished{0};
    std::int64_t pieces;
    const void* body;
    void (*call)(const void* body, std::int64_t piece, std::int64_t worker);
  };

  static bool take_piece(offer& from, std::int64_t worker) {
    for (std::int64_t left = from.unclaimed.load(std::memory_order_relaxed); left > 0;) {
      if (!from.unclaimed.compare_exchange_weak(left, left - 1, std::memory_order_acquire,
                                                std::memory_order_relaxed)) {
        continue;
      }
      from.call(from.body, from.pieces - left, worker);
      from.unfinished.fetch_sub(1, std::memory_order_release);
      return true;
    }
    return false;
  }

  workspace<offer> offers_;  // one for each worker
};

}  // namespace ozr::sparse_qr
