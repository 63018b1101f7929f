// The panels of a factor record, whether its factor lies in memory or in the core's two stores.
#pragma once

#include <cstdint>

#include "common/core/record_kernels.h"
#include "common/tembrix/sweeps.h"

namespace ozr::tembrix {

template <class Int>
bool is_out_of_core(const pds_factor_record<Int>& record) {
  return record.control[control::out_of_core] == 2;
}

template <class Int>
factor_form form_of(const pds_factor_record<Int>& record) {
  return form_of_type(record.matrix_type, record.control[control::pivoting]);
}

// The supernodes of the Schur block; without one, an empty range behind the last.
template <class Int>
supernode_range schur_supernodes(const pds_factor_record<Int>& record) {
  const Int mode = record.control[control::schur];
  if ((mode != 1 && mode != 2) || record.trailing_size < 1)
    return {record.supernode_count + 1, record.supernode_count};
  return {record.column_supernode[record.dimension - record.trailing_size], record.supernode_count};
}

// The longest run at the head of a range whose panels of L hold no more than `budget` values. It may be
// empty.
template <class Int>
supernode_range pds_ooc_panel_range(const factor_shape<Int>& shape, supernode_range of, std::int64_t budget) {
  std::int64_t end = of.first;
  while (end <= of.last && shape.lower_offset(end + 1) - shape.lower_offset(of.first) <= budget) ++end;
  return {of.first, end - 1};
}

// Out of core one run of supernodes is at hand, in a pair of buffers. In core all are, and nothing is moved.
template <class T, class Int>
class record_panels {
 public:
  // With the buffers of the record.
  explicit record_panels(const pds_factor_record<Int>& record)
      : record_(record), stored_(is_out_of_core(record)) {
    view_ = stored_ ? view_in(record, static_cast<T*>(record.ooc->lower_buffer),
                              static_cast<T*>(record.ooc->upper_buffer))
                    : view_of<T>(record);
  }
  record_panels(const pds_factor_record<Int>& record, T* lower, T* upper)
      : record_(record), stored_(true), view_(view_in(record, lower, upper)) {}

  const factor_shape<Int>& shape() const { return view_; }

  // Says which run the buffers hold, or are to hold.
  void hold(supernode_range run) {
    if (stored_) run_ = run;
  }
  // Both answer 0 or the code of the file's failure.
  [[nodiscard]] std::int32_t read(supernode_range run) {
    hold(run);
    return move(core::record_kernels<T, Int>::read);
  }
  [[nodiscard]] std::int32_t write() const { return move(core::record_kernels<T, Int>::write); }

  tembrix::panel<T, Int> panel(std::int64_t s) const { return view_.panel_of_run(run_.first, s); }

 private:
  std::int32_t move(core::store_service<Int>* service) const {
    if (run_.empty()) return 0;
    const auto move_store = [&](core::factor_store store, T* buffer, std::int64_t first, std::int64_t end) {
      return service(&record_, store, buffer, first, end - first, sizeof(T));
    };
    const std::int32_t status = move_store(core::factor_store::lower, view_.lower,
                                           view_.lower_offset(run_.first), view_.lower_offset(run_.last + 1));
    if (status != 0 || !record_.both_triangles) return status;
    return move_store(core::factor_store::upper, view_.upper, view_.upper_offset(run_.first),
                      view_.upper_offset(run_.last + 1));
  }

  const pds_factor_record<Int>& record_;
  bool stored_;
  factor_view<T, Int> view_;
  supernode_range run_;
};

}  // namespace ozr::tembrix
