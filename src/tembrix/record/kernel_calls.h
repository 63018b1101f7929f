// What the factor kernels of a record get from their driver, and what they have told it so far.
#pragma once

#include <cstdint>

#include "common/core/record_kernels.h"
#include "common/tembrix/factor_view.h"
#include "common/tembrix/record_memory.h"

namespace ozr::tembrix {

template <class Int>
class factor_kernel_calls {
 public:
  // Begins the first pass, and clears the record's words for the kernels.
  explicit factor_kernel_calls(pds_factor_record<Int>& record)
      : record_(record), work_area_(words_of_member * record.thread_count, record_alignment) {
    if (!work_area_) return;
    std::fill(work_area_.begin(), work_area_.end(), 0);
    std::fill_n(record.supernode_words, record.supernode_count, 0);
    record.schur_completion = 0;
  }

  // False when memory was refused.
  explicit operator bool() const { return static_cast<bool>(work_area_); }

  // Answers the first failure of any call, or 0.
  Int operator()(core::record_factor_kernel<Int>* kernel, supernode_range of, Int level = 0) {
    kernel(&record_, 0, record_.thread_count, work_area_.data(), parameters_, static_cast<Int>(of.first),
           static_cast<Int>(of.last), level, statistics, words);
    return words[0];
  }

  Int statistics[3] = {};  // replaced, positive and negative pivots
  Int words[3] = {};       // the status; then two for kernels that take their sources in several calls

 private:
  static constexpr std::int64_t words_of_member = 32;

  pds_factor_record<Int>& record_;
  workspace<std::int64_t> work_area_;
  std::int64_t parameters_[128] = {48};
};

}  // namespace ozr::tembrix
