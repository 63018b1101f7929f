// The factorisation of a range of supernodes of a factor record, on one process.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/tembrix/preparation_steps.h"
#include "src/tembrix/factor_arguments.h"
#include "src/tembrix/record/panels.h"

namespace ozr::tembrix {

// The left-looking steps. Out of core the panels of the range lie in the record's buffers. With a Schur block and
// `schur_completion` 0 its supernodes take the updates of the others, but are not factorised; with 1 they take
// each other's, and are.
template <class T, class Int>
class range_factorisation {
 public:
  range_factorisation(const pds_factor_record<Int>& record, supernode_range of)
      : record_(record),
        of_(of),
        panels_(record),
        updates_(updates_of(record)),
        schur_(schur_supernodes(record)),
        bounds_(panel_bounds::of(panels_.shape())),
        worker_(bounds_, form_of(record), {static_cast<real_of<T>>(record.pivot_threshold)}) {
    panels_.hold(of);
  }

  // Fills the panels and applies the sources before the range. Each is read once, and each target meets them
  // in ascending order, as it does in core.
  int prepare() {
    struct update {
      Int source, target, rows;
    };
    const workspace<update> all(updates_.update_start[of_.last] - updates_.update_start[of_.first - 1]);
    if (!worker_ || !all) return step_status::no_memory;
    update* end = all.data();
    std::int64_t largest = 0;
    for (std::int64_t s = of_.first; s <= of_.last; ++s) {
      begin(s, true);
      for_each_source(s, [&](Int source, Int rows) {
        if (source >= of_.first) return;
        *end++ = {source, static_cast<Int>(s), rows};
        largest = std::max(largest,
                           panels_.shape().lower_offset(source + 1) - panels_.shape().lower_offset(source));
      });
    }
    std::sort(all.data(), end, [](const update& a, const update& b) { return a.source < b.source; });

    const workspace<T> lower(largest), upper(record_.both_triangles ? largest : 0);
    if (!lower || !upper) return step_status::no_memory;
    record_panels<T, Int> sources(record_, lower.data(), upper.data());
    for (const update* next = all.data(); next < end; ++next) {
      if (next == all.data() || next->source != next[-1].source) {
        if (const int status = sources.read({next->source, next->source})) return status;
      }
      begin(next->target, false);
      worker_.update(sources.panel(next->source).read_only(), next->rows);
    }
    return 0;
  }

  // Finishes the range: what was prepared, or all of it.
  int factor() {
    if (!worker_) return step_status::no_memory;
    const bool prepared = is_out_of_core(record_);
    bool failed = false;
    for (std::int64_t s = of_.first; s <= of_.last && !failed; ++s) {
      begin(s, !prepared);
      for_each_source(s, [&](Int source, Int rows) {
        if (!prepared || source >= of_.first) worker_.update(panels_.panel(source).read_only(), rows);
      });
      failed = (s < schur_.first || completing()) && worker_.factor() != 0;
    }
    return failed ? factorisation_failed : 0;
  }

  const pivot_counts& counts() const { return worker_.counts(); }

 private:
  bool completing() const { return record_.schur_completion != 0; }

  void begin(std::int64_t s, bool first_visit) {
    worker_.begin(panels_.panel(s));
    if (first_visit && !completing() && record_.entries)
      worker_.assemble(*static_cast<const entry_map<T, Int>*>(record_.entries));
  }

  // Those of this pass.
  template <class Visit>
  void for_each_source(std::int64_t s, const Visit& visit) const {
    const range sources = updates_.sources_of(s);
    for (std::int64_t k = sources.begin; k < sources.end; ++k) {
      const Int source = updates_.update_source[k];
      if ((source >= schur_.first) == completing()) visit(source, updates_.update_rows[k]);
    }
  }

  const pds_factor_record<Int>& record_;
  const supernode_range of_;
  record_panels<T, Int> panels_;
  const update_lists<Int> updates_;
  const supernode_range schur_;
  const panel_bounds bounds_;
  supernode_worker<T, Int> worker_;
};

}  // namespace ozr::tembrix
