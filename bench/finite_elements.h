// Matrices whose smallest eigenvalues engineers look for: of linear finite elements, and of a graph.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <map>
#include <numeric>
#include <random>
#include <vector>

#include "bench/sparse_matrices.h"

namespace ozr::bench {

// A symmetric matrix that is summed up entry by entry.
class assembly {
 public:
  explicit assembly(std::int64_t rows) : rows_(rows) {}

  void add(std::int64_t row, std::int64_t column, double value) { rows_[row][column] += value; }
  csr_arrays<std::int64_t> matrix() const {
    csr_arrays<std::int64_t> result(static_cast<std::int64_t>(rows_.size()));
    for (const auto& row : rows_) {
      for (const auto& [column, value] : row) {
        result.col_index.push_back(column);
        result.values.push_back(value);
      }
      result.end_row();
    }
    return result;
  }

 private:
  std::vector<std::map<std::int64_t, double>> rows_;
};

// Nodes in rows, moved a little so that no symmetry makes eigenvalues equal, and simplices between them. A plane has
// 1 node along the last side. The nodes with x = 0 are held.
class element_mesh {
 public:
  struct matrices {
    csr_arrays<std::int64_t> stiffness, mass;
  };

  explicit element_mesh(const std::array<std::int64_t, 3>& sides)
      : sides_(sides), dimensions_(sides[2] == 1 ? 2 : 3) {}

  // Of diffusion, with one unknown a node.
  matrices diffusion() const {
    return assemble(1, [](const point& a, const point& b, int, int) { return dot(a, b); });
  }

  // Of an elastic solid, with a displacement along each axis.
  matrices elasticity() const {
    constexpr double shear = 1, pressure = 1.5;  // Poisson's ratio is 0.3
    return assemble(3, [](const point& a, const point& b, int i, int j) {
      return pressure * a[i] * b[j] + shear * (a[j] * b[i] + (i == j ? dot(a, b) : 0));
    });
  }

 private:
  using point = std::array<double, 3>;
  using node = std::array<std::int64_t, 3>;

  static double dot(const point& a, const point& b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
  }
  static point cross(const point& a, const point& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
  }

  // Negative for a node that is held.
  std::int64_t number(const node& at) const { return ((at[0] - 1) * sides_[1] + at[1]) * sides_[2] + at[2]; }
  point place(const node& at) const {
    point result = {};
    for (int d = 0; d < dimensions_; ++d)
      result[d] = at[d] + 0.2 * std::sin(3.0 * at[(d + 1) % 3] + 5.0 * at[(d + 2) % 3] + at[d]);
    return result;
  }

  // energy(a, b, i, j) is that of two functions with the gradients a and b, as displacements along i and j.
  template <class Energy>
  matrices assemble(int unknowns, const Energy& energy) const {
    const std::int64_t rows = (sides_[0] - 1) * sides_[1] * sides_[2] * unknowns;
    assembly stiffness(rows), mass(rows);
    const auto add_simplex = [&](const std::array<node, 4>& corners) {
      std::array<point, 3> edges = {{{}, {}, {0, 0, 1}}};  // a plane is 1 thick
      for (int d = 0; d < dimensions_; ++d) {
        const point from = place(corners[0]), to = place(corners[d + 1]);
        for (int i = 0; i < dimensions_; ++i) edges[d][i] = to[i] - from[i];
      }
      const double content = dot(edges[0], cross(edges[1], edges[2])),
                   volume = std::abs(content) / (dimensions_ == 2 ? 2 : 6);
      std::array<point, 4> gradients = {};
      for (int d = 0; d < dimensions_; ++d) {
        gradients[d + 1] = cross(edges[(d + 1) % 3], edges[(d + 2) % 3]);
        for (double& part : gradients[d + 1]) part /= content;
        for (int i = 0; i < dimensions_; ++i) gradients[0][i] -= gradients[d + 1][i];
      }
      for (int a = 0; a <= dimensions_; ++a) {
        for (int b = 0; b <= dimensions_; ++b) {
          const std::int64_t row = number(corners[a]) * unknowns, column = number(corners[b]) * unknowns;
          if (row < 0 || column < 0) continue;
          for (int i = 0; i < unknowns; ++i) {
            for (int j = 0; j < unknowns; ++j)
              stiffness.add(row + i, column + j, volume * energy(gradients[a], gradients[b], i, j));
            mass.add(row + i, column + i,
                     volume * (a == b ? 2 : 1) / ((dimensions_ + 1) * (dimensions_ + 2)));
          }
        }
      }
    };
    // Each way from a corner of a cell to the opposite one, an axis at a time, is a simplex.
    node at;
    for (at[0] = 0; at[0] + 1 < sides_[0]; ++at[0]) {
      for (at[1] = 0; at[1] + 1 < sides_[1]; ++at[1]) {
        for (at[2] = 0; at[2] + 1 < std::max<std::int64_t>(sides_[2], 2); ++at[2]) {
          std::array<int, 3> axes = {0, 1, 2};
          do {
            std::array<node, 4> corners = {at, at, at, at};
            for (int d = 0; d < dimensions_; ++d) {
              corners[d + 1] = corners[d];
              ++corners[d + 1][axes[d]];
            }
            add_simplex(corners);
          } while (std::next_permutation(axes.begin(), axes.begin() + dimensions_));
        }
      }
    }
    return {stiffness.matrix(), mass.matrix()};
  }

  std::array<std::int64_t, 3> sides_;
  int dimensions_;
};

// The Laplacian of a graph like a long town: each vertex is tied to two of the last hundred before it.
inline csr_arrays<std::int64_t> town(std::int64_t vertices) {
  assembly laplacian(vertices);
  std::mt19937_64 source(1);
  for (std::int64_t i = 1; i < vertices; ++i) {
    for (int edge = 0; edge < 2; ++edge) {
      const std::int64_t j = i - 1 - static_cast<std::int64_t>(source() % std::min<std::int64_t>(i, 100));
      laplacian.add(i, i, 1);
      laplacian.add(j, j, 1);
      laplacian.add(i, j, -1);
      laplacian.add(j, i, -1);
    }
  }
  return laplacian.matrix();
}

}  // namespace ozr::bench
