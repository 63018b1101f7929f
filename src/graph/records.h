// The records behind the handles. Their fields have fixed places.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "common/workspace.h"
#include "src/graph/types.h"

namespace ozr::graph {

struct block_releaser {
  void operator()(void* block) const { core::release(block); }
};
template <class T>
using owned_array = std::unique_ptr<T, block_releaser>;

// Arrays in handles start on a page of their own.
constexpr std::int32_t array_alignment = 4096;

// An array of a handle: its own, or borrowed from the caller. This is all the code there is for that
// question: whatever changes the slot frees an array that it owns.
class array_slot {
 public:
  array_slot() = default;
  array_slot(array_slot&& other) noexcept { *this = std::move(other); }
  array_slot& operator=(array_slot&& other) noexcept {
    if (this == &other) return *this;
    clear();
    data_ = std::exchange(other.data_, nullptr);
    owned_ = std::exchange(other.owned_, 0);
    type_ = std::exchange(other.type_, type_code::unset);
    return *this;
  }
  ~array_slot() { clear(); }

  explicit operator bool() const { return data_ != nullptr; }
  void* data() const { return data_; }
  template <class T>
  T* as() const {
    return static_cast<T*>(data_);
  }
  type_code type() const { return type_; }
  bool owned() const { return owned_ != 0; }

  void clear() {
    if (owned_) core::release(data_);
    data_ = nullptr;
    owned_ = 0;
    type_ = type_code::unset;
  }
  // The array that the slot already holds keeps its owner.
  void borrow(void* array, type_code type) {
    if (array != data_) clear();
    data_ = array;
    type_ = type;
  }
  void adopt(void* array, type_code type) {
    if (array != data_) clear();
    data_ = array;
    owned_ = 1;
    type_ = type;
  }
  // Gives the end of an array back, if it is the slot's own.
  void shrink(std::int64_t bytes) {
    void* const smaller = owned_ ? core::reallocate(data_, bytes) : nullptr;
    if (smaller) data_ = smaller;
  }
  // Leaves the array to another slot that holds it too, so that it outlives this one.
  void leave_to(array_slot& other) {
    if (owned_ && other.data_ == data_) {
      owned_ = 0;
      other.owned_ = 1;
    }
  }

 private:
  void* data_ = nullptr;
  std::int32_t owned_ = 0;
  type_code type_ = type_code::unset;
};

// Creation and destruction of the records below. Null where memory is refused.
template <class Record>
Record* new_record() {
  void* const memory = core::allocate(sizeof(Record), array_alignment);
  return memory ? new (memory) Record : nullptr;
}
struct record_releaser {
  template <class Record>
  void operator()(Record* record) const {
    record->~Record();
    core::release(record);
  }
};
template <class Record>
using owned_record = std::unique_ptr<Record, record_releaser>;

}  // namespace ozr::graph

// Rows with equal columns, put together in blocks.
struct ozr_graph_vbsr {
  struct array {
    ozr::graph::owned_array<void> data;
    ozr::graph::type_code type = ozr::graph::type_code::unset;
  };
  std::int64_t most_values = 0;  // of a block
  std::int64_t most_rows_again = 0;
  std::int64_t most_rows = 0;
  std::int64_t blocks = 0;
  array row_blocks;    // the first row of each block; these three have the matrix's pointer type
  array first_column;  // running sums over the blocks
  array first_value;
  array spare[2];
};

// What the first phase of a product keeps for the second: the marks of a matrix product ...
struct ozr_graph_mxm_gus_multistage {
  ozr::graph::owned_array<std::int64_t> marks;
  std::int32_t chunks = 0;
};

// ... and the hash table of a product with a sparse vector.
struct ozr_graph_mxspv_multistage {
  std::int64_t size = 0;
  ozr::graph::owned_array<std::int64_t> keys;
  ozr::graph::owned_array<void> values;
  std::int64_t slices = 0;
  ozr::graph::owned_array<std::int64_t> counts;
  std::int64_t slots_per_slice = 0;
  std::int32_t unmasked = 0;
};

struct ozr_graph_matrix {
  struct compressed_arrays {
    ozr::graph::array_slot pointers, indices, values;
  };
  struct line_cut {
    ozr::graph::owned_array<std::int64_t> bounds;
    std::int64_t parts = 0;
  };
  std::int64_t rows = 0;
  std::int64_t columns = 0;
  std::int64_t entries = 0;
  // The matrix by rows, then by columns.
  compressed_arrays arrays[2];
  ozr::graph::array_slot narrow_indices[2];
  std::int64_t empty_lines[2] = {-1, -1};
  line_cut balance[2];
  ozr::graph::owned_record<ozr_graph_vbsr> blocks[2];
  ozr::graph::owned_record<ozr_graph_mxm_gus_multistage> kept;
  bool was_made[2] = {false, false};  // this side, from the other one
  bool in_use = false;                // arrays that the caller sets now belong to another matrix
};

struct ozr_graph_vector {
  std::int64_t length = 0;
  std::int32_t storage = -1, format = -1;  // always the same: a vector_format, or -1 without arrays
  ozr::graph::array_slot values, indices;
  std::int64_t entries = 0;
  ozr::graph::owned_record<ozr_graph_mxspv_multistage> kept;  // for a result of this length
};

struct ozr_graph_descriptor {
  std::int32_t output = 0, mask = 0, first_input = 0, second_input = 0, spare[2] = {0, 0};
};

static_assert(sizeof(ozr_graph_matrix) == 232);
static_assert(sizeof(ozr_graph_vector) == 64);
static_assert(sizeof(ozr_graph_descriptor) == 24);
static_assert(sizeof(ozr_graph_vbsr) == 112);
static_assert(sizeof(ozr_graph_mxm_gus_multistage) == 16);
static_assert(sizeof(ozr_graph_mxspv_multistage) == 56);

namespace ozr::graph {

using matrix = ozr_graph_matrix;
using vector = ozr_graph_vector;
using descriptor = ozr_graph_descriptor;
using row_blocks = ozr_graph_vbsr;

// What the words of a descriptor say. The first bit of the output's word is the structural one too: the
// second phase of a product then leaves the values out.
constexpr std::int32_t structural_bit = 1;
constexpr std::int32_t keep_pattern_bit = 2;
constexpr std::int32_t complement_bit = 4;
constexpr std::int32_t transposed_bit = 8;

enum vector_format : std::int32_t { dense = 0, sparse = 1 };

}  // namespace ozr::graph
