// The steps that move values: into blocks, and vectors into and out of the factor's order.
#include "tests/support/call.h"
#include "tests/support/failures.h"
#include "tests/support/record_steps.h"
#include "tests/support/supernodal.h"

namespace ozr::test {

// Checks the steps that move numbers: permuting right-hand sides into the factor's order and back,
// dividing by the diagonal, copying matrix values into dense blocks, and converting a sparse
// matrix to block rows. The steps on a record take all they need from its fields, while the
// diagonal solve and the conversion are called on bare arrays through value_names. Outputs are
// filled beforehand with recognisable numbers, so a place written by mistake shows as clearly as
// one left out. Small integers keep most of the arithmetic exact and allow comparison for
// equality.
template <class R, class Int>
struct value_names;
// The conversion has one form for real and complex values: it takes plain reals and is told how
// many make up an entry. The diagonal solve has two, and only the real one returns the counts of
// positive and negative pivots.
#define OZR_NAMES(b, Int, R)                                                                                 \
  extern "C" R* ozr_pds_##b##convert_to_vbsr(const Int*, const R*, const Int*, const Int*, Int*, R**, Int**, \
                                             Int**, Int**, Int*, Int, Int*, Int);                            \
  extern "C" void ozr_pds_##b##diag_tembrix(const Int*, const Int*, const void*, const void*, const R*, R*,  \
                                            R*, Int*, const Int*, const Int*, const Int*, Int*, Int*);       \
  extern "C" void ozr_pds_##b##c_diag_tembrix(const Int*, const Int*, const void*, const void*,              \
                                              const std::complex<R>*, std::complex<R>*, std::complex<R>*,    \
                                              Int*, const Int*, const Int*, const Int*, const Int*);         \
  template <>                                                                                                \
  struct value_names<R, Int> {                                                                               \
    static constexpr auto convert = ozr_pds_##b##convert_to_vbsr;                                            \
    static constexpr auto real_diagonal = ozr_pds_##b##diag_tembrix;                                         \
    static constexpr auto complex_diagonal = ozr_pds_##b##c_diag_tembrix;                                    \
  };
OZR_FOR_TEMBRIX_BUILDS(OZR_NAMES)

namespace {

using namespace tembrix;

// The steps are chosen by element type but value_names by the real type beneath it, since a
// complex build shares its names with the real build of the same precision.
template <class Build>
struct values : testing::Test,
                in_core_steps<typename Build::element, typename Build::integer>,
                value_names<real_of<typename Build::element>, typename Build::integer> {};
TYPED_TEST_SUITE(values, all_builds);

// For complex types the second part is -2 times the first, so lost, swapped or conjugated parts
// change the result.
template <class T>
std::vector<T> of(std::initializer_list<int> list) {
  std::vector<T> made;
  for (const int number : list) made.push_back(make<T>(number, -2 * number));
  return made;
}

TYPED_TEST(values, vectors_go_in_and_out_whole_or_by_their_trailing_rows) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  // Going in, place k receives b[perm[k]]: 1, 2, 3, 4 becomes 3, 1, 4, 2. Going out, place k
  // returns to x[perm[k]].
  std::vector<Int> perm{2, 0, 3, 1}, iperm{1, 3, 0, 2};
  const std::vector<T> b = of<T>({1, 2, 3, 4, 5, 6, 7, 8}), untouched = of<T>({9, 9, 9, 9, 9, 9, 9, 9});
  // Mode 0 moves whole vectors and ignores the trailing size. Modes 1 and 2 take in only the
  // trailing rows and clear the rest; going out, mode 1 leaves the other rows of x alone and mode
  // 2 clears them. Mode 3 takes in everything but hands out only the trailing rows: with one such
  // row only x[perm[3]] = x[1] is written in each column. A rank other than 0 moves nothing.
  const struct {
    int rank, partial, trailing;
    std::vector<T> work, x;
  } cases[] = {
      {0, 0, 2, of<T>({3, 1, 4, 2, 7, 5, 8, 6}), b},
      {0, 1, 2, of<T>({0, 0, 4, 2, 0, 0, 8, 6}), of<T>({9, 2, 9, 4, 9, 6, 9, 8})},
      {0, 2, 2, of<T>({0, 0, 4, 2, 0, 0, 8, 6}), of<T>({0, 2, 0, 4, 0, 6, 0, 8})},
      {0, 3, 1, of<T>({3, 1, 4, 2, 7, 5, 8, 6}), of<T>({9, 2, 9, 9, 9, 6, 9, 9})},
      {0, 1, 0, std::vector<T>(8), untouched},
      {1, 0, 0, untouched, untouched},
  };
  for (const auto& expected : cases) {
    for (const bool other_form : {false, true}) {  // with blocks, and over the right-hand sides
      SCOPED_TRACE(testing::Message() << "mode " << expected.partial << ", " << other_form);
      std::vector<T> rhs = b, work = untouched, x = untouched;
      Int positions[control::length] = {};
      positions[control::partial_solve] = expected.partial;
      positions[control::overwrite_rhs] = other_form;
      positions[control::distributed_input] = 2;  // no matter of the in-core solver
      // All fields start as zero or null, so only those set below can influence the steps. Of
      // dimension and order, just the one form that belongs to the case is filled in.
      pds_factor_record<Int> record{};
      record.control = positions, record.rank = expected.rank, record.nrhs = 2;
      record.trailing_size = expected.trailing, record.vbsr_marker = other_form;
      (other_form ? record.saved_dimension : record.dimension) = 4;
      (other_form ? record.scalar_perm : record.perm) = perm.data();
      (other_form ? record.scalar_iperm : record.iperm) = iperm.data();
      record.rhs = rhs.data(), record.work_vector = work.data(), record.solution = x.data();
      EXPECT_EQ(this->permute_in(record), 0);
      EXPECT_EQ(work, expected.work);
      // The right-hand side is overwritten before the way out, so the result can only come from
      // the work vector.
      rhs = untouched;
      EXPECT_EQ(this->permute_out(record), 0);
      // With overwrite_rhs set the solution lands in the right-hand side and x must stay
      // untouched; without it the roles are reversed.
      EXPECT_EQ(other_form ? rhs : x, expected.x);
      EXPECT_EQ(other_form ? x : rhs, untouched);
    }
  }
}

TYPED_TEST(values, diagonal_solve) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  const std::vector<T> solution = of<T>({1, 2, 3, 4, 5, 6}), untouched = of<T>({9, 9, 9, 9, 9, 9});
  // Its square is no number of the type.
  const T tiny = T(std::sqrt(std::numeric_limits<real_of<T>>::min()) / (1 << 30));
  // A failing case reports the first zero pivot, counted from 1 and negated: {2, -1, 0} gives -3,
  // and a negative zero in front gives -1. Counting stops there, hence one positive and one
  // negative pivot, or none at all. A pivot that is not a number counts as negative, since it is
  // not above zero.
  const struct {
    std::vector<T> d;
    int solve, copy, conjugated, error, positive, negative;
  } cases[] = {
      {{make<T>(2, 2), T(-1), tiny}, 1, 0, 0, 0, 2, 1},    {{make<T>(2, 2), T(-1), tiny}, 1, 1, 1, 0, 2, 1},
      {{T(2), not_a_number<T>(), T(1)}, 2, 1, 0, 0, 2, 1}, {{T(2), T(-1), T(0)}, 1, 1, 0, -3, 1, 1},
      {{T(-0.0), T(1), T(0)}, 1, 1, 0, -1, 0, 0},
  };
  for (const auto& [d, solve, copy, conjugated, expected_error, positive, negative] : cases) {
    std::vector<T> given = untouched, x = untouched;
    const bool solves = solve == 1 && expected_error == 0;
    // The right-hand side is the known solution times the pivots. These are 2 + 2i or 2, -1 and a
    // power of two, so the product and the division back are exact. In single precision the tiny
    // pivot is 2^-93; its square, 2^-186, would vanish, so dividing by way of the squared
    // magnitude fails.
    for (int k = 0; k < 6 && solves; ++k)
      given[k] = solution[k] * (conjugated ? conjugate(d[k % 3]) : d[k % 3]);
    std::vector<T> b = given;
    // The 7s make sure that the error and the counts are written on success too.
    Int error = 7, counts[] = {7, 7};
    const int parts = 0;
    if constexpr (is_complex<T>) {
      call(this->complex_diagonal, 3, 2, nullptr, nullptr, d.data(), b.data(), x.data(), &error, copy, solve,
           parts, conjugated);
    } else {
      call(this->real_diagonal, 3, 2, nullptr, nullptr, d.data(), b.data(), x.data(), &error, copy, solve,
           parts, counts, counts + 1);
      EXPECT_EQ(first(2, counts), (std::vector<Int>{positive, negative}));
    }
    EXPECT_EQ(error, expected_error);
    // A zero pivot anywhere, or a solve setting of 2, must leave both x and b as they were; b
    // takes the solution only when a copy is asked for.
    EXPECT_EQ(x, solves ? solution : untouched);
    EXPECT_EQ(b, solves && copy ? solution : given);
  }
}

TYPED_TEST(values, rows_become_dense_block_columns) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  // The blocks {0, 1}, {2} and {3}. The first doesn't list the second, so the 2 is dropped.
  const pattern rows{{0, 2, 3}, {1}, {2, 3}, {}};
  std::vector<T> a = of<T>({1, 2, 3, 4, 5, 6});
  for (const bool both : {false, true}) {
    test_record<Int> record(rows, both);
    // Block row 0 lists blocks 0 and 2, block row 1 lists 1 and 2, and block row 2 only itself.
    // One triangle and both triangles keep these lists in different fields of the record, and the
    // copy must pick the right one.
    std::vector<Int> starts{0, 2, 4, 5}, listed{0, 2, 1, 2, 2};
    if (both) {
      record.make(record.block_pattern_starts, starts), record.make(record.block_pattern_columns, listed);
    } else {
      record.half_block_starts = starts.data(), record.half_block_columns = listed.data();
    }
    // The offsets follow from the shapes: two rows by three listed columns take 6 places, then
    // come 2 and 1, which makes 9.
    record.make(record.block_partition, {0, 2, 3, 4}), record.make(record.value_offsets, {0, 6, 8, 9});
    record.dimension = 3, record.value_count = 9, record.input_values = a.data();
    ASSERT_EQ(this->copy_values(record), 0);
    // Without the block marker the step succeeds and makes no storage.
    EXPECT_EQ(record.value_storage, nullptr);

    record.vbsr_marker = 1;
    ASSERT_EQ(this->copy_values(record), 0);
    ASSERT_EQ(this->copy_values(record), 0);
    // The step has to cope with storage from an earlier call, and when an allocation is refused it
    // must leave the stored values whole.
    const ozr_core::allocation_watch refusal(1);
    EXPECT_EQ(this->copy_values(record), -2);
    // Each row fills its listed columns in turn: row 0 gives 1, 0, 3 for columns 0, 1 and 3, row 1
    // gives 0, 4, 0, row 2 gives 5, 6, and the empty row 3 a single 0.
    EXPECT_EQ(first(9, static_cast<T*>(record.value_storage)), of<T>({1, 0, 3, 0, 4, 0, 5, 6, 0}));
  }
}

// What a conversion made, in arrays of its own making.
template <class T, class Int>
struct converted {
  using R = real_of<T>;
  // The -1s and nulls serve two ends: a null pointer asks the conversion to make the array, and a
  // failed conversion must leave all of them as they are.
  Int blocks = -1, largest = -1, total = -1, *row_start = nullptr, *col_index = nullptr, *partition = nullptr;
  R* values = nullptr;

  // The addresses of the members are handed over, so a second call on the same object finds the
  // arrays of the first and lends them back.
  R* from(const pattern& rows, const std::vector<T>& a, Int percent) {
    const compressed<Int> matrix(rows, 1);
    const Int n = rows.size();
    return value_names<R, Int>::convert(&n, reinterpret_cast<const R*>(a.data()), matrix.starts.data(),
                                        matrix.columns.data(), &blocks, &values, &row_start, &col_index,
                                        &partition, &largest, percent, &total, is_complex<T> ? 2 : 1);
  }
  // The object owns what the conversion made and must give it back through the library's own
  // release. Pointers can still be null here after a failure. A copy would release the same arrays
  // twice, so the object is not to be copied.
  ~converted() {
    for (void* block : std::initializer_list<void*>{values, row_start, col_index, partition})
      core::release(block);
  }
};

TYPED_TEST(values, conversion_stores_the_blocks_that_have_an_entry) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  const pattern rows = random_pattern(50, true, 4);
  const std::vector<T> a = random_numbers<T>(compressed<Int>(rows).columns.size(), 1);
  matrix<T> dense(50, 50);
  for (int i = 0, p = 0; i < 50; ++i) {
    for (const int j : rows[i]) dense(i, j) = a[p++];
  }
  converted<T, Int> made;
  ASSERT_NE(made.from(rows, a, 70), nullptr);
  // Ensures that some rows joined and some did not; otherwise the blocks would be trivial.
  ASSERT_TRUE(made.blocks > 10 && made.blocks < 50);

  std::vector<Int> starts{1}, columns;
  std::vector<T> stored;
  Int largest = 0;
  for (Int i = 0; i < made.blocks; ++i) {
    largest = std::max(largest, made.partition[i + 1] - made.partition[i]);
    for (Int j = 0; j < made.blocks; ++j) {
      std::vector<T> block;
      // Inside a block the values run down the columns, and the partition counts from 1, hence the
      // subtractions.
      for (Int column = made.partition[j]; column < made.partition[j + 1]; ++column) {
        for (Int row = made.partition[i]; row < made.partition[i + 1]; ++row)
          block.push_back(dense(row - 1, column - 1));
      }
      // A block without any entry is not stored at all, while a stored block keeps its zeros.
      if (block == std::vector<T>(block.size())) continue;
      columns.push_back(j + 1);
      stored.insert(stored.end(), block.begin(), block.end());
    }
    starts.push_back(columns.size() + 1);
  }
  EXPECT_EQ(first(made.blocks + 1, made.row_start), starts);
  EXPECT_EQ(first(columns.size(), made.col_index), columns);
  EXPECT_EQ(first(made.total, reinterpret_cast<T*>(made.values)), stored);
  EXPECT_EQ(made.largest, largest);

  // Arrays that the caller lends are filled in place.
  auto* const lent = made.values;
  std::fill_n(lent, made.total, 5);
  // The same pointer must come back, which shows that no new array was made in place of the one
  // lent.
  EXPECT_EQ(made.from(rows, a, 70), lent);
  EXPECT_EQ(first(made.total, reinterpret_cast<T*>(lent)), stored);
  EXPECT_EQ(first(made.blocks + 1, made.row_start), starts);
}

TEST(conversion, rows_join_by_their_similarity_in_both_triangles) {
  const pattern upper{{0, 1, 2}, {1, 2}, {2}, {}, {4}, {5}};
  // Row 0 has two columns, row 1 these and two more.
  const pattern growing{{0, 1}, {1, 2, 3}, {2}, {3}};
  // Partitions count from 1 here: {1, 2, 5} is row 1 alone and rows 2 to 4 together. The rows of
  // upper list only one triangle, yet the first three join at 100 %, so the likeness takes the
  // mirrored entries into account. Its empty fourth row stays alone even at 0.
  const struct {
    const pattern& rows;
    int percent;
    std::vector<int> partition;
  } cases[] = {{upper, 100, {1, 4, 5, 6, 7}}, {upper, 101, {1, 2, 3, 4, 5, 6, 7}},
               {upper, 0, {1, 4, 5, 7}},      {growing, 0, {1, 5}},
               {growing, 50, {1, 2, 5}},      {growing, 51, {1, 2, 3, 4, 5}}};
  for (const auto& [rows, percent, partition] : cases) {
    converted<double, int> made;
    ASSERT_NE(made.from(rows, std::vector<double>(10, 1), percent), nullptr);
    EXPECT_EQ(first(made.blocks + 1, made.partition), partition) << percent;
  }
}

TEST(conversion, leaves_its_outputs_alone_without_memory) {
  const pattern rows = random_pattern(20, true, 4);
  int failures = 0;
  for_each_refused_allocation([&] {
    converted<double, int> made;
    // A null result is the only sign of failure, and the run in which nothing is refused leaves
    // here.
    if (made.from(rows, std::vector<double>(400, 1), 70)) return;
    ++failures;
    EXPECT_TRUE(made.blocks == -1 && made.largest == -1 && made.total == -1);
    EXPECT_FALSE(made.values || made.row_start || made.col_index || made.partition);
  });
  // At least five different refusals must have made the conversion fail, so its later allocations
  // are tested as well as its first.
  EXPECT_GT(failures, 4);
}

}  // namespace
}  // namespace ozr::test
