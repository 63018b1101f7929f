/*
 * Hands out blocks aligned to cache lines, or null while at least one memory_refusal lives; the
 * counter lets these overlap.
 */
#include <atomic>
#include <cstdlib>

#include "platform/wvt/test_hooks.h"
#include "platform/wvt/wvt.h"

namespace {

constinit std::atomic<int> refusals{0};

}  // namespace

void* wvt_allocate(std::size_t bytes) noexcept {
  constexpr std::size_t line = 64;
  // Near SIZE_MAX the rounding below would wrap around to 0.
  if (bytes > SIZE_MAX - line || refusals.load(std::memory_order_relaxed)) return nullptr;
  // Whole lines only: 65 bytes become 128, and 0 becomes 64.
  return std::aligned_alloc(line, bytes == 0 ? line : (bytes + line - 1) / line * line);
}

void wvt_deallocate(void* block) noexcept { std::free(block); }

wvt::memory_refusal::memory_refusal() { ++refusals; }
wvt::memory_refusal::~memory_refusal() { --refusals; }
