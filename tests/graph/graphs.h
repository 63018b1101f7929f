// Matrices and vectors for the tests of the graph engine: a plain model of each, handles made from it in any
// types and forms, and the way back.
#pragma once

#include <gtest/gtest.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "ozr/graph.h"
#include "src/graph/types.h"

namespace ozr::test {

using graph::type_code;

// An array whose element type is known at run time.
class typed_array {
 public:
  typed_array() = default;
  // The 8 spare bytes keep data() from being null when count is 0. All bytes start as 0, which
  // dense vectors rely on for positions without an entry. Three int64 elements take 3 * 8 + 8 = 32
  // bytes.
  typed_array(type_code type, std::int64_t count) : type_(type), bytes_(count * graph::size_of(type) + 8) {}

  // Converts to the element type at run time; i is not checked against the count.
  void set(std::int64_t i, double value) {
    graph::with_value_type(
        type_, [&]<class T>() { reinterpret_cast<T*>(bytes_.data())[i] = static_cast<T>(value); });
  }
  // Works on plain arrays, also those that the library returns. Pointers and indices pass through
  // double as well, which is exact up to 2^53.
  static double get(const void* array, type_code type, std::int64_t i) {
    return graph::with_value_type(
        type, [&]<class T>() { return static_cast<double>(static_cast<const T*>(array)[i]); });
  }
  void* data() { return bytes_.data(); }
  std::int32_t type() const { return static_cast<std::int32_t>(type_); }

 private:
  type_code type_ = type_code::unset;
  std::vector<std::byte> bytes_;
};

// Entries by row and column, or by column in the transposed model. Zeros count as entries.
using lines = std::vector<std::map<std::int64_t, double>>;
// The number of columns is stored because the maps cannot show columns without entries; the number
// of rows is the size of the outer vector.
struct matrix_model {
  std::int64_t columns = 0;
  lines rows;

  std::int64_t row_count() const { return static_cast<std::int64_t>(rows.size()); }
  std::int64_t entries() const {
    std::int64_t count = 0;
    for (const auto& row : rows) count += static_cast<std::int64_t>(row.size());
    return count;
  }
  // Entry (0, 2) of a 2 by 3 matrix becomes rows[2][0] of a 3 by 2 one. Columns without entries
  // become empty rows, as all lines are made beforehand.
  matrix_model transposed() const {
    matrix_model result{row_count(), lines(columns)};
    for (std::int64_t i = 0; i < row_count(); ++i) {
      for (const auto& [j, value] : rows[i]) result.rows[j][i] = value;
    }
    return result;
  }
  friend bool operator==(const matrix_model&, const matrix_model&) = default;
  friend void PrintTo(const matrix_model& a, std::ostream* out) {
    *out << a.columns << " columns, rows " << testing::PrintToString(a.rows);
  }
};

struct vector_model {
  std::int64_t length = 0;
  std::map<std::int64_t, double> entries;
  friend bool operator==(const vector_model&, const vector_model&) = default;
  friend void PrintTo(const vector_model& x, std::ostream* out) {
    *out << "length " << x.length << ", entries " << testing::PrintToString(x.entries);
  }
};

// Draws for each position whether it is an entry and only then a digit, so the same state of
// source gives the same line. With the default digits 0 to 3 about one entry in four is a stored
// zero. Density 0 gives no entries and density 1 one at each position.
inline std::map<std::int64_t, double> random_line(std::int64_t width, double density, std::mt19937& source,
                                                  int least = 0, int most = 3) {
  std::map<std::int64_t, double> line;
  std::bernoulli_distribution is_entry(density);
  std::uniform_int_distribution<int> digit(least, most);
  for (std::int64_t j = 0; j < width; ++j) {
    if (is_entry(source)) line[j] = digit(source);
  }
  return line;
}

// Small whole numbers, so that sums are exact in every type.
inline matrix_model random_matrix(std::int64_t rows, std::int64_t columns, double density, unsigned seed) {
  std::mt19937 source(seed);
  matrix_model result{columns, lines(rows)};
  // One source runs through the rows; a new one per row with the same seed would make them alike.
  for (auto& row : result.rows) row = random_line(columns, density, source);
  return result;
}
inline vector_model random_vector(std::int64_t length, double density, unsigned seed) {
  std::mt19937 source(seed);
  return {length, random_line(length, density, source)};
}

// With {} the arrays have int64 pointers, int32 indices and fp32 values.
struct array_types {
  type_code pointer = type_code::int64, index = type_code::int32, value = type_code::fp32;
};
inline std::ostream& operator<<(std::ostream& out, const array_types& types) {
  return out << "types " << int(types.pointer) << int(types.index) << int(types.value);
}

enum class forms { csr, csc, both };

// The compressed arrays of some lines. The first pointer is `start`: they may be a view into longer arrays.
struct line_arrays {
  typed_array pointers, indices, values;

  // Lines with 2, 0 and 1 entries and start 7 give the pointers 7, 9, 9, 10. The other two arrays
  // then have 10 elements, of which the first 7 are unused zeros. Indices ascend within a line
  // because the maps are ordered.
  line_arrays(const lines& of, const array_types& types, std::int64_t start = 0) {
    std::int64_t end = start;
    for (const auto& line : of) end += static_cast<std::int64_t>(line.size());
    pointers = typed_array(types.pointer, of.size() + 1);
    indices = typed_array(types.index, end);
    values = typed_array(types.value, end);
    std::int64_t next = start, number = 0;
    pointers.set(0, start);
    for (const auto& line : of) {
      for (const auto& [index, value] : line) {
        indices.set(next, index);
        values.set(next++, value);
      }
      pointers.set(++number, next);
    }
  }
};

// A handle that is destroyed with the object.
template <class Record, int (*create)(Record**), int (*destroy)(Record**)>
class handle {
 public:
  handle() { EXPECT_EQ(create(&record_), OZR_GRAPH_SUCCESS); }
  // Declaring the move constructor rules out copies and assignment, so a record has one owner and
  // is destroyed once.
  handle(handle&& other) noexcept : record_(std::exchange(other.record_, nullptr)) {}
  ~handle() {
    if (!record_) return;
    EXPECT_EQ(destroy(&record_), OZR_GRAPH_SUCCESS);
  }
  Record* get() const { return record_; }
  // Lets a handle stand wherever the library takes a record. Even a const handle gives a record
  // that calls may change.
  operator Record*() const { return record_; }
  Record* operator->() const { return record_; }

 private:
  Record* record_ = nullptr;
};
using matrix_handle =
    handle<ozr_graph_matrix, ozr_graph_matrix_create_internal, ozr_graph_matrix_destroy_internal>;
using vector_handle =
    handle<ozr_graph_vector, ozr_graph_vector_create_internal, ozr_graph_vector_destroy_internal>;
using descriptor_handle =
    handle<ozr_graph_descriptor, ozr_graph_descriptor_create_internal, ozr_graph_descriptor_destroy_internal>;

// A descriptor with settings as pairs of field and value.
inline descriptor_handle settings(std::initializer_list<std::pair<int, int>> pairs) {
  descriptor_handle made;
  for (const auto& [field, setting] : pairs) {
    EXPECT_EQ(ozr_graph_descriptor_set_field_internal(made, field, setting), OZR_GRAPH_SUCCESS);
  }
  return made;
}

// A matrix over arrays of its own, which live with it.
class test_matrix : public matrix_handle {
 public:
  test_matrix(const matrix_model& model, const array_types& types, forms held = forms::csr,
              std::int64_t start = 0)
      : by_rows_(model.rows, types, start), by_columns_(model.transposed().rows, types, start) {
    const std::int64_t rows = model.row_count(), columns = model.columns;
    if (held != forms::csc) {
      EXPECT_EQ(ozr_graph_matrix_set_csr_internal(*this, rows, columns, by_rows_.pointers.data(),
                                                  by_rows_.pointers.type(), by_rows_.indices.data(),
                                                  by_rows_.indices.type(), by_rows_.values.data(),
                                                  by_rows_.values.type()),
                OZR_GRAPH_SUCCESS);
    }
    if (held != forms::csr) {
      EXPECT_EQ(ozr_graph_matrix_set_csc_internal(*this, rows, columns, by_columns_.pointers.data(),
                                                  by_columns_.pointers.type(), by_columns_.indices.data(),
                                                  by_columns_.indices.type(), by_columns_.values.data(),
                                                  by_columns_.values.type()),
                OZR_GRAPH_SUCCESS);
    }
  }

 private:
  // Moving the object leaves the handle valid, since moved vectors keep their storage and thus the
  // addresses that the handle was given. As members, the arrays go before the base class destroys
  // the handle, so they no longer exist when the destroy call runs.
  line_arrays by_rows_, by_columns_;
};

// What a matrix holds. Indices must ascend.
inline matrix_model read(ozr_graph_matrix* from, type_code value_type) {
  std::int64_t rows = 0, columns = 0;
  void *pointers = nullptr, *indices = nullptr, *values = nullptr;
  std::int32_t pointer = 0, index = 0, value = 0;
  // Asks for rows, so a matrix held by columns only has to build them here: reading can change the
  // handle and need memory.
  EXPECT_EQ(ozr_graph_matrix_get_csr_internal(from, &rows, &columns, &pointers, &pointer, &indices, &index,
                                              &values, &value),
            OZR_GRAPH_SUCCESS);
  EXPECT_EQ(value, static_cast<std::int32_t>(value_type));
  matrix_model result{columns, lines(rows)};
  // A matrix without a pattern reads as one whose rows are all empty.
  if (!pointers) return result;
  const auto at = [&](std::int64_t row) {
    return static_cast<std::int64_t>(typed_array::get(pointers, type_code{pointer}, row));
  };
  for (std::int64_t row = 0; row < rows; ++row) {
    std::int64_t last = -1;
    // k is a position in the whole array: the rows of a view with start 7 begin at k = 7.
    for (std::int64_t k = at(row); k < at(row + 1); ++k) {
      const auto column = static_cast<std::int64_t>(typed_array::get(indices, type_code{index}, k));
      // last starts at -1, so column 0 passes; a repeated column fails, as the model could not
      // hold it twice.
      EXPECT_GT(column, last);
      result.rows[row][last = column] = typed_array::get(values, value_type, k);
    }
  }
  return result;
}

// A vector over arrays of its own. A dense one has a 0 where the model has no entry.
class test_vector : public vector_handle {
 public:
  test_vector(const vector_model& model, type_code index, type_code value, bool is_dense)
      : indices_(index, model.entries.size()),
        values_(value, is_dense ? model.length : model.entries.size()) {
    std::int64_t next = 0;
    for (const auto& [i, number] : model.entries) {
      indices_.set(next, i);
      // In the dense form a value goes to its own position, and the handle is not given indices_.
      // Length 4 with the entry 2: 5 gives the values 0, 0, 5, 0.
      values_.set(is_dense ? i : next, number);
      ++next;
    }
    if (is_dense) {
      EXPECT_EQ(ozr_graph_vector_set_dense_internal(*this, model.length, values_.data(), values_.type()), 0);
    } else {
      EXPECT_EQ(ozr_graph_vector_set_sparse_internal(*this, model.length, next, indices_.data(),
                                                     indices_.type(), values_.data(), values_.type()),
                0);
    }
  }

 private:
  typed_array indices_, values_;
};

// What a vector holds, in whichever form.
inline vector_model read(ozr_graph_vector* from, type_code value_type) {
  vector_model result;
  std::int64_t entries = 0;
  void *indices = nullptr, *values = nullptr;
  std::int32_t index = 0, value = 0;
  // Success here is what tells a dense vector from a sparse one. A dense one reads with an entry
  // at each position: length 3 with a 5 at position 1 gives 0: 0, 1: 5, 2: 0, so a model to
  // compare it with needs those zeros too.
  const bool is_dense = ozr_graph_vector_get_dense_internal(from, &result.length, &values, &value) == 0;
  if (is_dense) {
    entries = result.length;
  } else {
    EXPECT_EQ(ozr_graph_vector_get_sparse_internal(from, &result.length, &entries, &indices, &index, &values,
                                                   &value),
              OZR_GRAPH_SUCCESS);
  }
  EXPECT_EQ(value, static_cast<std::int32_t>(value_type));
  std::int64_t last = -1;
  for (std::int64_t k = 0; k < entries; ++k) {
    const std::int64_t i = is_dense ? k : typed_array::get(indices, type_code{index}, k);
    EXPECT_GT(i, last);
    result.entries[last = i] = typed_array::get(values, value_type, k);
  }
  return result;
}

inline constexpr type_code index_types[] = {type_code::int64, type_code::int32};
inline constexpr type_code value_types[] = {type_code::int32, type_code::int64, type_code::fp32,
                                            type_code::fp64, type_code::boolean};

}  // namespace ozr::test
