// The records behind a sparse handle. The core makes and destroys them, the layer reads and extends them, so
// that both sides include this file.
//
// Everything that a record owns comes from the core's allocator. Positions count entries from 0, whatever the
// index base; arrays of elements have no type here, since the handle alone knows it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/operation.h"
#include "ozr/sparse.h"

namespace ozr::sparse {

enum class status : std::int32_t {
  success = OZR_SPARSE_SUCCESS,
  null_argument = OZR_SPARSE_NULL_ARGUMENT,
  no_memory = OZR_SPARSE_NO_MEMORY,
  invalid = OZR_SPARSE_INVALID,
  failed = OZR_SPARSE_FAILED,
  unsupported = OZR_SPARSE_UNSUPPORTED
};

enum class storage_format : std::int32_t { coo = 0, csr = 1, csc = 2, bsr = 3 };

// The element types by their letters.
enum class element_code : std::int32_t { d = 0, s = 1, z = 2, c = 3 };
template <class T>
inline constexpr element_code code_of = element_code::d;
template <>
inline constexpr element_code code_of<float> = element_code::s;
template <>
inline constexpr element_code code_of<ozr_complex16> = element_code::z;
template <>
inline constexpr element_code code_of<ozr_complex8> = element_code::c;

static_assert(static_cast<int>(operation::plain) == OZR_SPARSE_PLAIN &&
              static_cast<int>(operation::transposed) == OZR_SPARSE_TRANSPOSED &&
              static_cast<int>(operation::conj_transposed) == OZR_SPARSE_CONJ_TRANSPOSED);

enum class matrix_type : std::int32_t {
  general = OZR_SPARSE_GENERAL,
  symmetric = OZR_SPARSE_SYMMETRIC,
  hermitian = OZR_SPARSE_HERMITIAN,
  triangular = OZR_SPARSE_TRIANGULAR,
  diagonal = OZR_SPARSE_DIAGONAL,
  block_triangular = OZR_SPARSE_BLOCK_TRIANGULAR,
  block_diagonal = OZR_SPARSE_BLOCK_DIAGONAL,
  antisymmetric  // stands in no interface of handles
};
enum class fill_mode : std::int32_t {
  lower = OZR_SPARSE_LOWER,
  upper = OZR_SPARSE_UPPER,
  full = OZR_SPARSE_FULL
};
enum class diagonal_kind : std::int32_t {
  stored = OZR_SPARSE_STORED_DIAGONAL,
  unit = OZR_SPARSE_UNIT_DIAGONAL
};
enum class dense_layout : std::int32_t {
  row_major = OZR_SPARSE_ROW_MAJOR,
  column_major = OZR_SPARSE_COLUMN_MAJOR
};
enum class memory_hint : std::int32_t { no_copies = OZR_SPARSE_NO_COPIES, copies = OZR_SPARSE_COPIES };

// How a call reads the matrix. Which fields count depends on the type; the others may hold anything.
struct descriptor {
  matrix_type type;
  fill_mode fill;
  diagonal_kind diagonal;
};

// One announced call, in the list of its routine. The core links the nodes, an analysis writes the functions,
// and the routine calls them.
template <class I>
struct plan_node {
  using function = void (*)();  // each routine knows the real signature

  operation op;
  descriptor how;
  I expected_calls;
  dense_layout layout;  // of the dense operands of mm and trsm; 0 for the others
  I dense_columns;
  function callback;     // null until an analysis has prepared the call
  function mv_callback;  // of symgs: the step that multiplies, too
  plan_node* next;
  function row_major_kernel;  // of mm
  function column_major_kernel;

  // Calls take the ordinary way until the next analysis.
  void drop_functions() { callback = mv_callback = row_major_kernel = column_major_kernel = nullptr; }
};

// What an analysis knows about the diagonal of a storage. An array that is null hasn't been asked for yet.
template <class I>
struct diagonal_record {
  I analysed;
  I missing_count;   // rows that store no diagonal entry
  I zero_count;      // diagonal elements that are zero
  I singular_count;  // diagonal blocks that have no inverse
  I owns_blocks;     // 0: the eight arrays behind the positions belong to another record

  I* diag_pos;     // position of the diagonal entry, -1 where there is none
  I* lower_end;    // position of the first entry with column >= row
  I* upper_start;  // position of the first entry with column > row

  void* diag_values;  // the diagonal entries (blocks), in the storage's block layout
  void* inv_diag;     // reciprocals of the diagonal elements, 0 for 0
  void* block_lu;     // LU factors of the diagonal blocks, column-major
  std::int64_t* block_pivots;
  void* spare_blocks[4];
};

// Rows [bounds[i], bounds[i + 1]) are part i.
template <class I>
struct row_partition {
  I bounds[1023];
  I parts;
};

// A copy of a CSR matrix for products, in slices of several rows or in slabs of diagonals. It owns its
// five arrays.
template <class I>
struct packed_copy {
  I count;   // of slices or slabs
  I height;  // rows of a slice; of a slab copy: rows of the last, incomplete slab
  row_partition<I>* partition;
  I* start;
  I* index;  // columns or, of slabs, diagonals
  void* values;
  void* conj_values;
};

// The rows that packed copies hold side by side, one in each lane.
inline constexpr std::int64_t packed_height = 8;

// What a run of `packed_height` rows has on one side of the diagonal. It is kept in slots, each with a value
// for every lane; a value of 0 is no entry. They follow each other like this:
//   outer slots  entries whose columns lie outside of the slice. A slot has a column for every lane or, in a
//                regular slice, the first of as many consecutive ones.
//   inner slots  entries whose columns lie inside, with a column for every lane.
//   the chain    the diagonal next to the main one, also where it leaves the slice. It needs no columns.
// A lane without an entry has the column of another lane of its slot, so that whoever may read the one may
// read the other.
template <class I>
struct slice {
  I first_slot;
  I first_index;
  std::int32_t outer_width;
  bool is_regular;
  bool has_chain;
  bool has_long_row;
};

// The entries of rows that are much longer than others, on one side of the diagonal. In slices they would cost
// eight times their size, and one thread would add them up. So slices only keep those within the row's own
// group. The others lie here by groups: whoever has finished a group adds up what it gives to the long rows.
template <class I>
struct long_rows {
  I count;
  I* rows;   // ascending
  I* start;  // of the entries that group g gives to long row k, at g * count + k
  I* col_index;
  void* values;
  void* sums;  // one for each start
};

// All entries below the diagonal, or all above it. The arrays are null until a call is announced that
// reads them.
template <class I>
struct packed_side {
  slice<I>* slices;  // from the first row on, and one more that tells where the slots end
  I* col_index;
  void* values;
  long_rows<I> apart;
};

// Which rows of a matrix can be worked on at the same time, on the way down and on the way up.
//
// Groups are runs of rows, the units that wait for each other. They are cut into slices, of which the last
// may be short. Tasks are runs of groups, which one thread takes one after the other.
//
// Where rows that lie side by side leave threads nothing to share, the schedule renumbers them. Its groups
// and slices are then those of the matrix with rows and columns at their new places, and sweeps work on
// vectors in that order.
template <class I>
struct solve_schedule {
  I group_count;
  I task_count;
  I threads;  // more of them would only wait

  I* row_place;  // both null unless the rows are renumbered
  I* place_row;
  I* group_row_start;
  I* group_first_slice;
  I* task_group_start;
  I* task_list;   // every task behind those that it waits for on the way down
  I* pred_start;  // the groups of other tasks that a group waits for on the way down,
  I* pred_list;
  I* succ_start;  // and on the way up
  I* succ_list;
  I* group_done;      // marks that every sweep turns over
  I* arrays;          // holds all of the above
  void* inverse;      // of the diagonal elements of renumbered rows, once a call is announced that divides
  void* work_vector;  // for Gauss-Seidel steps and for renumbered vectors
  std::int64_t busy;  // 1 while a call uses the marks and the work vector

  packed_side<I> lower, upper;

  std::int64_t rows() const { return group_row_start[group_count]; }
};

// What the analyses of a storage made. It owns every record in it.
template <class I>
struct analysis_block {
  packed_copy<I>* spare_copies[2];
  solve_schedule<I>* schedule;
  void* reserved;
  row_partition<I>* partition;
  row_partition<I>* lower_partition;
  row_partition<I>* upper_partition;
  packed_copy<I>* slab_copy;
  packed_copy<I>* sliced_copy;
};

// A matrix in CSR, CSC or BSR form; a "line" below is a row, a column or a block row. Loops read it
// through row_view.
template <class I>
struct storage {
  I sorted;  // 1: no index in a line is smaller than the one before; 0: unknown
  I rows;    // of BSR: block rows
  I columns;
  I nnz;  // entries; of BSR: blocks
  I index_base;
  I block_size;    // of BSR; others hold 0 or 1
  I block_layout;  // 0: blocks are row-major; 1: column-major
  I layout_code;   // of BSR: block_layout xor index_base
  I owns_arrays;   // 0: row_start, row_end, col_index and values are the caller's
  I three_array;   // 1: row_end is row_start + 1, in one array

  I* row_start;
  I* row_end;
  I* col_index;
  void* values;       // null: a pattern
  void* conj_values;  // made on demand, always owned
  diagonal_record<I>* diagonal;
  analysis_block<I>* analysis;
};

template <class I>
struct coo_storage {
  I rows;
  I columns;
  I nnz;
  I index_base;
  std::int64_t reserved;
  I* row_index;
  I* col_index;
  void* values;
};

// The values that a caller lent, after a call that had to rearrange their matrix has given the storage arrays
// of its own.
template <class I>
struct lent_values {
  void* values;
  I* position;    // of each entry of the storage among them
  bool had_gaps;  // row_end wasn't row_start + 1
};

// Copies whose values may be older than those of the storage. They keep their places, for callers look at some
// of them, and are brought up to date when they are needed.
enum outdated_copy : std::int32_t {
  conjugated_copy = 1,  // of the storage's own values
  transposed_copy = 2,
  lower_copy = 4,
  upper_copy = 8,
  every_copy = 15
};

// The lists of announced calls, in the order in which the optimise step walks them.
enum plan_list : std::int32_t {
  trsv_plans,
  trsm_plans,
  mv_plans,
  dotmv_plans,
  mm_plans,
  symgs_plans,
  lu_smoother_plans,
  plan_list_count
};

template <class I>
struct handle {
  element_code elements;
  storage_format format;
  std::int32_t index_base;
  memory_hint memory;
  std::int32_t processor_class;
  I rows;
  I columns;
  I outdated;     // of outdated_copy
  I layout_code;  // of the storage

  sparse::storage<I>* storage;             // of a COO handle: a coo_storage
  sparse::storage<I>* transposed_storage;  // in the handle's own format
  sparse::storage<I>* lower_storage;       // the whole symmetric matrix, from its lower triangle: triangle.h
  sparse::storage<I>* upper_storage;       // the same from its upper triangle
  lent_values<I>* lent;  // null while the storage has the caller's arrays, or nothing of them
  void* reserved;
  plan_node<I>* plans[plan_list_count];
  void* qr_state;
};

// The core may be another build than the layer: sizes and places are fixed.
struct sizes {
  std::size_t handle, handle_storage, storage, coo_storage, diagonal_record, schedule, slice, packed_copy,
      partition;
  bool operator==(const sizes&) const = default;
};
template <class I>
inline constexpr sizes sizes_of = {
    sizeof(handle<I>),      offsetof(handle<I>, storage), sizeof(storage<I>),
    sizeof(coo_storage<I>), sizeof(diagonal_record<I>),   sizeof(solve_schedule<I>),
    sizeof(slice<I>),       sizeof(packed_copy<I>),       sizeof(row_partition<I>)};
static_assert(sizes_of<std::int64_t> == sizes{168, 56, 136, 64, 128, 288, 24, 56, 8192});
static_assert(sizes_of<std::int32_t> == sizes{152, 40, 96, 48, 112, 280, 16, 48, 4096});

}  // namespace ozr::sparse

// What the opaque pointers of the C interface lead to.
struct ozr_sparse_matrix_i8 : ozr::sparse::handle<std::int64_t> {};
struct ozr_sparse_matrix_i4 : ozr::sparse::handle<std::int32_t> {};
