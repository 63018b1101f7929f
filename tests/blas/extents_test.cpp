// A size below 0, an increment of 0 and a leading dimension that is too small are reported by the routine's name and
// the argument's place, and nothing else happens.
#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "ozr/service.h"
#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;

// At namespace scope because the handler is a plain function and can carry no state. refused
// empties it before a call.
std::vector<std::pair<std::string, std::int64_t>> reports;
void report(const char* name, const std::int64_t* position, std::int64_t length) {
  // The name is taken with its length, so it need not end in a null character; the position counts
  // arguments from 1.
  reports.emplace_back(std::string(name, length), *position);
}

// Puts report in as the error handler and the former one back at the end. The checks are EXPECT
// and not ASSERT, so a failed one does not leave before that.
TEST(Extents, ThatAreTooSmallAreReportedAndChangeNothing) {
  const ozr_xerbla_handler previous = ozr_serv_set_xerbla_interface(report);
  const budget_scope budget(3);
  for (const std::int64_t n : {4, 700}) {  // one piece, and many
    const std::int64_t low = n - 1, one = 1, none = 0, negative = -1;
    const std::vector<double> operand(n * n, 1);
    const double* const a = operand.data();
    std::vector<double> result(n * n, 5);
    double* const c = result.data();
    // Demands exactly one report and an untouched result. beta is 2 in the calls that have it, so
    // merely scaling C would turn its 5s into 10s and lower the count, which must be 16 for n = 4.
    const auto refused = [&](const char* name, std::int64_t position, auto routine, auto... arguments) {
      reports.clear();
      call(routine, arguments...);
      EXPECT_EQ(reports, (decltype(reports){{name, position}})) << n;
      EXPECT_EQ(std::ranges::count(result, 5), n * n) << name << position;
    };
    refused("DGEMM", 4, ozr_blas_dgemm, 'N', 'N', n, negative, n, 1.0, a, n, a, n, 2.0, c, n);
    refused("DGEMM", 8, ozr_blas_dgemm, 'N', 'T', n, n, n, 1.0, a, low, a, n, 2.0, c, n);
    // A is stored k by m here, so lda is measured against k = n; m = 1 shows that it is not
    // compared with m.
    refused("DGEMM", 8, ozr_blas_dgemm, 'T', 'N', 1, n, n, 1.0, a, low, a, n, 2.0, c, n);
    refused("DGEMM", 8, ozr_blas_dgemm, 'T', 'N', n, n, n, 0.0, a, low, a, n, 2.0, c, n);
    // Both sizes are negative but their product is 40000, so a shortcut that looks at the product
    // alone would let this through. The earlier place, 3, is the one reported.
    refused("DGEMM", 3, ozr_blas_dgemm_direct, 'N', 'N', -200, -200, 100, 1.0, a, 200, a, 200, 2.0, c, 200);
    refused("DGEMM", 10, ozr_blas_dgemm, 'N', 'N', n, n, n, 1.0, a, n, a, low, 2.0, c, n);
    refused("DGEMM", 13, ozr_blas_dgemm, 'N', 'N', n, n, n, 1.0, a, n, a, n, 2.0, c, low);
    const auto* const z = reinterpret_cast<const ozr_complex16*>(a);
    // The array holds half of n by n complex elements, which is enough as the call is refused
    // before reading.
    refused("ZGEMM3M", 8, ozr_blas_zgemm3m, 'N', 'N', n, n, n, 1.0, z, low, z, n, 2.0,
            reinterpret_cast<ozr_complex16*>(c), n);
    refused("DZGEMM", 8, ozr_blas_dzgemm, 'N', 'N', n, n, n, 1.0, a, low, z, n, 2.0,
            reinterpret_cast<ozr_complex16*>(c), n);
    refused("DGEMM_PACK", 8, ozr_blas_dgemm_pack, 'A', 'N', n, n, n, 1.0, a, low, c);
    refused("DPTRMM", 10, ozr_blas_dptrmm, 'L', 'U', 'N', 'N', n, n, 1.0, a, c, low);
    refused("DGEMMT", 8, ozr_blas_dgemmt, 'U', 'N', 'N', n, n, 1.0, a, low, a, n, 2.0, c, n);
    refused("DGEMMT", 13, ozr_blas_dgemmt, 'U', 'N', 'N', n, n, 1.0, a, n, a, n, 2.0, c, low);
    // On the right side A is n by n, so lda is held against n although m is 1.
    refused("DSYMM", 7, ozr_blas_dsymm, 'R', 'U', 1, n, 1.0, a, low, a, n, 2.0, c, n);
    refused("DSYMM", 12, ozr_blas_dsymm, 'L', 'U', n, n, 1.0, a, n, a, n, 2.0, c, low);
    refused("DSYRK", 3, ozr_blas_dsyrk, 'U', 'N', negative, n, 1.0, a, n, 2.0, c, n);
    refused("DSYRK", 7, ozr_blas_dsyrk, 'U', 'T', 1, n, 1.0, a, low, 2.0, c, n);
    refused("DSYRK", 10, ozr_blas_dsyrk_direct, 'L', 'N', n, n, 1.0, a, n, 2.0, c, low);
    refused("DSYR2K", 9, ozr_blas_dsyr2k, 'U', 'N', n, n, 1.0, a, n, a, low, 2.0, c, n);
    refused("DTRMM", 9, ozr_blas_dtrmm, 'L', 'U', 'N', 'N', n, n, 1.0, a, low, c, n);
    refused("DTRSM", 11, ozr_blas_dtrsm, 'R', 'U', 'N', 'N', n, n, 1.0, a, n, c, low);
    refused("DGEMV", 6, ozr_blas_dgemv, 'T', n, n, 1.0, a, low, a, one, 2.0, c, one);
    refused("DGEMV", 11, ozr_blas_dgemv, 'N', n, n, 1.0, a, n, a, one, 2.0, c, none);
    // The strides of 0 are no error; ldc in place 15 is.
    refused("DGEMM_BATCH_STRIDED", 15, ozr_blas_dgemm_batch_strided, 'N', 'N', n, n, n, 1.0, a, n, none, a, n,
            none, 2.0, c, low, none, one);
    refused("DTRSM_BATCH_STRIDED", 9, ozr_blas_dtrsm_batch_strided, 'L', 'U', 'N', 'N', n, n, 1.0, a, low,
            none, c, n, none, one);

    reports.clear();
    // These two take their arguments by value and are called directly. reports is not emptied in
    // between, so both reports are expected, in order.
    ozr_blas_dgemm_compact(101, 112, 111, n, n, n, 1, a, low, a, n, 2, c, n, 0, 1);
    ozr_blas_dtrsm_compact(101, 141, 121, 111, 131, 1, n, 1, a, 1, c, low, 0, 1);
    EXPECT_EQ(reports, (decltype(reports){{"DGEMM_COMPACT", 9}, {"DTRSM_COMPACT", 12}})) << n;
    EXPECT_EQ(std::ranges::count(result, 5), n * n) << n;
  }
  ozr_serv_set_xerbla_interface(previous);
}

}  // namespace
