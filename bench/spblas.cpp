// Classic sparse BLAS.
#include "ozr/spblas.h"

#include "bench/sparse_products.h"
#include "bench/stored_products.h"

namespace {

// Registers timings of the classic sparse products while static objects are initialised. multiply
// turns a sparse_product into a call on compressed rows, for one vector or for several columns.
// The four functions after it pass the ready arrays of a banded_matrix to the block, coordinate,
// diagonal and skyline routines, so building the formats is not part of the product.
template <auto mv, auto mm, class I>
void multiply(const sparse_product<I>& p) {
  const char* const operation = p.transposed ? "T" : "N";
  // Four letters read by position, with no terminating zero. Only the first and the last depend on
  // the product; the last tells whether indices count from 0 (C) or from 1 (F).
  const char description[] = {p.type, 'L', 'N', p.zero_based ? 'C' : 'F'};
  const I ld = p.ld();
  // The vector routine takes no leading dimensions, so a single column goes there and ld is left
  // unused.
  if (p.columns == 1)
    mv(operation, &p.order, &p.order, &p.alpha, description, p.values, p.column, p.row_start, p.row_start + 1,
       p.b, &p.beta, p.c);
  else
    mm(operation, &p.order, &p.columns, &p.order, &p.alpha, description, p.values, p.column, p.row_start,
       p.row_start + 1, p.b, &ld, &p.beta, p.c, &ld);
}

// 20000 blocks of 3 rows make 60000. The routines take it by address.
constexpr std::int64_t order = banded_matrix::order;

void multiply_blocks(banded_matrix& a) {
  ozr_spblas_ozr_dbsrgemv("N", &a.blocks, &a.block_size, a.block_values.data(), a.block_start.data(),
                          a.block_column.data(), a.x.data(), a.y.data());
}
void multiply_entries(banded_matrix& a) {
  // The coordinate format has no row pointers, so the routine must be told the number of entries.
  const std::int64_t count = a.row.size();
  ozr_spblas_ozr_dcoogemv("N", &order, a.values.data(), a.row.data(), a.column.data(), &count, a.x.data(),
                          a.y.data());
}
void multiply_diagonals(banded_matrix& a) {
  // The second order is the leading dimension: each of the 17 diagonals takes a full column of
  // 60000 values.
  ozr_spblas_ozr_ddiagemv("N", &order, a.diagonal_values.data(), &order, a.distances.data(), &a.diagonals,
                          a.x.data(), a.y.data());
}
void multiply_skyline(banded_matrix& a) {
  // With beta = 0 each call overwrites y, so repeated iterations do not add up.
  const double one = 1, zero = 0;
  // The skyline arrays hold only entries with column at most row, hence the letters for a
  // symmetric matrix given by its lower triangle.
  ozr_spblas_ozr_dskymv("N", &order, &order, &one, "SLNF", a.skyline_values.data(), a.skyline_start.data(),
                        a.x.data(), &zero, a.y.data());
}

// measure returns true, so the chain runs through every registration in the order written. The
// variable exists only to make that happen before main.
const bool added_formats = measure("bsrgemv", multiply_blocks) && measure("coogemv", multiply_entries) &&
                           measure("diagemv", multiply_diagonals) && measure("skymv", multiply_skyline);

// The template argument for the index type must match the routines: 64-bit for the first pair,
// 32-bit for the lp64 pair, whose names get a suffix to stay distinct.
const bool added =
    measure(multiply<ozr_spblas_ozr_dcsrmv, ozr_spblas_ozr_dcsrmm, std::int64_t>, "") &&
    measure(multiply<ozr_spblas_lp64_ozr_dcsrmv, ozr_spblas_lp64_ozr_dcsrmm, std::int32_t>, "/lp64");

}  // namespace
