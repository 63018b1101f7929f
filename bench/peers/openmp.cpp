// The same regions with OpenMP, and the same sparse solves by a loop over dependency levels.
#include <algorithm>
#include <numeric>

#include "bench/regions.h"
#include "bench/solved_matrices.h"

namespace {

const bool added = measure([](microseconds time) {
#pragma omp parallel num_threads(8)
  // Each of the eight threads does this work; a time of zero leaves an empty region, whose cost is
  // that of starting and joining.
  if (time.count()) compute_for(time);
});

using ozr::bench::csr_arrays;
using ozr::bench::solve_kind;

// A copy of the rows in the order of their levels in one triangle: that triangle alone, or all that lies off
// the diagonal.
template <class I>
class level_loop {
 public:
  // A row's level is one more than the highest among the rows it depends on. If row 1 needs row 0
  // and row 3 needs row 1, the levels are 0, 1, 0, 2, the starts 0, 2, 3, 4 and the order 0, 2, 1,
  // 3. The matrix needs at least one row.
  level_loop(const csr_arrays<I>& a, bool lower, bool both_sides) : copy_(a.rows), order_(a.rows) {
    const auto precedes = [&](I column, I row) { return lower ? column < row : column > row; };
    std::vector<I> level(a.rows);
    // Goes in the direction of the solve, so the levels a row looks up are already final.
    for (I step = 0; step < a.rows; ++step) {
      const I row = lower ? step : a.rows - 1 - step;
      for (I p = a.row_start[row]; p < a.row_start[row + 1]; ++p) {
        if (precedes(a.col_index[p], row)) level[row] = std::max(level[row], level[a.col_index[p]] + 1);
      }
    }
    level_start_.resize(std::ranges::max(level) + 2);
    for (const I each : level) ++level_start_[each + 1];
    std::partial_sum(level_start_.begin(), level_start_.end(), level_start_.begin());
    // A copy serves as the moving cursors, because run() needs the starts intact.
    std::vector<I> next = level_start_;
    for (I row = 0; row < a.rows; ++row) order_[next[level[row]]++] = row;
    for (const I row : order_) {
      for (I p = a.row_start[row]; p < a.row_start[row + 1]; ++p) {
        if (a.col_index[p] == row) {
          // Appended without an index, so each row must store its diagonal exactly once to keep
          // inverse_[k] in step with order_[k].
          inverse_.push_back(1 / a.values[p]);
        } else if (both_sides || precedes(a.col_index[p], row)) {
          // Columns keep their original numbers, as x is not reordered. With both sides, the
          // pattern must be symmetric, or rows of one level could read each other's x while it is
          // written.
          copy_.col_index.push_back(a.col_index[p]);
          copy_.values.push_back(a.values[p]);
        }
      }
      copy_.end_row();
    }
  }

  // x[row] := (b[row] - the entries times x) / the diagonal element, level by level
  void run(const double* b, double* x) const {
#pragma omp parallel
    // Each thread walks through all levels itself, so the threads are started once per solve.
    for (std::size_t level = 0; level + 1 < level_start_.size(); ++level) {
#pragma omp for schedule(static)
      // The barrier that ends this loop is what lets the next level read finished values of x.
      for (I k = level_start_[level]; k < level_start_[level + 1]; ++k) {
        double rest = b[order_[k]];
        for (I p = copy_.row_start[k]; p < copy_.row_start[k + 1]; ++p)
          rest -= copy_.values[p] * x[copy_.col_index[p]];
        x[order_[k]] = rest * inverse_[k];
      }
    }
  }

 private:
  csr_arrays<I> copy_;
  std::vector<I> order_, level_start_;
  std::vector<double> inverse_;
};

template <class I>
void run_levels(benchmark::State& state, csr_arrays<I>& a, solve_kind kind) {
  std::vector<level_loop<I>> loops;
  // A sweep runs forward and then backward, both with all off-diagonal entries. The second starts
  // from the x of the first, so their order matters.
  if (kind != solve_kind::upper) loops.emplace_back(a, true, kind == solve_kind::sweep);
  if (kind != solve_kind::lower) loops.emplace_back(a, false, kind == solve_kind::sweep);
  std::vector<double> b(a.rows, 1.0), x(a.rows);
  for (auto _ : state) {
    for (const level_loop<I>& loop : loops) loop.run(b.data(), x.data());
  }
}

const bool solves_added = ozr::bench::measure_solves(run_levels<std::int64_t>, "i8") &&
                          ozr::bench::measure_solves(run_levels<std::int32_t>, "i4");

}  // namespace
