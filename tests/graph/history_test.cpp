// Random histories: matrices that the caller replaces on either side or changes in place, and that calls
// prepare, complete, transpose, multiply and fill. Every answer is compared with the model's, and every
// status with that of handles without a past.

#include <gtest/gtest.h>

#include <array>
#include <memory>

#include "src/graph/form.h"
#include "tests/graph/graphs.h"

namespace {

using namespace ozr::test;

constexpr int semiring = OZR_GRAPH_PLUS_TIMES_INT32;
// Values are never negative and the sizes at most 5, so a product of operands up to 1000 has
// entries of at most 5 * 1000 * 1000 = 5000000, which fits int32. Results with larger values than
// 1000 are replaced after they are checked.
constexpr double too_large = 1000;  // sums stay exact

// All places that entries meet at count, also those where their sum is 0.
matrix_model product(const matrix_model& a, const matrix_model& b) {
  matrix_model c{b.columns, lines(a.row_count())};
  for (std::int64_t i = 0; i < a.row_count(); ++i) {
    for (const auto& [k, left] : a.rows[i]) {
      // Indexing with [] makes the entry even when the product is 0: 0 * 3 leaves a stored 0. a
      // must have as many columns as b has rows, so this is called only after the library has
      // accepted the sizes.
      for (const auto& [j, right] : b.rows[k]) c.rows[i][j] += left * right;
    }
  }
  return c;
}

vector_model product(const matrix_model& a, const vector_model& x) {
  matrix_model column{1, lines(x.length)};
  for (const auto& [i, value] : x.entries) column.rows[i][0] = value;
  vector_model y{a.row_count(), {}};
  const matrix_model result = product(a, column);
  for (std::int64_t i = 0; i < y.length; ++i) {
    for (const auto& [j, value] : result.rows[i]) y.entries[i] = value;
  }
  return y;
}

// A handle, what it should hold, and the arrays that it was given.
struct matrix_subject {
  matrix_handle handle;
  matrix_model model;
  forms held = forms::csr;
  // Null for a side that the caller has not given, and after products and transpositions. The
  // handle uses these arrays in place, so they must live as long as it refers to them.
  std::unique_ptr<line_arrays> rows, columns;
  std::unique_ptr<line_arrays> turned[2];  // which a transposition has moved to the other side

  // Sizes come from the model, so the model has to be changed first. With values_alone the null
  // pointers and indices ask the handle to keep its pattern.
  int set(bool by_rows, line_arrays& arrays, bool values_alone = false) {
    void* const pointers = values_alone ? nullptr : arrays.pointers.data();
    void* const indices = values_alone ? nullptr : arrays.indices.data();
    return (by_rows ? ozr_graph_matrix_set_csr_internal : ozr_graph_matrix_set_csc_internal)(
        handle, model.row_count(), model.columns, pointers, arrays.pointers.type(), indices,
        arrays.indices.type(), arrays.values.data(), arrays.values.type());
  }
};

struct vector_subject {
  vector_handle handle;
  vector_model model;
  bool is_dense = true;
  typed_array indices, values;

  void give(const array_types& types) {
    indices = typed_array(types.index, model.length);
    values = typed_array(types.value, model.length);
    std::int64_t next = 0;
    // A dense vector reads with an entry at each position, so the model gets the missing zeros:
    // length 4 with 1: 2 becomes 0: 0, 1: 2, 2: 0, 3: 0. Then next equals i and the values land in
    // their places.
    for (std::int64_t i = 0; is_dense && i < model.length; ++i) model.entries.try_emplace(i, 0);
    for (const auto& [i, value] : model.entries) {
      indices.set(next, i);
      values.set(next++, value);
    }
    ASSERT_EQ(is_dense ? ozr_graph_vector_set_dense_internal(handle, model.length, values.data(), 1)
                       : ozr_graph_vector_set_sparse_internal(handle, model.length, next, indices.data(),
                                                              indices.type(), values.data(), 1),
              0);
  }
};

class history {
 public:
  explicit history(unsigned seed) : source_(seed) {
    types_ = {index_types[below(2)], index_types[below(2)], type_code::int32};
    for (matrix_subject& m : matrices_) replace(m);
    for (vector_subject& x : vectors_) replace(x);
  }

  void step() {
    matrix_subject& m = any(matrices_);
    switch (below(13)) {
      case 0:
        return replace(m);
      case 1:
        return change_in_place(m);
      case 2:
        return replace_values(m);
      case 3:
        return prepare(m);
      case 4:
        return read_side(m);
      case 5:
        return transpose(m);
      case 6:
      case 7:
      case 8:
        // Each operand is drawn anew, so the same matrix can be output, operand and mask at once.
        return multiply(m, any(matrices_), any(matrices_));
      case 9:
        return replace(any(vectors_));
      case 10:
        return refuse(m, any(vectors_));
      default:
        return multiply(any(vectors_), m, any(vectors_));
    }
  }

  int successes = 0;

 private:
  // All choices draw from source_, so a draw that is added, dropped or moved gives the seeds other
  // histories.
  int below(int end) { return std::uniform_int_distribution<int>(0, end - 1)(source_); }
  template <class Subject, std::size_t count>
  Subject& any(std::array<Subject, count>& subjects) {
    return subjects[below(count)];
  }

  // The sides come in either order, one or both.
  void give(matrix_subject& m) {
    // Both sides are built and their starts drawn even when one is not given. A start of 1 or 2
    // leaves unused elements in front.
    auto rows = std::make_unique<line_arrays>(m.model.rows, types_, below(3)),
         columns = std::make_unique<line_arrays>(m.model.transposed().rows, types_, below(3));
    const bool rows_first = below(2);
    for (const bool by_rows : {rows_first, !rows_first}) {
      if (m.held == (by_rows ? forms::csc : forms::csr)) continue;
      ASSERT_EQ(m.set(by_rows, by_rows ? *rows : *columns), 0);
    }
    m.rows = m.held == forms::csc ? nullptr : std::move(rows);
    m.columns = m.held == forms::csr ? nullptr : std::move(columns);
  }

  // Before a call has read the matrix, one of the same size with as many entries could be its other side.
  void replace(matrix_subject& m) {
    SCOPED_TRACE("a new matrix");
    constexpr double densities[] = {0, 0.3, 0.6, 1};
    const auto facts = [&] { return std::tuple(m.model.row_count(), m.model.columns, m.model.entries()); };
    const auto before = facts();
    // Draws again while the handle is unread and size and number of entries are as before.
    // Otherwise a full 4 by 4 matrix after another, the first given by rows and the second by
    // columns, would look like two sides of one matrix.
    do {
      m.model = random_matrix(4 + below(2), 4 + below(2), densities[below(4)], source_());
    } while (!m.handle->in_use && facts() == before);
    m.held = std::array{forms::csr, forms::csc, forms::both}[below(3)];
    give(m);
  }

  void replace(vector_subject& x) {
    x.is_dense = below(2);
    x.model = random_vector(4 + below(2), 0.5, source_());
    // At least one entry, as only products may leave a vector without any. The position is below 4
    // and so within both lengths, 4 and 5.
    x.model.entries[below(4)] = 1;
    x.give(types_);
  }

  // Calls that are refused, with arrays for a much larger operand, leave the one before.
  void refuse(matrix_subject& m, vector_subject& x) {
    SCOPED_TRACE("refused arrays");
    constexpr std::int64_t large = std::int64_t{1} << 30;
    // A single element: the call has to refuse before it reads pointers for 2^30 lines.
    std::int64_t array[1] = {};
    const int wrong = below(2);
    const std::int32_t types[] = {wrong == 0 ? OZR_GRAPH_FP32 : OZR_GRAPH_INT64,
                                  wrong == 1 ? OZR_GRAPH_FP32 : OZR_GRAPH_INT64};
    auto* const set = below(2) ? ozr_graph_matrix_set_csr_internal : ozr_graph_matrix_set_csc_internal;
    EXPECT_EQ(set(m.handle, large, large, array, types[0], array, types[1], nullptr, 0), OZR_GRAPH_INVALID);
    // Nothing is compared here; the model is left alone, so a handle that did change can only show
    // in a later step.
    EXPECT_EQ(ozr_graph_vector_set_dense_internal(x.handle, large, nullptr, 1), OZR_GRAPH_INVALID);
  }

  // New values in the arrays that the handle has, which are then given again.
  void change_in_place(matrix_subject& m) {
    SCOPED_TRACE("values changed in place");
    if (!m.rows && !m.columns) return;
    change_values(m);
    const auto copy = [&](bool by_rows, line_arrays* to) {
      if (!to) return;
      const lines now = by_rows ? m.model.rows : m.model.transposed().rows;
      // The first pointer is the start that the arrays were made with; the values before it are
      // unused.
      std::int64_t next = static_cast<std::int64_t>(typed_array::get(to->pointers.data(), types_.pointer, 0));
      for (const auto& line : now) {
        for (const auto& [index, value] : line) to->values.set(next++, value);
      }
    };
    copy(true, m.rows.get());
    copy(false, m.columns.get());
    EXPECT_EQ(m.rows ? m.set(true, *m.rows) : 0, 0);
    EXPECT_EQ(m.columns ? m.set(false, *m.columns) : 0, 0);
  }

  void change_values(matrix_subject& m) {
    for (auto& row : m.model.rows) {
      // Only the values change; the pattern must stay, because the arrays in use keep their
      // pointers and indices.
      for (auto& [index, value] : row) value = below(4);
    }
  }

  // Values alone, for the arrays that the handle has.
  void replace_values(matrix_subject& m) {
    SCOPED_TRACE("new values");
    if (!m.rows && !m.columns) return;
    change_values(m);
    const auto give = [&](bool by_rows, std::unique_ptr<line_arrays>& held) {
      if (!held) return;
      const auto start =
          static_cast<std::int64_t>(typed_array::get(held->pointers.data(), types_.pointer, 0));
      line_arrays next(by_rows ? m.model.rows : m.model.transposed().rows, types_, start);
      // next takes the old values and frees them at the end of the lambda, after the handle has
      // been given the new ones. Its pointers and indices equal those in held and are dropped.
      std::swap(next.values, held->values);
      ASSERT_EQ(m.set(by_rows, *held, true), 0);
    };
    give(true, m.rows);
    give(false, m.columns);
  }

  test_matrix fresh(const matrix_subject& m) const { return {m.model, types_, m.held}; }
  // Only products make sparse vectors without entries.
  test_vector fresh(const vector_subject& x) const {
    vector_model model = x.model;
    if (model.entries.empty()) model.entries[0] = 1;
    test_vector made(model, types_.index, types_.value, x.is_dense);
    // For an empty sparse vector the set call got one entry in place of none, so the number is put
    // back to 0 in the record itself.
    made->entries = x.is_dense ? model.length : static_cast<std::int64_t>(x.model.entries.size());
    return made;
  }

  void prepare(matrix_subject& m) {
    SCOPED_TRACE("preparation");
    auto* const call = below(2) ? ozr_graph_optimize_mxv_internal : ozr_graph_optimize_mxm_internal;
    EXPECT_EQ(call(nullptr, nullptr, m.handle, nullptr, nullptr, nullptr),
              call(nullptr, nullptr, fresh(m), nullptr, nullptr, nullptr));
  }

  void read_side(matrix_subject& m) {
    SCOPED_TRACE("reading");
    if (below(2)) {
      EXPECT_EQ(read(m.handle, types_.value), m.model);
      return;
    }
    void* values = nullptr;
    std::int32_t index_type = 0;
    ASSERT_EQ(ozr_graph_matrix_get_csc_internal(m.handle, nullptr, nullptr, nullptr, nullptr, nullptr,
                                                &index_type, below(2) ? &values : nullptr, nullptr),
              0);
    // Must be the type the caller gave, even when a preparation has made narrow indices beside
    // int64 ones.
    EXPECT_EQ(index_type, static_cast<std::int32_t>(types_.index));
  }

  void transpose(matrix_subject& m) {
    SCOPED_TRACE("transposition");
    ASSERT_EQ(ozr_graph_transpose_internal(m.handle, nullptr, 0, m.handle, nullptr), 0);
    m.model = m.model.transposed();
    // The handle still refers to the caller's arrays, now on its other side, so they are kept and
    // not freed. A second transposition finds rows and columns null and leaves turned alone.
    if (m.rows) m.turned[0] = std::move(m.rows);
    if (m.columns) m.turned[1] = std::move(m.columns);
  }

  descriptor_handle turned(bool first, bool second) {
    descriptor_handle how;
    how->first_input = first ? ozr::graph::transposed_bit : 0;
    how->second_input = second ? ozr::graph::transposed_bit : 0;
    return how;
  }

  void multiply(matrix_subject& c, matrix_subject& a, matrix_subject& b) {
    SCOPED_TRACE("product of matrices");
    const bool first = below(3) == 0, second = below(3) == 0, masked = below(2);
    matrix_subject& places = any(matrices_);
    const descriptor_handle how = turned(first, second);
    const auto run = [&](ozr_graph_matrix* result, ozr_graph_matrix* mask, ozr_graph_matrix* left,
                         ozr_graph_matrix* right) {
      return ozr_graph_mxm_internal(result, masked ? mask : nullptr, 0, semiring, left, right, how, 0, 0);
    };
    // Fresh operands are made before the call because c can be a, b or places as well.
    const test_matrix left = fresh(a), right = fresh(b), mask = fresh(places);
    const matrix_handle expected;
    // Where the mask is also the left operand, the fresh run passes one handle twice as well, so
    // that both runs meet the same case.
    const int status = run(expected, &places == &a ? left : mask, left, right);
    SCOPED_TRACE(testing::Message() << "transposed " << first << second << ", forms " << int(a.held)
                                    << int(b.held) << ", masked " << masked << " by " << int(places.held)
                                    << ", entries " << a.model.entries() << ' ' << b.model.entries() << ' '
                                    << places.model.entries());
    // Sizes are drawn without regard to each other, so calls can be refused; both runs must be
    // refused alike, and that ends the step.
    ASSERT_EQ(run(c.handle, places.handle, a.handle, b.handle), status);
    if (status != 0) return;
    ++successes;
    // Computed aside, since a.model, b.model or the mask's may be c.model, which is replaced
    // below.
    matrix_model result =
        product(first ? a.model.transposed() : a.model, second ? b.model.transposed() : b.model);
    for (std::int64_t i = 0; masked && i < result.row_count(); ++i) {
      // Absent places and stored zeros both shut an entry out: the mask row {0: 2, 3: 0} admits
      // column 0 alone.
      const auto& admitted = places.model.rows[i];
      std::erase_if(result.rows[i], [&](const auto& entry) {
        const auto found = admitted.find(entry.first);
        return found == admitted.end() || found->second == 0;
      });
    }
    // The result is in arrays of the library, so the caller's can go, and the side it should be on
    // is taken from the fresh run.
    c.rows.reset();
    c.columns.reset();
    c.held = ozr::graph::rows(*expected).has_pattern() ? forms::csr : forms::csc;
    EXPECT_EQ(ozr::graph::rows(*c.handle).has_pattern(), c.held == forms::csr);
    c.model = std::move(result);
    EXPECT_EQ(read(c.handle, types_.value), c.model);
    for (const auto& row : c.model.rows) {
      for (const auto& [j, value] : row) {
        // Has to leave at once, as replace changes the model that the loops run over.
        if (value > too_large) return replace(c);
      }
    }
  }

  // In one call or in two, also into x itself.
  void multiply(vector_subject& w, matrix_subject& a, vector_subject& x) {
    SCOPED_TRACE("product with a vector");
    const bool turns = below(2), in_phases = below(2);
    const descriptor_handle how = turned(turns, false);
    const std::int64_t length = turns ? a.model.columns : a.model.row_count();
    // Room for an entry in each position, so the second phase fits whatever count the first one
    // finds.
    typed_array indices(types_.index, length), values(types_.value, length);
    const auto run = [&](ozr_graph_vector* result, ozr_graph_matrix* left, ozr_graph_vector* right) {
      const auto call = [&](int request) {
        return ozr_graph_mxv_internal(result, nullptr, 0, semiring, left, right, how, request, 0);
      };
      if (!in_phases) return call(OZR_GRAPH_WHOLE);
      if (const int failed = call(OZR_GRAPH_FIRST_PHASE)) return failed;
      std::int64_t entries = 0;
      EXPECT_EQ(ozr_graph_vector_get_property_internal(result, OZR_GRAPH_ENTRIES, &entries), 0);
      if (x.is_dense) {
        EXPECT_EQ(ozr_graph_vector_set_dense_internal(result, length, values.data(), 1), 0);
      } else if (entries > 0) {
        EXPECT_EQ(ozr_graph_vector_set_sparse_internal(result, length, entries, indices.data(),
                                                       indices.type(), values.data(), 1),
                  0);
      }
      const int status = call(OZR_GRAPH_SECOND_PHASE);
      // Whoever brings values for a dense result gets the list of those that are left.
      if (status == 0 && x.is_dense && result->format == ozr::graph::sparse)
        lists_.emplace_back(result->indices.data());
      return status;
    };
    const test_matrix left = fresh(a);
    const test_vector right = fresh(x), other = fresh(w);
    const int status = run(&w == &x ? right : other, left, right);
    SCOPED_TRACE(testing::Message() << "transposed " << turns << ", in phases " << in_phases << ", in place "
                                    << (&w == &x) << ", dense x " << x.is_dense << ", entries "
                                    << a.model.entries() << ' ' << x.model.entries.size());
    ASSERT_EQ(run(w.handle, a.handle, x.handle), status);
    // A first phase may already have passed and left w with the local arrays, so w gets a new
    // vector before they go.
    if (status != 0) return replace(w);
    ++successes;
    const vector_model result = product(turns ? a.model.transposed() : a.model, x.model);
    EXPECT_EQ(read(w.handle, types_.value), result);
    w.model = result;
    w.is_dense = w.handle->format == ozr::graph::dense;
    if (in_phases) {
      // Moving keeps the addresses that the handle refers to.
      w.indices = std::move(indices);
      w.values = std::move(values);
    }
    for (const auto& [i, value] : w.model.entries) {
      if (value > too_large) return replace(w);
    }
  }

  std::mt19937 source_;
  array_types types_;
  // Index lists that the caller owns. Declared before the vectors that may refer to them, they are
  // destroyed after them.
  std::vector<ozr::graph::owned_array<void>> lists_;
  std::array<matrix_subject, 3> matrices_;
  std::array<vector_subject, 2> vectors_;
};

TEST(History, ChangesNoAnswer) {
  int successes = 0;
  for (unsigned seed = 1; seed <= 6000; ++seed) {
    history run(seed);
    for (int step = 0; step < 100; ++step) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", step " << step);
      run.step();
      // Later steps would build on a wrong state, so the first failure ends the test; the trace
      // names its seed and step.
      if (HasFailure()) return;
    }
    successes += run.successes;
  }
  // If all products were refused, their results would never have been compared.
  EXPECT_GT(successes, 0);
}

}  // namespace
