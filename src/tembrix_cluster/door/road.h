// The ways in which the distributed front door has a factor made and solved with.
#pragma once

#include <array>
#include <cstdint>

#include "common/core/supernodes.h"
#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix_cluster/communicator.h"

namespace ozr::tembrix::door {

// Runs what each rank does by itself and may throw. If one throws, all throw the same error. Of those who refuse a call,
// only the first keeps its reason.
template <class Body>
void together(const communicator& ranks, const Body& body) {
  const failure own = failure_of([&] { return body(), OZR_TEMBRIX_SUCCESS; });
  // Of positive statuses the ranks agree on the smallest. Errors are negative.
  const int own_number = ranks.rank() + 1;
  const int64_t agreed = ranks.agree(own.reason ? own_number : own.error);
  if (agreed == own_number) throw own;
  fail_unless(agreed == 0, agreed > 0 ? OZR_TEMBRIX_WRONG_CALL : static_cast<int>(agreed));
}

// Throws on all ranks if a message to one of them was lost. What it should have brought may then be anything,
// so ask before it counts or points to something, and at the end.
inline void all_arrived(const communicator& ranks) {
  together(ranks, [] {});
}

// How a call's matrix, or its right-hand sides, lie over the ranks.
struct given_rows {
  bool spread;     // else rank 0 has them all
  ozr::range own;  // from 0, as the caller counts
};

// A control array that tells the layer's steps about a rank's rows, and nothing else.
template <class Int>
std::array<Int, control::length> control_of_rows(const settings& chosen, ozr::range own) {
  std::array<Int, control::length> words{};
  words[control::zero_based] = chosen.zero_based;
  words[control::blocks] = static_cast<Int>(chosen.block_size);
  words[control::first_own_row] = static_cast<Int>(own.begin + 1);
  words[control::last_own_row] = static_cast<Int>(own.end);
  return words;
}

// An analysed matrix and its factors. Every function is collective, gets a call that was checked, and throws on
// all ranks or on none. Columns are whole, and are there on rank 0 only.
template <class T, class Int>
struct cluster_road {
  virtual ~cluster_road() = default;

  // From the call's values, for its factor number. The counts are those of all ranks, on rank 0.
  virtual pivot_counts factorise(const communicator& ranks, const door_call<Int>& call) = 0;
  virtual void solve(const communicator& ranks, Int number, const solve_request<T>& request) = 0;

  // What the measure needs, as sparse_matrix::residual has it, in double precision.
  virtual void residual(const communicator& ranks, Int number, ozr::operation op, int64_t columns,
                        const in_double<T>* b, const in_double<T>* x, in_double<T>* r, double* sizes) = 0;

  // Makes so many steps of refinement, if the road has a way of its own; else it answers false.
  virtual bool refine(const communicator&, Int /*number*/, const solve_request<T>&, Int /*steps*/) {
    return false;
  }
  // Rank 0 knows it.
  virtual factor_shape<Int> shape() const = 0;
  // For the handle's slot, where the road has one.
  virtual pds_factor_record<Int>* factor_record() { return nullptr; }
};

}  // namespace ozr::tembrix::door
