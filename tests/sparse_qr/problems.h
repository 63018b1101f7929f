// Least-squares problems for tests, and how their solutions are judged.
#pragma once

#include "common/sparse_qr/records.h"
#include "ozr/sparse_qr.h"
#include "tests/sparse/matrices.h"

namespace ozr::test {

// Only declared, so a pair of types without the calls below fails to compile.
template <class T, class I>
struct qr_calls;
#define OZR_CALLS(p, T, w, I)                                             \
  template <>                                                             \
  struct qr_calls<T, I> {                                                 \
    static constexpr auto* reorder = ozr_sparse_qr_reorder_##w;           \
    static constexpr auto* factorize = ozr_sparse_##p##_qr_factorize_##w; \
    static constexpr auto* solve = ozr_sparse_##p##_qr_solve_##w;         \
    static constexpr auto* qmult = ozr_sparse_##p##_qr_qmult_##w;         \
    static constexpr auto* rsolve = ozr_sparse_##p##_qr_rsolve_##w;       \
    static constexpr auto* all_steps = ozr_sparse_##p##_qr_##w;           \
  };
OZR_FOR_REAL_SPARSE(OZR_CALLS)
#undef OZR_CALLS

using real_kinds = testing::Types<kind<double, std::int32_t>, kind<double, std::int64_t>,
                                  kind<float, std::int32_t>, kind<float, std::int64_t>>;

inline constexpr ozr_sparse_descriptor general = {OZR_SPARSE_GENERAL, 0, 0};
inline constexpr int plain = OZR_SPARSE_PLAIN, by_columns = OZR_SPARSE_COLUMN_MAJOR;

// What results hold before a call.
inline constexpr int untouched = 77;

// The model a is what held stands for, kept dense so that results can be judged by it. Values
// given to factorize must match a as well.
template <class T, class I = std::int32_t>
struct problem {
  using call = qr_calls<T, I>;

  explicit problem(const dense<T>& model, const form& how = {}) : a(model), held(model, how) {}

  int reorder() { return call::reorder(held, general); }
  int factorize(const T* values = nullptr) { return call::factorize(held, values); }
  // An ASSERT that fails leaves only prepare, and the test itself goes on.
  void prepare() {
    ASSERT_EQ(reorder(), 0);
    ASSERT_EQ(factorize(), 0);
  }
  int solve_into(std::vector<T>& x, const std::vector<T>& b) {
    return call::solve(plain, held, nullptr, by_columns, 1, x.data(), a.columns, b.data(), a.rows);
  }

  // Elements that the call doesn't write still hold untouched, which is how a test sees them.
  std::vector<T> solve(const std::vector<T>& b) {
    std::vector<T> x(a.columns, untouched);
    EXPECT_EQ(solve_into(x, b), 0);
    return x;
  }
  // qmult and then rsolve do the work of solve in two halves. The first result has an element for
  // each row, the second one for each column.
  std::vector<T> qmult(const std::vector<T>& b) { return half(call::qmult, a.rows, b); }
  std::vector<T> rsolve(const std::vector<T>& b) { return half(call::rsolve, a.columns, b); }

  sparse_qr::sparse_qr_state<I>& state() {
    return *static_cast<sparse_qr::sparse_qr_state<I>*>(held->qr_state);
  }

  // Sets a column to zero, in the model and in a copy of the stored values.
  void clear_column(std::int64_t column, std::vector<T>& values) {
    for (std::int64_t i = 0; i < a.rows; ++i) a(i, column) = 0;
    // col_index counts from the handle's base: with base 1, column 7 is stored as 8. The handle's
    // own values stay as they are, so the caller has to pass the copy to factorize.
    for (std::size_t p = 0; p < values.size(); ++p) {
      if (held.col_index[p] - held.how.base == column) values[p] = 0;
    }
  }

  dense<T> a;
  held_matrix<T, I> held;

 private:
  std::vector<T> half(auto* routine, std::int64_t length, const std::vector<T>& b) {
    std::vector<T> x(length, untouched);
    EXPECT_EQ(routine(plain, held, by_columns, 1, x.data(), length, b.data(), a.rows), 0);
    return x;
  }
};

template <class T>
std::vector<T> times(const dense<T>& a, const std::vector<T>& x) {
  std::vector<T> product;
  // The 0.0 makes the sum a double, which is rounded to T once at the end.
  for (std::int64_t i = 0; i < a.rows; ++i)
    product.push_back(
        static_cast<T>(std::inner_product(x.begin(), x.end(), &a.elements[i * a.columns], 0.0)));
  return product;
}

template <class T>
double length(const std::vector<T>& x) {
  return std::sqrt(std::inner_product(x.begin(), x.end(), x.begin(), 0.0));
}

// A' (A x - b) = 0, as far as rounding allows for a moderate x.
template <class T>
testing::AssertionResult is_least_squares(const dense<T>& a, const std::vector<T>& x,
                                          const std::vector<T>& b) {
  // gradient is A' (A x - b), and size is the same sum with absolute values, the scale of what
  // rounding can leave. For a = 1, b = 2, x = 2 the gradient is 0 and the size 2 + 2 = 4. An
  // element of x beyond 100 counts as 100, so that a huge x can't widen its own tolerance without
  // limit.
  std::vector<double> gradient(a.columns), size(a.columns);
  for (std::int64_t i = 0; i < a.rows; ++i) {
    double residual = -b[i], terms = std::abs(b[i]);
    for (std::int64_t j = 0; j < a.columns; ++j) {
      residual += double{a(i, j)} * x[j];
      terms += std::abs(a(i, j)) * std::min<double>(std::abs(x[j]), 100);
    }
    for (std::int64_t j = 0; j < a.columns; ++j) {
      gradient[j] += a(i, j) * residual;
      size[j] += std::abs(a(i, j)) * terms;
    }
  }
  // The largest size sets one tolerance for all columns, so there must be at least one column.
  return close(gradient, std::vector<double>(a.columns), tolerance<T>(1, std::ranges::max(size)));
}

// Entries anywhere, and a heavy diagonal that keeps the columns independent.
template <class T>
dense<T> full_rank(std::int64_t rows, std::int64_t columns, double per_row, unsigned seed) {
  dense<T> a = random_matrix<T>(rows, columns, per_row, seed);
  // Needs at least as many rows as columns. With 2 per row the diagonal is 10 + 6 * 2 = 22.
  for (std::int64_t j = 0; j < columns; ++j) a(j, j) = static_cast<T>(10 + 6 * per_row);
  return a;
}

// The differences of neighbouring nodes, and a tenth of each node.
template <class T>
dense<T> mesh(std::int64_t edge, int dimensions) {
  const std::int64_t nodes = std::llround(std::pow(edge, dimensions));
  // A row for each node and one for each pair of neighbours: edge 5 in two dimensions gives 25 + 2
  // * (25 - 5) = 65.
  dense<T> a(nodes + dimensions * (nodes - nodes / edge), nodes);
  for (std::int64_t node = 0, row = 0; node < nodes; ++node) {
    a(row++, node) = T(0.1);
    // step is the distance between neighbours along one dimension. With edge 5, node 9 is the last
    // of its line for step 1 and is skipped, and for step 5 its neighbour is node 14.
    for (std::int64_t step = 1; step < nodes; step *= edge) {
      if (node / step % edge + 1 == edge) continue;
      a(row, node) = 1;
      a(row++, node + step) = -1;
    }
  }
  return a;
}

// Three groups of dense rows, each with columns of its own, and columns that all share. Groups become fronts.
template <class T>
dense<T> groups(std::int64_t rows_each, std::int64_t own, std::int64_t shared) {
  dense<T> a(3 * rows_each, 3 * own + shared);
  a.elements = random_numbers<T>(a.rows * a.columns, 5);
  for (std::int64_t i = 0; i < a.rows; ++i) {
    for (std::int64_t j = 0; j < 3 * own; ++j) {
      // Row i is in group i / rows_each and column j in group j / own. In groups(100, 26, 220) row
      // 150 keeps columns 26 to 51 and the shared ones from 78 on.
      if (j / own != i / rows_each) a(i, j) = 0;
    }
  }
  return a;
}

}  // namespace ozr::test
