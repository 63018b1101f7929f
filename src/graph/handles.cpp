// The functions on handles: creation, arrays in and out, properties and settings.

#include <type_traits>

#include "src/graph/form.h"
#include "src/graph/services.h"

namespace ozr::graph {
namespace {

// Allocates a record for the handle the caller will hold. The caller's variable is written after
// the allocation has succeeded, so on failure it keeps what it had.
template <class Record>
status create(Record** result) {
  if (!result) return status::invalid;
  Record* const made = new_record<Record>();
  if (!made) return status::no_memory;
  *result = made;
  return status::success;
}

// Releases a record and clears the caller's variable. A null address is invalid, while a null
// handle at a good address has a status of its own.
template <class Record>
status destroy(Record** record) {
  if (!record) return status::invalid;
  if (!*record) return status::null_handle;
  // The exchange nulls the variable as the releaser takes the record, so a second destroy through
  // the same variable ends with null_handle. Other copies of the handle aren't cleared and must
  // not be used afterwards.
  record_releaser()(std::exchange(*record, nullptr));
  return status::success;
}

// The other side shows the matrix as it was: new values outdate its values, and a new pattern all of it. An
// array that the caller has just handed back for this side goes on living here.
void drop_outdated(const compressed_form& other, const compressed_form& current, bool with_pattern) {
  // Has to come before the clearing below, which would otherwise drop an array that the current
  // side now refers to. Nine pairs are tried, since the caller may hand an array back in another
  // role than it had.
  for (array_slot* slot : {&other.pointers, &other.indices, &other.values}) {
    for (array_slot* taken : {&current.pointers, &current.indices, &current.values}) slot->leave_to(*taken);
  }
  // A full clear also takes the derived data and was_made with it.
  if (with_pattern) {
    other.clear();
  } else {
    // The pattern still holds, so pointers, indices and what was derived from them stay.
    other.values.clear();
  }
}

// Arrays for places where the matrix had none yet add to what the caller gave before, until a call has read
// it: that is how both sides come to stand beside each other. All others begin a new matrix.
status set_arrays(matrix* of, compressed_form::side_type side, std::int64_t rows, std::int64_t columns,
                  void* pointers, type_code pointer_type, void* indices, type_code index_type, void* values,
                  type_code value_type) {
  if (!of) return status::null_handle;
  // A type is checked just for an array that is there; for a null one it may be anything.
  if (rows < 1 || columns < 1 || (pointers && !is_index(pointer_type)) ||
      (indices && !is_index(index_type))) {
    return status::invalid;
  }
  // The form refers to the matrix's slots, so the borrows below change the matrix itself, and
  // lines() follows the new sizes.
  const compressed_form form(*of, side);
  const bool is_resized = rows != of->rows || columns != of->columns;
  // Must be worked out before the borrows, which fill the very slots tested here. A matrix that a
  // call has read counts as replaced even where the slots were empty.
  const bool replaces =
      (pointers && form.pointers) || (indices && form.indices) || (values && form.values) || of->in_use;
  const std::int64_t entries_before = of->entries;
  of->rows = rows;
  of->columns = columns;
  // Comes before the new arrays go in, because the narrow indices are set again further down.
  if (pointers || indices) form.drop_derived();
  if (pointers) {
    form.pointers.borrow(pointers, pointer_type);
    // Needs the new row and column numbers set above. Subtracting the first pointer lets a view
    // into longer arrays count its own entries: pointers 5, 7, 9 for two lines give 9 - 5 = 4.
    of->entries = form.start(form.lines()) - form.start(0);
  }
  if (indices) form.indices.borrow(indices, index_type);
  // Indices of 32 bits are their own narrow form, so no copy is needed. The test looks at the slot
  // and not at the argument, since new pointers alone have dropped the narrow form too.
  if (form.indices.type() == type_code::int32) {
    form.narrow_indices.borrow(form.indices.data(), type_code::int32);
  }
  if (values) form.values.borrow(values, value_type);
  // Values by rows without a pattern are a dense matrix, so 3 rows of 4 columns make 12 entries.
  // By columns the same call leaves the count alone.
  if (side == compressed_form::by_rows && !form.pointers && !form.indices && form.values) {
    of->entries = rows * columns;
  }

  // Compares with the count from before the borrows. Attaching columns with 3 entries to rows with
  // 3 entries, before a call has read them, leaves both sides standing; a count of 4 would clear
  // the rows.
  const bool has_other_pattern = is_resized || of->entries != entries_before;
  // What a first phase has kept fits its own result alone, on the side of its pointers.
  if (has_other_pattern || form.other_side().pointers) of->kept.reset();
  // New values alone outdate just the values of the other side. A changed size or count clears
  // that side even when no array was given.
  if (has_other_pattern || (replaces && (pointers || indices || values))) {
    drop_outdated(form.other_side(), form, has_other_pattern || pointers || indices);
  }
  // Comes last, as in_use has been read above. The arrays on this side are now the caller's, and
  // further ones may add to them until the next read. A call that gives sizes alone leaves both
  // flags as they were.
  if (pointers || indices || values) form.was_made = of->in_use = false;
  return status::success;
}

// Writes an output the caller asked for; null means it isn't wanted. type_identity_t keeps the
// value out of the deduction, so T comes from the pointer and the value converts to it.
template <class T>
void give(T* result, std::type_identity_t<T> value) {
  if (result) *result = value;
}
// Array and type are optional independently of each other.
void give(void** array, std::int32_t* type, const array_slot& from) {
  give(array, from.data());
  give(type, static_cast<std::int32_t>(from.type()));
}

// Builds the side first if it isn't there. The arrays stay with the matrix.
status get_arrays(matrix* of, compressed_form::side_type side, std::int64_t* rows, std::int64_t* columns,
                  void** pointers, std::int32_t* pointer_type, void** indices, std::int32_t* index_type,
                  void** values, std::int32_t* value_type) {
  if (!of) return status::null_handle;
  const compressed_form form(*of, side);
  // Values are requested from build_form just when the caller has a place for them, so a query for
  // the pattern doesn't insist on them. The outputs are written after this has succeeded.
  const status built = build_form(form, values != nullptr);
  if (built != status::success) return built;
  give(rows, of->rows);
  give(columns, of->columns);
  give(pointers, pointer_type, form.pointers);
  give(indices, index_type, form.indices);
  give(values, value_type, form.values);
  return status::success;
}

// The property decides what result must point to: an int64_t for sizes and counts, a bool for the
// yes-or-no answers. An unknown property leaves it unwritten.
status get_property(matrix* of, std::int32_t property, void* result) {
  if (!of) return status::null_handle;
  if (!result) return status::invalid;
  const auto count = static_cast<std::int64_t*>(result);
  const auto answer = static_cast<bool*>(result);
  switch (property) {
    case OZR_GRAPH_ROWS:
      *count = of->rows;
      return status::success;
    case OZR_GRAPH_COLUMNS:
      *count = of->columns;
      return status::success;
    case OZR_GRAPH_ENTRIES:
      *count = of->entries;
      return status::success;
    // Asks about the present state and builds nothing. A matrix without entries can answer yes for
    // a side that has no arrays.
    case OZR_GRAPH_HAS_CSR:
      *answer = rows(*of).complete();
      return status::success;
    case OZR_GRAPH_HAS_CSC:
      *answer = columns(*of).complete();
      return status::success;
  }
  return status::unsupported;
}

status set_dense(vector* of, std::int64_t length, void* values, type_code type) {
  if (!of) return status::null_handle;
  if (length < 1 || !values) return status::invalid;
  // What a product in phases has kept depends on the length, so it survives new values of the same
  // length. The old length must still be in place for this test.
  if (length != of->length) of->kept.reset();
  // A dense vector has an entry at each place, which is also what makes a mask over it full.
  of->length = of->entries = length;
  of->values.borrow(values, type);
  of->storage = of->format = dense;
  return status::success;
}

// Goes by format, not storage, and converts nothing: a vector in another format is refused with
// the outputs untouched.
status get_dense(const vector* of, std::int64_t* length, void** values, std::int32_t* type) {
  if (!of) return status::null_handle;
  if (of->format != dense) return status::unsupported;
  give(length, of->length);
  give(values, type, of->values);
  return status::success;
}

status set_sparse(vector* of, std::int64_t length, std::int64_t entries, void* indices, type_code index_type,
                  void* values, type_code value_type) {
  if (!of) return status::null_handle;
  // Entries run from 1 to length, so an empty sparse vector can't be set here.
  if (length < 1 || entries < 1 || entries > length) return status::invalid;
  // The first call on an empty vector must bring both arrays. Later ones may replace one and pass
  // null for the other, which then stays as it is.
  const bool is_empty = !of->values && !of->indices;
  if (is_empty && (!indices || !values)) return status::invalid;
  if (length != of->length) of->kept.reset();
  of->length = length;
  of->entries = entries;
  if (indices) of->indices.borrow(indices, index_type);
  if (values) of->values.borrow(values, value_type);
  of->storage = of->format = sparse;
  return status::success;
}

// The counterpart of get_dense, with the same test on format. The arrays stay with the vector, and
// outputs that aren't wanted may be null.
status get_sparse(const vector* of, std::int64_t* length, std::int64_t* entries, void** indices,
                  std::int32_t* index_type, void** values, std::int32_t* value_type) {
  if (!of) return status::null_handle;
  if (of->format != sparse) return status::unsupported;
  give(length, of->length);
  give(entries, of->entries);
  give(indices, index_type, of->indices);
  give(values, value_type, of->values);
  return status::success;
}

status get_property(const vector* of, std::int32_t property, void* result) {
  if (!of) return status::null_handle;
  if (!result) return status::invalid;
  const auto count = static_cast<std::int64_t*>(result);
  const auto answer = static_cast<bool*>(result);
  switch (property) {
    case OZR_GRAPH_ROWS:
      *count = of->length;
      return status::success;
    case OZR_GRAPH_COLUMNS:
      *count = 1;
      return status::success;
    // Goes by storage, unlike the getters, which go by format.
    case OZR_GRAPH_ENTRIES:
      *count = of->storage == sparse ? of->entries : of->length;
      return status::success;
    // Asks whether every place has an entry, not how the vector is stored: a sparse one with 5
    // entries at length 5 answers yes as well.
    case OZR_GRAPH_IS_DENSE:
      *answer = of->values && of->entries == of->length;
      return status::success;
    // With values there must be indices too; without values there must be neither indices nor
    // entries.
    case OZR_GRAPH_IS_CONSISTENT:
      *answer = of->values ? bool{of->indices} : !of->indices && of->entries == 0;
      return status::success;
  }
  return status::unsupported;
}

// Settings add up: nothing takes one back.
status set_field(descriptor* of, std::int32_t field, std::int32_t setting) {
  // One effect of one setting. The member pointer names the descriptor's word that gets the bit,
  // which needn't be the word of the field itself.
  struct effect {
    std::int32_t field, setting;
    std::int32_t descriptor::*word;
    std::int32_t bit;
  };
  // Keeping the output's pattern has two rows: it also makes the mask structural. A setting with
  // several effects needs one row for each of them.
  static constexpr effect effects[] = {
      {OZR_GRAPH_OUTPUT, OZR_GRAPH_KEEP_PATTERN, &descriptor::output, keep_pattern_bit},
      {OZR_GRAPH_OUTPUT, OZR_GRAPH_KEEP_PATTERN, &descriptor::mask, structural_bit},
      {OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_TRANSPOSED, &descriptor::first_input, transposed_bit},
      {OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_STRUCTURAL, &descriptor::first_input, structural_bit},
      {OZR_GRAPH_SECOND_INPUT, OZR_GRAPH_TRANSPOSED, &descriptor::second_input, transposed_bit},
      {OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT, &descriptor::mask, complement_bit},
      {OZR_GRAPH_MASK, OZR_GRAPH_STRUCTURAL, &descriptor::mask, structural_bit}};
  if (!of) return status::null_handle;
  status result = status::unsupported;
  // Runs through the whole table without stopping at a match, or the second effect of a setting
  // would be lost. A pair that isn't listed changes nothing and stays unsupported.
  for (const effect& known : effects) {
    if (known.field != field || known.setting != setting) continue;
    of->*known.word |= known.bit;
    result = status::success;
  }
  return result;
}

}  // namespace
}  // namespace ozr::graph

using ozr::graph::answer;
using ozr::graph::compressed_form;
using ozr::graph::type_code;

// The record's type selects the instance of create and destroy, so a new kind of handle needs one
// more line below. answer turns the status into the int that callers get.
#define OZR_EXPORT_RECORD(name, type)                                                                  \
  int ozr_graph_##name##_create_internal(type** record) { return answer(ozr::graph::create(record)); } \
  int ozr_graph_##name##_destroy_internal(type** record) { return answer(ozr::graph::destroy(record)); }
OZR_EXPORT_RECORD(matrix, ozr_graph_matrix)
OZR_EXPORT_RECORD(vector, ozr_graph_vector)
OZR_EXPORT_RECORD(descriptor, ozr_graph_descriptor)
OZR_EXPORT_RECORD(internal_vbsr, ozr_graph_vbsr)
OZR_EXPORT_RECORD(internal_mxm_gus_multistage_data, ozr_graph_mxm_gus_multistage)
OZR_EXPORT_RECORD(internal_mxspv_multistage_data, ozr_graph_mxspv_multistage)

#define OZR_EXPORT_FORM(name, side)                                                                       \
  int ozr_graph_matrix_set_##name##_internal(ozr_graph_matrix* matrix, int64_t rows, int64_t columns,     \
                                             void* pointers, int32_t pointer_type, void* indices,         \
                                             int32_t index_type, void* values, int32_t value_type) {      \
    return answer(ozr::graph::set_arrays(matrix, compressed_form::side, rows, columns, pointers,          \
                                         type_code{pointer_type}, indices, type_code{index_type}, values, \
                                         type_code{value_type}));                                         \
  }                                                                                                       \
  int ozr_graph_matrix_get_##name##_internal(ozr_graph_matrix* matrix, int64_t* rows, int64_t* columns,   \
                                             void** pointers, int32_t* pointer_type, void** indices,      \
                                             int32_t* index_type, void** values, int32_t* value_type) {   \
    return answer(ozr::graph::get_arrays(matrix, compressed_form::side, rows, columns, pointers,          \
                                         pointer_type, indices, index_type, values, value_type));         \
  }
OZR_EXPORT_FORM(csr, by_rows)
OZR_EXPORT_FORM(csc, by_columns)

int ozr_graph_matrix_get_property_internal(ozr_graph_matrix* matrix, int32_t property, void* result) {
  // The handle's type picks the overload: this one is for matrices, the one further down for
  // vectors.
  return answer(ozr::graph::get_property(matrix, property, result));
}
int ozr_graph_vector_set_dense_internal(ozr_graph_vector* vector, int64_t length, void* values,
                                        int32_t value_type) {
  // Types cross this interface as plain int32_t numbers and become a type_code here, without a
  // check of their own.
  return answer(ozr::graph::set_dense(vector, length, values, type_code{value_type}));
}
int ozr_graph_vector_get_dense_internal(const ozr_graph_vector* vector, int64_t* length, void** values,
                                        int32_t* value_type) {
  return answer(ozr::graph::get_dense(vector, length, values, value_type));
}
int ozr_graph_vector_set_sparse_internal(ozr_graph_vector* vector, int64_t length, int64_t entries,
                                         void* indices, int32_t index_type, void* values,
                                         int32_t value_type) {
  return answer(ozr::graph::set_sparse(vector, length, entries, indices, type_code{index_type}, values,
                                       type_code{value_type}));
}
int ozr_graph_vector_get_sparse_internal(const ozr_graph_vector* vector, int64_t* length, int64_t* entries,
                                         void** indices, int32_t* index_type, void** values,
                                         int32_t* value_type) {
  return answer(ozr::graph::get_sparse(vector, length, entries, indices, index_type, values, value_type));
}
int ozr_graph_vector_get_property_internal(const ozr_graph_vector* vector, int32_t property, void* result) {
  return answer(ozr::graph::get_property(vector, property, result));
}
int ozr_graph_descriptor_set_field_internal(ozr_graph_descriptor* descriptor, int32_t field,
                                            int32_t setting) {
  return answer(ozr::graph::set_field(descriptor, field, setting));
}
