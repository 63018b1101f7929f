/*
 * Multiplies a sparse matrix, or one of small dense blocks, by one or more columns. The exported
 * entries, for real and complex values, unpack their arguments into one function, which picks the
 * block layout. For blocks stored by rows it lowers the caller's index arrays by 1 in place and
 * restores them on return, so these must be writable and not in use elsewhere meanwhile.
 */
#include "src/tembrix/products.h"

#include <algorithm>

#include "common/tembrix/builds.h"
#include "ozr/types.h"

namespace ozr::tembrix {
namespace {

// The caller's indices count from 0 while this lives: that is how the products know of blocks stored by rows.
template <class Int>
class zero_based_indices {
 public:
  zero_based_indices(Int n, Int* ia, Int* ja) : n_(n), entries_(ia[n] - ia[0]), ia_(ia), ja_(ja) {
    shift(-1);
  }
  ~zero_based_indices() { shift(1); }
  zero_based_indices(const zero_based_indices&) = delete;

 private:
  // ia has n + 1 entries, hence the `<=`. With n = 2, ia = {1, 3, 4} gives 3 entries in ja, and ia
  // becomes {0, 2, 3}.
  void shift(Int by) {
    for (std::int64_t i = 0; i <= n_; ++i) ia_[i] += by;
    for (std::int64_t k = 0; k < entries_; ++k) ja_[k] += by;
  }

  Int n_, entries_, *ia_, *ja_;
};

template <class T, class Int>
void product(Int op, Int n, Int columns, Int type, bool blocks_by_rows, bool as_several, Int* ia, Int* ja,
             const T* values, const T* x, T* y, Int block_size) {
  const solver_matrix<T, Int> matrix{type, n, ia, ja, values, std::max<Int>(block_size, 1)};
  // Blocks of size 1 or less have no inner layout, so they need no shift.
  if (!blocks_by_rows || block_size <= 1) return matrix.multiply(op, columns, x, y, as_several);
  // Must outlive the product: its destructor adds the 1 back.
  const zero_based_indices<Int> shifted(n, ia, ja);
  matrix.multiply(op, columns, x, y);
}

}  // namespace

#define OZR_EXPORT_FIELD(mark, Int, T)                                                                       \
  extern "C" OZR_API void ozr_pds_##mark##amuxy_tembrix(                                                     \
      const Int* op, const Int* n, const Int* nrhs, const Int* type, const Int* block_layout,                \
      const Int* selection, Int* ia, Int* ja, const T* values, const T* x, T* y, void*,                      \
      const Int* block_size) {                                                                               \
    product(*op, *n, *nrhs, *type, *block_layout == 1, selection[2] > 0, ia, ja, values, x, y, *block_size); \
  }
#define OZR_EXPORT(mark, Int, R) \
  OZR_EXPORT_FIELD(mark, Int, R) OZR_EXPORT_FIELD(mark##c_, Int, std::complex<R>)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
