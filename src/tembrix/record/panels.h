// The panels of a factor record, whether its factor lies in memory or in the core's two stores.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/core/record_services.h"
#include "ozr/tembrix.h"
#include "src/tembrix/sweeps.h"

namespace ozr::tembrix {

template <class Int>
bool is_out_of_core(const pds_factor_record<Int>& record) {
  return record.control[control::out_of_core] == 2;
}

template <class Int>
factor_form form_of(const pds_factor_record<Int>& record) {
  return form_of_type(record.matrix_type, record.control[control::pivoting]);
}

// The supernodes of the trailing rows; without any, an empty range behind the last.
template <class Int>
supernode_range trailing_supernodes(const pds_factor_record<Int>& record) {
  if (record.trailing_size < 1) return {record.supernode_count + 1, record.supernode_count};
  return {record.column_supernode[record.dimension - record.trailing_size], record.supernode_count};
}

// The same where these rows are a Schur block.
template <class Int>
supernode_range schur_supernodes(const pds_factor_record<Int>& record) {
  const Int mode = record.control[control::schur];
  if (mode == 1 || mode == 2) return trailing_supernodes(record);
  return {record.supernode_count + 1, record.supernode_count};
}

// The supernodes that the record's solve works with. The outer stages end at a Schur block, and the phase
// between them solves with that block alone.
template <class Int>
supernode_range solved_supernodes(const pds_factor_record<Int>& record) {
  const supernode_range schur = schur_supernodes(record);
  if (record.control[control::schur] != 2 || record.solve_stage == stage::forward ||
      record.solve_stage == stage::backward)
    return {1, schur.first - 1};
  return record.phase == OZR_TEMBRIX_DIAGONAL ? schur : supernode_range{1, record.supernode_count};
}

// Panels that lie one behind the other in the record's arrays or stores: the first supernode, and where its
// values begin. A single process has one such region, a rank one for each level.
struct store_region {
  std::int64_t first = 1, lower = 0, upper = 0;
};

// The panels of a region. Out of core one run of them is at hand, in a pair of buffers. In core all are, and
// nothing is moved.
template <class T, class Int>
class record_panels {
 public:
  // With the buffers of the record.
  explicit record_panels(const pds_factor_record<Int>& record, store_region region = {})
      : record_(record),
        stored_(is_out_of_core(record)),
        region_(region),
        run_{region.first, region.first - 1} {
    if (stored_) {
      view_ = view_in(record, static_cast<T*>(record.ooc->lower_buffer),
                      static_cast<T*>(record.ooc->upper_buffer));
      return;
    }
    view_ = view_of<T>(record);
    view_.lower += region.lower;
    view_.upper += region.upper;
  }
  record_panels(const pds_factor_record<Int>& record, T* lower, T* upper, store_region region = {})
      : record_(record), stored_(true), region_(region), view_(view_in(record, lower, upper)) {}

  const factor_shape<Int>& shape() const { return view_; }

  bool has(std::int64_t s) const { return !stored_ || (s >= run_.first && s <= run_.last); }
  // Says which run the buffers hold, or are to hold.
  void hold(supernode_range run) {
    if (stored_) run_ = run;
  }
  // Both answer 0 or the code of the file's failure.
  [[nodiscard]] std::int32_t read(supernode_range run) {
    hold(run);
    return move(core::record_services<real_of<T>, Int>::read);
  }
  [[nodiscard]] std::int32_t write() const { return move(core::record_services<real_of<T>, Int>::write); }

  tembrix::panel<T, Int> panel(std::int64_t s) const { return view_.panel_of_run(run_.first, s); }

 private:
  std::int32_t move(core::store_service<Int>* service) const {
    if (run_.empty()) return 0;
    const auto move_store = [&](core::factor_store store, T* buffer, std::int64_t start, auto offset_of) {
      const auto offset = [&](std::int64_t s) { return (shape().*offset_of)(s); };
      return service(&record_, store, buffer, start + offset(run_.first) - offset(region_.first),
                     offset(run_.last + 1) - offset(run_.first), sizeof(T));
    };
    const std::int32_t status =
        move_store(core::factor_store::lower, view_.lower, region_.lower, &factor_shape<Int>::lower_offset);
    if (status != 0 || !record_.both_triangles) return status;
    return move_store(core::factor_store::upper, view_.upper, region_.upper,
                      &factor_shape<Int>::upper_offset);
  }

  const pds_factor_record<Int>& record_;
  bool stored_;
  store_region region_;
  factor_view<T, Int> view_;
  supernode_range run_;
};

// The panels of a region for the sweeps: out of core each is read when it is asked for, together with those behind it on
// the way of the sweep, and is good until the next. What comes after a failure to read is of no use, but does no harm.
template <class T, class Int>
class panel_reader {
 public:
  // Only panels of one range are asked for.
  panel_reader(const pds_factor_record<Int>& record, store_region region, supernode_range of)
      : panels_(record, region), left_(of), budget_(is_out_of_core(record) ? record.ooc->budget : 0) {}

  const factor_shape<Int>& shape() const { return panels_.shape(); }
  tembrix::panel<T, Int> panel(std::int64_t s) const {
    if (!panels_.has(s)) keep_first(status_, panels_.read(run_with(s)));
    return panels_.panel(s);
  }
  // 0, or the code of the file's first failure.
  std::int64_t status() const { return status_; }

 private:
  // The first panel that is asked for lies at an end of the range.
  supernode_range run_with(std::int64_t s) const {
    // Worth a call of the store, and still in a cache when they are used.
    constexpr std::int64_t most_values = 1 << 15;
    const std::int64_t room = std::min(most_values, budget_);
    const auto values = [&](std::int64_t first, std::int64_t last) {
      return shape().lower_offset(last + 1) - shape().lower_offset(first);
    };
    supernode_range run{s, s};
    if (s == left_.first) {
      while (run.last < left_.last && values(s, run.last + 1) <= room) ++run.last;
      left_.first = run.last + 1;
    } else {
      while (run.first > left_.first && values(run.first - 1, s) <= room) --run.first;
      left_.last = run.first - 1;
    }
    return run;
  }

  mutable record_panels<T, Int> panels_;
  mutable supernode_range left_;
  std::int64_t budget_;
  mutable std::int64_t status_ = 0;
};

}  // namespace ozr::tembrix
