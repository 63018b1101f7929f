// How steps that make dozens of arrays, all with owners, end early: they throw, and whoever is called from
// outside turns that into its error word.
#pragma once

#include <cstdint>
#include <exception>
#include <limits>

#include "common/workspace.h"
#include "ozr/tembrix.h"

namespace ozr::tembrix {

struct failure {
  int error;  // of ozr/tembrix.h
  // What is wrong with the call, if that is known. It may show the numbers as %lld.
  const char* reason = nullptr;
  int64_t number = 0, other = 0;
};

inline void fail_unless(bool holds, int error) {
  if (!holds) throw failure{error};
}

// The failure with which body() ends, or one without a reason for the error that it answers.
template <class Body>
failure failure_of(const Body& body) noexcept {
  try {
    return {body()};
  } catch (const failure& failed) {
    return failed;
  } catch (const std::exception&) {  // from needed() or a container
    return {OZR_TEMBRIX_NO_MEMORY};
  }
}
template <class Body>
int error_of(const Body& body) noexcept {
  return failure_of(body).error;
}

// What the integers of a build can't count, from 1 and with an end behind it, is memory that can't be had.
template <class Int>
Int countable(int64_t count) {
  fail_unless(count >= 0 && count < std::numeric_limits<Int>::max(), OZR_TEMBRIX_NO_MEMORY);
  return static_cast<Int>(count);
}
inline int64_t product_of(int64_t a, int64_t b) {
  int64_t product = 0;
  fail_unless(!__builtin_mul_overflow(a, b, &product), OZR_TEMBRIX_NO_MEMORY);
  return product;
}

}  // namespace ozr::tembrix
