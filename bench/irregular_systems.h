// Systems without the regularity of a cube: meshes of scattered points, in all steps on one core; slender ones, whose
// elimination hardly branches, in factorisations; graphs whose factors have hardly more entries than the matrix, in
// solves of one column; and the steps of Newton's method for a network.
#pragma once

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>
#include <vector>

#include "bench/grid_systems.h"

namespace ozr::bench {

// A graph's Laplacian with a little more on the diagonal. Each edge names its lower end first.
inline grid_system system_of(std::int64_t vertices, std::vector<std::pair<std::int64_t, std::int64_t>> edges,
                             bool definite = true) {
  // Each edge adds 1 to both diagonals, so a vertex with three edges gets 3.01 beside three
  // entries of -1. The rows of the full matrix thus sum to 0.01, which keeps it positive definite.
  std::vector<double> diagonal(vertices, 0.01);
  // The count is fixed first, since the loop may append mirrored edges that must not be visited in
  // turn. Growth can also move the vector, hence the index and the copied pair.
  for (std::size_t k = 0, given = edges.size(); k < given; ++k) {
    const auto [i, j] = edges[k];
    ++diagonal[i], ++diagonal[j];
    if (!definite) edges.emplace_back(j, i);
  }
  // Added after the degrees are counted, so that the diagonal is not taken for an edge; a vertex
  // without edges still gets its row.
  for (std::int64_t row = 0; row < vertices; ++row) edges.emplace_back(row, row);
  // Order by row, then column, lets one pass fill the CSR rows. Equal pairs are not merged, so
  // callers must give each edge once.
  std::ranges::sort(edges);
  csr_arrays<std::int64_t> matrix(vertices);
  auto edge = edges.begin();
  for (std::int64_t row = 0; row < vertices; ++row) {
    for (; edge != edges.end() && edge->first == row; ++edge) {
      matrix.col_index.push_back(edge->second);
      matrix.values.push_back(edge->second == row ? diagonal[row] : -1);
    }
    matrix.end_row();
  }
  return {std::move(matrix), definite};
}

// Ties each pair of rows at most half_width apart. With half_width no smaller than rows - 1, as in
// band(3000, 3000, true), all pairs are tied and the matrix is full.
inline grid_system band(std::int64_t rows, std::int64_t half_width, bool definite) {
  std::vector<std::pair<std::int64_t, std::int64_t>> edges;
  for (std::int64_t i = 0; i < rows; ++i)
    for (std::int64_t j = i + 1; j <= std::min(i + half_width, rows - 1); ++j) edges.emplace_back(i, j);
  return system_of(rows, std::move(edges), definite);
}

template <class Solver>
bool measure_slender(direct_step step) {
  // Plain functions, so that a matrix is built when its run starts and not at registration.
  const std::pair<const char*, grid_system (*)(bool)> slender[] = {
      {"full", [](bool definite) { return definite ? band(3000, 3000, true) : band(2000, 2000, false); }},
      {"band", [](bool definite) { return band(20000, 300, definite); }},
      {"beam", [](bool definite) {
         return grid_system({12, 12, 300}, definite);
       }}};
  for (const auto& [name, make] : slender) {
    const auto time = [step, make](benchmark::State& state) {
      time_direct_step<Solver>(state, step, make(step != direct_step::lu));
    };
    benchmark::RegisterBenchmark((name_of(step) + "/" + name).c_str(), time)
        ->Iterations(1)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
  }
  return true;
}

// Points anywhere in a square or a cube, each tied to about six nearby, and in no order.
inline grid_system scattered_mesh(std::int64_t points, int dimensions) {
  std::mt19937_64 source(7);
  std::uniform_real_distribution<double> anywhere(0, 1);
  // Coordinates start at 0, so in the plane the third one stays 0 and falls into the single layer
  // of cells.
  std::vector<std::array<double, 3>> place(points);
  for (auto& at : place)
    for (int d = 0; d < dimensions; ++d) at[d] = anywhere(source);

  // The expected number of neighbours is density times area or volume: pi * 2 = 6.3 in the plane
  // and 4/3 * pi * 1.4 = 5.9 in space.
  const double reach = dimensions == 2 ? std::sqrt(2.0 / points) : std::cbrt(1.4 / points);
  // Rounding down keeps a cell at least as wide as reach, so that neighbours lie in the same or an
  // adjacent cell: 200000 points in the plane give 1 / 0.00316 = 316.2, thus 316 cells a side. A
  // reach above 1 would leave no cells.
  const std::int64_t side = static_cast<std::int64_t>(1 / reach), height = dimensions == 2 ? 1 : side;
  const auto cell_of = [&](const std::array<double, 3>& at) {
    const auto index = [&](double x) { return std::min(static_cast<std::int64_t>(x * side), side - 1); };
    return std::array{index(at[0]), index(at[1]), index(at[2])};
  };
  std::vector<std::vector<std::int64_t>> cells(side * side * height);
  std::vector<std::pair<std::int64_t, std::int64_t>> edges;
  for (std::int64_t i = 0; i < points; ++i) {
    const auto [x, y, z] = cell_of(place[i]);
    for (std::int64_t cz = std::max<std::int64_t>(z - 1, 0); cz <= std::min(z + 1, height - 1); ++cz) {
      for (std::int64_t cy = std::max<std::int64_t>(y - 1, 0); cy <= std::min(y + 1, side - 1); ++cy) {
        for (std::int64_t cx = std::max<std::int64_t>(x - 1, 0); cx <= std::min(x + 1, side - 1); ++cx) {
          for (const std::int64_t j : cells[(cz * side + cy) * side + cx]) {
            const auto &a = place[i], &b = place[j];
            if (std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]) < reach) edges.emplace_back(j, i);
          }
        }
      }
    }
    // Filed after the search, so a point meets just the earlier ones: no pair comes twice, none is
    // tied to itself, and j < i as system_of needs.
    cells[(z * side + y) * side + x].push_back(i);
  }
  return system_of(points, std::move(edges));
}

// Each vertex from the second on is tied to an earlier one, parent(i), and every `stride`-th to another.
template <class Parent>
grid_system branches(std::int64_t vertices, std::int64_t stride, Parent parent, bool definite = true) {
  std::vector<std::pair<std::int64_t, std::int64_t>> edges;
  for (std::int64_t i = 1; i < vertices; ++i) {
    // parent may draw a new random number at each call, so the second call can name another
    // vertex; if it names the same, there is no second edge. A stride above the last index, such
    // as 100001 for 100000 vertices, gives a plain tree.
    const std::int64_t first = parent(i), second = i % stride == 0 ? parent(i) : first;
    edges.emplace_back(first, i);
    if (second != first) edges.emplace_back(second, i);
  }
  return system_of(vertices, std::move(edges), definite);
}

// Each step factorises a matrix of the same pattern again, and solves once. The network is a map with few roads: points of
// a square are tied to their neighbours on the left or above.
template <class Solver>
void time_newton_step(benchmark::State& state) {
  // 1000 gives an edge of 32 and 1024 unknowns; 30000 gives 173 and 29929.
  const std::int64_t edge = std::lround(std::sqrt(state.range(0)));
  grid_system system = branches(
      edge * edge, 2,
      [edge, source = std::mt19937_64(1)](std::int64_t i) mutable {
        // Vertices on the first line have none above, and the limit of 0 ties them to vertex 0
        // instead.
        return std::max<std::int64_t>(i - (source() % 2 ? 1 : edge), 0);
      },
      false);
  std::vector<double> x(system.b.size());
  Solver solver(system);
  // Analysis and the first factorisation stay outside the time, so the loop measures repeats on
  // one solver.
  bool right = solver.analyse() && solver.factorise();
  for (auto _ : state) right = right && solver.factorise() && solver.solve(x.data());
  if (!right || !is_all_ones(x)) state.SkipWithError("no solution");
}

template <class Solver>
bool measure_newton() {
  benchmark::RegisterBenchmark("newton_step", time_newton_step<Solver>)
      ->Arg(1000)
      ->Arg(30000)
      ->UseRealTime()
      ->Unit(benchmark::kMicrosecond);
  return true;
}

template <class Solver, class Scope>
void time_solve(benchmark::State& state, grid_system system) {
  // Made before the solver, so that it covers analysis and factorisation too and ends after the
  // solver is gone.
  const Scope scope{};
  std::vector<double> x(system.b.size());
  Solver solver(system);
  bool right = solver.analyse() && solver.factorise();
  for (auto _ : state) right = right && solver.solve(x.data());
  if (!right || !is_all_ones(x)) state.SkipWithError("no solution");
}

template <class Solver, class Scope>
bool measure_irregular() {
  for (const int dimensions : {2, 3}) {
    const auto time = [dimensions](benchmark::State& state) {
      time_all_steps<Solver, Scope>(state, scattered_mesh(state.range(0), dimensions));
    };
    benchmark::RegisterBenchmark(dimensions == 2 ? "scattered_mesh/plane" : "scattered_mesh/space", time)
        ->Arg(20000)
        ->Arg(60000)
        ->Arg(200000)
        ->Arg(500000)
        ->Iterations(2)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
  }
  const std::pair<const char*, grid_system (*)()> lean[] = {
      {"diagonal", [] { return system_of(100000, {}); }},
      {"chain", [] { return branches(100000, 100001, [](std::int64_t i) { return i - 1; }); }},
      {"tree",
       [] {
         return branches(100000, 100001, [source = std::mt19937_64(1)](std::int64_t i) mutable {
           return static_cast<std::int64_t>(source() % i);
         });
       }},
      {"branches",
       [] {
         // The cast keeps the difference signed: i = 5 with a remainder of 12 gives -8, which
         // becomes 0.
         return branches(10000, 4, [source = std::mt19937_64(1)](std::int64_t i) mutable {
           return std::max<std::int64_t>(i - 1 - static_cast<std::int64_t>(source() % 20), 0);
         });
       }},
      {"square", [] {
         return grid_system({32, 32, 1}, true);
       }}};
  for (const auto& [name, make] : lean) {
    benchmark::RegisterBenchmark(
        (std::string("lean_solve/") + name).c_str(),
        [make](benchmark::State& state) { time_solve<Solver, Scope>(state, make()); })
        ->UseRealTime()
        ->Unit(benchmark::kMicrosecond);
  }
  return true;
}

}  // namespace ozr::bench
