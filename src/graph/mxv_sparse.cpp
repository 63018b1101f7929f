// Products with a sparse vector, on the calling thread. The columns that x selects go into a hash table by
// row, and the result is collected from it. The table belongs to a record that a first phase leaves with w.
//
// A mask marks its rows in the table first. One that is much longer than the work, or lists every place, is
// applied to the finished table instead.

#include <algorithm>
#include <cstddef>

#include "src/graph/mask.h"
#include "src/graph/services.h"
#include "src/graph/vector_product.h"

namespace ozr::graph {
namespace {

using kept_table = owned_record<ozr_graph_mxspv_multistage>;

// Null when memory is refused.
kept_table new_table(std::int64_t size, type_code values) {
  kept_table table(new_record<ozr_graph_mxspv_multistage>());
  workspace<std::int64_t> keys(size, array_alignment), counts(2, array_alignment);
  workspace<std::byte> slots(size * size_of(values), array_alignment);
  if (!table || !keys || !counts || !slots) return nullptr;
  std::fill(keys.begin(), keys.end(), 0);
  table->size = table->slots_per_slice = size;
  table->keys.reset(keys.release_to_owner());
  table->values.reset(slots.release_to_owner());
  table->counts.reset(counts.release_to_owner());
  table->slices = 1;
  return table;
}

void count_results(ozr_graph_mxspv_multistage& table) {
  const std::int64_t* const keys = table.keys.get();
  table.counts.get()[0] = 0;
  table.counts.get()[1] = std::count_if(keys, keys + table.size, [](std::int64_t key) {
    return hash_table::state_of(key) == hash_table::valued;
  });
}
std::int64_t results_in(const ozr_graph_mxspv_multistage& table) { return table.counts.get()[1]; }

// The finished table, or null when memory is refused.
kept_table multiply(const sparse_kernel& kernel, const vector_product& product) {
  const operand& a = product.a;
  selected_columns columns = {a.columns(), product.x, !a.values_ignored, true, {}};
  const auto size_for = [&](std::int64_t marks) {
    return hash_table::size_for(std::min(columns.work(), a.row_count()), marks);
  };
  kept_table made;
  if (!product.mask || product.mask->entries == 0) {
    made = new_table(size_for(0), kernel.result);
    if (made) kernel.fill(hash_table(*made), columns);
  } else {
    constexpr double least_work = 0.05;  // products for each entry of a mask that is worth marking
    const vector_mask mask(*product.mask, product.how.complement);
    bool marks_first = false;
    if (!mask.is_full()) {
      columns.admits_others = mask.complement();
      columns.rows = mask.rows();
      marks_first = least_work * static_cast<double>(mask.entries()) <= static_cast<double>(columns.work());
    }
    if (!marks_first) columns.admits_others = true;
    made = new_table(size_for(marks_first ? mask.entries() : 0), kernel.result);
    if (!made) return nullptr;
    const hash_table table(*made);
    if (marks_first) mask.seed(table);
    kernel.fill(table, columns);
    if (!marks_first) mask.filter(table);
  }
  if (made) count_results(*made);
  return made;
}

// Writes the results, ordered by row. False when the core can't sort them.
bool collect(const ozr_graph_mxspv_multistage& from, type_code index_type, type_code value_type,
             void* indices, void* values) {
  const hash_table table(from);
  const std::int64_t count = results_in(from);
  return with_index_type(index_type, [&]<class I>() {
    I* const rows = static_cast<I*>(indices);
    I* next = rows;
    for (std::int64_t slot = 0; slot < table.size(); ++slot) {
      const std::int64_t key = table.key_at(slot);
      if (hash_table::state_of(key) == hash_table::valued) *next++ = static_cast<I>(hash_table::row_of(key));
    }
    if (kernel_for(core::graph::sort1, type_code::int64, index_type, type_code::fp32)(count, rows) != 0) {
      core::print("Failed to sort the output indices \n");
      return false;
    }
    with_moved_type(value_type, [&]<class V>() {
      std::transform(rows, rows + count, static_cast<V*>(values),
                     [&](I row) { return table.values<V>()[table.slot_of(row)]; });
    });
    return true;
  });
}

// The second phase: the caller has attached arrays for the results.
status fill_output(const sparse_kernel& kernel, const vector_product& product) {
  vector& w = product.w;
  if (!w.kept) return status::invalid;
  const std::int64_t count = results_in(*w.kept);
  const type_code index_type = product.a.columns().indices.type();
  if (count > 0) {
    const bool fits = w.entries >= count && w.indices && w.values && w.indices.type() == index_type &&
                      size_of(w.values.type()) == size_of(kernel.result);
    if (!fits) return status::invalid;
    if (!collect(*w.kept, index_type, kernel.result, w.indices.data(), w.values.data())) {
      return status::failed;
    }
  }
  w.indices.borrow(w.indices.data(), index_type);
  w.values.borrow(w.values.data(), kernel.result);
  w.entries = count;
  w.length = product.a.row_count();
  w.storage = w.format = sparse;
  w.kept.reset();
  return status::success;
}

}  // namespace

status multiply_sparse(const sparse_kernel& kernel, const vector_product& product) {
  const auto& [w, mask, accumulator, a, x, how, stage] = product;
  const type_code index_type = x.indices.type();
  const compressed_form rows = a.rows(), columns = a.columns();
  if (accumulator != OZR_GRAPH_REPLACE || !is_known(stage)) return status::unsupported;
  if (!product.x_is_gone()) {
    for (const array_slot* indices : {&rows.indices, &columns.indices}) {
      if (*indices && indices->type() != index_type) return status::unsupported;
    }
    const array_slot& values = columns.values ? columns.values : rows.values;
    if (!a.values_ignored && values.type() != x.values.type()) return status::unsupported;
  }
  if (stage == request::second_phase) return fill_output(kernel, product);

  if (w.kept || !is_index(index_type) || !is_readable(x)) return status::invalid;
  if (!product.mask_fits() || (mask && !is_readable(*mask))) return status::invalid;
  const status built = build_form(columns, true);
  if (built != status::success) return built;
  if (!columns.has_arrays()) return status::invalid;

  kept_table table = multiply(kernel, product);
  if (!table) return status::no_memory;
  const std::int64_t count = results_in(*table), length = a.row_count();
  workspace<std::byte> indices_made, values_made;
  if (stage == request::whole) {
    indices_made = workspace<std::byte>(count * size_of(index_type), array_alignment);
    values_made = workspace<std::byte>(count * size_of(kernel.result), array_alignment);
    if (!indices_made || !values_made) return status::no_memory;
    if (!collect(*table, index_type, kernel.result, indices_made.data(), values_made.data())) {
      return status::failed;
    }
  }

  // W may be x or the mask: it changes last.
  product.leave_shared_arrays_to_x();
  w = {};
  w.length = length;
  w.entries = count;
  w.storage = w.format = sparse;
  if (stage == request::whole) {
    w.indices.adopt(indices_made.release_to_owner(), index_type);
    w.values.adopt(values_made.release_to_owner(), kernel.result);
  } else {
    w.kept = std::move(table);
  }
  return status::success;
}

}  // namespace ozr::graph
