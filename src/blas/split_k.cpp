/*
 * Updates a triangle of C by splitting the inner dimension of the product. Each member multiplies
 * its slice, member 0 straight into C and the others into private n by n blocks; then each adds
 * those blocks to C in columns of its own. share_inner_dimension does this in two parallel
 * regions, with a split_member record for each part. cooperate does it within a team that is
 * already running, where split_team carries the shared pointer and beta, and its barrier keeps the
 * steps apart. In both, add_blocks may start only when every multiply_share is done.
 */
#include "src/blas/split_k.h"

#include "common/core/services.h"
#include "common/workspace.h"
#include "src/blas/split.h"
#include "src/runtime/parallel.h"

namespace ozr::blas {
namespace {

// A whole triangle of order n.
template <class T>
gemm_kernel_matrix describe_triangle(triangle uplo, T* data, std::int64_t ld, std::int64_t n) {
  gemm_kernel_matrix matrix = describe(transpose::no, data, ld, n, n);
  matrix.storage |= uplo == triangle::upper ? gemm_kernel_matrix::upper : gemm_kernel_matrix::lower;
  return matrix;
}

// Whatever lacks the lower mark counts as upper, so c has to come with the mark that
// describe_triangle sets.
triangle triangle_of(const gemm_kernel_matrix& c) {
  return c.storage & gemm_kernel_matrix::lower ? triangle::lower : triangle::upper;
}

// Computes some columns of a triangle: as one piece where the core can, else as a block on the diagonal and a
// rectangle beside it.
template <class T>
void multiply_columns(gemm_kernel_op<T> op, const gemm_kernel_matrix& a, const gemm_kernel_matrix& b,
                      const gemm_kernel_matrix& c, range columns, const gemm_kernel_info<T>& info) {
  const bool upper = triangle_of(c) == triangle::upper;
  const range inner{0, a.columns};
  const range rows = upper ? range{0, columns.end} : range{columns.begin, c.rows};
  // Where the diagonal runs in this block of C. For columns 4 to 8 of an upper triangle the rows
  // are 0 to 8, and the block's first column meets the diagonal in row 4, hence -4. A lower block
  // starts on the diagonal.
  const std::int64_t diagonal = upper ? -columns.begin : 0;
  const gemm_kernel_matrix right = block(b, inner, columns);
  if (info.multiply_columns(op, block(a, rows, inner), right, block(c, rows, columns), &diagonal, 0, info) ==
      0)
    return;

  // The kernel has declined, so two calls do the work. They write separate parts of C, so each
  // element meets beta once although both calls use the same op.
  if (op.kind == gemm_kernel_kind::syr2k) op.kind = gemm_kernel_kind::syr2k_block;
  if (op.kind == gemm_kernel_kind::her2k) op.kind = gemm_kernel_kind::her2k_block;
  info.multiply(op, block(a, columns, inner), right, block(c, columns, columns));
  const range beside = upper ? range{0, columns.begin} : range{columns.end, c.rows};
  if (beside.empty()) return;
  op.kind = gemm_kernel_kind::gemm;
  info.multiply(op, block(a, beside, inner), right, block(c, beside, columns));
}

// Multiplies a member's share of the inner dimension into C or, from member 1 on, into its private block.
template <class T>
void multiply_share(const gemm_kernel_op<T>& op, const gemm_kernel_matrix& a, const gemm_kernel_matrix& b,
                    const gemm_kernel_matrix& c, T* blocks, const gemm_kernel_thread<T>& thread,
                    const gemm_kernel_info<T>& info) {
  const std::int64_t n = c.rows;
  const range inner = slice_of_lines(thread.member, thread.members, a.columns), all{0, n};
  gemm_kernel_matrix target = c;
  if (thread.member > 0) {
    // Member 0 has no private block, so the numbers shift by one: with n = 100, member 3 writes
    // from element 20000 on.
    target.data = reinterpret_cast<char*>(blocks + (thread.member - 1) * n * n);
    target.ld = n;
  }
  multiply_columns(op, block(a, all, inner), block(b, inner, all), target, all, info);
}

// Adds the private blocks to a member's columns of C: first to one another, then their sum to C.
template <class T>
void add_blocks(const gemm_kernel_matrix& c, T* blocks, std::int64_t member, std::int64_t members) {
  const std::int64_t n = c.rows;
  const triangle uplo = triangle_of(c);
  // Members own different columns, so they can add at the same time without locks. There must be
  // two members or more, as `sum` lies in member 1's block.
  const range columns = triangle_slice(uplo, member, members, n);
  for (std::int64_t j = columns.begin; j < columns.end; ++j) {
    const range rows = uplo == triangle::upper ? range{0, j + 1} : range{j, n};
    T* const sum = blocks + j * n;
    // With 4 members there are 3 private blocks: the second and third are added to the first,
    // which then goes to C. With 2 members this loop does nothing.
    for (std::int64_t other = 1; other < members - 1; ++other) {
      const T* const block = sum + other * n * n;
      for (std::int64_t i = rows.begin; i < rows.end; ++i) sum[i] += block[i];
    }
    T* const to = reinterpret_cast<T*>(c.address(0, j, &c));
    for (std::int64_t i = rows.begin; i < rows.end; ++i) to[i] += sum[i];
  }
}

// Run by all members of a team at the same time, on the same product.
template <class T>
void cooperate(const gemm_kernel_op<T>& op, const gemm_kernel_matrix& a, const gemm_kernel_matrix& b,
               const gemm_kernel_matrix& c, const gemm_kernel_thread<T>& thread,
               const gemm_kernel_info<T>& info) {
  auto& team = *static_cast<split_team<T>*>(thread.team);
  const std::int64_t member = thread.member, members = thread.members, n = c.rows;
  if (members == 1) return multiply_columns(op, a, b, c, {0, n}, info);
  const auto meet = [&] { team.barrier.wait(member, members); };
  gemm_kernel_op<T> own = op;

  workspace<T> memory;  // the first member's
  if (member == 0) {
    memory = workspace<T>((members - 1) * n * n, 128);
    team.blocks = memory.data();
    team.beta = op.beta;
  }
  // From here on the others may read what the first member has put into the team.
  meet();
  T* const blocks = team.blocks;
  if (core::refused(blocks, team.routine)) {
    own.beta = team.beta;  // the other members' records say 0
    meet();                // before the first member stores what belongs to the next product
    return multiply_columns(own, a, b, c, triangle_slice(triangle_of(c), member, members, n), info);
  }
  // The private blocks are new for each product, but after the first product turn_to sets beta to
  // 1 for all members. Only C may be scaled by it.
  if (member > 0) own.beta = 0;
  multiply_share(own, a, b, c, blocks, thread, info);
  meet();
  add_blocks(c, blocks, member, members);
  // The first member owns the memory and frees it on return, so it waits until nobody reads the
  // blocks any more.
  meet();
}

}  // namespace

template <class T>
split_member<T>::split_member(const triangle_update<T>& update, std::int64_t member, std::int64_t members,
                              split_team<T>& team)
    : c(describe_triangle(update.uplo, update.c, update.ldc, update.n)) {
  op.uplo = letter(update.uplo);
  op.uplo_code = update.uplo == triangle::upper ? 0 : 1;
  op.kind = update.kind;
  thread.level = 5;
  thread.member = static_cast<std::int32_t>(member);
  thread.threads = thread.members = static_cast<std::int32_t>(members);
  thread.team = &team;
  thread.barrier = &team.barrier;
  thread.cooperate = cooperate<T>;
  // Needs thread.member, which decides on beta, and fills in a and b, which choose_kernels is
  // given below.
  turn_to(update, 0);
  core::map_thread(thread, info.map);
  core::choose_kernels(op, a, b, c, info);
}

template <class T>
void split_member<T>::turn_to(const triangle_update<T>& update, int product) {
  const auto& [alpha, left, right] = update.products[product];
  set_letters(op, left.trans, right.trans);
  op.alpha = alpha;
  // C is scaled once, by member 0 in the first product. With two products and a beta of 3, member
  // 0 uses 3 and then 1, the others 0 and then 1, so that a private block gathers both products.
  op.beta = product > 0 ? T(1) : thread.member == 0 ? update.beta : T(0);
  a = describe(left.trans, left.data, left.ld, update.n, update.k);
  b = describe(right.trans, right.data, right.ld, update.k, update.n);
}

template <class T>
bool share_inner_dimension(const triangle_update<T>& update, std::int64_t threads) {
  const workspace<T> blocks((threads - 1) * update.n * update.n, 2048);
  // Nothing has been written to C yet, so the caller can still take another way.
  if (core::refused(blocks.data(), update.routine)) return false;
  split_team<T> team{nullptr, T(0), update.routine, {}};
  affinity places;
  parallel_run(threads, places, [&](std::int64_t part) {
    split_member<T> own(update, part, threads, team);
    for (int product = 0; product < update.product_count; ++product) {
      if (product > 0) own.turn_to(update, product);
      multiply_share(own.op, own.a, own.b, own.c, blocks.data(), own.thread, own.info);
    }
  });
  const auto c = describe_triangle(update.uplo, update.c, update.ldc, update.n);
  // A second region, since a part adds up columns from the blocks of all the others, which have to
  // be complete.
  parallel_run(threads, places, [&](std::int64_t part) { add_blocks(c, blocks.data(), part, threads); });
  return true;
}

#define OZR_SPLIT_K(p, T)          \
  template struct split_member<T>; \
  template bool share_inner_dimension(const triangle_update<T>&, std::int64_t);
OZR_FOR_ALL_TYPES(OZR_SPLIT_K)

}  // namespace ozr::blas
