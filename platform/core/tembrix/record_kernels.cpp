// The kernels over a factor record on one process: the factorisation of a range of supernodes, in
// memory or a run of panels at a time, and the stores that such panels lie in. A kernel that fails sets the
// status word.
#include "common/core/record_kernels.h"

#include <algorithm>

#include "common/tembrix/factor_arguments.h"
#include "common/tembrix/preparation_steps.h"
#include "common/tembrix/record_panels.h"
#include "ozr/tembrix.h"
#include "platform/core/services.h"
#include "platform/core/tembrix/value_file.h"

namespace ozr_core::tembrix {
namespace {

using namespace ozr;
using namespace ozr::tembrix;

// The left-looking steps on a range. Out of core its panels lie in the record's buffers.
template <class T, class Int>
class range_factorisation {
 public:
  // The worker takes the bounds, and these take the shape of the panels, so the three members must
  // be initialised in this order, which is that of their declaration.
  range_factorisation(const pds_factor_record<Int>& record, supernode_range of)
      : record_(record),
        of_(of),
        panels_(record),
        updates_(updates_of(record)),
        schur_(schur_supernodes(record)),
        bounds_(panel_bounds::of(panels_.shape())),
        worker_(bounds_, form_of(record), {static_cast<real_of<T>>(record.pivot_threshold)}) {
    // The range is announced before `begin` or `factor` asks for one of its panels.
    panels_.hold(of);
  }

  // Fills the panels and applies the sources before the range. Each is read once, and each target meets them
  // in ascending order, as it does in core.
  int prepare() {
    // One update of a target by a source; `rows` is passed on to the worker as the lists give it.
    struct update {
      Int source, target, rows;
    };
    // Room for every listed source of the range, which is an upper bound, since some are skipped
    // below. Supernodes count from 1: for 3 to 4, with update_start[2] = 5 and update_start[4] =
    // 12, there is room for 7.
    const workspace<update> all(updates_.update_start[of_.last] - updates_.update_start[of_.first - 1]);
    if (!worker_ || !all) return step_status::no_memory;
    update* end = all.data();
    // The size of the largest source panel in elements, so that one buffer can take the sources
    // one after another.
    std::int64_t largest = 0;
    for (std::int64_t s = of_.first; s <= of_.last; ++s) {
      // The entries of the matrix go into the panel here, before the second loop subtracts from
      // it.
      begin(s, true);
      for_each_source(s, [&](Int source, Int rows) {
        // Sources inside the range are not factored yet; `factor` applies them once they are.
        if (source >= of_.first) return;
        *end++ = {source, static_cast<Int>(s), rows};
        largest = std::max(largest,
                           panels_.shape().lower_offset(source + 1) - panels_.shape().lower_offset(source));
      });
    }
    // Sorting by source brings all targets of a source together, which is why one read is enough.
    // Sources 5, 2, 2 become 2, 2, 5 and take two reads. The order of the targets under one source
    // is left open, as the comparison doesn't look at it.
    std::sort(all.data(), end, [](const update& a, const update& b) { return a.source < b.source; });

    // With a single triangle the upper workspace has length 0, which must not count as a failed
    // allocation in the next line.
    const workspace<T> lower(largest), upper(record_.both_triangles ? largest : 0);
    if (!lower || !upper) return step_status::no_memory;
    record_panels<T, Int> sources(record_, lower.data(), upper.data());
    for (const update* next = all.data(); next < end; ++next) {
      // The first test also guards the second, which would otherwise look in front of the array.
      if (next == all.data() || next->source != next[-1].source) {
        if (const int status = sources.read({next->source, next->source})) return status;
      }
      // The first loop has already assembled this panel, and lower sources may have been
      // subtracted since, so it must not be assembled again.
      begin(next->target, false);
      worker_.update(sources.panel(next->source).read_only(), next->rows);
    }
    return 0;
  }

  // Each supernode takes its sources first and is then factored, in ascending order, so a source
  // inside the range is ready when a later one needs it. Out of core `prepare` must have run on
  // this range before.
  int factor(Int* statistics) {
    if (!worker_) return step_status::no_memory;
    const bool prepared = is_out_of_core(record_);
    bool failed = false;
    for (std::int64_t s = of_.first; s <= of_.last && !failed; ++s) {
      begin(s, !prepared);
      for_each_source(s, [&](Int source, Int rows) {
        // For the range 5 to 8 out of core, supernode 7 with sources 2 and 6 takes only 6 here,
        // because 2 came in with `prepare`. In core it takes both.
        if (!prepared || source >= of_.first) worker_.update(panels_.panel(source).read_only(), rows);
      });
      // Supernodes of the Schur complement are updated in the first pass but left unfactored; the
      // completing pass factors them. A failure ends the loop, since later supernodes would build
      // on a broken panel.
      failed = (s < schur_.first || completing()) && worker_.factor() != 0;
    }
    // The counts are added to the caller's, so that several ranges sum up, and also after a
    // failure.
    const auto [replaced, positive, negative] = worker_.counts();
    statistics[0] += replaced, statistics[1] += positive, statistics[2] += negative;
    return failed ? factorisation_failed : 0;
  }

 private:
  bool completing() const { return record_.schur_completion != 0; }

  // In the completing pass the panels already carry the entries and the updates of the first pass,
  // so nothing is assembled. The same goes for a record without entries.
  void begin(std::int64_t s, bool first_visit) {
    worker_.begin(panels_.panel(s));
    if (first_visit && !completing() && record_.entries)
      worker_.assemble(*static_cast<const entry_map<T, Int>*>(record_.entries));
  }

  // Those of this pass.
  template <class Visit>
  void for_each_source(std::int64_t s, const Visit& visit) const {
    // The two passes share the sources out without overlap. If the Schur complement starts at 9, a
    // supernode with sources 4 and 9 takes 4 in the first pass and 9 in the completing one.
    const range sources = updates_.sources_of(s);
    for (std::int64_t k = sources.begin; k < sources.end; ++k) {
      const Int source = updates_.update_source[k];
      if ((source >= schur_.first) == completing()) visit(source, updates_.update_rows[k]);
    }
  }

  // A reference, so the record must outlive this object.
  const pds_factor_record<Int>& record_;
  const supernode_range of_;
  record_panels<T, Int> panels_;
  const update_lists<Int> updates_;
  const supernode_range schur_;
  const panel_bounds bounds_;
  supernode_worker<T, Int> worker_;
};

// The first failure stays: a later range that succeeds or fails otherwise doesn't overwrite it.
template <class Int>
void keep_failure(Int* status, int outcome) {
  if (*status == 0) *status = outcome;
}

// Whether move(file, position, length) could move some values of a store.
template <class Move>
bool move_values(const void* store, std::int64_t first, std::int64_t count, std::int64_t size,
                 const Move& move) {
  // `first` and `count` are in values and `size` is the bytes of one: value 1000 of 8 bytes starts
  // at byte 8000.
  std::int64_t position = 0, length = 0;
  // A product that doesn't fit 64 bits is reported as a failed move, before the file is touched.
  if (__builtin_mul_overflow(first, size, &position) || __builtin_mul_overflow(count, size, &length))
    return false;
  // The null test comes first, so a record without this store gives the error word of the caller.
  return store && move(*static_cast<const value_file*>(store), position, length);
}

int read_store(const void* store, void* to, std::int64_t first, std::int64_t count, std::int64_t size) {
  const auto read = [&](const value_file& file, auto position, auto length) {
    return file.read(position, length, to);
  };
  return move_values(store, first, count, size, read) ? 0 : OZR_TEMBRIX_FILE_NOT_READ;
}

int write_store(const void* store, const void* from, std::int64_t first, std::int64_t count,
                std::int64_t size) {
  const auto write = [&](const value_file& file, auto position, auto length) {
    return file.write(position, length, from);
  };
  return move_values(store, first, count, size, write) ? 0 : OZR_TEMBRIX_FILE_NOT_WRITTEN;
}

// A negative mode prints the heading alone and ignores the percentage.
void print_per_cent(std::int32_t mode, std::int32_t per_cent) {
  if (mode < 0) return void(ozr_serv_printf_s("Progress of the factorisation:\n"));
  // Only full tens are shown: 40 gives a line, 43 gives none.
  if (per_cent % 10 == 0) ozr_serv_printf_s("%3d %%\n", per_cent);
}

}  // namespace

// `first` and `last` are both inside the range. The kernel runs even if the status word is already
// set; only its outcome is then dropped. `statistics` may go unused because `prepare()` takes no
// arguments.
#define OZR_EXPORT_FACTOR(name, Int, T, step)                                                               \
  extern "C" OZR_API void name(pds_factor_record<Int>* record, Int, Int, void*, void*, Int first, Int last, \
                               Int, [[maybe_unused]] Int* statistics, Int* status) {                        \
    keep_failure(status, range_factorisation<T, Int>(*record, {first, last}).step);                         \
  }
// The entry with `right` in its name prepares a range, and the other one factors it.
#define OZR_EXPORT_KERNELS(b, field, Int, T)                                      \
  OZR_EXPORT_FACTOR(ozr_pds_##b##pds_fct_right_single_##field, Int, T, prepare()) \
  OZR_EXPORT_FACTOR(ozr_pds_##b##pds_fct_single_##field, Int, T, factor(statistics))
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT_KERNELS)

#define OZR_EXPORT_STORE(name, Int, move)                                                              \
  extern "C" OZR_API std::int32_t name(const pds_factor_record<Int>* record, core::factor_store store, \
                                       void* buffer, std::int64_t first, std::int64_t count,           \
                                       std::int64_t size) {                                            \
    return move(record->stores[store == core::factor_store::upper], buffer, first, count, size);       \
  }
#define OZR_EXPORT_SERVICES(b, Int, R)                                                 \
  OZR_EXPORT_STORE(ozr_pds_##b##pds_ooc_read, Int, read_store)                         \
  OZR_EXPORT_STORE(ozr_pds_##b##pds_ooc_write, Int, write_store)                       \
  extern "C" OZR_API void ozr_pds_##b##prints_per_cent(const std::int32_t* mode,       \
                                                       const std::int32_t* per_cent) { \
    print_per_cent(*mode, *per_cent);                                                  \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT_SERVICES)

}  // namespace ozr_core::tembrix
