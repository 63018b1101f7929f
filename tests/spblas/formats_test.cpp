// Products and solves in all formats against a dense model, for every case that letters can name. All numbers
// are whole, so that sums come out the same in any order.
#include <gtest/gtest.h>

#include "tests/spblas/storages.h"

namespace {

using namespace ozr::test;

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
            check(how, trans, has_base && base == 'C');
            if (testing::Test::HasFailure()) return;
          }
        }
      }
    }
  }
}

// One column, and numbers of columns that kernels cut differently.
constexpr std::int64_t widths[] = {1, 7, 37};

template <class Storage, class T, class I>
void check_product(const letters& how, char trans, bool by_rows, I m, I k) {
  auto from = random_entries<T>(m, k, 1);
  if (how.type == 'H') make_diagonal_real(from);
  const Storage a(from, m, k, how);
  const auto size = blocks<Storage, I>;
  const matrix<T> op_a =
      op(trans == 'C' && !contains(Storage::conjugated, how.type) ? 'T' : trans, model(from, m, k, how));
  const T alpha = make<T>(2, 1);
  for (const T beta : {T(0), make<T>(3, -1)}) {
    for (const std::int64_t n : widths) {
      SCOPED_TRACE(testing::Message() << m << " by " << k << ", " << n << " columns, beta " << beta);
      const matrix<T> b = whole_matrix<T>(op_a.columns, n, 2);
      matrix<T> c = whole_matrix<T>(op_a.rows, n, 3);
      if (beta == T(0)) c = matrix<T>(op_a.rows, n, not_a_number<T>());
      dense<T> in(b, by_rows, 2), out(c, by_rows, 3), x(b, false, 0), y(c, false, 0);
      add_product(alpha, op_a, b, beta, c);
      apply(Storage::mm, a, std::tuple(trans, size(m), I(n), size(k)), alpha, how, in.data(), I(in.ld), beta,
            out.data(), I(out.ld));
      ASSERT_TRUE(close(out.values, dense<T>(c, by_rows, 3).values, 0));
      if (n > 1) continue;
      apply(Storage::mv, a, std::tuple(trans, size(m), size(k)), alpha, how, x.data(), beta, y.data());
      ASSERT_TRUE(close(y.values, dense<T>(c, false, 0).values, 0)) << "with a vector";
    }
  }
}

template <template <class, class> class Storage>
void check_products() {
  for_all_kinds([]<class T, class I>() {
    using storage = Storage<T, I>;
    for_each_case(storage::types, storage::has_base, [](const letters& how, char trans, bool by_rows) {
      check_product<storage, T, I>(how, trans, by_rows, 12, 12);
      if (contains("SHA", how.type)) return;
      check_product<storage, T, I>(how, trans, by_rows, 6, 12);
      check_product<storage, T, I>(how, trans, by_rows, 12, 6);
    });
  });
}

TEST(Products, OfCsr) { check_products<csr>(); }
TEST(Products, OfCsc) { check_products<csc>(); }
TEST(Products, OfCoo) { check_products<coo>(); }
TEST(Products, OfDia) { check_products<dia>(); }
TEST(Products, OfBsr) { check_products<bsr>(); }
TEST(Products, OfSkyline) { check_products<skyline>(); }

// A solve undoes the product.
template <template <class, class> class Storage>
void check_solves() {
  for_all_kinds([]<class T, class I>() {
    using storage = Storage<T, I>;
    for_each_case("TD", storage::has_base, [](const letters& how, char trans, bool by_rows) {
      const I m = 12;
      const auto from = random_entries<T>(m, m, 4, true);
      const storage a(from, m, m, how);
      const auto size = blocks<storage, I>;
      const bool conjugates = contains(storage::solve_conjugated, how.type);
      const matrix<T> op_a = op(trans == 'C' && !conjugates ? 'T' : trans, model(from, m, m, how));
      const T alpha = make<T>(2, 1);
      for (const std::int64_t n : widths) {
        SCOPED_TRACE(testing::Message() << n << " columns");
        const matrix<T> solution = whole_matrix<T>(m, n, 5);
        matrix<T> b(m, n), scaled = solution;
        add_product(T(1), op_a, solution, T(0), b);
        scaled.for_each([&](auto, auto, T& value) { value *= alpha; });
        const auto expected = [&](bool by_rows, std::int64_t gap) {
          return dense<T>(scaled, by_rows, gap).values;
        };

        dense<T> in(b, by_rows, 2), out(m, n, by_rows, 3);
        apply(storage::sm, a, std::tuple(trans, size(m), I(n)), alpha, how, in.data(), I(in.ld), out.data(),
              I(out.ld));
        ASSERT_TRUE(close(out.values, expected(by_rows, 3), 0));
        apply(storage::sm, a, std::tuple(trans, size(m), I(n)), alpha, how, in.data(), I(in.ld), in.data(),
              I(in.ld));
        ASSERT_TRUE(close(in.values, expected(by_rows, 2), 0)) << "in place";
        if (n > 1) continue;
        dense<T> x(b, false, 0), y(m, 1, false, 0);
        apply(storage::sv, a, std::tuple(trans, size(m)), alpha, how, x.data(), y.data());
        ASSERT_TRUE(close(y.values, expected(false, 0), 0)) << "with a vector";
        apply(storage::sv, a, std::tuple(trans, size(m)), alpha, how, x.data(), x.data());
        ASSERT_TRUE(close(x.values, expected(false, 0), 0)) << "with a vector in place";
      }
    });
  });
}

TEST(Solves, WithCsr) { check_solves<csr>(); }
TEST(Solves, WithCsc) { check_solves<csc>(); }
TEST(Solves, WithCoo) { check_solves<coo>(); }
TEST(Solves, WithDia) { check_solves<dia>(); }
TEST(Solves, WithBsr) { check_solves<bsr>(); }
TEST(Solves, WithSkyline) { check_solves<skyline>(); }

}  // namespace
