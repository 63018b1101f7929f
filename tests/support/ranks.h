// Tests on several ranks. The ranks are threads, or processes when the program runs under MPICH; so a body
// shares nothing with the other ranks but by messages, and checks its results itself. It must not leave
// early, as ASSERT does, while the others still wait for it.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <string>

#include "platform/core/test_hooks.h"
#include "src/tembrix_cluster/communicator.h"

namespace ozr::test {

inline auto start_ranks = ozr_test_run_ranks;

// Calls body(ranks) on each of `count` ranks. Under MPICH only a count that is the number of processes runs.
template <class Body>
void on_ranks(int count, const Body& body) {
  const auto run = [](std::int32_t handle, std::int32_t rank, void* data) {
    const tembrix::communicator ranks(handle);
    SCOPED_TRACE("rank " + std::to_string(rank) + " of " + std::to_string(ranks.size()));
    (*static_cast<const Body*>(data))(ranks);
  };
  EXPECT_EQ(start_ranks(count, run, const_cast<Body*>(&body)), 0) << "communicators were left behind";
}

template <class Body>
void on_1_to_4_ranks(const Body& body) {
  for (int count = 1; count <= 4; ++count) on_ranks(count, body);
}

// Calls the body while messages of a caller's own are under way on the ranks' communicator. Threads have none.
inline std::function<void(const tembrix::communicator& ranks, const std::function<void()>& body)>
    amid_messages = [](const tembrix::communicator&, const std::function<void()>& body) { body(); };

// Calls body(ranks, starved) again and again. In it, starved(call) runs the call on every rank and answers
// whether one of them was refused memory: each request of each rank is refused once, and last none.
template <class Body>
void with_each_request_refused(int count, const Body& body) {
  for (int victim = 0; victim < count; ++victim) {
    std::atomic<bool> refused = true;
    for (std::int64_t request = 1; refused.exchange(false); ++request) {
      const ozr_core::allocation_watch watch;
      on_ranks(count, [&](const tembrix::communicator& ranks) {
        SCOPED_TRACE("request " + std::to_string(request) + " of rank " + std::to_string(victim) +
                     " refused");
        body(ranks, [&](const auto& call) {
          const ozr_core::thread_refusal refusal(ranks.rank() == victim ? request : 0);
          call();
          if (ranks.all(!refusal.refused())) return false;
          return refused = true;
        });
      });
      EXPECT_EQ(watch.live_blocks(), 0) << "request " << request << " of rank " << victim << " refused";
    }
  }
}

// In the place of `starved`, for a check that also runs with all the memory that it asks for.
inline constexpr auto well_fed = [](const auto& call) {
  call();
  return false;
};

}  // namespace ozr::test
