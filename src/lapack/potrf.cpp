// Cholesky factorisation of a positive definite matrix, A = U^H U or L L^H, in the stored triangle.
//
// The triangle is cut into square blocks. Each takes an update from every block row above it and is finished
// then: factored on the diagonal, else solved with the diagonal block of its row. The core's tile service
// knows which steps are possible and hands them out to as many workers as the budget allows.
//
// A minor that isn't positive definite ends the factorisation half way, and info names it. When a kernel of
// the core fails, info is -1002. Without memory the core's sequential routine does the work.

#include "src/lapack/potrf.h"

#include <algorithm>

#include "common/core/blas.h"
#include "common/core/lapack.h"
#include "common/core/option_letters.h"
#include "common/core/progress.h"
#include "common/workspace.h"
#include "src/lapack/block_columns.h"
#include "src/lapack/run_jobs.h"
#include "src/runtime/budget.h"

namespace ozr::lapack {
namespace {

// In the lower case every block lies mirrored, so that one set of steps serves both.
template <class T>
class block_cholesky {
 public:
  block_cholesky(triangle uplo, T* a, std::int64_t lda, const block_columns& tiles)
      : uplo_(uplo), a_(a), lda_(lda), tiles_(tiles) {}

  std::int64_t info() const { return info_; }

  // Brings a group of tiles one step forward. False when the factorisation ends here.
  [[nodiscard]] bool run(const core::cholesky_progress::job& job) {
    const range i = elements(job.row, job.size), j = elements(job.column, job.size * job.groups);
    if (job.step < job.row) {
      update(i, j, elements(job.step, job.size));
    } else if (job.row < job.column) {
      solve(i, j);
    } else {
      return factor(i);
    }
    return true;
  }

 private:
  range elements(std::int64_t tile, std::int64_t count) const {
    return tiles_[range{tile, std::min(tile + count, tiles_.count())}];
  }
  bool upper() const { return uplo_ == triangle::upper; }
  T* at(range i, range j) const {
    return upper() ? a_ + i.begin + j.begin * lda_ : a_ + j.begin + i.begin * lda_;
  }

  // A(i, j) := A(i, j) - U(k, i)^H U(k, j)
  void update(range i, range j, range k) const {
    const transpose inner = upper() ? transpose::conjugate : transpose::no;
    if (i == j) {
      const real_of<T> minus = -1, plus = 1;
      if constexpr (is_complex<T>) {
        core::herk(uplo_, inner, i.size(), k.size(), minus, at(k, i), lda_, plus, at(i, i), lda_);
      } else {
        core::syrk(uplo_, inner, i.size(), k.size(), minus, at(k, i), lda_, plus, at(i, i), lda_);
      }
    } else if (upper()) {
      core::gemm(inner, transpose::no, i.size(), j.size(), k.size(), T(-1), at(k, i), lda_, at(k, j), lda_,
                 T(1), at(i, j), lda_);
    } else {
      core::gemm(inner, transpose::conjugate, j.size(), i.size(), k.size(), T(-1), at(k, j), lda_, at(k, i),
                 lda_, T(1), at(i, j), lda_);
    }
  }

  // U(i, j) := U(i, i)^-H A(i, j)
  void solve(range i, range j) const {
    core::trsm(upper() ? side::left : side::right, uplo_, transpose::conjugate, diagonal::stored,
               upper() ? i.size() : j.size(), upper() ? j.size() : i.size(), T(1), at(i, i), lda_, at(i, j),
               lda_);
  }

  // U(i, i)^H U(i, i) = A(i, i)
  bool factor(range i) {
    std::int64_t bad_minor = 0;
    const bool done = core::potrf_local(uplo_, i.size(), at(i, i), lda_, bad_minor, i.begin);
    if (!done) info_ = core::kernel_failed;
    if (bad_minor > 0) info_ = i.begin + bad_minor;
    return info_ == 0;
  }

  const triangle uplo_;
  T* const a_;
  const std::int64_t lda_;
  const block_columns& tiles_;
  std::int64_t info_ = 0;  // diagonal blocks are factored one after another
};

}  // namespace

template <class T>
std::int64_t potrf(const char* uplo, std::int64_t n, T* a, std::int64_t lda) {
  constexpr std::int64_t small = 64;  // never worth a second block, whatever the core would say
  if (!core::triangles.have(*uplo) || lda < n || n <= small) return core::potrf(uplo, n, a, lda);

  constexpr core::routine_name<T> name("POTRF");
  const char option[] = {*uplo, 0};
  const std::int64_t threads =
      n <= core::tuning(core::query::largest_alone, name, option, n, -1, -1, -1) ? 1 : thread_budget();
  const std::int64_t nb = core::tuning(core::query::block, name, option, n, threads, -1, 1);
  if (nb <= 1 || nb >= n) return core::potrf(uplo, n, a, lda);
  const std::int64_t largest_block = core::tuning(core::query::block, name, option, n, threads, -3, -1);
  constexpr std::int64_t least_tiles = 3;  // on each side of what is left
  const block_columns tiles(n, n, nb, least_tiles);
  const workspace<std::int64_t> state(tiles ? core::cholesky_progress::words(tiles.count()) : -1);
  if (!state) return core::potrf(uplo, n, a, lda);

  core::cholesky_progress progress(state.data(), threads, tiles.count(), largest_block / nb);
  block_cholesky<T> blocks(parse_triangle(*uplo), a, lda, tiles);
  static_cast<void>(run_jobs(threads, progress, [&](const auto& job) { return blocks.run(job); }));
  return blocks.info();
}

}  // namespace ozr::lapack

#define OZR_EXPORT_POTRF(p, T)                                                                              \
  template decltype(ozr::lapack::potrf<T>) ozr::lapack::potrf<T>;                                           \
  void ozr_lapack_##p##potrf(const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info) { \
    *info = ozr::lapack::potrf(uplo, *n, a, *lda);                                                          \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_POTRF)
