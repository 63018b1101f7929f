// Vector routines, each of them one call of the core's kernel on a slice of its vectors.
//
// The library gives them one thread, because memory sets their pace and most callers run many of them side by
// side: the slice then is the whole vector. More threads cut a vector from two blocks on, unless that would
// let several parts write one element.
#pragma once

#include <functional>
#include <numeric>

#include "common/core/blas.h"
#include "common/magnitude.h"
#include "src/blas/split.h"
#include "src/runtime/parallel.h"

namespace ozr::blas {

inline constexpr std::int64_t vector_threads = 1;  // as the query for this domain answers

// Elements of a block: 16 KiB of each of two vectors, or 32 KiB of a single one.
template <class T>
inline constexpr std::int64_t pair_block = 16384 / sizeof(T);
template <class T>
inline constexpr std::int64_t single_block = 32768 / sizeof(T);

constexpr std::int64_t vector_parts(std::int64_t n, std::int64_t block, bool divisible,
                                    std::int64_t threads) {
  return n < 2 * block || !divisible ? 1 : std::min((n + block - 1) / block, threads);
}

// Calls body(slice) for the slice of each part.
template <class Body>
void run_level1(std::int64_t n, std::int64_t block, bool divisible, std::int64_t threads, const Body& body) {
  if (n <= 0) return;
  const std::int64_t parts = vector_parts(n, block, divisible, threads);
  if (parts == 1) return body(range{0, n});
  parallel_run(parts, [&](std::int64_t part) { body(share(part, parts, n)); });
}

template <class T>
void axpy(std::int64_t n, T alpha, const T* x, std::int64_t incx, T* y, std::int64_t incy,
          std::int64_t threads = vector_threads) {
  if (alpha == T(0)) return;
  run_level1(n, pair_block<T>, incx != 0 && incy != 0, threads, [&](range slice) {
    core::axpy(slice.size(), alpha, at_slice(x, incx, slice, n), incx, at_slice(y, incy, slice, n), incy);
  });
}

template <class T>
void axpby(std::int64_t n, T alpha, const T* x, std::int64_t incx, T beta, T* y, std::int64_t incy,
           std::int64_t threads = vector_threads) {
  if (alpha == T(0) && beta == T(1)) return;
  run_level1(n, pair_block<T>, incx != 0 && incy != 0, threads, [&](range slice) {
    core::axpby(slice.size(), alpha, at_slice(x, incx, slice, n), incx, beta, at_slice(y, incy, slice, n),
                incy);
  });
}

// With incx 0 one element fills y.
template <class T>
void copy(std::int64_t n, const T* x, std::int64_t incx, T* y, std::int64_t incy,
          std::int64_t threads = vector_threads) {
  run_level1(n, pair_block<T>, incy != 0, threads, [&](range slice) {
    core::copy(slice.size(), at_slice(x, incx, slice, n), incx, at_slice(y, incy, slice, n), incy);
  });
}

template <class T>
void swap(std::int64_t n, T* x, std::int64_t incx, T* y, std::int64_t incy,
          std::int64_t threads = vector_threads) {
  run_level1(n, pair_block<T>, incx != 0 && incy != 0, threads, [&](range slice) {
    core::swap(slice.size(), at_slice(x, incx, slice, n), incx, at_slice(y, incy, slice, n), incy);
  });
}

// A complex vector also takes a real factor.
template <class S, class T>
void scal(std::int64_t n, S alpha, T* x, std::int64_t incx, std::int64_t threads = vector_threads) {
  run_level1(n, single_block<T>, incx != 0, threads,
             [&](range slice) { core::scal(slice.size(), alpha, at_slice(x, incx, slice, n), incx); });
}

template <class T, class S>
void rot(std::int64_t n, T* x, std::int64_t incx, T* y, std::int64_t incy, real_of<T> c, S s,
         std::int64_t threads = vector_threads) {
  run_level1(n, pair_block<T>, incx != 0 && incy != 0, threads, [&](range slice) {
    core::rot(slice.size(), at_slice(x, incx, slice, n), incx, at_slice(y, incy, slice, n), incy, c, s);
  });
}

template <class T>
void rotm(std::int64_t n, T* x, std::int64_t incx, T* y, std::int64_t incy, const T* param,
          std::int64_t threads = vector_threads) {
  constexpr T identity = -2;
  if (n <= 0 || param[0] == identity) return;
  run_level1(n, pair_block<T>, incx != 0 && incy != 0, threads, [&](range slice) {
    core::rotm(slice.size(), at_slice(x, incx, slice, n), incx, at_slice(y, incy, slice, n), incy, param);
  });
}

// Joins what reduce(slice) returns for each part, in the order of the parts.
template <class Reduce, class Join>
auto reduce_level1(std::int64_t n, std::int64_t block, bool divisible, std::int64_t threads,
                   const Reduce& reduce, const Join& join) {
  constexpr std::int64_t most_parts = wvt::most_threads;
  const std::int64_t parts = vector_parts(n, block, divisible, std::min(threads, most_parts));
  if (parts == 1) return reduce(range{0, n});
  decltype(reduce(range{})) partial[most_parts];
  parallel_run(parts, [&](std::int64_t part) { partial[part] = reduce(share(part, parts, n)); });
  return join(partial, parts);
}

inline constexpr auto sum = [](const auto* partial, std::int64_t parts) {
  return std::accumulate(partial + 1, partial + parts, *partial);
};

// Products of two vectors differ in their kernel alone, called as kernel(slice, x, y).
template <class T, class Kernel>
auto reduce_pair(std::int64_t n, const T* x, std::int64_t incx, const T* y, std::int64_t incy,
                 std::int64_t threads, const Kernel& kernel) {
  return reduce_level1(
      n, pair_block<T>, incx != 0 && incy != 0, threads,
      [&](range slice) { return kernel(slice, at_slice(x, incx, slice, n), at_slice(y, incy, slice, n)); },
      sum);
}

template <class T>
T dot(std::int64_t n, const T* x, std::int64_t incx, const T* y, std::int64_t incy,
      std::int64_t threads = vector_threads) {
  return reduce_pair(n, x, incx, y, incy, threads, [&](range slice, const T* x, const T* y) {
    return core::dot(slice.size(), x, incx, y, incy);
  });
}

// Float vectors, summed in double.
inline double dsdot(std::int64_t n, const float* x, std::int64_t incx, const float* y, std::int64_t incy,
                    std::int64_t threads = vector_threads) {
  return reduce_pair(n, x, incx, y, incy, threads, [&](range slice, const float* x, const float* y) {
    return core::dsdot(slice.size(), x, incx, y, incy);
  });
}

inline float sdsdot(std::int64_t n, float sb, const float* x, std::int64_t incx, const float* y,
                    std::int64_t incy, std::int64_t threads = vector_threads) {
  return reduce_pair(n, x, incx, y, incy, threads, [&](range slice, const float* x, const float* y) {
    return core::sdsdot(slice.size(), slice.begin == 0 ? sb : 0, x, incx, y, incy);
  });
}

template <class T>
T dotc(std::int64_t n, const T* x, std::int64_t incx, const T* y, std::int64_t incy,
       std::int64_t threads = vector_threads) {
  return reduce_pair(n, x, incx, y, incy, threads, [&](range slice, const T* x, const T* y) {
    return core::dotc(slice.size(), x, incx, y, incy);
  });
}

template <class T>
T dotu(std::int64_t n, const T* x, std::int64_t incx, const T* y, std::int64_t incy,
       std::int64_t threads = vector_threads) {
  return reduce_pair(n, x, incx, y, incy, threads, [&](range slice, const T* x, const T* y) {
    return core::dotu(slice.size(), x, incx, y, incy);
  });
}

template <class T>
real_of<T> asum(std::int64_t n, const T* x, std::int64_t incx, std::int64_t threads = vector_threads) {
  return reduce_level1(
      n, single_block<T>, incx != 0, threads,
      [&](range slice) { return core::asum(slice.size(), at_slice(x, incx, slice, n), incx); }, sum);
}

template <class T>
real_of<T> nrm2(std::int64_t n, const T* x, std::int64_t incx, std::int64_t threads = vector_threads) {
  return reduce_level1(
      n, single_block<T>, incx != 0, threads,
      [&](range slice) { return core::nrm2(slice.size(), at_slice(x, incx, slice, n), incx); },
      [](const real_of<T>* norms, std::int64_t parts) { return core::nrm2(parts, norms, 1); });
}

// The position, counted from 1, of the first element of extreme magnitude, or of the first NaN. Short
// vectors, as pivot searches have them, are searched here: `keeps(best, other)` says whether an earlier
// element stays the best.
template <class T, class Keeps, class Kernel>
std::int64_t index_search(std::int64_t n, const T* x, std::int64_t incx, const Keeps& keeps,
                          const Kernel& kernel) {
  constexpr std::int64_t short_vector = 16;
  if (n <= 0 || incx <= 0) return 0;
  if (n > short_vector) return kernel(n, x, incx);
  std::int64_t best = 0;
  real_of<T> extreme = magnitude(x[0]);
  for (std::int64_t i = 1; i < n && extreme == extreme; ++i) {
    const real_of<T> other = magnitude(x[i * incx]);
    if (keeps(extreme, other)) continue;
    best = i;
    extreme = other;
  }
  return best + 1;
}

template <class T>
std::int64_t iamax(std::int64_t n, const T* x, std::int64_t incx) {
  return index_search(n, x, incx, std::greater_equal(), [](auto... all) { return core::iamax(all...); });
}

template <class T>
std::int64_t iamin(std::int64_t n, const T* x, std::int64_t incx) {
  return index_search(n, x, incx, std::less_equal(), [](auto... all) { return core::iamin(all...); });
}

}  // namespace ozr::blas
