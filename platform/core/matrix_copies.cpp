// Scaled copies of matrices, transposed or not, to another place or in place.
//
// Letters and sizes go by value. The ordering is "R" for row-major or "C" for column-major; the operation is "N",
// "T" for the transpose, "C" for the conjugate transpose or "R" for the conjugate. Others are reported.
#include <algorithm>
#include <complex>
#include <cstdint>
#include <type_traits>

#include "common/core/option_letters.h"
#include "common/options.h"
#include "common/times.h"
#include "common/workspace.h"
#include "ozr/trans.h"

namespace {

// Element (i, j) stands at data[i * row_step + j * column_step].
template <class T>
struct strided {
  T* data;
  int64_t row_step, column_step;
  strided transposed() const { return {data, column_step, row_step}; }
};

bool refuses(const char* routine, const char& ordering, const char& operation) {
  using ozr::core::letters, ozr::core::option;
  constexpr letters orderings("RC"), operations("NTCR");
  return ozr::core::refuses(routine, option{&ordering, orderings}, option{&operation, operations});
}

template <class T, class Change>
void copy_tiles(int64_t rows, int64_t columns, strided<const T> from, strided<T> to, const Change& change) {
  constexpr int64_t tile = 16;  // its lines of both matrices stay in the first cache
  for (int64_t j0 = 0; j0 < columns; j0 += tile)
    for (int64_t i0 = 0; i0 < rows; i0 += tile)
      for (int64_t j = j0; j < std::min(columns, j0 + tile); ++j)
        for (int64_t i = i0; i < std::min(rows, i0 + tile); ++i)
          to.data[i * to.row_step + j * to.column_step] =
              change(from.data[i * from.row_step + j * from.column_step]);
}

template <class T>
void copy(char ordering, char operation, int64_t rows, int64_t columns, T alpha, strided<const T> from,
          strided<T> to) {
  ordering = ozr::capital(ordering);
  operation = ozr::capital(operation);
  if (ordering == 'R') std::swap(rows, columns);  // its transpose is a column-major matrix
  if (operation == 'T' || operation == 'C') to = to.transposed();
  if constexpr (!std::is_floating_point_v<T>) {
    if (operation == 'C' || operation == 'R')
      return copy_tiles<T>(rows, columns, from, to,
                           [&](T element) { return ozr::times(alpha, std::conj(element)); });
  }
  copy_tiles<T>(rows, columns, from, to, [&](T element) { return ozr::times(alpha, element); });
}

template <class T>
void copy_in_place(char ordering, char operation, int64_t rows, int64_t columns, T alpha, T* a, int64_t lda,
                   int64_t ldb) {
  if (rows <= 0 || columns <= 0) return;
  const ozr::workspace<T> old(rows * columns);
  if (ozr::core::refused(old.data(), "IMATCOPY")) return;
  const int64_t height = ozr::is_letter(ordering, 'R') ? columns : rows;
  copy<T>(ordering, 'N', rows, columns, 1, {a, 1, lda}, {old.data(), 1, height});
  copy<T>(ordering, operation, rows, columns, alpha, {old.data(), 1, height}, {a, 1, ldb});
}

}  // namespace

#define OZR_MATRIX_COPIES(p, T)                                                                          \
  OZR_API void ozr_trans_ozr_##p##omatcopy(char ordering, char operation, int64_t rows, int64_t columns, \
                                           T alpha, const T* a, int64_t lda, T* b, int64_t ldb) {        \
    if (refuses(#p "omatcopy", ordering, operation)) return;                                             \
    copy<T>(ordering, operation, rows, columns, alpha, {a, 1, lda}, {b, 1, ldb});                        \
  }                                                                                                      \
  OZR_API void ozr_trans_ozr_##p##imatcopy(char ordering, char operation, int64_t rows, int64_t columns, \
                                           T alpha, T* a, int64_t lda, int64_t ldb) {                    \
    if (refuses(#p "imatcopy", ordering, operation)) return;                                             \
    copy_in_place<T>(ordering, operation, rows, columns, alpha, a, lda, ldb);                            \
  }                                                                                                      \
  /* With a distance between neighbours in a column, or in a row of a row-major matrix. */               \
  OZR_API void ozr_trans_ozr_##p##omatcopy2_seq(char ordering, char operation, int64_t rows,             \
                                                int64_t columns, T alpha, const T* a, int64_t lda,       \
                                                int64_t stridea, T* b, int64_t ldb, int64_t strideb) {   \
    if (refuses(#p "omatcopy2", ordering, operation)) return;                                            \
    copy<T>(ordering, operation, rows, columns, alpha, {a, stridea, lda}, {b, strideb, ldb});            \
  }

extern "C" {
OZR_FOR_ALL_TYPES(OZR_MATRIX_COPIES)
}
