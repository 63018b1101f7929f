// Tells the caller's progress handler, and whoever reads the output, how far a factorisation has come.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <string_view>
#include <utility>

#include "common/core/record_services.h"
#include "common/tembrix/factor_view.h"

namespace ozr::tembrix {

template <class Int>
std::int64_t work_of(const panel_shape<Int>& panel) {
  return panel.listed * panel.width;
}

inline constexpr std::string_view factor_stage = "Tembrix: factorization phase";

template <class T, class Int>
class factor_progress {
 public:
  // `stage` is a literal. Without a total nobody is told of single panels.
  factor_progress(std::string_view stage, std::int64_t total_work, bool prints, std::int64_t work_done = 0)
      : stage_(stage),
        total_work_(total_work),
        work_done_(work_done),
        last_per_cent_(per_cent_done()),
        prints_(prints) {}

  void open() {
    if (prints_ && !std::exchange(opened_, true)) core::open_per_cent_display<T, Int>();
  }
  void close() const {
    if (prints_) core::print_per_cent<T, Int>(100);
  }

  // Any thread may add its work; one of them asks.
  void add(std::int64_t work) { work_done_.fetch_add(work, std::memory_order_relaxed); }
  bool must_stop() {
    if (total_work_ < 1) return false;
    const std::int32_t per_cent = per_cent_done();
    const bool stop = core::factorisation_must_stop(stage_, per_cent);
    if (per_cent > std::exchange(last_per_cent_, per_cent) && prints_) core::print_per_cent<T, Int>(per_cent);
    return stop;
  }
  bool must_stop_after(const panel_shape<Int>& factored) {
    add(work_of(factored));
    return must_stop();
  }

 private:
  // The panels of a Schur block may count twice.
  std::int32_t per_cent_done() const {
    if (total_work_ < 1) return 0;
    const std::int64_t done = std::min(work_done_.load(std::memory_order_relaxed), total_work_);
    return static_cast<std::int32_t>(done * 100 / total_work_);
  }

  std::string_view stage_;
  const std::int64_t total_work_;
  std::atomic<std::int64_t> work_done_;
  std::int32_t last_per_cent_;
  bool prints_, opened_ = false;
};

}  // namespace ozr::tembrix
