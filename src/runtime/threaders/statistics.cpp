// Runs the loops of the core's statistics and data-fitting code. A callback gets its index, a number that
// selects storage which no other running callback uses, and how many such numbers there are. The scheduler's
// threads set the pace here, not the caller's budget.
#include <cstdint>

#include "ozr/types.h"
#include "platform/os/cancellation.h"
#include "src/runtime/parallel.h"

namespace {

using namespace ozr;
using callback = void(std::int64_t index, std::int64_t number, std::int64_t numbers, void* argument);

std::int64_t threads_for(std::int64_t requested) {
  const std::int64_t all = wvt::max_concurrency();
  return requested <= 0 || requested > all ? all : requested;
}

// Several indices a call, where the scheduler finds that good.
template <class Body>
void run_in_runs(std::int64_t n, const Body& body) {
  wvt::parallel_for(0, n, 1, wvt::auto_partitioner(), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t i = begin; i < end; ++i) body(i);
  });
}

enum class domain { statistics, data_fitting };

// Repeated loops keep each index on the thread whose caches hold its data.
template <domain caller>
constinit shared_places places_of;

template <domain caller>
void run_loop(std::int64_t n, std::int64_t requested, void* argument, callback* call) {
  if (n <= 0) return;
  const os::uncancelled_section section;
  const std::int64_t threads = threads_for(requested);
  if (threads == wvt::max_concurrency()) {
    const shared_places::loan places(places_of<caller>);
    return parallel_run(n, places, [&](std::int64_t i) { call(i, wvt::current_slot(), threads, argument); });
  }
  if (caller == domain::data_fitting || n == threads) {
    return run_in_runs(n, [&](std::int64_t i) { call(i, i, n, argument); });
  }
  // Runs of equal length, each with a number of its own. They may be one more than the threads.
  const std::int64_t length = n / threads + 1;
  const std::int64_t runs = n / length + (n % length != 0);
  run_in_runs(runs, [&](std::int64_t run) {
    for (std::int64_t i = run * length; i < std::min(n, (run + 1) * length); ++i)
      call(i, run, runs, argument);
  });
}

}  // namespace

extern "C" {

OZR_API void ozr_vsl_serv_threader_for(std::int64_t n, std::int64_t threads, void* argument, callback* call) {
  run_loop<domain::statistics>(n, threads, argument, call);
}
OZR_API void ozr_df_serv_threader_for(std::int64_t n, std::int64_t threads, void* argument, callback* call) {
  run_loop<domain::data_fitting>(n, threads, argument, call);
}

// Both domains share the others.
OZR_API void ozr_vsl_serv_threader_for_ordered(std::int64_t n, std::int64_t, void* argument, callback* call) {
  const os::uncancelled_section section;
  for (std::int64_t i = 0; i < n; ++i) call(i, 0, 1, argument);
}
OZR_API void ozr_vsl_serv_threader_sections(std::int64_t requested, void* argument, callback* call) {
  const os::uncancelled_section section;
  const std::int64_t sections = threads_for(requested);
  run_in_runs(sections, [&](std::int64_t i) { call(i, i, sections, argument); });
}
OZR_API std::int64_t ozr_vsl_serv_threader_ordered(std::int64_t a, std::int64_t b, std::int64_t c,
                                                   std::int64_t d,
                                                   std::int64_t (*call)(std::int64_t, std::int64_t,
                                                                        std::int64_t, std::int64_t)) {
  const os::uncancelled_section section;
  return call(a, b, c, d);
}
OZR_API std::int64_t ozr_vsl_serv_threader_get_num_threads_limit() { return wvt::max_concurrency(); }
}
