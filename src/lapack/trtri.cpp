// Inverse of a triangular matrix, in place.
//
// The blocks on the diagonal are inverted at the same time. Then neighbours are joined, two by two, until the
// matrix is one:
//
//   inv( A11     )  =  (        inv(A11)                    )
//      ( A21 A22 )     ( -inv(A22) A21 inv(A11)    inv(A22) )
//
// Both products use all threads. In small matrices there are many short ones, which one thread does best.

#include "src/lapack/trtri.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "common/core/lapack.h"
#include "common/core/option_letters.h"
#include "common/core/services.h"
#include "common/magnitude.h"
#include "common/share.h"
#include "src/blas/drivers.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

// A view of the caller's array that owns no memory. It needs n and nb of at least 1, and a
// diagonal without zeros unless `diag` says that it is a unit one.
template <class T>
struct triangular_inverse {
  triangle uplo;
  diagonal diag;
  std::int64_t n;
  T* a;
  std::int64_t lda, nb;

  T* at(std::int64_t row, std::int64_t column) const { return a + row + column * lda; }

  // With n = 100 and nb = 32 there are 99 / 32 + 1 = 4 blocks, the last with 4 rows.
  void run(std::int64_t threads) const {
    const std::int64_t blocks = (n - 1) / nb + 1;
    parallel_pieces(threads, blocks, [&](std::int64_t block) {
      const std::int64_t first = block * nb;
      core::trtri(letter(uplo), letter(diag), std::min(nb, n - first), at(first, first), lda);
    });
    // The products in here read the inverted diagonal blocks, so no join may start before the
    // parallel region has ended.
    join({0, blocks});
  }

  // On return the diagonal part that `blocks` covers holds its own inverse. Each half has at least
  // one block, since a single one returns at once: {0, 3} splits into {0, 1} and {1, 3}.
  void join(range blocks) const {
    if (blocks.size() == 1) return;
    const std::int64_t middle = (blocks.begin + blocks.end) / 2;
    join({blocks.begin, middle});
    join({middle, blocks.end});

    // Only the last block can be short, hence the limit n: for n = 100 and nb = 32, blocks {2, 4}
    // give 64 to 96 and 96 to 100.
    const range first{blocks.begin * nb, middle * nb}, second{middle * nb, std::min(blocks.end * nb, n)};
    const range rows = uplo == triangle::upper ? first : second,
                columns = uplo == triangle::upper ? second : first;
    T* const beside = at(rows.begin, columns.begin);
    // Both diagonal parts already hold inverses, so two multiplications replace solves. The minus
    // sign enters here only; an upper matrix gets -inv(A11) A12 inv(A22).
    blas::trmm(side::left, uplo, transpose::no, diag, rows.size(), columns.size(), T(-1),
               at(rows.begin, rows.begin), lda, beside, lda);
    blas::trmm(side::right, uplo, transpose::no, diag, rows.size(), columns.size(), T(1),
               at(columns.begin, columns.begin), lda, beside, lda);
  }
};

}  // namespace

template <class T>
std::int64_t trtri(const char* uplo, const char* diag, std::int64_t n, T* a, std::int64_t lda) {
  const bool valid = core::triangles.have(*uplo) && core::diagonals.have(*diag) && n >= 0 &&
                     lda >= std::max<std::int64_t>(n, 1);
  const auto sequential = [&] { return core::trtri(uplo, diag, n, a, lda); };
  // Invalid arguments go to the core as well, which supplies their `info`. From here on a[0]
  // exists and the letters can be parsed.
  if (!valid || n == 0 || core::processor_class() == 6) return sequential();

  using R = real_of<T>;
  R smallest = 1, largest = 1;
  if (parse_diagonal(*diag) == diagonal::stored) {
    smallest = largest = magnitude(a[0]);
    for (std::int64_t i = 0; i < n; ++i) {
      const R size = magnitude(a[i * (lda + 1)]);
      // The answer counts from 1, and nothing has been written yet, so a singular matrix comes
      // back unchanged.
      if (size == 0) return i + 1;
      smallest = std::min(smallest, size);
      largest = std::max(largest, size);
    }
  }
  // Blocks lose more accuracy than a column at a time where the diagonal is scaled unevenly.
  const R least_ratio = std::sqrt(std::numeric_limits<R>::epsilon() / 2 * static_cast<R>(n));
  // In double precision with n = 10000 the limit is about 1e-6. A unit diagonal is never read and
  // keeps the ratio 1.
  if (smallest / largest < least_ratio) return sequential();

  const char options[] = {*uplo, *diag, 0};
  constexpr core::routine_name<T> name("TRTRI");
  const std::int64_t nb = core::tuning(core::query::block, name, options, n, -1, -1, -1);
  if (nb <= 1 || nb >= n) return sequential();
  // Declared outside the `if` so that it lasts until the return and covers both thread_budget()
  // and the run.
  std::optional<single_thread_scope> alone;
  if (n <= core::tuning(core::query::largest_alone, name, options, n, -1, -1, -1)) alone.emplace();
  triangular_inverse<T>{parse_triangle(*uplo), parse_diagonal(*diag), n, a, lda, nb}.run(thread_budget());
  return 0;
}

}  // namespace ozr::lapack

// The explicit instantiation lets other sources link against the template, whose header only
// declares it.
#define OZR_EXPORT_TRTRI(p, T)                                                                               \
  template decltype(ozr::lapack::trtri<T>) ozr::lapack::trtri<T>;                                            \
  void ozr_lapack_##p##trtri(const char* uplo, const char* diag, const int64_t* n, T* a, const int64_t* lda, \
                             int64_t* info) {                                                                \
    *info = ozr::lapack::trtri(uplo, diag, *n, a, *lda);                                                     \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_TRTRI)
