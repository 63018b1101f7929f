// Making, filling and releasing the records of a handle.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "common/sparse/release.h"
#include "common/sparse/row_view.h"
#include "common/workspace.h"
#include "src/sparse/row_loop.h"

namespace ozr::sparse {

// Calls function.operator()<T>() for the element type of this code. Codes come from records that others may
// have made: an unknown one gives `otherwise`.
template <class Result, class Function>
Result with_value_type(element_code code, Result otherwise, const Function& function) {
  switch (code) {
    case element_code::s:
      return function.template operator()<float>();
    case element_code::d:
      return function.template operator()<double>();
    case element_code::c:
      return function.template operator()<ozr_complex8>();
    case element_code::z:
      return function.template operator()<ozr_complex16>();
  }
  return otherwise;
}

// An element that is moved and never computed with. Single complex elements move like double ones.
template <std::size_t size>
struct [[gnu::may_alias]] moved_element {
  std::uint32_t words[size / 4];
};

// The same for code that only moves elements.
template <class Result, class Function>
Result with_moved_element(element_code code, Result otherwise, const Function& function) {
  return with_value_type(code, otherwise,
                         [&]<class T>() { return function.template operator()<moved_element<sizeof(T)>>(); });
}

// Arrays of matrices, which callers may get, start on a page of their own. Nothing else in a handle does: small ones
// would mostly consist of such pages, and their first touch may take longer than all calls.
constexpr std::int32_t storage_alignment = 4096;
template <class T>
workspace<T> storage_array(std::int64_t count) {
  return workspace<T>(count, storage_alignment);
}

// Holds a record until a handle takes it over.
struct record_releaser {
  template <class Record>
  void operator()(Record* record) const {
    release(record);
  }
};
template <class Record>
using record_owner = std::unique_ptr<Record, record_releaser>;

// A record full of zeros, or null when memory is refused.
template <class Record>
record_owner<Record> new_record() {
  static_assert(std::is_trivially_copyable_v<Record>);
  Record* memory = workspace<Record>(1).release_to_owner();
  return record_owner<Record>(memory ? new (memory) Record{} : nullptr);
}

// An empty storage that owns its arrays, with an empty diagonal record and analysis block; null when memory
// is refused.
template <class I>
record_owner<storage<I>> new_storage();

// Storages may come without these two. False when memory is refused.
template <class I>
bool ensure_diagonal_record(storage<I>& matrix);
template <class I>
bool ensure_analysis_block(storage<I>& matrix);

// Whether row starts of this type can count as many entries, from either base.
template <class I>
constexpr bool fits(std::int64_t entries) {
  return entries < std::numeric_limits<I>::max();
}

// The arrays of a matrix whose lines lie one behind the other, on their way into a storage or to a caller.
template <class I, class T>
struct line_arrays {
  workspace<I> row_start;  // lines + 1
  workspace<I> col_index;
  workspace<T> values;  // without memory when the matrix is a pattern

  // False when memory is refused, or when the index type can't count the entries.
  bool allocate(std::int64_t lines, std::int64_t entries, std::int64_t entry_size, bool with_values) {
    if (!fits<I>(entries)) return false;
    row_start = storage_array<I>(lines + 1);
    col_index = storage_array<I>(entries);
    if (with_values) values = storage_array<T>(entries * entry_size);
    return row_start && col_index && (!with_values || values);
  }
};

// Puts the arrays into the storage, which owns them from now on. What it owned before is freed.
template <class I, class T>
void install_arrays(storage<I>& matrix, line_arrays<I, T>& arrays);

// The lines of any matrix, one behind the other. False when memory is refused.
template <class I, class T>
bool gather_rows(const row_view<I>& lines, const T* values, line_arrays<I, T>& arrays);

// Replaces the storage's arrays by copies of its own in which the lines lie one behind the other. Analysed
// positions move along. After a failure nothing has changed.
template <class I>
status take_own_arrays(handle<I>& matrix);

// The same where the caller hasn't asked for it: the values that were lent go on counting.
template <class I>
status rearrange_lent_arrays(handle<I>& matrix);

}  // namespace ozr::sparse
