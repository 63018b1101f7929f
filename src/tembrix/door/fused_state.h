// What stands behind a solver record: the door's own analysis and factors, and what the fused drivers keep
// from call to call. So every road can solve with a factor that a fused driver made, and the other way round.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "src/tembrix/door/handle_records.h"
#include "src/tembrix/door/problem.h"
#include "src/tembrix/fused/work_buffer.h"

namespace ozr::tembrix::door {

template <class T, class Int>
struct fused_state {
  // `ia` and `ja` are the caller's.
  fused_state(const problem<T, Int>& given, std::span<kept_factor<T, Int>> factors, const Int* ia,
              const Int* ja, int64_t leaves)
      : given(given),
        factors(factors),
        records(given.chosen, given.structure, ia, ja, given.words(form_of_type(given.chosen.type, 0)),
                given.scaling.data(), leaves),
        histories(factors.size()) {
    records.solver.owner = this;
    fail_unless(work_buffer<T, Int>::reserve(records.solver, 1), OZR_TEMBRIX_NO_MEMORY);
  }

  static fused_state& behind(const pds_solver_record<Int>& record) {
    return *static_cast<fused_state*>(record.owner);
  }
  kept_factor<T, Int>& current() const { return factors[records.solver.current_matrix - 1]; }

  // To be called whenever a number, from 1, has got or lost its factor or its arrays.
  void show_factor(int64_t number) {
    const kept_factor<T, Int>& kept = factors[number - 1];
    records.show_factor(number, kept.lower.data(), kept.upper.data(), kept.pivots.data(),
                        kept.ready ? &kept.form : nullptr);
  }

  // What the last fused factorisation of a number did.
  struct history {
    workspace<std::int16_t> sizes;   // that the kept factor had
    bool sizes_moved = false;        // since then
    workspace<pivot_counts> counts;  // of each supernode
  };

  const problem<T, Int>& given;
  std::span<kept_factor<T, Int>> factors;
  handle_records<Int> records;
  std::vector<history> histories;

  std::optional<supernode_worker<T, Int>> worker;  // of every factorisation
};

}  // namespace ozr::tembrix::door
