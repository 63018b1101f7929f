// Classic sparse BLAS.
#include "ozr/spblas.h"

#include "bench/sparse_products.h"

namespace {

template <auto mv, auto mm, class I>
void multiply(const sparse_product<I>& p) {
  const char* const operation = p.transposed ? "T" : "N";
  const char description[] = {p.type, 'L', 'N', p.zero_based ? 'C' : 'F'};
  const I ld = p.ld();
  if (p.columns == 1)
    mv(operation, &p.order, &p.order, &p.alpha, description, p.values, p.column, p.row_start, p.row_start + 1,
       p.b, &p.beta, p.c);
  else
    mm(operation, &p.order, &p.columns, &p.order, &p.alpha, description, p.values, p.column, p.row_start,
       p.row_start + 1, p.b, &ld, &p.beta, p.c, &ld);
}

const bool added =
    measure(multiply<ozr_spblas_ozr_dcsrmv, ozr_spblas_ozr_dcsrmm, std::int64_t>, "") &&
    measure(multiply<ozr_spblas_lp64_ozr_dcsrmv, ozr_spblas_lp64_ozr_dcsrmm, std::int32_t>, "/lp64");

}  // namespace
