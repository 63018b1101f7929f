// The scheduler's regions.
#include "platform/wvt/wvt.h"

#include "bench/regions.h"

namespace {

// Times a region of eight tasks of grain 1; at time zero only scheduling remains.
const bool added = measure([](microseconds time) {
  wvt::parallel_for(0, 8, 1, wvt::simple_partitioner(), [=](std::int64_t, std::int64_t) {
    if (time.count()) compute_for(time);
  });
});

}  // namespace
