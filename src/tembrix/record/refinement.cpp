// Refines the solution in a factor record by exactly the steps that the control array asks for:
//
//   r = op(A) x - b,   op(A) d = r,   x = x - d
//
// Each rank multiplies its own rows on the calling thread, rank 0 gets the sum, and the ranks solve for d.
// `work_vector` holds all of x for the product, and still does in the end. When a solve fails, x stays as the
// step before left it.
#include <algorithm>
#include <cstdint>

#include "common/tembrix/factor_form.h"
#include "src/spblas/csr.h"
#include "src/tembrix/record/rows.h"
#include "src/tembrix/record/steps.h"

namespace ozr::tembrix {
namespace {

// y += what this rank's rows give of op(A) x. Their arrays count from the first row start.
template <class T, class Int>
void add_product(const pds_factor_record<Int>& record, const record_rows<Int>& rows, const T* x, T* y) {
  if (rows.own.empty()) return;
  const Int* const start = record.input_row_starts;
  const operation op = matrix_operation(record.control[control::solve_op]);
  const T* const a = static_cast<const T*>(record.input_values);
  if (record.both_triangles) {
    spblas::csr_mv<T, Int>(op, rows.own.size(), rows.n, T(1), {.zero_based = start[0] == 0}, a,
                           record.input_columns, start, start + 1, transposes(op) ? x + rows.own.begin : x,
                           T(1), transposes(op) ? y : y + rows.own.begin);
    return;
  }
  const int sign = record.matrix_type == 6 ? 1 : -1;
  const int op_sign = op == (sign > 0 ? operation::conj_transposed : operation::transposed) ? -1 : 1;
  const sparse::row_view<Int> upper(rows.own.size(), rows.n, start[0], start, record.input_columns);
  for (std::int64_t line = 0, row = rows.own.begin; line < upper.lines; ++line, ++row) {
    T sum{};
    for (std::int64_t p = upper.begin(line); p < upper.end(line); ++p) {
      const std::int64_t column = upper.column(p);
      const T value = mirror(a[p], op_sign);
      sum += value * x[column];
      if (column != row) y[column] += mirror(value, sign) * x[row];
    }
    y[row] += sum;
  }
}

// Lends the record other vectors, whole and on rank 0, for as long as it lives.
template <class Int>
class slot_guard {
 public:
  slot_guard(pds_factor_record<Int>& record, void* b, void* x)
      : record_(record),
        rhs_(std::exchange(record.rhs, b)),
        solution_(std::exchange(record.solution, x)),
        overwrites_(std::exchange(record.control[control::overwrite_rhs], 0)),
        distribution_(std::exchange(record.control[control::distributed_input], distribution::all_on_root)) {}
  ~slot_guard() {
    record_.rhs = rhs_;
    record_.solution = solution_;
    record_.control[control::overwrite_rhs] = overwrites_;
    record_.control[control::distributed_input] = distribution_;
  }
  slot_guard(const slot_guard&) = delete;

 private:
  pds_factor_record<Int>& record_;
  void *rhs_, *solution_;
  Int overwrites_, distribution_;
};

// The rows of a vector that a rank holds, in columns just as long.
template <class T>
struct held_rows {
  T* values;
  range rows;

  // Calls visit(own value, the same in `whole`).
  template <class Visit>
  void beside(vectors<std::remove_const_t<T>> whole, const Visit& visit) const {
    for (std::int64_t j = 0; j < whole.count; ++j) {
      for (std::int64_t i = 0; i < rows.size(); ++i)
        visit(values[i + j * rows.size()], whole.column(j)[rows.begin + i]);
    }
  }
};

}  // namespace

template <class T, class Int>
std::int64_t refine_record(const record_ranks<Int>& ranks) {
  pds_factor_record<Int>& record = ranks.record;
  const record_rows<Int> rows = rows_of(record);
  const std::int64_t n = rows.n, columns = std::max<Int>(record.nrhs, 0), values = n * columns;
  record_array<T> residual, correction;
  const std::int64_t room = (record.refine_double_buffers ? 2 : 1) * values + 1;
  if (!(residual = ranks.template array<T>(room)) || !(correction = ranks.template array<T>(room)))
    return step_status::no_memory;

  if (!ranks.is_distributed) record.control[control::distributed_input] = distribution::all_on_root;
  const Int mode = record.control[control::distributed_input];
  const range all{0, n}, on_root = record.rank == 0 ? all : range{};
  const bool x_on_root = mode == distribution::all_on_root || mode == distribution::x_on_root;
  const held_rows<const T> b{static_cast<const T*>(record.rhs),
                             mode == distribution::all_on_root ? on_root : rows.own};
  const held_rows<T> x{static_cast<T*>(record.solution), x_on_root                         ? on_root
                                                         : mode == distribution::x_by_rows ? rows.own
                                                                                           : all};
  const vectors<T> whole_x{static_cast<T*>(record.work_vector), n, columns}, r{residual.data(), n, columns};
  const auto copy_x = [&] {
    if (mode != distribution::x_by_rows) {
      if (!x.rows.empty() || !ranks.is_distributed) std::copy_n(x.values, values, whole_x.values);
      return;
    }
    std::fill_n(whole_x.values, values, T(0));
    x.beside(whole_x, [](T own, T& whole) { whole = own; });
    ranks.sum_to(0, whole_x.values, values);
  };

  std::int64_t status = 0;
  Int steps = 0;
  // Where a partial solve has left out rows of x, there is no residual.
  const bool is_part = cuts_backward(record.control[control::partial_solve]) && record.trailing_size < n;
  const Int most_steps = is_part ? 0 : record.control[control::refinement_limit];
  for (copy_x(); steps < most_steps && status == 0; copy_x()) {
    ranks.broadcast(whole_x.values, values);
    std::fill_n(r.values, values, T(0));
    for (std::int64_t j = 0; j < columns; ++j) add_product(record, rows, whole_x.column(j), r.column(j));
    b.beside(r, [](T given, T& rest) { rest -= given; });
    ranks.sum_to(0, r.values, values);

    const slot_guard lent(record, r.values, correction.data());
    if ((status = ranks.agree(solve_record<T>(ranks))) != 0) continue;
    if (!x_on_root) ranks.broadcast(correction.data(), values);
    x.beside({correction.data(), n, columns}, [](T& own, T change) { own -= change; });
    ++steps;
  }
  record.control[control::refinement_steps] = steps;
  return status == 0 || ranks.is_distributed ? status : step_status::no_memory;
}

#define OZR_EXPORT(b, field, Int, T)                                                        \
  template std::int64_t refine_record<T>(const record_ranks<Int>&);                         \
  OZR_EXPORT_STEP(ozr_pds_##b##pds_refinement_##field, in_core, Int, refine_record<T, Int>) \
  OZR_EXPORT_STEP(ozr_cpds_##b##refinement_##field, distributed, Int, refine_record<T, Int>)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)

}  // namespace ozr::tembrix
