// Products and solves with COO matrices. Whoever wants the transpose exchanges the index arrays.
#include "common/spblas/spblas_kernels.def"
#include "common/workspace.h"
#include "ozr/spblas.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {
namespace {

using ozr::workspace;

template <class T, class I>
struct coo_matrix {
  request ask;
  const T* values;
  const I* row_index;
  const I* column_index;
  int64_t nnz;
};

// Adds alpha M in to out, for `width` neighbouring columns of dense matrices whose rows lie ld apart.
template <bool IsVector, class T, class I>
void add_product(const coo_matrix<T, I>& a, range entries, T alpha, const T* in, int64_t ld_in, T* out,
                 int64_t ld_out, int64_t width) {
  const value_signs<T> signs(a.ask);
  const int64_t base = a.ask.zero_based ? 0 : 1;
  const auto add = [&](int64_t to, T factor, int64_t from) {
    for (int64_t c = 0; c < (IsVector ? 1 : width); ++c)
      out[to * ld_out + c] += factor * in[from * ld_in + c];
  };
  for (int64_t e = entries.begin; e < entries.end; ++e) {
    const int64_t i = a.row_index[e] - base, j = a.column_index[e] - base;
    const range counted = a.ask.columns_of(i);
    if (j < counted.begin || j >= counted.end) continue;
    add(i, alpha * signs.own(a.values[e]), j);
    if (a.ask.mirrored && i != j) add(j, alpha * signs.mirrored(a.values[e]), i);
  }
}

template <class T>
void add_unit_diagonal(int64_t order, T alpha, const T* in, int64_t ld_in, T* out, int64_t ld_out,
                       int64_t width) {
  for (int64_t i = 0; i < order; ++i)
    for (int64_t c = 0; c < width; ++c) out[i * ld_out + c] += ozr::times(alpha, in[i * ld_in + c]);
}

template <class T, class I>
[[gnu::noinline, gnu::noclone]] void coo_mv(request ask, range entries, const I* m, const I* k,
                                            const T* alpha, const T* values, const I* row_index,
                                            const I* column_index, const I* nnz, const T* x, T* y) {
  const coo_matrix<T, I> a{ask, values, row_index, column_index, *nnz};
  add_product<true>(a, entries, *alpha, x, 1, y, 1, 1);
  if (ask.unit && entries.begin == 0) add_unit_diagonal(std::min(*m, *k), *alpha, x, 1, y, 1, 1);
}

template <class T, class I>
[[gnu::noinline, gnu::noclone]] void coo_mm(request ask, range columns, const I* m, const I* k,
                                            const T* alpha, const T* values, const I* row_index,
                                            const I* column_index, const I* nnz, const T* b, const I* ldb,
                                            T* c, const I* ldc, const T* beta) {
  for_each_element(ask.by_rows, {0, *m}, columns, [&](int64_t line, int64_t i) {
    T& out = c[line * *ldc + i];
    out = *beta == T(0) ? T(0) : ozr::times(*beta, out);
  });
  if (ask.by_rows) {
    const coo_matrix<T, I> a{ask, values, row_index, column_index, *nnz};
    const int64_t width = columns.end - columns.begin;
    add_product<false>(a, {0, *nnz}, *alpha, b + columns.begin, *ldb, c + columns.begin, *ldc, width);
    if (ask.unit)
      add_unit_diagonal(std::min(*m, *k), *alpha, b + columns.begin, *ldb, c + columns.begin, *ldc, width);
  } else {
    for (int64_t j = columns.begin; j < columns.end; ++j)
      coo_mv(ask, {0, *nnz}, m, k, alpha, values, row_index, column_index, nnz, b + j * *ldb, c + j * *ldc);
  }
}

// t1 := alpha M B, by columns that lie `ld` apart. Both buffers have room for the larger of M's dimensions
// times n; t2 arrives as zeros. In between both hold rows, so that an entry adds neighbouring elements.
template <class T, class I>
[[gnu::noinline, gnu::noclone]] void multiply_buffered(request ask, const I* n, const I* m, const I* k,
                                                       const T* alpha, const T* values, const I* row_index,
                                                       const I* column_index, const I* nnz, const T* b,
                                                       const I* ldb, T* t1, T* t2) {
  const int64_t width = *n, ld = std::max(*m, *k);
  for (int64_t j = 0; j < width; ++j)
    for (int64_t i = 0; i < *k; ++i) t1[i * width + j] = b[i + j * *ldb];
  add_product<false>(coo_matrix<T, I>{ask, values, row_index, column_index, *nnz}, {0, *nnz}, *alpha, t1,
                     width, t2, width, width);
  for (int64_t j = 0; j < width; ++j)
    for (int64_t i = 0; i < *m; ++i) t1[i + j * ld] = t2[i * width + j];
}

// The entries of each row. Without memory for lists every row is looked for among all entries: slow, but a
// solve has no status to report a failure.
template <class T, class I>
class coo_rows {
 public:
  static constexpr int64_t base = 0;

  coo_rows(const coo_matrix<T, I>& a, int64_t rows)
      : a_(a),
        index_base_(a.ask.zero_based ? 0 : 1),
        start_(workspace<int64_t>::zeroed(rows + 2)),
        entry_(a.nnz) {
    if (!start_ || !entry_) return;
    for (int64_t e = 0; e < a.nnz; ++e) ++start_[row(e) + 2];
    for (int64_t i = 0; i < rows; ++i) start_[i + 2] += start_[i + 1];
    for (int64_t e = 0; e < a.nnz; ++e) entry_[start_[row(e) + 1]++] = e;
  }

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    const bool listed = start_ && entry_;
    const range entries = listed ? range{start_[i], start_[i + 1]} : range{0, a_.nnz};
    for (int64_t p = entries.begin; p < entries.end; ++p) {
      const int64_t e = listed ? entry_[p] : p;
      if (listed || row(e) == i) visit(a_.column_index[e] - index_base_, a_.values[e]);
    }
  }

 private:
  int64_t row(int64_t e) const { return a_.row_index[e] - index_base_; }

  const coo_matrix<T, I>& a_;
  int64_t index_base_;
  workspace<int64_t> start_, entry_;
};

template <class T, class I>
[[gnu::noinline, gnu::noclone]] void coo_sm(request ask, range columns, const I* m, const T* values,
                                            const I* row_index, const I* column_index, const I* nnz, T* c,
                                            const I* ldc) {
  const coo_matrix<T, I> a{ask, values, row_index, column_index, *nnz};
  const coo_rows<T, I> rows(a, *m);
  solve(triangular_system<const coo_rows<T, I>&, T>{ask, rows, *m, c, *ldc}, columns);
}

}  // namespace
}  // namespace ozr_core::spblas

using namespace ozr_core::spblas;

#define OZR_COO(T, I) const T *values, const I *row_index, const I *column_index, const I *nnz

#define OZR_MV_PAR(letters, p, T, w, I)                                                                   \
  OZR_API void ozr_spblas_##w##p##coo##letters##__mvout_par(const I* first, const I* last, const I* m,    \
                                                            const I* k, const T* alpha, OZR_COO(T, I),    \
                                                            const T* x, T* y) {                           \
    coo_mv(read(#letters), {*first - 1, *last}, m, k, alpha, values, row_index, column_index, nnz, x, y); \
  }
#define OZR_MV_SEQ(letters, p, T, w, I)                                                             \
  OZR_API void ozr_spblas_##w##p##coo##letters##__mvout_seq(const I* m, const I* k, const T* alpha, \
                                                            OZR_COO(T, I), const T* x, T* y) {      \
    coo_mv(read(#letters), {0, *nnz}, m, k, alpha, values, row_index, column_index, nnz, x, y);     \
  }
#define OZR_MM(letters, p, T, w, I)                                                                        \
  OZR_API void ozr_spblas_##w##p##coo##letters##__mmout_par(                                               \
      const I* first, const I* last, const I* m, const I* k, const T* alpha, OZR_COO(T, I), const T* b,    \
      const I* ldb, T* c, const I* ldc, const T* beta) {                                                   \
    coo_mm(read(#letters), {*first - 1, *last}, m, k, alpha, values, row_index, column_index, nnz, b, ldb, \
           c, ldc, beta);                                                                                  \
  }
#define OZR_MM_BUFFERED(letters, p, T, w, I)                                                                 \
  OZR_API void ozr_spblas_##w##p##coo##letters##__mmout_par(const I*, const I* n, const I* m, const I* k,    \
                                                            const T* alpha, OZR_COO(T, I), const T* b,       \
                                                            const I* ldb, T*, const I*, T* t1, T* t2) {      \
    multiply_buffered(read(#letters), n, m, k, alpha, values, row_index, column_index, nnz, b, ldb, t1, t2); \
  }
#define OZR_SV(letters, p, T, w, I)                                                                        \
  OZR_API void ozr_spblas_##w##p##coo##letters##__svout_seq(const I* m, const I*, const T*, OZR_COO(T, I), \
                                                            const T*, T* y) {                              \
    const I one = 1;                                                                                       \
    coo_sm(read(#letters), {0, 1}, m, values, row_index, column_index, nnz, y, &one);                      \
  }
#define OZR_SM(letters, p, T, w, I)                                                                       \
  OZR_API void ozr_spblas_##w##p##coo##letters##__smout_par(                                              \
      const I* first, const I* last, const I* m, const I*, const T*, OZR_COO(T, I), T* c, const I* ldc) { \
    coo_sm(read(#letters), {*first - 1, *last}, m, values, row_index, column_index, nnz, c, ldc);         \
  }

#define OZR_DEFINE(p, T, w, I)                     \
  OZR_COO_MV_PAR(OZR_MV_PAR, p, T, w, I)           \
  OZR_COO_MV_SEQ(OZR_MV_SEQ, p, T, w, I)           \
  OZR_COO_MM_PAR(OZR_MM, p, T, w, I)               \
  OZR_COO_MM_BUFFERED(OZR_MM_BUFFERED, p, T, w, I) \
  OZR_COO_SV_SEQ(OZR_SV, p, T, w, I) OZR_COO_SM_PAR(OZR_SM, p, T, w, I)

extern "C" {
OZR_FOR_ALL_WIDTHS(OZR_DEFINE)
}
