// Makes full rows of a matrix that the ranks hold by one triangle, and brings them to where the factorisation
// needs them. A `Word` is whatever an entry carries: its column, or its value.
//
// Nothing here allocates once the ranks have begun to exchange. They send in the order of their ranks, and
// both sides know every length, so a list that is empty doesn't travel.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <numeric>
#include <type_traits>

#include "src/tembrix/record/ranks.h"
#include "src/tembrix/record/rows.h"

namespace ozr::tembrix {

constexpr int counts_tag = 78, lists_tag = 79;

// Calls place(position in the transposed pattern, position in the input, row) for this rank's entries, and
// leaves in `placed` how many each column has. Columns outside the matrix are left out.
template <class Int, class Place>
void sort_by_columns(const record_rows<Int>& rows, const Int* column_start, Int* placed, const Place& place) {
  std::fill_n(placed, rows.n, 0);
  for (std::int64_t line = 0; line < rows.own.size(); ++line) {
    for (std::int64_t p = rows.input.begin(line); p < rows.input.end(line); ++p) {
      const std::int64_t column = rows.input.column(p);
      if (rows.has_column(column)) place(column_start[column] + placed[column]++, p, rows.own.begin + line);
    }
  }
}

// Appends to each own row, at to[next[line]++], the words that all ranks hold in the column of its number,
// but for the diagonal: in ascending order of their rows. `by_column` is ordered like the transposed pattern;
// `incoming` has room for what one other rank sends.
template <class Word, class Int>
void append_mirrored(const record_ranks<Int>& ranks, const record_rows<Int>& rows, const Word* by_column,
                     Word* incoming, Word* to, Int* next) {
  const pds_factor_record<Int>& record = ranks.record;
  const Int* const column_start = record.transposed_row_starts;
  const std::int64_t lines = rows.own.size();
  for (int from = 0; from < ranks.size(); ++from) {
    if (from != ranks.rank()) {
      const Int* const counts = record.process_work + from * lines;
      const std::int64_t total = std::accumulate(counts, counts + lines, std::int64_t{0});
      if (total == 0) continue;
      ranks.receive(incoming, total, from, lists_tag);
      for (std::int64_t line = 0, taken = 0; line < lines; taken += counts[line++]) {
        std::copy_n(incoming + taken, counts[line], to + next[line]);
        next[line] += counts[line];
      }
      continue;
    }
    for (int other = 0; other < ranks.size(); ++other) {
      if (other == from) continue;
      const range theirs = rows.rows_of_rank(other);
      const std::int64_t first = column_start[theirs.begin], count = column_start[theirs.end] - first;
      if (count > 0) ranks.send(by_column + first, count, other, lists_tag);
    }
    for (std::int64_t line = 0, row = rows.own.begin; line < lines; ++line, ++row) {
      for (std::int64_t p = column_start[row]; p < column_start[row + 1]; ++p) {
        if (record.transposed_rows[p] != row) to[next[line]++] = by_column[p];
      }
    }
  }
}

// Writes this rank's rows with both triangles to `full`, from the `words` of its upper triangle. `next` is
// work space for its rows. A row without a diagonal gets one: its own column, or the value 0.
template <class Word, class Int>
void complete_rows(const record_ranks<Int>& ranks, const record_rows<Int>& rows, const Word* words,
                   const Word* by_column, Word* incoming, Word* full, Int* next) {
  for (std::int64_t line = 0; line < rows.own.size(); ++line)
    next[line] = rows.full_start(rows.own.begin + line);
  append_mirrored(ranks, rows, by_column, incoming, full, next);
  for (std::int64_t line = 0, row = rows.own.begin; line < rows.own.size(); ++line, ++row) {
    Word* to = full + next[line];
    Word& diagonal = *to++ = Word(std::is_integral_v<Word> ? row : 0);
    for (std::int64_t p = rows.input.begin(line); p < rows.input.end(line); ++p) {
      const std::int64_t column = rows.input.column(p);
      if (rows.has_column(column)) (column == row ? diagonal : *to++) = words[p];
    }
  }
}

// The positions in the factor's order whose rows a rank needs: those of its own supernodes, then the top
// ones. A single process needs them all.
template <class Int>
class needed_rows {
 public:
  needed_rows(const record_ranks<Int>& ranks, const record_rows<Int>& rows, int rank) : rows_(rows) {
    if (ranks.size() == 1) {
      pieces_ = {range{0, rows.n}, range{}};
      return;
    }
    const pds_factor_record<Int>& record = ranks.record;
    const auto position = [&](std::int64_t supernode) -> std::int64_t {
      const std::int64_t column = record.supernode_first_column[supernode] - 1;
      return rows.point_start ? rows.point_start[column] - 1 : column;
    };
    const auto positions = [&](const Int* pair) {
      return pair[1] < pair[0] ? range{} : range{position(pair[0]), position(pair[1] + 1)};
    };
    pieces_ = {positions(record.rank_value_sn_range + 2 * rank * record.group_pair_count),
               positions(record.level_ranges + 2 * record.level_pair_count)};
    owner_ = rows.owner;
  }

  // Calls visit(row, its holder, its place when all these rows stand one behind the other).
  template <class Visit>
  void for_each(const Visit& visit) const {
    std::int64_t place = 0;
    for (const range positions : pieces_) {
      for (std::int64_t k = positions.begin; k < positions.end; ++k) {
        visit(rows_.perm[k], owner_ ? static_cast<int>(owner_[k]) : 0, place);
        place += rows_.full_length(rows_.perm[k]);
      }
    }
  }
  // The entries of those rows whose holder passes the test.
  template <class Test>
  std::int64_t entries(const Test& counts) const {
    std::int64_t total = 0;
    for_each(
        [&](Int row, int holder, std::int64_t) { total += counts(holder) ? rows_.full_length(row) : 0; });
    return total;
  }
  std::int64_t entries() const {
    return entries([](int) { return true; });
  }
  std::int64_t entries_from(int rank) const {
    return entries([rank](int holder) { return holder == rank; });
  }

 private:
  const record_rows<Int>& rows_;
  std::array<range, 2> pieces_;
  const Int* owner_ = nullptr;
};

// Writes the rows that this rank needs to `to`, one behind the other, from the `full` rows of all ranks.
template <class Word, class Int>
std::int32_t distribute_full_rows(const record_ranks<Int>& ranks, const record_rows<Int>& rows,
                                  const Word* full, Word* to) {
  const int self = ranks.rank();
  const needed_rows<Int> own(ranks, rows, self);
  own.for_each([&](Int row, int holder, std::int64_t place) {
    if (holder == self) std::copy_n(full + rows.full_start(row), rows.full_length(row), to + place);
  });
  if (ranks.size() == 1) return 0;

  std::int64_t longest = 0;
  for (int other = 0; other < ranks.size(); ++other) {
    if (other == self) continue;
    longest =
        std::max({longest, own.entries_from(other), needed_rows<Int>(ranks, rows, other).entries_from(self)});
  }
  const record_array<Word> message = ranks.template array<Word>(longest);
  if (!message) return step_status::no_memory;

  const auto send_to = [&](int other) {
    Word* end = message.data();
    needed_rows<Int>(ranks, rows, other).for_each([&](Int row, int holder, std::int64_t) {
      if (holder == self) end = std::copy_n(full + rows.full_start(row), rows.full_length(row), end);
    });
    if (end != message.data()) ranks.send(message.data(), end - message.data(), other, lists_tag);
  };
  const auto receive_from = [&](int other) {
    if (const std::int64_t count = own.entries_from(other))
      ranks.receive(message.data(), count, other, lists_tag);
    const Word* next = message.data();
    own.for_each([&](Int row, int holder, std::int64_t place) {
      if (holder != other) return;
      std::copy_n(next, rows.full_length(row), to + place);
      next += rows.full_length(row);
    });
  };
  for (int other = 0; other < self; ++other) receive_from(other);
  for (int other = 0; other < ranks.size(); ++other) {
    if (other != self) send_to(other);
  }
  for (int other = self + 1; other < ranks.size(); ++other) receive_from(other);
  return 0;
}

}  // namespace ozr::tembrix
