// Sequential kernels of the core's sparse BLAS, asked for by
// what they do, and the words in which they are asked for.
#pragma once

#include <cstdint>

#include "common/element.h"
#include "common/operation.h"

namespace ozr {

// How a matrix follows from its stored entries. One triangle gives all but the general and the diagonal one.
enum class structure : std::uint8_t { general, symmetric, hermitian, triangular, antisymmetric, diagonal };

// Names a kernel. Flags without a meaning for the structure are ignored.
struct kernel_code {
  operation op = operation::plain;
  structure type = structure::general;
  bool lower = false;
  bool unit = false;
  bool zero_based = false;
  bool row_major = false;
};

// How to ask for op(A). The core only transposes where that makes a difference: an antisymmetric matrix, for
// one, becomes its transpose by a change of sign.
struct kernel_request {
  operation op;
  structure type;
  bool negated;  // the kernel needs -alpha
};

template <class T>
constexpr kernel_request request_kernel(operation op, structure type, bool unit) {
  const bool transposed = transposes(op), conjugated = is_complex<T> && conjugates(op);
  const operation kept = conjugated ? operation::conjugated : operation::plain;
  switch (type) {
    case structure::general:
    case structure::triangular:
      return {transposed ? on_transpose(kept) : kept, type, false};
    case structure::hermitian:
      if (!is_complex<T>) return {kept, structure::symmetric, false};
      return {transposed != conjugated ? operation::transposed : operation::plain, type, false};
    case structure::antisymmetric:
      return {kept, type, transposed};
    case structure::diagonal:
      return {unit ? operation::plain : kept, type, false};
    case structure::symmetric:
      break;
  }
  return {kept, type, false};
}

namespace core {

// Arguments of the kernels, all by address. CSR matrices come as values, column indices, and start and end of
// each row; entry p of a row lies at values[p - row_start[0]]. With beta 0 the output isn't read.
template <class T, class I>
using csr_mv_function = void(const I* rows, const I* columns, const T* alpha, const T* values,
                             const I* column_index, const I* row_start, const I* row_end, const T* x, T* y,
                             const T* beta);
template <class T, class I>
using csr_mm_function = void(const I* rows, const I* width, const I* columns, const T* alpha, const T* values,
                             const I* column_index, const I* row_start, const I* row_end, const T* b,
                             const I* ldb, T* c, const I* ldc, const T* beta);

// Solves work in place. Triangular ones ignore alpha, diagonal ones apply it.
template <class T, class I>
using csr_sv_function = void(const I* order, const T* alpha, const T* values, const I* column_index,
                             const I* row_start, const I* row_end, T* y);
// other_base is 1 when the index arrays count from the other base than the kernel's code says, else 0.
template <class T, class I>
using csr_sm_function = void(const I* order, const I* width, const T* alpha, const T* values,
                             const I* column_index, const I* row_start, const I* row_end, T* c, const I* ldc,
                             const I* other_base);

// COO products with a vector add to y, those with a matrix apply beta. Solves find alpha applied.
template <class T, class I>
using coo_mv_function = void(const I* rows, const I* columns, const T* alpha, const T* values,
                             const I* row_index, const I* column_index, const I* nnz, const T* x, T* y);
template <class T, class I>
using coo_mm_function = void(const I* width, const I* rows, const I* columns, const T* alpha, const T* values,
                             const I* row_index, const I* column_index, const I* nnz, const T* b,
                             const I* ldb, T* c, const I* ldc, const T* beta);
template <class T, class I>
using coo_sv_function = coo_mv_function<T, I>;
template <class T, class I>
using coo_sm_function = void(const I* width, const I* rows, const I* columns, const T* alpha, const T* values,
                             const I* row_index, const I* column_index, const I* nnz, T* c, const I* ldc);

// DIA kernels add to an output that beta is applied to, and solve where alpha is. The triangular solves get
// four bounds that find_diagonals has set.
template <class T, class I>
using dia_mv_function = void(const I* rows, const I* columns, const T* alpha, const T* values, const I* ld,
                             const I* distances, const I* diagonals, const T* x, T* y);
template <class T, class I>
using dia_mm_function = void(const I* width, const I* rows, const I* columns, const T* alpha, const T* values,
                             const I* ld, const I* distances, const I* diagonals, const T* b, const I* ldb,
                             const T* beta, T* c, const I* ldc);
template <class T, class I>
using dia_sv_function = void(const I* order, const T* values, const I* ld, const I* distances, T* y,
                             const I* bound1, const I* bound2, const I* bound3, const I* bound4);
template <class T, class I>
using dia_sm_function = void(const I* width, const I* order, const T* values, const I* ld, const I* distances,
                             const I* diagonals, T* c, const I* ldc, const I* bound1, const I* bound2,
                             const I* bound3, const I* bound4);
template <class T, class I>
using dia_diagonal_sv_function = void(const I* order, const T* values, const I* ld, const I* distances,
                                      const I* diagonals, T* y);
template <class T, class I>
using dia_diagonal_sm_function = void(const I* order, const I* width, const T* values, const I* ld,
                                      const I* distances, const I* diagonals, T* c, const I* ldc);

// The kernel of a code, which does the whole problem in one call, or null when the core has none. Every code
// that request_kernel leads to has one.
template <class T, class I>
csr_mv_function<T, I>* csr_mv_kernel(const kernel_code& code);
template <class T, class I>
csr_mm_function<T, I>* csr_mm_kernel(const kernel_code& code);
template <class T, class I>
csr_sv_function<T, I>* csr_sv_kernel(const kernel_code& code);
template <class T, class I>
csr_sm_function<T, I>* csr_sm_kernel(const kernel_code& code);
template <class T, class I>
coo_mv_function<T, I>* coo_mv_kernel(const kernel_code& code);
template <class T, class I>
coo_mm_function<T, I>* coo_mm_kernel(const kernel_code& code);
template <class T, class I>
coo_sv_function<T, I>* coo_sv_kernel(const kernel_code& code);
template <class T, class I>
coo_sm_function<T, I>* coo_sm_kernel(const kernel_code& code);
template <class T, class I>
dia_mv_function<T, I>* dia_mv_kernel(const kernel_code& code);
template <class T, class I>
dia_mm_function<T, I>* dia_mm_kernel(const kernel_code& code);
template <class T, class I>
dia_sv_function<T, I>* dia_sv_kernel(const kernel_code& code);
template <class T, class I>
dia_sm_function<T, I>* dia_sm_kernel(const kernel_code& code);
template <class T, class I>
dia_diagonal_sv_function<T, I>* dia_diagonal_sv_kernel(const kernel_code& code);
template <class T, class I>
dia_diagonal_sm_function<T, I>* dia_diagonal_sm_kernel(const kernel_code& code);

}  // namespace core
}  // namespace ozr
