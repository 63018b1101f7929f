// Left operands of matrix products that the core keeps packed while they serve several products.
#pragma once

#include <atomic>
#include <cstdint>

#include "src/core/lapack.h"

namespace ozr::lapack {

// Two places, one for panels with even numbers and one for odd. A panel that finds its place still in use
// isn't packed, and nobody waits for it: its products do without.
template <class T>
class packed_panels {
 public:
  // For products with panels of up to `rows` by `width` elements. Without a place for them nothing is ever
  // packed.
  packed_panels(std::int64_t rows, std::int64_t width, T* a, std::int64_t lda)
      : rows_(rows), width_(width), a_(a), lda_(lda) {
    for (place& p : places_) {
      p.usable = step(core::packed_step::create, p, rows_, width_, a_, a_, a_);
    }
  }
  ~packed_panels() {
    for (place& p : places_) {
      if (p.usable) static_cast<void>(step(core::packed_step::release, p, rows_, width_, a_, a_, a_));
    }
  }
  packed_panels(const packed_panels&) = delete;

  // Packs the panel's elements for as many products as it has users.
  void pack(std::int64_t panel, std::int64_t rows, T* elements, std::int64_t users) {
    place& p = places_[panel % 2];
    // Acquire: the last user of the panel before must have finished with it.
    if (!p.usable || p.panel.load(std::memory_order_acquire) != none) return;
    if (!step(core::packed_step::pack, p, rows, width_, elements, a_, elements)) return;
    p.users.store(users, std::memory_order_relaxed);
    p.panel.store(panel, std::memory_order_relaxed);  // the users start after this call by the order of tasks
  }

  bool holds(std::int64_t panel) const {
    return places_[panel % 2].panel.load(std::memory_order_relaxed) == panel;
  }

  // C := C - A B with some rows of a panel that is held. False when C is still as it was.
  [[nodiscard]] bool multiply(std::int64_t panel, std::int64_t rows, std::int64_t columns, T* a, T* b, T* c) {
    return step(core::packed_step::multiply, places_[panel % 2], rows, columns, a, b, c);
  }

  // Tells that one of the users is done; the arguments are those of its product.
  void leave(std::int64_t panel, std::int64_t rows, std::int64_t columns, T* a, T* b, T* c) {
    place& p = places_[panel % 2];
    if (p.users.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    static_cast<void>(step(core::packed_step::last_use, p, rows, columns, a, b, c));
    p.panel.store(none, std::memory_order_release);
  }

 private:
  static constexpr std::int64_t none = -1;
  struct place {
    void* packed = nullptr;
    bool usable = false;
    std::atomic<std::int64_t> panel{none}, users{0};
  };

  bool step(core::packed_step what, place& p, std::int64_t rows, std::int64_t columns, T* a, T* b, T* c) {
    return core::gemm_step(what, p.packed, rows, columns, width_, T(-1), a, lda_, b, lda_, T(1), c, lda_);
  }

  const std::int64_t rows_, width_;
  T* const a_;
  const std::int64_t lda_;
  place places_[2];
};

}  // namespace ozr::lapack
