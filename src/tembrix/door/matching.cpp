// An entry costs minus the exponent of its size, and the cheapest matching is found row by row, along shortest
// augmenting paths. Each row and column has a price, such that no entry costs less than the prices of its row and
// column together, and a matched one just that. Two to the power of the prices is the scaling.
#include "src/tembrix/door/matching.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <span>

#include "common/tembrix/builds.h"
#include "src/tembrix/door/exponents.h"

namespace ozr::tembrix::door {
namespace {

constexpr int64_t unreachable = int64_t{1} << 60;
constexpr int unmatched = -1;

template <class Int>
class cheapest_matching {
 public:
  cheapest_matching(const sizes_by_rows<Int>& matrix, int most_exponent)
      : row_of(needed<Int>(matrix.n, unmatched)),
        column_of(needed<Int>(matrix.n, unmatched)),
        prices(needed<int64_t>(2 * matrix.n)),
        matrix_(matrix) {
    price_by_largest_entries();
    match_free_of_charge();
    augment_free_of_charge();
    for (Int row = 0; row < n_; ++row)
      if (column_of[row] == unmatched) augment(row);
    if (centre_prices() <= most_exponent) return;
    price_by_largest_entries();
    centre_prices();
    for (int64_t& price : prices) price = std::clamp<int64_t>(price, -most_exponent, most_exponent);
  }

  workspace<Int> row_of, column_of;
  workspace<int64_t> prices;  // of the columns, then of the rows

 private:
  int64_t& column_price(int64_t column) const { return prices[column]; }
  int64_t& row_price(int64_t row) const { return prices[n_ + row]; }
  // Whether an entry costs no more than the prices. These must be the first ones, beside which the exponent of 0 costs
  // more than any number's.
  bool is_free(Int row, int64_t entry) const {
    return -matrix_.exponents[entry] <= row_price(row) + column_price(matrix_.col_index[entry]);
  }

  void price_by_largest_entries() {
    std::fill_n(prices.data(), n_, unreachable);
    for (Int row = 0; row < n_; ++row) {
      const int64_t begin = matrix_.row_start[row], end = matrix_.row_start[row + 1];
      std::int16_t largest = no_exponent;
      for (int64_t k = begin; k < end; ++k) largest = std::max(largest, matrix_.exponents[k]);
      fail_unless(largest != no_exponent, OZR_TEMBRIX_SINGULAR);
      row_price(row) = -largest;
      for (int64_t k = begin; k < end; ++k) {
        if (matrix_.exponents[k] == no_exponent) continue;
        int64_t& price = column_price(matrix_.col_index[k]);
        price = std::min<int64_t>(price, largest - matrix_.exponents[k]);
      }
    }
    fail_unless(std::ranges::max(prices) < unreachable, OZR_TEMBRIX_SINGULAR);
  }

  // The diagonal has the first choice: it keeps a symmetric pattern so.
  void match_free_of_charge() {
    for (const bool diagonal_only : {true, false}) {
      for (Int row = 0; row < n_; ++row) {
        for (int64_t k = matrix_.row_start[row];
             column_of[row] == unmatched && k < matrix_.row_start[row + 1]; ++k) {
          const Int column = matrix_.col_index[k];
          if (diagonal_only && column != row) continue;
          if (row_of[column] == unmatched && is_free(row, k)) row_of[column_of[row] = column] = row;
        }
      }
    }
  }

  // Follows paths of entries that cost nothing extra, depth first. An entry that led nowhere isn't tried again.
  void augment_free_of_charge() {
    const workspace<int64_t> next = needed<int64_t>(n_), next_exit = needed<int64_t>(n_);
    std::copy_n(matrix_.row_start, n_, next.data());
    std::copy_n(matrix_.row_start, n_, next_exit.data());
    const workspace<bool> seen = needed<bool>(n_, false);
    const auto find = [&](Int row, int64_t& k, const auto& wanted) {
      for (; k < matrix_.row_start[row + 1]; ++k) {
        const Int column = matrix_.col_index[k];
        if (wanted(column) && is_free(row, k)) return column;
      }
      return Int{unmatched};
    };
    for (Int start = 0; start < n_; ++start) {
      for (Int row = start; column_of[start] == unmatched;) {
        const Int exit = find(row, next_exit[row], [&](Int column) { return row_of[column] == unmatched; });
        if (exit != unmatched) {
          came_from_[exit] = row;
          match_along_path(exit);
          break;
        }
        const Int column = find(row, next[row], [&](Int column) { return !seen[column]; });
        if (column != unmatched) {
          seen[column] = true;
          came_from_[column] = row;
          row = row_of[column];
        } else if (row != start) {
          row = came_from_[column_of[row]];
        } else {
          break;
        }
      }
    }
  }

  // Dijkstra's search from a row without a column to the nearest column without a row. A path goes from a row
  // to any of its columns, and on from there to that column's row.
  void augment(Int start) {
    int64_t shortest = unreachable, so_far = 0, waiting = 0;
    Int last = unmatched, reached = 0, passed = 0, nearest = 0;
    const auto leave = [&](Int row) {
      const int64_t left = so_far - row_price(row);
      for (int64_t k = matrix_.row_start[row]; k < matrix_.row_start[row + 1]; ++k) {
        const Int column = matrix_.col_index[k];
        const int64_t spent = left - matrix_.exponents[k];
        if (spent >= spent_[column]) continue;
        const int64_t distance = spent - column_price(column);
        if (distance >= shortest || matrix_.exponents[k] == no_exponent) continue;
        if (std::exchange(spent_[column], spent) == unreachable) reached_[reached++] = column;
        came_from_[column] = row;
        if (row_of[column] == unmatched) {
          shortest = distance;
          last = column;
        } else if (distance == so_far) {
          nearest_[nearest++] = column;
        } else {
          heap_[waiting++] = {distance, column};
          std::push_heap(heap_.data(), &heap_[waiting], std::greater());
        }
      }
    };
    leave(start);
    while (so_far < shortest) {
      if (passed < nearest) {
        leave(row_of[nearest_[passed++]]);
      } else if (waiting > 0) {
        const stop next = heap_[0];
        std::pop_heap(heap_.data(), &heap_[waiting--], std::greater());
        if (next.distance > spent_[next.column] - column_price(next.column)) continue;
        so_far = next.distance;
        nearest_[nearest++] = next.column;
      } else {
        break;
      }
    }
    fail_unless(last != unmatched, OZR_TEMBRIX_SINGULAR);

    // The new prices take all surcharges off the path.
    row_price(start) += shortest;
    for (const Int column : std::span(reached_.data(), reached)) {
      const int64_t ahead = shortest - (std::exchange(spent_[column], unreachable) - column_price(column));
      if (ahead <= 0) continue;
      column_price(column) -= ahead;
      row_price(row_of[column]) += ahead;
    }
    match_along_path(last);
  }

  // Back to the row without a column, each row gets the column to which the path went on from it.
  void match_along_path(Int column) {
    while (column != unmatched) {
      const Int row = row_of[column] = came_from_[column];
      std::swap(column, column_of[row]);
    }
  }

  // What the rows gain the columns may lose. Answers the largest price, without its sign, that remains.
  int64_t centre_prices() {
    const auto columns = std::ranges::minmax(std::span(prices.data(), n_));
    const auto rows = std::ranges::minmax(std::span(&prices[n_], n_));
    const int64_t above = std::max(rows.max, -columns.min), below = std::max(-rows.min, columns.max);
    const int64_t shift = (below - above) / 2;
    for (int64_t i = 0; i < n_; ++i) row_price(i) += shift, column_price(i) -= shift;
    return std::max(above + shift, below - shift);
  }

  struct stop {
    int64_t distance;
    Int column;

    bool operator>(const stop& other) const { return distance > other.distance; }
  };

  const sizes_by_rows<Int> matrix_;
  const int64_t n_ = matrix_.n;
  // Of each column its distance in a search and its price together: what a path to it may cost up to there.
  workspace<int64_t> spent_ = needed<int64_t>(n_, unreachable);
  workspace<Int> came_from_ = needed<Int>(n_), reached_ = needed<Int>(n_);
  workspace<Int> nearest_ = needed<Int>(n_);                    // by rising distance; each column once
  workspace<stop> heap_ = needed<stop>(matrix_.row_start[n_]);  // a search passes no entry twice
};

// The exponents of the scaled diagonal.
template <class Int>
workspace<int64_t> scaled_diagonal(const sizes_by_rows<Int>& matrix, const int64_t* prices) {
  workspace<int64_t> diagonal = needed<int64_t>(matrix.n, no_exponent);
  for (int64_t i = 0; i < matrix.n; ++i)
    for (int64_t k = matrix.row_start[i]; k < matrix.row_start[i + 1]; ++k)
      if (matrix.col_index[k] == i) diagonal[i] = matrix.exponents[k] + 2 * prices[i];
  return diagonal;
}

// Cuts each cycle of the matching into pairs of neighbours. An odd one leaves out its largest diagonal entry.
template <class Int>
workspace<Int> pairs_of_cycles(const workspace<Int>& next, const workspace<int64_t>& diagonal) {
  // Below this a scaled diagonal entry is no pivot by itself.
  constexpr int64_t least_exponent = -6;
  workspace<Int> partner = needed<Int>(next.size(), unmatched);
  const workspace<bool> seen = needed<bool>(next.size(), false);
  for (Int first = 0; first < next.size(); ++first) {
    Int length = 0, strongest = first;
    for (Int i = first; !std::exchange(seen[i], true); i = next[i], ++length)
      if (diagonal[i] > diagonal[strongest]) strongest = i;
    for (Int i = length % 2 ? next[strongest] : first; length > 1; i = next[next[i]], length -= 2)
      if (std::min(diagonal[i], diagonal[next[i]]) <= least_exponent) partner[partner[i] = next[i]] = i;
  }
  return partner;
}

workspace<double> factors_of(const workspace<int64_t>& exponents) {
  workspace<double> factors = needed<double>(exponents.size());
  std::ranges::transform(exponents, factors.begin(),
                         [](int64_t exponent) { return std::bit_cast<double>((exponent + 1023) << 52); });
  return factors;
}

}  // namespace

template <class Int>
pivot_aids<Int> match_rows(const sizes_by_rows<Int>& matrix, int most_exponent) {
  cheapest_matching<Int> matching(matrix, most_exponent);
  return {std::move(matching.row_of), {}, factors_of(matching.prices)};
}

template <class Int>
pivot_aids<Int> match_pairs(const sizes_by_rows<Int>& matrix, int most_exponent) {
  cheapest_matching<Int> matching(matrix, most_exponent);
  const workspace<int64_t>& prices = matching.prices;
  // Half numbers go up, so that no matched entry gets below 1/2.
  for (int64_t i = 0; i < matrix.n; ++i)
    prices[i] = prices[matrix.n + i] = (prices[i] + prices[matrix.n + i] + 1) >> 1;
  return {
      {}, pairs_of_cycles(matching.column_of, scaled_diagonal(matrix, prices.data())), factors_of(prices)};
}

#define OZR_INSTANTIATE(mark, Int)                                     \
  template pivot_aids<Int> match_rows(const sizes_by_rows<Int>&, int); \
  template pivot_aids<Int> match_pairs(const sizes_by_rows<Int>&, int);
OZR_FOR_TEMBRIX_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix::door
