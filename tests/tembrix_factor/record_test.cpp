/*
 * Checks the factorisation that works on a factor record, with its panels in memory or in files,
 * against a launched queue, dense Schur complements and dense inverses. The tests build a recorded
 * problem, set control words and record fields, and then call factorise(), which also brings
 * pivots and panels back to the problem for comparison. One record may be factorised again, and
 * several tests rely on that. The later tests turn to error codes, refused memory, printed text
 * and the file class itself.
 */
#include <filesystem>

#include "tests/support/failures.h"
#include "tests/support/new_process.h"
#include "tests/tembrix_factor/recorded.h"

namespace ozr::test {
namespace {

template <class Build>
class Record : public testing::Test {};
TYPED_TEST_SUITE(Record, all_builds);

TYPED_TEST(Record, GivesTheFactorOfTheQueue) {
  using T = typename TypeParam::element;
  using Int = typename TypeParam::integer;
  for_all_cases<T>([](factor_form form, int block, kept where) {
    recorded<T, Int> r(supernodal_structure<Int>::random(12, 5, block, 4), form, where);
    // Copies the problem part before r is factorised, so that both runs start from the same values
    // and each has its own factor.
    problem<T, Int> queued = r;
    r.factorise();
    ASSERT_TRUE(r.is_factorised());
    // In core the list is empty and this holds at once; on disk each location must be -1 after the
    // run.
    EXPECT_EQ(r.locations, std::vector<std::int64_t>(r.locations.size(), -1));
    // A failed queue leaves nothing to compare with, so bits and pivot counts are checked only at
    // error 0.
    if (launch_queue(queued.arguments()); queued.error == 0) {
      EXPECT_TRUE(r.has_the_bits_of(queued.factor));
      EXPECT_EQ(std::tie(r.words[13], r.words[21], r.words[22]),
                std::tie(queued.replaced, queued.positive, queued.negative));
    }
  });
}

TEST(Record, WritesTheSchurComplementDenseOrSparse) {
  for_all_cases<complex>([](factor_form form, int block, kept where) {
    for (const bool sparse : {false, true}) {
      wide_record<complex> r(with_schur_block(block), form, where);
      // Nine block rows come before the trailing 7, and point_start counts from one: with blocks
      // of one point it holds 10 here, so first is 9 and order is 7.
      const std::int64_t first = r.point_start[9] - 1, order = r.structure().order() - first;
      std::vector<complex> expected = schur_complement(r.a, first);
      // The sparse result is scattered into zeros below, while the NaNs reveal an entry that the
      // dense result leaves unwritten.
      std::vector<complex> dense(order * order, sparse ? 0 : not_a_number<complex>()), values(order * order);
      std::vector<std::int64_t> start(order + 1, -1), columns(order * order);
      r.words[control::schur] = sparse ? 1 : 2, r.record.trailing_size = 7, r.record.schur_sparse = sparse;
      r.record.solution = dense.data(), r.record.schur_values = values.data();
      r.record.schur_row_start = start.data(), r.record.schur_columns = columns.data();
      ASSERT_EQ(r.factorise(), 0);
      EXPECT_EQ(r.record.schur_completion, !sparse);
      EXPECT_TRUE(sparse ? start[0] == 0 : r.is_factorised());
      for (std::int64_t i = 0; sparse && i < order; ++i) {
        // With less_equal the check is strict: two equal columns next to each other fail it, too.
        EXPECT_TRUE(
            std::is_sorted(columns.data() + start[i], columns.data() + start[i + 1], std::less_equal()));
        for (std::int64_t k = start[i]; k < start[i + 1]; ++k) dense[i * order + columns[k]] = values[k];
        // Unless the form is LU, the sparse result has nothing right of the diagonal, though the
        // dense one is full.
        if (!r.factor.is_lu()) std::fill_n(expected.begin() + i * order + i + 1, order - i - 1, 0);
      }
      EXPECT_TRUE(close(dense, expected, tolerance<complex>(16, 200)));
    }
  });
}

// The inverse of the first rows and columns of a matrix is the Schur complement in [A I; -I 0].
std::vector<double> inverse_by_rows(const matrix<double>& a, std::int64_t order) {
  matrix<double> bordered(2 * order, 2 * order);
  bordered.for_each([&](std::int64_t i, std::int64_t j, double& x) {
    // With order 1 and a = 4 this makes [4 1; -1 0], whose Schur complement is 0 + 1 / 4, the
    // inverse of 4.
    x = i < order && j < order ? a(i, j) : (j == i + order) - (i == j + order);
  });
  return schur_complement(bordered, order);
}

TEST(Record, KeepsTheDiagonalBlocksOfTheInverse) {
  for_all_cases<double>([](factor_form form, int block, kept where) {
    wide_record<double> r(with_schur_block(block), form, where);
    r.words[control::selected_inversion] = 1, r.record.trailing_size = 7;
    // The three modes share one record, so the arrays of the first run must serve the other two.
    // The peak checked below would grow if a run made new ones beside the old.
    for (const int schur_mode : {0, 1, 2}) {
      r.words[control::schur] = schur_mode;
      ASSERT_EQ(r.factorise(), 0);
      const std::int64_t order = schur_mode == 1 ? r.point_start[9] - 1 : r.structure().order();
      const std::vector<double> inverse = inverse_by_rows(r.a, order);
      std::vector<double> expected;
      for (std::int64_t s = 1; s <= 6; ++s) {
        const range own = r.structure().shape().rows_of({s, s});
        // In mode 1 the inverse covers just the rows before the trailing block, and later blocks
        // are expected as zeros. Blocks lie one after another: with single points, supernodes of
        // 3, 2 and 4 rows end at 9, 13 and 29.
        for (std::int64_t j = own.begin; j < own.end; ++j)
          for (std::int64_t i = own.begin; i < own.end; ++i)
            expected.push_back(j < order ? inverse[i * order + j] : 0);
        EXPECT_EQ(r.record.inverse_offsets[s], std::ssize(expected));
      }
      const double* const kept_blocks = static_cast<double*>(r.record.inverse_values);
      EXPECT_TRUE(close({kept_blocks, kept_blocks + expected.size()}, expected, tolerance<double>(16, 0.1)));
      EXPECT_EQ(r.record.peak_bytes,
                core::block_size(r.record.inverse_offsets) + core::block_size(r.record.inverse_values))
          << "made once";
    }
  });
}

TEST(Record, FailuresAreTheStatus) {
  const structure laid_out = structure::random(12, 5, 1, 4);
  for (const kept where : {kept::in_core, kept::on_disk}) {
    wide_record<double> r(laid_out, {factor_kind::cholesky}, where);
    // Both tables count from one, hence the two steps back: this is the first entry of the tenth
    // list.
    r.values[r.entry_value[r.entry_start[9] - 1] - 1] = -1;
    EXPECT_EQ(r.factorise(), -4);
    EXPECT_EQ(r.words[control::bad_pivots], 1);
  }
  wide_record<double> r(laid_out, {factor_kind::lu}, kept::on_disk);
  // The budget is exactly the largest panel, so one value less is already too little.
  --r.ooc.budget;
  EXPECT_EQ(r.factorise(), -2);
  ++r.ooc.budget;
  {
    const environment_scope nowhere("TMPDIR", "/no/such/folder");
    EXPECT_FALSE(r.files[1].emplace());
  }
  EXPECT_EQ(r.factorise(), -63);
  // The record keeps the address of files[1]. As emplace builds the new file in the same place,
  // that pointer needs no update.
  r.files[1].emplace();
  EXPECT_EQ(r.factorise(), 0);
  EXPECT_TRUE(r.is_factorised());

  r.files[0].emplace();
  const tembrix::panel_reader<double, std::int64_t> panels(r.record, {}, {1, 1});
  panels.panel(1);
  EXPECT_EQ(panels.status(), -62) << "an empty file";
}

TEST(Record, SurvivesEveryRefusedAllocation) {
  for (const kept where : {kept::in_core, kept::on_disk}) {
    for_each_refused_allocation([&] {
      wide_record<double> r(with_schur_block(1), {factor_kind::lu}, where);
      // The 5 is a mark: a run that ends in -2 must leave it there, and the next run on the same
      // record must succeed.
      r.words[control::selected_inversion] = 1, r.words[control::schur] = 2, r.words[control::bad_pivots] = 5;
      r.record.trailing_size = 7;
      if (r.factorise() == -2) {
        EXPECT_EQ(r.words[control::bad_pivots], 5);
        r.factorise();
      }
      EXPECT_TRUE(r.is_factorised());
    });
  }
}

TEST(Record, PrintsByItsMessageLevel) {
  const auto printed = [](int level, int rank) {
    wide_record<double> r(with_schur_block(1), {factor_kind::cholesky}, kept::in_core);
    // 3 << 19 bytes are 1572864, which is 1.5 times 1048576 and is printed as 1.5000 MB.
    r.record.message_level = level, r.record.rank = rank, r.record.bytes_held = 3 << 19;
    const ozr_core::captured_output output;
    r.factorise();
    // The destructor expects that no bytes are held, so the invented count has to go first.
    r.record.bytes_held = 0;
    return output.text();
  };
  const std::string memory = "Memory allocated on phase  22 \t1.5000 MB\n", display = printed(2, 0);
  EXPECT_NE(display, "");
  EXPECT_EQ(printed(0, 0), "");
  EXPECT_EQ(printed(1, 0), memory + display);
  EXPECT_EQ(printed(1, 1), memory);
}

TEST(ValueFile, HasNoNameAndReservesItsLength) {
  const std::filesystem::path folder = testing::TempDir() + "value_file_" + std::to_string(getpid());
  std::filesystem::create_directory(folder);
  const environment_scope here("TMPDIR", folder.c_str());
  const value_file file(100);
  EXPECT_TRUE(std::filesystem::is_empty(folder));
  char text[4] = {};
  // The letters go to bytes 50 to 52. Reading from 51 gives b, c and the zero of the unwritten
  // byte 53, which ends the text.
  EXPECT_TRUE(file.write(50, 3, "abc") && file.read(51, 3, text));
  EXPECT_STREQ(text, "bc");
  // Bytes 98 to 100 reach one past the 100 that were reserved.
  EXPECT_FALSE(file.read(98, 3, text));
  EXPECT_FALSE(value_file(std::int64_t{1} << 62));
  std::filesystem::remove(folder);
}

}  // namespace
}  // namespace ozr::test
