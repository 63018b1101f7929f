// Products with a vector, and what they share with products with a dense matrix. A call takes the function
// that an analysis has prepared for it. Otherwise one kernel reads the matrix as it is stored, whatever its
// type; lists of entries have kernels of their own.
#include "src/sparse/call.h"
#include "src/sparse/products.h"
#include "src/sparse/row_loop.h"
#include "src/spblas/coo.h"

namespace ozr::sparse {
namespace {

// A block is one element here. A block-diagonal matrix is read like a general one.
constexpr spblas::matrix_case read_entries(const descriptor& how, bool zero_based) {
  using enum matrix_type;
  return {.type = how.type == block_triangular ? triangular
                  : how.type == block_diagonal ? general
                                               : how.type,
          .lower = how.fill == fill_mode::lower,
          .unit = how.diagonal == diagonal_kind::unit,
          .zero_based = zero_based};
}

// Products with a matrix stored as a list of entries. The kernels get op and the sizes of A as it
// is stored, not those of op(A).
template <class T, class I>
status multiply_entries(const coo_storage<I>& a, operation op, const descriptor& how,
                        const dense_product<T, I>& p) {
  const T* const values = static_cast<const T*>(a.values);
  // Null values are let through only when there are no entries at all, so that the kernel is still
  // called for y.
  if (!values && a.nnz > 0) return status::unsupported;
  const spblas::matrix_case of = read_entries(how, a.index_base == 0);
  // By columns, a single column is a plain vector. By rows its elements stand a leading dimension
  // apart, at 0, 3, 6 for one of 3, so that case needs the kernel that knows about leading
  // dimensions.
  if (p.columns == 1 && !p.by_rows) {
    spblas::coo_mv(op, a.rows, a.columns, p.alpha, of, values, a.row_index, a.col_index, a.nnz, p.in, p.beta,
                   p.out);
  } else {
    spblas::coo_mm(op, a.rows, static_cast<I>(p.columns), a.columns, p.alpha, of, values, a.row_index,
                   a.col_index, a.nnz, p.in, static_cast<I>(p.ld_in), p.beta, p.out,
                   static_cast<I>(p.ld_out));
  }
  return status::success;
}

}  // namespace

template <class T, class I>
void multiply(const dense_product<T, I>& product) {
  const operand<T, I>& a = product.a;
  // Lines that don't gather may add to the same elements of y, so one call takes all of them. The
  // others are shared out by work: 8 columns count as 1 + 8 / 4 = 3 times a vector.
  if (!product.how.gathers()) return core::run(product, 0, a.lines);
  // Columns of a dense matrix cost a quarter of the first, as they follow each other.
  for_row_ranges(a.lines, element_time<T>(a) * (1 + product.columns / 4),
                 [&](std::int64_t begin, std::int64_t end) { core::run(product, begin, end); });
}

// Picks the way for a call whose arguments have been checked: the plan's function first, then the
// kernels for entries, then the one for lines.
template <class T, class I>
status multiply(const handle<I>& matrix, const plan_node<I>* plan, operation op, const descriptor& how,
                const dense_product<T, I>& product) {
  dense_product<T, I> whole = product;
  whole.how = read_lines(matrix.format, op, how);
  // The function gets the product before its operand is set and has to find its arrays through the
  // matrix. The plan must have a callback made for the same T and I, as neither is checked here.
  // Its status is final: a failure doesn't lead back to the ordinary way.
  if (plan) return reinterpret_cast<prepared_product<T, I>*>(plan->callback)(matrix, *plan, whole);
  if (matrix.format == storage_format::coo) {
    // This storage has another layout than that of lines, so it has to be handled before an
    // operand is made from it.
    return multiply_entries(*reinterpret_cast<const coo_storage<I>*>(matrix.storage), op, how, product);
  }
  if (!has_lines(matrix.format)) return status::unsupported;
  whole.a = operand<T, I>(matrix.format, *matrix.storage);
  if (whole.a.is_pattern()) return status::unsupported;
  multiply(whole);
  return status::success;
}

template <class T, class I>
status mv(const handle<I>* matrix, plan_list plans, operation op, const descriptor& how, T alpha, const T* x,
          T beta, T* y) {
  const status checked = check_call<T>(matrix, op, how, x, y);
  if (checked != status::success) return checked;
  // Mirroring an entry swaps its row and column. In a matrix of 2 x 3, entry (0, 2) would also
  // count as (2, 0) and reach past the two elements of y.
  if (is_symmetric(how.type) && matrix->rows != matrix->columns) return status::invalid;
  const dense_product<T, I> product{.alpha = alpha, .in = x, .beta = beta, .out = y};
  return multiply(*matrix, find_plan(matrix->plans[plans], op, how), op, how, product);
}

#define OZR_INSTANTIATE(p, T, w, I)                                                             \
  template void multiply(const dense_product<T, I>&);                                           \
  template status multiply(const handle<I>&, const plan_node<I>*, operation, const descriptor&, \
                           const dense_product<T, I>&);                                         \
  template status mv(const handle<I>*, plan_list, operation, const descriptor&, T, const T*, T, T*);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE)

}  // namespace ozr::sparse

// The number for op is turned into the enum as it is, so one that names no operation gets as far
// as check_call.
#define OZR_EXPORT(p, T, w, I)                                                                  \
  int ozr_sparse_##p##_mv_##w(int32_t op, T alpha, const ozr_sparse_matrix_##w* matrix,         \
                              ozr_sparse_descriptor descriptor, const T* x, T beta, T* y) {     \
    using namespace ozr::sparse;                                                                \
    return static_cast<int>(                                                                    \
        mv<T, I>(matrix, mv_plans, ozr::operation{op}, decode(descriptor), alpha, x, beta, y)); \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
