// How long work takes on one core, and how many threads it is worth. All sizes from which threads start
// follow from here.
//
// The constants were measured on 8 virtual cores of a server with 512-bit vectors. Elsewhere `./dev bench` tells whether
// they suit: `region` has the start of threads, and where a line with 8 threads takes longer than the same with one,
// the time of its work is set too high.
#pragma once

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>

#include "common/core/services.h"
#include "common/element.h"

namespace ozr {

using work_time = std::chrono::duration<double, std::micro>;

// How many times as long products take on this processor as on one with 512-bit vectors.
inline int product_pace() { return core::processor_class() == 7 ? 1 : 2; }

// Of multiplications in a product of large matrices, which is as fast as it gets: small and triangular ones
// take up to twice as long. A complex one is worth four real ones.
template <class T>
constexpr work_time fastest_product_time(std::int64_t multiplications) {
  constexpr double single = 1e-5, real_ones = is_complex<T> ? 4 : 1;
  return work_time(single * real_ones * sizeof(real_of<T>) / sizeof(float) *
                   static_cast<double>(multiplications));
}

template <class T>
work_time product_time(std::int64_t multiplications) {
  return product_pace() * fastest_product_time<T>(multiplications);
}

// Of elements that are read or written once, and lie in a cache.
template <class T>
constexpr work_time transfer_time(std::int64_t elements) {
  constexpr double byte = 1e-5;
  return work_time(byte * sizeof(T) * static_cast<double>(elements));
}

// Of entries of sparse lines that are multiplied, or moved. Each line takes as long as three of them.
template <class T = float>
constexpr work_time lines_time(std::int64_t lines, std::int64_t entries) {
  constexpr double entry = is_complex<T> ? 7e-4 : 3.5e-4;
  return work_time(entry * static_cast<double>(3 * lines + entries));
}

// What it takes to write elements again that other threads have read: their lines come back from other caches.
template <class T>
constexpr work_time take_back_time(std::int64_t elements) {
  constexpr double line = 0.04;
  return work_time(line * sizeof(T) / 64 * static_cast<double>(elements));
}

// What each thread adds to the time of a parallel run.
inline constexpr work_time thread_start{0.9};

// How long threads wait that take slices of the rows of some columns. At the ends of a slice a line of the cache
// belongs to two of them, in every column.
constexpr work_time row_slices_wait(std::int64_t columns) {
  return work_time(0.3 * static_cast<double>(columns));
}

// Two threads are worth their start from here on.
inline constexpr work_time least_shared = 5 * thread_start;
constexpr bool is_worth_threads(work_time work) { return work >= least_shared; }

// The number of threads, among so many, with which the work is done first: it makes work / threads +
// threads * start least.
inline std::int64_t threads_worth(work_time work, std::int64_t most, work_time start = thread_start) {
  if (!is_worth_threads(work)) return 1;
  return std::clamp<std::int64_t>(std::lround(std::sqrt(work / start)), 1, most);
}

}  // namespace ozr
