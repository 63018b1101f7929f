// Updates of a small triangle with a long inner dimension. All threads share that dimension: the first one
// multiplies into C, the others into private blocks, which are added to C in the end. The products run on the
// core's block kernels. These may call on a whole team for one of them, which then works in the same way.
#pragma once

#include "common/core/gemm_kernels.h"
#include "src/blas/triangle_update.h"
#include "src/runtime/team_barrier.h"

namespace ozr::blas {

// For how many threads that pays; 1 where blocks of the triangle are faster, each of which reads whole rows of A and B.
// The private blocks have to stay in the cache, and each share has to outweigh a second region and the way of its block
// to other threads. Blocks of a narrow triangle can't keep all threads busy.
template <class T>
std::int64_t threads_for_inner_dimension(std::int64_t n, work_time work, std::int64_t threads) {
  constexpr std::int64_t largest_order = 512;
  constexpr work_time second_region{10};
  if (n > largest_order) return 1;
  const auto shares = static_cast<std::int64_t>(work / (second_region + take_back_time<T>(n * n / 2)));
  return shares >= threads || shares > triangle_strips(n, work, threads) ? std::min(shares, threads) : 1;
}

// Answers whether there was memory for the private blocks. If not, C is as it was.
template <class T>
bool share_inner_dimension(const triangle_update<T>& update, std::int64_t threads);

// What the members of a team share. The core hands it on with the thread record.
template <class T>
struct split_team {
  T* blocks;
  T beta;
  const char* routine;
  team_barrier barrier;
};

// What a member of a team tells the core about an update, and the kernels that it hears of.
template <class T>
struct split_member {
  gemm_kernel_op<T> op{};
  gemm_kernel_matrix a, b, c;
  gemm_kernel_thread<T> thread{};
  gemm_kernel_info<T> info{};

  split_member(const triangle_update<T>& update, std::int64_t member, std::int64_t members,
               split_team<T>& team);
  void turn_to(const triangle_update<T>& update, int product);
};

}  // namespace ozr::blas
