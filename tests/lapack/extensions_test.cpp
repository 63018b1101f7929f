// What the routines beyond the reference BLAS and LAPACK answer at the edges: operands without meaning,
// queries and invalid arguments.
#include <bit>

#include "tests/lapack/entries.h"

// Calls compact, mixed and tall-matrix routines with operands that mustn't be read, with workspace
// queries and with invalid arguments, once for each element type. The routines come from
// extensions<T> and entries<T>. Each answer, be it a matrix, a length or an info, goes as a row
// into one table, and a single loop at the end compares the rows with what was expected, so a
// wrong answer doesn't keep the later calls from running.
template <class T>
struct extensions;
// gelq is declared here in its Fortran form, with each argument passed by address, while the
// compact routines are used under names declared elsewhere.
#define OZR_EXTENSIONS(p, T)                                                                                \
  extern "C" void ozr_lapack_##p##gelq(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,  \
                                       const int64_t* tsize, T* work, const int64_t* lwork, int64_t* info); \
  template <>                                                                                               \
  struct extensions<T> {                                                                                    \
    static constexpr auto gelq = ozr_lapack_##p##gelq;                                                      \
    static constexpr auto gemm_compact = ozr_blas_##p##gemm_compact;                                        \
    static constexpr auto trsm_compact = ozr_blas_##p##trsm_compact;                                        \
  };
OZR_FOR_ALL_TYPES(OZR_EXTENSIONS)

namespace {

using namespace ozr::test;

template <class T>
class Extensions : public testing::Test {};
TYPED_TEST_SUITE(Extensions, all_types);

// The order of the fields matters: rows are written as plain lists, and the loop at the end
// unpacks them by position. Rows that give no tolerance get 0.
template <class T>
struct expectation {
  const char* what;
  std::vector<T> found, expected;
  double tolerance = 0;
};

// Brings an info or a length into the element type, so that it fits the same table as the
// matrices.
template <class T>
T number(std::int64_t value) {
  return T(static_cast<ozr::real_of<T>>(value));
}

TYPED_TEST(Extensions, AnswerAtTheEdges) {
  using T = TypeParam;
  using R = ozr::real_of<T>;
  using E = extensions<T>;
  constexpr std::int64_t n = 3, count = 2;
  constexpr std::int32_t single = 200, by_columns = 102, plain = 111, upper = 121, stored = 131, left = 141;
  const T zero = 0, two = 2;
  const std::vector<T> ones(n * n * count, T(1)), twos(n * n * count, two), zeros(n * n * count),
      nans(n * n * count, not_a_number<T>());
  std::vector<expectation<T>> table;

  std::vector<T> c = ones, x = nans;
  // NaN times 0 is NaN, so a product that read its operands would show it. With alpha 0 just beta
  // counts, and 2 * 1 = 2 is left everywhere.
  E::gemm_compact(by_columns, plain, plain, n, n, n, scalar(zero), nans.data(), n, nans.data(), n,
                  scalar(two), c.data(), n, single, count);
  table.push_back({"gemm_compact, alpha 0", c, twos});
  // Here the right side itself is NaN, and alpha 0 must replace it by zeros without a solve.
  E::trsm_compact(by_columns, left, upper, plain, stored, n, n, scalar(zero), nans.data(), n, x.data(), n,
                  single, count);
  table.push_back({"trsm_compact, alpha 0", x, zeros});
  if constexpr (ozr::is_complex<T>) {
    // Picks the routine by the size of the real type, as the real operand has to match the
    // precision of the complex one.
    const auto mixed = [] {
      if constexpr (sizeof(R) == 4)
        return ozr_blas_scgemm;
      else
        return ozr_blas_dzgemm;
    }();
    const std::vector<R> real_nans(n * n, not_a_number<R>());
    c = ones;
    // c is now one matrix of 3 by 6, the same 18 elements that were two matrices of 3 by 3 before.
    call(mixed, 'N', 'N', n, n * count, n, zero, real_nans.data(), n, nans.data(), n, two, c.data(), n);
    table.push_back({"product of a real and a complex matrix, alpha 0", c, twos});
  } else if constexpr (sizeof(T) == 4) {
    // 0x7fc0 is a NaN in bf16: the upper half of the float 0x7fc00000.
    const std::vector<ozr_bf16> short_nans(n * n * count, 0x7fc0);
    c = ones;
    call(ozr_blas_gemm_bf16bf16f32, 'N', 'N', n, n * count, n, zero, short_nans.data(), n, short_nans.data(),
         n, two, c.data(), n);
    table.push_back({"gemm_bf16bf16f32, alpha 0", c, twos});
  }

  std::int64_t info = 0;
  // Reads info at the moment it is called, so it has to follow its routine before the next one
  // runs.
  const auto answer = [&](const char* what, std::int64_t expected) {
    table.push_back({what, {number<T>(info)}, {number<T>(expected)}});
  };
  T work[100] = {};
  std::vector<T> a = twos;
  // A query succeeds, reports length 1 and leaves the matrices as they were.
  entries<T>::getrinp_compact(by_columns, n, a.data(), n, work, -1, &info, single, count);
  answer("getrinp_compact, query", 0);
  table.push_back({"getrinp_compact, length of work", {work[0]}, {T(1)}});
  table.push_back({"getrinp_compact, matrices after a query", a, twos});
  // A negative info gives the place of the bad argument, counted from the layout as the first: m
  // is the second.
  entries<T>::getrfnp_compact(by_columns, -1, n, a.data(), n, &info, single, count);
  answer("getrfnp_compact, m = -1", -2);
  // Stored by rows, n + 1 = 4 columns don't fit a leading dimension of 3, which is the fifth
  // argument.
  entries<T>::getrfnp_compact(101, n, n + 1, a.data(), n, &info, single, count);
  answer("getrfnp_compact, rows that overlap", -5);
  entries<T>::geqrf_compact(by_columns, n, -1, a.data(), n, work, work, 1, &info, single, count);
  answer("geqrf_compact, n = -1", -3);
  entries<T>::getrinp_compact(0, n, a.data(), n, work, 1, &info, single, count);
  answer("getrinp_compact, unknown layout", -1);
  entries<T>::potrf_compact(by_columns, 0, n, a.data(), n, &info, single, count);
  answer("potrf_compact, unknown triangle", -2);
  // getsqr has no layout argument, so the leading dimension is the fourth; 3 is too few for 4
  // rows.
  call(entries<T>::getsqr, n + 1, n, a.data(), n, work, 100, work, 0, &info);
  answer("getsqr, columns that overlap", -4);

  // A column of ones has the length sqrt(m), however many steps lead there.
  constexpr std::int64_t rows = 300000;
  // A query may fill the first five elements of t, hence its size at the start.
  std::vector<T> column(rows, T(1)), t(5);
  // The first pass asks for the size of t, which arrives in t[0]; the second factors the column
  // with a t of that size.
  for (const std::int64_t length : {-1, 0}) {
    call(entries<T>::getsqr, rows, 1, column.data(), rows, t.data(), length == -1 ? -1 : std::ssize(t), work,
         length, &info);
    t.resize(static_cast<std::size_t>(std::real(t[0])));
  }
  const R norm = std::sqrt(R(rows));
  // The first element of the factor is the length up to its sign, about 547.7 here, so its
  // absolute value is compared.
  table.push_back({"getsqr, length of a column",
                   {std::abs(column[0])},
                   {norm},
                   10 * norm * std::numeric_limits<R>::epsilon()});

  // More rows than columns: gelq needs an element of work for each.
  const std::int64_t tall = 39;
  column.assign(tall, two);
  call(E::gelq, tall, 1, column.data(), tall, t.data(), -1, work, -1, &info);
  table.push_back({"gelq, length of work", {work[0]}, {number<T>(tall)}});
  t.resize(static_cast<std::size_t>(std::real(t[0])));
  call(E::gelq, tall, 1, column.data(), tall, t.data(), std::ssize(t), work, tall, &info);
  answer("gelq", 0);
  // With a single column there is nothing to reflect, so the factor is the column itself.
  table.push_back({"gelq, factor", column, std::vector<T>(tall, two)});
  for (const auto& [what, found, expected, tolerance] : table)
    EXPECT_TRUE(close(found, expected, tolerance)) << what;
}

}  // namespace
