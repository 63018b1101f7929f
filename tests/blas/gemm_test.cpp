/*
 * Checks general matrix products against sums worked out by add_product, for the element types of
 * all_types. check does the shared work: it makes the operands, works out the expected C once,
 * then runs the routine on a fresh copy of C under each thread budget. Typed tests choose letters,
 * sizes and starting contents of C, and may pass another routine with the same arguments. Tests
 * that need other operands or several routines in a row make their calls themselves.
 */
#include "tests/blas/entries.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;

template <class T>
class Gemm : public testing::Test {};
TYPED_TEST_SUITE(Gemm, all_types);

// C is m by n, and k is the length that A and B share.
struct sizes {
  std::int64_t m, n, k;
};

// Compares C as the routine leaves it with the sums written out.
template <class T>
void check(char transa, char transb, sizes s, T alpha, T beta, const matrix<T>& c,
           decltype(entries<T>::gemm) routine = entries<T>::gemm) {
  SCOPED_TRACE(testing::Message() << transa << transb << " " << s.m << " " << s.n << " " << s.k << " beta "
                                  << beta);
  const auto stored = [](char trans, std::int64_t rows, std::int64_t columns, unsigned seed) {
    // Clearing bit 0x20 turns a lower-case letter into its capital, 'n' into 'N'. With T or C the
    // operand is stored turned: for m = 3 and k = 4, A is 4 by 3.
    return (trans & ~0x20) == 'N' ? whole_matrix<T>(rows, columns, seed)
                                  : whole_matrix<T>(columns, rows, seed);
  };
  const matrix<T> a = stored(transa, s.m, s.k, 1), b = stored(transb, s.k, s.n, 2);
  matrix<T> expected = c;
  add_product(alpha, op(transa, a), op(transb, b), beta, expected);
  for (const int budget : budgets) {
    const budget_scope scope(budget);
    // The routine updates C in place, so each budget has to start from the same contents.
    matrix<T> result = c;
    call(routine, transa, transb, s.m, s.n, s.k, alpha, a.data(), a.ld, b.data(), b.ld, beta, result.data(),
         result.ld);
    EXPECT_TRUE(close(result.values, expected.values, 0)) << "budget " << budget;
  }
}

TYPED_TEST(Gemm, AgreesWithTheSumsWrittenOut) {
  using T = TypeParam;
  const T alpha = make<T>(2, -1), beta = make<T>(-1, 2);
  for (const char* letters : {"NN", "nT", "Tn", "tc", "CC", "Nc"}) {
    for (const sizes s : {sizes{3, 2, 4}, sizes{150, 210, 61}}) {
      check(letters[0], letters[1], s, alpha, beta, whole_matrix<T>(s.m, s.n, 3));
    }
    check(letters[0], letters[1], {70, 101, 5000}, alpha, beta, whole_matrix<T>(70, 101, 3));  // along k
    check(letters[0], letters[1], {25, 9, 6001}, alpha, beta, whole_matrix<T>(25, 9, 3));
    check(letters[0], letters[1], {300, 1, 150}, alpha, beta, whole_matrix<T>(300, 1, 3));  // a vector
    check(letters[0], letters[1], {1, 300, 150}, alpha, beta, whole_matrix<T>(1, 300, 3));
  }
}

TYPED_TEST(Gemm, Beta0OverwritesWithoutReading) {
  using T = TypeParam;
  for (const sizes s : {sizes{150, 210, 61}, sizes{70, 101, 5000}, sizes{25, 9, 6001}, sizes{300, 1, 150},
                        sizes{150, 210, 0}, sizes{150, 1, 0}}) {
    // C starts as NaN, and 0 times NaN is NaN, so C must be overwritten and not multiplied by
    // beta. With k = 0 the result is all zeros.
    for (const char* letters : {"NN", "NT", "TN", "TT"})
      check(letters[0], letters[1], s, T(1), T(0), matrix<T>(s.m, s.n, not_a_number<T>()));
  }
}

// Large enough for two blocks a thread, which go along k in slices. One thread makes a single call.
TEST(Gemm, LargeBlocksAddUpTheirSlices) {
  const sizes s = {530, 610, 1700};
  for (const char trans : {'N', 'T'}) {
    const bool plain = trans == 'N';
    const auto a = whole_matrix<float>(plain ? s.m : s.k, plain ? s.k : s.m, 1);
    const auto b = whole_matrix<float>(plain ? s.k : s.n, plain ? s.n : s.k, 2);
    const auto product = [&](int budget) {
      const budget_scope scope(budget);
      matrix<float> c = whole_matrix<float>(s.m, s.n, 3);
      // beta must act once although the slices add to the same C; a second time would make its
      // factor 9 and not -3.
      call(ozr_blas_sgemm, trans, trans, s.m, s.n, s.k, 2.0f, a.data(), a.ld, b.data(), b.ld, -3.0f, c.data(),
           c.ld);
      return c.values;
    };
    EXPECT_TRUE(close(product(2), product(1), 0)) << trans;
  }
}

// So a Hermitian matrix may have anything in the imaginary parts of its diagonal.
TEST(Gemm, Beta1AddsToEachPartOfAnElementAlone) {
  using T = std::complex<double>;
  constexpr std::int64_t n = 150;
  const matrix<T> ones(n, n, T(1));
  // A full complex product of beta and C would mix the parts: 1 * 1 - 0 * NaN is NaN in the real
  // part. Adding part by part gives 1 + 150 = 151, as k is 150.
  matrix<T> c(n, n, T(1, std::nan("")));
  call(ozr_blas_zgemm, 'N', 'N', n, n, n, T(1), ones.data(), ones.ld, ones.data(), ones.ld, T(1), c.data(),
       c.ld);
  std::int64_t wrong = 0;
  // NaN differs from 151 too, so a spoilt real part is counted; the imaginary parts are not looked
  // at.
  c.for_each([&](auto, auto, T element) { wrong += element.real() != n + 1; });
  EXPECT_EQ(wrong, 0);
}

TYPED_TEST(Gemm, Alpha0ReadsNoOperand) {
  using T = TypeParam;
  using E = entries<T>;
  for (const std::int64_t n : {5, 40, 300}) {
    const matrix<T> a(n, n, not_a_number<T>()), before = whole_matrix<T>(n, n, 1);
    matrix<T> c = before;
    const T zero = 0, minus = -1;
    // The signs flip in pairs: gemm and symm negate the whole of C twice, gemmt and syrk its lower
    // triangle twice, so C ends as it began. A NaN read from the operand would remain.
    call(E::gemm, 'N', 'N', n, n, n, zero, a.data(), a.ld, a.data(), a.ld, minus, c.data(), c.ld);
    call(E::symm, 'L', 'U', n, n, zero, a.data(), a.ld, a.data(), a.ld, minus, c.data(), c.ld);
    call(E::gemmt, 'L', 'N', 'T', n, n, zero, a.data(), a.ld, a.data(), a.ld, minus, c.data(), c.ld);
    call(E::syrk, 'L', 'N', n, n, zero, a.data(), a.ld, minus, c.data(), c.ld);
    EXPECT_TRUE(close(c.values, before.values, 0)) << "order " << n;
  }
}

TYPED_TEST(Gemm, EmptySizesScaleOrDoNothing) {
  using T = TypeParam;
  // Without k there is no product to add, but C still has to be multiplied by 3.
  check('N', 'N', {90, 80, 0}, T(1), T(3), whole_matrix<T>(90, 80, 3));
  check('N', 'T', {0, 80, 5}, T(1), T(3), matrix<T>(0, 80));
  check('T', 'N', {90, 0, 5}, T(1), T(3), matrix<T>(90, 0));
}

// Callers that keep matrices in arrays of just their size have no leading dimension for empty ones.
TYPED_TEST(Gemm, EmptyOperandsNeedNoLeadingDimension) {
  using T = TypeParam;
  const std::int64_t none = 0;
  for (const std::int64_t m : {1, 5}) {
    std::vector<T> c(m * m, T(3));
    call(entries<T>::gemm, 'T', 'N', m, m, none, T(1), c.data(), none, c.data(), none, T(2), c.data(), m);
    call(entries<T>::gemm, 'N', 'N', none, m, m, T(1), c.data(), none, c.data(), m, T(2), c.data(), none);
    call(entries<T>::gemmt, 'U', 'T', 'N', m, none, T(1), c.data(), none, c.data(), none, T(2), c.data(), m);
    // The first call and gemmt add nothing but double c[0], from 3 to 6 to 12; the second call has
    // no rows and writes nothing.
    EXPECT_EQ(c[0], T(12)) << m;
  }
}

TYPED_TEST(Gemm, OtherFormsGiveTheSame) {
  using T = TypeParam;
  std::vector<std::remove_const_t<decltype(entries<T>::gemm)>> routines = {entries<T>::gemm_direct,
                                                                           entries<T>::gemm_jit};
  // entries has the gemm3m names for complex types alone, so without if constexpr this would not
  // compile for real ones.
  if constexpr (ozr::is_complex<T>) {
    routines.push_back(entries<T>::gemm3m);
    routines.push_back(entries<T>::gemm3m_direct);
  }
  for (const auto routine : routines) {
    for (const sizes s : {sizes{3, 2, 4}, sizes{150, 210, 70}, sizes{1, 40, 3}}) {
      check('T', 'N', s, make<T>(2, -1), make<T>(0, 1), whole_matrix<T>(s.m, s.n, 3), routine);
    }
  }
}

// A real A, the others complex. Larger than a tile of the core's in each dimension.
template <class T, class Routine>
void check_mixed(Routine* routine) {
  using R = ozr::real_of<T>;
  const sizes s = {150, 37, 140};
  const T alpha(2, -1);
  // T is left out, since for a real A it means the same as C.
  for (const char transa : {'N', 'C'}) {
    for (const char transb : {'n', 't', 'c'}) {
      const matrix<R> a = transa == 'N' ? whole_matrix<R>(s.m, s.k, 1) : whole_matrix<R>(s.k, s.m, 1);
      const matrix<T> b = transb == 'n' ? whole_matrix<T>(s.k, s.n, 2) : whole_matrix<T>(s.n, s.k, 2);
      // add_product works here with one element type, so A is copied to complex numbers with
      // imaginary part 0; the routine itself gets the real a.
      matrix<T> complex_a(a.rows, a.columns);
      complex_a.for_each([&](auto i, auto j, T& element) { element = a(i, j); });
      for (const T beta : {T(0), T(1, 2)}) {
        matrix<T> c = beta == T(0) ? matrix<T>(s.m, s.n, not_a_number<T>()) : whole_matrix<T>(s.m, s.n, 3),
                  expected = c;
        add_product(alpha, op(transa, complex_a), op(transb, b), beta, expected);
        call(routine, transa, transb, s.m, s.n, s.k, alpha, a.data(), a.ld, b.data(), b.ld, beta, c.data(),
             c.ld);
        EXPECT_TRUE(close(c.values, expected.values, 0)) << transa << transb << beta;
      }
    }
  }
}

TEST(Gemm, OfARealAndAComplexMatrix) {
  check_mixed<std::complex<float>>(ozr_blas_scgemm);
  check_mixed<std::complex<double>>(ozr_blas_dzgemm);
}

TYPED_TEST(Gemm, WithoutMemoryForPrivateBlocksTheGridServes) {
  const ozr_core::captured_output silence;
  // Repeats a case of AgreesWithTheSumsWrittenOut, the one that is long along k. check is the same
  // as there, so a refused allocation may change the way to the result but not the numbers.
  for_each_refused_allocation([] {
    check<TypeParam>('N', 'N', {70, 101, 5000}, TypeParam(1), TypeParam(2),
                     whole_matrix<TypeParam>(70, 101, 3));
  });
}

}  // namespace
