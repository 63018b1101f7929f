// The order in which the ranks of a group contribute to the runs of a level. They cut the runs into strips and sum up a
// few of these in each round, so that nobody needs room for another's whole run. The strips of a round come from all over
// the level: a rank contributes more to some parts of it than to others, and in a single part the others would wait.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/core/tuning.h"
#include "src/tembrix_cluster/level_storage.h"

namespace ozr::tembrix {

template <class T, class Int>
class contribution_rounds {
 public:
  contribution_rounds(const factor_shape<Int>& shape, bool lu, const process_tree<Int>& tree, range group,
                      int level)
      : shape_(shape), tree_(tree), group_(group), level_(level) {
    run_lengths longest_run, longest_strip;
    for (std::int64_t rank = group.begin; rank < group.end; ++rank)
      longest_run.hold(lengths_of(shape, lu, tree.own(rank, level)));
    std::int64_t strips = 0;
    for_each_strip([&](int, supernode_range strip) {
      longest_strip.hold(lengths_of(shape, lu, strip));
      ++strips;
    });
    // What a round has of others must fit where the longest run does: records have no more room. With two members it is
    // always a part of one run.
    std::int64_t together = most_strips;
    while (group.size() > 2 && !longest_run.has_room_for(together * longest_strip)) --together;
    count_ = (strips + together - 1) / together;
  }

  std::int64_t count() const { return count_; }
  // Calls visit(member, strip) for the strips of a round, each a part of that member's run.
  template <class Visit>
  void for_each_strip(std::int64_t round, const Visit& visit) const {
    std::int64_t number = 0;
    for_each_strip([&](int member, supernode_range strip) {
      if (number++ % count_ == round) visit(member, strip);
    });
  }

 private:
  // With two, ranks wait for a quarter of the time. More than three take room and gain next to nothing.
  static constexpr std::int64_t most_strips = 3;
  // Worth a message. A larger panel is a strip of its own.
  static constexpr std::int64_t strip_bytes = std::int64_t{1} << 20;

  template <class Visit>
  void for_each_strip(const Visit& visit) const {
    const std::int64_t most = core::tuned("strip bytes", strip_bytes) / std::int64_t{sizeof(T)};
    for (int member = 0; member < group_.size(); ++member) {
      for (supernode_range left = tree_.own(group_.begin + member, level_); !left.empty();) {
        const supernode_range strip{left.first, std::max(left.first, shape_.head_of(left, most).last)};
        visit(member, strip);
        left.first = strip.last + 1;
      }
    }
  }

  const factor_shape<Int>& shape_;
  const process_tree<Int>& tree_;
  const range group_;
  const int level_;
  std::int64_t count_;
};

}  // namespace ozr::tembrix
