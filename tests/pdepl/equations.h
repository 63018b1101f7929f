// The difference equations of a grid problem, written out.
#pragma once

#include <gtest/gtest.h>

#include "tests/pdepl/grid_problem.h"
#include "tests/support/failures.h"
#include "tests/support/matrix.h"

namespace ozr::test {

inline const std::string all_ends[] = {"dd", "dn", "nd", "nn", "pp"};

// Calls visit(place in the grid, indices) for every unknown.
template <class T, class Visit>
void for_each_unknown(const grid_problem<T>& problem, const Visit& visit) {
  for (int64_t place = 0; place < std::ssize(problem.grid); ++place) {
    std::array<int64_t, 3> at = {};
    bool unknown = true;
    for (int64_t d = 0, rest = place; const extent& line : problem.extents) {
      at[d] = rest % (line.n + 1);
      rest /= line.n + 1;
      unknown &= at[d] >= line.first_unknown() && at[d] <= line.last_unknown();
      ++d;
    }
    if (unknown) visit(place, at);
  }
}

// The left-hand sides for the grid values u, halved on every Neumann end. Other points get `elsewhere`.
template <class T>
std::vector<double> left_sides(const grid_problem<T>& problem, const std::vector<double>& u,
                               double elsewhere = 0) {
  std::vector<double> sides(u.size(), elsewhere);
  for_each_unknown(problem, [&](int64_t place, const std::array<int64_t, 3>& at) {
    double sum = problem.term * u[place], share = 1;
    for (int64_t d = 0, step = 1; const extent& line : problem.extents) {
      const int64_t i = at[d], first = line.first_unknown(), last = line.last_unknown();
      // The value of a neighbour, and the reciprocal of the step to it.
      const auto neighbour = [&](int64_t side) {
        if (line.ends[side > 0] == 'n' && i == (side > 0 ? last : first)) {
          side = -side;
          share /= 2;
        }
        int64_t j = i + side, interval = std::min(i, j) + (line.ends[0] == 'd' ? line.extension : 0);
        if (line.ends == "pp") j = (j + last + 1) % (last + 1), interval = (interval + last + 1) % (last + 1);
        return std::pair<double, double>(
            j < first || j > last ? 0 : u[place + (j - i) * step],
            d == 0 && !problem.inverse_steps.empty() ? problem.inverse_steps[interval] : 1);
      };
      const auto [below, per_below] = neighbour(-1);
      const auto [above, per_above] = neighbour(1);
      sum += ((u[place] - below) * per_below + (u[place] - above) * per_above) * 2 /
             (1 / per_below + 1 / per_above);
      step *= line.n + 1;
      ++d;
    }
    sides[place] = share * sum;
  });
  return sides;
}

// The unknowns of a grid, without the points between them.
template <class T, class Value>
std::vector<double> unknowns(const grid_problem<T>& problem, const std::vector<Value>& grid) {
  std::vector<double> values;
  for_each_unknown(problem, [&](int64_t place, auto) { values.push_back(grid[place]); });
  return values;
}

}  // namespace ozr::test
