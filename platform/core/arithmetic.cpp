// Small services on letters and integers.
#include <algorithm>
#include <cmath>
#include <limits>

#include "common/share.h"
#include "platform/core/services.h"

namespace {

// Takes the value the conversion gives and moves one step up where that fell short. As a float,
// 16777217 becomes 16777216, which is below, so the result is 16777218.
template <class T>
T round_up(int64_t value) {
  const T nearest = static_cast<T>(value);
  // 2^63 lies above every int64_t, and doesn't fit into one.
  const bool below = nearest < static_cast<T>(0x1p63) && static_cast<int64_t>(nearest) < value;
  return below ? std::nextafter(nearest, std::numeric_limits<T>::infinity()) : nearest;
}

}  // namespace

// Looks at the first character of each side alone; both lengths are ignored. Only a to z are
// folded, so other characters must match exactly.
int32_t ozr_serv_lsame(const char* left, const char* right, int64_t, int64_t) {
  const auto capital = [](char letter) {
    return letter >= 'a' && letter <= 'z' ? letter - 'a' + 'A' : letter;
  };
  return capital(*left) == capital(*right);
}

int64_t ozr_serv_divbythreads(const int64_t* part, const int64_t* parts, const int64_t* items,
                              int64_t* count) {
  const ozr::range own = ozr::share(*part, *parts, *items);
  *count = own.size();
  return own.begin;
}

int64_t ozr_serv_divbythreadsnb(const int64_t* part, const int64_t* parts, const int64_t* items,
                                const int64_t* block, int64_t* count) {
  const int64_t blocks = *items / *block + (*items % *block != 0);
  const ozr::range own = ozr::share(*part, *parts, blocks);
  // Whole blocks are shared, then cut to the items: 10 items in blocks of 4 make 3 blocks, and the
  // last ends at 10, not 12. A begin past the items is cut too, which keeps the count from going
  // negative.
  const int64_t first = std::min(own.begin * *block, *items);
  *count = std::min(own.end * *block, *items) - first;
  return first;
}

float ozr_serv_int2f_ceil(const int64_t* value) { return round_up<float>(*value); }
double ozr_serv_int2d_ceil(const int64_t* value) { return round_up<double>(*value); }
