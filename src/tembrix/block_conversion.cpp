// Converts a square matrix in compressed rows to variable blocks. Rows join where they are alike in A +
// A'; the blocks in which A has an entry are stored dense, by columns, in the order of block rows and
// block columns.
//
// Runs on the calling thread and never writes the matrix. After a failure the outputs are as they were,
// though arrays that the caller lent may have been written.
#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "common/tembrix/builds.h"
#include "common/tembrix/record_memory.h"
#include "common/workspace.h"
#include "ozr/types.h"
#include "src/runtime/transposition.h"
#include "src/tembrix/row_blocks.h"

namespace ozr::tembrix {
namespace {

// An array of the result: the caller's where he lends one, else a new one that becomes his.
template <class T>
class output_array {
 public:
  output_array(T*& slot, std::int64_t count)
      : slot_(slot), made_(slot ? workspace<T>() : workspace<T>(count, record_alignment)) {}
  explicit operator bool() const { return data() != nullptr; }
  T* data() const { return slot_ ? slot_ : made_.data(); }
  T& operator[](std::int64_t i) const { return data()[i]; }
  void hand_over() {
    if (made_) slot_ = made_.release_to_owner();
  }

 private:
  T*& slot_;
  workspace<T> made_;
};

// Numbers the block of each row. Answers the blocks, or -1 without memory. A row joins the one before it when
// their lengths, and what that one has alone, stay within `slack` of that one's length.
template <class Int>
std::int64_t find_blocks(const sparse::row_view<Int>& a, double slack, Int* row_to_block) {
  const std::int64_t n = a.lines;
  const transposition<Int, sparse::row_view<Int>> turn(a, a.total(), 1);
  const workspace<Int> column_start(n + 1), row_index(a.total()), row_start(n + 1);
  if (!turn || !column_start || !row_index || !row_start || !turn.count_entries()) return -1;
  turn.assign(column_start.data());
  turn.move_entries(false,
                    [&](std::int64_t, std::int64_t to, std::int64_t row) { row_index[to] = row + a.base; });
  const sparse::row_view<Int> transposed(n, n, a.base, column_start.data(), row_index.data());

  const auto both = [&](std::int64_t row, const auto& visit) {
    sparse::merge_rows(
        a, transposed, row, [&](std::int64_t p) { visit(a.column(p)); },
        [&](std::int64_t p) { visit(transposed.column(p)); }, [](std::int64_t) {});
  };
  const std::int64_t entries = count_lists(n, both, row_start.data());
  const workspace<Int> col_index(fits<Int>(entries) ? entries : -1);
  if (!col_index) return -1;
  fill_lists({0, n}, both, col_index.data());
  const sparse::row_view<Int> symmetric(n, n, 0, row_start.data(), col_index.data());

  const auto joins = [&](std::int64_t row) {
    const double above = symmetric.length(row - 1), own = symmetric.length(row);
    return above > 0 && own > 0 && std::abs(own - above) / above <= slack &&
           (above - common_columns(symmetric, row - 1, row)) / above <= slack;
  };
  return group_rows(n, joins, row_to_block);
}

// All contents count from 1.
template <class R, class Int>
struct block_matrix {
  Int& blocks;
  R*& values;
  Int *&row_start, *&col_index, *&partition;
  Int &largest_block, &entries;
};

// An entry is `components` reals. Answers the values, or null.
template <class R, class Int>
R* convert_to_blocks(const sparse::row_view<Int>& a, const R* a_values, std::int64_t components, Int percent,
                     const block_matrix<R, Int>& result) {
  const std::int64_t n = a.lines;
  const workspace<Int> row_to_block(n);
  const std::int64_t blocks = row_to_block ? find_blocks(a, 1 - R(percent) / 100, row_to_block.data()) : -1;
  if (blocks < 0) return nullptr;

  output_array<Int> partition(result.partition, blocks + 1), row_start(result.row_start, blocks + 1);
  const workspace<Int> mark(blocks);
  const workspace<std::int64_t> block_offset(blocks);
  if (!partition || !row_start || !mark || !block_offset) return nullptr;
  find_block_starts(n, row_to_block.data(), partition.data());
  const block_pattern<Int> pattern{a, blocks, partition.data(), row_to_block.data(), true, mark.data()};
  output_array<Int> col_index(result.col_index, pattern.count(row_start.data()));
  if (!col_index) return nullptr;
  pattern.fill({0, blocks}, row_start.data(), col_index.data());

  const auto size = [&](std::int64_t block) -> std::int64_t {
    return partition[block + 1] - partition[block];
  };
  // Notes where the blocks of a block row go when the first goes to `next`, and answers the end of the last.
  const auto lay_out = [&](std::int64_t block, std::int64_t next) {
    for (std::int64_t p = row_start[block]; p < row_start[block + 1]; ++p) {
      block_offset[col_index[p]] = next;
      next += size(block) * size(col_index[p]);
    }
    return next;
  };
  std::int64_t entries = 0, largest = 1;
  for (std::int64_t block = 0; block < blocks; ++block) {
    entries = lay_out(block, entries);
    largest = std::max(largest, size(block));
  }
  if (!fits<Int>(entries)) return nullptr;
  output_array<R> values(result.values, entries * components);
  if (!values) return nullptr;

  std::fill_n(values.data(), entries * components, R{0});
  for (std::int64_t block = 0, next = 0; block < blocks; ++block) {
    next = lay_out(block, next);
    for (std::int64_t i = 0, row = partition[block]; i < size(block); ++i, ++row) {
      for (std::int64_t p = a.begin(row); p < a.end(row); ++p) {
        const std::int64_t other = row_to_block[a.column(p)], j = a.column(p) - partition[other];
        std::copy_n(a_values + p * components, components,
                    values.data() + (block_offset[other] + j * size(block) + i) * components);
      }
    }
  }

  const auto from_one = [](output_array<Int>& array, std::int64_t count) {
    std::for_each_n(array.data(), count, [](Int& number) { ++number; });
    array.hand_over();
  };
  from_one(col_index, row_start[blocks]);
  from_one(row_start, blocks + 1);
  from_one(partition, blocks + 1);
  values.hand_over();
  result.blocks = blocks;
  result.largest_block = largest;
  result.entries = entries;
  return result.values;
}

}  // namespace

#define OZR_EXPORT(b, Int, R)                                                                            \
  extern "C" OZR_API R* ozr_pds_##b##convert_to_vbsr(                                                    \
      const Int* n, const R* a, const Int* ia, const Int* ja, Int* blocks, R** values, Int** row_start,  \
      Int** col_index, Int** partition, Int* largest_block, Int percent, Int* entries, Int components) { \
    return convert_to_blocks<R, Int>(                                                                    \
        {*n, *n, 1, ia, ja}, a, components, percent,                                                     \
        {*blocks, *values, *row_start, *col_index, *partition, *largest_block, *entries});               \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
