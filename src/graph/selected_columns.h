// The columns of a matrix that the entries of a sparse vector select, and how a semiring puts them together.
#pragma once

#include "common/share.h"
#include "src/graph/form.h"
#include "src/graph/hash_table.h"

namespace ozr::graph {

struct selected_columns {
  compressed_form form;
  const vector& x;
  bool reads_matrix;
  // Whether rows that the table doesn't know get in; those that the mask has marked then stay out. Else only
  // marked rows get in.
  bool admits_others;
  range rows;  // that a plain mask lists; columns without any of them are skipped

  // The positions of a column's entries.
  template <class P, class I>
  range entries_of(std::int64_t column) const {
    const P* const pointers = form.pointers.as<P>();
    const range all = {pointers[column], pointers[column + 1]};
    if (all.empty() || admits_others) return all;
    const I* const indices = form.indices.as<I>();
    const bool misses = indices[all.begin] >= rows.end || indices[all.end - 1] < rows.begin;
    return misses ? range{} : all;
  }

  // How many products there are.
  std::int64_t work() const {
    return with_index_type(form.pointers.type(), [&]<class P>() {
      return with_index_type(form.indices.type(), [&]<class I>() {
        const I* const selected = x.indices.as<I>();
        std::int64_t sum = 0;
        for (std::int64_t k = 0; k < x.entries; ++k) sum += entries_of<P, I>(selected[k]).size();
        return sum;
      });
    });
  }
};

// Products are formed in x's order, and for each of its entries down the column. V is the type of
// both values.
template <class Semiring, bool reads_matrix, class P, class I, class V>
void fill_table(const hash_table& table, const selected_columns& columns) {
  using T = typename Semiring::result;
  constexpr bool reads_vector = !std::is_same_v<T, core::graph::bl>;  // truth needs no values
  const I *const selected = columns.x.indices.as<I>(), *const rows = columns.form.indices.as<I>();
  const V *const factors = columns.x.values.as<V>(), *const values = columns.form.values.as<V>();
  for (std::int64_t k = 0; k < columns.x.entries; ++k) {
    const range entries = columns.entries_of<P, I>(selected[k]);
    T factor = 1;
    if constexpr (reads_vector) factor = core::graph::convert<T>(factors[k]);
    for (std::int64_t entry = entries.begin; entry < entries.end; ++entry) {
      const std::int64_t row = rows[entry], slot = table.slot_of(row);
      std::int64_t& key = table.key_at(slot);
      const hash_table::state state = hash_table::state_of(key);
      if (state == hash_table::valued ? Semiring::keeps_first
                                      : columns.admits_others == (state == hash_table::marked)) {
        continue;
      }
      T product = factor;
      if constexpr (reads_matrix) {
        product = Semiring::multiply(core::graph::convert<T>(values[entry]), factor);
      }
      T& value = table.values<T>()[slot];
      value = state == hash_table::valued ? Semiring::add(value, product) : product;
      key = hash_table::key(row, hash_table::valued);
    }
  }
}

template <class Semiring, bool may_read_matrix>
void fill_table(const hash_table& table, const selected_columns& columns) {
  with_index_type(columns.form.pointers.type(), [&]<class P>() {
    with_index_type(columns.form.indices.type(), [&]<class I>() {
      if constexpr (std::is_same_v<typename Semiring::result, core::graph::bl>) {
        return fill_table<Semiring, false, P, I, core::graph::bl>(table, columns);
      }
      with_value_type(columns.x.values.type(), [&]<class V>() {
        if (may_read_matrix && columns.reads_matrix) {
          fill_table<Semiring, may_read_matrix, P, I, V>(table, columns);
        } else {
          fill_table<Semiring, false, P, I, V>(table, columns);
        }
      });
    });
  });
}

}  // namespace ozr::graph
