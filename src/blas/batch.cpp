// Batches of vector sums, products and triangular solves. They run one after the other, so that operations on
// the same output see each other's results; only a batch of one, and general products with more than one
// column, are threaded.
//
// The operations of a group share options, sizes and scalars. A strided batch is a single group whose
// operands lie at equal distances.

#include "common/core/extents.h"
#include "ozr/blas.h"
#include "src/blas/drivers.h"
#include "src/blas/level1.h"
#include "src/blas/split.h"

namespace ozr::blas {
namespace {

// Integers that callers pass in 64 or in 32 bits.
class int_view {
 public:
  int_view(const std::int64_t* values) : values_(values) {}
  // Any `narrow` other than 0 means 32-bit elements. The array isn't copied, so it has to outlive
  // the view.
  int_view(const void* values, std::int32_t narrow) : values_(values), narrow_(narrow != 0) {}

  // The cast sets the step as well as the width: element 3 lies 12 bytes in when narrow, otherwise
  // 24. Narrow values are widened with their sign, so a negative increment stays negative.
  std::int64_t operator[](std::int64_t i) const {
    return narrow_ ? static_cast<const std::int32_t*>(values_)[i]
                   : static_cast<const std::int64_t*>(values_)[i];
  }

 private:
  const void* values_;
  bool narrow_ = false;
};

// One operand of each operation: addresses in an array, or equal distances from the first.
template <class T>
class operands {
 public:
  operands(T* const* addresses) : addresses_(addresses) {}
  // The stride counts elements of T, not bytes. With stride 100 operation 2 starts at first + 200,
  // and with stride 0 all operations share one operand.
  operands(T* first, std::int64_t stride) : first_(first), stride_(stride) {}

  T* operator[](std::int64_t i) const { return addresses_ ? addresses_[i] : first_ + i * stride_; }

 private:
  // Tells the two forms apart: when it is null, first_ and stride_ describe the operand.
  T* const* addresses_ = nullptr;
  T* first_ = nullptr;
  std::int64_t stride_ = 0;
};

// The division of a batch into groups. Options, sizes and scalars are indexed by group, operands
// by operation, and the loops here hand out both numbers. Copies are cheap: only the count is read
// at construction, and the sizes stay in the caller's array.
class groups {
 public:
  groups(const void* count, const void* sizes, std::int32_t narrow)
      : count(int_view(count, narrow)[0]), sizes(sizes, narrow) {}
  // A strided batch: its size becomes the size of group 0, so the same loops serve both forms.
  explicit groups(const std::int64_t* size_of_one) : count(1), sizes(size_of_one) {}

  const std::int64_t count;
  const int_view sizes;

  // Two groups of sizes 1 and 0 also make one operation, but the answer is false, and the drivers
  // then take their unthreaded way.
  bool hold_one_operation() const { return count == 1 && sizes[0] == 1; }

  // Calls body(group, operations) for the groups that have any. Operations are numbered through all of them.
  template <class Body>
  void for_each_group(const Body& body) const {
    std::int64_t operation = 0;
    for (std::int64_t group = 0; group < count; ++group) {
      // Sizes 2, 0 and 3 give operations 0 to 1 to group 0 and 2 to 4 to group 2. A negative size
      // counts as 0; otherwise the numbering would run backwards and later groups would get the
      // wrong operands.
      const std::int64_t next = operation + std::max<std::int64_t>(sizes[group], 0);
      if (next > operation) body(group, range{operation, next});
      operation = next;
    }
  }

  // Whether holds(group) is true for one that has operations.
  template <class Holds>
  bool any_group(const Holds& holds) const {
    // Groups without operations are passed over, so a bad option or size there refuses nothing.
    // The search ends at the first group that holds.
    for (std::int64_t group = 0; group < count; ++group)
      if (sizes[group] > 0 && holds(group)) return true;
    return false;
  }

  // Calls body(group, operation).
  template <class Body>
  void for_each(const Body& body) const {
    for_each_group([&](std::int64_t group, range operations) {
      for (std::int64_t i = operations.begin; i < operations.end; ++i) body(group, i);
    });
  }
};

// Takes the options of the first group; those of the others stand behind them.
template <class... Options>
bool refuses(const char* routine, const groups& all, const Options&... options) {
  // The entry points call this before any driver, because the drivers go on to parse the letters.
  return all.any_group([&](std::int64_t g) {
    const auto of_group = [g](const core::option& first) {
      // An option is one character a group, so group 2 has its letter two bytes after the first.
      // The known letters are the same for all groups.
      return core::option{static_cast<const char*>(first.letter) + g, first.known};
    };
    return core::refuses(routine, of_group(options)...);
  });
}

// There are no option letters here and no refusal: lengths and increments reach axpy as the caller
// gave them.
template <class T>
void axpy_batch(int_view n, const T* alpha, operands<const T> x, int_view incx, operands<T> y, int_view incy,
                groups all) {
  all.for_each([&](std::int64_t g, std::int64_t i) { axpy(n[g], alpha[g], x[i], incx[g], y[i], incy[g]); });
}

// The arguments of a batch of general products, in one form for gemm and gemm3m, for arrays and
// strides. The export macros fill it by position, so the order of the members must match their
// lists.
template <class T>
struct products {
  const char *transa, *transb;
  int_view m, n, k;
  const T* alpha;
  operands<const T> a;
  int_view lda;
  operands<const T> b;
  int_view ldb;
  const T* beta;
  operands<T> c;
  int_view ldc;
  groups all;
  const char* routine;
  // Argument positions for a refusal. The strided entry point gives its own, because its strides
  // push ldb and ldc further back in the argument list.
  core::product_places places = {};

  // Looks at the groups before the first product runs, so a refused batch leaves the outputs as
  // they were.
  bool are_refused() const {
    return all.any_group([&](std::int64_t g) {
      return core::refuses_product(routine, transa[g], transb[g], m[g], n[g], k[g], lda[g], ldb[g], ldc[g],
                                   places);
    });
  }

  // One answer for the whole batch: n of 1, 1 and 3 sends all three groups through gemm. Empty
  // groups count too, unlike in any_group.
  bool are_matrix_vector() const {
    for (std::int64_t g = 0; g < all.count; ++g) {
      // A transposed b would be a row with its elements ldb apart, while gemm_batch passes an
      // increment of 1. With k of 0 the product still has to scale c by beta, so that case stays
      // with gemm.
      if (n[g] != 1 || k[g] == 0 || parse_transpose<T>(transb[g]) != transpose::no) return false;
    }
    return true;
  }

  // Hands each product to multiply, which takes the arguments of gemm.
  template <class Multiply>
  void for_each(const Multiply& multiply) const {
    all.for_each_group([&](std::int64_t g, range operations) {
      const transpose form_a = parse_transpose<T>(transa[g]), form_b = parse_transpose<T>(transb[g]);
      const std::int64_t rows = m[g], columns = n[g], inner = k[g], ld_a = lda[g], ld_b = ldb[g],
                         ld_c = ldc[g];
      // Leaves only this group; the next ones still run. A k of 0 isn't skipped, because beta
      // applies to c even then.
      if (rows == 0 || columns == 0) return;
      for (std::int64_t i = operations.begin; i < operations.end; ++i)
        multiply(form_a, form_b, rows, columns, inner, alpha[g], a[i], ld_a, b[i], ld_b, beta[g], c[i], ld_c);
    });
  }
};

template <class T>
void gemm_batch(const products<T>& batch) {
  if (batch.are_refused()) return;
  if (!batch.are_matrix_vector()) {
    return batch.for_each(
        [](transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k, auto... rest) {
          // `rest` runs from alpha to ldc in the order of gemm. Small products go straight to the
          // core routine, the others to the driver, which may spread one product over threads.
          if (is_small_product<T>(m, n, k)) return core::gemm(transa, transb, m, n, k, rest...);
          gemm<T>(transa, transb, m, n, k, rest...);
        });
  }
  const bool threaded = batch.all.hold_one_operation();
  // The parameters without names are settled by are_matrix_vector: b isn't transposed and has one
  // column, so n, ldb and ldc don't matter.
  batch.for_each([&](transpose transa, transpose, std::int64_t m, std::int64_t, std::int64_t k, T alpha,
                     const T* a, std::int64_t lda, const T* b, std::int64_t, T beta, T* c, std::int64_t) {
    // gemv takes the stored shape of a, which is k by m when a is transposed: m of 3 and k of 5
    // then mean 5 rows and 3 columns.
    const std::int64_t rows = transa == transpose::no ? m : k, columns = transa == transpose::no ? k : m;
    if (threaded) {
      gemv(transa, rows, columns, alpha, a, lda, b, 1, beta, c, 1);
    } else {
      core::gemv(transa, rows, columns, alpha, a, lda, b, 1, beta, c, 1);
    }
  });
}

// Neither a single column nor a batch of one is treated apart here: each product goes to the core
// routine.
template <class T>
void gemm3m_batch(const products<T>& batch) {
  if (batch.are_refused()) return;
  batch.for_each([](auto... arguments) { core::gemm3m(arguments...); });
}

template <class T>
void trsm_batch(const char* where, const char* uplo, const char* trans, const char* diag, int_view m,
                int_view n, const T* alpha, operands<const T> a, int_view lda, operands<T> b, int_view ldb,
                groups all, const char* routine, std::int64_t position_of_ldb) {
  // The side is needed because lda is measured against m when a stands on the left and against n
  // on the right. This comes before the first solve, since a solve overwrites its b.
  const bool refused = all.any_group([&](std::int64_t g) {
    return core::refuses_triangular(routine, where[g], m[g], n[g], lda[g], ldb[g], position_of_ldb);
  });
  if (refused) return;
  const bool threaded = all.hold_one_operation();
  all.for_each([&](std::int64_t g, std::int64_t i) {
    // The parameter hides the outer `routine`, which is a name for refusals; in here it is the
    // function to call.
    const auto solve = [&](auto routine) {
      routine(parse_side(where[g]), parse_triangle(uplo[g]), parse_transpose<T>(trans[g]),
              parse_diagonal(diag[g]), m[g], n[g], alpha[g], a[i], lda[g], b[i], ldb[g]);
    };
    if (threaded) {
      solve(trsm<T>);
    } else {
      // core::trsm serves several types, and such a name can't be passed as an argument by itself.
      // The lambda leaves the choice until the arguments are known.
      solve([](auto... arguments) { core::trsm(arguments...); });
    }
  });
}

}  // namespace
}  // namespace ozr::blas

using namespace ozr::core;
using ozr::blas::groups;

// With p as s and gemm_batch as the routine this defines ozr_blas_sgemm_batch, which gives its
// name as sgemm_batch in refusals. The letters are checked first, then the routine checks the
// sizes, then the products run. `narrow` goes with each integer argument, the group count and
// sizes included.
#define OZR_EXPORT_PRODUCTS(p, T, routine)                                                                 \
  void ozr_blas_##p##routine(                                                                              \
      const char* transa, const char* transb, const void* m, const void* n, const void* k, const T* alpha, \
      const T* const* a, const void* lda, const T* const* b, const void* ldb, const T* beta, T* const* c,  \
      const void* ldc, const void* group_count, const void* group_size, int32_t narrow) {                  \
    const groups all(group_count, group_size, narrow);                                                     \
    if (ozr::blas::refuses(#p #routine, all, option{transa, transpositions},                               \
                           option{transb, transpositions}))                                                \
      return;                                                                                              \
    ozr::blas::routine<T>({transa,                                                                         \
                           transb,                                                                         \
                           {m, narrow},                                                                    \
                           {n, narrow},                                                                    \
                           {k, narrow},                                                                    \
                           alpha,                                                                          \
                           a,                                                                              \
                           {lda, narrow},                                                                  \
                           b,                                                                              \
                           {ldb, narrow},                                                                  \
                           beta,                                                                           \
                           c,                                                                              \
                           {ldc, narrow},                                                                  \
                           all,                                                                            \
                           #p #routine});                                                                  \
  }

// Defines six entry points for one type: sums, products and solves, each with arrays of addresses
// and with strides. The bare numbers are places in the argument list, counted from 1: 3, 8, 11 and
// 15 are m, lda, ldb and ldc of the strided product, and 11 and 12 are ldb in the two solves.
// Whoever adds an argument before one of these must change its number.
#define OZR_EXPORT_BATCHES(p, T)                                                                             \
  void ozr_blas_##p##axpy_batch(const void* n, const T* alpha, const T* const* x, const void* incx,          \
                                T* const* y, const void* incy, const void* group_count,                      \
                                const void* group_size, int32_t narrow) {                                    \
    ozr::blas::axpy_batch<T>({n, narrow}, alpha, x, {incx, narrow}, y, {incy, narrow},                       \
                             {group_count, group_size, narrow});                                             \
  }                                                                                                          \
  void ozr_blas_##p##axpy_batch_strided(const int64_t* n, const T* alpha, const T* x, const int64_t* incx,   \
                                        const int64_t* stridex, T* y, const int64_t* incy,                   \
                                        const int64_t* stridey, const int64_t* batch_size) {                 \
    ozr::blas::axpy_batch<T>(n, alpha, {x, *stridex}, incx, {y, *stridey}, incy, groups(batch_size));        \
  }                                                                                                          \
  OZR_EXPORT_PRODUCTS(p, T, gemm_batch)                                                                      \
  void ozr_blas_##p##gemm_batch_strided(                                                                     \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,          \
      const T* alpha, const T* a, const int64_t* lda, const int64_t* stridea, const T* b,                    \
      const int64_t* ldb, const int64_t* strideb, const T* beta, T* c, const int64_t* ldc,                   \
      const int64_t* stridec, const int64_t* batch_size) {                                                   \
    const groups all(batch_size);                                                                            \
    if (ozr::blas::refuses(#p "gemm_batch_strided", all, option{transa, transpositions},                     \
                           option{transb, transpositions}))                                                  \
      return;                                                                                                \
    ozr::blas::gemm_batch<T>({transa,                                                                        \
                              transb,                                                                        \
                              m,                                                                             \
                              n,                                                                             \
                              k,                                                                             \
                              alpha,                                                                         \
                              {a, *stridea},                                                                 \
                              lda,                                                                           \
                              {b, *strideb},                                                                 \
                              ldb,                                                                           \
                              beta,                                                                          \
                              {c, *stridec},                                                                 \
                              ldc,                                                                           \
                              all,                                                                           \
                              #p "gemm_batch_strided",                                                       \
                              {3, 8, 11, 15}});                                                              \
  }                                                                                                          \
  void ozr_blas_##p##trsm_batch(const char* side, const char* uplo, const char* transa, const char* diag,    \
                                const void* m, const void* n, const T* alpha, const T* const* a,             \
                                const void* lda, T* const* b, const void* ldb, const void* group_count,      \
                                const void* group_size, int32_t narrow) {                                    \
    const groups all(group_count, group_size, narrow);                                                       \
    if (ozr::blas::refuses(#p "trsm_batch", all, option{side, sides}, option{uplo, triangles},               \
                           option{transa, transpositions}, option{diag, diagonals}))                         \
      return;                                                                                                \
    ozr::blas::trsm_batch<T>(side, uplo, transa, diag, {m, narrow}, {n, narrow}, alpha, a, {lda, narrow}, b, \
                             {ldb, narrow}, all, #p "trsm_batch", 11);                                       \
  }                                                                                                          \
  void ozr_blas_##p##trsm_batch_strided(                                                                     \
      const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,            \
      const int64_t* n, const T* alpha, const T* a, const int64_t* lda, const int64_t* stridea, T* b,        \
      const int64_t* ldb, const int64_t* strideb, const int64_t* batch_size) {                               \
    const groups all(batch_size);                                                                            \
    if (ozr::blas::refuses(#p "trsm_batch_strided", all, option{side, sides}, option{uplo, triangles},       \
                           option{transa, transpositions}, option{diag, diagonals}))                         \
      return;                                                                                                \
    ozr::blas::trsm_batch<T>(side, uplo, transa, diag, m, n, alpha, {a, *stridea}, lda, {b, *strideb}, ldb,  \
                             all, #p "trsm_batch_strided", 12);                                              \
  }
// The batches of gemm3m are exported apart from these, for complex types only, since that method
// works on real and imaginary parts.
OZR_FOR_ALL_TYPES(OZR_EXPORT_BATCHES)

#define OZR_EXPORT_GEMM3M_BATCH(p, T) OZR_EXPORT_PRODUCTS(p, T, gemm3m_batch)
OZR_FOR_COMPLEX_TYPES(OZR_EXPORT_GEMM3M_BATCH)
