// The services through which the core's transforms run their work on this layer's threads.
#include <algorithm>
#include <atomic>
#include <utility>

#include "common/core/dft_records.h"
#include "ozr/service.h"
#include "platform/wvt/wvt.h"

namespace {

using namespace ozr;
using service = dft_thread_service;

// With several parts, an answer below 0 is lost.
std::int64_t run_parts(std::int64_t parts, dft_part_function* run, void* argument) {
  if (parts < 2) return run(0, 1, argument);
  const auto largest = [](std::int64_t a, std::int64_t b) { return std::max(a, b); };
  return wvt::parallel_reduce(
      0, parts, 1, wvt::simple_partitioner(), 0,
      [&](std::int64_t begin, std::int64_t end) {
        std::int64_t answer = 0;
        for (std::int64_t part = begin; part < end; ++part)
          answer = largest(answer, run(part, parts, argument));
        return answer;
      },
      largest);
}

// The others run the work as part 0 of 1. The core's functions differ in what they want to know besides.
using four_argument_function = std::int64_t(std::int64_t, std::int64_t, std::int64_t, void*);
using six_argument_function = std::int64_t(std::int64_t, std::int64_t, std::int64_t, std::int64_t,
                                           std::int64_t, void*);

std::int64_t run_whole(std::int64_t, four_argument_function* run, void* argument) {
  return run(0, 0, 1, argument);
}
std::int64_t run_whole_extended(std::int64_t, std::int64_t, std::int64_t, six_argument_function* run,
                                void* argument) {
  return run(0, 1, 0, 1, 0, argument);
}
std::int64_t run_with_null(std::int64_t, std::int64_t, dft_part_function* run, void* argument) {
  return run(0, 1, argument);
}

}  // namespace

extern "C" OZR_API void** ozr_dft_bless_node_thr(dft_node* node) {
  const std::pair<service, void*> services[] = {
      {service::run_with_null, reinterpret_cast<void*>(run_with_null)},
      {service::in_parallel, reinterpret_cast<void*>(ozr_serv_omp_in_parallel)},
      {service::free_plan, reinterpret_cast<void*>(ozr_serv_set_dynamic)},
      {service::run_whole_extended, reinterpret_cast<void*>(run_whole_extended)},
      {service::run_whole_again, reinterpret_cast<void*>(run_whole)},
      {service::run_whole, reinterpret_cast<void*>(run_whole)},
      {service::run_parts, reinterpret_cast<void*>(run_parts)},
      {service::run_parts_checked, reinterpret_cast<void*>(run_parts)},
      {service::cpus, reinterpret_cast<void*>(ozr_serv_get_ncpus)},
      {service::cores_per_cpu, reinterpret_cast<void*>(ozr_serv_get_ncorespercpu)},
      {service::max_threads, reinterpret_cast<void*>(ozr_serv_get_max_threads)},
      {service::set_threads, reinterpret_cast<void*>(ozr_serv_set_dynamic)},
      {service::adjusts_threads, reinterpret_cast<void*>(ozr_serv_get_dynamic)},
  };
  void** const table = node->thread_services;
  const auto entry = [&](service which) { return std::atomic_ref(table[static_cast<int>(which)]); };
  if (entry(service::adjusts_threads).load(std::memory_order_acquire)) return table;
  // The first entry marks a full table and comes last. Threads that fill it at once store the same.
  for (const auto& [which, function] : services) entry(which).store(function, std::memory_order_release);
  return table;
}
