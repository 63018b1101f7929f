#include "src/tembrix_cluster/distribution.h"

#include "common/tembrix/builds.h"
#include "ozr/types.h"

namespace ozr::tembrix {

template <class Int>
void distribute(int ranks, int64_t leaves, const Int* node_table, const Int* supernode_first_column,
                const int64_t* lower_pointer, Int* range_table, Int* rank_tree) {
  const auto supernodes_of = [&](int64_t node) { return read_pair(node_table, pair_of_node(node, leaves)); };
  // A column with h entries from its diagonal down costs h^2 operations, its updates of later ones included.
  const auto work_of_supernode = [&](int64_t s) {
    const int64_t first = supernode_first_column[s - 1];
    const double width = supernode_first_column[s] - first,
                 height = lower_pointer[first] - lower_pointer[first - 1];
    return width * (height * (height - width) + width * width / 3);
  };
  const auto work_from = [&](int64_t top) {
    double sum = 0;
    for (range nodes{top, top + 1}; nodes.begin < 2 * leaves - 1;
         nodes = {2 * nodes.begin + 1, 2 * nodes.end + 1}) {
      for (int64_t node = nodes.begin; node < nodes.end; ++node) {
        const supernode_range of = supernodes_of(node);
        for (int64_t s = of.first; s <= of.last; ++s) sum += work_of_supernode(s);
      }
    }
    return sum;
  };
  share_ranks(ranks, leaves, work_from, rank_tree);

  const process_tree<Int> tree{ranks, leaves, range_table, rank_tree};
  for (int64_t pair = 0; pair < int64_t{ranks} * tree.levels(); ++pair) write_pair(range_table, pair, {});
  for (int level = 0; level < tree.levels(); ++level) {
    const range nodes = nodes_at(level, leaves);
    for (int64_t node = nodes.begin; node < nodes.end; ++node) {
      const range group = tree.ranks_of(node);
      share_supernodes(supernodes_of(node), group.size(), supernode_first_column,
                       [&](int64_t member, supernode_range run) {
                         const supernode_range before = tree.own(group.begin + member, level);
                         if (run.empty()) return;
                         write_pair(range_table, (group.begin + member) * tree.levels() + level,
                                    {before.empty() ? run.first : before.first, run.last});
                       });
    }
  }
}

// The places without a name tell of threads and of a way to balance, which this one doesn't need.
#define OZR_EXPORT(mark, Int)                                                                                \
  template decltype(distribute<Int>) distribute<Int>;                                                        \
  extern "C" OZR_API void ozr_pds_##mark##new_pdist_calc(                                                    \
      const Int*, const Int* separator_count, const Int*, const Int* ranks, Int* range_table, const Int*,    \
      const Int*, const Int*, Int*, const int64_t* lower_pointer, const Int* supernode_first_column,         \
      const Int* node_table, const Int*, Int* rank_tree, const Int*, const Int*, const int64_t*, const Int*, \
      const Int*, const Int*, const Int*) {                                                                  \
    distribute(*ranks, *separator_count + 1, node_table, supernode_first_column, lower_pointer, range_table, \
               rank_tree);                                                                                   \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT)

}  // namespace ozr::tembrix
