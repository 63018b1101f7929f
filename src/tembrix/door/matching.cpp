// An entry costs minus the logarithm of its modulus, and the cheapest matching is found row by row, along
// shortest augmenting paths. Each row and column has a price, such that no entry costs less than the prices
// of its row and column together, and a matched one just that. Two to the power of the prices is the scaling.
#include "src/tembrix/door/matching.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <span>

#include "common/tembrix/builds.h"

namespace ozr::tembrix::door {
namespace {

constexpr double unreachable = std::numeric_limits<double>::infinity();
constexpr int unmatched = -1;

template <class Int>
class cheapest_matching {
 public:
  cheapest_matching(const moduli_by_rows<Int>& matrix, int most_exponent)
      : row_of(needed<Int>(matrix.n, unmatched)),
        column_of(needed<Int>(matrix.n, unmatched)),
        prices(needed<double>(2 * matrix.n)),
        matrix_(matrix) {
    std::transform(matrix.moduli, matrix.moduli + cost_.size(), cost_.data(),
                   [](double modulus) { return std::isfinite(modulus) ? -std::log2(modulus) : 0; });
    price_by_largest_entries();
    match_free_of_charge();
    exchange_free_of_charge();
    for (Int row = 0; row < n_; ++row)
      if (column_of[row] == unmatched) augment(row);
    if (centre_prices() <= most_exponent) return;
    price_by_largest_entries();
    centre_prices();
    for (double& price : prices) price = std::clamp<double>(price, -most_exponent, most_exponent);
  }

  workspace<Int> row_of, column_of;
  workspace<double> prices;  // of the columns, then of the rows

 private:
  double& column_price(int64_t column) const { return prices[column]; }
  double& row_price(int64_t row) const { return prices[n_ + row]; }

  // Calls visit(column, what the entry costs above the prices).
  template <class Visit>
  void for_each_surcharge(Int row, const Visit& visit) const {
    const double own = row_price(row);
    for (int64_t k = matrix_.row_start[row]; k < matrix_.row_start[row + 1]; ++k)
      visit(matrix_.col_index[k], cost_[k] - own - column_price(matrix_.col_index[k]));
  }

  void price_by_largest_entries() {
    std::fill_n(prices.data(), n_, unreachable);
    for (Int row = 0; row < n_; ++row) {
      const int64_t begin = matrix_.row_start[row], end = matrix_.row_start[row + 1];
      row_price(row) = begin < end ? *std::min_element(&cost_[begin], &cost_[end]) : unreachable;
      fail_unless(row_price(row) < unreachable, OZR_TEMBRIX_SINGULAR);
      for (int64_t k = begin; k < end; ++k) {
        double& price = column_price(matrix_.col_index[k]);
        price = std::min(price, cost_[k] - row_price(row));
      }
    }
    fail_unless(std::ranges::max(prices) < unreachable, OZR_TEMBRIX_SINGULAR);
  }

  // The diagonal has the first choice: it keeps a symmetric pattern so.
  void match_free_of_charge() {
    for (const bool diagonal_only : {true, false}) {
      for (Int row = 0; row < n_; ++row) {
        if (column_of[row] != unmatched) continue;
        for_each_surcharge(row, [&](Int column, double surcharge) {
          if (surcharge > 0 || (diagonal_only && column != row)) return;
          if (column_of[row] == unmatched && row_of[column] == unmatched) match(row, column);
        });
      }
    }
  }

  // An entry that costs nothing extra may belong to a column whose row can have another such column.
  void exchange_free_of_charge() {
    const workspace<int64_t> next = needed<int64_t>(n_);
    std::copy_n(matrix_.row_start, n_, next.data());
    const auto is_free = [&](Int row, int64_t entry) {
      return cost_[entry] - row_price(row) - column_price(matrix_.col_index[entry]) <= 0;
    };
    const auto finds_another = [&](Int row) {
      for (int64_t& k = next[row]; k < matrix_.row_start[row + 1]; ++k) {
        const Int column = matrix_.col_index[k];
        if (row_of[column] == unmatched && is_free(row, k)) return match(row, column), true;
      }
      return false;
    };
    for (Int row = 0; row < n_; ++row) {
      for (int64_t k = matrix_.row_start[row]; column_of[row] == unmatched && k < matrix_.row_start[row + 1];
           ++k) {
        const Int column = matrix_.col_index[k];
        if (is_free(row, k) && finds_another(row_of[column])) match(row, column);
      }
    }
  }

  void match(Int row, Int column) { row_of[column_of[row] = column] = row; }

  // Dijkstra's search from a row without a column to the nearest column without a row. A path goes from a row
  // to any of its columns, and on from there to that column's row.
  void augment(Int start) {
    double shortest = unreachable, so_far = 0;
    Int last = unmatched, reached = 0, passed = 0, nearest = 0;
    int64_t waiting = 0;
    const auto leave = [&](Int row) {
      for_each_surcharge(row, [&](Int column, double surcharge) {
        const double distance = so_far + std::max(surcharge, 0.0);  // rounding may take it below 0
        if (distance >= std::min(shortest, distance_[column])) return;
        if (std::exchange(distance_[column], distance) == unreachable) reached_[reached++] = column;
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
      });
    };
    leave(start);
    while (so_far < shortest) {
      if (passed < nearest) {
        leave(row_of[nearest_[passed++]]);
      } else if (waiting > 0) {
        const stop next = heap_[0];
        std::pop_heap(heap_.data(), &heap_[waiting--], std::greater());
        if (next.distance > distance_[next.column]) continue;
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
      const double ahead = shortest - std::exchange(distance_[column], unreachable);
      if (ahead <= 0) continue;
      column_price(column) -= ahead;
      row_price(row_of[column]) += ahead;
    }
    for (Int column = last; column != unmatched;) {
      const Int row = row_of[column] = came_from_[column];
      std::swap(column, column_of[row]);
    }
  }

  // What the rows gain the columns may lose. Answers the largest price, without its sign, that remains.
  double centre_prices() {
    const auto columns = std::ranges::minmax(std::span(prices.data(), n_));
    const auto rows = std::ranges::minmax(std::span(&prices[n_], n_));
    const double above = std::max(rows.max, -columns.min), below = std::max(-rows.min, columns.max);
    const double shift = std::round((below - above) / 2);
    for (int64_t i = 0; i < n_; ++i) row_price(i) += shift, column_price(i) -= shift;
    return std::max(above + shift, below - shift);
  }

  struct stop {
    double distance;
    Int column;

    auto operator<=>(const stop&) const = default;
  };

  const moduli_by_rows<Int> matrix_;
  const int64_t n_ = matrix_.n;
  workspace<double> cost_ = needed<double>(matrix_.row_start[n_]);
  workspace<double> distance_ = needed<double>(n_, unreachable);  // of each column, in a search
  workspace<Int> came_from_ = needed<Int>(n_), reached_ = needed<Int>(n_);
  workspace<Int> nearest_ = needed<Int>(n_);           // by rising distance; each column once
  workspace<stop> heap_ = needed<stop>(cost_.size());  // a search passes no entry twice
};

double power_of_two(double exponent) { return std::ldexp(1.0, static_cast<int>(std::lround(exponent))); }

// Below this a scaled diagonal entry is no pivot by itself.
constexpr double weak_diagonal = 0.01;

template <class Int>
workspace<double> scaled_diagonal(const moduli_by_rows<Int>& matrix, const double* scaling) {
  workspace<double> diagonal = needed<double>(matrix.n, 0);
  for (int64_t i = 0; i < matrix.n; ++i)
    for (int64_t k = matrix.row_start[i]; k < matrix.row_start[i + 1]; ++k)
      if (matrix.col_index[k] == i) diagonal[i] = matrix.moduli[k] * scaling[i] * scaling[i];
  return diagonal;
}

// Cuts each cycle of the matching into pairs of neighbours. An odd one leaves out its largest diagonal entry.
template <class Int>
workspace<Int> pairs_of_cycles(const workspace<Int>& next, const workspace<double>& diagonal) {
  workspace<Int> partner = needed<Int>(next.size(), unmatched);
  const workspace<bool> seen = needed<bool>(next.size(), false);
  for (Int first = 0; first < next.size(); ++first) {
    Int length = 0, strongest = first;
    for (Int i = first; !std::exchange(seen[i], true); i = next[i], ++length)
      if (diagonal[i] > diagonal[strongest]) strongest = i;
    for (Int i = length % 2 ? next[strongest] : first; length > 1; i = next[next[i]], length -= 2)
      if (std::min(diagonal[i], diagonal[next[i]]) < weak_diagonal) partner[partner[i] = next[i]] = i;
  }
  return partner;
}

}  // namespace

template <class Int>
pivot_aids<Int> match_rows(const moduli_by_rows<Int>& matrix, int most_exponent) {
  cheapest_matching<Int> matching(matrix, most_exponent);
  for (double& price : matching.prices) price = power_of_two(price);
  return {std::move(matching.row_of), {}, std::move(matching.prices)};
}

template <class Int>
pivot_aids<Int> match_pairs(const moduli_by_rows<Int>& matrix, int most_exponent) {
  cheapest_matching<Int> matching(matrix, most_exponent);
  workspace<double> scaling = std::move(matching.prices);
  for (int64_t i = 0; i < matrix.n; ++i)
    scaling[i] = scaling[matrix.n + i] = power_of_two((scaling[i] + scaling[matrix.n + i]) / 2);
  return {
      {}, pairs_of_cycles(matching.column_of, scaled_diagonal(matrix, scaling.data())), std::move(scaling)};
}

#define OZR_INSTANTIATE(mark, Int)                                      \
  template pivot_aids<Int> match_rows(const moduli_by_rows<Int>&, int); \
  template pivot_aids<Int> match_pairs(const moduli_by_rows<Int>&, int);
OZR_FOR_TEMBRIX_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix::door
