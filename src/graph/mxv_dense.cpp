// Products with a dense vector. The rows are cut into blocks of about equal work, which the threads share; a
// matrix that only has columns is multiplied on the calling thread. The result is dense where every row
// counts. Else the rows without entries are left out, and it is sparse.

#include <algorithm>
#include <cstddef>
#include <numeric>

#include "common/work_time.h"
#include "src/graph/services.h"
#include "src/graph/vector_product.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::graph {
namespace {

// Results are 32 bits wide, of whatever type.
using word = std::uint32_t;

// The arrays of a form as the kernels take them, from any line on.
class kernel_arrays {
 public:
  // Row by row 64-bit indices are read from their 32-bit copy, where there is one.
  kernel_arrays(const compressed_form& form, bool by_rows, type_code value_type, bool reads_values)
      : pointers_(form.pointers),
        indices_(by_rows && form.narrow_indices ? form.narrow_indices : form.indices),
        values_(reads_values ? form.values.data() : nullptr),
        value_type_(value_type),
        form_(form) {}

  // Results are listed in the matrix's own type.
  type_code index_type() const { return form_.indices.type(); }

  // y starts at line 0 in a product by rows, and is whole in one by columns.
  void multiply(const core::graph::kernel_table<core::graph::mxv_kernel>& table, std::int64_t first,
                std::int64_t end, word* y, const void* x) const {
    const std::int64_t start = form_.start(first);
    kernel_for(table, pointers_.type(), indices_.type(), value_type_)(
        first, end, y, x, values_ ? advance(values_, start, value_type_) : nullptr,
        advance(pointers_.data(), first, pointers_.type()), advance(indices_.data(), start, indices_.type()));
  }

 private:
  static const void* advance(const void* array, std::int64_t elements, type_code type) {
    return static_cast<const char*>(array) + elements * size_of(type);
  }

  const array_slot &pointers_, &indices_;
  const void* values_;
  type_code value_type_;
  compressed_form form_;
};

// Moves the results of the rows with entries to the front and lists these rows. False when there are more or
// fewer of them than the list has room for.
bool drop_empty_rows(const compressed_form& by_rows, word* y, void* listed, type_code list_type,
                     std::int64_t room) {
  return with_index_type(by_rows.pointers.type(), [&]<class P>() {
    return with_index_type(list_type, [&]<class I>() {
      const P* const pointers = by_rows.pointers.as<P>();
      I* const rows = static_cast<I*>(listed);
      std::int64_t kept = 0;
      for (std::int64_t row = 0; row < by_rows.lines(); ++row) {
        const std::int64_t first = row;
        while (row < by_rows.lines() && pointers[row] != pointers[row + 1]) ++row;
        const std::int64_t count = row - first;  // of rows with entries, up to the next one without
        if (count > room - kept) return false;
        std::copy_n(y + first, count, y + kept);
        std::iota(rows + kept, rows + kept + count, static_cast<I>(first));
        kept += count;
      }
      return kept == room;
    });
  });
}

// What the second phase fills is for the caller to attach.
void start_phases(const vector_product& product) {
  vector& w = product.w;
  product.leave_shared_arrays_to_x();
  w.values.clear();
  w.indices.clear();
  w.length = w.entries = product.a.row_count();
}

// Leaves the first values to w, for the listed rows.
void make_sparse(const vector_product& product, workspace<std::byte>& listed, type_code index_type,
                 std::int64_t kept) {
  vector& w = product.w;
  if (!product.shares_values()) w.values.shrink(kept * sizeof(word));
  w.indices.leave_to(product.x.indices);
  // The caller who brings the values of a second phase gets the list too.
  if (product.stage == request::second_phase) {
    w.indices.borrow(listed.release_to_owner(), index_type);
  } else {
    w.indices.adopt(listed.release_to_owner(), index_type);
  }
  w.storage = w.format = sparse;
}

status multiply(const dense_kernels& kernels, const vector_product& product, bool by_rows) {
  const auto& [w, mask, accumulator, a, x, how, stage] = product;
  const bool accumulates = accumulator != OZR_GRAPH_REPLACE;
  const auto& tables = !by_rows ? kernels.by_columns : accumulates ? kernels.accumulating : kernels.by_rows;
  const auto& table = *tables[!a.values_ignored];
  const compressed_form rows = a.rows(), form = by_rows ? rows : a.columns();
  const kernel_arrays arrays(form, by_rows, x.values.type(), !a.values_ignored);

  // The result is computed in w's own array, unless x has the same one, or in a new array.
  const bool into_w = w.length > 0 || stage == request::second_phase;
  const bool shares_x = into_w && product.shares_values();
  if (into_w && !w.values) return status::invalid;
  if (accumulates && (!into_w || shares_x)) return status::unsupported;

  const bool keep_rows = accumulates || (how.keep_pattern && mask);
  if (by_rows || !keep_rows) {
    const status counted = by_rows ? balance_lines(rows) : count_empty_lines(rows);
    if (counted != status::success) return counted;
  }
  const std::int64_t row_count = a.row_count();
  const std::int64_t kept = keep_rows ? row_count : row_count - rows.empty_lines;
  workspace<word> fresh;
  workspace<std::byte> listed;
  if (!into_w || shares_x) {
    fresh = workspace<word>(row_count, array_alignment);
    if (!fresh) return status::no_memory;
  }
  if (kept > 0 && kept < row_count) {
    listed = workspace<std::byte>(kept * size_of(arrays.index_type()), array_alignment);
    if (!listed) return status::no_memory;
  }

  word* const y = fresh ? fresh.data() : w.values.as<word>();
  if (by_rows) {
    const std::int64_t* const bounds = rows.balance.bounds.get();
    const work_time work = kernels.takes_any ? lines_time(0, row_count) : lines_time(row_count, a.of.entries);
    // The balance may have been made under another limit.
    const int threads = is_worth_threads(work) ? thread_budget() : 1;
    const std::int64_t parts = threads == 1 ? 1 : rows.balance.parts;
    parallel_pieces(threads, parts, [&](std::int64_t part) {
      const range own = parts == 1 ? range{0, row_count} : range{bounds[part], bounds[part + 1]};
      arrays.multiply(table, own.begin, own.end, y + own.begin, x.values.data());
    });
  } else {
    if (!accumulates) std::fill_n(y, row_count, kernels.none);
    arrays.multiply(table, 0, form.lines(), y, x.values.data());
  }
  if (listed && !drop_empty_rows(rows, y, listed.data(), arrays.index_type(), kept)) return status::failed;

  if (shares_x) std::copy_n(y, kept, w.values.as<word>());
  if (!into_w) {
    w.values.adopt(fresh.release_to_owner(), kernels.result);
    w.storage = w.format = dense;
  }
  w.length = row_count;
  w.entries = kept;
  if (kept < row_count) make_sparse(product, listed, arrays.index_type(), kept);
  return status::success;
}

}  // namespace

status multiply_dense(const dense_kernels& kernels, const vector_product& product) {
  const auto& [w, mask, accumulator, a, x, how, stage] = product;
  const bool accumulates = accumulator != OZR_GRAPH_REPLACE;
  if (w.length > 0 && w.format != dense) return status::invalid;
  if (mask && !how.keep_pattern && !how.structural_mask && !accumulates) return status::unsupported;

  if (!product.mask_fits()) return status::invalid;
  const bool by_rows = a.rows().has_arrays();
  const compressed_form form = by_rows ? a.rows() : a.columns();
  if (!form.has_arrays()) {
    return a.rows().complete() || a.columns().complete() ? status::invalid : status::failed;
  }
  if (!is_readable(x)) return status::invalid;
  const type_code type = x.values.type();
  if (!a.values_ignored && type != form.values.type()) return status::unsupported;
  if (kernels.reads_own_type_only && type != kernels.result) return status::unsupported;
  if (accumulates && accumulator != kernels.accumulator) return status::unsupported;

  switch (stage) {
    case request::first_phase:
      if (&w == &x) return status::invalid;
      start_phases(product);
      return status::success;
    case request::second_phase:
      if (&w == &x) return status::invalid;
      [[fallthrough]];
    case request::whole:
      return multiply(kernels, product, by_rows);
  }
  return status::success;  // of a request that asks for nothing
}

}  // namespace ozr::graph
