// Small services on letters and integers.
#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/core/services.h"

namespace {

// First of `items` that falls to a part; the longer shares come first.
int64_t first_of(int64_t part, int64_t parts, int64_t items) {
  return part * (items / parts) + std::min(part, items % parts);
}

template <class T>
T round_up(int64_t value) {
  const T nearest = static_cast<T>(value);
  // 2^63 lies above every int64_t, and doesn't fit into one.
  const bool below = nearest < static_cast<T>(0x1p63) && static_cast<int64_t>(nearest) < value;
  return below ? std::nextafter(nearest, std::numeric_limits<T>::infinity()) : nearest;
}

}  // namespace

int32_t ozr_serv_lsame(const char* left, const char* right, int64_t, int64_t) {
  const auto capital = [](char letter) {
    return letter >= 'a' && letter <= 'z' ? letter - 'a' + 'A' : letter;
  };
  return capital(*left) == capital(*right);
}

int64_t ozr_serv_divbythreads(const int64_t* part, const int64_t* parts, const int64_t* items,
                              int64_t* count) {
  const int64_t first = first_of(*part, *parts, *items);
  *count = first_of(*part + 1, *parts, *items) - first;
  return first;
}

int64_t ozr_serv_divbythreadsnb(const int64_t* part, const int64_t* parts, const int64_t* items,
                                const int64_t* block, int64_t* count) {
  const int64_t blocks = *items / *block + (*items % *block != 0);
  const int64_t first = std::min(first_of(*part, *parts, blocks) * *block, *items);
  *count = std::min(first_of(*part + 1, *parts, blocks) * *block, *items) - first;
  return first;
}

float ozr_serv_int2f_ceil(const int64_t* value) { return round_up<float>(*value); }
double ozr_serv_int2d_ceil(const int64_t* value) { return round_up<double>(*value); }
