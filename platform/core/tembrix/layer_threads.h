// The core starts no threads. Its front doors borrow the layer's, as many as the calling thread may use.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/share.h"
#include "platform/core/tembrix/failure.h"

namespace ozr_core::tembrix {

inline int64_t thread_budget() {
  int64_t threads = 1;
  return layer_step<int64_t (*)(int64_t*)>("%s", "ozr_pds_pds_get_num_threads")(&threads);
}

// Calls body(j) for columns of `rows` rows, side by side where that pays. The body doesn't throw.
template <class Body>
void for_each_column(int64_t columns, int64_t rows, const Body& body) {
  constexpr int64_t least_shared_rows = 2000;
  const int64_t parts = columns > 1 && rows >= least_shared_rows ? std::min(columns, thread_budget()) : 1;
  auto run = [&](int64_t part) {
    const ozr::range mine = ozr::share(part, parts, columns);
    for (int64_t j = mine.begin; j < mine.end; ++j) body(j);
  };
  if (parts == 1) return run(0);
  using callback = void(int64_t index, int64_t, int64_t, void* argument);
  layer_step<void (*)(int64_t, int64_t, void*, callback*)>("%s", "ozr_vsl_serv_threader_for")(
      parts, parts, &run,
      [](int64_t part, int64_t, int64_t, void* argument) { (*static_cast<decltype(run)*>(argument))(part); });
}

}  // namespace ozr_core::tembrix
