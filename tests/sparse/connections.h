// Patterns of large matrices, for solves and sweeps that threads can share.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <random>
#include <vector>

namespace ozr::test {

// Which earlier rows each row is connected to, in any order and maybe twice.
using connections = std::vector<std::vector<std::int64_t>>;

// Points with neighbours in three directions. Planes can follow each other.
inline connections grid_of(std::int64_t x, std::int64_t y, std::int64_t z) {
  connections made(x * y * z);
  for (std::int64_t i = 0; i < x * y * z; ++i) {
    if (i >= x * y) made[i].push_back(i - x * y);
    if (i / x % y > 0) made[i].push_back(i - x);
    if (i % x > 0) made[i].push_back(i - 1);
  }
  return made;
}

// Neither its lines nor its planes are whole slices.
inline connections grid() { return grid_of(35, 33, 10); }

// Threads make up for their schedule in a few solves.
inline connections long_grid() { return grid_of(65, 65, 20); }

// Connections to anywhere far back, so that groups wait for many others, and within runs of 13 rows.
inline connections tangle() {
  constexpr std::int64_t rows = 12001, nearest = 2500, farthest = 4000, run = 13;
  connections made(rows);
  std::mt19937 source(1);
  for (std::int64_t i = 0; i < rows; ++i) {
    const auto connect = [&](std::int64_t first, std::int64_t last) {
      for (std::uint32_t count = source() % 4; count > 0 && first <= last; --count)
        made[i].push_back(std::uniform_int_distribution<std::int64_t>(first, last)(source));
    };
    connect(std::max<std::int64_t>(0, i - farthest), i - nearest);
    connect(i / run * run, i - 1);
  }
  return made;
}

// No bands: rows of four colours in any order, connected to earlier ones of lower colours, near and far. The
// last rows are a chain with shortcuts, which ends the few wide waves with many narrow ones.
inline connections scatter() {
  constexpr std::int64_t rows = 14003, colours = 4, tail = 30;
  connections made(rows);
  std::vector<std::uint32_t> colour(rows);
  std::mt19937 source(1);
  for (std::int64_t i = 1; i < rows; ++i) {
    colour[i] = source() % colours;
    for (std::uint32_t tries = source() % 24; tries > 0; --tries) {
      const std::int64_t other = source() % i;
      if (colour[other] < colour[i]) made[i].push_back(other);
    }
    if (i >= rows - tail) made[i].insert(made[i].end(), {i - 1, i - 3});
  }
  return made;
}

// A grid with three rows that are connected to all earlier ones, and one that all later ones are connected to.
inline connections bordered() {
  connections made = grid_of(40, 40, 12);
  const std::int64_t rows = static_cast<std::int64_t>(made.size());
  for (const std::int64_t row : {std::int64_t{7000}, std::int64_t{7001}, rows - 1}) {
    made[row].resize(row);
    std::iota(made[row].begin(), made[row].end(), 0);
  }
  for (std::int64_t row = 51; row < 7000; ++row) made[row].push_back(50);
  return made;
}

// A chain with shortcuts and some full rows. These stand anywhere, above all at the ends of slices.
inline connections with_full_rows(std::mt19937& source) {
  constexpr std::int64_t most_steps_back = 40, slice = 8;
  const std::int64_t rows = 500 + source() % 4500;
  connections made = grid_of(rows, 1, 1);
  for (std::int64_t row = most_steps_back; row < rows; ++row) {
    if (source() % 4 == 0) made[row].push_back(row - 2 - source() % (most_steps_back - 2));
  }
  for (std::uint32_t count = 1 + source() % 3; count > 0; --count) {
    std::int64_t full = source() % rows;
    if (source() % 4 > 0) full = std::max<std::int64_t>(full / slice * slice - source() % 2, 0);
    made[full].resize(full);
    std::iota(made[full].begin(), made[full].end(), 0);
    for (std::int64_t row = full + 1; row < rows; ++row) {
      if (std::ranges::count(made[row], full) == 0) made[row].push_back(full);
    }
  }
  return made;
}

// Each row waits for the one before it.
inline connections chain() { return grid_of(5000, 1, 1); }

}  // namespace ozr::test
