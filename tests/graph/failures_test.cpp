/*
 * Runs each operation of a table once undisturbed and then repeatedly with allocations refused,
 * and compares the outcomes. A refused call must report the lack of memory, leave its operands as
 * they were and its outputs empty, and succeed when it is repeated on the same handles. Fixed
 * seeds give separate problems the same operands, so their results can be compared.
 */
#include "tests/support/failures.h"

#include <gtest/gtest.h>

#include "src/graph/records.h"
#include "tests/graph/graphs.h"

namespace {

using namespace ozr::test;

const matrix_model model = random_matrix(60, 60, 0.3, 1);
const vector_model some = random_vector(60, 0.2, 2), all = random_vector(60, 1, 3),
                   listed = random_vector(60, 0.5, 4);

// Operands of which each holds one side only, so that products have to build the other one.
struct problem {
  static constexpr array_types types{type_code::int64, type_code::int64, type_code::int32};
  test_matrix a{model, types, forms::csr}, b{model, types, forms::csc};
  test_vector x{some, types.index, types.value, false}, dense_x{all, types.index, types.value, true},
      mask{listed, types.index, types.value, false};
  matrix_handle c;
  vector_handle w;

  int multiply(ozr_graph_matrix* place, int semiring, ozr_graph_matrix* left, ozr_graph_matrix* right) {
    return ozr_graph_mxm_internal(c, place, 0, semiring, left, right, nullptr, 0, 0);
  }
  int multiply(ozr_graph_vector* factor, const ozr_graph_vector* place, int request = 0) {
    return ozr_graph_mxv_internal(w, place, 0, OZR_GRAPH_PLUS_TIMES_INT32, a, factor, nullptr, request, 0);
  }
};

struct operation {
  const char* name;
  // Lambdas without captures convert to this plain function pointer, which lets the table be
  // constexpr.
  int (*run)(problem&);
};
constexpr operation operations[] = {
    {"product by rows", [](problem& p) { return p.multiply(nullptr, OZR_GRAPH_PLUS_TIMES_INT32, p.a, p.b); }},
    {"product at a mask", [](problem& p) { return p.multiply(p.a, OZR_GRAPH_PLUS_TIMES_INT32, p.b, p.a); }},
    {"dense x", [](problem& p) { return p.multiply(p.dense_x, nullptr); }},
    {"dense x by columns",
     [](problem& p) {
       return ozr_graph_vxm_internal(p.w, nullptr, 0, OZR_GRAPH_PLUS_TIMES_INT32, p.dense_x, p.a, nullptr, 0,
                                     0);
     }},
    {"sparse x", [](problem& p) { return p.multiply(p.x, p.mask); }},
    {"first phase of sparse x", [](problem& p) { return p.multiply(p.x, nullptr, OZR_GRAPH_FIRST_PHASE); }},
    {"transposition", [](problem& p) { return ozr_graph_transpose_internal(p.a, nullptr, 0, p.a, nullptr); }},
    {"preparation for vectors",
     [](problem& p) {
       return ozr_graph_optimize_mxv_internal(nullptr, nullptr, p.a, nullptr, nullptr, nullptr);
     }},
    {"preparation for masks",
     [](problem& p) {
       return ozr_graph_optimize_mxm_internal(nullptr, nullptr, p.a, nullptr, nullptr, nullptr);
     }},
};

void expect_same_results(const problem& actual, const problem& expected) {
  // Transposition and preparation work on a itself, so it is compared too.
  EXPECT_EQ(read(actual.a, type_code::int32), read(expected.a, type_code::int32));
  EXPECT_EQ(actual.c->entries, expected.c->entries);
  // read also checks the value type, so it is kept for results that exist; otherwise the counts of
  // entries are all that is compared.
  if (expected.c->rows > 0) {
    EXPECT_EQ(read(actual.c, type_code::int32), read(expected.c, type_code::int32));
  }
  EXPECT_EQ(actual.w->entries, expected.w->entries);
  if (expected.w->values) {
    EXPECT_EQ(read(actual.w, type_code::int32), read(expected.w, type_code::int32));
  }
}

TEST(Failures, OfMemoryChangeNothingAndCanBeRepeated) {
  // The requests that building a problem makes. The loop below is told their number because each
  // run builds a problem of its own before the call under test.
  const std::int64_t to_prepare = [] {
    const ozr_core::allocation_watch watch;
    const problem p;
    return watch.requests();
  }();
  for (const operation& call : operations) {
    SCOPED_TRACE(call.name);
    problem usual;
    ASSERT_EQ(call.run(usual), 0);
    int failures = 0;
    const auto run = [&] {
      problem p;
      const int status = call.run(p);
      if (status != 0) {
        ++failures;
        EXPECT_EQ(status, OZR_GRAPH_NO_MEMORY);
        EXPECT_EQ(read(p.a, type_code::int32), model);
        EXPECT_EQ(read(p.b, type_code::int32), model);
        EXPECT_EQ(p.c->rows, 0);
        EXPECT_EQ(p.w->length, 0);
        // The refusal has to be over by now, since this call must succeed. Had the refused
        // transposition already turned a, this one would turn it back and the comparison below
        // would fail.
        ASSERT_EQ(call.run(p), 0);
      }
      expect_same_results(p, usual);
    };
    for_each_refused_allocation(run, to_prepare);
    // Without a single refused call the test would have shown nothing.
    EXPECT_GT(failures, 0);
  }
}

}  // namespace
