// Sums and products of two CSR matrices, with indices that count from 1. The
// core forms the rows of the result. What is left to do here: row pointers
// from the lengths of rows, and rows in order where the caller wants them so.
#include "common/core/spblas.h"
#include "ozr/spblas.h"
#include "src/spblas/matrix_case.h"
#include "src/spblas/row_pointers.h"

namespace ozr::spblas {
namespace {

// The core has another kernel for transposed products from this order on, and wants the size of its blocks.
constexpr int smallest_blocked_product = 28000;
constexpr int product_block = 4000;

// The kernels write the sum to c, jc and ic, or just count its rows, as the request says. Both
// take scalars by address, hence the named constants.
template <class T, class I>
void add(operation op, const I* request, I sort, I m, I n, const T* a, const I* ja, const I* ia, T beta,
         const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic, I nzmax, I* info) {
  using kernels = core::csr<T, I>;
  // The plain kernel takes a range of rows, here 1 to m, which is all of them.
  if (op == operation::plain) {
    const I first = 1;
    kernels::add(&first, &m, request, &sort, a, ja, ia, &beta, b, jb, ib, c, jc, ic, &nzmax, info);
  } else {
    // Tells the one transposing kernel whether to conjugate as well: 1 if so, else 0.
    const I conjugated = conjugates(op), four = 4;
    kernels::add_transposed(&conjugated, &m, &n, request, &sort, a, ja, ia, &beta, b, jb, ib, c, jc, ic,
                            &nzmax, &four, info);
  }
  // Request 1 only counts, so ic holds lengths that have to be summed. Rows of 2, 0 and 3 entries
  // give the pointers 1, 3, 3, 6. After other requests ic is left as it is.
  if (*request == 1) add_up_rows(ic, m, info);
}

// C := op(A) B. The matrices A and B aren't const because the sort option may reorder their rows
// in place.
template <class T, class I>
void multiply(operation op, const I* request, I sort, I m, I n, I k, T* a, I* ja, const I* ia, T* b, I* jb,
              const I* ib, T* c, I* jc, I* ic, I nzmax, I* info) {
  using kernels = core::csr<T, I>;
  // A is m by n, so B has n rows in a plain product and m in a transposed one. C has m or n rows,
  // the other way round.
  const bool plain = op == operation::plain;
  const I zero = 0, one = 1, b_rows = plain ? n : m;
  // One pointer more than C has rows. The lower bound of -1 turns a negative order into a count of
  // 0. A request of 2 relies on the pointers of an earlier call, so they aren't cleared.
  if (*request <= 1) std::fill_n(ic, std::max<I>(plain ? m : n, -1) + 1, I(0));
  // The option is a choice among combinations: 3 sorts A and B, 5 only B, and 0 neither. A has m
  // rows whatever the operation.
  if (sort == 1 || sort == 3 || sort == 4 || sort == 6) kernels::sort_rows(&one, &m, ia, ja, a);
  if (sort == 2 || sort == 3 || sort == 5 || sort == 6) kernels::sort_rows(&one, &b_rows, ib, jb, b);

  if (!plain) {
    const I conjugated = conjugates(op), four = 4, block = product_block;
    const std::int32_t narrow_one = 1;  // in both widths
    // n is the number of rows of a transposed product: 27999 still goes to the simpler kernel,
    // 28000 to the blocked one.
    if (n < smallest_blocked_product)
      kernels::multiply_transposed(&conjugated, &m, &n, &k, request, &four, a, ja, ia, b, jb, ib, c, jc, ic,
                                   &nzmax, info);
    else
      kernels::multiply_blocked(&conjugated, &m, &n, &k, request, &sort, &block, a, ja, ia, b, jb, ib, c, jc,
                                ic, &nzmax, &narrow_one, info);
    // The transposing kernels need one call; the loop below is for the plain one.
    return;
  }
  // A kernel that turns request 1 into 0 wants another call, to fill in the rows that it has counted.
  for (I asked = *request;; asked = 2) {
    kernels::multiply(&one, &m, &k, request, &sort, a, ja, ia, b, jb, ib, c, jc, ic, &nzmax, &zero, &one,
                      info);
    // The kernel may change *request, so `asked` keeps what this pass began with. Request 1 turned
    // into 0 gives a second pass; there `asked` is 2, so the loop can't run a third time.
    const bool goes_on = *request == 0 && asked == 1;
    // After counting, ic gets its sums, which the second pass needs in order to place the rows.
    // Otherwise the rows are filled in and get sorted, unless the option is 4 to 7.
    if (*request == 1 || goes_on)
      add_up_rows(ic, m, info);
    else if (sort < 4 || sort > 7)
      kernels::sort_rows(&one, &m, ic, jc, c);
    if (!goes_on) return;
  }
}

// The product goes to a dense c, so there is no request, no counting and no sorting. Only the
// transposing kernel is told n, the number of rows of its result.
template <class T, class I>
void multiply_dense(operation op, I m, I n, I k, const T* a, const I* ja, const I* ia, const T* b,
                    const I* jb, const I* ib, T* c, I ldc) {
  using kernels = core::csr<T, I>;
  const I zero = 0, one = 1, conjugated = conjugates(op);
  if (op == operation::plain)
    kernels::multiply_dense(&zero, &one, &m, &k, a, ja, ia, b, jb, ib, c, &ldc);
  else
    kernels::multiply_dense_transposed(&conjugated, &m, &n, &k, a, ja, ia, b, jb, ib, c, &ldc);
}

}  // namespace
}  // namespace ozr::spblas

using namespace ozr::spblas;

// There is no descriptor from the caller: the fixed "GUNF" stands for a general matrix that counts
// from 1. `request` stays a pointer because the kernel may write to it and the code above reads it
// again.
#define OZR_EXPORTS(p, T, w, I)                                                                              \
  void ozr_spblas_##w##ozr_##p##csradd(const char* trans, const I* request, const I* sort, const I* m,       \
                                       const I* n, const T* a, const I* ja, const I* ia, const T* beta,      \
                                       const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic,             \
                                       const I* nzmax, I* info) {                                            \
    add(parse_operation(csr_sums, "GUNF", *trans), request, *sort, *m, *n, a, ja, ia, *beta, b, jb, ib, c,   \
        jc, ic, *nzmax, info);                                                                               \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##csrmultcsr(const char* trans, const I* request, const I* sort, const I* m,   \
                                           const I* n, const I* k, T* a, I* ja, const I* ia, T* b, I* jb,    \
                                           const I* ib, T* c, I* jc, I* ic, const I* nzmax, I* info) {       \
    multiply(parse_operation(csr_sums, "GUNF", *trans), request, *sort, *m, *n, *k, a, ja, ia, b, jb, ib, c, \
             jc, ic, *nzmax, info);                                                                          \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##csrmultd(const char* trans, const I* m, const I* n, const I* k, const T* a,  \
                                         const I* ja, const I* ia, const T* b, const I* jb, const I* ib,     \
                                         T* c, const I* ldc) {                                               \
    multiply_dense(parse_operation(csr_sums, "GUNF", *trans), *m, *n, *k, a, ja, ia, b, jb, ib, c, *ldc);    \
  }
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
