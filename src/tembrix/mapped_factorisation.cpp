// Left-looking supernodal factorisation on the calling thread, along a map of the tree onto groups: first the
// two halves of the groups, then what lies above them. Each range goes from its leaves up. The progress
// handler hears of every supernode and may stop the work.
//
// After a failure the rest of its range is flagged without being factored, and no further range is run.

#include <algorithm>
#include <array>
#include <cstdlib>

#include "src/tembrix/factor_arguments.h"
#include "src/tembrix/factor_progress.h"

namespace ozr::tembrix {
namespace {

// From the first to the last supernode of some groups.
template <class Int>
supernode_range span_of(const Int* pairs, range groups) {
  supernode_range span;
  for (std::int64_t g = groups.begin; g < groups.end; ++g) {
    const supernode_range group{pairs[2 * g], pairs[2 * g + 1]};
    if (!group.empty()) span = {span.empty() ? group.first : span.first, group.last};
  }
  return span.first > 0 ? span : supernode_range{};
}

// The ranges in the order in which they run; the last one is the top.
template <class Int>
std::array<supernode_range, 3> ranges_of(const Int* pairs, std::int64_t groups) {
  const auto span = [&](std::int64_t begin, std::int64_t end) { return span_of(pairs, {begin, end}); };
  if (groups == 1) return {supernode_range{}, supernode_range{}, span(0, 1)};
  if (groups == 2) return {span(0, 1), span(1, 2), span(2, 3)};
  return {span(groups / 2, groups), span(0, groups / 2), span(groups, groups + 1)};
}

// Writes a range into its places of the schedule: first, negated, the supernodes without a child in it, then
// each other one when its last child has come. `children` has room for all supernodes.
template <class Int>
void order_from_leaves(supernode_range of, const Int* parent, Int* children, Int* schedule) {
  const auto parent_in_range = [&](std::int64_t s) { return parent[s - 1] <= of.last ? parent[s - 1] : 0; };
  std::fill(children + of.first - 1, children + of.last, 0);
  Int* const begin = schedule + of.first - 1;
  Int* end = begin;
  for (std::int64_t s = of.first; s <= of.last; ++s) {
    if (const Int above = parent_in_range(s)) ++children[above - 1];
    if (children[s - 1] == 0) *end++ = static_cast<Int>(-s);
  }
  for (const Int* next = begin; next < end; ++next) {
    const Int above = parent_in_range(std::abs(*next));
    if (above != 0 && --children[above - 1] == 0) *end++ = above;
  }
}

template <class T, class Int>
class mapped_factorisation {
 public:
  explicit mapped_factorisation(const factor_arguments<T, Int>& given)
      : given_(given),
        factor_(given),
        worker_(factor_.make_worker()),
        children_(given.supernode_count),
        progress_(factor_stage, given.total_work, given.message_level != 0) {}

  void run() {
    if (!worker_ || !children_) return void(*given_.error = factorisation_without_memory);
    const Int groups = static_cast<Int>(given_.group_count);
    std::fill_n(given_.factored, given_.supernode_count, 0);
    if (groups < 1 || !factor_.is_possible()) return factor_.report({}, factorisation_failed);

    const std::array<supernode_range, 3> ranges = ranges_of(given_.group_ranges, groups);
    for (const supernode_range& of : ranges) {
      if (of.empty() || error_ != 0) continue;
      progress_.open();
      factorise(of);
      if (&of == &ranges.back()) progress_.close();
    }
    factor_.report(worker_.counts(), error_);
  }

 private:
  void factorise(supernode_range of) {
    order_from_leaves(of, given_.supernode_parent, children_.data(), given_.schedule);
    for (std::int64_t position = of.first; position <= of.last; ++position) {
      const std::int64_t s = std::abs(given_.schedule[position - 1]);
      // In a postorder the range above the groups runs across those of the groups.
      if (error_ == 0 && given_.factored[s - 1] == 0) process(s);
      given_.factored[s - 1] = 1;
    }
  }

  void process(std::int64_t s) {
    const panel<T, Int> target = factor_.view().panel(s);
    worker_.begin(target);
    if (given_.entry_start) worker_.assemble(factor_.entries());
    const range sources = given_.sources_of(s);
    for (std::int64_t k = sources.begin; k < sources.end; ++k)
      worker_.update(factor_.view().panel(given_.update_source[k]).read_only(), given_.update_rows[k]);
    if (const std::int64_t column = worker_.factor()) error_ = factor_.error_at(column);
    if (progress_.must_stop_after(target) && error_ == 0) error_ = factorisation_stopped;
  }

  const factor_arguments<T, Int>& given_;
  const launched_factor<T, Int> factor_;
  supernode_worker<T, Int> worker_;
  const workspace<Int> children_;
  factor_progress<T, Int> progress_;
  Int error_ = 0;
};

template <class T, class Int>
void factorise_by_map(const factor_arguments<T, Int>& given) {
  mapped_factorisation<T, Int>(given).run();
}

}  // namespace
}  // namespace ozr::tembrix

#define OZR_EXPORT_MAPPED(mark, field, Int, T)                                                              \
  OZR_DEFINE_LAUNCHER(ozr_pds_##mark##blkl_omp_hvy_##field, OZR_MAPPED_ARGUMENTS, T, Int, factorise_by_map) \
  OZR_DEFINE_LAUNCHER(ozr_pds_##mark##blkl_omp_hvy_vbsr_##field, OZR_VBSR_MAPPED_ARGUMENTS, T, Int,         \
                      factorise_by_map)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT_MAPPED)
