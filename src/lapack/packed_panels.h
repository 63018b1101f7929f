// Left operands of matrix products that the core keeps packed while they serve several products.
#pragma once

#include <atomic>
#include <cstdint>

#include "common/core/lapack.h"

namespace ozr::lapack {

// C := C - A B, with all three in one matrix.
template <class T>
struct trailing_product {
  std::int64_t rows, columns, inner;
  const T *a, *b;
  T* c;
  std::int64_t ld;
};

// Two places, one for panels with even numbers and one for odd. A panel that finds its place still in use
// isn't packed, and nobody waits for it: its products do without.
template <class T>
class packed_panels {
 public:
  // For products like the largest one. Without a place for it nothing is ever packed.
  explicit packed_panels(const trailing_product<T>& largest) : largest_(largest) {
    for (place& p : places_) p.usable = step(core::packed_step::create, p, largest_);
  }
  ~packed_panels() {
    for (place& p : places_)
      if (p.usable) static_cast<void>(step(core::packed_step::release, p, largest_));
  }
  packed_panels(const packed_panels&) = delete;

  // Packs the panel, which is A of the product, for a number of users.
  void pack(std::int64_t panel, const trailing_product<T>& product, std::int64_t users) {
    place& p = places_[panel % 2];
    // Acquire: the last user of the panel before must have finished with it.
    if (!p.usable || p.panel.load(std::memory_order_acquire) != none) return;
    if (!step(core::packed_step::pack, p, product)) return;
    p.users.store(users, std::memory_order_relaxed);
    p.panel.store(panel, std::memory_order_relaxed);  // the order of tasks shows it to the users
  }

  bool holds(std::int64_t panel) const {
    return places_[panel % 2].panel.load(std::memory_order_relaxed) == panel;
  }

  // With some rows of a panel that is held. False when C is still as it was.
  [[nodiscard]] bool multiply(std::int64_t panel, const trailing_product<T>& product) {
    return step(core::packed_step::multiply, places_[panel % 2], product);
  }

  // Tells that some of the users are done, with this product.
  void leave(std::int64_t panel, const trailing_product<T>& product, std::int64_t users) {
    place& p = places_[panel % 2];
    if (p.users.fetch_sub(users, std::memory_order_acq_rel) != users) return;
    static_cast<void>(step(core::packed_step::last_use, p, product));
    p.panel.store(none, std::memory_order_release);
  }

 private:
  static constexpr std::int64_t none = -1;
  struct place {
    void* packed = nullptr;
    bool usable = false;
    std::atomic<std::int64_t> panel{none}, users{0};
  };

  static bool step(core::packed_step what, place& p, const trailing_product<T>& x) {
    return core::gemm_step(what, p.packed, x.rows, x.columns, x.inner, T(-1), x.a, x.ld, x.b, x.ld, T(1), x.c,
                           x.ld);
  }

  const trailing_product<T> largest_;
  place places_[2];
};

}  // namespace ozr::lapack
