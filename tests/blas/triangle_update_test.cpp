// gemmt, syrk, syr2k, herk and her2k.
#include "platform/core/test_hooks.h"
#include "src/blas/split.h"
#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;

// Column j of an upper triangle holds j + 1 elements, so the first parts take more lines. For n =
// 10 in three parts, columns 0 to 4 hold 15 elements, 5 to 7 hold 21 and 8 to 9 hold 19, together
// 55. The lower triangle has the same cuts in mirror image.
TEST(TriangleSlice, PartsHoldAboutTheSameNumberOfElements) {
  const struct {
    ozr::triangle uplo;
    std::int64_t n;
    std::vector<std::int64_t> bounds;
  } cuts[] = {{ozr::triangle::upper, 10, {0, 5, 8, 10}},
              {ozr::triangle::lower, 10, {0, 2, 5, 10}},
              {ozr::triangle::upper, 100, {0, 35, 49, 61, 70, 78, 86, 93, 100}},
              {ozr::triangle::lower, 100, {0, 7, 14, 22, 30, 39, 51, 65, 100}},
              {ozr::triangle::upper, 1, {0, 0, 0, 1}}};
  for (const auto& [uplo, n, bounds] : cuts) {
    // The list holds both ends, so it has one more entry than there are parts.
    const std::int64_t parts = std::ssize(bounds) - 1;
    for (std::int64_t part = 0; part < parts; ++part) {
      // Parts may be empty: a single line cut into three gives 0 to 0 twice and then 0 to 1.
      EXPECT_EQ(ozr::blas::triangle_slice(uplo, part, parts, n),
                (ozr::range{bounds[part], bounds[part + 1]}));
    }
  }
}

struct problem {
  std::int64_t n, k;
};
// The last ones are cut into blocks, and along k.
constexpr problem problems[] = {{0, 3}, {5, 0}, {7, 3}, {150, 250}, {11, 30001}, {61, 2003}};

// Runs update(uplo, c) on both triangles with every budget. `square` is what it adds to beta C; the triangle
// that isn't named holds NaN and keeps it, and so does the other one at first when beta is 0.
template <class T, class S, class Update>
void check(const matrix<T>& square, S beta, const Update& update) {
  // T and S differ only when the matrix is complex and the scalar real, which is the mark of herk
  // and her2k here.
  constexpr bool hermitian = !std::is_same_v<T, S>;
  const std::int64_t n = square.rows;
  for (const char uplo : {'U', 'l'}) {
    matrix<T> start(n, n, not_a_number<T>()), expected = start;
    const matrix<T> old = whole_matrix<T>(n, n, 9);
    expected.for_each([&](auto i, auto j, T& element) {
      // Outside the named triangle both matrices keep their NaN, so a routine that writes a number
      // there fails the comparison.
      if (uplo == 'U' ? i > j : i < j) return;
      element = square(i, j);
      // With beta 0 the named triangle also starts as NaN, and only a routine that overwrites it
      // gets the expected numbers.
      if (beta == S(0)) return;
      start(i, j) = old(i, j);
      // The imaginary part of a Hermitian diagonal must be ignored. NaN in its place would show up
      // in the result if a routine carried it along, while the expected value uses the real part
      // alone.
      if (hermitian && i == j) start(i, j) = make<T>(std::real(old(i, j)), std::nan(""));
      element += beta * (hermitian && i == j ? T(std::real(old(i, j))) : old(i, j));
    });
    for (const int budget : budgets) {
      SCOPED_TRACE(testing::Message() << uplo << ", n = " << n << ", budget " << budget);
      const budget_scope scope(budget);
      // The update works in place, so every budget begins with a copy of start.
      matrix<T> c = start;
      update(uplo, c);
      ASSERT_TRUE(close(c.values, expected.values, 0));
    }
  }
}

template <class T>
matrix<T> product(T alpha, const matrix<T>& a, const matrix<T>& b) {
  matrix<T> result(a.rows, b.columns);
  add_product(alpha, a, b, T(0), result);
  return result;
}

template <class T>
class TriangleUpdate : public testing::Test {};
TYPED_TEST_SUITE(TriangleUpdate, all_types);

TYPED_TEST(TriangleUpdate, GemmtAgreesWithTheSumsWrittenOut) {
  using T = TypeParam;
  for (const auto [n, k] : problems) {
    // The nine pairs are all combinations of N, T and C, with small letters mixed in.
    for (const char* letters : {"NN", "nT", "NC", "tn", "TT", "Tc", "CN", "cT", "cC"}) {
      SCOPED_TRACE(letters);
      const char transa = letters[0], transb = letters[1];
      const matrix<T> left = whole_matrix<T>(n, k, 1), right = whole_matrix<T>(k, n, 2);
      // Conjugating and transposing undo themselves.
      const matrix<T> a = op(transa, left), b = op(transb, right);
      // The comparison is with the capital letter, so NN and CN run with beta 0, and the other
      // pairs, tn among them, with the general one.
      const T alpha = make<T>(2, 1), beta = transb == 'N' ? T(0) : make<T>(-1, 2);
      check(product(alpha, left, right), beta, [&](char uplo, matrix<T>& c) {
        call(entries<T>::gemmt, uplo, transa, transb, n, k, alpha, a.data(), a.ld, b.data(), b.ld, beta,
             c.data(), c.ld);
      });
    }
  }
}

// S is the type of the scalars that are real in a Hermitian update.
template <class T, class S, class RankK, class Rank2k>
void check_rank_k(RankK* rank_k, Rank2k* rank_2k) {
  constexpr bool hermitian = !std::is_same_v<T, S>;
  constexpr char flipped = hermitian ? 'C' : 'T';
  const S scale = make<S>(2, 1);
  // The second half of a rank-2k update has the factor alpha again, or its conjugate in the
  // Hermitian case: 2 + i becomes 2 - i.
  const T alpha = make<T>(2, 1), mirrored = hermitian ? ozr::conjugate(alpha) : alpha;
  for (const auto [n, k] : problems) {
    const matrix<T> left_a = whole_matrix<T>(n, k, 1), left_b = whole_matrix<T>(n, k, 2);
    const matrix<T> right_a = op(flipped, left_a), right_b = op(flipped, left_b);
    for (const char trans : {'N', flipped}) {
      SCOPED_TRACE(trans);
      // The routine gets the n by k matrices for N and the k by n ones for the other letter.
      // Either way it forms the same product, so the expected squares hold for both.
      const matrix<T>&a = trans == 'N' ? left_a : right_a, &b = trans == 'N' ? left_b : right_b;
      const S beta = trans == 'N' ? S(0) : make<S>(3, 1);
      check(product(T(scale), left_a, right_a), beta, [&](char uplo, matrix<T>& c) {
        call(rank_k, uplo, trans, n, k, scale, a.data(), a.ld, beta, c.data(), c.ld);
      });
      matrix<T> both = product(alpha, left_a, right_b);
      // The factor 1 keeps the first half, already in both, and adds the second to it.
      add_product(mirrored, left_b, right_a, T(1), both);
      check(both, beta, [&](char uplo, matrix<T>& c) {
        call(rank_2k, uplo, trans, n, k, alpha, a.data(), a.ld, b.data(), b.ld, beta, c.data(), c.ld);
      });
    }
  }
}

TYPED_TEST(TriangleUpdate, SymmetricUpdatesAgreeWithTheSumsWrittenOut) {
  using T = TypeParam;
  check_rank_k<T, T>(entries<T>::syrk, entries<T>::syr2k);
}

// There the core has other kernels for these.
TEST(SymmetricUpdate, OlderProcessorsDoAsWell) {
  const ozr_core::tuned_answer older("processor class", 5);
  // Only the real types are run here, each with S equal to T, so check treats the updates as
  // symmetric.
  check_rank_k<float, float>(ozr_blas_ssyrk, ozr_blas_ssyr2k);
  check_rank_k<double, double>(ozr_blas_dsyrk, ozr_blas_dsyr2k);
}

TEST(HermitianUpdate, AgreesWithTheSumsWrittenOut) {
  check_rank_k<std::complex<float>, float>(ozr_blas_cherk, ozr_blas_cher2k);
  check_rank_k<std::complex<double>, double>(ozr_blas_zherk, ozr_blas_zher2k);
}

}  // namespace
