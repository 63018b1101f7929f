// The front door of the direct solver as tests call it, and matrices to give it.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <random>
#include <vector>

#include "ozr/tembrix_cluster.h"
#include "tests/support/matrix.h"

namespace ozr::test {

template <class T>
std::vector<int> matrix_types() {
  return is_complex<T> ? std::vector{4, -4, 6, 13} : std::vector{2, -2, 11};
}
constexpr bool is_unsymmetric(int type) { return type == 11 || type == 13; }
constexpr bool is_definite(int type) { return type == 2 || type == 4; }

// A square matrix of one of the door's types with all its entries, mirrored ones too.
template <class T>
struct typed_matrix {
  int type;
  std::vector<std::map<std::int64_t, T>> rows;

  typed_matrix(int type, std::int64_t n) : type(type), rows(n) {}
  std::int64_t order() const { return rows.size(); }

  // Sets the mirrored entry too, where the type has one.
  void set(std::int64_t i, std::int64_t j, T value) {
    const bool hermitian = type == 4 || type == -4;
    rows[i][j] = hermitian && i == j ? std::real(value) : value;
    if (!is_unsymmetric(type) && i != j) rows[j][i] = hermitian ? conjugate(value) : value;
  }

  // A diagonal that outweighs its row and column. Where the type allows it, every third entry is negative.
  void dominate() {
    std::vector<double> weight(order(), 1);
    for (std::int64_t i = 0; i < order(); ++i) {
      rows[i].erase(i);
      for (const auto& [j, value] : rows[i]) weight[i] += std::abs(value), weight[j] += std::abs(value);
    }
    for (std::int64_t i = 0; i < order(); ++i)
      set(i, i, make<T>(!is_definite(type) && i % 3 == 2 ? -weight[i] : weight[i], 0.5));
  }

  // A grid of nx x ny x nz points with `unknowns` each, random couplings to the neighbours and `far`
  // more anywhere.
  static typed_matrix grid(int type, int nx, int ny, int nz = 1, int unknowns = 1, int far = 0,
                           unsigned seed = 1) {
    const std::int64_t points = nx * ny * nz;
    typed_matrix a(type, points * unknowns);
    std::mt19937 source(seed);
    std::uniform_real_distribution<double> value(-1, 1);
    const auto couple = [&](std::int64_t p, std::int64_t q) {
      for (int k = 0; k < unknowns * unknowns; ++k) {
        const double re = value(source);
        a.set(p * unknowns + k / unknowns, q * unknowns + k % unknowns, make<T>(re, value(source)));
      }
    };
    for (std::int64_t p = 0; p < points; ++p) {
      couple(p, p);
      for (const auto& [step, inside] :
           {std::pair{1, p % nx > 0}, {nx, p / nx % ny > 0}, {nx * ny, p >= nx * ny}}) {
        if (inside) couple(p, p - step), couple(p - step, p);
      }
    }
    for (int k = 0; k < far; ++k) {
      const std::int64_t p = source() % points;
      couple(p, source() % points);
    }
    a.dominate();
    return a;
  }

  // Calls visit(i, j, value) for the entries of op(A), `op` as in the control array.
  template <class Visit>
  void for_each(int op, const Visit& visit) const {
    for (std::int64_t i = 0; i < order(); ++i) {
      for (const auto& [j, value] : rows[i])
        op == 0 ? visit(i, j, value) : visit(j, i, op == 1 ? conjugate(value) : value);
    }
  }

  std::vector<T> times(const std::vector<T>& x, int op = 0) const {
    std::vector<T> y(x.size());
    for (std::size_t c = 0; c < x.size(); c += order())
      for_each(op, [&](auto i, auto j, T value) { y[c + i] += value * x[c + j]; });
    return y;
  }
};

// A handle with its arguments. Tests change the members as they like before a call.
template <class T, class Int>
struct door {
  std::array<void*, 64> handle{};
  std::array<Int, 64> control{};
  Int factors_kept = 1, factor_number = 1, type = 0, n = 0, nrhs = 0, message_level = 0;
  std::vector<T> a, b, x;
  std::vector<Int> ia, ja, perm;
  std::optional<std::int32_t> communicator;  // with one, the calls go to the distributed door

  // Blocks of `block` rows lie as the base asks.
  explicit door(const typed_matrix<T>& matrix, int base = 1, int block = 1) {
    control[OZR_TEMBRIX_SINGLE_PRECISION] = sizeof(real_of<T>) == 4;
    control[OZR_TEMBRIX_ZERO_BASED] = base == 0;
    control[OZR_TEMBRIX_BLOCKS] = block > 1 ? block : 0;
    give(matrix);
  }
  door(const door&) = delete;
  ~door() { call(OZR_TEMBRIX_RELEASE); }

  void give(const typed_matrix<T>& matrix) {
    const int base = !control[OZR_TEMBRIX_ZERO_BASED], size = std::max<int>(control[OZR_TEMBRIX_BLOCKS], 1);
    type = matrix.type;
    n = matrix.order() / size;
    ia = {base};
    ja = {};
    a = {};
    for (std::int64_t row = 0; row < n; ++row) {
      std::map<std::int64_t, std::vector<T>> blocks;
      for (int r = 0; r < size; ++r) {
        for (const auto& [j, value] : matrix.rows[row * size + r]) {
          if (j / size < row && !is_unsymmetric(type)) continue;
          blocks.try_emplace(j / size, size * size)
              .first->second[base ? r + j % size * size : r * size + j % size] = value;
        }
      }
      for (const auto& [column, values] : blocks) {
        ja.push_back(column + base);
        a.insert(a.end(), values.begin(), values.end());
      }
      ia.push_back(ja.size() + base);
    }
  }

  std::int64_t rows() const { return n * std::max<Int>(control[OZR_TEMBRIX_BLOCKS], 1); }

  // Arrays that are empty go as null.
  Int call(Int phase) {
    const auto address = [](auto& array) { return array.empty() ? nullptr : array.data(); };
    Int error = 99;
    const auto pass = [&](auto wide, auto narrow, auto... behind) {
      std::get<sizeof(Int) == 4>(std::pair(wide, narrow))(
          handle.data(), &factors_kept, &factor_number, &type, &phase, &n, address(a), address(ia),
          address(ja), address(perm), &nrhs, control.data(), &message_level, address(b), address(x), &error,
          behind...);
    };
    communicator ? pass(ozr_cpds_tembrix, ozr_cpds_lp64_tembrix, &*communicator)
                 : pass(ozr_pds_tembrix, ozr_pds_lp64_tembrix);
    return error;
  }

  Int solve(std::vector<T> rhs, Int phase = OZR_TEMBRIX_SOLVE) {
    b = std::move(rhs);
    nrhs = b.size() / rows();
    x.assign(b.size(), not_a_number<T>());
    return call(phase);
  }

  // Whether the phase finds a random solution of op(A) x = b again, as the control array has op.
  testing::AssertionResult solves(const typed_matrix<T>& matrix, int columns = 1,
                                  Int phase = OZR_TEMBRIX_SOLVE, double slack = 10) {
    const std::vector<T> solution = random_numbers<T>(rows() * columns, 11);
    const Int error = solve(matrix.times(solution, control[OZR_TEMBRIX_OPERATION]), phase);
    if (error != 0) return testing::AssertionFailure() << "error " << error;
    return close(control[OZR_TEMBRIX_OVERWRITE_B] ? b : x, solution, tolerance<T>(10, slack));
  }
};

}  // namespace ozr::test
