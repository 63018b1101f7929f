/*
 * Checks the library's products of a matrix and a vector against a plain reference that walks the
 * rows of a model. The usual path is to draw a model, load it into library handles in a chosen
 * storage form and set of types, run the product, and read w back into a model that must equal the
 * reference. A product runs in one call or in two phases, where the first finds the size and the
 * caller attaches arrays before the second. Later tests use small fixed numbers for conversions,
 * accumulators, results written over operands, and refused calls. Vectors filled from raw arrays
 * work on the caller's memory, so those arrays have to outlive the calls.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "platform/core/test_hooks.h"
#include "src/graph/records.h"
#include "tests/graph/graphs.h"
#include "tests/support/numbers.h"

namespace {

using namespace ozr::test;

// One operation under test. `result` is the type in which w is read back, and `reads_matrix` tells
// the reference whether the stored matrix values count or merely their places.
struct semiring {
  int code;
  type_code result;
  bool reads_matrix;
  bool dense, sparse;  // whether it takes such an x
};
// The loops over this table skip a semiring whose flag for the form of x is false. A wrong flag
// therefore either drops coverage silently or makes a product fail that the library refuses, such
// as OZR_GRAPH_ANY_PAIR_BOOL with a dense x.
constexpr semiring semirings[] = {{OZR_GRAPH_PLUS_TIMES_FP32, type_code::fp32, true, true, true},
                                  {OZR_GRAPH_PLUS_TIMES_INT32, type_code::int32, true, true, true},
                                  {OZR_GRAPH_PLUS_SECOND_FP32, type_code::fp32, false, true, false},
                                  {OZR_GRAPH_MIN_PLUS_INT32, type_code::int32, true, true, true},
                                  {OZR_GRAPH_ANY_SECOND_FP32, type_code::fp32, false, true, true},
                                  {OZR_GRAPH_ANY_SECOND_INT32, type_code::int32, false, true, true},
                                  {OZR_GRAPH_ANY_PAIR_BOOL, type_code::boolean, false, false, true},
                                  {OZR_GRAPH_MIN_SECOND_INT32, type_code::int32, false, true, false}};
// A code that isn't in the table gives a semiring of zeros, without any complaint, so callers have
// to pass a listed one. Codes outside the table go straight to the library instead.
constexpr semiring with_code(int code) {
  for (const semiring& over : semirings) {
    if (over.code == code) return over;
  }
  return {};
}

// The reference result. A matrix entry contributes when x has an entry in its column, and a row
// without such a match gets no entry in y at all, which differs from an entry of 0. With the row
// {0: 2, 2: 1} and x = {0: 1, 2: 4}, OZR_GRAPH_PLUS_TIMES_FP32 gives 2 * 1 + 1 * 4 = 6 and
// OZR_GRAPH_PLUS_SECOND_FP32 gives 1 + 4 = 5.
vector_model multiply(const semiring& over, const matrix_model& a, const vector_model& x) {
  vector_model y{a.row_count(), {}};
  for (std::int64_t i = 0; i < a.row_count(); ++i) {
    for (const auto& [j, value] : a.rows[i]) {
      const auto found = x.entries.find(j);
      if (found == x.entries.end()) continue;
      const double factor = found->second;
      // An existing sum stays as it is, and a new one starts at 0. That start suits sums, but a
      // minimum has to know that the row is new.
      const auto [sum, is_new] = y.entries.try_emplace(i, 0);
      switch (over.code) {
        case OZR_GRAPH_MIN_PLUS_INT32:
        case OZR_GRAPH_MIN_SECOND_INT32: {
          const double product = factor + (over.reads_matrix ? value : 0);
          // The first product is taken as it is. Compared with the initial 0, a row whose products
          // are 3 and 5 would end at 0 instead of 3.
          sum->second = is_new ? product : std::min(sum->second, product);
          break;
        }
        case OZR_GRAPH_ANY_SECOND_FP32:
        case OZR_GRAPH_ANY_SECOND_INT32:
          // The first match met in the row stays, and later ones don't replace it.
          if (is_new) sum->second = factor;
          break;
        case OZR_GRAPH_ANY_PAIR_BOOL:
          sum->second = 1;
          break;
        default:
          // Where the matrix values don't count, the factor is added once for each matching place.
          sum->second += factor * (over.reads_matrix ? value : 1);
      }
    }
  }
  return y;
}

template <class Check>
void for_all_types(const semiring& over, bool is_dense, const Check& check) {
  // Dense products with a minimum are run with int32 values alone, while a sparse x goes through
  // the whole list of value types.
  const bool is_min = over.code == OZR_GRAPH_MIN_PLUS_INT32 || over.code == OZR_GRAPH_MIN_SECOND_INT32;
  const bool integers_only = is_dense && is_min;
  for (const type_code pointer : index_types) {
    for (const type_code index : index_types) {
      for (const type_code value : value_types) {
        if (integers_only && value != type_code::int32) continue;
        const array_types types{pointer, index, value};
        // The trace names the combination in a failure message. An ASSERT inside `check` returns
        // from `check` alone, so the remaining combinations still run.
        SCOPED_TRACE(testing::Message() << "semiring " << over.code << ' ' << types);
        check(types);
      }
    }
  }
}

// Shortcut to the library without an accumulator and with method 0. It returns the status and
// leaves the result in w, unlike the overload above, which returns the expected vector.
int multiply(ozr_graph_vector* w, const semiring& over, ozr_graph_matrix* a, ozr_graph_vector* x,
             const ozr_graph_vector* mask = nullptr, const ozr_graph_descriptor* how = nullptr,
             int request = OZR_GRAPH_WHOLE) {
  return ozr_graph_mxv_internal(w, mask, 0, over.code, a, x, how, request, 0);
}

// Rows without entries are left out, whichever side the matrix holds. There are enough rows for several threads.
TEST(Mxv, MultipliesDenseVectors) {
  const matrix_model a = random_matrix(1100, 50, 0.08, 1);
  const vector_model x = random_vector(50, 1, 2);
  for (const semiring& over : semirings) {
    if (!over.dense) continue;
    const vector_model expected = multiply(over, a, x);
    // Makes sure that the random matrix really has rows without a result. If each of the 1100 rows
    // had one, the test would say nothing about leaving rows out.
    ASSERT_LT(expected.entries.size(), 1100u);
    for_all_types(over, true, [&](const array_types& types) {
      const test_vector factor(x, types.index, types.value, true);
      for (const forms held : {forms::csr, forms::csc, forms::both}) {
        const test_matrix matrix(a, types, held, 5);
        // The second product meets the matrix as the first one left it, while w is new each time.
        // Anything that the first call built or changed in the matrix must not alter the answer.
        for (int call = 0; call < 2; ++call) {
          const vector_handle w;
          ASSERT_EQ(multiply(w, over, matrix, factor), 0);
          EXPECT_EQ(read(w, over.result), expected);
        }
      }
    });
  }
}

TEST(Mxv, MultipliesSparseVectors) {
  const matrix_model a = random_matrix(70, 50, 0.08, 3);
  for (const semiring& over : semirings) {
    if (!over.sparse) continue;
    for_all_types(over, false, [&](const array_types& types) {
      // From an x with hardly an entry to one that lists each of its 50 places but is still held
      // in sparse form.
      for (const double density : {0.02, 0.3, 1.0}) {
        const vector_model x = random_vector(50, density, 4);
        const test_vector factor(x, types.index, types.value, false);
        const vector_model expected = multiply(over, a, x);
        for (const forms held : {forms::csr, forms::csc}) {
          const test_matrix matrix(a, types, held, 5);
          const vector_handle w;
          ASSERT_EQ(multiply(w, over, matrix, factor), 0);
          EXPECT_EQ(read(w, over.result), expected);
        }
      }
    });
  }
}

// An earlier call has built the pattern of the side that the product reads, and left its values out.
TEST(Mxv, CompletesASideWithoutValues) {
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_FP32);
  const matrix_model a = random_matrix(12, 12, 0.3, 21);
  const vector_model x = random_vector(12, 0.5, 22);
  for (const type_code index : index_types) {
    const array_types types{.index = index};
    // Two ways to get the pattern of the rows from a matrix that was loaded by columns: a product
    // of matrices, or a plain request for the row arrays.
    for (const bool by_a_product : {false, true}) {
      SCOPED_TRACE(testing::Message() << types << ", by a product " << by_a_product);
      const test_matrix matrix(a, types, forms::csc), other(a, types);
      const matrix_handle c;
      // OZR_GRAPH_PLUS_SECOND_FP32 takes its numbers from `other`, so the left matrix serves with
      // its pattern alone. The request for the row arrays passes null for each output and so asks
      // for no values either.
      ASSERT_EQ(by_a_product ? ozr_graph_mxm_internal(c, nullptr, 0, OZR_GRAPH_PLUS_SECOND_FP32, matrix,
                                                      other, nullptr, 0, 0)
                             : ozr_graph_matrix_get_csr_internal(matrix, nullptr, nullptr, nullptr, nullptr,
                                                                 nullptr, nullptr, nullptr, nullptr),
                0);
      const test_vector factor(x, index, types.value, false);
      const vector_handle w;
      // This semiring multiplies by the matrix values, so a side with nothing but its pattern no
      // longer suffices. Were the values not filled in now, the sums would come out wrong.
      ASSERT_EQ(ozr_graph_vxm_internal(w, nullptr, 0, over.code, factor, matrix, nullptr, 0, 0), 0);
      // x A equals the product of the transposed A with x, which is the form that the reference
      // can compute.
      EXPECT_EQ(read(w, over.result), multiply(over, a.transposed(), x));
      // Completing one side must leave the matrix itself unchanged.
      EXPECT_EQ(read(matrix, types.value), a);
    }
  }
}

// Keeps the entries of y that the mask admits, or with `complement` the others. A listed mask
// entry of 0 counts like a missing one. With the mask {1: 0, 2: 3} and entries of y at 0, 1 and 2,
// the plain mask keeps 2 and the complement keeps 0 and 1.
vector_model masked(const vector_model& y, const vector_model& mask, bool complement) {
  vector_model result{y.length, {}};
  for (const auto& [i, value] : y.entries) {
    const auto found = mask.entries.find(i);
    if ((found != mask.entries.end() && found->second != 0) != complement) result.entries[i] = value;
  }
  return result;
}

// The product in two calls, with arrays of the test's own.
vector_model multiply_in_phases(const semiring& over, ozr_graph_matrix* a, ozr_graph_vector* x,
                                type_code index, const ozr_graph_vector* mask,
                                const ozr_graph_descriptor* how) {
  const vector_handle w;
  // The first phase settles the length and the number of entries, which the next call reads from
  // w. The same mask and descriptor have to go into both phases, because the number found depends
  // on them.
  EXPECT_EQ(multiply(w, over, a, x, mask, how, OZR_GRAPH_FIRST_PHASE), 0);
  std::int64_t length = 0, entries = 0;
  EXPECT_EQ(ozr_graph_vector_get_sparse_internal(w, &length, &entries, nullptr, nullptr, nullptr, nullptr),
            0);
  typed_array indices(index, entries), values(over.result, entries);
  // Without entries there is nothing to attach, yet the second phase must still succeed. The
  // result is then built from the reported length rather than read from w.
  if (entries > 0) {
    EXPECT_EQ(ozr_graph_vector_set_sparse_internal(w, length, entries, indices.data(), indices.type(),
                                                   values.data(), values.type()),
              0);
  }
  EXPECT_EQ(multiply(w, over, a, x, mask, how, OZR_GRAPH_SECOND_PHASE), 0);
  return entries > 0 ? read(w, over.result) : vector_model{length, {}};
}

// One mask in three forms, read by its own types. It lists many more places than a short x has products, and
// fewer than a long one has. A full x has more products than there are rows.
TEST(Mxv, MasksProductsOfSparseVectors) {
  // A density of 0.004 gives about 900 * 300 * 0.004 = 1080 matrix entries, or between 3 and 4 in
  // a column. An x with one entry thus has a handful of products and a full one about 1080,
  // against some 540 places in the mask.
  const std::int64_t rows = 900;
  const matrix_model a = random_matrix(rows, 300, 0.004, 6);
  const vector_model listed = random_vector(rows, 0.6, 7);
  vector_model full = listed;
  // Fills the gaps with explicit zeros and leaves the listed values alone. The full mask therefore
  // lists each row but admits the same ones as `listed`, so a kernel that looks at places without
  // reading values would fail here.
  for (std::int64_t i = 0; i < rows; ++i) full.entries.try_emplace(i, 0);
  const descriptor_handle complement = settings({{OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT}});
  for (const semiring& over : semirings) {
    if (!over.sparse) continue;
    for (const vector_model& x : {vector_model{300, {{2, 3.0}}},
                                  {300, {{2, 1.0}, {5, 2.0}, {11, 1.0}, {70, 3.0}, {200, 1.0}}},
                                  random_vector(300, 0.5, 8),
                                  random_vector(300, 1, 9)}) {
      const vector_model whole = multiply(over, a, x);
      // Even the x with one entry must reach more than one row, or there would be next to nothing
      // for the mask to choose from.
      ASSERT_GT(whole.entries.size(), 1u);
      for (const type_code index : index_types) {
        // The matrix and x use the type of the result, which keeps the number of combinations down
        // while the types of the mask vary on their own.
        const array_types types{type_code::int64, index, over.result};
        const test_matrix matrix(a, types, forms::csc);
        const test_vector factor(x, index, over.result, false);
        for (const type_code mask_index : index_types) {
          for (const type_code mask_value : value_types) {
            const array_types types_of_mask{index, mask_index, mask_value};
            SCOPED_TRACE(testing::Message() << "semiring " << over.code << " entries " << x.entries.size()
                                            << ' ' << types_of_mask);
            const test_vector as_sparse(listed, mask_index, mask_value, false),
                as_full(full, mask_index, mask_value, false), as_dense(listed, mask_index, mask_value, true);
            for (const bool opposite : {false, true}) {
              // The same expectation serves all three forms of the mask, in one call and in two
              // phases.
              const vector_model expected = masked(whole, listed, opposite);
              const ozr_graph_descriptor* const how = opposite ? complement.get() : nullptr;
              for (const ozr_graph_vector* mask : {as_sparse.get(), as_full.get(), as_dense.get()}) {
                const vector_handle w;
                ASSERT_EQ(multiply(w, over, matrix, factor, mask, how), 0);
                EXPECT_EQ(read(w, over.result), expected);
                EXPECT_EQ(multiply_in_phases(over, matrix, factor, index, mask, how), expected);
              }
            }
          }
        }
      }
    }
  }
}

// Numbers whose truth or conversion is easy to get wrong.
TEST(Mxv, ReadsOddValues) {
  constexpr double nan = std::numeric_limits<double>::quiet_NaN();
  // Tells whether a single mask value counts as true. Both rows of the 2 by 1 matrix have a
  // product, but the mask lists row 0 alone. The result thus has one entry if the value is true
  // and none if it is false.
  const auto admits = [&](type_code type, auto value) {
    const matrix_model one{1, {{{0, 1.0}}, {{0, 1.0}}}};
    const test_matrix a(one, {});
    const test_vector x({1, {{0, 1.0}}}, type_code::int32, type_code::fp32, false);
    std::int32_t index = 0;
    const vector_handle mask, w;
    EXPECT_EQ(ozr_graph_vector_set_sparse_internal(mask, 2, 1, &index, 1, &value, static_cast<int>(type)), 0);
    EXPECT_EQ(multiply(w, with_code(OZR_GRAPH_PLUS_TIMES_FP32), a, x, mask), 0);
    return read(w, type_code::fp32).entries.size() == 1;
  };
  // The low 32 bits of this number are zero, so a conversion to int32 before the test would turn
  // it into false.
  EXPECT_TRUE(admits(type_code::int64, std::int64_t{1} << 32));
  // A nonzero byte is true even when its lowest bit is not set.
  EXPECT_TRUE(admits(type_code::boolean, std::uint8_t{128}));
  // NaN is not equal to zero and therefore counts as true.
  EXPECT_TRUE(admits(type_code::fp64, nan));
  // Negative zero equals zero, although its sign bit is set. A test of the raw bits would admit
  // it.
  EXPECT_FALSE(admits(type_code::fp32, -0.0f));

  // Both operands are converted to the type of the result, and then multiplied.
  const auto product = [](int code, type_code type, type_code result, auto left, auto right, bool is_dense) {
    // A 1 by 1 matrix with one entry, so the result is exactly one product. The operands are given
    // as raw arrays in order to control their bits and types.
    std::int64_t pointers[] = {0, 1};
    std::int32_t index = 0;
    const matrix_handle a;
    const vector_handle x, w;
    const int types = static_cast<int>(type);
    EXPECT_EQ(ozr_graph_matrix_set_csc_internal(a, 1, 1, pointers, 2, &index, 1, &left, types), 0);
    EXPECT_EQ(is_dense ? ozr_graph_vector_set_dense_internal(x, 1, &right, types)
                       : ozr_graph_vector_set_sparse_internal(x, 1, 1, &index, 1, &right, types),
              0);
    EXPECT_EQ(multiply(w, with_code(code), a, x), 0);
    return read(w, result).entries.at(0);
  };
  constexpr std::int32_t most = std::numeric_limits<std::int32_t>::max();
  // Held as a double because results are read back as doubles, and so that half can be subtracted
  // from it below.
  constexpr double lowest = std::numeric_limits<std::int32_t>::min();
  constexpr int integers = OZR_GRAPH_PLUS_TIMES_INT32, floats = OZR_GRAPH_PLUS_TIMES_FP32;
  for (const bool is_dense : {false, true}) {
    // 2.9 and -2.9 lose their fractions first and give 2 * -2 = -4. Multiplying first would give
    // -8.41 and then -8.
    EXPECT_EQ(product(integers, type_code::fp64, type_code::int32, 2.9, -2.9, is_dense), -4);
    // NaN becomes the lowest int32.
    EXPECT_EQ(product(integers, type_code::fp64, type_code::int32, nan, 1.0, is_dense), lowest);
    // A number above the range becomes the lowest int32 too, and isn't held at the highest one.
    EXPECT_EQ(product(integers, type_code::fp32, type_code::int32, 3e9f, 1.0f, is_dense), lowest);
    // -2147483648.5 lies just below the range, but dropping its fraction gives the lowest int32
    // exactly.
    EXPECT_EQ(product(integers, type_code::fp64, type_code::int32, lowest - 0.5, 1.0, is_dense), lowest);
    // A 64-bit integer keeps its low 32 bits: 2^32 + 5 becomes 5, and 5 * 2 = 10.
    EXPECT_EQ(product(integers, type_code::int64, type_code::int32, (std::int64_t{1} << 32) + 5,
                      std::int64_t{2}, is_dense),
              10);
    // Integer products wrap around: 2 * (2^31 - 1) = 2^32 - 2, which is -2 in 32 bits.
    EXPECT_EQ(product(integers, type_code::int32, type_code::int32, most, 2, is_dense), -2);
    // Boolean bytes enter the product as numbers and aren't reduced to 1 first: 255 * 2 = 510.
    EXPECT_EQ(
        product(floats, type_code::boolean, type_code::fp32, std::uint8_t{255}, std::uint8_t{2}, is_dense),
        510);
    // The sum of a shortest path wraps as well, from the highest int32 to the lowest. Callers who
    // mark unreachable vertices need a number that leaves room for additions.
    EXPECT_EQ(product(OZR_GRAPH_MIN_PLUS_INT32, type_code::int32, type_code::int32, most, 1, is_dense),
              lowest);
  }
}

// w holds the smaller of its old distance and the shortest way over one more edge, until nothing changes.
TEST(Mxv, FindsShortestPathsWithAnAccumulator) {
  // Row `to` holds the edges that lead to that vertex, with the column as the source. Each vertex
  // has an edge of length 2 to the next one, and each third vertex a shortcut of length 4 over
  // five places, where the plain way would take 10.
  matrix_model a{40, lines(40)};
  for (int from = 0; from < 39; ++from) {
    a.rows[from + 1][from] = 2;
    if (from % 3 == 0 && from + 5 < 40) a.rows[from + 5][from] = 4;
  }
  for (const semiring& over : {with_code(OZR_GRAPH_MIN_PLUS_INT32), with_code(OZR_GRAPH_MIN_SECOND_INT32)}) {
    // Where edges have no length, a vertex ends with the least start of all that lead to it.
    std::vector<int> start(40);
    // Vertices 0, 7, 14 and so on start at 60, 53, 46 and so on. The others start at a million,
    // which is far above any real distance and still leaves room to add lengths without wrapping.
    for (int i = 0; i < 40; ++i) start[i] = i % 7 == 0 ? 60 - i : 1000000;
    std::vector<int> expected = start;
    // Edges lead from lower to higher numbers, so one pass in ascending order suffices: a source
    // is final before it is read. With lengths, vertex 5 gets min(60 + 4, 68 + 2) = 64. Without
    // them it gets 60.
    for (int to = 1; to < 40; ++to) {
      for (const auto& [from, way] : a.rows[to])
        expected[to] = std::min<int>(expected[to], expected[from] + (over.reads_matrix ? way : 0));
    }
    for (const forms held : {forms::csr, forms::csc}) {
      const test_matrix edges(a, {type_code::int64, type_code::int32, type_code::int32}, held);
      std::vector<int> distance = start;
      // A path among 40 vertices has at most 39 edges, so 40 rounds are enough to reach the end
      // and to show that one more changes nothing.
      for (int round = 0; round < 40; ++round) {
        // w starts as a copy because the accumulator compares new products with what w holds. Its
        // own buffer keeps the distances that x reads unchanged during the round, and the swap
        // makes the result the next input.
        std::vector<int> next = distance;
        const vector_handle x, w;
        ASSERT_EQ(ozr_graph_vector_set_dense_internal(x, 40, distance.data(), OZR_GRAPH_INT32), 0);
        ASSERT_EQ(ozr_graph_vector_set_dense_internal(w, 40, next.data(), OZR_GRAPH_INT32), 0);
        ASSERT_EQ(ozr_graph_mxv_internal(w, nullptr, OZR_GRAPH_MIN, over.code, edges, x, nullptr, 0, 0), 0);
        distance.swap(next);
      }
      EXPECT_EQ(distance, expected) << "semiring " << over.code;
    }
  }
}

// The frontier is replaced by the vertices that it reaches and nobody has seen, until it is empty.
TEST(Mxv, SearchesBreadthFirstInPlace) {
  const std::int64_t n = 200;
  const matrix_model edges = random_matrix(n, n, 0.012, 9);
  std::vector<std::uint8_t> expected(n, 0);
  std::vector<std::int64_t> open = {0};
  expected[0] = 1;
  // Finds the reachable vertices with a stack. The order differs from a breadth-first search, but
  // the comparison is about which vertices are seen and not when.
  while (!open.empty()) {
    const std::int64_t from = open.back();
    open.pop_back();
    for (const auto& [to, weight] : edges.rows[from]) {
      if (!expected[to]) open.push_back(to);
      // Marked as soon as it is pushed, so no vertex enters the stack twice.
      expected[to] = 1;
    }
  }
  const test_matrix a(edges, {type_code::int64, type_code::int32, type_code::boolean});
  const descriptor_handle unseen = settings({{OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT}});
  std::vector<std::uint8_t> seen(n, 0);
  seen[0] = 1;
  const test_vector frontier({n, {{0, 1.0}}}, type_code::int32, type_code::boolean, false);
  const vector_handle mask;
  // The mask is set once and reads `seen` itself. Marks made after a step thus take effect in the
  // next one without another call.
  ASSERT_EQ(ozr_graph_vector_set_dense_internal(mask, n, seen.data(), OZR_GRAPH_BOOL), 0);
  std::int64_t found = 1;
  for (int step = 0; found > 0; ++step) {
    // A step that finds something finds at least one new vertex, so there can't be n of them. The
    // limit turns an endless search into a failure.
    ASSERT_LT(step, n);
    // `frontier` is operand and output at once, so the call has to finish reading the old vertices
    // before it replaces them.
    ASSERT_EQ(ozr_graph_vxm_internal(frontier, mask, 0, OZR_GRAPH_ANY_PAIR_BOOL, frontier, a, unseen, 0, 0),
              0);
    const vector_model reached = read(frontier, type_code::boolean);
    found = static_cast<std::int64_t>(reached.entries.size());
    // This has to happen before the next step. Otherwise the complemented mask would let known
    // vertices through again, and a cycle would keep the frontier from ever becoming empty.
    for (const auto& [vertex, value] : reached.entries) seen[vertex] = 1;
  }
  EXPECT_EQ(seen, expected);
}

// Whoever prepares the matrix, on whatever side it is held and on any number of threads.
TEST(Mxv, PreparationAndThreadsChangeNoResult) {
  const matrix_model a = random_matrix(900, 700, 0.03, 10);
  const vector_model x = random_vector(700, 1, 11), y = random_vector(900, 1, 12);
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_FP32);
  const array_types types{type_code::int64, type_code::int64, type_code::fp32};
  const descriptor_handle turned = settings({{OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_TRANSPOSED}});
  for (const int threads : budgets) {
    const budget_scope budget(threads);
    for (const bool prepared : {false, true}) {
      const test_matrix matrix(a, types, prepared ? forms::both : forms::csr);
      if (prepared) {
        // The second call meets a matrix that is already prepared and must succeed as well.
        for (int call = 0; call < 2; ++call) {
          ASSERT_EQ(ozr_graph_optimize_mxv_internal(nullptr, nullptr, matrix, nullptr, nullptr, nullptr), 0);
        }
      }
      // A has 900 rows and 700 columns, so a vector on its right has 700 entries and one on its
      // left 900.
      const test_vector right(x, types.index, types.value, true), left(y, types.index, types.value, true);
      const vector_handle w, v, u;
      ASSERT_EQ(multiply(w, over, matrix, right), 0);
      EXPECT_EQ(read(w, type_code::fp32), multiply(over, a, x));
      ASSERT_EQ(multiply(v, over, matrix, left, nullptr, turned), 0);
      EXPECT_EQ(read(v, type_code::fp32), multiply(over, a.transposed(), y));
      // Multiplying from the left and turning the matrix with a descriptor are two routes to the
      // same product, so u and v must agree.
      ASSERT_EQ(ozr_graph_vxm_internal(u, nullptr, 0, over.code, left, matrix, nullptr, 0, 0), 0);
      EXPECT_EQ(read(u, type_code::fp32), read(v, type_code::fp32));
    }
  }
}

// In x A the first factor is x.
TEST(Mxv, TakesTheValuesOfAVectorFromTheLeft) {
  const matrix_model a = random_matrix(50, 40, 0.1, 13);
  const vector_model x = random_vector(50, 1, 14);
  // With x on the left, taking the first factor means taking the value of x. The turned product
  // has x as its second factor, so the paired semiring, which the reference knows, gives the
  // expected numbers.
  const struct {
    int first, second;
    type_code type;
  } pairs[] = {{OZR_GRAPH_ANY_FIRST_FP32, OZR_GRAPH_ANY_SECOND_FP32, type_code::fp32},
               {OZR_GRAPH_ANY_FIRST_INT32, OZR_GRAPH_ANY_SECOND_INT32, type_code::int32},
               {OZR_GRAPH_MIN_FIRST_INT32, OZR_GRAPH_MIN_SECOND_INT32, type_code::int32}};
  for (const auto& [first, second, type] : pairs) {
    const test_matrix matrix(a, {type_code::int32, type_code::int32, type}, forms::csc);
    const test_vector factor(x, type_code::int32, type, true);
    const vector_handle w;
    ASSERT_EQ(ozr_graph_vxm_internal(w, nullptr, 0, first, factor, matrix, nullptr, 0, 0), 0);
    EXPECT_EQ(read(w, type), multiply(with_code(second), a.transposed(), x));
  }
}

// A row that is summed up in several pieces, beside one that isn't.
TEST(Mxv, SumsUpLongRows) {
  matrix_model a = random_matrix(3, 9000, 0.001, 17);
  // Gives row 1 at least 4500 entries with values from -2 to 2, stored zeros among them, while its
  // neighbours have about nine each. A kernel that divides the work by rows alone would leave
  // nearly all of it in one place.
  for (std::int64_t j = 0; j < 9000; j += 2) a.rows[1][j] = static_cast<double>(j % 5) - 2;
  const vector_model x = random_vector(9000, 1, 18);
  // Integer sums and minima don't depend on where a row is cut, so the pieces must combine to
  // exactly the reference result.
  for (const int code : {OZR_GRAPH_PLUS_TIMES_INT32, OZR_GRAPH_MIN_PLUS_INT32}) {
    const test_matrix matrix(a, {type_code::int32, type_code::int32, type_code::int32});
    const test_vector factor(x, type_code::int32, type_code::int32, true);
    const vector_handle w;
    ASSERT_EQ(multiply(w, with_code(code), matrix, factor), 0);
    EXPECT_EQ(read(w, type_code::int32), multiply(with_code(code), a, x));
  }
}

// Rows 1 and 3 are empty.
struct small_problem {
  const matrix_model a{3, {{{0, 2.0}, {2, 1.0}}, {}, {{1, 3.0}}, {}}};
  const semiring over = with_code(OZR_GRAPH_PLUS_SECOND_FP32);
  // x is given three of its four values. The -1 lies past its end and would spoil a sum if it were
  // read. Both vectors use these arrays directly, so the problem has to outlive the calls on x and
  // w.
  float x_values[4] = {1, 2, 4, -1}, w_values[4] = {10, 20, 30, 40};
  vector_handle x, w;

  small_problem() {
    EXPECT_EQ(ozr_graph_vector_set_dense_internal(x, 3, x_values, OZR_GRAPH_FP32), 0);
    EXPECT_EQ(ozr_graph_vector_set_dense_internal(w, 4, w_values, OZR_GRAPH_FP32), 0);
  }
};

TEST(Mxv, KeepsEveryRowWhereItMust) {
  for (const forms held : {forms::csr, forms::csc}) {
    small_problem p;
    const test_matrix matrix(p.a, {}, held);
    // The accumulator adds the products 5 and 2 to rows 0 and 2, giving 10 + 5 = 15 and 30 + 2 =
    // 32. Rows 1 and 3 have no product and keep their 20 and 40.
    ASSERT_EQ(ozr_graph_mxv_internal(p.w, nullptr, OZR_GRAPH_ADD, p.over.code, matrix, p.x, nullptr, 0, 0),
              0);
    EXPECT_EQ(read(p.w, type_code::fp32).entries,
              (std::map<std::int64_t, double>{{0, 15}, {1, 20}, {2, 32}, {3, 40}}));

    const descriptor_handle keeps = settings({{OZR_GRAPH_OUTPUT, OZR_GRAPH_KEEP_PATTERN}});
    // w is its own mask here, and the descriptor keeps the pattern. There is no accumulator, so
    // old values don't enter: row 0 becomes 5, not 15 + 5, and the empty rows become 0.
    ASSERT_EQ(multiply(p.w, p.over, matrix, p.x, p.w, keeps), 0);
    EXPECT_EQ(read(p.w, type_code::fp32).entries,
              (std::map<std::int64_t, double>{{0, 5}, {1, 0}, {2, 2}, {3, 0}}));

    // Without either the empty rows go, and a sparse w can't take the next product.
    ASSERT_EQ(multiply(p.w, p.over, matrix, p.x), 0);
    EXPECT_EQ(read(p.w, type_code::fp32).entries, (std::map<std::int64_t, double>{{0, 5}, {2, 2}}));
    EXPECT_EQ(multiply(p.w, p.over, matrix, p.x), OZR_GRAPH_INVALID);
  }
}

// w may compute into x's own values, in one call or in two.
TEST(Mxv, SharesValuesWithItsOperand) {
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_FP32);
  // The product swaps the first two values, and swaps the last two while doubling one of them.
  // Each row reads a place that another row writes: if row 0 were stored at once, row 1 would read
  // 2 instead of 1. Each row has an entry, so w stays dense.
  const matrix_model a{4, {{{1, 1.0}}, {{0, 1.0}}, {{3, 1.0}}, {{2, 2.0}}}};
  const test_matrix matrix(a, {});
  float values[] = {1, 2, 3, 4};
  const vector_handle x, w;
  ASSERT_EQ(ozr_graph_vector_set_dense_internal(x, 4, values, OZR_GRAPH_FP32), 0);
  ASSERT_EQ(ozr_graph_vector_set_dense_internal(w, 4, values, OZR_GRAPH_FP32), 0);
  ASSERT_EQ(multiply(w, over, matrix, x), 0);
  EXPECT_EQ(std::vector<float>(values, values + 4), (std::vector<float>{2, 1, 4, 6}));
  ASSERT_EQ(multiply(w, over, matrix, x, nullptr, nullptr, OZR_GRAPH_FIRST_PHASE), 0);
  // The second phase needs values to write to, so w gets the shared array again between the two
  // calls.
  ASSERT_EQ(ozr_graph_vector_set_dense_internal(w, 4, values, OZR_GRAPH_FP32), 0);
  ASSERT_EQ(multiply(w, over, matrix, x, nullptr, nullptr, OZR_GRAPH_SECOND_PHASE), 0);
  // Starts from the 2, 1, 4, 6 of the call before: 1, 2, 6 and 2 * 4 = 8.
  EXPECT_EQ(std::vector<float>(values, values + 4), (std::vector<float>{1, 2, 6, 8}));
}

// Products without any entry serve as operands of the next ones, whatever side they hold.
TEST(Mxv, GoesOnWithEmptyResults) {
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_FP32);
  const vector_model nothing{3, {}};
  for (const forms held : {forms::csr, forms::csc}) {
    const test_matrix a({3, {{}, {{0, 1.0}}, {}}}, {}, held);
    const test_vector x({3, {{0, 1.0}, {1, 1.0}, {2, 1.0}}}, type_code::int32, type_code::fp32, true);
    const matrix_handle square;
    // The one entry leads from row 1 to column 0, and row 0 is empty, so the square has no
    // entries.
    ASSERT_EQ(ozr_graph_mxm_internal(square, nullptr, 0, over.code, a, a, nullptr, 0, 0), 0);
    const vector_handle w, v;
    ASSERT_EQ(multiply(w, over, square, x), 0);
    EXPECT_EQ(read(w, type_code::fp32), nothing);
    ASSERT_EQ(multiply(v, over, a, w), 0);
    EXPECT_EQ(read(v, type_code::fp32), nothing);
    // v is operand and output, and the empty w is the mask, so each vector in the call is without
    // entries.
    ASSERT_EQ(multiply(v, over, a, v, w), 0);
    EXPECT_EQ(read(v, type_code::fp32), nothing);
  }
}

// An array that w made and x borrowed survives when w gets a new result.
TEST(Mxv, LeavesBorrowedArraysToX) {
  const ozr_core::allocation_watch watch;
  {
    const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_FP32);
    const test_matrix matrix({3, {{{1, 2.0}}, {{2, 2.0}}, {}}}, {});
    const test_vector start({3, {{1, 1.0}, {2, 1.0}}}, type_code::int32, type_code::fp32, false);
    const vector_handle x, w;
    ASSERT_EQ(multiply(w, over, matrix, start), 0);
    std::int64_t length = 0, entries = 0;
    void *indices = nullptr, *values = nullptr;
    ASSERT_EQ(ozr_graph_vector_get_sparse_internal(w, &length, &entries, &indices, nullptr, &values, nullptr),
              0);
    // x now refers to the arrays that w made. The next product into w reads them through x, so w
    // may neither write over them nor free them at that point.
    ASSERT_EQ(ozr_graph_vector_set_sparse_internal(x, length, entries, indices, 1, values, 3), 0);
    ASSERT_EQ(multiply(w, over, matrix, x), 0);
    // Row 0 gives 2 * 2 = 4. Row 1 looks for column 2, which x no longer has, and drops out.
    EXPECT_EQ(read(w, type_code::fp32).entries, (std::map<std::int64_t, double>{{0, 4}}));
    EXPECT_EQ(read(x, type_code::fp32).entries, (std::map<std::int64_t, double>{{0, 2}, {1, 2}}));
  }
  // The arrays that both vectors referred to must be freed as well, and nothing else may be left.
  EXPECT_EQ(watch.live_blocks(), 0);
}

TEST(Mxv, RefusesWhatItCannotMultiply) {
  const matrix_model model = random_matrix(5, 5, 0.5, 13);
  const array_types usual{type_code::int64, type_code::int32, type_code::fp32};
  // The two variants differ from `a` in one type each, so a refusal can be traced to that type.
  const test_matrix a(model, usual),
      wide_indices(model, {type_code::int64, type_code::int64, type_code::fp32}),
      doubles(model, {type_code::int64, type_code::int32, type_code::fp64});
  const vector_model all = random_vector(5, 1, 14);
  const test_vector x(all, usual.index, usual.value, true), sized(all, usual.index, usual.value, true),
      sparse_x(all, usual.index, usual.value, false),
      long_x(random_vector(6, 1, 15), usual.index, usual.value, true),
      integers(all, usual.index, type_code::int32, true),
      sparse_mask({5, {{1, 1.0}}}, usual.index, usual.value, false),
      short_mask(random_vector(4, 1, 16), usual.index, usual.value, true),
      long_mask({6, {{1, 1.0}}}, usual.index, usual.value, false);
  const vector_handle w, empty;
  const matrix_handle unfilled;
  constexpr int plus = OZR_GRAPH_PLUS_TIMES_FP32, second = OZR_GRAPH_PLUS_SECOND_FP32,
                any = OZR_GRAPH_ANY_SECOND_FP32;
  // Each case has one feature that decides its status, with `what` naming it in the failure
  // message. Most pointers are shared between cases, so a call that changed w or an operand could
  // disturb the cases after it.
  const struct {
    const char* what;
    ozr_graph_vector *w, *mask;
    int accumulator, semiring;
    ozr_graph_matrix* a;
    ozr_graph_vector* x;
    int request, method, status;
  } cases[] = {
      {"no matrix", w, nullptr, 0, plus, nullptr, x, 0, 0, OZR_GRAPH_NULL_HANDLE},
      {"empty x", w, nullptr, 0, plus, a, empty, 0, 0, OZR_GRAPH_INVALID},
      {"unfilled matrix", w, nullptr, 0, plus, unfilled, x, 0, 0, OZR_GRAPH_INVALID},
      {"length of x", w, nullptr, 0, plus, a, long_x, 0, 0, OZR_GRAPH_INVALID},
      {"length of w", long_x, nullptr, 0, plus, a, x, 0, 0, OZR_GRAPH_INVALID},
      {"method", w, nullptr, 0, plus, a, x, 0, 1, OZR_GRAPH_UNSUPPORTED},
      {"sparse mask of dense x", w, sparse_mask, 0, plus, a, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"dense mask that would be read", w, x, 0, plus, a, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"accumulator without values", w, nullptr, 1, second, a, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"accumulator into x", x, nullptr, 1, second, a, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"accumulator of another semiring", sized, nullptr, 1, plus, a, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"unknown accumulator", sized, nullptr, 2, second, a, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"type of w", integers, nullptr, 0, plus, a, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"type of the matrix", w, nullptr, 0, plus, doubles, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"type of a matrix that isn't read", w, nullptr, 0, any, doubles, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"semiring of sparse x", w, nullptr, 0, OZR_GRAPH_ANY_PAIR_BOOL, a, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"semiring of dense x", w, nullptr, 0, second, a, sparse_x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"semiring of matrices", w, nullptr, 0, OZR_GRAPH_PLUS_TIMES_INT64, a, x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"x in phases into itself", x, nullptr, 0, plus, a, x, 1, 0, OZR_GRAPH_INVALID},
      {"unknown request of dense x", w, nullptr, 0, plus, a, x, 3, 0, OZR_GRAPH_SUCCESS},
      {"unknown request of sparse x", w, nullptr, 0, plus, a, sparse_x, 3, 0, OZR_GRAPH_UNSUPPORTED},
      {"indices of another type", w, nullptr, 0, plus, wide_indices, sparse_x, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"short full mask", w, short_mask, 0, plus, a, sparse_x, 0, 0, OZR_GRAPH_INVALID},
      {"long sparse mask", w, long_mask, 0, plus, a, sparse_x, 0, 0, OZR_GRAPH_INVALID},
      {"second phase alone", w, nullptr, 0, plus, a, sparse_x, 2, 0, OZR_GRAPH_INVALID},
  };
  for (const auto& call : cases) {
    EXPECT_EQ(ozr_graph_mxv_internal(call.w, call.mask, call.accumulator, call.semiring, call.a, call.x,
                                     nullptr, call.request, call.method),
              call.status)
        << call.what;
  }
  // None of the cases gave w a length, not even the unknown request that returns success.
  EXPECT_EQ(w->length, 0);
  EXPECT_EQ(ozr_graph_vxm_internal(w, nullptr, 0, plus, x, nullptr, nullptr, 0, 0), OZR_GRAPH_NULL_HANDLE);
  EXPECT_EQ(ozr_graph_optimize_mxv_internal(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
            OZR_GRAPH_NULL_HANDLE);

  // A first phase waits for its second one, which wants room for all that was found.
  ASSERT_EQ(multiply(w, with_code(plus), a, sparse_x, nullptr, nullptr, OZR_GRAPH_FIRST_PHASE), 0);
  EXPECT_EQ(multiply(w, with_code(plus), a, sparse_x, nullptr, nullptr, OZR_GRAPH_FIRST_PHASE),
            OZR_GRAPH_INVALID);
  EXPECT_EQ(multiply(w, with_code(plus), a, sparse_x), OZR_GRAPH_INVALID);
  // While w waits for its second phase it can serve neither as an operand nor as a mask, and the
  // two uses are refused with different statuses.
  EXPECT_EQ(multiply(empty, with_code(OZR_GRAPH_ANY_SECOND_INT32), a, w), OZR_GRAPH_UNSUPPORTED);
  EXPECT_EQ(multiply(empty, with_code(plus), a, sparse_x, w), OZR_GRAPH_INVALID);
  // With new values it is an operand like any other.
  float own_values[5] = {};
  const test_matrix wide(random_matrix(5, 9, 0.5, 17), usual);
  ASSERT_EQ(ozr_graph_vector_set_dense_internal(w, 5, own_values, OZR_GRAPH_FP32), 0);
  // w now has 5 values but the matrix has 9 columns, so the call is refused for its length and no
  // longer for the waiting phase. The new values have the old length, and the first phase remains
  // in force.
  EXPECT_EQ(multiply(w, with_code(plus), wide, w), OZR_GRAPH_INVALID);
  typed_array indices(type_code::int32, 5), values(type_code::fp32, 5);
  const auto attach = [&](std::int64_t entries) {
    return ozr_graph_vector_set_sparse_internal(w, 5, entries, indices.data(), 1, values.data(), 3);
  };
  // Room for one entry is less than the first phase found, so the second one refuses to start.
  // Five entries are enough whatever it found, because the result has five rows.
  ASSERT_EQ(attach(1), 0);
  EXPECT_EQ(multiply(w, with_code(plus), a, sparse_x, nullptr, nullptr, OZR_GRAPH_SECOND_PHASE),
            OZR_GRAPH_INVALID);
  ASSERT_EQ(attach(5), 0);
  {
    const ozr_core::captured_output printed;
    // Makes the sorting step report an error while this object lives, in order to reach a failure
    // that the inputs alone wouldn't cause.
    const ozr_core::tuned_answer failing("result of sorting graph indices", 1);
    EXPECT_EQ(multiply(w, with_code(plus), a, sparse_x, nullptr, nullptr, OZR_GRAPH_SECOND_PHASE),
              OZR_GRAPH_FAILED);
    EXPECT_EQ(printed.text(), "Failed to sort the output indices \n");
  }
  // Neither the refusal nor the failed sort used up the first phase, so the same call can be
  // repeated and now succeeds.
  EXPECT_EQ(multiply(w, with_code(plus), a, sparse_x, nullptr, nullptr, OZR_GRAPH_SECOND_PHASE), 0);
  EXPECT_EQ(read(w, type_code::fp32), multiply(with_code(plus), model, all));

  // With another length the vector gives up what it waited for.
  const test_matrix tall(random_matrix(6, 5, 0.5, 18), usual);
  ASSERT_EQ(multiply(w, with_code(plus), a, sparse_x, nullptr, nullptr, OZR_GRAPH_FIRST_PHASE), 0);
  ASSERT_EQ(ozr_graph_vector_set_sparse_internal(w, 6, 5, indices.data(), 1, values.data(), 3), 0);
  EXPECT_EQ(multiply(w, with_code(plus), tall, sparse_x, nullptr, nullptr, OZR_GRAPH_SECOND_PHASE),
            OZR_GRAPH_INVALID);
}

// The drivers behind the front doors, for callers that choose by themselves.
TEST(Mxv, DriversAgreeWithTheFrontDoor) {
  const matrix_model a = random_matrix(20, 20, 0.3, 19);
  const vector_model x = random_vector(20, 1, 20);
  for (const type_code type : {type_code::fp32, type_code::int32}) {
    const bool is_float = type == type_code::fp32;
    const semiring over = with_code(is_float ? OZR_GRAPH_PLUS_TIMES_FP32 : OZR_GRAPH_PLUS_TIMES_INT32);
    const test_matrix matrix(a, {type_code::int64, type_code::int32, type});
    const test_vector dense_x(x, type_code::int32, type, true), sparse_x(x, type_code::int32, type, false);
    const vector_handle from_dense, from_sparse;
    // Each driver is bound to one semiring, so it takes no code for it. The two share a signature,
    // which lets one pointer stand for either.
    auto* const driver = is_float ? ozr_graph_mxv_plus_times_fp32_thr : ozr_graph_mxv_plus_times_int32_thr;
    ASSERT_EQ(driver(from_dense, nullptr, 0, matrix, dense_x, nullptr, 0, 0), 0);
    EXPECT_EQ(read(from_dense, type), multiply(over, a, x));
    // The sparse driver called below is the one for fp32, so the int32 round ends after the dense
    // product.
    if (!is_float) continue;
    ASSERT_EQ(ozr_graph_mxspv_plus_times_fp32_thr(from_sparse, nullptr, 0, matrix, sparse_x, nullptr, 0, 0),
              0);
    EXPECT_EQ(read(from_sparse, type), multiply(over, a, x));
  }
}

}  // namespace
