// How the QR factorisation of a tall matrix cuts it, and the array in which callers keep that and
// the scalars.
//
// The m rows are cut into ranges and these into chunks. The first chunk of a range is factored as it is, and
// each later one below the triangle that the chunks before have left. The triangles of all ranges, one above
// the other, are factored once more.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/share.h"

namespace ozr::lapack {

struct tall_qr {
  std::int64_t m, n;    // of the factored matrix
  std::int64_t height;  // of a chunk, together with the triangle above it; more than n
  std::int64_t ranges;

  // Chunks after the first of a range add so many rows.
  std::int64_t step() const { return height - n; }
  range rows(std::int64_t number) const { return share(number, ranges, m); }
  std::int64_t chunks(std::int64_t number) const {
    const std::int64_t later = rows(number).size() - height;
    return later > 0 ? 1 + (later - 1) / step() + 1 : 1;
  }
  range chunk(std::int64_t number, std::int64_t c) const {
    const range all = rows(number);
    const std::int64_t begin = c == 0 ? all.begin : all.begin + height + (c - 1) * step();
    return {begin, std::min(begin + (c == 0 ? height : step()), all.end)};
  }
  // Of the triangles together.
  std::int64_t order() const { return ranges * n; }

  // The caller's array: its length, 2, n, the height and the number of ranges, the scalars of the triangles,
  // and then those of each chunk. All ranges have as many places.
  static constexpr std::int64_t header = 5;
  std::int64_t places() const { return (m / ranges + step()) / step(); }
  std::int64_t length() const { return scalars(ranges, 0); }
  std::int64_t scalars(std::int64_t number, std::int64_t c) const {
    return header + n + (number * places() + c) * n;
  }
};

}  // namespace ozr::lapack
