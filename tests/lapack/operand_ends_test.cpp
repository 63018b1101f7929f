// Drivers that live on products with vectors stay inside arrays which have not an element to spare.
#include <gtest/gtest.h>

#include <cstdint>
#include <vector>

#include "ozr/blas.h"
#include "ozr/lapack.h"
#include "tests/support/call.h"
#include "tests/support/fenced.h"
#include "tests/support/numbers.h"

namespace {

using namespace ozr::test;
using T = ozr_complex16;

TEST(OperandEnds, ComplexDriversStayInsideTheirArrays) {
  for (const int64_t n : {70, 302})
    for (const fence side : fences)
      for (const char uplo : {'U', 'L'}) {
        constexpr int64_t nb = 6, kd = 14;
        const int64_t room = 64 * n;
        const auto numbers = [&](int64_t count) { return fenced(random_numbers<T>(count, 1), side); };
        const fenced d(std::vector<double>(n), side), e(std::vector<double>(n - 1), side);
        int64_t info[5] = {};
        call(ozr_blas_ztrsv, uplo, 'N', 'N', n, numbers(n * n).data(), n, numbers(n).data(), 1);
        call(ozr_lapack_zlatrd, uplo, n, nb, numbers(n * n).data(), n, e.data(), numbers(n - 1).data(),
             numbers(n * nb).data(), n);
        call(ozr_lapack_zhetrd, uplo, n, numbers(n * n).data(), n, d.data(), e.data(), numbers(n - 1).data(),
             numbers(room).data(), room, &info[0]);
        call(ozr_lapack_zhbrdbn, uplo, n, kd, numbers(2 * kd * n).data(), 2 * kd, d.data(), e.data(),
             numbers(room).data(), room, &info[1]);
        call(ozr_lapack_zgelqf, n, n, numbers(n * n).data(), n, numbers(n).data(), numbers(room).data(), room,
             &info[2]);
        call(ozr_lapack_zgeqrf, n, n, numbers(n * n).data(), n, numbers(n).data(), numbers(room).data(), room,
             &info[3]);
        call(ozr_lapack_zgetrf, n, n, numbers(n * n).data(), n, fenced(std::vector<int64_t>(n), side).data(),
             &info[4]);
        for (const int64_t status : info) EXPECT_EQ(status, 0);
      }
}

}  // namespace
