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
#define OZR_FORMAT(p, w, format)                                          \
  static constexpr auto format##mv = ozr_spblas_##w##ozr_##p##format##mv; \
  static constexpr auto format##mm = ozr_spblas_##w##ozr_##p##format##mm; \
  static constexpr auto format##sv = ozr_spblas_##w##ozr_##p##format##sv; \
  static constexpr auto format##sm = ozr_spblas_##w##ozr_##p##format##sm;
#define OZR_ROUTINES(p, T, w, I)                \
  template <>                                   \
  struct routines<T, I> {                       \
    OZR_FORMAT(p, w, csr) OZR_FORMAT(p, w, csc) \
  };
OZR_FOR_ALL_WIDTHS(OZR_ROUTINES)
#undef OZR_ROUTINES
#undef OZR_FORMAT

// What holds for most formats. Types are those that products tell apart; conjugated ones are those that an
// operation "C" conjugates, in products and in solves.
struct common_rules {
  static constexpr std::string_view types = "GSHTAD", conjugated = types, solve_conjugated = types;
  static constexpr bool has_base = true;  // and with it rows or columns for dense operands

  std::tuple<> block() const { return {}; }
};

// Rows or columns one after the other. The first may start anywhere.
template <class T, class I>
struct compressed : common_rules {
  std::vector<T> values;
  std::vector<I> indices, start;

  compressed(const entries<T>& from, std::int64_t lines, bool by_rows, I base) : start{base + 2} {
    for (std::int64_t line = 0; line < lines; ++line) {
      for (const auto& [i, j, value] : from) {
        if ((by_rows ? i : j) != line) continue;
        values.push_back(value);
        indices.push_back((by_rows ? j : i) + base);
      }
      start.push_back(start[0] + values.size());
    }
  }
  auto arrays() const { return std::tuple(values.data(), indices.data(), start.data(), start.data() + 1); }
};

template <class T, class I>
struct csr : compressed<T, I> {
  static constexpr auto mv = routines<T, I>::csrmv, mm = routines<T, I>::csrmm;
  static constexpr auto sv = routines<T, I>::csrsv, sm = routines<T, I>::csrsm;
  csr(const entries<T>& from, std::int64_t m, std::int64_t, char base)
      : compressed<T, I>(from, m, true, base == 'F') {}
};

template <class T, class I>
struct csc : compressed<T, I> {
  static constexpr auto mv = routines<T, I>::cscmv, mm = routines<T, I>::cscmm;
  static constexpr auto sv = routines<T, I>::cscsv, sm = routines<T, I>::cscsm;
  csc(const entries<T>& from, std::int64_t, std::int64_t k, char base)
      : compressed<T, I>(from, k, false, base == 'F') {}
};

// Calls a routine with the sizes, the scalar, the descriptor and the storage in between, and what follows
// them.
template <class Routine, class Storage, class... Sizes, class T, class... Operands>
void apply(Routine routine, const Storage& a, std::tuple<char, Sizes...> sizes, T alpha, const letters& how,
           Operands... operands) {
  const char descr[] = {how.type, how.triangle, how.diagonal, how.base};
  std::apply(
      [&](auto... all) { call(routine, all...); },
      std::tuple_cat(sizes, a.block(), std::tuple(alpha, &descr[0]), a.arrays(), std::tuple(operands...)));
}

}  // namespace ozr::test
