#include <filesystem>
#include <optional>

#include "common/tembrix/record_memory.h"
#include "common/tembrix/record_panels.h"
#include "platform/core/tembrix/value_file.h"
#include "tests/support/failures.h"
#include "tests/support/new_process.h"
#include "tests/tembrix_factor/launchers.h"
#include "tests/tembrix_factor/problem.h"

namespace ozr::test {
namespace {

namespace control = tembrix::control;
using ozr_core::tembrix::value_file;

enum class kept { in_core, on_disk };

// A problem as a factor record. On disk the buffers hold the largest panel and no more.
template <class T, class Int>
struct recorded : problem<T, Int> {
  tembrix::pds_factor_record<Int> record{};
  std::array<Int, 64> words{};
  tembrix::entry_map<T, Int> entries = this->arguments();
  std::vector<Int> point_start, pivots, marks, level_ranges{0, 2, 5, 3}, group_ranges{1, 1, 2, 4};
  void *lower[2]{}, *upper[2]{};
  Int* pivots_by_matrix[2]{};
  std::vector<T> lower_buffer, upper_buffer;
  std::vector<std::int64_t> locations;
  tembrix::pds_ooc_state ooc{};
  std::optional<value_file> files[2];

  recorded(const supernodal_structure<Int>& given, factor_form form, kept where)
      : problem<T, Int>(given, form) {
    auto& laid_out = this->factor.structure;
    const bool definite = form.kind == factor_kind::cholesky;
    record.matrix_type = is_complex<T> ? (this->factor.is_lu() ? 13
                                          : definite           ? 4
                                          : form.hermitian     ? -4
                                                               : 6)
                                       : (this->factor.is_lu() ? 11
                                          : definite           ? 2
                                                               : -2);
    record.both_triangles = this->factor.is_lu();
    record.control = words.data();
    words[control::pivoting] = form.kind == factor_kind::bunch_kaufman;
    entries.scaling_factors = nullptr;
    record.entries = &entries;
    record.process_count = 1, record.thread_count = 2, record.level_pair_count = record.group_pair_count = 1;
    record.level_ranges = level_ranges.data(), record.group_ranges = group_ranges.data();
    record.dimension = laid_out.blocks();
    record.supernode_count = laid_out.supernodes();
    record.supernode_first_column = laid_out.first_column.data();
    record.column_supernode = laid_out.column_supernode.data();
    record.row_index_start = laid_out.row_index_start.data();
    record.row_indices = laid_out.row_indices.data();
    record.lower_pointer = laid_out.lower_pointer.data();
    record.upper_pointer = laid_out.upper_pointer.data();
    record.update_src_ptr = laid_out.update_src_ptr.data();
    record.update_src_list = laid_out.update_src_list.data();
    record.update_src_rows = laid_out.update_src_rows.data();
    record.vbsr_marker = this->has_variable_blocks();
    point_start.assign(laid_out.point_start.begin(), laid_out.point_start.end());
    record.vbsr_point_start = point_start.data();
    record.vbsr_lower_pointer = laid_out.lower_value_pointer.data();
    record.vbsr_upper_pointer = laid_out.upper_value_pointer.data();
    marks.resize(laid_out.supernodes());
    record.supernode_words = marks.data();
    pivots.resize(2 * laid_out.order());
    record.matrix_number = 1;
    pivots_by_matrix[1] = pivots.data(), record.pivots = pivots_by_matrix;
    if (where == kept::in_core) {
      lower[1] = this->factor.lower.data(), upper[1] = this->factor.upper.data();
      record.lower_values = lower, record.upper_values = upper;
      return;
    }
    words[control::out_of_core] = 2;
    const auto shape = laid_out.shape();
    for (std::int64_t s = 1; s <= shape.supernodes; ++s)
      ooc.budget = std::max(ooc.budget, shape.lower_offset(s + 1) - shape.lower_offset(s));
    lower_buffer.resize(ooc.budget), upper_buffer.resize(ooc.budget), locations.resize(shape.supernodes);
    ooc.lower_buffer = lower_buffer.data(), ooc.upper_buffer = upper_buffer.data(),
    ooc.lower_location = locations.data();
    record.ooc = &ooc;
    for (int k = 0; k < 2; ++k) record.stores[k] = &files[k].emplace();
  }
  recorded(const recorded&) = delete;
  ~recorded() {
    tembrix::release_array(record, record.inverse_offsets);
    tembrix::release_array(record, record.inverse_values);
    EXPECT_EQ(record.bytes_held, 0);
  }

  // Runs the driver, and brings what it made to where a problem has it.
  std::int32_t factorise() {
    this->error = launchers<T, Int>::record(&record);
    EXPECT_EQ(level_ranges, (std::vector<Int>{0, 2, 5, 3}));
    EXPECT_EQ(group_ranges, (std::vector<Int>{1, 1, 2, 4}));
    auto& made = this->factor;
    std::copy_n(pivots.begin(), made.row_pivots.size(), made.row_pivots.begin());
    std::copy_n(pivots.begin() + made.row_pivots.size(), made.col_pivots.size(), made.col_pivots.begin());
    if (record.ooc && this->error == 0) {
      tembrix::record_panels<T, Int> whole(record, made.lower.data(), made.upper.data());
      EXPECT_EQ(whole.read(whole.shape().all()), 0);
    }
    return this->error;
  }
};
template <class T>
using wide_record = recorded<T, std::int64_t>;

template <class T, class Check>
void for_all_cases(const Check& check) {
  for (const factor_form form : factor_forms<T>()) {
    for (const int block : {1, variable_blocks}) {
      for (const kept where : {kept::in_core, kept::on_disk}) {
        SCOPED_TRACE(describe(form, block) + (where == kept::on_disk ? ", on disk" : ""));
        check(form, block, where);
      }
    }
  }
}

template <class Build>
class Record : public testing::Test {};
TYPED_TEST_SUITE(Record, all_builds);

TYPED_TEST(Record, GivesTheFactorOfTheQueueAndSolvesWithIt) {
  using T = typename TypeParam::element;
  using Int = typename TypeParam::integer;
  using kernels = core::record_kernels<T, Int>;
  for_all_cases<T>([](factor_form form, int block, kept where) {
    recorded<T, Int> r(supernodal_structure<Int>::random(12, 5, block, 4), form, where);
    problem<T, Int> queued = r;
    r.factorise();
    ASSERT_TRUE(r.is_factorised());
    EXPECT_EQ(r.locations, std::vector<std::int64_t>(r.locations.size(), -1));
    if (launch_queue(queued.arguments()); queued.error == 0) {
      EXPECT_TRUE(r.has_the_bits_of(queued.factor));
      EXPECT_EQ(std::tie(r.words[13], r.words[21], r.words[22]),
                std::tie(queued.replaced, queued.positive, queued.negative));
    }

    const std::int64_t n = r.structure().order();
    for (const Int op : {0, 1, 2}) {
      const Int columns = op == 1 ? 1 : 3, last = r.record.supernode_count;
      const matrix<T> a = test::op("NCT"[op], r.a);
      const std::vector<T> x = random_numbers<T>(n * columns, 1);
      std::vector<T> b(x.size());
      core::gemm(transpose::no, transpose::no, n, columns, n, T(1), a.data(), a.ld, x.data(), n, T(0),
                 b.data(), n);
      r.record.work_vector = b.data(), r.record.nrhs = 3, r.record.solve_op = op;
      Int status = 0;
      (columns == 1 ? kernels::forward : kernels::forward_columns)(&r.record, 0, 1, nullptr, nullptr, 1, last,
                                                                   0, &status);
      const tembrix::vectors<T> middle{b.data(), n, columns};
      const range conjugated{0, conjugates(solve_operation(form, tembrix::op_of_control(op))) ? n : 0};
      conjugate_rows(middle, conjugated);
      solve_diagonal(r.factor.view(), form, {1, last}, middle);
      conjugate_rows(middle, conjugated);
      (columns == 1 ? kernels::backward : kernels::backward_columns)(&r.record, 0, 1, nullptr, nullptr, 1,
                                                                     last, 0, &status);
      EXPECT_EQ(status, 0);
      EXPECT_TRUE(close(b, x, tolerance<T>(n))) << "operation " << op;
    }
  });
}

// The last three supernodes form a Schur block of 7 block rows, which isn't dense.
structure with_schur_block(int block) {
  return structure({3, 2, 4, 2, 2, 3}, {{4, 10}, {11, 15}, {12, 16}, {}, {}, {}}, block);
}

TEST(Record, WritesTheSchurComplementDenseOrSparse) {
  for_all_cases<complex>([](factor_form form, int block, kept where) {
    for (const bool sparse : {false, true}) {
      wide_record<complex> r(with_schur_block(block), form, where);
      const std::int64_t first = r.point_start[9] - 1, order = r.structure().order() - first;
      std::vector<complex> expected = schur_complement(r.a, first);
      std::vector<complex> dense(order * order, sparse ? 0 : not_a_number<complex>()), values(order * order);
      std::vector<std::int64_t> start(order + 1, -1), columns(order * order);
      r.words[control::schur] = sparse ? 1 : 2, r.record.trailing_size = 7, r.record.schur_sparse = sparse;
      r.record.solution = dense.data(), r.record.schur_values = values.data();
      r.record.schur_row_start = start.data(), r.record.schur_columns = columns.data();
      ASSERT_EQ(r.factorise(), 0);
      EXPECT_EQ(r.record.schur_completion, !sparse);
      EXPECT_TRUE(sparse ? start[0] == 0 : r.is_factorised());
      for (std::int64_t i = 0; sparse && i < order; ++i) {
        EXPECT_TRUE(
            std::is_sorted(columns.data() + start[i], columns.data() + start[i + 1], std::less_equal()));
        for (std::int64_t k = start[i]; k < start[i + 1]; ++k) dense[i * order + columns[k]] = values[k];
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
    x = i < order && j < order ? a(i, j) : (j == i + order) - (i == j + order);
  });
  return schur_complement(bordered, order);
}

TEST(Record, KeepsTheDiagonalBlocksOfTheInverse) {
  for_all_cases<double>([](factor_form form, int block, kept where) {
    wide_record<double> r(with_schur_block(block), form, where);
    r.words[control::selected_inversion] = 1, r.record.trailing_size = 7;
    for (const int schur_mode : {0, 1, 2}) {
      r.words[control::schur] = schur_mode;
      ASSERT_EQ(r.factorise(), 0);
      const std::int64_t order = schur_mode == 1 ? r.point_start[9] - 1 : r.structure().order();
      const std::vector<double> inverse = inverse_by_rows(r.a, order);
      std::vector<double> expected;
      for (std::int64_t s = 1; s <= 6; ++s) {
        const range own = r.structure().shape().rows_of({s, s});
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
    r.values[r.entry_value[r.entry_start[9] - 1] - 1] = -1;
    EXPECT_EQ(r.factorise(), -4);
    EXPECT_EQ(r.words[control::bad_pivots], 1);
  }
  wide_record<double> r(laid_out, {factor_kind::lu}, kept::on_disk);
  --r.ooc.budget;
  EXPECT_EQ(r.factorise(), -2);
  ++r.ooc.budget;
  {
    const environment_scope nowhere("TMPDIR", "/no/such/folder");
    EXPECT_FALSE(r.files[1].emplace());
  }
  EXPECT_EQ(r.factorise(), -63);
  r.files[1].emplace();
  EXPECT_EQ(r.factorise(), 0);
  EXPECT_TRUE(r.is_factorised());

  r.files[0].emplace();
  std::vector<double> x(laid_out.order());
  std::int64_t status = 0;
  r.record.work_vector = x.data();
  core::record_kernels<double, std::int64_t>::forward(&r.record, 0, 1, nullptr, nullptr, 1, 12, 0, &status);
  EXPECT_EQ(status, -62) << "an empty file";
}

TEST(Record, SurvivesEveryRefusedAllocation) {
  for (const kept where : {kept::in_core, kept::on_disk}) {
    for_each_refused_allocation([&] {
      wide_record<double> r(with_schur_block(1), {factor_kind::lu}, where);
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
    r.record.message_level = level, r.record.rank = rank, r.record.bytes_held = 3 << 19;
    const ozr_core::captured_output output;
    r.factorise();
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
  EXPECT_TRUE(file.write(50, 3, "abc") && file.read(51, 3, text));
  EXPECT_STREQ(text, "bc");
  EXPECT_FALSE(file.read(98, 3, text));
  EXPECT_FALSE(value_file(std::int64_t{1} << 62));
  std::filesystem::remove(folder);
}

}  // namespace
}  // namespace ozr::test
