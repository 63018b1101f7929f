// Routines that the core does: each is reached, with a sound result, and reports what callers rely on.
#include <string>

#include "ozr/blas.h"
#include "ozr/lapack_core.h"
#include "ozr/service.h"
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"
#include "tests/lapack/reflections.h"

namespace {

using namespace ozr::test;

// Other cores have these, and their arguments are those cores' matter.
#define OZR_WITHOUT_MEANING(X) \
  X(ssbrdbm)                   \
  X(dsbrdbm)                   \
  X(chbrdbm)                   \
  X(zhbrdbm)                   \
  X(slasr3_csd)                \
  X(dlasr3_csd)                \
  X(slaeh2)                    \
  X(dlaeh2) X(claeh2) X(zlaeh2) X(cgghrd_applycr) X(zgghrd_applycr) X(chgeqz_applycr) X(zhgeqz_applycr)
// The names are declared without parameters, so that all of them have one type and fit the list in
// the last test. A name added to the list above is declared and tested at once.
#define OZR_DECLARE(name) extern "C" void ozr_lapack_##name();
OZR_WITHOUT_MEANING(OZR_DECLARE)

template <class T>
class WithoutPivots : public testing::Test {};
TYPED_TEST_SUITE(WithoutPivots, all_types);

// Factors without interchanges are sound when the diagonal is large.
template <class T>
matrix<T> dominant_matrix(std::int64_t m, std::int64_t n, unsigned seed) {
  matrix<T> a = random_matrix<T>(m, n, seed);
  // For 100 by 90 the diagonal is 190, more than the number of elements in a row or a column.
  for (std::int64_t i = 0; i < std::min(m, n); ++i) a(i, i) = make<T>(m + n, 1);
  return a;
}

// L U from the first k steps of a factorisation, and what they have left of the rest.
template <class T>
matrix<T> product_of_factors(const matrix<T>& factors, std::int64_t k) {
  // After k steps, A = (L11 0; L21 1) (U11 U12; 0 S), where S is the updated rest. So l is the
  // unit matrix except below the diagonal of the first k columns, and u holds everything else,
  // with S kept whole even below its diagonal. If k is the number of columns, this is the ordinary
  // L U.
  matrix<T> l(factors.rows, factors.rows), u(factors.rows, factors.columns), product = u;
  l.for_each([&](auto i, auto j, T& element) { element = i > j && j < k ? factors(i, j) : T(i == j); });
  u.for_each([&](auto i, auto j, T& element) { element = i > j && j < k ? T(0) : factors(i, j); });
  add_product(T(1), l, u, T(0), product);
  return product;
}

TYPED_TEST(WithoutPivots, FirstStepsOfLuLeaveTheRestUpdated) {
  using T = TypeParam;
  // One step, some of them, and as many as a matrix of 100 by 90 has.
  for (const std::int64_t k : {1, 64, 90}) {
    const matrix<T> original = dominant_matrix<T>(100, 90, 1);
    matrix<T> a = original;
    std::int64_t info = -1;
    call(entries<T>::getrfnpi, 100, 90, k, a.data(), a.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(close(product_of_factors(a, k).values, original.values, tolerance<T>(100, 190)));
  }
  // No steps at all: the null matrix must not be touched, and info is still set to 0.
  std::int64_t info = -1;
  call(entries<T>::getrfnpi, 100, 90, 0, static_cast<T*>(nullptr), 100, &info);
  EXPECT_EQ(info, 0);

  // The handler is a plain function pointer, so its lambda can't capture anything; a static
  // variable is visible to it without that.
  static std::int64_t refused;
  const ozr_xerbla_handler before = ozr_serv_set_xerbla_interface(
      [](const char*, const std::int64_t* position, std::int64_t) { refused = *position; });
  // 91 steps are more than the 90 columns allow. The handler gets the position as 3, while info
  // returns it as -3.
  call(entries<T>::getrfnpi, 100, 90, 91, static_cast<T*>(nullptr), 100, &info);
  // The former handler returns before the checks, so later tests report as usual.
  ozr_serv_set_xerbla_interface(before);
  EXPECT_EQ(info, -3);
  EXPECT_EQ(refused, 3);
}

constexpr std::int64_t compact_order = 5;

// Packs the matrices, lets work(packed array, info) change them, and unpacks them.
template <class T, class Work>
std::vector<matrix<T>> in_compact_form(std::int32_t layout, std::vector<matrix<T>> matrices,
                                       const Work& work) {
  // The library chooses the format, and the same one has to go to packing, work and unpacking.
  const std::int32_t format = ozr_blas_get_format_compact();
  const auto count = static_cast<std::int64_t>(matrices.size());
  std::vector<T*> data;
  for (matrix<T>& a : matrices) {
    // Transposed here, a matrix read by rows is the one that the caller gave. The pointer is taken
    // afterwards, since the assignment may move the elements.
    if (layout == 101) a = op('T', a);
    data.push_back(a.data());
  }
  // Room for 64 matrices more than given, as the last pack may be filled just partly and still
  // takes its whole place.
  std::vector<T> packed(compact_order * compact_order * (count + 64));
  const std::int64_t ld = matrices[0].ld, n = compact_order;
  entries<T>::gepack(layout, n, n, data.data(), ld, packed.data(), n, format, count);
  std::int64_t info = -1;
  work(packed.data(), format, count, &info);
  EXPECT_EQ(info, 0);
  // The results replace the inputs in the same arrays; a layout by rows is then undone by a second
  // transposition.
  entries<T>::geunpack(layout, n, n, data.data(), ld, packed.data(), n, format, count);
  for (matrix<T>& a : matrices)
    if (layout == 101) a = op('T', a);
  return matrices;
}

TYPED_TEST(WithoutPivots, CompactFormsFactorAndInvertEveryMatrix) {
  using T = TypeParam;
  constexpr std::int64_t n = compact_order;
  constexpr std::int32_t by_rows = 101, by_columns = 102, upper = 121, lower = 122;
  std::vector<matrix<T>> general, definite;
  // Eleven is odd, so packs of 2, 4, 8 or 16 leave the last one incomplete.
  for (unsigned seed = 0; seed < 11; ++seed) {
    general.push_back(dominant_matrix<T>(n, n, seed));
    definite.push_back(matrix<T>(n, n));
    // A^H A is Hermitian and positive definite for a regular A, as potrf needs it.
    add_product(T(1), op('C', general.back()), general.back(), T(0), definite.back());
  }
  matrix<T> identity(n, n), product(n, n);
  identity.for_each([](auto i, auto j, T& element) { element = T(i == j); });

  for (const std::int32_t layout : {by_rows, by_columns}) {
    const auto factors =
        in_compact_form(layout, general, [&](T* a, std::int32_t format, std::int64_t nm, auto* info) {
          entries<T>::getrfnp_compact(layout, n, n, a, n, info, format, nm);
        });
    // Inversion starts from the factors of the step before, which were unpacked and are packed
    // again.
    const auto inverses =
        in_compact_form(layout, factors, [&](T* a, std::int32_t format, std::int64_t nm, auto* info) {
          T work[n];
          entries<T>::getrinp_compact(layout, n, a, n, work, n, info, format, nm);
        });
    for (std::size_t i = 0; i < general.size(); ++i) {
      EXPECT_TRUE(close(product_of_factors(factors[i], n).values, general[i].values, tolerance<T>(n, 10)));
      add_product(T(1), general[i], inverses[i], T(0), product);
      EXPECT_TRUE(close(product.values, identity.values, tolerance<T>(n, 10)));
    }
    // Both triangles are tried in both layouts, since a mix-up of rows and columns would also swap
    // the triangles.
    for (const std::int32_t uplo : {upper, lower}) {
      auto roots =
          in_compact_form(layout, definite, [&](T* a, std::int32_t format, std::int64_t nm, auto* info) {
            entries<T>::potrf_compact(layout, uplo, n, a, n, info, format, nm);
          });
      for (std::size_t i = 0; i < roots.size(); ++i) {
        roots[i].for_each([&](auto row, auto column, T& element) {
          // The other triangle isn't part of the root and must not enter the product. For upper,
          // row 3 of column 1 is cleared and row 1 of column 3 stays.
          if (row != column && (row < column) != (uplo == upper)) element = T(0);
        });
        const matrix<T> other = op('C', roots[i]);
        // Upper roots satisfy R^H R = A and lower ones L L^H = A, so the conjugate transpose
        // changes sides.
        add_product(T(1), uplo == upper ? other : roots[i], uplo == upper ? roots[i] : other, T(0), product);
        EXPECT_TRUE(close(product.values, definite[i].values, tolerance<T>(n, 200)));
      }
    }
  }
}

TYPED_TEST(WithoutPivots, CompactFormsHaveQr) {
  using T = TypeParam;
  constexpr std::int64_t n = compact_order;
  std::vector<matrix<T>> originals;
  for (unsigned seed = 0; seed < 11; ++seed) originals.push_back(random_matrix<T>(n, n, seed));
  originals[3].for_each([](auto i, auto j, T& element) { element = T(i == j); });  // nothing to do
  // The squares of some of them vanish or overflow.
  const auto size = [](std::size_t i) {
    // A power of two changes no digits. For double the exponents are -768, 0 and 768 in turn, and
    // the squares, 2^-1536 and 2^1536, lie beyond the range of the type.
    return std::ldexp(ozr::real_of<T>(1),
                      (int(i % 3) - 1) * std::numeric_limits<ozr::real_of<T>>::max_exponent * 3 / 4);
  };
  std::vector<matrix<T>> given = originals;
  for (std::size_t i = 0; i < given.size(); ++i)
    given[i].for_each([&](auto, auto, T& element) { element *= size(i); });
  for (const std::int32_t layout : {101, 102}) {
    // The scalars of the reflections, n for each matrix, beside the factors that in_compact_form
    // returns.
    std::vector<std::vector<T>> scalars(originals.size(), std::vector<T>(n));
    auto factors =
        in_compact_form(layout, given, [&](T* a, std::int32_t format, std::int64_t nm, auto* info) {
          // tau is packed like the matrices and needs the same spare room for the last pack.
          std::vector<T> tau(n * (nm + 64));
          std::vector<T*> unpacked;
          for (std::vector<T>& of_one : scalars) unpacked.push_back(of_one.data());
          T work{};
          entries<T>::geqrf_compact(layout, n, n, a, n, tau.data(), &work, 1, info, format, nm);
          // Within a pack the scalars lie like a matrix of n by 1 stored by columns, so 102 is
          // right here for both layouts.
          entries<T>::geunpack(102, n, 1, unpacked.data(), n, tau.data(), n, format, nm);
        });
    for (std::size_t i = 0; i < originals.size(); ++i) {
      // Scaling the matrix scales R but not the reflections, so the division is limited to the
      // diagonal and above. The result can then be held against the matrix before scaling.
      factors[i].for_each([&](auto row, auto column, T& element) { element /= row <= column ? size(i) : 1; });
      expect_qr(originals[i], factors[i], scalars[i]);
    }
  }
}

TYPED_TEST(WithoutPivots, TridiagonalSolvesUndoTheProduct) {
  using T = TypeParam;
  constexpr std::int64_t n = 6;
  // dttrsb gets factors, not the matrix: dl lies below the unit diagonal of L, d and du form U.
  matrix<T> l(n, n), u(n, n), lu(n, n);
  const std::vector<T> dl = whole_numbers<T>(n, 1), du = whole_numbers<T>(n, 2);
  std::vector<T> d(n);
  for (std::int64_t i = 0; i < n; ++i) {
    l(i, i) = T(1);
    // The inverse of 2 is 0.5 and that of 1 + i is 0.5 - 0.5i, both exact in binary.
    u(i, i) = d[i] = make<T>(i % 2 ? 2 : 1, i % 2 ? 0 : 1);  // with an exact inverse
    if (i > 0) l(i, i - 1) = dl[i - 1];
    if (i > 0) u(i - 1, i) = du[i - 1];
  }
  add_product(T(1), l, u, T(0), lu);
  const matrix<T> x = whole_matrix<T>(n, 3, 3);
  for (const char trans : {'N', 't', 'C'}) {
    matrix<T> b(n, 3);
    // The right side is made from a known x, so the solve has to bring x back. The small t shows
    // that the case of the option doesn't matter.
    add_product(T(1), op(trans, lu), x, T(0), b);
    std::int64_t info = -1;
    call(entries<T>::dttrsb, trans, n, 3, dl.data(), d.data(), du.data(), b.data(), b.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(close(b.values, x.values, tolerance<T>(n, 1000)));
  }
}

// A call, and the argument that is invalid in it.
struct bad_call {
  const char* routine;
  std::int64_t position;
  void (*run)(std::int64_t* info);
};

// Null arrays do for calls that must end at the check of their arguments, before an element is
// read.
double* const nothing = nullptr;
std::int64_t* const no_pivots = nullptr;

TEST(Forwarded, InvalidArgumentsAreReportedByNameAndPosition) {
  // Where several arguments are invalid, the first one counts: 'X' comes before n = -1. The
  // leading dimension of dgbtrf must be at least 2 * 2 + 1 + 1 = 6, so 5 is refused, and in dpptrs
  // 0 is refused even for order 0.
  const bad_call calls[] = {
      {"DDTTRSB", 1,
       [](auto* info) { call(ozr_lapack_ddttrsb, 'X', -1, 1, nothing, nothing, nothing, nothing, 1, info); }},
      {"DDTTRSB", 8,
       [](auto* info) { call(ozr_lapack_ddttrsb, 'n', 5, 1, nothing, nothing, nothing, nothing, 4, info); }},
      {"DGBTRF", 6, [](auto* info) { call(ozr_lapack_dgbtrf, 5, 5, 2, 1, nothing, 5, no_pivots, info); }},
      {"DPPTRF", 1, [](auto* info) { call(ozr_lapack_dpptrf, 'X', 5, nothing, info); }},
      {"DSPTRD", 1,
       [](auto* info) { call(ozr_lapack_dsptrd, 'X', -1, nothing, nothing, nothing, nothing, info); }},
      {"DLAED0", 2,
       [](auto* info) {
         call(ozr_lapack_dlaed0, 1, 4, 5, nothing, nothing, nothing, 5, nothing, 5, nothing, no_pivots, info);
       }},
      {"DPPTRS", 6, [](auto* info) { call(ozr_lapack_dpptrs, 'L', 0, 1, nothing, nothing, 0, info); }},
      {"DSPTRF", 1, [](auto* info) { call(ozr_lapack_dsptrf, 'X', 100, nothing, no_pivots, info); }},
      {"DLAMTSQR", 3,
       [](auto* info) {
         call(ozr_lapack_dlamtsqr, 'R', 'N', 2, 4, 3, 4, 1, nothing, 4, nothing, 1, nothing, 1, nothing, 9,
              info);
       }},
  };
  for (const bad_call& c : calls) {
    // Made anew for each call, so the name found in the text comes from this call and not from an
    // earlier one.
    const ozr_core::captured_output output;
    std::int64_t info = 7;
    c.run(&info);
    EXPECT_EQ(info, -c.position) << c.routine;
    EXPECT_NE(output.text().find(c.routine), std::string::npos) << output.text();
  }
}

// The third place of two. The driver transformed as many vectors as `found` said before.
TEST(Forwarded, RefusedPlacesHaveNoVectors) {
  using T = std::complex<double>;
  const ozr_core::captured_output output;
  // B is 4 times the unit matrix, so its root is 2. Transforming the one vector announced by found
  // = 1 would turn its 8 into 4.
  T a[] = {1, 0, 1}, b[] = {4, 0, 4}, vector[] = {8, 8}, work[4];
  double value, real_work[14];
  std::int64_t found = 1, integers[10], failure, info = 7;
  call(ozr_lapack_zhpgvx, 1, 'V', 'I', 'U', 2, a, b, 0, 0, 3, 2, 0, &found, &value, vector, 2, work,
       real_work, integers, &failure, &info);
  EXPECT_LT(info, 0);
  EXPECT_EQ(vector[0], 8.);
}

// The same matrix in ordinary and in packed storage; both reductions keep its trace and its norm.
TEST(Forwarded, TridiagonalReductionsKeepTraceAndNorm) {
  constexpr std::int64_t n = 40;
  using T = std::complex<double>;
  matrix<T> a = random_matrix<T>(n, n, 1);
  std::vector<T> packed, tau(n), work(1);
  double trace = 0, square = 0;
  for (std::int64_t j = 0; j < n; ++j) {
    // A Hermitian matrix has a real diagonal. It is made so before the packed copy is taken, which
    // holds the upper triangle column by column.
    a(j, j) = std::real(a(j, j));
    trace += std::real(a(j, j));
    for (std::int64_t i = 0; i <= j; ++i) {
      packed.push_back(a(i, j));
      // Elements above the diagonal count twice, as their mirror images aren't visited.
      square += (i < j ? 2 : 1) * std::norm(a(i, j));
    }
  }
  std::vector<double> d(n), e(n - 1);
  std::int64_t info = -1;
  // Reads d and e, which both reductions overwrite, so it has to run after each of them. The
  // squares of e count twice, for both sides of the diagonal.
  const auto expect_kept = [&] {
    EXPECT_EQ(info, 0);
    double sum = 0, squares = 0;
    for (const double x : d) sum += x, squares += x * x;
    for (const double x : e) squares += 2 * x * x;
    EXPECT_NEAR(sum, trace, 1e-12 * n);
    EXPECT_NEAR(squares, square, 1e-12 * square);
  };
  // Used first with -1, when it leaves the matrix alone and reports the length, then with the
  // workspace of that length.
  const auto reduce = [&](std::int64_t length) {
    call(ozr_lapack_zhetrd, 'U', n, a.data(), a.ld, d.data(), e.data(), tau.data(), work.data(), length,
         &info);
  };
  reduce(-1);
  work.resize(static_cast<std::size_t>(std::real(work[0])));
  reduce(static_cast<std::int64_t>(work.size()));
  expect_kept();
  call(ozr_lapack_zhptrd, 'U', n, packed.data(), d.data(), e.data(), tau.data(), &info);
  expect_kept();
}

TEST(Forwarded, ProblemsWithoutWorkWriteOnlyInfo) {
  std::int64_t info = 7;
  // Order 0 with null arrays: success has to be reported without looking at them.
  call(ozr_lapack_ddttrsb, 'N', 0, 1, nothing, nothing, nothing, nothing, 0, &info);
  EXPECT_EQ(info, 0);
  info = 7;
  // A panel of one column does no work even for order 5, so the null matrix stays untouched.
  call(ozr_lapack_dlasyf, 'U', 5, 1, no_pivots, nothing, 5, no_pivots, nothing, 5, &info);
  EXPECT_EQ(info, 0);
  info = 7;
  ozr_complex8* const none = nullptr;
  call(ozr_lapack_clahef, 'U', 0, 2, no_pivots, none, 5, no_pivots, none, 5, &info);
  // For order 0 this routine doesn't write even info, and the 7 stays.
  EXPECT_EQ(info, 7);
}

TEST(Forwarded, RoutinesThatTheCoreLacksSaySo) {
  // The routine is called directly, with null for the arguments that neither option may read.
  const auto step = [](char option) {
    std::int64_t info = 7;
    ozr_lapack_zlahpf(&option, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &info);
    return info;
  };
  // Option 't' is answered with 1 although the routine itself is lacking. The output is captured
  // from the next line on, for 'U'.
  EXPECT_EQ(step('t'), 1);
  const ozr_core::captured_output output;
  EXPECT_EQ(step('U'), -1002);
  EXPECT_NE(output.text().find("zlahpf"), std::string::npos) << output.text();
}

TYPED_TEST(WithoutPivots, BandToBidiagonalChecksItsArgumentsBeforeTheCore) {
  using T = TypeParam;
  // The arguments in the order of the call, without the arrays, and last the info that is
  // expected.
  struct arguments {
    char vect;
    std::int64_t m, n, ncc, kl, ku, ldab, ldq, ldpt, ldc, lwork, info;
  };
  const ozr_core::captured_output output;
  T work{};
  // The pointer after vect isn't counted in the positions, so m is the second argument and lwork
  // the sixteenth. In the third row an invalid kl wins over the query with lwork = -1.
  for (const arguments& a : {arguments{'X', -1, 4, 0, 1, 2, 3, 1, 1, 1, 14, -1},
                             {'N', -1, 4, 0, 1, 2, 3, 1, 1, 1, 14, -2},
                             {'N', 3, 4, 0, -1, 2, 3, 1, 1, 1, -1, -5},
                             {'N', 3, 4, 0, 1, 2, 2, 1, 1, 1, 14, -8},
                             {'Q', 3, 4, 0, 1, 2, 3, 2, 1, 1, 14, -10},
                             {'p', 3, 4, 0, 1, 2, 3, 1, 3, 1, 14, -12},
                             {'N', 3, 4, 0, 1, 2, 3, 1, 1, 1, 13, -16},
                             {'N', 3, 4, 0, 1, 2, 3, 1, 1, 1, 14, -1002},  // this core lacks the routine
                             {'B', 0, 4, 0, 1, 2, 3, 1, 4, 1, -1, 0},
                             {'N', 3, 4, 0, 1, 2, 3, 1, 1, 1, -1, 0}}) {
    // Checked before each call, so none but the last row may write to work; the query for m = 0
    // doesn't either.
    EXPECT_EQ(work, T(0));
    T* const none = nullptr;
    std::int64_t info = 7;
    call(entries<T>::gbbrdm, a.vect, static_cast<void*>(nullptr), a.m, a.n, a.ncc, a.kl, a.ku, none, a.ldab,
         none, a.ldq, none, a.ldpt, none, a.ldc, &work, a.lwork, &info);
    EXPECT_EQ(info, a.info);
  }
  // The length reported by the last row, a query for a matrix that isn't empty.
  EXPECT_EQ(work, T(ozr::is_complex<T> ? 19 : 15));
  EXPECT_NE(output.text().find("GBBRDM"), std::string::npos) << output.text();
}

TEST(Forwarded, RoutinesWithoutMeaningSaySoToo) {
// Turns the list of names into elements of an initialiser; the comma after the last one is allowed
// there.
#define OZR_ENTRY(name) ozr_lapack_##name,
  for (void (*const routine)() : {OZR_WITHOUT_MEANING(OZR_ENTRY)}) {
    const ozr_core::captured_output output;
    routine();
    EXPECT_NE(output.text().find("lacks"), std::string::npos);
  }
  const std::int64_t sizes[] = {0, 1};
  // By reference, because the routine takes the address of the size. With 0 there is nothing to do
  // and nothing is printed; with 1 a message has to appear.
  for (const std::int64_t& size : sizes) {
    const ozr_core::captured_output output;
    ozr_lapack_dlasinc(nullptr, nullptr, sizes + 1, sizes + 1, sizes + 1, &size, nullptr, nullptr, nullptr,
                       nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(output.text().empty(), size == 0);
  }
}

}  // namespace
