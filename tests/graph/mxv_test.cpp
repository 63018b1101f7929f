#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "src/graph/records.h"
#include "tests/graph/graphs.h"
#include "tests/support/numbers.h"

namespace {

using namespace ozr::test;

struct semiring {
  int code;
  type_code result;
  bool reads_matrix;
  bool dense, sparse;  // whether it takes such an x
};
constexpr semiring semirings[] = {{OZR_GRAPH_PLUS_TIMES_FP32, type_code::fp32, true, true, true},
                                  {OZR_GRAPH_PLUS_TIMES_INT32, type_code::int32, true, true, true},
                                  {OZR_GRAPH_PLUS_SECOND_FP32, type_code::fp32, false, true, false},
                                  {OZR_GRAPH_MIN_PLUS_INT32, type_code::int32, true, true, true},
                                  {OZR_GRAPH_ANY_SECOND_FP32, type_code::fp32, false, true, true},
                                  {OZR_GRAPH_ANY_SECOND_INT32, type_code::int32, false, true, true},
                                  {OZR_GRAPH_ANY_PAIR_BOOL, type_code::boolean, false, false, true},
                                  {OZR_GRAPH_MIN_SECOND_INT32, type_code::int32, false, true, false}};
constexpr semiring with_code(int code) {
  for (const semiring& over : semirings) {
    if (over.code == code) return over;
  }
  return {};
}

vector_model multiply(const semiring& over, const matrix_model& a, const vector_model& x) {
  vector_model y{a.row_count(), {}};
  for (std::int64_t i = 0; i < a.row_count(); ++i) {
    for (const auto& [j, value] : a.rows[i]) {
      const auto found = x.entries.find(j);
      if (found == x.entries.end()) continue;
      const double factor = found->second;
      const auto [sum, is_new] = y.entries.try_emplace(i, 0);
      switch (over.code) {
        case OZR_GRAPH_MIN_PLUS_INT32:
        case OZR_GRAPH_MIN_SECOND_INT32: {
          const double product = factor + (over.reads_matrix ? value : 0);
          sum->second = is_new ? product : std::min(sum->second, product);
          break;
        }
        case OZR_GRAPH_ANY_SECOND_FP32:
        case OZR_GRAPH_ANY_SECOND_INT32:
          if (is_new) sum->second = factor;
          break;
        case OZR_GRAPH_ANY_PAIR_BOOL:
          sum->second = 1;
          break;
        default:
          sum->second += factor * (over.reads_matrix ? value : 1);
      }
    }
  }
  return y;
}

template <class Check>
void for_all_types(const semiring& over, bool is_dense, const Check& check) {
  const bool is_min = over.code == OZR_GRAPH_MIN_PLUS_INT32 || over.code == OZR_GRAPH_MIN_SECOND_INT32;
  const bool integers_only = is_dense && is_min;
  for (const type_code pointer : index_types) {
    for (const type_code index : index_types) {
      for (const type_code value : value_types) {
        if (integers_only && value != type_code::int32) continue;
        const array_types types{pointer, index, value};
        SCOPED_TRACE(testing::Message() << "semiring " << over.code << ' ' << types);
        check(types);
      }
    }
  }
}

int multiply(ozr_graph_vector* w, const semiring& over, ozr_graph_matrix* a, ozr_graph_vector* x,
             const ozr_graph_vector* mask = nullptr, const ozr_graph_descriptor* how = nullptr,
             int request = OZR_GRAPH_WHOLE) {
  return ozr_graph_mxv_internal(w, mask, 0, over.code, a, x, how, request, 0);
}

// Rows without entries are left out, whichever side the matrix holds.
TEST(Mxv, MultipliesDenseVectors) {
  const matrix_model a = random_matrix(70, 50, 0.08, 1);
  const vector_model x = random_vector(50, 1, 2);
  for (const semiring& over : semirings) {
    if (!over.dense) continue;
    const vector_model expected = multiply(over, a, x);
    ASSERT_LT(expected.entries.size(), 70u);
    for_all_types(over, true, [&](const array_types& types) {
      const test_vector factor(x, types.index, types.value, true);
      for (const forms held : {forms::csr, forms::csc, forms::both}) {
        const test_matrix matrix(a, types, held, 5);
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

}  // namespace
