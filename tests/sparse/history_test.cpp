// Random histories of handles: values that change through calls or in the caller's arrays, hints and
// analyses, copies and exports, with products and solves in between. Every answer must be that of a new
// handle, with the values of one moment since the last optimise step or change by a call.

#include <gtest/gtest.h>

#include "platform/core/test_hooks.h"
#include "tests/sparse/readings.h"

namespace {

using namespace ozr::test;
using ozr::operation;
using ozr::sparse::storage_format;

// Even, because the BSR forms hold blocks of 2 by 2.
constexpr std::int64_t n = 6;
constexpr std::int32_t layouts[] = {OZR_SPARSE_ROW_MAJOR, OZR_SPARSE_COLUMN_MAJOR};

// One handle and the states it may answer with. A step changes values, announces an analysis,
// rearranges the handle or compares an answer with that of fresh handles, and the seed decides
// which.
template <class T, class I>
class history {
 public:
  using call = calls<T, I>;
  using matrix = typename call::matrix;

  explicit history(unsigned seed)
      : source_(seed), form_(any(all_forms())), matrix_(first_moment(), sorted_or_not(), seed) {}

  const form& how() const { return form_; }
  void step() {
    switch (below(12)) {
      case 0:
        return set_values();
      case 1:
      case 2:
        return change_in_place();
      case 3:
      case 4:
        return announce();
      case 5:
        return rearrange();
      default:
        return check_answer();
    }
  }

 private:
  struct answer {
    int status;
    std::vector<T> numbers;
  };

  int below(std::size_t end) {
    return std::uniform_int_distribution<int>(0, static_cast<int>(end) - 1)(source_);
  }
  template <class List>
  auto any(const List& list) {
    return list[below(std::size(list))];
  }

  // The diagonal outweighs the rest, so that solves don't lose digits.
  T new_value(std::int64_t row, std::int64_t column) {
    // The diagonal gets 32, 64 or 128, other places 1 to 9 with an imaginary part from -4 to 4 for
    // complex types. No result is zero, and that matters: changed() takes a zero for an element
    // that isn't stored.
    return row == column ? T(32 << below(3)) : make<T>(1 + below(9), below(9) - 4);
  }
  dense<T> first_moment() {
    dense<T> model = random_matrix<T>(n, n, 3, source_());
    // A solve may divide by the diagonal, so each row gets one, whatever the random pattern left
    // out.
    for (std::int64_t i = 0; i < n; ++i) model(i, i) = T(64);
    moments_ = {model};
    return model;
  }
  form sorted_or_not() {
    form_.is_sorted = below(2);
    return form_;
  }

  // Changes some of the elements that the handle stores.
  dense<T> changed() {
    dense<T> next = moments_.back();
    for (std::int64_t i = 0; i < n; ++i) {
      for (std::int64_t j = 0; j < n; ++j) {
        if (next(i, j) != T{} && below(2)) next(i, j) = new_value(i, j);
      }
    }
    return next;
  }

  void set_values() {
    SCOPED_TRACE("new values by a call");
    const dense<T> next = changed();
    std::vector<I> rows, columns;
    std::vector<T> values;
    for (std::int64_t i = 0; i < n; ++i) {
      for (std::int64_t j = 0; j < n; ++j) {
        if (next(i, j) == moments_.back()(i, j)) continue;
        rows.push_back(static_cast<I>(i) + form_.base);
        columns.push_back(static_cast<I>(j) + form_.base);
        values.push_back(next(i, j));
      }
    }
    ASSERT_EQ(
        call::set_values(matrix_, static_cast<I>(rows.size()), rows.data(), columns.data(), values.data()),
        0);
    // After the call one state is left. The handle must have picked up earlier changes in its
    // arrays too, even for elements that this call didn't name.
    moments_ = {next};
  }

  void change_in_place() {
    // Writing to the caller's arrays no longer reaches a handle that has its own.
    if (has_own_arrays_) return;
    // The older moments stay allowed, because the handle may have prepared copies from them.
    moments_.push_back(changed());
    matrix_.store(moments_.back());
  }

  void announce() {
    SCOPED_TRACE("an analysis");
    const std::int32_t op = any(operations);
    const ozr_sparse_descriptor read = any(descriptors_);
    const I expected_calls = any(std::array<I, 4>{1, 100, 199, 299});
    call::set_memory_hint(matrix_, below(4) ? OZR_SPARSE_COPIES : OZR_SPARSE_NO_COPIES);
    switch (below(8)) {
      case 0:
        call::set_trsv_hint(matrix_, op, read, expected_calls);
        break;
      case 1:
        call::set_symgs_hint(matrix_, OZR_SPARSE_PLAIN, read, expected_calls);
        break;
      case 2:
        call::set_mm_hint(matrix_, op, read, any(layouts), 2, expected_calls);
        break;
      case 3:
        call::set_trsm_hint(matrix_, op, read, any(layouts), 2, expected_calls);
        break;
      case 4:
        call::set_dotmv_hint(matrix_, op, read, expected_calls);
        break;
      default:
        call::set_mv_hint(matrix_, op, read, expected_calls);
    }
    const int status = call::optimize(matrix_);
    EXPECT_TRUE(status == OZR_SPARSE_SUCCESS || status == OZR_SPARSE_INVALID) << status;
    // The optimise step has to catch up with the arrays, so answers from older values aren't
    // accepted after it.
    moments_ = {moments_.back()};
  }

  void rearrange() {
    if (form_.format == storage_format::coo) return;
    switch (below(4)) {
      case 0:
        ASSERT_EQ(call::order(matrix_), 0);
        break;
      case 1:
        ASSERT_EQ(call::transpose(matrix_, any(operations)), 0);
        break;
      case 2: {
        // May make a request for memory fail. If it did, the call must report it, and the handle
        // goes on with the caller's arrays.
        const ozr_core::thread_refusal refusal(below(3));
        const int status = call::own_arrays(matrix_);
        ASSERT_EQ(status, refusal.refused() ? OZR_SPARSE_NO_MEMORY : OZR_SPARSE_SUCCESS);
        if (status == OZR_SPARSE_SUCCESS) cut_off();
        break;
      }
      default:
        ASSERT_EQ(call::compact(matrix_), 0);
        // Without gaps the test still expects changes in the caller's arrays to reach the handle.
        if (form_.has_gaps) cut_off();
    }
  }
  // The copies may have been made at any moment.
  void cut_off() {
    has_own_arrays_ = true;
    // If a product still read the caller's values, not-a-number would spread into its result.
    std::fill(matrix_.values.begin(), matrix_.values.end(), not_a_number<T>());
  }

  void check_answer() {
    // All choices are made before ask runs, so that the handle and the fresh ones get the same
    // question.
    const std::int32_t op = any(operations), other_op = any(operations), layout = any(layouts),
                       kind = below(13);
    const ozr_sparse_descriptor read = any(descriptors_);
    const std::vector<T> x = whole_numbers<T>(n * n, source_());
    const auto ask = [&](matrix* of) -> answer {
      // 36 places suffice for the two vectors of mm and trsm with a leading dimension of 6 in both
      // layouts, for a dense 6 by 6 product and for a second result at y + n.
      std::vector<T> y(n * n);
      switch (kind) {
        case 0:
        case 1:
          // Braces evaluate from left to right, so the call has filled y before it is copied into
          // the answer. The other cases that return this way rely on it too.
          return {call::mv(op, T(2), of, read, x.data(), T(0), y.data()), y};
        case 2:
        case 3:
          return {call::trsv(op, T(2), of, read, x.data(), y.data()), y};
        case 4:
          // The sweep starts from what y holds, so each handle needs the same start. The right
          // side is the next six numbers of x.
          y = x;
          return {call::symgs(OZR_SPARSE_PLAIN, of, read, T(1), x.data() + n, y.data()), y};
        case 9:
          y = x;
          return {call::symgs_mv(OZR_SPARSE_PLAIN, of, read, T(1), x.data() + n, y.data(), y.data() + n), y};
        case 10:
          return {call::mm(op, T(2), of, read, layout, x.data(), 2, n, T(0), y.data(), n), y};
        case 11:
          return {call::trsm(op, T(2), of, read, layout, x.data(), 2, n, y.data(), n), y};
        case 12:
          return {call::dotmv(op, T(2), of, read, x.data(), T(0), y.data(), y.data() + n), y};
        case 5:
          return {call::syrkd(op, of, T(1), T(0), y.data(), OZR_SPARSE_ROW_MAJOR, n), y};
        case 6:
          return {call::sp2md(op, general, of, other_op, general, of, T(1), T(0), y.data(),
                              OZR_SPARSE_ROW_MAJOR, n),
                  y};
        case 7: {
          matrix* made = nullptr;
          const int status = below_ ? call::add(op, of, T(2), of, &made) : call::spmm(op, of, of, &made);
          if (made) y = as_dense<T, I>(made).elements;
          call::destroy(made);
          return {status, y};
        }
        default:
          return {0, as_dense<T, I>(of, operation{op}).elements};
      }
    };
    below_ = below(2);
    const answer given = ask(matrix_);
    for (const dense<T>& moment : moments_) {
      const held_matrix<T, I> fresh(moment, form_);
      const answer expected = ask(fresh);
      // Some calls with dense matrices are refused unless an analysis has prepared them.
      if ((kind == 10 || kind == 11) && expected.status == OZR_SPARSE_UNSUPPORTED && given.status == 0)
        return;
      // Equal failures match without a look at the numbers. Successful results may differ by
      // rounding, within a tolerance that grows with the size of the expected numbers.
      if (given.status == expected.status &&
          (given.status != 0 ||
           close(given.numbers, expected.numbers, tolerance<T>(n, 64 * magnitude(expected.numbers))))) {
        return;
      }
    }
    ADD_FAILURE() << "kind " << kind << ", operation " << op << ' ' << other_op << ", type " << read.type
                  << ", fill " << read.fill << ", diagonal " << read.diagonal << ", status " << given.status
                  << ", moments " << moments_.size() << ", own arrays " << has_own_arrays_;
  }

  // The order of these members counts: form_ draws from source_, and the arguments for matrix_
  // draw again, fill moments_ and complete form_. Moved behind matrix_, moments_ would be assigned
  // to before it was constructed.
  std::mt19937 source_;
  form form_;
  // Never empty once matrix_ is constructed. The last one is what was written most recently.
  std::vector<dense<T>> moments_;
  held_matrix<T, I> matrix_;
  bool has_own_arrays_ = false, below_ = false;
  const std::vector<ozr_sparse_descriptor> descriptors_ = all_descriptors();
};

template <class Kind>
struct History : testing::Test {};
using some_kinds = testing::Types<kind<double, std::int64_t>, kind<ozr_complex8, std::int32_t>>;
TYPED_TEST_SUITE(History, some_kinds);

TYPED_TEST(History, ChangesNoAnswer) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  const budget_scope several(4);
  // 6000 histories of 60 steps make 360000 steps for each kind. Seed and step in the trace tell
  // which history to run again after a failure.
  for (unsigned seed = 1; seed <= 6000; ++seed) {
    history<T, I> run(seed);
    for (int step = 0; step < 60; ++step) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", step " << step << ", " << run.how());
      run.step();
      if (this->HasFailure()) return;
    }
  }
}

}  // namespace
