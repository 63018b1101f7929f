/*
 * Applies a mask to the hash table of a product with a sparse vector. Listed rows can be seeded as
 * marks before results come in, or values can be filtered once they are there. Both work on keys
 * alone and leave the table's values as they are.
 */
#include "src/graph/mask.h"

namespace ozr::graph {

// The end is exclusive: rows 2, 5, 9 give {2, 10}. Needs ascending indices and at least one entry.
range vector_mask::rows() const {
  return with_index_type(from_.indices.type(), [&]<class I>() -> range {
    const I* const listed = from_.indices.as<I>();
    return {listed[0], std::int64_t{listed[from_.entries - 1]} + 1};
  });
}

void vector_mask::seed(const hash_table& table) const {
  with_index_type(from_.indices.type(), [&]<class I>() {
    with_value_type(from_.values.type(), [&]<class V>() {
      const I* const listed = from_.indices.as<I>();
      const V* const values = from_.values.as<V>();
      // Listed zeros are passed over. The complement plays no part here, so whoever reads the
      // marks must allow for it.
      for (std::int64_t k = 0; k < from_.entries; ++k) {
        if (values[k] != 0)
          table.key_at(table.slot_of(listed[k])) = hash_table::key(listed[k], hash_table::marked);
      }
    });
  });
}

void vector_mask::filter(const hash_table& table) const {
  with_index_type(from_.indices.type(), [&]<class I>() {
    with_value_type(from_.values.type(), [&]<class V>() {
      const I *const listed = from_.indices.as<I>(), *const end = listed + from_.entries;
      const V* const values = from_.values.as<V>();
      const auto is_listed = [&](std::int64_t row) {
        // In a full mask the row is the position, which spares the search. Otherwise the indices
        // must ascend for lower_bound.
        if (is_full()) return values[row] != 0;
        const I* const found = std::lower_bound(listed, end, row);
        return found != end && *found == row && values[found - listed] != 0;
      };
      for (std::int64_t slot = 0; slot < table.size(); ++slot) {
        std::int64_t& key = table.key_at(slot);
        if (hash_table::state_of(key) != hash_table::valued) continue;
        const std::int64_t row = hash_table::row_of(key);
        // A plain mask refuses unlisted rows, a complemented one listed rows. The key becomes a
        // mark and not empty, because slot_of stops at empty slots and would miss rows placed
        // beyond this one.
        if (is_listed(row) == complement_) key = hash_table::key(row, hash_table::marked);
      }
    });
  });
}

}  // namespace ozr::graph
