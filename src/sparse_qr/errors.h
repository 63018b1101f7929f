// How the factorisation tells whether a column depends on those before it.
//
// Rounding leaves an error in each column that is small beside that column. But where others nearly make up a
// column, the elimination divides by the little that is left of it, and large multiples of their errors get into
// later columns. So what is left of a dependent column can be far above its own rounding errors.
//
// Samples of such errors therefore take part, as if they were further rows of the matrix: each row of R takes a
// multiple of itself out of them, which makes them 0 in its pivot's column. What they have in a column when its
// turn comes is what errors may have added up to there.
#pragma once

#include <cmath>
#include <limits>
#include <type_traits>

#include "common/workspace.h"

namespace ozr::sparse_qr {

// Holds the square of any element, and sums without errors that count.
template <class T>
using wide = std::conditional_t<std::is_same_v<T, float>, double, long double>;

// With one or two, some dependent column in a thousand would look sound.
inline constexpr int samples_of_errors = 4;

template <class T>
struct error_samples_of {
  typedef T type __attribute__((vector_size(samples_of_errors * sizeof(T))));
};
template <class T>
using error_samples = typename error_samples_of<T>::type;

// Of the column at each position.
template <class T>
struct column_errors {
  workspace<T> lengths;  // infinite where the column is to be dropped whatever is left of it
  workspace<error_samples<T>> samples;

  explicit operator bool() const { return lengths && samples; }
};

// A drowned column is made up by errors alone, but those of others: they are no longer small beside it.
enum class verdict { sound, dead, drowned };

// What is `left` of a column in which errors have added up to `samples`. `error` is what rounding may do to a
// column, as a part of its length.
template <class T>
verdict judge(T left, T length, T error, const error_samples<T>& samples) {
  if (left <= error * length) return verdict::dead;
  const error_samples<T> part = samples / left;
  T squares = 0;
  for (int i = 0; i < samples_of_errors; ++i) squares += part[i] * part[i];
  if (!(squares >= samples_of_errors)) return verdict::sound;
  return left > std::sqrt(std::numeric_limits<T>::epsilon()) * length ? verdict::drowned : verdict::dead;
}

}  // namespace ozr::sparse_qr
