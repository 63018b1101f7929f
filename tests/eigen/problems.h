// Eigenproblems for tests: dense models, their dense solutions, and calls as a C caller makes them.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <optional>
#include <vector>

#include "ozr/eigen.h"
#include "platform/core/test_hooks.h"
#include "tests/sparse/matrices.h"

// Poses eigenproblems as dense double models, sends them through the C entry points and judges
// what comes back. A problem is copied into the asked precision and storage by held_problem, whose
// solve picks ev, gv or svd, fills the arrays with a sentinel and returns an answer. pairs_of
// turns that into eigenpairs with residuals, and expect_solution compares them with the dense
// solution by dsygv declared here. Singular values are judged as eigenvalues of A A' or A' A.
// sparse_scope and expect_solved repeat a solve without the dense shortcut.
extern "C" void ozr_lapack_dsygv(const int64_t*, const char*, const char*, const int64_t*, double*,
                                 const int64_t*, double*, const int64_t*, double*, double*, const int64_t*,
                                 int64_t*);

namespace ozr::test {

template <class T, class I>
struct solvers;
// Pastes the letter of the value type and the suffix of the index type into the names, so that
// templated tests can reach the C functions by type.
#define OZR_SOLVERS(p, T, w, I)                            \
  template <>                                              \
  struct solvers<T, I> {                                   \
    static constexpr auto* ev = ozr_sparse_##p##_ev_##w;   \
    static constexpr auto* gv = ozr_sparse_##p##_gv_##w;   \
    static constexpr auto* svd = ozr_sparse_##p##_svd_##w; \
  };
OZR_FOR_REAL_SPARSE(OZR_SOLVERS)
#undef OZR_SOLVERS

constexpr ozr_sparse_descriptor whole = {OZR_SPARSE_GENERAL, OZR_SPARSE_FULL, OZR_SPARSE_STORED_DIAGONAL};
constexpr ozr_sparse_descriptor lower_half = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER,
                                              OZR_SPARSE_STORED_DIAGONAL};
constexpr ozr_sparse_descriptor upper_half = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_UPPER,
                                              OZR_SPARSE_STORED_DIAGONAL};
constexpr int krylov = OZR_EIGEN_KRYLOV_SCHUR, interval = OZR_EIGEN_INTERVAL;

// Models are double. Their entries are exact in single precision, too.
using model = dense<double>;

template <class Entry>
model model_of(std::int64_t rows, std::int64_t columns, const Entry& entry) {
  model made(rows, columns);
  for (std::int64_t i = 0; i < rows; ++i) {
    for (std::int64_t j = 0; j < columns; ++j) made(i, j) = entry(i, j);
  }
  return made;
}

template <class Value>
model diagonal_model(std::int64_t n, const Value& value) {
  return model_of(n, n, [&](std::int64_t i, std::int64_t j) { return i == j ? value(i) : 0.0; });
}

// Indefinite, with simple eigenvalues and without any regularity.
inline model symmetric_model(std::int64_t n, unsigned seed = 1) {
  const model half = random_matrix<double>(n, n, 2, seed);
  // Both halves add the same two numbers, so the sum is symmetric to the last bit. The diagonal
  // grows in sixteenths, which are exact in binary.
  return model_of(n, n, [&](std::int64_t i, std::int64_t j) {
    return half(i, j) + half(j, i) + (i == j ? i / 16.0 : 0);
  });
}

// Positive definite, with a diagonal that varies by a factor of 4 to the power of `levels` - 1.
inline model mass_model(std::int64_t n, int levels = 2) {
  const auto scale = [=](std::int64_t i) { return std::ldexp(1.0, static_cast<int>(i % levels)); };
  // A tridiagonal matrix with 4 and 1, scaled from both sides by powers of 2. It is positive
  // definite because 4 exceeds the two neighbours together. With two levels the diagonal goes 4,
  // 16, 4, 16 and the elements beside it are 2.
  return model_of(n, n, [&](std::int64_t i, std::int64_t j) {
    return scale(i) * scale(j) * (i == j ? 4 : std::abs(i - j) == 1);
  });
}

// Of full rank.
inline model rectangular_model(std::int64_t rows, std::int64_t columns) {
  model made = random_matrix<double>(rows, columns, 3, 5);
  for (std::int64_t i = 0; i < std::min(rows, columns); ++i) made(i, i) += 20 + i / 2.0;
  return made;
}

inline std::vector<double> times(const model& a, const std::vector<double>& x) {
  std::vector<double> y(a.rows);
  for (std::int64_t i = 0; i < a.rows; ++i)
    y[i] = std::inner_product(x.begin(), x.end(), &a.elements[i * a.columns], 0.0);
  return y;
}

// ev has A alone, gv a B, svd a side.
struct problem {
  model a;
  std::optional<model> b = {};
  const char* side = nullptr;

  // The length of a vector: 20 for the right side of a matrix of 30 by 20, and 30 for its left
  // side.
  std::int64_t order() const { return side && *side == 'R' ? a.columns : a.rows; }

  // The matrix whose eigenvalues are sought.
  model left() const {
    if (!side) return a;
    // For the left side this gives A A', for the right A' A, as dot products of rows of A or of
    // its transpose. Their eigenvalues are the squares of the singular values.
    const model rows = *side == 'L' ? a : a.under(operation::transposed);
    return model_of(order(), order(), [&](std::int64_t i, std::int64_t j) {
      const double *const first = &rows.elements[i * rows.columns], *const second =
                                                                        &rows.elements[j * rows.columns];
      return std::inner_product(first, first + rows.columns, second, 0.0);
    });
  }

  std::vector<double> eigenvalues() const {
    // Kind 1 is A x = value B x. The workspace of 3 n covers the 3 n - 1 that dsygv asks for, as
    // long as n is at least 1.
    const std::int64_t n = order(), kind = 1, work_size = 3 * n;
    // dsygv overwrites both matrices, so it gets copies, with the identity where there is no B.
    // They are symmetric, so it makes no difference that models are row-major.
    model overwritten = left(), factor = b.value_or(diagonal_model(n, [](auto) { return 1.0; }));
    std::vector<double> values(n), work(work_size);
    std::int64_t info = 0;
    ozr_lapack_dsygv(&kind, "N", "U", &n, overwritten.elements.data(), &n, factor.elements.data(), &n,
                     values.data(), work.data(), &work_size, &info);
    EXPECT_EQ(info, 0);
    return values;
  }
};

struct options {
  const char* which = "L";
  std::int64_t wanted = 5;
  int method = krylov;
  int vectors = 1;
  std::optional<int> tolerance = {};  // by default one that the precision reaches
  int basis_size = 0;
  int iteration_limit = 0;
  int filter_terms = 0;
  int absolute = 0;
  int measure = 0;
  form stored = {};
  ozr_sparse_descriptor read = whole;
};

// What a call wrote, cut to the count that it found. After a failure, all that it might have written.
struct answer {
  int status;
  std::int64_t found, iteration_limit;
  std::vector<double> values, vectors, residuals;
  double epsilon;

  friend bool operator==(const answer&, const answer&) = default;
};
// Exact in float, double and the index types, so it can be compared after any of these
// conversions. As a count it would be impossible.
constexpr double untouched = -77;

// A problem behind handles. Where a descriptor names a triangle, the other one holds nonsense.
template <class T = double, class I = std::int32_t>
class held_problem {
 public:
  held_problem(const problem& posed, const options& how)
      : side_(posed.side), order_(posed.order()), a(stored(posed.a, how), how.stored) {
    if (posed.b) b.emplace(stored(*posed.b, how), how.stored);
  }

  answer solve(const options& how) const {
    // The order has to follow the numbering of the OZR_EIGEN parameters, by which the tests also
    // index such arrays.
    std::array<I, OZR_EIGEN_PARAMETER_COUNT> parameters = {0,
                                                           how.tolerance.value_or(sizeof(T) == 8 ? 11 : 5),
                                                           how.method,
                                                           how.basis_size,
                                                           how.iteration_limit,
                                                           how.filter_terms,
                                                           how.vectors,
                                                           how.absolute,
                                                           how.measure};
    const I wanted = static_cast<I>(how.wanted);
    // At least one place, even when a test asks for 0 pairs, so that the arrays aren't null and
    // the count alone is to blame for a refusal.
    const std::int64_t room = std::max<std::int64_t>(wanted, 1);
    std::vector<T> values(room, untouched), vectors(how.vectors ? room * order_ : 0, untouched),
        residuals(room, untouched);
    T* const x = how.vectors ? vectors.data() : nullptr;
    I found = untouched;
    using call = solvers<T, I>;
    int status;
    // A side takes precedence: a problem that had one and a B would go to svd.
    if (side_) {
      status = call::svd(how.which, side_, parameters.data(), a, how.read, wanted, &found, values.data(),
                         *side_ == 'L' ? x : nullptr, *side_ == 'R' ? x : nullptr, residuals.data());
    } else if (b) {
      status = call::gv(how.which, parameters.data(), a, how.read, *b, how.read, wanted, &found,
                        values.data(), x, residuals.data());
    } else {
      status = call::ev(how.which, parameters.data(), a, how.read, wanted, &found, values.data(), x,
                        residuals.data());
    }
    // After a failure the whole room is kept, so that a check can see a write anywhere in it.
    const std::int64_t kept = status == 0 ? found : room;
    return {status,
            found,
            parameters[OZR_EIGEN_ITERATION_LIMIT],
            {values.begin(), values.begin() + kept},
            {vectors.begin(), vectors.begin() + (x ? kept * order_ : 0)},
            {residuals.begin(), residuals.begin() + kept},
            std::numeric_limits<T>::epsilon()};
  }

 private:
  static dense<T> stored(const model& matrix, const options& how) {
    dense<T> made(matrix.rows, matrix.columns);
    for (std::int64_t i = 0; i < matrix.rows; ++i) {
      for (std::int64_t j = 0; j < matrix.columns; ++j) {
        // For the lower triangle, element (5, 2) is read and (2, 5) is not. The unread one is
        // tripled, not cleared, so the pattern stays the same while a solver that used it would
        // get wrong values.
        const bool is_read =
            how.read.type != OZR_SPARSE_SYMMETRIC || i == j || (j < i) == (how.read.fill == OZR_SPARSE_LOWER);
        made(i, j) = static_cast<T>(is_read ? matrix(i, j) : 3 * matrix(i, j));
      }
    }
    return made;
  }

  const char* side_;
  std::int64_t order_;

 public:
  held_matrix<T, I> a;
  std::optional<held_matrix<T, I>> b;
};

template <class T = double, class I = std::int32_t>
answer solve(const problem& posed, const options& how) {
  return held_problem<T, I>(posed, how).solve(how);
}

// The pairs of an answer, with B x and A x - value B x. Singular values are squared.
struct eigenpair {
  double value;
  std::vector<double> x, bx, residual;
};
inline std::vector<eigenpair> pairs_of(const problem& posed, const answer& got) {
  const model left = posed.left();
  std::vector<eigenpair> pairs;
  for (std::int64_t j = 0, n = posed.order(); j < got.found; ++j) {
    eigenpair& pair = pairs.emplace_back();
    pair.value = posed.side ? got.values[j] * got.values[j] : got.values[j];
    // Without vectors a pair has its value only, and the other members stay empty.
    if (got.vectors.empty()) continue;
    pair.x.assign(got.vectors.begin() + j * n, got.vectors.begin() + (j + 1) * n);
    pair.bx = posed.b ? times(*posed.b, pair.x) : pair.x;
    pair.residual = times(left, pair.x);
    for (std::int64_t i = 0; i < n; ++i) pair.residual[i] -= pair.value * pair.bx[i];
  }
  return pairs;
}

inline double dot(const std::vector<double>& x, const std::vector<double>& y) {
  return std::inner_product(x.begin(), x.end(), y.begin(), 0.0);
}
inline double length(const std::vector<double>& x) { return std::sqrt(dot(x, x)); }

// The values are those of the dense solution, from the wanted end on without a gap. The vectors belong to
// them, and X'BX is the identity.
inline void expect_solution(const problem& posed, const options& how, const answer& got) {
  ASSERT_EQ(got.status, OZR_SPARSE_SUCCESS);
  const std::int64_t wanted = std::min(how.wanted, posed.order());
  ASSERT_LE(got.found, wanted);
  // The interval method may find fewer, but at least two thirds, rounded up: 4 of 5, or 2 of 3.
  ASSERT_GE(got.found, how.method == krylov ? wanted : (2 * wanted + 2) / 3);
  const std::vector<double> all = posed.eigenvalues();
  // The values ascend, so the largest in size is at one of the two ends. It scales the bounds
  // below.
  const double norm = std::max(-all.front(), all.back()), small = got.epsilon < 1e-10 ? 1e-9 : 1e-3;
  const std::vector<eigenpair> pairs = pairs_of(posed, got);
  for (std::int64_t j = 0; j < got.found; ++j) {
    SCOPED_TRACE(testing::Message() << "pair " << j);
    const eigenpair& pair = pairs[j];
    // Results ascend for either end. Of order 20 with 5 found, the largest are compared with
    // places 15 to 19 and the smallest with 0 to 4.
    ASSERT_NEAR(pair.value, all[*how.which == 'S' ? j : posed.order() - got.found + j],
                200 * got.epsilon * norm);
    ASSERT_GE(got.residuals[j], 0);
    if (!how.vectors) continue;
    ASSERT_LE(length(pair.residual), small * norm * length(pair.bx));
    // Each vector is held against itself and those before it, which covers all pairs, as the
    // product is symmetric.
    for (std::int64_t i = 0; i <= j; ++i) ASSERT_NEAR(dot(pairs[i].x, pair.bx), i == j, 1000 * got.epsilon);
  }
}

// While it lives, nothing is solved as a dense problem, which small ones usually are.
struct sparse_scope : ozr_core::tuned_answer {
  sparse_scope() : tuned_answer("dense eigenproblem order", 0) {}
};

// By all ways that there are.
template <class T = double, class I = std::int32_t>
void expect_solved(const problem& posed, const options& how) {
  SCOPED_TRACE(testing::Message() << (posed.side ? "svd "
                                      : posed.b  ? "gv"
                                                 : "ev")
                                  << (posed.side ? posed.side : "") << ", order " << posed.order() << ", "
                                  << how.wanted << how.which << ", method " << how.method << ", "
                                  << how.stored << ", fill " << how.read.fill);
  expect_solution(posed, how, solve<T, I>(posed, how));
  // The solve above may take the dense way for a small order. The second one can't.
  const sparse_scope sparse;
  expect_solution(posed, how, solve<T, I>(posed, how));
}

// One problem for each entry point.
inline std::vector<problem> three_problems(std::int64_t n) {
  // The last has ten rows more than columns and asks for the right side, so all three have order
  // n.
  return {{symmetric_model(n)}, {symmetric_model(n), mass_model(n)}, {rectangular_model(n + 10, n), {}, "R"}};
}

}  // namespace ozr::test
