// A problem in a factor record, in core or on disk.
#pragma once

#include <optional>

#include "common/tembrix/record_memory.h"
#include "platform/core/tembrix/value_file.h"
#include "src/tembrix/record/panels.h"
#include "tests/tembrix_factor/launchers.h"
#include "tests/tembrix_factor/problem.h"

namespace ozr::test {

namespace control = tembrix::control;
using ozr_core::tembrix::value_file;

// In core the record points at the problem's own factor arrays; on disk it works through two
// buffers and two files.
enum class kept { in_core, on_disk };

// A problem as a factor record. On disk the buffers hold the largest panel and no more.
template <class T, class Int>
struct recorded : problem<T, Int> {
  tembrix::pds_factor_record<Int> record{};
  std::array<Int, 64> words{};
  tembrix::entry_map<T, Int> entries = this->arguments();
  std::vector<Int> point_start, pivots, marks;
  // The matrix number set below is 1 and indexes these tables, so slot 0 stays null.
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
    // Definite is asked before hermitian, so a complex Cholesky form gives 4 whatever its
    // hermitian flag says. Real types don't look at that flag.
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
    // The assignment converts each element to Int, the width that this record is made for.
    point_start.assign(laid_out.point_start.begin(), laid_out.point_start.end());
    record.vbsr_point_start = point_start.data();
    record.vbsr_lower_pointer = laid_out.lower_value_pointer.data();
    record.vbsr_upper_pointer = laid_out.upper_value_pointer.data();
    marks.resize(laid_out.supernodes());
    record.supernode_words = marks.data();
    // Room for the row pivots and, right after them, the column pivots; factorise() splits the
    // list in that order.
    pivots.resize(2 * laid_out.order());
    record.matrix_number = 1;
    pivots_by_matrix[1] = pivots.data(), record.pivots = pivots_by_matrix;
    if (where == kept::in_core) {
      lower[1] = this->factor.lower.data(), upper[1] = this->factor.upper.data();
      record.lower_values = lower, record.upper_values = upper;
      // Here record.ooc stays null, by which factorise() knows that the factor already lies in the
      // problem's arrays.
      return;
    }
    words[control::out_of_core] = 2;
    const auto shape = laid_out.shape();
    // Supernodes count from one, and the offset after the last one is read, too. Lower panels of
    // 12, 30 and 18 values would give a budget of 30, which sizes both buffers.
    for (std::int64_t s = 1; s <= shape.supernodes; ++s)
      ooc.budget = std::max(ooc.budget, shape.lower_offset(s + 1) - shape.lower_offset(s));
    lower_buffer.resize(ooc.budget), upper_buffer.resize(ooc.budget), locations.resize(shape.supernodes);
    ooc.lower_buffer = lower_buffer.data(), ooc.upper_buffer = upper_buffer.data(),
    ooc.lower_location = locations.data();
    record.ooc = &ooc;
    // The record holds the addresses of the files inside the optionals, so these must stay where
    // they are as long as the record is used.
    for (int k = 0; k < 2; ++k) record.stores[k] = &files[k].emplace();
  }
  // The record points at words, entries, buffers and files inside this very object, so a copied
  // record would still point into its source.
  recorded(const recorded&) = delete;
  // Only the arrays of the inverse need a release, as vectors own the others. The count of held
  // bytes must then be back at zero, which reveals a leak or a wrong count.
  ~recorded() {
    tembrix::release_array(record, record.inverse_offsets);
    tembrix::release_array(record, record.inverse_values);
    EXPECT_EQ(record.bytes_held, 0);
  }

  // Runs the driver, and brings what it made to where a problem has it.
  std::int32_t factorise() {
    this->error = launchers<T, Int>::record(&record);
    auto& made = this->factor;
    // Pivots are copied even after an error, while panels are read back only after success.
    std::copy_n(pivots.begin(), made.row_pivots.size(), made.row_pivots.begin());
    std::copy_n(pivots.begin() + made.row_pivots.size(), made.col_pivots.size(), made.col_pivots.begin());
    if (record.ooc && this->error == 0) {
      // The reader is aimed at the problem's whole arrays instead of the one-panel buffers, so
      // that the tests can compare both kinds of storage in the same way.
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
  // Each form gives four cases, and the trace names the case in failures reported from within
  // check.
  for (const factor_form form : factor_forms<T>()) {
    for (const int block : {1, variable_blocks}) {
      for (const kept where : {kept::in_core, kept::on_disk}) {
        SCOPED_TRACE(describe(form, block) + (where == kept::on_disk ? ", on disk" : ""));
        check(form, block, where);
      }
    }
  }
}

// The last three supernodes form a Schur block of 7 block rows, which isn't dense.
inline structure with_schur_block(int block) {
  // The first nine block rows are 3 + 2 + 4 and the last seven 2 + 2 + 3, hence the point_start[9]
  // and the trailing size of 7 in the tests. The lists put rows from 10 to 16 under the first
  // three supernodes and nothing under the last three.
  return structure({3, 2, 4, 2, 2, 3}, {{4, 10}, {11, 15}, {12, 16}, {}, {}, {}}, block);
}

}  // namespace ozr::test
