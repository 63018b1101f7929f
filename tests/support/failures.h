// Makes each allocation of a call fail once.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>

#include "platform/core/test_hooks.h"

namespace ozr::test {

// Runs call() again and again, with its first request for memory refused, then its second, until a run gets
// through without a refusal. The call checks what came back, and frees what it was given: nothing may be left
// over. Requests that it makes to prepare itself, the first `spared` ones, are always met.
template <class Call>
void for_each_refused_allocation(const Call& call, std::int64_t spared = 0) {
  constexpr std::int64_t far_too_many = 10000;
  for (std::int64_t n = spared + 1; n < far_too_many; ++n) {
    SCOPED_TRACE(testing::Message() << "request " << n << " refused");
    const ozr_core::allocation_watch watch(n);
    call();
    ASSERT_EQ(watch.live_blocks(), 0);
    if (!watch.refused()) return;
  }
  FAIL() << "the call never gets through";
}

// Work arrays start as NaN, and none may be left over.
class watched_memory : public testing::Test {
 protected:
  ~watched_memory() override { EXPECT_EQ(watch_.live_blocks(), 0); }

 private:
  ozr_core::tuned_answer poison_{"watched blocks start as NaN", 1};
  ozr_core::allocation_watch watch_;
};

}  // namespace ozr::test
