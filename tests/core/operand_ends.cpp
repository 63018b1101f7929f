// No kernel looks outside its operands, whichever set of kernels the processor gets.
#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

#include "ozr/blas.h"
#include "tests/support/call.h"
#include "tests/support/fenced.h"
#include "tests/support/new_process.h"
#include "tests/support/numbers.h"

// With T as the only parameter, one check can take the symmetric routines for real numbers and the
// Hermitian ones for complex numbers, and deduce T from the routine it is given.
template <class T>
using symv_routine = void(const char*, const int64_t*, const T*, const T*, const int64_t*, const T*,
                          const int64_t*, const T*, T*, const int64_t*);
template <class T>
using syr2_routine = void(const char*, const int64_t*, const T*, const T*, const int64_t*, const T*,
                          const int64_t*, T*, const int64_t*);
template <class T>
using spr2_routine = void(const char*, const int64_t*, const T*, const T*, const int64_t*, const T*,
                          const int64_t*, T*);
extern "C" {
decltype(ozr_blas_sgemm) ozr_blas_xsgemm;
decltype(ozr_blas_dgemm) ozr_blas_xdgemm;
decltype(ozr_blas_dtrmm) ozr_blas_xdtrmm;
decltype(ozr_blas_ctrmm) ozr_blas_xctrmm;
decltype(ozr_blas_ztrmm) ozr_blas_xztrmm;
symv_routine<float> ozr_blas_xssymv;
symv_routine<double> ozr_blas_xdsymv;
symv_routine<ozr_complex8> ozr_blas_xchemv;
symv_routine<ozr_complex16> ozr_blas_xzhemv;
syr2_routine<ozr_complex8> ozr_lapack_csyr2;
syr2_routine<ozr_complex16> ozr_lapack_zsyr2;
spr2_routine<ozr_complex8> ozr_lapack_cspr2;
spr2_routine<ozr_complex16> ozr_lapack_zspr2;
}

namespace {

using namespace ozr::test;
using ozr::conjugate;

// Two vectors and a matrix of whole numbers, with fences on the same side.
template <class T>
struct operands {
  // A vector of n elements at distance |inc| spans (n - 1) * |inc| + 1 places, so both its first
  // and its last place are in use. Either fence therefore borders on an element that the kernel
  // must read, and one step too far meets it.
  operands(int64_t nx, int64_t incx, int64_t ny, int64_t incy, int64_t elements, fence side)
      : nx(nx),
        incx(incx),
        ny(ny),
        incy(incy),
        a(whole_numbers<T>(elements, 1), side),
        x(whole_numbers<T>((nx - 1) * std::abs(incx) + 1, 2), side),
        y(whole_numbers<T>((ny - 1) * std::abs(incy) + 1, 3), side) {}

  // A negative step starts at the far end, as in BLAS: for n = 4 and inc = -2, elements 0 to 3 lie
  // at 6, 4, 2 and 0.
  static int64_t place(int64_t i, int64_t n, int64_t inc) { return (inc > 0 ? i : i - n + 1) * inc; }
  T x_at(int64_t i) const { return x.data()[place(i, nx, incx)]; }
  T y_at(int64_t i) const { return y.data()[place(i, ny, incy)]; }

  // y + alpha s, where element i of s is the sum of term(i, j) over the elements j of x.
  template <class Term>
  std::vector<T> y_plus(const Term& term) const {
    // The copy includes the places between the elements of y, so comparing it with the whole
    // vector also shows a kernel that writes into the gaps.
    std::vector<T> sum = y.values();
    for (int64_t i = 0; i < ny; ++i)
      for (int64_t j = 0; j < nx; ++j) sum[place(i, ny, incy)] += alpha * term(i, j);
    return sum;
  }

  const T alpha = make<T>(2, -1);
  const int64_t nx, incx, ny, incy;
  fenced<T> a, x, y;
};

// Calls check(n, incx, incy, side) for lengths that leave every remainder of a kernel's unrolling.
template <class Check>
void for_each_shape(const Check& check) {
  // The steps cover neighbouring elements, gaps in either vector and a backward walk through
  // either one.
  constexpr int64_t steps[][2] = {{1, 1}, {3, 1}, {1, -2}, {-1, 2}};
  for (const int64_t n : {1, 2, 3, 4, 6, 9, 16, 19, 70})
    for (const auto& [incx, incy] : steps)
      for (const fence side : fences) {
        // The trace adds the shape to every failure inside check, so the checks themselves need to
        // print only their letters.
        SCOPED_TRACE(testing::Message() << "length " << n << ", steps " << incx << " and " << incy);
        check(n, incx, incy, side);
      }
}

template <class T>
void check_dots(auto* dotu, auto* dotc) {
  for_each_shape([&](int64_t n, int64_t incx, int64_t incy, fence side) {
    const operands<T> o(n, incx, n, incy, 0, side);
    T plain, conjugated;
    call(dotu, &plain, n, o.x.data(), incx, o.y.data(), incy);
    call(dotc, &conjugated, n, o.x.data(), incx, o.y.data(), incy);
    for (int64_t i = 0; i < n; ++i) {
      // Taking the products away again must leave exactly zero. That works without a tolerance
      // because whole numbers of this kind are added without rounding, in whatever order the
      // kernel does it.
      plain -= o.x_at(i) * o.y_at(i);
      conjugated -= conjugate(o.x_at(i)) * o.y_at(i);
    }
    EXPECT_EQ(plain, T(0));
    EXPECT_EQ(conjugated, T(0));
  });
}

template <class T>
void check_gemv(auto* gemv) {
  for_each_shape([&](int64_t m, int64_t incx, int64_t incy, fence side) {
    for (const char form : {'N', 'T', 'C'})
      for (const int64_t n : {1, 7}) {
        const operands<T> o(n, incx, m, incy, m * n, side);
        const std::vector<T> expected = o.y_plus([&](int64_t i, int64_t j) {
          // Here m is the length of y and n that of x in every form, so the stored matrix is m x n
          // for 'N' and n x m otherwise. For m = 9, n = 7 and 'T' it has 7 rows, and element (i,
          // j) of the transpose lies at j + i * 7.
          const T a = o.a.data()[form == 'N' ? i + j * m : j + i * n];
          return (form == 'C' ? conjugate(a) : a) * o.x_at(j);
        });
        const int64_t rows = form == 'N' ? m : n;
        // m + n - rows is the other one of the two lengths, the number of stored columns.
        call(gemv, form, rows, m + n - rows, o.alpha, o.a.data(), rows, o.x.data(), incx, T(1), o.y.data(),
             incy);
        EXPECT_EQ(o.y.values(), expected) << form;
      }
  });
}

template <class T>
void check_symv(symv_routine<T>* symv) {
  for_each_shape([&](int64_t n, int64_t incx, int64_t incy, fence side) {
    for (const char uplo : {'U', 'L'}) {
      const operands<T> o(n, incx, n, incy, n * n, side);
      const std::vector<T> expected = o.y_plus([&](int64_t i, int64_t j) {
        const T here = o.a.data()[i + j * n], across = conjugate(o.a.data()[j + i * n]);
        // An element in the triangle that uplo names is taken as it is, one outside it as the
        // conjugate of its mirror image: with 'U', element (2, 0) comes from (0, 2). Both
        // triangles are filled with numbers of their own, so reading the wrong one shows. Of the
        // diagonal only the real part counts, as a Hermitian matrix demands.
        return (i == j ? T(std::real(here)) : (i < j) == (uplo == 'U') ? here : across) * o.x_at(j);
      });
      call(symv, uplo, n, o.alpha, o.a.data(), n, o.x.data(), incx, T(1), o.y.data(), incy);
      EXPECT_EQ(o.y.values(), expected) << uplo;
    }
  });
}

template <class T>
void check_rank_2(syr2_routine<T>* syr2, spr2_routine<T>* spr2) {
  for_each_shape([&](int64_t n, int64_t incx, int64_t incy, fence side) {
    const operands<T> o(n, incx, n, incy, n * n, side);
    std::vector<T> expected = o.a.values(), expected_packed;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i <= j; ++i) {
        // Nothing is conjugated, as this update is symmetric and not Hermitian. Going down each
        // column to the diagonal gives the order of packed storage: (0, 0), (0, 1), (1, 1) and so
        // on.
        expected_packed.push_back(o.alpha * (o.x_at(i) * o.y_at(j) + o.y_at(i) * o.x_at(j)));
        expected[i + j * n] += expected_packed.back();
      }
    // The packed matrix starts from zeros, so it must end up as the update alone, while the full
    // one adds the update to what it held and keeps its lower triangle.
    const fenced packed(std::vector<T>(expected_packed.size()), side);
    call(syr2, 'U', n, o.alpha, o.x.data(), incx, o.y.data(), incy, o.a.data(), n);
    call(spr2, 'U', n, o.alpha, o.x.data(), incx, o.y.data(), incy, packed.data());
    EXPECT_EQ(o.a.values(), expected);
    EXPECT_EQ(packed.values(), expected_packed);
  });
}

// Small products in which only A is transposed have a kernel of their own.
template <class T>
void check_transposed_gemm(auto* gemm) {
  for (const int64_t m : {2, 9, 16, 35})
    for (const int64_t n : {2, 7, 13, 25})
      for (const int64_t k : {1, 8, 19})
        for (const fence side : fences) {
          const fenced a(whole_numbers<T>(k * m, 1), side), b(whole_numbers<T>(k * n, 2), side),
              c(whole_numbers<T>(m * n, 3), side);
          std::vector<T> expected = c.values();
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) {
              expected[i + j * m] *= -3;
              for (int64_t l = 0; l < k; ++l)
                expected[i + j * m] += 2 * a.data()[l + i * k] * b.data()[l + j * k];
            }
          call(gemm, 'T', 'N', m, n, k, T(2), a.data(), k, b.data(), k, T(-3), c.data(), m);
          EXPECT_EQ(c.values(), expected) << m << " " << n << " " << k;
        }
}

// So have products with a triangle, which read what stands beside it at most.
template <class T>
void check_trmm(auto* trmm) {
  // The letters are side, triangle and form, in the order in which the routine takes them.
  for (const char* letters : {"LLN", "LUT", "LLC", "RUN", "RLT", "RUC"})
    for (const int64_t order : {1, 9, 35})
      for (const int64_t lines : {2, 7, 19})
        for (const fence side : fences) {
          const bool left = letters[0] == 'L', lower = letters[1] == 'L';
          const int64_t m = left ? order : lines, n = left ? lines : order;
          const fenced a(whole_numbers<T>(order * order, 1), side), b(whole_numbers<T>(m * n, 2), side);
          // Gives element (i, j) of the triangle after transposition. The swap comes first, so
          // that the triangle is tested with the stored indices: for "LUT", factor(2, 0) looks at
          // (0, 2), which is in the upper triangle, while factor(0, 2) is zero.
          const auto factor = [&](int64_t i, int64_t j) {
            if (letters[2] != 'N') std::swap(i, j);
            const T element = (i >= j) == lower || i == j ? a.data()[i + j * order] : T(0);
            return letters[2] == 'C' ? conjugate(element) : element;
          };
          // The sums start from zero because the product replaces B. They have to be finished
          // before the call, which overwrites the b that they read.
          std::vector<T> expected(m * n);
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i)
              for (int64_t l = 0; l < order; ++l)
                expected[i + j * m] +=
                    T(2) * (left ? factor(i, l) * b.data()[l + j * m] : b.data()[i + l * m] * factor(l, j));
          call(trmm, letters[0], letters[1], letters[2], 'N', m, n, T(2), a.data(), order, b.data(), m);
          EXPECT_EQ(b.values(), expected) << letters << " " << m << " " << n;
        }
}

// The parameter names a set of kernels. Prescott is what OpenBLAS takes for a processor that it doesn't know.
using operand_ends = testing::TestWithParam<std::string>;
INSTANTIATE_TEST_SUITE_P(kernels, operand_ends,
                         testing::Values("own", "Prescott", "Haswell", "Zen", "SkylakeX"),
                         [](const auto& info) { return info.param; });

TEST_P(operand_ends, are_kept_and_results_are_right) {
  // The kernels for SkylakeX use AVX-512 instructions, which would end the process on a processor
  // without them.
  if (GetParam() == "SkylakeX" && !__builtin_cpu_supports("avx512vl")) GTEST_SKIP();
  // OpenBLAS reads this variable when it starts up, so it has to be set before the new process
  // begins; changing it later would leave the kernels as they are.
  const environment_scope set("OPENBLAS_CORETYPE", GetParam() == "own" ? nullptr : GetParam().c_str());
  in_new_process([] {
    check_dots<ozr_complex8>(ozr_blas_cdotu, ozr_blas_cdotc);
    check_dots<ozr_complex16>(ozr_blas_zdotu, ozr_blas_zdotc);
    check_gemv<ozr_complex8>(ozr_blas_cgemv);
    check_gemv<ozr_complex16>(ozr_blas_zgemv);
    check_transposed_gemm<float>(ozr_blas_xsgemm);
    check_transposed_gemm<double>(ozr_blas_xdgemm);
    check_trmm<double>(ozr_blas_xdtrmm);
    check_trmm<ozr_complex8>(ozr_blas_xctrmm);
    check_trmm<ozr_complex16>(ozr_blas_xztrmm);
    check_symv(ozr_blas_xssymv);
    check_symv(ozr_blas_xdsymv);
    check_symv(ozr_blas_xchemv);
    check_symv(ozr_blas_xzhemv);
    check_rank_2(ozr_lapack_csyr2, ozr_lapack_cspr2);
    check_rank_2(ozr_lapack_zsyr2, ozr_lapack_zspr2);
  });
}

}  // namespace
