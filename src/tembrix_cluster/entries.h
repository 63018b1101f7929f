// The distributed solver's steps that need no factor, as the core calls them: all by address but the handle
// of the communicator. Every rank makes the same call, and gets the same error word: 0, or -2 without
// memory. Arrays that a step makes come from the core's allocator and are the caller's. Values of either field go
// as void: the matrix type tells which. Places without a name aren't read.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/share.h"
#include "common/tembrix/records.h"

namespace ozr::tembrix {

inline constexpr int cluster_without_memory = -2;

// What a progress handler is told during a factorisation.
inline constexpr char cluster_factor_stage[] = "Tembrix for Clusters: factorization phase";

// The block rows that a rank brings, from 0.
template <class Int>
range own_rows(const Int* control) {
  const std::int64_t first = control[control::first_own_row], last = control[control::last_own_row];
  return last < first ? range{} : range{first - 1, last};
}
template <class Int>
std::int64_t block_size_of(const Int* control) {
  return std::max<Int>(control[control::blocks], 1);
}

// ..assemble_csr_full: the ranks' rows as one matrix on rank 0, from 1, its blocks by columns. Rows that
// several ranks bring add up; when some ranges overlap in part, phases up to 11 leave the values out.
template <class Int>
using assemble_matrix_entry = void(const void*, const Int* n, const Int* type, const Int* control,
                                   const Int* row_start, const Int* col_index, const void* values,
                                   Int** whole_row_start, Int** whole_col_index, void** whole_values,
                                   const void*, const void*, const void*, const Int* phase,
                                   std::int32_t handle, Int* error);

// ..assemble_rhs_full: the sum of the ranks' rows of nrhs columns, on rank 0.
template <class Int>
using assemble_vectors_entry = void(const void*, const Int* n, const Int* nrhs, const Int* type,
                                    const Int* control, const void*, const void* own, void** whole,
                                    std::int32_t handle, Int* error);

// ..distr_sol: every rank gets its rows of rank 0's columns.
template <class Int>
using hand_out_vectors_entry = void(const void*, const Int* n, const Int* nrhs, const Int* type,
                                    const Int* control, const void* whole, void* own, std::int32_t handle,
                                    Int* error);

// ..amuxy_ctembrix, ..c_amuxy_ctembrix: Y = A X, for X and Y on rank 0. Every rank has all of A, from 1, and
// room for X and Y. Even types store the upper triangle.
template <class T, class Int>
using product_entry = void(Int* error, const Int* n, const Int* nrhs, const Int* type, const Int* ranks,
                           const void*, const Int* row_start, const Int* col_index, const T* values, T* x,
                           T* y, T* work, std::int32_t handle);

// ..lnnt_ctembrix on rank 0: the entries of the factor of a graph that has both triangles, all from 1. Rows
// are counted without the diagonal, columns and the total with it. The error word is written on failure only.
template <class Int>
using factor_counts_entry = void(const Int* n, const Int* row_start, const Int* col_index, const Int* perm,
                                 const Int* inverse_perm, const Int* parent, std::int64_t* total,
                                 Int* row_counts, Int* column_counts, const void*, Int* error,
                                 std::int32_t handle);
// ..lnnt_ctembrix_slave on the others.
template <class Int>
using help_factor_counts_entry = void(const Int* n, std::int32_t handle);

}  // namespace ozr::tembrix
