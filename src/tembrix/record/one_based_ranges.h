// The range tables of a distributed factor record count from 0, but from 1 while a driver runs. One in core may have
// none.
#pragma once

#include <cstdint>

#include "common/tembrix/records.h"

namespace ozr::tembrix {

template <class Int>
class one_based_ranges {
 public:
  explicit one_based_ranges(pds_factor_record<Int>& record) : record_(record) { shift(1); }
  ~one_based_ranges() { shift(-1); }
  one_based_ranges(const one_based_ranges&) = delete;

 private:
  void shift(Int by) const {
    const auto shift_pairs = [by](Int* pair, std::int64_t count) {
      for (; count > 0; --count, pair += 2)
        if (pair[0] <= pair[1]) pair[0] += by, pair[1] += by;
    };
    shift_pairs(record_.level_ranges, 2 * std::int64_t{record_.level_pair_count});
    shift_pairs(record_.group_ranges, std::int64_t{record_.process_count} * record_.group_pair_count);
  }

  pds_factor_record<Int>& record_;
};

}  // namespace ozr::tembrix
