// Updates of triangles whose inner dimension is shared among threads.
#include "src/blas/split_k.h"

#include <thread>

#include "tests/blas/entries.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;
using namespace ozr::blas;
using ozr::gemm_kernel_kind;
using ozr::transpose;
using ozr::triangle;

// Has a team compute an update through the kernel that the core would find in the thread records.
template <class T>
void run_on_team(const triangle_update<T>& update, int members) {
  // The members share this object by reference. It is declared before the threads, so they are
  // joined, at the end of the function, before it goes away.
  split_team<T> team{nullptr, T(0), update.routine, {}};
  std::vector<std::jthread> threads;
  for (int member = 0; member < members; ++member) {
    // The number is captured by value, since the loop goes on changing its variable while the
    // thread runs.
    threads.emplace_back([&, member] {
      // Each thread builds its own member and goes through the products in the same order as the
      // others. turn_to has to come before cooperate, which takes its operands from what own then
      // holds.
      split_member<T> own(update, member, members, team);
      for (int product = 0; product < update.product_count; ++product) {
        own.turn_to(update, product);
        own.thread.cooperate(own.op, own.a, own.b, own.c, own.thread, own.info);
      }
    });
  }
}

template <class T>
class SplitKOf : public testing::Test {};
TYPED_TEST_SUITE(SplitKOf, all_types);

// Compares each kind of update, on both triangles and for several sizes of the team, with sums
// computed by add_product. The update goes first through run_on_team while allocations are
// refused, then through share_inner_dimension with memory at hand.
TYPED_TEST(SplitKOf, EveryKindIsComputedWithMemoryAndWithout) {
  using T = TypeParam;
  constexpr std::int64_t n = 20, k = 50;
  const matrix<T> a = whole_matrix<T>(n, k, 1), b = whole_matrix<T>(n, k, 2);
  const T alpha = make<T>(2, 1), beta = 3;
  for (const auto kind : {gemm_kernel_kind::gemmt, gemm_kernel_kind::syrk, gemm_kernel_kind::herk,
                          gemm_kernel_kind::syr2k, gemm_kernel_kind::her2k}) {
    const bool hermitian = kind == gemm_kernel_kind::herk || kind == gemm_kernel_kind::her2k;
    const bool of_one_matrix = kind == gemm_kernel_kind::syrk || kind == gemm_kernel_kind::herk;
    const int products = kind == gemm_kernel_kind::syr2k || kind == gemm_kernel_kind::her2k ? 2 : 1;
    const transpose flipped = hermitian ? transpose::conjugate : transpose::yes;
    const matrix<T>& other = of_one_matrix ? a : b;
    // herk takes a real factor, so it gets 2 in place of alpha. In her2k the second product has
    // the conjugate factor: 2 + i for the first means 2 - i for the second, which keeps the sum
    // Hermitian.
    const T first = kind == gemm_kernel_kind::herk ? T(2) : alpha,
            second = hermitian ? ozr::conjugate(alpha) : alpha;

    for (const triangle uplo : {triangle::upper, triangle::lower}) {
      const matrix<T> old = whole_matrix<T>(n, n, 3);
      matrix<T> expected = old;
      // A Hermitian update takes the diagonal of C as real, so the imaginary parts of the old
      // values must not reach the expected ones.
      if (hermitian)
        expected.for_each([](auto i, auto j, T& element) {
          if (i == j) element = std::real(element);
        });
      add_product(first, a, op(ozr::letter(flipped)[0], other), beta, expected);
      // C was already scaled by beta in the first product, so the second is added with a factor of
      // 1.
      if (products == 2) add_product(second, b, op(ozr::letter(flipped)[0], a), T(1), expected);
      // add_product fills the whole square. The triangle that isn't named gets its old values
      // back, so the comparison also shows a write outside the named one.
      expected.for_each([&](auto i, auto j, T& element) {
        if (uplo == triangle::upper ? i > j : i < j) element = old(i, j);
      });

      for (const int members : {1, 2, 3, 8}) {
        SCOPED_TRACE(testing::Message()
                     << "kind " << static_cast<int>(kind) << ", " << members << " members");
        matrix<T> c = old;
        // Both products are filled in for every kind, but product_count says how many count: with
        // syrk and herk the second one is ignored.
        const triangle_update<T> update{
            kind,
            "ROUTINE",
            uplo,
            n,
            k,
            beta,
            c.data(),
            c.ld,
            products,
            {{{first, {transpose::no, a.data(), a.ld}, {flipped, other.data(), other.ld}},
              {second, {transpose::no, b.data(), b.ld}, {flipped, a.data(), a.ld}}}}};
        const ozr_core::captured_output warnings;
        for_each_refused_allocation([&] {
          // The update works in place and beta is 3, so a run that started from the result of the
          // last one would give other sums.
          c = old;
          run_on_team(update, members);
          EXPECT_TRUE(close(c.values, expected.values, 0));
        });
        // One member must get by without a warning, while a larger team must leave at least one
        // behind.
        EXPECT_EQ(warnings.text().empty(), members == 1);
        if (members == 1) continue;
        c = old;
        EXPECT_TRUE(share_inner_dimension(update, members));
        EXPECT_TRUE(close(c.values, expected.values, 0));
      }
    }
  }
}

TEST(SplitK, WithoutMemoryTheTriangleIsCutIntoBlocks) {
  constexpr std::int64_t n = 64, k = 17000;
  const matrix<double> a = whole_matrix<double>(n, k, 1);
  const ozr_core::tuned_answer kernel_version("kernel version", 2);
  const ozr_core::captured_output warnings;
  // Each call starts from a new matrix, so the lower triangle, which dsyrk leaves alone, is the
  // same in all results and the whole squares can be compared.
  const auto result_on = [&](int budget) {
    const budget_scope scope(budget);
    matrix<double> c(n, n);
    call(ozr_blas_dsyrk, 'U', 'N', n, k, 1.0, a.data(), a.ld, 0.0, c.data(), c.ld);
    return c.values;
  };
  // The reference is computed on one thread before any allocation is refused.
  const std::vector<double> expected = result_on(1);
  for_each_refused_allocation([&] { EXPECT_TRUE(close(result_on(8), expected, 0)); });
  // The warning has to name the routine that the caller used, not one further down.
  EXPECT_NE(warnings.text().find("DSYRK"), std::string::npos);
}

}  // namespace
