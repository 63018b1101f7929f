// Solves and Gauss-Seidel steps on all threads, announced and analysed, or the same calls without a hint: an announcement
// mustn't cost more than it saves, however few and short they are.
#pragma once

#include <benchmark/benchmark.h>

#include "bench/first_calls.h"
#include "ozr/sparse.h"

// All that some calls with a new handle cost.
template <class SetHint, class Call>
void run_calls(benchmark::State& state, const ozr_sparse_descriptor& how, SetHint* set_hint,
               const Call& call) {
  both_factors a;
  for (auto _ : state) {
    ozr_sparse_matrix_i8* matrix = nullptr;
    ozr_sparse_d_create_csr_i8(&matrix, 0, a.order, a.order, a.row_start.data(), a.row_start.data() + 1,
                               a.column.data(), a.values.data());
    if (set_hint) {
      set_hint(matrix, OZR_SPARSE_PLAIN, how, state.range(0));
      ozr_sparse_optimize_i8(matrix);
    }
    for (std::int64_t i = 0; i < state.range(0); ++i) call(matrix, a.x.data(), a.y.data());
    ozr_sparse_destroy_i8(matrix);
  }
}

inline bool measure_announced_calls(bool are_announced) {
  const auto add = [](const char* name, const auto& run) {
    benchmark::RegisterBenchmark(name, run)->Arg(4)->Arg(20)->Unit(benchmark::kMicrosecond)->UseRealTime();
  };
  add("announced/solves", [=](benchmark::State& state) {
    constexpr ozr_sparse_descriptor lower = {OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER,
                                             OZR_SPARSE_STORED_DIAGONAL};
    run_calls(state, lower, are_announced ? ozr_sparse_set_trsv_hint_i8 : nullptr,
              [=](auto* matrix, const double* x, double* y) {
                ozr_sparse_d_trsv_i8(OZR_SPARSE_PLAIN, 1, matrix, lower, x, y);
              });
  });
  add("announced/steps", [=](benchmark::State& state) {
    constexpr ozr_sparse_descriptor whole = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_FULL,
                                             OZR_SPARSE_STORED_DIAGONAL};
    run_calls(state, whole, are_announced ? ozr_sparse_set_symgs_hint_i8 : nullptr,
              [=](auto* matrix, const double* b, double* x) {
                ozr_sparse_d_symgs_i8(OZR_SPARSE_PLAIN, matrix, whole, 1, b, x);
              });
  });
  return true;
}
