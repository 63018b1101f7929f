// The factorisation of a factor record on the calling thread: at once when the factor lies
// in memory, else in runs of supernodes that fit the buffers, each written to the stores when it
// is done. After it, as the control array asks: the diagonal blocks of the inverse, the Schur complement as a
// dense or a sparse matrix, and the factor of that.
//
// The first failure ends the work and is the status. The record then holds no factor,
// and may be factorised again.

#include <algorithm>
#include <numeric>

#include "common/tembrix/record_memory.h"
#include "ozr/types.h"
#include "src/tembrix/record/range_factorisation.h"
#include "src/tembrix/record/selected_inverse.h"
#include "src/tembrix/schur_block.h"

namespace ozr::tembrix {
namespace {

template <class T, class Int>
class record_factorisation {
 public:
  explicit record_factorisation(pds_factor_record<Int>& record)
      : record_(record),
        panels_(record),
        shape_(panels_.shape()),
        form_(form_of(record)),
        schur_(schur_supernodes(record)),
        schur_rows_(shape_.rows_of(schur_)),
        inverts_(!is_complex<T> && record.control[control::selected_inversion] == 1) {}

  std::int32_t run() {
    constexpr double megabyte = 1 << 20;
    if (record_.message_level == 1)
      core::print("Memory allocated on phase %3d \t%4.4lf MB\n", 22, record_.bytes_held / megabyte);
    if (inverts_ && !provide_inverse()) return step_status::no_memory;
    std::fill_n(static_cast<T*>(record_.scratch_values), record_.scratch_length, T(0));
    if (record_.rank == 0 && record_.message_level != 0) core::open_per_cent_display<T, Int>();

    record_.schur_completion = 0;
    std::int32_t status = factorise(shape_.all());
    if (status == 0 && !schur_.empty())
      status = record_.schur_sparse == 1 ? write_sparse_schur() : write_dense_schur();
    if (status == 0 && !schur_.empty() && record_.control[control::schur] == 2) {
      record_.schur_completion = 1;
      status = factorise(schur_);
    }
    if (status == step_status::no_memory) return status;
    record_.control[control::bad_pivots] = counts_.replaced;
    record_.control[control::positive_pivots] = counts_.positive;
    record_.control[control::negative_pivots] = counts_.negative;
    return form_.kind == factor_kind::cholesky && counts_.replaced > 0 ? step_status::not_definite : status;
  }

 private:
  // Both arrays stay with the record.
  bool provide_inverse() {
    std::int64_t*& offsets = record_.inverse_offsets;
    if (!offsets && !renew_array(record_, offsets, std::int64_t{record_.dimension} + 2)) return false;
    offsets[0] = 0;
    for (std::int64_t s = 1; s <= shape_.supernodes; ++s) {
      const std::int64_t width = shape_.shape(s).width;
      offsets[s] = offsets[s - 1] + width * width;
    }
    return record_.inverse_values ||
           renew_array<T>(record_, record_.inverse_values, offsets[shape_.supernodes] + 1);
  }

  std::int32_t factorise(supernode_range of) {
    const std::int32_t status = is_out_of_core(record_) ? factorise_in_runs(of) : factorise_range(of, false);
    return status == 0 && inverts_ ? invert_diagonal_blocks<T>(record_) : status;
  }

  std::int32_t factorise_range(supernode_range of, bool on_disk) {
    range_factorisation<T, Int> steps(record_, of);
    std::int32_t status = on_disk ? steps.prepare() : 0;
    if (status == 0) status = steps.factor();
    counts_ += steps.counts();
    return status;
  }

  std::int32_t factorise_in_runs(supernode_range left) {
    while (!left.empty()) {
      const supernode_range run = shape_.head_of(left, record_.ooc->budget);
      if (run.empty()) return step_status::no_memory;
      panels_.hold(run);
      std::int32_t status = record_.schur_completion ? panels_.read(run) : 0;
      if (status == 0) status = factorise_range(run, true);
      if (status == 0) status = panels_.write();
      if (status != 0) return status;
      std::fill(record_.ooc->lower_location + run.first - 1, record_.ooc->lower_location + run.last, -1);
      left.first = run.last + 1;
    }
    return 0;
  }

  template <class Visit>
  std::int32_t for_each_schur_panel(const Visit& visit) {
    for (std::int64_t s = schur_.first; s <= schur_.last; ++s) {
      if (const std::int32_t status = panels_.read({s, s})) return status;
      visit(panels_.panel(s).read_only());
    }
    return 0;
  }

  std::int32_t write_dense_schur() {
    T* const block = static_cast<T*>(record_.solution);
    if (!block) return 0;
    const std::int64_t order = schur_rows_.size();
    if (record_.rank == 0) std::fill_n(block, order * order, T(0));
    return for_each_schur_panel(
        [&](const auto& p) { store_schur_panel(p, form_, schur_rows_.begin, order, block); });
  }

  // Rows and columns count from 0. Of a symmetric matrix it is the lower triangle.
  std::int32_t write_sparse_schur() {
    const std::int64_t order = schur_rows_.size();
    Int* const start = record_.schur_row_start;
    std::fill_n(start, order + 1, 0);
    const std::int32_t status = for_each_schur_panel([&](const auto& p) {
      for_each_schur_entry(p, form_, schur_rows_.begin,
                           [&](std::int64_t row, std::int64_t, T) { ++start[row + 1]; });
    });
    if (status != 0) return status;
    // The start of the next row is where this one grows to.
    std::exclusive_scan(start + 1, start + order + 1, start + 1, Int{0});
    return for_each_schur_panel([&](const auto& p) {
      for_each_schur_entry(p, form_, schur_rows_.begin, [&](std::int64_t row, std::int64_t column, T value) {
        const Int place = start[row + 1]++;
        record_.schur_columns[place] = static_cast<Int>(column);
        static_cast<T*>(record_.schur_values)[place] = value;
      });
    });
  }

  pds_factor_record<Int>& record_;
  record_panels<T, Int> panels_;
  const factor_shape<Int>& shape_;
  const factor_form form_;
  const supernode_range schur_;
  const range schur_rows_;
  const bool inverts_;
  pivot_counts counts_;
};

}  // namespace

#define OZR_EXPORT(b, field, Int, T)                                                                        \
  extern "C" OZR_API std::int32_t ozr_pds_##b##pds_fct_omp_driver_##field(pds_factor_record<Int>* record) { \
    return record_factorisation<T, Int>(*record).run();                                                     \
  }
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)

}  // namespace ozr::tembrix
