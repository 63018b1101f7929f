// The same systems by another multifrontal LU factorisation, as one process over threaded BLAS. Debian builds
// it without METIS, so it is given the order that the other peers use.
#include <dmumps_c.h>
#include <suitesparse/cholmod.h>

#include "bench/irregular_systems.h"

namespace {

using namespace ozr::bench;

class solver {
 public:
  // The start job fills in the default controls, so the communicator and par are set before it and
  // the other fields after it.
  explicit solver(grid_system& system) : system_(system) {
    constexpr int whole_world = -987654;
    state_.comm_fortran = whole_world;
    state_.par = 1;
    run(job::start);
    std::fill_n(state_.icntl, 4, 0);  // prints nothing
    const auto& a = system.a;
    // MUMPS takes one-based coordinates: row_start 0, 2, 3 gives rows 1, 1, 2.
    for (int i = 0; i < a.rows; ++i) rows_.resize(a.row_start[i + 1], i + 1);
    for (const std::int64_t j : a.col_index) columns_.push_back(j + 1);
    state_.n = a.rows;
    state_.nnz = rows_.size();
    // These arrays are lent, not copied, so they must stay in place for the later jobs.
    state_.irn = rows_.data();
    state_.jcn = columns_.data();
    state_.a = system.a.values.data();
  }
  ~solver() { run(job::end); }

  bool analyse() {
    auto& a = system_.a;
    cholmod_common common;
    cholmod_l_start(&common);
    const std::size_t n = a.rows;
    // Borrows the arrays of a and reads their upper triangle alone, so it is never freed through
    // CHOLMOD.
    cholmod_sparse pattern{
        n,       n, a.values.size(), a.row_start.data(), a.col_index.data(), nullptr, nullptr,
        nullptr, 1, CHOLMOD_LONG,    CHOLMOD_PATTERN,    CHOLMOD_DOUBLE,     true,    true};
    std::vector<SuiteSparse_long> row_at(n);
    const bool ordered = cholmod_l_metis(&pattern, nullptr, 0, true, row_at.data(), &common);
    cholmod_l_finish(&common);
    positions_.resize(n);
    // METIS tells which row comes k-th, while MUMPS wants the one-based place of each row. So
    // row_at {2, 0, 1} becomes {2, 3, 1}.
    for (std::size_t k = 0; k < n; ++k) positions_[row_at[k]] = k + 1;
    state_.perm_in = positions_.data();
    state_.icntl[6] = 1;  // the order is given
    return ordered && run(job::analyse);
  }
  bool factorise() { return run(job::factorise); }
  bool solve(double* x) {
    // MUMPS overwrites its right-hand side with the solution, so b is copied to x first.
    std::ranges::copy(system_.b, state_.rhs = x);
    return run(job::solve);
  }

 private:
  enum class job { end = -2, start = -1, analyse = 1, factorise = 2, solve = 3 };
  bool run(job which) {
    state_.job = static_cast<int>(which);
    dmumps_c(&state_);
    // Negative codes are errors; positive ones are warnings and pass.
    return state_.infog[0] >= 0;
  }

  grid_system& system_;
  DMUMPS_STRUC_C state_{};
  std::vector<int> rows_, columns_, positions_;
};

const bool added = measure_direct<solver>(direct_step::lu) && measure_slender<solver>(direct_step::lu);

}  // namespace
