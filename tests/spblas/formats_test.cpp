// Products and solves in all formats against a dense model, for every case that letters can name. All numbers
// are whole, so that sums come out the same in any order.
#include <gtest/gtest.h>

#include "tests/spblas/storages.h"

namespace {

using namespace ozr::test;

// Runs products and solves through the combinations of letters, element types, integer types and
// storage formats. The letters come from for_each_case, while format_of wraps the routines of one
// storage in plain function pointers, so that the checks need not know the format. A product is
// compared with the product of the dense model. A solve gets a right-hand side made from a known
// solution and has to return that solution times alpha.
bool contains(std::string_view types, char type) { return types.find(type) != std::string_view::npos; }

// Calls check(case, operation, whether dense operands are stored by rows).
template <class Check>
void for_each_case(std::string_view types, bool has_base, const Check& check) {
  for (const char type : types) {
    for (const char triangle : {'L', 'U'}) {
      for (const char diagonal : {'N', 'U'}) {
        for (const char base : {'F', 'C'}) {
          for (const char trans : {'N', 'T', 'C'}) {
            const letters how{type, triangle, diagonal, base};
            SCOPED_TRACE(testing::Message()
                         << type << triangle << diagonal << base << ", operation " << trans);
            // The base letter also picks the layout: with C the dense operands lie by rows, but
            // only in formats that have a base.
            check(how, trans, has_base && base == 'C');
            // A failed ASSERT leaves only the function it stands in, so this line is what ends the
            // loops. It asks about the whole test, so after a failure the remaining kinds stop
            // after one case each.
            if (testing::Test::HasFailure()) return;
          }
        }
      }
    }
  }
}

// One column, and numbers of columns that kernels cut differently.
constexpr std::int64_t widths[] = {1, 7, 37};

// A format as the checks see it, for one element type and one integer: only this much is compiled for each.
template <class T>
struct format {
  // The last two list the type letters for which operation C conjugates, in products and in
  // solves. For other types C is expected to act as T.
  std::string_view types, conjugated, solve_conjugated;
  bool has_base;

  // Calls mm and sm, or the routines for a vector.
  void (*multiply)(const entries<T>& from, std::int64_t m, std::int64_t k, const letters& how, char trans,
                   T alpha, dense<T>& in, T beta, dense<T>& out, bool as_vector);
  void (*solve)(const entries<T>& from, std::int64_t m, const letters& how, char trans, T alpha, dense<T>& in,
                dense<T>& out, bool as_vector);
};

// The lambdas capture nothing, so they convert to the function pointers of format, and the whole
// can be a constant.
template <class Storage, class T, class I>
constexpr format<T> format_of = {
    Storage::types,
    Storage::conjugated,
    Storage::solve_conjugated,
    Storage::has_base,
    [](const entries<T>& from, std::int64_t m, std::int64_t k, const letters& how, char trans, T alpha,
       dense<T>& in, T beta, dense<T>& out, bool as_vector) {
      const Storage a(from, m, k, how);
      // Sizes are passed in units of Storage::size, so m and k have to be multiples of it: with a
      // size of 2, 12 becomes 6.
      const I rows = m / Storage::size, columns = k / Storage::size;
      if (as_vector)
        apply(Storage::mv, a, std::tuple(trans, rows, columns), alpha, how, in.data(), beta, out.data());
      else
        apply(Storage::mm, a, std::tuple(trans, rows, I(in.columns), columns), alpha, how, in.data(),
              I(in.ld), beta, out.data(), I(out.ld));
    },
    [](const entries<T>& from, std::int64_t m, const letters& how, char trans, T alpha, dense<T>& in,
       dense<T>& out, bool as_vector) {
      const Storage a(from, m, m, how);
      const I rows = m / Storage::size;
      if (as_vector)
        apply(Storage::sv, a, std::tuple(trans, rows), alpha, how, in.data(), out.data());
      else
        apply(Storage::sm, a, std::tuple(trans, rows, I(in.columns)), alpha, how, in.data(), I(in.ld),
              out.data(), I(out.ld));
    }};

template <class T>
void check_product(const format<T>& tested, const letters& how, char trans, bool by_rows, std::int64_t m,
                   std::int64_t k) {
  auto from = random_entries<T>(m, k, 1);
  // A Hermitian matrix has a real diagonal. The entries are changed before both the model and the
  // storage are built from them.
  if (how.type == 'H') make_diagonal_real(from);
  const matrix<T> op_a =
      op(trans == 'C' && !contains(tested.conjugated, how.type) ? 'T' : trans, model(from, m, k, how));
  const T alpha = make<T>(2, 1);
  for (const T beta : {T(0), make<T>(3, -1)}) {
    for (const std::int64_t n : widths) {
      SCOPED_TRACE(testing::Message() << m << " by " << k << ", " << n << " columns, beta " << beta);
      const matrix<T> b = whole_matrix<T>(op_a.columns, n, 2);
      matrix<T> c = whole_matrix<T>(op_a.rows, n, 3);
      // With beta 0 the old output must not be read, not even to multiply it: 0 * NaN is NaN and
      // would show in the result.
      if (beta == T(0)) c = matrix<T>(op_a.rows, n, not_a_number<T>());
      // The copies of c have to be made before add_product overwrites it with the expected result.
      // The two gaps differ, so that mixed-up leading dimensions show.
      dense<T> in(b, by_rows, 2), out(c, by_rows, 3), x(b, false, 0), y(c, false, 0);
      add_product(alpha, op_a, b, beta, c);
      tested.multiply(from, m, k, how, trans, alpha, in, beta, out, false);
      ASSERT_TRUE(close(out.values, dense<T>(c, by_rows, 3).values, 0));
      if (n > 1) continue;
      tested.multiply(from, m, k, how, trans, alpha, x, beta, y, true);
      ASSERT_TRUE(close(y.values, dense<T>(c, false, 0).values, 0)) << "with a vector";
    }
  }
}

template <class T>
void check_products(const format<T>& tested) {
  for_each_case(tested.types, tested.has_base, [&](const letters& how, char trans, bool by_rows) {
    check_product(tested, how, trans, by_rows, 12, 12);
    // Types S, H and A are tried with square matrices only, the others with a wide and a tall one
    // too. The return ends this case, not the loop.
    if (contains("SHA", how.type)) return;
    check_product(tested, how, trans, by_rows, 6, 12);
    check_product(tested, how, trans, by_rows, 12, 6);
  });
}

// A solve undoes the product.
template <class T>
void check_solves(const format<T>& tested) {
  for_each_case("TD", tested.has_base, [&](const letters& how, char trans, bool by_rows) {
    constexpr std::int64_t m = 12;
    const auto from = random_entries<T>(m, m, 4, true);
    const bool conjugates = contains(tested.solve_conjugated, how.type);
    const matrix<T> op_a = op(trans == 'C' && !conjugates ? 'T' : trans, model(from, m, m, how));
    const T alpha = make<T>(2, 1);
    for (const std::int64_t n : widths) {
      SCOPED_TRACE(testing::Message() << n << " columns");
      const matrix<T> solution = whole_matrix<T>(m, n, 5);
      matrix<T> b(m, n), scaled = solution;
      // Since b is op(A) times the known solution, a solve with alpha has to give alpha times that
      // solution.
      add_product(T(1), op_a, solution, T(0), b);
      scaled.for_each([&](auto, auto, T& value) { value *= alpha; });
      for (const bool as_vector : {false, true}) {
        if (as_vector && n > 1) continue;
        SCOPED_TRACE(as_vector ? "with a vector" : "with a matrix");
        const bool in_rows = by_rows && !as_vector;
        const std::int64_t in_gap = as_vector ? 0 : 2, out_gap = as_vector ? 0 : 3;
        dense<T> in(b, in_rows, in_gap), out(m, n, in_rows, out_gap);
        tested.solve(from, m, how, trans, alpha, in, out, as_vector);
        ASSERT_TRUE(close(out.values, dense<T>(scaled, in_rows, out_gap).values, 0));
        // Has to follow the solve above, because it replaces the right-hand side with the result.
        // The expected values therefore use the gap of the input.
        tested.solve(from, m, how, trans, alpha, in, in, as_vector);
        ASSERT_TRUE(close(in.values, dense<T>(scaled, in_rows, in_gap).values, 0)) << "in place";
      }
    }
  });
}

// Its argument is a template, where the overload above takes an element type; that tells the two
// apart.
template <template <class, class> class Storage>
void check_products() {
  for_all_kinds([]<class T, class I>() { check_products(format_of<Storage<T, I>, T, I>); });
}
template <template <class, class> class Storage>
void check_solves() {
  for_all_kinds([]<class T, class I>() { check_solves(format_of<Storage<T, I>, T, I>); });
}

// With a test for each format, a failure in one does not cut short the loops of another.
TEST(Products, OfCsr) { check_products<csr>(); }
TEST(Products, OfCsc) { check_products<csc>(); }
TEST(Products, OfCoo) { check_products<coo>(); }
TEST(Products, OfDia) { check_products<dia>(); }
TEST(Products, OfBsr) { check_products<bsr>(); }
TEST(Products, OfSkyline) { check_products<skyline>(); }

TEST(Solves, WithCsr) { check_solves<csr>(); }
TEST(Solves, WithCsc) { check_solves<csc>(); }
TEST(Solves, WithCoo) { check_solves<coo>(); }
TEST(Solves, WithDia) { check_solves<dia>(); }
TEST(Solves, WithBsr) { check_solves<bsr>(); }
TEST(Solves, WithSkyline) { check_solves<skyline>(); }

}  // namespace
