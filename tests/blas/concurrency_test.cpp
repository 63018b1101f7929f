/*
 * Works out five products for each of eight seeds in turn, then has eight threads redo them 20
 * times at once under different thread counts. The comparison is exact, so results may depend
 * neither on the other callers nor on how the work is cut.
 */
#include <memory>
#include <thread>

#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;

// Large enough to be shared among threads: the results of one caller's products.
std::vector<std::vector<double>> products(unsigned seed) {
  constexpr std::int64_t n = 150, k = 250;
  const auto a = whole_numbers<double>(n * k, seed), b = whole_numbers<double>(n * k, seed + 1);
  std::vector<std::vector<double>> results(5, std::vector<double>(n * n));
  auto result = results.begin();
  call(ozr_blas_dgemm, 'N', 'T', n, n, k, 1.0, a.data(), n, b.data(), n, 0.0, result++->data(), n);
  call(ozr_blas_dsyrk, 'U', 'N', n, k, 1.0, a.data(), n, 0.0, result++->data(), n);
  call(ozr_blas_dsyr2k, 'L', 'N', n, k, 1.0, a.data(), n, b.data(), n, 0.0, result++->data(), n);
  call(ozr_blas_dsymm, 'L', 'U', n, n, 1.0, a.data(), n, b.data(), n, 0.0, result++->data(), n);
  // The three calls must be given the same sizes, as the buffer is measured and filled for them.
  // alpha goes in when A is packed; the compute call takes none.
  const std::unique_ptr<char[]> packed(new char[call(ozr_blas_dgemm_pack_get_size, 'A', n, n, k)]);
  call(ozr_blas_dgemm_pack, 'A', 'N', n, n, k, 1.0, a.data(), n, packed.get());
  call(ozr_blas_dgemm_compute, 'P', 'T', n, n, k, packed.get(), n, b.data(), n, 0.0, result++->data(), n);
  return results;
}

TEST(Concurrency, CallersAtTheSameTimeGetWhatEachGetsAlone) {
  constexpr int callers = 8;
  std::vector<std::vector<std::vector<double>>> expected;
  for (int caller = 0; caller < callers; ++caller) expected.push_back(products(caller));
  // Declared after expected, so its destructor joins the callers before expected goes away.
  std::vector<std::jthread> threads;
  for (int caller = 0; caller < callers; ++caller) {
    threads.emplace_back([&, caller] {
      const int threads_of_its_own = caller % 4;  // 0 for as many as there are
      ozr_serv_set_num_threads_local(threads_of_its_own);
      for (int repeat = 0; repeat < 20; ++repeat) EXPECT_EQ(products(caller), expected[caller]);
      // The setter returns the former value, which shows that the products left this thread's own
      // count alone.
      EXPECT_EQ(ozr_serv_set_num_threads_local(0), threads_of_its_own);
    });
  }
}

}  // namespace
