// Products and solves with lists of entries.
#include <utility>

#include "common/workspace.h"
#include "platform/core/sparse/kernels.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {
namespace {

using ozr::workspace;
using ozr::sparse::entry_list;
using ozr::sparse::entry_product;
using ozr::sparse::entry_solve;

// The transpose is the same list with rows and columns exchanged.
template <class T, class I>
entry_list<T, I> untransposed(entry_list<T, I> a, interpretation& how) {
  if (transposes(how.op)) {
    how = on_transpose(how);
    std::swap(a.rows, a.columns);
    std::swap(a.row_index, a.col_index);
  }
  return a;
}

// Whether a dozen entries or more follow each other in a row, as a look at some tells.
template <class T, class I>
bool has_long_runs(const entry_list<T, I>& a) {
  constexpr int64_t looks = 16, length = 16, dozen = 12;
  if (a.count < looks * length * length) return false;
  int64_t ends = 0;
  for (int64_t look = 0; look < looks; ++look) {
    const I* const row = a.row_index + look * (a.count / looks);
    for (int64_t e = 0; e < length; ++e) ends += row[e] != row[e + 1];
  }
  return ends * dozen <= looks * length;
}

// Adds alpha A in to out, for `width` neighbouring columns of dense matrices whose rows lie ld apart.
template <bool IsVector, class T, class I>
void add_entries(const entry_list<T, I>& a, const request& ask, T alpha, const T* in, int64_t ld_in, T* out,
                 int64_t ld_out, int64_t width) {
  const value_signs<T> signs(ask);
  const auto add = [&](int64_t to, T factor, int64_t from) {
    for (int64_t c = 0; c < (IsVector ? 1 : width); ++c)
      out[to * ld_out + c] += factor * in[from * ld_in + c];
  };
  if (ask.all_count() && !ask.mirrored) {
    // Each entry would wait until memory has the sum of those before it. But the processor can't foresee where short runs
    // end.
    if (IsVector && has_long_runs(a)) {
      for (int64_t e = 0; e < a.count;) {
        const I row = a.row_index[e];
        T sum = out[row - a.base];
        do {
          sum += alpha * signs.own(a.values[e]) * in[a.col_index[e] - a.base];
        } while (++e < a.count && a.row_index[e] == row);
        out[row - a.base] = sum;
      }
      return;
    }
    for (int64_t e = 0; e < a.count; ++e)
      add(a.row_index[e] - a.base, alpha * signs.own(a.values[e]), a.col_index[e] - a.base);
    return;
  }
  for (int64_t e = 0; e < a.count; ++e) {
    const int64_t i = a.row_index[e] - a.base, j = a.col_index[e] - a.base;
    const range counted = ask.columns_of(i);
    if (j < counted.begin || j >= counted.end) continue;
    add(i, alpha * signs.own(a.values[e]), j);
    if (ask.mirrored && i != j) add(j, alpha * signs.mirrored(a.values[e]), i);
  }
}

// Entries scatter over the columns of dense matrices. Where these are small and the entries many, it pays to
// turn both into rows first. False when it doesn't, or when memory is refused.
template <class T, class I>
bool add_buffered(const entry_list<T, I>& a, const request& ask, const entry_product<T, I>& p,
                  range columns) {
  constexpr int64_t most = 65536 / sizeof(T);  // keeps both buffers in the fastest cache
  const int64_t width = columns.end - columns.begin, longest = std::max(a.rows, a.columns);
  if (width <= 1 || width >= most || longest >= most || width * longest >= most || 3 * longest >= a.count)
    return false;
  const workspace<T> in(width * a.columns), out = workspace<T>::zeroed(width * a.rows);
  if (!in || !out) return false;
  for (int64_t j = 0; j < width; ++j)
    for (int64_t i = 0; i < a.columns; ++i) in[i * width + j] = p.in[i + (columns.begin + j) * p.ld_in];
  add_entries<false>(a, ask, p.alpha, in.data(), width, out.data(), width, width);
  for (int64_t j = 0; j < width; ++j)
    for (int64_t i = 0; i < a.rows; ++i) p.out[i + (columns.begin + j) * p.ld_out] += out[i * width + j];
  return true;
}

template <class T, class I>
void run(const entry_product<T, I>& p, int64_t begin, int64_t end) {
  interpretation how = p.how;
  const entry_list<T, I> a = untransposed(p.a, how);
  const request ask = request_of(how, p.by_rows);
  const bool plain = ask.all_count() && !(is_complex<T> && ask.conjugated);
  if (p.by_rows) {
    add_entries<false>(a, ask, p.alpha, p.in + begin, p.ld_in, p.out + begin, p.ld_out, end - begin);
  } else if (!plain || !add_buffered(a, ask, p, {begin, end})) {
    for (int64_t j = begin; j < end; ++j)
      add_entries<true>(a, ask, p.alpha, p.in + j * p.ld_in, 1, p.out + j * p.ld_out, 1, 1);
  }
  add_unit_diagonal(product{ask, a, a.rows, a.columns, p.alpha, p.in, p.ld_in, p.beta, p.out, p.ld_out},
                    {0, a.rows}, {begin, end});
}

// The entries of each row. Without memory for lists every row is looked for among all entries: slow, but a
// solve has no status to report a failure.
template <class T, class I>
class entry_rows {
 public:
  static constexpr int64_t base = 0;

  explicit entry_rows(const entry_list<T, I>& a)
      : a_(a), start_(workspace<int64_t>::zeroed(a.rows + 2)), entry_(a.count) {
    if (!start_ || !entry_) return;
    for (int64_t e = 0; e < a.count; ++e) ++start_[row(e) + 2];
    for (int64_t i = 0; i < a.rows; ++i) start_[i + 2] += start_[i + 1];
    for (int64_t e = 0; e < a.count; ++e) entry_[start_[row(e) + 1]++] = e;
  }

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    const bool listed = start_ && entry_;
    const range entries = listed ? range{start_[i], start_[i + 1]} : range{0, a_.count};
    for (int64_t p = entries.begin; p < entries.end; ++p) {
      const int64_t e = listed ? entry_[p] : p;
      if (listed || row(e) == i) visit(a_.col_index[e] - a_.base, a_.values[e]);
    }
  }

 private:
  int64_t row(int64_t e) const { return a_.row_index[e] - a_.base; }

  const entry_list<T, I>& a_;
  workspace<int64_t> start_, entry_;
};

template <class T, class I>
void run(const entry_solve<T, I>& s, int64_t begin, int64_t end) {
  interpretation how = s.how;
  const entry_list<T, I> a = untransposed(s.a, how);
  const entry_rows<T, I> rows(a);
  solve(triangular_system<const entry_rows<T, I>&, T>{request_of(how, s.by_rows), rows, a.rows, s.y, s.ld_y},
        {begin, end});
}

}  // namespace
}  // namespace ozr_core::spblas

#define OZR_EXPORT_KERNELS(a...)                             \
  OZR_EXPORT_KERNEL(entry_product, ozr_core::spblas::run, a) \
  OZR_EXPORT_KERNEL(entry_solve, ozr_core::spblas::run, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
