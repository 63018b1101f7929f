/*
 * Checks sparse matrix products from the ozr_graph calls against a small model that is computed
 * entry by entry. A typical test builds random models, stores them in library matrices of chosen
 * types and forms, multiplies both, and compares what read() gives back with the model's result.
 * The model's multiply() knows nothing of masks, so masked() and spread() cut or fill its result
 * afterwards. A product is made in one call or in two phases; in two, the first phase fills the
 * row or column pointers, and the caller then attaches index and value arrays of that size for the
 * second. The last test covers refused calls and their status codes.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "src/graph/records.h"
#include "tests/graph/graphs.h"

namespace {

using namespace ozr::test;

// How the model treats one semiring code. An operand that isn't read counts as 1 wherever it has
// an entry, so its pattern still matters while its values don't.
struct semiring {
  int code;
  type_code result;
  bool reads_a, reads_b;
};
// with_code() searches this table, and several tests loop over all of it and skip the codes that
// the call under test refuses. A code added here therefore joins those loops at once.
constexpr semiring semirings[] = {{OZR_GRAPH_PLUS_TIMES_FP32, type_code::fp32, true, true},
                                  {OZR_GRAPH_PLUS_FIRST_FP32, type_code::fp32, true, false},
                                  {OZR_GRAPH_PLUS_SECOND_FP32, type_code::fp32, false, true},
                                  {OZR_GRAPH_PLUS_TIMES_INT32, type_code::int32, true, true},
                                  {OZR_GRAPH_PLUS_TIMES_INT64, type_code::int64, true, true},
                                  {OZR_GRAPH_ANY_PAIR_BOOL, type_code::boolean, false, false},
                                  {OZR_GRAPH_PLUS_PAIR_INT32, type_code::int32, false, false},
                                  {OZR_GRAPH_PLUS_PAIR_INT64, type_code::int64, false, false}};

// Goes row by row: each entry (i, k) of a scales row k of b, and the results gather in row i of c.
// It needs a row of b for each column index used in a.
matrix_model multiply(const semiring& over, const matrix_model& a, const matrix_model& b) {
  matrix_model c{b.columns, lines(a.row_count())};
  for (std::int64_t i = 0; i < a.row_count(); ++i) {
    for (const auto& [k, left] : a.rows[i]) {
      for (const auto& [j, right] : b.rows[k]) {
        // A place is created by its first contribution and stays even if the sum comes to 0, so
        // the pattern depends on where entries meet and not on values. With 2 and 3 in a meeting 4
        // and 1 in b at one place, PLUS_TIMES gives 2*4 + 3*1 = 11, PLUS_FIRST 2 + 3 = 5, and
        // PLUS_PAIR 1 + 1 = 2.
        c.rows[i][j] += (over.reads_a ? left : 1) * (over.reads_b ? right : 1);
        // Undoes the adding for this semiring: however many pairs meet at a place, its value is 1.
        if (over.code == OZR_GRAPH_ANY_PAIR_BOOL) c.rows[i][j] = 1;
      }
    }
  }
  return c;
}

// The places of c that the mask admits. Where the mask's entries count by being there, all of them do.
matrix_model masked(const matrix_model& c, const matrix_model& mask, bool structural, bool complement) {
  matrix_model result{c.columns, lines(c.row_count())};
  for (std::int64_t i = 0; i < c.row_count(); ++i) {
    for (const auto& [j, value] : c.rows[i]) {
      const auto found = mask.rows[i].find(j);
      // A stored 0 counts as not listed unless the mask is structural. Comparing with complement
      // below then flips the choice: with complement set, places that are absent or hold 0 are the
      // ones that pass.
      const bool listed = found != mask.rows[i].end() && (structural || found->second != 0);
      if (listed != complement) result.rows[i][j] = value;
    }
  }
  return result;
}

// A code that isn't in the table gives a value-initialized semiring and no error, so callers have
// to pass a listed one.
constexpr semiring with_code(int code) {
  for (const semiring& over : semirings) {
    if (over.code == code) return over;
  }
  return {};
}

// C in one call, or in two with arrays of the test's own.
struct product {
  matrix_handle c;
  // Members and not locals of run(), because the matrix is given their addresses and the tests
  // read the result after run() has returned. They stay unused when the product is made in one
  // call.
  typed_array pointers, indices, values;

  // Returns the status of the product call, or that of the first phase if it fails, in which case
  // the second is not tried. The types, rows and columns arguments matter only in phases; a single
  // call leaves the layout of the result to the library.
  int run(const semiring& over, ozr_graph_matrix* mask, ozr_graph_matrix* a, ozr_graph_matrix* b,
          const ozr_graph_descriptor* how, const array_types& types, std::int64_t rows, std::int64_t columns,
          bool in_phases) {
    const auto multiply = [&](int request) {
      return ozr_graph_mxm_internal(c, mask, 0, over.code, a, b, how, request, OZR_GRAPH_AUTOMATIC);
    };
    if (!in_phases) return multiply(OZR_GRAPH_WHOLE);
    // One more than the rows, since row i lies between pointers i and i + 1 and the last pointer
    // is the number of entries.
    pointers = typed_array(types.pointer, rows + 1);
    const auto attach = [&](void* index, void* value) {
      // EXPECT and not ASSERT, because a fatal assertion returns without a value and can't stand
      // in a function that returns int, such as run(); the lambda keeps to the same kind.
      EXPECT_EQ(ozr_graph_matrix_set_csr_internal(c, rows, columns, pointers.data(), pointers.type(), index,
                                                  indices.type(), value, values.type()),
                0);
    };
    // Only the pointers are known at this point. The number of entries, and with it the size of
    // the other two arrays, comes out of the first phase.
    attach(nullptr, nullptr);
    if (const int failed = multiply(OZR_GRAPH_FIRST_PHASE)) return failed;
    // Starts at a count that no matrix can have, so that a property call that writes nothing
    // doesn't pass for an empty product.
    std::int64_t entries = -1;
    EXPECT_EQ(ozr_graph_matrix_get_property_internal(c, OZR_GRAPH_ENTRIES, &entries), 0);
    indices = typed_array(types.index, entries);
    values = typed_array(over.result, entries);
    // Attaches the same pointers again, now filled, together with the new arrays. This has to come
    // before the second phase, which writes into them.
    attach(indices.data(), values.data());
    return multiply(OZR_GRAPH_SECOND_PHASE);
  }
};

// Runs check for each combination of pointer, index and value type, with the types in the trace of
// a failure. A failed ASSERT inside the check leaves only that one call of it, so the remaining
// combinations still run.
template <class Check>
void for_all_types(const Check& check) {
  for (const type_code pointer : index_types) {
    for (const type_code index : index_types) {
      for (const type_code value : value_types) {
        const array_types types{pointer, index, value};
        SCOPED_TRACE(testing::Message() << types);
        check(types);
      }
    }
  }
}

TEST(Mxm, AgreesWithTheModelInAllTypesAndForms) {
  const matrix_model a = random_matrix(30, 41, 0.15, 1), b = random_matrix(41, 37, 0.15, 2);
  constexpr std::pair<forms, forms> held[] = {{forms::csr, forms::csr},
                                              {forms::csc, forms::csc},
                                              {forms::csc, forms::csr},
                                              {forms::both, forms::both}};
  for (const semiring& over : semirings) {
    // These codes are left to the masked tests; the table of refusals at the end expects a pair
    // semiring without a mask to be turned down.
    if (over.code == OZR_GRAPH_PLUS_PAIR_INT32 || over.code == OZR_GRAPH_PLUS_PAIR_INT64) continue;
    SCOPED_TRACE(testing::Message() << "semiring " << over.code);
    // One model result serves all types, forms and phases, as none of them may change the product.
    const matrix_model expected = multiply(over, a, b);
    for_all_types([&](const array_types& types) {
      for (const auto& [held_a, held_b] : held) {
        const test_matrix left(a, types, held_a, 3), right(b, types, held_b);
        for (const bool in_phases : {false, true}) {
          product p;
          ASSERT_EQ(p.run(over, nullptr, left, right, nullptr, types, 30, 37, in_phases), 0);
          EXPECT_EQ(read(p.c, over.result), expected);
        }
      }
    });
  }
}

TEST(Mxm, TransposesItsOperands) {
  // As stored, the matrices are 21 by 30 and 25 by 21, so they can't be multiplied in this order.
  // Transposed they are 30 by 21 and 21 by 25, which makes a 30 by 25 result; ignoring either
  // setting leaves sizes that don't fit.
  const matrix_model a = random_matrix(21, 30, 0.2, 3), b = random_matrix(25, 21, 0.2, 4);
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_FP32);
  const matrix_model expected = multiply(over, a.transposed(), b.transposed());
  const descriptor_handle both = settings(
      {{OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_TRANSPOSED}, {OZR_GRAPH_SECOND_INPUT, OZR_GRAPH_TRANSPOSED}});
  for (const type_code index : index_types) {
    const array_types types{type_code::int64, index, type_code::fp32};
    for (const forms held : {forms::csr, forms::csc, forms::both}) {
      const test_matrix left(a, types, held), right(b, types, held);
      product p;
      ASSERT_EQ(p.run(over, nullptr, left, right, both, types, 30, 25, false), 0);
      EXPECT_EQ(read(p.c, over.result), expected);
      // Reading through a transposed view must leave the stored operand as it was.
      EXPECT_EQ(read(left, types.value), a);
    }
  }
}

TEST(Mxm, AppliesSparseMasks) {
  const matrix_model a = random_matrix(40, 40, 0.12, 5), b = random_matrix(40, 40, 0.12, 6),
                     other = random_matrix(40, 40, 0.3, 7);
  const descriptor_handle structural = settings({{OZR_GRAPH_MASK, OZR_GRAPH_STRUCTURAL}});
  for (const semiring& over : semirings) {
    // This semiring is refused with a sparse mask, as the last test shows.
    if (over.code == OZR_GRAPH_ANY_PAIR_BOOL) continue;
    SCOPED_TRACE(testing::Message() << "semiring " << over.code);
    const matrix_model whole = multiply(over, a, b);
    for_all_types([&](const array_types& types) {
      const test_matrix left(a, types), right(b, types, forms::csc);
      // A sparse mask may have the type of the result or be boolean. Its pointer and index types
      // follow the operands, since a mask with other pointers fails.
      for (const type_code mask_type : {over.result, type_code::boolean}) {
        const test_matrix mask(other, {types.pointer, types.index, mask_type}, forms::csr, 2);
        for (const bool by_structure : {false, true}) {
          for (const bool in_phases : {false, true}) {
            product p;
            ASSERT_EQ(p.run(over, mask, left, right, by_structure ? structural.get() : nullptr, types, 40, 40,
                            in_phases),
                      0);
            EXPECT_EQ(read(p.c, over.result), masked(whole, other, by_structure, false));
          }
        }
      }
    });
  }
}

// What keeps every place of the mask: 0 stands where nothing meets, or where the mask's value is 0.
matrix_model spread(const matrix_model& c, const matrix_model& mask) {
  matrix_model result = mask;
  for (std::int64_t i = 0; i < mask.row_count(); ++i) {
    for (auto& [j, value] : result.rows[i]) {
      const auto found = c.rows[i].find(j);
      value = found == c.rows[i].end() ? 0 : found->second;
    }
  }
  return result;
}

// Rows that a column is much longer than, and neighbours with equal columns, which prepared matrices
// put together.
TEST(Mxm, TakesTheFirstOperandAsItsMask) {
  matrix_model a = random_matrix(60, 60, 0.1, 8), b = random_matrix(60, 60, 0.1, 9);
  for (std::int64_t i = 0; i < 60; i += 4) {
    // Makes rows i, i + 1 and i + 2 of a alike before column 5 is set below. That later step
    // touches row i alone, so i + 1 and i + 2 stay equal to each other whatever happens to row i.
    if (i % 8 == 0) a.rows[i + 1] = a.rows[i + 2] = a.rows[i];
    // Over the whole loop column 5 of b gets an entry in all 60 rows, while a row of a has about
    // 6. At place (i, 5) each entry of row i then meets one in b, so PLUS_PAIR yields the length
    // of that row.
    b.rows[i][5] = a.rows[i][5] = 2;
    b.rows[i + 1][5] = b.rows[i + 2][5] = b.rows[i + 3][5] = 1;
  }
  for (const int code : {OZR_GRAPH_PLUS_TIMES_INT32, OZR_GRAPH_PLUS_TIMES_INT64, OZR_GRAPH_PLUS_PAIR_INT32,
                         OZR_GRAPH_PLUS_PAIR_INT64, OZR_GRAPH_PLUS_TIMES_FP32}) {
    const semiring over = with_code(code);
    const matrix_model whole = multiply(over, a, b);
    for (const type_code pointer : index_types) {
      for (const type_code index : index_types) {
        const array_types types{pointer, index, over.result};
        SCOPED_TRACE(testing::Message() << "semiring " << code << ' ' << types);
        // The first operand is held by rows and the second by columns, the two sides that a dot
        // product at a place of the mask brings together.
        const test_matrix left(a, types, forms::csr, 4), right(b, types, forms::csc, 1);
        // The pass without preparation must come first: the optimize call is given left itself,
        // which both passes share, so later products work on the prepared matrix.
        for (const bool prepared : {false, true}) {
          if (prepared) {
            ASSERT_EQ(ozr_graph_optimize_mxm_internal(nullptr, nullptr, left, nullptr, nullptr, nullptr), 0);
          }
          for (const bool by_structure : {false, true}) {
            for (const bool keeps : {false, true}) {
              const descriptor_handle how;
              how->mask = by_structure ? ozr::graph::structural_bit : 0;
              // Asks for a result with the full pattern of the mask. That is why the expected
              // matrix goes through spread() below, and through masked() alone when the bit is
              // off.
              how->output = keeps ? ozr::graph::keep_pattern_bit : 0;
              const matrix_handle c;
              // The same matrix is both mask and first operand, and the method is named outright
              // so that the choice isn't left to the library.
              ASSERT_EQ(ozr_graph_mxm_internal(c, left, 0, code, left, right, how, OZR_GRAPH_WHOLE,
                                               OZR_GRAPH_MASKED_DOT),
                        0);
              const matrix_model expected = masked(whole, a, by_structure, false);
              EXPECT_EQ(read(c, over.result), keeps ? spread(expected, a) : expected);
            }
          }
        }
      }
    }
  }
}

// A mask with a value for every place, alone or in CSR form. Both kinds together make the whole product.
TEST(Mxm, AppliesDenseMasks) {
  const matrix_model a = random_matrix(20, 25, 0.2, 10), b = random_matrix(25, 30, 0.2, 11);
  // Density 1 gives each of the 20 by 30 places a value, so it is the values, zero or not, that
  // decide what passes. The structural setting isn't tried here because it is refused for a dense
  // mask.
  matrix_model mask = random_matrix(20, 30, 1, 12);
  const descriptor_handle complement = settings({{OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT}});
  for (const semiring& over : semirings) {
    if (over.code == OZR_GRAPH_PLUS_PAIR_INT32 || over.code == OZR_GRAPH_PLUS_PAIR_INT64) continue;
    SCOPED_TRACE(testing::Message() << "semiring " << over.code);
    const matrix_model whole = multiply(over, a, b);
    for_all_types([&](const array_types& types) {
      const test_matrix left(a, types), right(b, types), listed(mask, types);
      line_arrays places(mask.rows, types);
      const matrix_handle values_alone;
      // No pointers or indices are given, only 600 values in row order, so a value's position in
      // the array tells its place.
      ASSERT_EQ(ozr_graph_matrix_set_csr_internal(values_alone, 20, 30, nullptr, 0, nullptr, 0,
                                                  places.values.data(), places.values.type()),
                0);
      for (ozr_graph_matrix* given : {listed.get(), values_alone.get()}) {
        // For a given place exactly one of the two settings admits it, so an entry lost or doubled
        // between them shows up against the model.
        for (const bool opposite : {false, true}) {
          for (const bool in_phases : {false, true}) {
            product p;
            ASSERT_EQ(p.run(over, given, left, right, opposite ? complement.get() : nullptr, types, 20, 30,
                            in_phases),
                      0);
            EXPECT_EQ(read(p.c, over.result), masked(whole, mask, false, opposite));
          }
        }
      }
    });
  }
}

// The pointers of the first phase serve again, unless the mask has taken entries out of them.
TEST(Mxm, RepeatsASecondPhaseWithADenseMaskOrRefusesIt) {
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_FP32);
  const matrix_model a = random_matrix(8, 8, 0.4, 10), whole = multiply(over, a, a);
  const test_matrix factor(a, {});
  for (const bool admits_all : {false, true}) {
    matrix_model mask = random_matrix(8, 8, 1, 12);
    for (auto& row : mask.rows) {
      // Adds 1 to each mask value in the second round, which is meant to leave no 0 in it; in the
      // first round the zeros stay and take entries out of the product.
      for (auto& [j, value] : row) value += admits_all;
    }
    const test_matrix places(mask, {});
    product p;
    ASSERT_EQ(p.run(over, places, factor, factor, nullptr, {}, 8, 8, true), 0);
    // Runs the second phase once more on a finished product. It is accepted only in the round
    // where the mask admits everything.
    EXPECT_EQ(
        ozr_graph_mxm_internal(p.c, places, 0, over.code, factor, factor, nullptr, OZR_GRAPH_SECOND_PHASE, 0),
        admits_all ? OZR_GRAPH_SUCCESS : OZR_GRAPH_INVALID);
    // Holds for both outcomes: a refused repeat must leave the earlier result intact.
    EXPECT_EQ(read(p.c, over.result), masked(whole, mask, false, false));
  }
}

// Rows of every length, over columns with numbers of many digits.
TEST(Mxm, OrdersLongRows) {
  const std::int64_t wide = 3000000;
  // Three rows over four columns. Row 0 draws on all four rows of b, the last of which is empty,
  // row 1 copies one row of b, and row 2 pairs a filled row with the empty one.
  matrix_model a{4, {{{0, 1.0}, {1, 2.0}, {2, 1.0}, {3, 3.0}}, {{1, 1.0}}, {{2, 1.0}, {3, 1.0}}}},
      b{wide, lines(4)};
  for (std::int64_t j = 0; j < 60; ++j) {
    // Inserts columns close together near the upper end, from 2999999 down to 2996518.
    b.rows[0][wide - 1 - j * j] = 1;
    // Spreads 60 columns evenly up to 2950000, so the remainder changes nothing at these sizes.
    // The 20 columns of row 2 all fall on columns of this row. Row 0 of the product therefore has
    // 60 + 60 = 120 entries, rows 1 and 2 have 60 and 20, and column 0 of row 0 sums to 2*2 + 1*3
    // = 7.
    b.rows[1][j * 50000 % wide] = 2;
    if (j < 20) b.rows[2][j * 100000] = 3;
  }
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_INT64);
  const array_types types{type_code::int32, type_code::int64, type_code::int64};
  line_arrays rows(b.rows, types);
  const matrix_handle right;
  ASSERT_EQ(ozr_graph_matrix_set_csr_internal(right, 4, wide, rows.pointers.data(), 1, rows.indices.data(), 2,
                                              rows.values.data(), 2),
            0);
  const test_matrix left(a, types);
  const matrix_handle c;
  ASSERT_EQ(ozr_graph_mxm_internal(c, nullptr, 0, over.code, left, right, nullptr, 0, 0), 0);
  EXPECT_EQ(read(c, type_code::int64), multiply(over, a, b));
}

// The caller's pointers say whether rows or columns are wanted.
TEST(Mxm, FillsColumnsInPhases) {
  const matrix_model a = random_matrix(12, 15, 0.3, 16), b = random_matrix(15, 9, 0.3, 17);
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_FP32);
  const matrix_model expected = multiply(over, a, b);
  const test_matrix left(a, {}, forms::both), right(b, {}, forms::both);
  // Nine columns need ten pointers. The other arrays have room for a full 12 by 9 result, 108
  // entries, so they needn't wait for the count.
  std::int64_t pointers[10] = {};
  std::int32_t indices[108];
  float values[108];
  const matrix_handle c;
  const auto attach = [&](void* index, void* value) {
    // Attaching the pointers as CSC is what asks for columns. Both operands are held in both
    // forms, so either direction could be computed.
    return ozr_graph_matrix_set_csc_internal(c, 12, 9, pointers, 2, index, 1, value, 3);
  };
  ASSERT_EQ(attach(nullptr, nullptr), 0);
  ASSERT_EQ(ozr_graph_mxm_internal(c, nullptr, 0, over.code, left, right, nullptr, OZR_GRAPH_FIRST_PHASE, 0),
            0);
  // A first phase can't be repeated on the same output. The checks that follow also show that the
  // refusal doesn't spoil the pointers already written or the second phase.
  EXPECT_EQ(ozr_graph_mxm_internal(c, nullptr, 0, over.code, left, right, nullptr, OZR_GRAPH_FIRST_PHASE, 0),
            OZR_GRAPH_INVALID);
  ASSERT_EQ(pointers[9], expected.entries());
  ASSERT_EQ(attach(indices, values), 0);
  ASSERT_EQ(ozr_graph_mxm_internal(c, nullptr, 0, over.code, left, right, nullptr, OZR_GRAPH_SECOND_PHASE, 0),
            0);
  EXPECT_EQ(read(c, type_code::fp32), expected);
}

// Whoever gives a product up after its first phase may go on with the second one of a larger product.
TEST(Mxm, SecondPhaseForgetsTheFirstOneOfAnotherProduct) {
  const std::int64_t size = 100000;
  // The unit matrix times itself is itself, so the pointers of the product are known without a
  // first phase.
  matrix_model unit{size, lines(size)};
  for (std::int64_t i = 0; i < size; ++i) unit.rows[i][i] = 1;
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_FP32);
  const test_matrix small(random_matrix(2, 2, 1, 23), {}), large(unit, {});
  typed_array few_pointers(type_code::int64, 3), indices(type_code::int32, size), values(over.result, size);
  line_arrays known(unit.rows, {});
  const matrix_handle c;
  const auto run = [&](ozr_graph_matrix* factor, int request) {
    return ozr_graph_mxm_internal(c, nullptr, 0, over.code, factor, factor, nullptr, request, 0);
  };
  ASSERT_EQ(ozr_graph_matrix_set_csr_internal(c, 2, 2, few_pointers.data(), 2, nullptr, 0, nullptr, 0), 0);
  ASSERT_EQ(run(small, OZR_GRAPH_FIRST_PHASE), 0);
  // The output still has the 2 by 2 layout of the small product, which doesn't fit the large one.
  EXPECT_EQ(run(large, OZR_GRAPH_SECOND_PHASE), OZR_GRAPH_INVALID);
  // Replaces size and arrays altogether, with pointers that are already complete. The second phase
  // must go by these and by nothing it remembers of the small product.
  ASSERT_EQ(ozr_graph_matrix_set_csr_internal(c, size, size, known.pointers.data(), 2, indices.data(), 1,
                                              values.data(), values.type()),
            0);
  ASSERT_EQ(run(large, OZR_GRAPH_SECOND_PHASE), 0);
  EXPECT_EQ(read(c, over.result), unit);
}

TEST(Mxm, SecondPhaseAtAMaskChecksItAndMayLeaveValuesOut) {
  const matrix_model a = random_matrix(8, 8, 0.4, 18);
  const array_types types{type_code::int64, type_code::int64, type_code::int32};
  const test_matrix left(a, types), mask(random_matrix(8, 8, 0.4, 19), types);
  const descriptor_handle without_values;
  // In the output field this bit asks for the pattern without values, which is why no value array
  // is attached in either phase.
  without_values->output = ozr::graph::structural_bit;
  std::int64_t pointers[9] = {}, indices[64];
  const matrix_handle c;
  const auto run = [&](int request) {
    return ozr_graph_mxm_internal(c, mask, 0, OZR_GRAPH_PLUS_TIMES_INT32, left, left, without_values, request,
                                  0);
  };
  ASSERT_EQ(ozr_graph_matrix_set_csr_internal(c, 8, 8, pointers, 2, nullptr, 0, nullptr, 0), 0);
  ASSERT_EQ(run(OZR_GRAPH_FIRST_PHASE), 0);
  // Adds the index array and passes null for the pointers; the test counts on those attached
  // before staying in use, since it alters them next.
  ASSERT_EQ(ozr_graph_matrix_set_csr_internal(c, 8, 8, nullptr, 0, indices, 2, nullptr, 0), 0);
  // Makes row 2 look one entry longer and row 3 one shorter while the total stays the same, so
  // comparing totals alone would not notice it.
  ++pointers[3];
  EXPECT_EQ(run(OZR_GRAPH_SECOND_PHASE), OZR_GRAPH_INVALID);
  --pointers[3];
  EXPECT_EQ(run(OZR_GRAPH_SECOND_PHASE), 0);
  const matrix_handle whole;
  ASSERT_EQ(ozr_graph_mxm_internal(whole, mask, 0, OZR_GRAPH_PLUS_TIMES_INT32, left, left, nullptr, 0, 0), 0);
  EXPECT_EQ(pointers[8], whole->entries);
  // Compares the order of the indices as well as their set, with a product made in one call. Only
  // the first pointers[8] of the 64 elements have been filled.
  EXPECT_TRUE(std::equal(indices, indices + pointers[8], whole->arrays[0].indices.as<std::int64_t>()));
}

// The mask is A as it is stored, not as it is read.
TEST(Mxm, MaskMayBeATransposedOperand) {
  const matrix_model a = random_matrix(20, 20, 0.3, 20);
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_INT32);
  const test_matrix left(a, {type_code::int64, type_code::int64, type_code::int32});
  const descriptor_handle turned = settings({{OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_TRANSPOSED}});
  const matrix_handle c;
  ASSERT_EQ(ozr_graph_mxm_internal(c, left, 0, over.code, left, left, turned, 0, 0), 0);
  // The first factor is transposed but the mask is not. Using the transposed matrix for both would
  // admit other places, and the square shape means no size check would catch it.
  EXPECT_EQ(read(c, type_code::int32), masked(multiply(over, a.transposed(), a), a, false, false));
}

// The result replaces an operand, and serves as the next one, also when it is empty.
TEST(Mxm, ResultsAreOperands) {
  const semiring over = with_code(OZR_GRAPH_PLUS_TIMES_FP32);
  matrix_model chain{5, lines(5)};
  for (int i = 0; i < 4; ++i) chain.rows[i][i + 1] = i + 1;
  const test_matrix a(chain, {});
  matrix_model expected = chain;
  // Each round squares the matrix, so power merely counts rounds. The chain has 1, 2, 3, 4 above
  // its diagonal; the first square holds 2, 6, 12, the second a single 2*12 = 24, and the third is
  // empty. The last two rounds multiply empty results.
  for (int power = 2; power <= 6; ++power) {
    expected = multiply(over, expected, expected);
    // Output and both operands are one handle, so the operands must be read to the end before
    // their arrays are replaced.
    ASSERT_EQ(ozr_graph_mxm_internal(a, nullptr, 0, over.code, a, a, nullptr, 0, 0), 0);
    EXPECT_EQ(read(a, type_code::fp32), expected);
  }
  EXPECT_EQ(expected.entries(), 0);
}

// The drivers behind the front door, for callers that choose by themselves.
TEST(Mxm, DriversAgreeWithTheFrontDoor) {
  const matrix_model a = random_matrix(15, 15, 0.3, 21), place = random_matrix(15, 15, 0.5, 22);
  const struct {
    int code;
    // The pointer types are taken from the fp32 drivers, so the table compiles only while the
    // drivers of the other semirings have the same signatures.
    decltype(&ozr_graph_mxm_plus_times_fp32_dispatch_thr) dispatch;
    decltype(&ozr_graph_mxm_plus_times_fp32_gus_thr) by_rows;
    decltype(&ozr_graph_mxm_plus_times_fp32_dot_thr) at_mask;
  } drivers[] = {
#define DRIVERS(name, dot) ozr_graph_mxm_##name##_dispatch_thr, ozr_graph_mxm_##name##_gus_thr, dot
      {OZR_GRAPH_PLUS_TIMES_FP32, DRIVERS(plus_times_fp32, ozr_graph_mxm_plus_times_fp32_dot_thr)},
      {OZR_GRAPH_PLUS_TIMES_INT32, DRIVERS(plus_times_int32, ozr_graph_mxm_plus_times_int32_dot_thr)},
      {OZR_GRAPH_PLUS_TIMES_INT64, DRIVERS(plus_times_int64, ozr_graph_mxm_plus_times_int64_dot_thr)},
      {OZR_GRAPH_ANY_PAIR_BOOL, DRIVERS(any_times_bl, nullptr)}};
#undef DRIVERS
  for (const auto& driver : drivers) {
    SCOPED_TRACE(testing::Message() << "semiring " << driver.code);
    const semiring over = with_code(driver.code);
    const array_types types{type_code::int64, type_code::int64, over.result};
    const test_matrix left(a, types), mask(place, types);
    const matrix_model expected = multiply(over, a, a);
    const matrix_handle c;
    ASSERT_EQ(driver.dispatch(c, nullptr, 0, left, left, nullptr, 0, 0), 0);
    EXPECT_EQ(read(c, over.result), expected);
    ASSERT_EQ(driver.by_rows(c, nullptr, 0, left, left, nullptr, 0), 0);
    EXPECT_EQ(read(c, over.result), expected);
    // The driver that works by rows doesn't take a sparse mask; places of such a mask are left to
    // at_mask.
    EXPECT_EQ(driver.by_rows(c, mask, 0, left, left, nullptr, 0), OZR_GRAPH_UNSUPPORTED);
    // The any_pair entry has no driver for masks and holds null here, which must not be called.
    if (!driver.at_mask) continue;
    ASSERT_EQ(driver.at_mask(c, mask, 0, left, left, nullptr, 0), 0);
    EXPECT_EQ(read(c, over.result), masked(expected, place, false, false));
  }
}

TEST(Mxm, RefusesWhatItCannotMultiply) {
  const matrix_model square = random_matrix(6, 6, 0.4, 13), full = random_matrix(6, 6, 1, 14);
  const array_types usual{type_code::int64, type_code::int32, type_code::fp32};
  // One matrix in several guises: the variants differ from a in a single respect, such as pointer
  // type, value type or form, so that a refusal can be traced to that difference.
  const test_matrix a(square, usual), b(square, usual), dense_mask(full, usual),
      wide(random_matrix(6, 7, 0.4, 15), usual),
      narrow_pointers(square, {type_code::int32, type_code::int32, type_code::fp32}),
      doubles(square, {type_code::int64, type_code::int32, type_code::fp64}),
      columns(square, usual, forms::csc);
  const matrix_handle empty, c;
  const descriptor_handle structural = settings({{OZR_GRAPH_MASK, OZR_GRAPH_STRUCTURAL}}),
                          complement = settings({{OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT}}),
                          first_ignored = settings({{OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_STRUCTURAL}});
  constexpr int fp32 = OZR_GRAPH_PLUS_TIMES_FP32, int32 = OZR_GRAPH_PLUS_TIMES_INT32;
  // One call for each row, with the status it must return. The handles turn into plain pointers
  // here, so they have to outlive the table. Where two things are wrong at once, the row also
  // fixes which is reported: operands that don't fit come before missing pointers.
  const struct {
    const char* what;
    ozr_graph_matrix *c, *mask;
    int accumulator, semiring;
    ozr_graph_matrix *a, *b;
    const ozr_graph_descriptor* how;
    int request, method, status;
  } cases[] = {
      {"no output", nullptr, nullptr, 0, fp32, a, b, nullptr, 0, 0, OZR_GRAPH_NULL_HANDLE},
      {"accumulator", c, nullptr, 1, fp32, a, b, nullptr, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"semiring of vectors", c, nullptr, 0, OZR_GRAPH_MIN_PLUS_INT32, a, b, nullptr, 0, 0,
       OZR_GRAPH_UNSUPPORTED},
      {"request", c, nullptr, 0, fp32, a, b, nullptr, 3, 0, OZR_GRAPH_UNSUPPORTED},
      {"method", c, nullptr, 0, fp32, a, b, nullptr, 0, 3, OZR_GRAPH_UNSUPPORTED},
      {"dot without mask", c, nullptr, 0, fp32, a, b, nullptr, 0, OZR_GRAPH_MASKED_DOT,
       OZR_GRAPH_UNSUPPORTED},
      {"dot with dense mask", c, dense_mask, 0, fp32, a, b, nullptr, 0, OZR_GRAPH_MASKED_DOT,
       OZR_GRAPH_UNSUPPORTED},
      {"rows with sparse mask", c, a, 0, fp32, a, b, nullptr, 0, OZR_GRAPH_GUSTAVSON, OZR_GRAPH_UNSUPPORTED},
      {"empty mask", c, empty, 0, fp32, a, b, nullptr, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"sparse mask of any_pair", c, a, 0, OZR_GRAPH_ANY_PAIR_BOOL, a, b, nullptr, 0, 0,
       OZR_GRAPH_UNSUPPORTED},
      {"pairs without mask", c, nullptr, 0, OZR_GRAPH_PLUS_PAIR_INT32, a, b, nullptr, 0, 0,
       OZR_GRAPH_UNSUPPORTED},
      {"ignored values of integers", c, nullptr, 0, int32, a, b, first_ignored, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"one ignored operand of any_pair", c, nullptr, 0, OZR_GRAPH_ANY_PAIR_BOOL, a, b, first_ignored, 0, 0,
       OZR_GRAPH_UNSUPPORTED},
      {"complemented sparse mask", c, b, 0, fp32, a, b, complement, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"structural dense mask", c, dense_mask, 0, fp32, a, b, structural, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"dense mask of another type", c, dense_mask, 0, fp32, doubles, doubles, nullptr, 0, 0,
       OZR_GRAPH_UNSUPPORTED},
      {"dense mask over columns", c, dense_mask, 0, fp32, columns, columns, nullptr, 0, 0,
       OZR_GRAPH_UNSUPPORTED},
      {"dense mask of another size", c, dense_mask, 0, fp32, a, wide, nullptr, 0, 0, OZR_GRAPH_INVALID},
      {"mask of another type", c, doubles, 0, fp32, a, b, nullptr, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"mask with other pointers", c, narrow_pointers, 0, fp32, a, b, nullptr, 0, 0, OZR_GRAPH_FAILED},
      {"operands with other pointers", c, nullptr, 0, fp32, a, narrow_pointers, nullptr, 0, 0,
       OZR_GRAPH_UNSUPPORTED},
      {"operands with other values", c, nullptr, 0, fp32, a, doubles, nullptr, 0, 0, OZR_GRAPH_UNSUPPORTED},
      {"inner sizes", c, nullptr, 0, fp32, wide, a, nullptr, 0, 0, OZR_GRAPH_INVALID},
      {"inner sizes at a mask", c, b, 0, fp32, wide, a, nullptr, 0, 0, OZR_GRAPH_INVALID},
      {"operand without arrays", c, nullptr, 0, fp32, a, empty, nullptr, 0, 0, OZR_GRAPH_INVALID},
      {"phase without pointers", c, nullptr, 0, fp32, a, b, nullptr, 1, 0, OZR_GRAPH_INVALID},
      {"phase without pointers, of operands that don't fit", c, nullptr, 0, fp32, a, narrow_pointers, nullptr,
       1, 0, OZR_GRAPH_UNSUPPORTED},
      {"phase into an operand", a, nullptr, 0, fp32, a, b, nullptr, 1, 0, OZR_GRAPH_INVALID},
      {"phase into the mask", a, a, 0, fp32, b, b, nullptr, 1, 0, OZR_GRAPH_INVALID},
  };
  for (const auto& call : cases) {
    // A mismatch doesn't end the loop, so one run shows all rows that fail, each with its own
    // text.
    EXPECT_EQ(ozr_graph_mxm_internal(call.c, call.mask, call.accumulator, call.semiring, call.a, call.b,
                                     call.how, call.request, call.method),
              call.status)
        << call.what;
  }
  // All the refused calls shared this output, and it must still be without a size. The operand
  // below was itself the output of two calls and has to keep its entries.
  EXPECT_EQ(c->rows, 0);
  EXPECT_EQ(read(a, type_code::fp32), square);
}

}  // namespace
