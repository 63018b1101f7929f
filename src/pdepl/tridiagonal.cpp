// The solves between the forward and the inverse transforms: one tridiagonal system for every mode, on
// uniform, spherical and nonuniform grids. A mode that fails leaves all others solved.
#include <algorithm>
#include <cstdint>

#include "src/pdepl/elimination.h"
#include "src/pdepl/lines.h"

namespace ozr::pdepl {
namespace {

// The work arrays that hold the factors. Periodic solves claim all from theirs on.
constexpr int open_work = 0, cyclic_work = 2;

// The systems of one stage, but for their rows and modes.
struct systems {
  walk through;
  ends pair;
  std::int64_t extension = 0;
  bool solvable_passes = true;  // see solve_open
};

// The coefficient of a mode, and whether it is the one that a Poisson problem may leave singular.
template <class T>
struct mode {
  T coefficient;
  bool is_constant;
};

template <class T, class Rows>
per_mode<bool> solve_group(const block& own, const systems& stage, const Rows& rows,
                           const mode_group<T, typename Rows::real>& group) {
  const std::int64_t n = own.intervals(stage.through.along), extension = stage.extension;
  if (stage.pair == ends::pp)
    return solve_cyclic(rows, group, n + extension, extension == 0, own.work<cyclic_factors<T>>(cyclic_work));
  const range unknowns{neumann_first(stage.pair) ? 0 : 1 - extension,
                       neumann_last(stage.pair) ? n + 1 : n + extension};
  return solve_open(rows, group, stage.pair, unknowns, stage.solvable_passes,
                    own.work<open_factors<T>>(open_work));
}

// Solves the modes of those lines, which mode_at(outer, inner) describes. Groups lie along the inner index,
// and in 2-D along the outer one, across the borders of chunks.
template <class T, class Rows, class Modes>
void solve_lines(const block& own, const systems& stage, const Rows& rows, const Modes& mode_at, range lines,
                 chunk_run& run) {
  const walk through = stage.through;
  const bool flat = through.inner == none, allow_singular = own[OZR_PDEPL_ALLOW_SINGULAR] == 1;
  const auto solve_from = [&](std::int64_t outer, std::int64_t inner, std::int64_t left) {
    mode_group<T, typename Rows::real> group{own.line<T>(through, outer, inner),
                                             own.step(flat ? through.outer : through.inner),
                                             std::min<std::int64_t>(left, group_size)};
    for (int m = 0; m < group_size; ++m) {
      const std::int64_t place = std::min<std::int64_t>(m, group.count - 1);
      const mode<T> here = flat ? mode_at(outer + place, 0) : mode_at(outer, inner + place);
      group.coefficient[m] = here.coefficient;
      group.may_be_singular[m] = allow_singular && here.is_constant;
    }
    const per_mode<bool> failed = solve_group(own, stage, rows, group);
    for (std::int64_t m = 0; m < group.count; ++m)
      if (failed[m]) run.fail(flat ? outer + m : outer);
  };
  const std::int64_t inner_count = own.points(through.inner);
  for (std::int64_t outer = lines.begin; outer < lines.end; outer += flat ? group_size : 1)
    for (std::int64_t inner = 0; inner < inner_count; inner += group_size)
      solve_from(outer, inner, flat ? lines.end - outer : inner_count - inner);
}

// Sets the count of lines and the sizes of the work arrays.
template <class T>
void plan(block& problem, const systems& stage) {
  const std::int64_t rows = problem.points(stage.through.along);
  problem[OZR_PDEPL_LINES] = problem.points(stage.through.outer);
  if (stage.pair == ends::pp) {
    for (int k = cyclic_work; k < OZR_PDEPL_WORK_ARRAYS; ++k) problem.work_bytes(k) = 0;
    problem.work_bytes(cyclic_work) = rows * sizeof(cyclic_factors<T>);
  } else {
    problem.work_bytes(open_work) = rows * sizeof(open_factors<T>);
  }
}

// rows_of() is called in the bodies: a stage that doesn't run reads no array.
template <class T, class RowsOf, class Modes>
std::int64_t solve_all(block& problem, const systems& stage, const RowsOf& rows_of, const Modes& mode_at) {
  plan<T>(problem, stage);
  return parallel_lines(problem, [&](const block& own, chunk_run& run) {
    solve_lines<T>(own, stage, rows_of(), mode_at, run.lines(), run);
  });
}

template <class T>
auto modes_2d(const block& problem) {
  return [modes = problem.array<T>(OZR_PDEPL_MODES_D)](std::int64_t i, std::int64_t) {
    return mode<T>{modes[i], i == 0};
  };
}

template <class T>
std::int64_t solve_2d(block problem, ends pair) {
  const systems stage{.through = {y, x, none}, .pair = pair, .solvable_passes = pair != ends::nn};
  return solve_all<T>(
      problem, stage, [] { return uniform_rows<T>(); }, modes_2d<T>(problem));
}

template <class T>
std::int64_t solve_3d(block problem, ends pair) {
  constexpr walk through{z, y, x};
  const systems stage{through, pair, pair == ends::pp ? 0 : problem.extension<T>(through)};
  const T *const x_modes = problem.array<T>(OZR_PDEPL_X_MODES_D), *const y_modes =
                                                                      problem.array<T>(OZR_PDEPL_Y_MODES_D);
  // A period lets every line of x mode 0 pass.
  const auto mode_at = [&](std::int64_t j, std::int64_t i) {
    return mode<T>{x_modes[i] + y_modes[j], i == 0 && (j == 0 || pair == ends::pp)};
  };
  return solve_all<T>(
      problem, stage, [] { return uniform_rows<T>(); }, mode_at);
}

template <class T>
std::int64_t solve_nonuniform_3d(block problem, ends pair) {
  constexpr walk through{x, z, y};
  const systems stage{through, pair, problem.extension<T>(through)};
  const auto rows_of = [&] {
    const std::int64_t* const integers = problem.integers();
    const T* const reals = problem.array<T>(OZR_PDEPL_REALS_D);
    // The list of steps begins at the first end, which may lie outside the grid.
    const std::int64_t outside = pair == ends::dd || pair == ends::dn ? stage.extension : 0;
    return nonuniform_rows{.inverse_steps = reals + integers[OZR_PDEPL_INVERSE_STEPS] + outside,
                           .step_before = pair == ends::pp ? problem.intervals(x) + stage.extension - 1 : -1,
                           .term = reals[OZR_PDEPL_NONUNIFORM_TERM],
                           .sign = integers[OZR_PDEPL_NEGATE] != 0 ? -1.0 : 1.0};
  };
  const T *const z_modes = problem.array<T>(OZR_PDEPL_X_MODES_D), *const y_modes =
                                                                      problem.array<T>(OZR_PDEPL_Y_MODES_D);
  const auto mode_at = [&](std::int64_t l, std::int64_t j) {
    return mode<T>{y_modes[j] + z_modes[l], l == 0 && j == 0};
  };
  return solve_all<T>(problem, stage, rows_of, mode_at);
}

// On the whole sphere mode 0 alone has values at the poles. It stands in the first column and in the last.
template <class T>
std::int64_t solve_sph_2d(block problem, ends pair) {
  constexpr walk through{y, x, none};
  constexpr systems between_poles{through, ends::dd};
  constexpr systems with_poles{.through = through, .pair = ends::nn, .solvable_passes = false};
  const bool whole = pair == ends::pp;
  plan<T>(problem, between_poles);
  if (whole) problem[OZR_PDEPL_LINES] = problem.intervals(x);

  const spherical_rows<T> rows{problem.array<T>(OZR_PDEPL_WEIGHTS_D),
                               problem.scalar<T>(OZR_PDEPL_SPHERE_TERM_D)};
  return parallel_lines(problem, [&](const block& own, chunk_run& run) {
    range lines = run.lines();
    if (whole && lines.begin == 0) {
      mode_group<T, T> columns{own.line<T>(through, 0, 0), own.intervals(x), 2};
      columns.may_be_singular.fill(own[OZR_PDEPL_ALLOW_SINGULAR] == 1);
      if (solve_group(own, with_poles, rows, columns)[0]) run.fail(0);
      ++lines.begin;
    }
    solve_lines<T>(own, between_poles, rows, modes_2d<T>(own), lines, run);
  });
}

}  // namespace
}  // namespace ozr::pdepl

#define OZR_EXPORT_SOLVE(p, T, family, pair)                           \
  int64_t ozr_pdepl_##p##_lu_##family##_##pair(const int64_t* words) { \
    using namespace ozr::pdepl;                                        \
    return solve_##family<T>(block(words), ends::pair);                \
  }
OZR_PDEPL_FOR_SOLVES(OZR_EXPORT_SOLVE)
