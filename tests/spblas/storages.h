// Sparse storages, filled from entries, and one way to call the routines of each.
#pragma once

#include <string_view>
#include <tuple>

#include "tests/spblas/model.h"
#include "tests/support/call.h"

namespace ozr::test {

// The exported routines of an element type and integer.
template <class T, class I>
struct routines;
// Members are named without prefixes, so that storages can pick them by format. With p = d, an
// empty w and csr, csrmv is ozr_spblas_ozr_dcsrmv.
#define OZR_FORMAT(p, w, format)                                          \
  static constexpr auto format##mv = ozr_spblas_##w##ozr_##p##format##mv; \
  static constexpr auto format##mm = ozr_spblas_##w##ozr_##p##format##mm; \
  static constexpr auto format##sv = ozr_spblas_##w##ozr_##p##format##sv; \
  static constexpr auto format##sm = ozr_spblas_##w##ozr_##p##format##sm;
// The name goes before the p of the routine but before the format of the member: cspblas_ with d
// and csr makes cspblas_csrgemv out of ozr_spblas_ozr_cspblas_dcsrgemv.
#define OZR_SIMPLE(p, w, name, format)                                                    \
  static constexpr auto name##format##gemv = ozr_spblas_##w##ozr_##name##p##format##gemv; \
  static constexpr auto name##format##symv = ozr_spblas_##w##ozr_##name##p##format##symv; \
  static constexpr auto name##format##trsv = ozr_spblas_##w##ozr_##name##p##format##trsv;
// The first use passes an empty name, which pastes to nothing and leaves members such as csrgemv.
#define OZR_BOTH_SIMPLE(p, w, format) OZR_SIMPLE(p, w, , format) OZR_SIMPLE(p, w, cspblas_, format)
// One specialization for each pair of element type and integer. Diagonals have simple routines
// under the plain name alone; csc and sky have none here.
#define OZR_ROUTINES(p, T, w, I)                                                                             \
  template <>                                                                                                \
  struct routines<T, I> {                                                                                    \
    OZR_FORMAT(p, w, csr)                                                                                    \
    OZR_FORMAT(p, w, csc)                                                                                    \
    OZR_FORMAT(p, w, coo)                                                                                    \
    OZR_FORMAT(p, w, dia)                                                                                    \
    OZR_FORMAT(p, w, sky)                                                                                    \
    OZR_FORMAT(p, w, bsr)                                                                                    \
    OZR_BOTH_SIMPLE(p, w, csr) OZR_BOTH_SIMPLE(p, w, coo) OZR_BOTH_SIMPLE(p, w, bsr) OZR_SIMPLE(p, w, , dia) \
  };
// The general template is only declared, so a pair that isn't listed here fails to compile.
OZR_FOR_ALL_WIDTHS(OZR_ROUTINES)
#undef OZR_ROUTINES
#undef OZR_BOTH_SIMPLE
#undef OZR_SIMPLE
#undef OZR_FORMAT

// What holds for most formats. Types are those that products tell apart; conjugated ones are those that an
// operation "C" conjugates, in products and in solves.
struct common_rules {
  // A storage that differs declares members of the same name, which hide these. Tests must
  // therefore ask the storage and not this base.
  static constexpr std::string_view types = "GSHTAD", conjugated = types, solve_conjugated = types;
  static constexpr bool has_base = true;  // and with it rows or columns for dense operands

  // What goes between the sizes and the scalar. An empty tuple disappears when apply() joins the
  // arguments.
  std::tuple<> block() const { return {}; }
  static constexpr std::int64_t size = 1;  // of a block
};

// Rows or columns one after the other. The first may start anywhere.
template <class T, class I>
struct compressed : common_rules {
  std::vector<T> values;
  std::vector<I> indices, start;

  // The first start is base + 2 although the values begin at the front of their array, so a
  // position counts only relative to start[0]. For base 1 and lines of 2 and 1 entries, start is
  // 3, 5, 6.
  compressed(const entries<T>& from, std::int64_t lines, bool by_rows, I base) : start{base + 2} {
    // One pass over the entries per line. Within a line they keep their given order, unsorted, and
    // duplicates stay apart, so it is for the routine to add them.
    for (std::int64_t line = 0; line < lines; ++line) {
      for (const auto& [i, j, value] : from) {
        if ((by_rows ? i : j) != line) continue;
        values.push_back(value);
        indices.push_back((by_rows ? j : i) + base);
      }
      start.push_back(start[0] + values.size());
    }
  }
  // Begins and ends are two views of one array of lines + 1 starts: the end of a line is the begin
  // of the next.
  auto arrays() const { return std::tuple(values.data(), indices.data(), start.data(), start.data() + 1); }
};

template <class T, class I>
struct csr : compressed<T, I> {
  static constexpr auto mv = routines<T, I>::csrmv, mm = routines<T, I>::csrmm;
  static constexpr auto sv = routines<T, I>::csrsv, sm = routines<T, I>::csrsm;
  static constexpr auto gemv = routines<T, I>::csrgemv, symv = routines<T, I>::csrsymv,
                        trsv = routines<T, I>::csrtrsv;
  static constexpr auto gemv0 = routines<T, I>::cspblas_csrgemv, symv0 = routines<T, I>::cspblas_csrsymv,
                        trsv0 = routines<T, I>::cspblas_csrtrsv;
  // The comparison gives the base as a number, 1 for 'F' and otherwise 0. Lines are the m rows, so
  // the number of columns isn't needed.
  csr(const entries<T>& from, std::int64_t m, std::int64_t, const letters& how)
      : compressed<T, I>(from, m, true, how.base == 'F') {}
  // The simple routines want one array of starts instead of begins and ends, and want it before
  // the indices.
  auto simple_arrays() const {
    return std::tuple(this->values.data(), this->start.data(), this->indices.data());
  }
};

template <class T, class I>
struct csc : compressed<T, I> {
  static constexpr auto mv = routines<T, I>::cscmv, mm = routines<T, I>::cscmm;
  static constexpr auto sv = routines<T, I>::cscsv, sm = routines<T, I>::cscsm;
  // Here the lines are the k columns, and the indices name rows.
  csc(const entries<T>& from, std::int64_t, std::int64_t k, const letters& how)
      : compressed<T, I>(from, k, false, how.base == 'F') {}
};

template <class T, class I>
struct coo : common_rules {
  static constexpr auto mv = routines<T, I>::coomv, mm = routines<T, I>::coomm;
  static constexpr auto sv = routines<T, I>::coosv, sm = routines<T, I>::coosm;
  static constexpr auto gemv = routines<T, I>::coogemv, symv = routines<T, I>::coosymv,
                        trsv = routines<T, I>::cootrsv;
  static constexpr auto gemv0 = routines<T, I>::cspblas_coogemv, symv0 = routines<T, I>::cspblas_coosymv,
                        trsv0 = routines<T, I>::cspblas_cootrsv;

  std::vector<T> values;
  std::vector<I> rows, columns;

  // Entries go in as they come, with their order and duplicates. The sizes play no part, as
  // nothing is padded or counted by row.
  coo(const entries<T>& from, std::int64_t, std::int64_t, const letters& how) {
    for (const auto& [i, j, value] : from) {
      values.push_back(value);
      rows.push_back(i + (how.base == 'F'));
      columns.push_back(j + (how.base == 'F'));
    }
  }
  // The number of entries goes along as a value of type I; call() passes its address.
  auto arrays() const { return std::tuple(values.data(), rows.data(), columns.data(), I(values.size())); }
  auto simple_arrays() const { return arrays(); }
};

// All diagonals, in an order of no meaning.
template <class T, class I>
struct dia : common_rules {
  static constexpr auto mv = routines<T, I>::diamv, mm = routines<T, I>::diamm;
  static constexpr auto sv = routines<T, I>::diasv, sm = routines<T, I>::diasm;
  static constexpr auto gemv = routines<T, I>::diagemv, symv = routines<T, I>::diasymv,
                        trsv = routines<T, I>::diatrsv;
  // There are no cspblas_ routines for diagonals, so both names lead to the same ones.
  static constexpr auto gemv0 = gemv, symv0 = symv, trsv0 = trsv;
  static constexpr bool has_base = false;

  I ld;
  std::vector<T> values;
  std::vector<I> distances;

  // Each diagonal is a column of ld places, indexed by row. ld is one more than m, so a routine
  // that took m for it would go astray. For 3 by 3 there are 5 diagonals of 4 places; at distance
  // 1, rows 0 and 1 are set to 0, while row 2, whose column would be 3, and the spare place stay
  // NaN.
  dia(const entries<T>& from, std::int64_t m, std::int64_t k, const letters&) : ld(m + 1) {
    for (I d = 1 - m; d < k; ++d) distances.push_back(d);
    // The seed is fixed, so the order is the same in every run with the same library.
    std::shuffle(distances.begin(), distances.end(), std::mt19937(1));
    values.assign(ld * distances.size(), not_a_number<T>());  // outside the matrix, too
    // Places inside the matrix need their 0 before entries are added, because a sum that starts
    // from NaN stays NaN.
    for (std::size_t d = 0; d < distances.size(); ++d) {
      for (I i = 0; i < m; ++i) {
        if (i + distances[d] >= 0 && i + distances[d] < k) values[i + d * ld] = 0;
      }
    }
    for (const auto& [i, j, value] : from) {
      // The search succeeds for any entry inside the matrix, as distances from 1 - m to k - 1 are
      // all present. Duplicates add up in one place.
      const auto d = std::find(distances.begin(), distances.end(), j - i) - distances.begin();
      values[i + d * ld] += value;
    }
  }
  auto arrays() const { return std::tuple(values.data(), ld, distances.data(), I(distances.size())); }
  auto simple_arrays() const { return arrays(); }
};

// Blocks of 3 by 3; absent ones stay so.
template <class T, class I>
struct bsr : common_rules {
  static constexpr auto mv = routines<T, I>::bsrmv, mm = routines<T, I>::bsrmm;
  static constexpr auto sv = routines<T, I>::bsrsv, sm = routines<T, I>::bsrsm;
  static constexpr auto gemv = routines<T, I>::bsrgemv, symv = routines<T, I>::bsrsymv,
                        trsv = routines<T, I>::bsrtrsv;
  static constexpr auto gemv0 = routines<T, I>::cspblas_bsrgemv, symv0 = routines<T, I>::cspblas_bsrsymv,
                        trsv0 = routines<T, I>::cspblas_bsrtrsv;
  // For the other types the operation "C" acts as a plain transpose in products, and in solves it
  // does so for all.
  static constexpr std::string_view conjugated = "GSH", solve_conjugated = "";
  static constexpr std::int64_t size = 3;

  std::vector<T> values;
  std::vector<I> columns, start;

  // m has to be a multiple of 3: rows after the last whole block would be left out.
  bsr(const entries<T>& from, std::int64_t m, std::int64_t, const letters& how) {
    const I first = how.base == 'F';
    start = {first + 2};
    for (std::int64_t row = 0; row < m / size; ++row) {
      // A block is looked up only among those of its own block row, since the same column may well
      // occur in earlier ones.
      const std::size_t row_begin = columns.size();
      for (const auto& [i, j, value] : from) {
        if (i / size != row) continue;
        const I column = j / size + first;
        const auto block = std::find(columns.begin() + row_begin, columns.end(), column) - columns.begin();
        // A new block starts as 9 zeros. Blocks stand in the order in which entries first name
        // them, not by column.
        if (block == std::ssize(columns)) {
          columns.push_back(column);
          values.resize(values.size() + size * size);
        }
        // The base decides the layout within a block, too: by columns for 'F', by rows for 'C'.
        // The entry (4, 2) is in block row 1 and block column 0 at row 1, column 2, so at 1 + 2 *
        // 3 = 7 or at 1 * 3 + 2 = 5.
        const std::int64_t in_row = i % size, in_column = j % size;
        values[block * size * size + (first ? in_row + in_column * size : in_row * size + in_column)] +=
            value;
      }
      start.push_back(start[0] + columns.size());
    }
  }
  std::tuple<I> block() const { return {size}; }
  auto arrays() const { return std::tuple(values.data(), columns.data(), start.data(), start.data() + 1); }
  auto simple_arrays() const { return std::tuple(values.data(), start.data(), columns.data()); }
};

// The triangle that the letters name, which alone can be stored.
template <class T, class I>
struct skyline : common_rules {
  static constexpr auto mv = routines<T, I>::skymv, mm = routines<T, I>::skymm;
  static constexpr auto sv = routines<T, I>::skysv, sm = routines<T, I>::skysm;
  // G is missing because one triangle can't hold a general matrix. The operation "C" conjugates
  // nothing here.
  static constexpr std::string_view types = "STAD", conjugated = "", solve_conjugated = "";
  static constexpr bool has_base = false;

  std::vector<T> values;
  std::vector<I> start;

  // A segment is a row of the lower triangle or a column of the upper one, stored without gaps
  // from its first entry to the diagonal. Row 4 with entries in columns 2 and 4 takes 3 values,
  // the middle one 0, and start grows by 3.
  skyline(const entries<T>& from, std::int64_t m, std::int64_t k, const letters& how)
      : start{how.base == 'F'} {
    const bool lower = how.triangle == 'L';
    for (std::int64_t segment = 0; segment < (lower ? m : k); ++segment) {
      std::int64_t first = segment;
      // The place of an entry along the segment, or -1 if it belongs to another.
      const auto place = [&](const entry<T>& e) {
        return (lower ? e.i : e.j) == segment ? lower ? e.j : e.i : -1;
      };
      for (const auto& e : from) {
        // Starting from the diagonal, first can only move away from it, so entries of the other
        // triangle don't matter here. The loop below drops them.
        if (place(e) >= 0) first = std::min(first, place(e));
      }
      std::vector<T> row(segment - first + 1);
      for (const auto& e : from) {
        if (place(e) >= 0 && place(e) <= segment) row[place(e) - first] += e.value;
      }
      // If the matrix is longer than wide, later segments still end at a diagonal place that
      // doesn't exist: with 5 rows and 3 columns, (3, 3) and (4, 4). NaN reveals whoever reads
      // them.
      if (segment >= std::min(m, k)) row.back() = not_a_number<T>();  // outside the matrix
      values.insert(values.end(), row.begin(), row.end());
      start.push_back(start[0] + values.size());
    }
  }
  auto arrays() const { return std::tuple(values.data(), start.data()); }
};

// A size of A as the routines count it.
template <class Storage, class I>
I blocks(I elements) {
  return elements / Storage::size;
}

// Calls a routine with the sizes, the scalar, the descriptor
// and the storage in between, and what follows them.
template <class Routine, class Storage, class... Sizes, class T, class... Operands>
void apply(Routine routine, const Storage& a, std::tuple<char, Sizes...> sizes, T alpha, const letters& how,
           Operands... operands) {
  // Just the four letters, with no 0 behind them.
  const char descr[] = {how.type, how.triangle, how.diagonal, how.base};
  const auto with_sizes = [&](auto... front) {
    std::apply([&](auto... arrays) { call(routine, front..., alpha, &descr[0], arrays..., operands...); },
               a.arrays());
  };
  // The order becomes operation, sizes, block size if there is one, alpha, letters, arrays,
  // operands. For bsr, sizes have to be in blocks already; see blocks().
  std::apply(with_sizes, std::tuple_cat(sizes, a.block()));
}

// Calls a routine that has its letters in front and no descriptor.
template <class Routine, class Storage, class... Front, class... Operands>
void apply_simple(Routine routine, const Storage& a, std::tuple<Front...> front, Operands... operands) {
  // Everything becomes one tuple first, as there is no scalar or descriptor to put in between. The
  // block size of bsr follows directly after the front.
  std::apply([&](auto... all) { call(routine, all...); },
             std::tuple_cat(front, a.block(), a.simple_arrays(), std::tuple(operands...)));
}

}  // namespace ozr::test
