// What a rank does at one level of a solve. Every rank has columns of full length. On the way up they hold
// the right-hand side in its own rows and, in the rows of others, what its panels have subtracted from them
// so far. On the way down they hold the solution in the rows of its groups.
//
// Nothing here has state or allocates. A kernel's failure stops no exchange: the steps answer the first one.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "src/tembrix/sweeps.h"
#include "src/tembrix_cluster/level_storage.h"

namespace ozr::tembrix {

// The values that the steps' `scratch` must hold for each column.
template <class Int>
std::int64_t solve_scratch_length(const factor_shape<Int>& shape, const tree_level<Int>& level) {
  std::int64_t most = shape.most_rows_below(level.own());
  for (int member = 0; level.is_shared() && member < level.members.size(); ++member)
    most = std::max(most, shape.rows_of(level.of_member(member)).size());
  return most;
}

// Sets all rows to 0 that this rank doesn't own; owns(s) tells for a supernode.
template <class T, class Int, class Owns>
void keep_own_rows(const factor_shape<Int>& shape, vectors<T> x, const Owns& owns) {
  for (std::int64_t s = 1; s <= shape.supernodes; ++s) {
    if (owns(s)) continue;
    const range rows = shape.rows_of({s, s});
    for (std::int64_t j = 0; j < x.count; ++j)
      std::fill(x.column(j) + rows.begin, x.column(j) + rows.end, T(0));
  }
}

// Calls exchange(values, count) for some rows of all columns, packed into one message.
template <class T, class Exchange>
void exchange_rows(vectors<T> x, range rows, T* scratch, const Exchange& exchange) {
  if (x.count == 1) return exchange(x.values + rows.begin, rows.size());
  for (std::int64_t j = 0; j < x.count; ++j)
    std::copy_n(x.column(j) + rows.begin, rows.size(), scratch + j * rows.size());
  exchange(scratch, rows.size() * x.count);
  for (std::int64_t j = 0; j < x.count; ++j)
    std::copy_n(scratch + j * rows.size(), rows.size(), x.column(j) + rows.begin);
}

// A `Storage` has the shape() of the factor and the panel(s) of this rank's supernodes. Rows of supernodes
// outside `solved` travel like the others, but nothing is solved for them.
inline constexpr supernode_range every_supernode{1, std::numeric_limits<std::int64_t>::max()};

// The members solve in turn. Each first gets the sum of its rows over the group, which has what lower levels
// and earlier members subtracted.
template <class Storage, class T, class Int>
std::int64_t forward_level(const tree_level<Int>& level, const Storage& storage, factor_form form,
                           bool transposed, vectors<T> x, T* scratch,
                           supernode_range solved = every_supernode) {
  std::int64_t status = 0;
  for (int member = 0; member < level.members.size(); ++member) {
    const supernode_range run = level.of_member(member);
    if (run.empty()) continue;
    if (level.is_shared()) {
      exchange_rows(x, storage.shape().rows_of(run), scratch,
                    [&](T* values, std::int64_t count) { level.members.sum_to(member, values, count); });
    }
    if (member == level.members.rank()) status = forward(storage, form, transposed, run & solved, x, scratch);
  }
  return status;
}

// From the last member to the first. Each finished piece goes to the whole group, since lower levels need
// it too.
template <class Storage, class T, class Int>
std::int64_t backward_level(const tree_level<Int>& level, const Storage& storage, factor_form form,
                            bool transposed, vectors<T> x, T* scratch,
                            supernode_range solved = every_supernode) {
  std::int64_t status = 0;
  for (int member = level.members.size() - 1; member >= 0; --member) {
    const supernode_range run = level.of_member(member);
    if (run.empty()) continue;
    if (member == level.members.rank())
      status = backward(storage, form, transposed, run & solved, x, scratch);
    if (level.is_shared()) {
      exchange_rows(x, storage.shape().rows_of(run), scratch,
                    [&](T* values, std::int64_t count) { level.members.broadcast(values, count, member); });
    }
  }
  return status;
}

}  // namespace ozr::tembrix
