/*
 * Calls the interface of the handles directly and checks statuses, properties and contents.
 * Several tests set small arrays, let a call derive something from them, such as the other side or
 * a preparation, and then check that new arrays or a transposition leave nothing stale behind.
 * Contents are mostly compared through read, whose call for rows can itself make the handle build
 * them, so the order of checks matters.
 */
#include <gtest/gtest.h>

#include "platform/core/test_hooks.h"
#include "src/graph/form.h"
#include "tests/graph/graphs.h"
#include "tests/support/numbers.h"

namespace {

using namespace ozr::test;
using ozr::graph::columns;
using ozr::graph::rows;

// The call writes through an untyped pointer, so Result has to be the type that belongs to the
// code: std::int64_t for counts, bool for flags.
template <class Result>
Result property(ozr_graph_matrix* of, int code) {
  Result result{};
  EXPECT_EQ(ozr_graph_matrix_get_property_internal(of, code, &result), 0);
  return result;
}
template <class Result>
Result property(ozr_graph_vector* of, int code) {
  Result result{};
  EXPECT_EQ(ozr_graph_vector_get_property_internal(of, code, &result), 0);
  return result;
}

TEST(Handles, AreCreatedAndDestroyedOnce) {
  const ozr_core::allocation_watch watch;
  // record is the lambda's own copy. The second destroy of a created record must find a null
  // handle, which shows that the first one reset the pointer.
  const auto check = [](auto create, auto destroy, auto* record) {
    EXPECT_EQ(create(nullptr), OZR_GRAPH_INVALID);
    EXPECT_EQ(destroy(nullptr), OZR_GRAPH_INVALID);
    EXPECT_EQ(destroy(&record), OZR_GRAPH_NULL_HANDLE);
    EXPECT_EQ(create(&record), 0);
    EXPECT_EQ(destroy(&record), 0);
    EXPECT_EQ(destroy(&record), OZR_GRAPH_NULL_HANDLE);
    // From here on the first request for memory is refused.
    const ozr_core::allocation_watch refusing(1);
    EXPECT_EQ(create(&record), OZR_GRAPH_NO_MEMORY);
    EXPECT_EQ(record, nullptr);
  };
#define CHECK(name, type) \
  check(ozr_graph_##name##_create_internal, ozr_graph_##name##_destroy_internal, static_cast<type*>(nullptr));
  CHECK(matrix, ozr_graph_matrix)
  CHECK(vector, ozr_graph_vector)
  CHECK(descriptor, ozr_graph_descriptor)
  CHECK(internal_vbsr, ozr_graph_vbsr)
  CHECK(internal_mxm_gus_multistage_data, ozr_graph_mxm_gus_multistage)
  CHECK(internal_mxspv_multistage_data, ozr_graph_mxspv_multistage)
#undef CHECK
}

// The matrix of each set call, read back from the other side too. Old addresses come with new contents.
TEST(Handles, ForgetTheMatrixBefore) {
  const ozr_core::allocation_watch watch;
  {
    // The handle lives in a block of its own so that it is gone when the live blocks are counted
    // at the end.
    const matrix_handle a;
    // Row 0 has column 1, row 1 has columns 0 and 1, row 2 is empty. The type codes in set follow
    // the arrays: 1 for int32, 2 for int64, 3 for float.
    std::int32_t pointers[] = {0, 1, 3, 3};
    std::int64_t indices[] = {1, 0, 1};
    float values[] = {1, 2, 3};
    const auto set = [&](std::int64_t row_count) {
      return ozr_graph_matrix_set_csr_internal(a, row_count, 2, pointers, 1, indices, 2, values, 3);
    };
    ASSERT_EQ(set(3), 0);
    // Makes the handle count its empty rows and keep a narrow copy of the int64 indices, neither
    // of which may outlast the next set call.
    ASSERT_EQ(ozr_graph_optimize_mxv_internal(nullptr, nullptr, a, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(rows(*a).empty_lines, 1);
    EXPECT_TRUE(rows(*a).narrow_indices.owned());
    // Asking for the values alone is enough to have the columns built. The temporary vector only
    // gives the call a place to write to.
    ASSERT_EQ(ozr_graph_matrix_get_csc_internal(a, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                                std::vector<void*>(1).data(), nullptr),
              0);
    EXPECT_TRUE(columns(*a).has_arrays());

    // Same arrays, new contents: two rows that each have column 0. A handle that went by addresses
    // would keep what it derived before.
    pointers[2] = 2;
    indices[0] = 0;
    ASSERT_EQ(set(2), 0);
    EXPECT_EQ(rows(*a).empty_lines, -1);
    EXPECT_EQ(property<std::int64_t>(a, OZR_GRAPH_ENTRIES), 2);
    EXPECT_EQ(property<bool>(a, OZR_GRAPH_HAS_CSC), false);
    EXPECT_EQ(read(a, type_code::fp32), (matrix_model{2, {{{0, 1.0}}, {{0, 2.0}}}}));

    // An array that the matrix made goes on living when it comes back as the caller's.
    void *made_pointers = nullptr, *made_indices = nullptr, *made_values = nullptr;
    ASSERT_EQ(ozr_graph_matrix_get_csc_internal(a, nullptr, nullptr, &made_pointers, nullptr, &made_indices,
                                                nullptr, &made_values, nullptr),
              0);
    // The columns 0: {0: 1, 1: 2} and 1: {} come back as rows. A set call lets go of the arrays
    // that the matrix made, and here they are the very ones it is given.
    ASSERT_EQ(ozr_graph_matrix_set_csr_internal(a, 2, 2, made_pointers, 1, made_indices, 2, made_values, 3),
              0);
    EXPECT_EQ(read(a, type_code::fp32), (matrix_model{2, {{{0, 1.0}, {1, 2.0}}, {}}}));
  }
  EXPECT_EQ(watch.live_blocks(), 0);
}

// Whoever owns the arrays that a transposition has moved to the other side, and whichever side is set next.
TEST(Handles, ForgetATransposedMatrix) {
  // A turned 6 by 7 matrix has the size of next, so the size does not show that the matrix is
  // another one.
  const matrix_model next = random_matrix(7, 6, 0.5, 2);
  for (const forms held : {forms::csr, forms::csc, forms::both}) {
    for (const bool by_rows : {true, false}) {
      SCOPED_TRACE(testing::Message() << "forms " << static_cast<int>(held) << ", by rows " << by_rows);
      const test_matrix a(random_matrix(6, 7, 0.5, 1), {}, held);
      ASSERT_EQ(ozr_graph_transpose_internal(a, nullptr, 0, a, nullptr), 0);
      const auto set = [&](bool rows_given, line_arrays& arrays) {
        return (rows_given ? ozr_graph_matrix_set_csr_internal : ozr_graph_matrix_set_csc_internal)(
            a, 7, 6, arrays.pointers.data(), arrays.pointers.type(), arrays.indices.data(),
            arrays.indices.type(), arrays.values.data(), arrays.values.type());
      };
      line_arrays its_rows(next.rows, {}), its_columns(next.transposed().rows, {});
      ASSERT_EQ(set(by_rows, by_rows ? its_rows : its_columns), 0);
      EXPECT_EQ(read(a, type_code::fp32), next);
      ASSERT_EQ(ozr_graph_transpose_internal(a, nullptr, 0, a, nullptr), 0);
      EXPECT_EQ(read(a, type_code::fp32), next.transposed());

      // Sides that the caller sets from then on stand beside each other again.
      ASSERT_EQ(set(true, its_rows) | set(false, its_columns), 0);
      // The | above runs both calls, in an unspecified order, so either side may come first. The
      // handle must now use the caller's array itself, not a copy.
      EXPECT_EQ(rows(*a).values.data(), its_rows.values.data());
    }
  }
}

TEST(Handles, CheckWhatTheyAreGiven) {
  const matrix_handle a;
  // As pointers these begin at 5: two rows have 9 - 5 = 4 entries.
  std::int32_t narrow[] = {5, 7, 9};
  double values[12] = {};
  EXPECT_EQ(ozr_graph_matrix_set_csr_internal(nullptr, 1, 1, nullptr, 0, nullptr, 0, nullptr, 0),
            OZR_GRAPH_NULL_HANDLE);
  EXPECT_EQ(ozr_graph_matrix_set_csr_internal(a, 0, 4, narrow, 1, nullptr, 0, nullptr, 0), OZR_GRAPH_INVALID);
  EXPECT_EQ(property<std::int64_t>(a, OZR_GRAPH_COLUMNS), 0);
  // Values without pointers count as full rows: 3 * 4 = 12 entries, yet no pattern by rows.
  ASSERT_EQ(ozr_graph_matrix_set_csr_internal(a, 3, 4, nullptr, 0, nullptr, 0, values, 4), 0);
  EXPECT_EQ(property<std::int64_t>(a, OZR_GRAPH_ENTRIES), 12);
  EXPECT_FALSE(property<bool>(a, OZR_GRAPH_HAS_CSR));
  ASSERT_EQ(ozr_graph_matrix_set_csr_internal(a, 2, 4, narrow, 1, nullptr, 0, nullptr, 0), 0);
  EXPECT_EQ(property<std::int64_t>(a, OZR_GRAPH_ENTRIES), 4);
  EXPECT_EQ(ozr_graph_matrix_set_csr_internal(a, 2, 4, narrow, 3, nullptr, 0, nullptr, 0), OZR_GRAPH_INVALID);
  EXPECT_EQ(ozr_graph_matrix_get_property_internal(a, 7, values), OZR_GRAPH_UNSUPPORTED);
  EXPECT_EQ(ozr_graph_matrix_get_property_internal(a, 0, nullptr), OZR_GRAPH_INVALID);

  const vector_handle x;
  // A vector has the shape of a matrix with one column, even before it is set.
  EXPECT_EQ(property<std::int64_t>(x, OZR_GRAPH_COLUMNS), 1);
  EXPECT_TRUE(property<bool>(x, OZR_GRAPH_IS_CONSISTENT));
  EXPECT_EQ(ozr_graph_vector_get_dense_internal(x, nullptr, nullptr, nullptr), OZR_GRAPH_UNSUPPORTED);
  EXPECT_EQ(ozr_graph_vector_set_sparse_internal(x, 5, 6, narrow, 1, values, 4), OZR_GRAPH_INVALID);
  EXPECT_EQ(ozr_graph_vector_set_sparse_internal(x, 5, 2, nullptr, 1, values, 4), OZR_GRAPH_INVALID);
  ASSERT_EQ(ozr_graph_vector_set_sparse_internal(x, 5, 2, narrow, 1, values, 4), 0);
  EXPECT_EQ(property<std::int64_t>(x, OZR_GRAPH_ENTRIES), 2);
  EXPECT_FALSE(property<bool>(x, OZR_GRAPH_IS_DENSE));
  EXPECT_EQ(ozr_graph_vector_get_sparse_internal(x, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 0);

  const descriptor_handle how;
  EXPECT_EQ(ozr_graph_descriptor_set_field_internal(how, OZR_GRAPH_SECOND_INPUT, OZR_GRAPH_STRUCTURAL),
            OZR_GRAPH_UNSUPPORTED);
  EXPECT_EQ(ozr_graph_descriptor_set_field_internal(nullptr, 0, 5), OZR_GRAPH_NULL_HANDLE);
  ASSERT_EQ(ozr_graph_descriptor_set_field_internal(how, OZR_GRAPH_OUTPUT, OZR_GRAPH_KEEP_PATTERN), 0);
  // Setting the output leaves the mask at its default.
  EXPECT_EQ(how->output, 2);
  EXPECT_EQ(how->mask, 1);

  EXPECT_EQ(ozr_graph_compute_semiring_data_type_thr(29), OZR_GRAPH_FP32);
  EXPECT_EQ(ozr_graph_compute_semiring_data_type_thr(21), OZR_GRAPH_BOOL);
  EXPECT_EQ(ozr_graph_compute_semiring_data_type_thr(~0u), -1);
}

// Large enough for several threads.
TEST(Transposition, GivesTheSameOnAnyNumberOfThreads) {
  const matrix_model model = random_matrix(200, 150, 0.3, 1);
  for (const type_code pointer : index_types) {
    for (const type_code index : index_types) {
      for (const type_code value : {type_code::boolean, type_code::fp32, type_code::int64}) {
        const array_types types{pointer, index, value};
        SCOPED_TRACE(testing::Message() << types);
        for (const int threads : budgets) {
          const budget_scope budget(threads);
          // Pointers that begin at 7 show whether the start is minded on any number of threads. A
          // new matrix for each budget keeps one run from reusing what another has built.
          const test_matrix a(model, types, forms::csr, 7);
          ASSERT_EQ(ozr_graph_transpose_internal(a, nullptr, 0, a, nullptr), 0);
          EXPECT_EQ(read(a, value), model.transposed());
          ASSERT_EQ(ozr_graph_transpose_internal(a, nullptr, 0, a, nullptr), 0);
          EXPECT_EQ(read(a, value), model);
        }
      }
    }
  }
}

TEST(Transposition, KeepsTheOrderOfRepeatedEntries) {
  // One row that holds column 1 three times. The values 3, 1, 2 are not sorted, so any other order
  // shows. Plain arrays are used since a model cannot hold a column twice.
  std::int64_t pointers[] = {0, 3};
  std::int32_t indices[] = {1, 1, 1};
  float values[] = {3, 1, 2};
  const matrix_handle a;
  ASSERT_EQ(ozr_graph_matrix_set_csr_internal(a, 1, 2, pointers, 2, indices, 1, values, 3), 0);
  void* made = nullptr;
  ASSERT_EQ(ozr_graph_matrix_get_csc_internal(a, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &made,
                                              nullptr),
            0);
  EXPECT_TRUE(std::equal(values, values + 3, static_cast<float*>(made)));
}

TEST(Transposition, RefusesWhatItCannotTurn) {
  std::int64_t pointers[] = {0, 1};
  std::int32_t outside[] = {2}, inside[] = {1};
  float value = 1;
  const matrix_handle a, b, never_filled;
  const auto transpose = [&](ozr_graph_matrix* output, ozr_graph_matrix* mask, int accumulator) {
    return ozr_graph_transpose_internal(output, mask, accumulator, a, nullptr);
  };
  EXPECT_EQ(transpose(a, nullptr, 0), OZR_GRAPH_INVALID);
  // Setting accepts column 2 in a matrix with two columns; it is the transposition that looks at
  // the indices and refuses.
  ASSERT_EQ(ozr_graph_matrix_set_csr_internal(a, 1, 2, pointers, 2, outside, 1, &value, 3), 0);
  EXPECT_EQ(transpose(a, nullptr, 0), OZR_GRAPH_INVALID);
  ASSERT_EQ(ozr_graph_matrix_set_csr_internal(a, 1, 2, pointers, 2, inside, 1, &value, 3), 0);
  EXPECT_EQ(transpose(nullptr, nullptr, 0), OZR_GRAPH_NULL_HANDLE);
  EXPECT_EQ(transpose(b, nullptr, 0), OZR_GRAPH_UNSUPPORTED);
  EXPECT_EQ(transpose(a, a, 0), OZR_GRAPH_UNSUPPORTED);
  EXPECT_EQ(transpose(a, nullptr, 1), OZR_GRAPH_UNSUPPORTED);
  // A mask that was never filled counts as none.
  EXPECT_EQ(transpose(a, never_filled, 0), 0);
  EXPECT_EQ(ozr_graph_create_transposed_format_thr(a, 2, 0, 0), OZR_GRAPH_INVALID);
}

}  // namespace
