/*
 * Turns the raw pointers of a C call into a door_call, translates its phase and control into steps
 * and settings, and refuses what doesn't fit. A call that analyses takes its settings from
 * chosen_settings and tests the pattern against them; later phases are held against the settings
 * of that analysis by check_against and check_arrays. The checks change none of the caller's
 * arrays, and explained puts the outcome into words at the end.
 */
#include "src/tembrix/door/door_call.h"

#include <algorithm>

#include "common/core/services.h"

namespace ozr::tembrix::door {
namespace {

// Both ends belong to the range.
bool within(int64_t value, int64_t least, int64_t most) { return value >= least && value <= most; }

}  // namespace

template <class Int>
door_call<Int> door_call<Int>::read(const Int* factors_kept, const Int* factor_number, const Int* type,
                                    const Int* phase, const Int* n, const void* a, const Int* ia,
                                    const Int* ja, const Int* perm, const Int* nrhs, Int* control,
                                    const Int* message_level, void* b, void* x) {
  // A scalar that isn't there reads as a number that no check lets pass. A release reads none.
  const bool releases = phase && *phase == OZR_TEMBRIX_RELEASE;
  // A release may pass null or dangling pointers for all scalars but the phase, so the others
  // aren't touched. Its message level therefore reads as -999, which becomes 0, and the release
  // prints nothing.
  const auto at = [&](const Int* address) {
    return address && (!releases || address == phase) ? *address : Int{-999};
  };
  return {at(factors_kept),
          at(factor_number),
          at(type),
          at(phase),
          at(n),
          a,
          ia,
          ja,
          perm,
          at(nrhs),
          control,
          std::max<Int>(at(message_level), 0),
          b,
          x};
}

// Prints only at message level 1 and returns the error unchanged in all cases.
template <class Int>
int door_call<Int>::explained(const failure& end) const {
  if (message_level != 1) return end.error;
  // The reason is a format with up to two %lld; arguments beyond those it uses are ignored.
  if (end.reason) {
    core::print(rank == 0 ? "Error: " : "Error on rank %lld: ", static_cast<long long>(rank));
    core::print(end.reason, static_cast<long long>(end.number), static_cast<long long>(end.other));
    core::print("\n");
  }
  // Each process tells its own refusal above, but the outcomes below are told once, by rank 0.
  if (rank != 0) return end.error;
  if (end.error == OZR_TEMBRIX_SINGULAR)
    core::print(type == OZR_TEMBRIX_REAL_DEFINITE || type == OZR_TEMBRIX_HERMITIAN_DEFINITE
                    ? "The matrix isn't positive definite\n"
                    : "The matrix is singular\n");
  if (end.error == OZR_TEMBRIX_NOT_ACCURATE)
    core::print("x may not be accurate: perhaps the matrix is singular, or nearly so\n");
  if (end.error == OZR_TEMBRIX_NOT_A_NUMBER) core::print("a has an element that is no number\n");
  return end.error;
}

// The first reader of control in a call, so its null test here also covers the methods that index
// control after it. Steps that aren't named stay off.
template <class Int>
phase_steps door_call<Int>::steps() const {
  require(control, "control is null");
  switch (phase) {
    case OZR_TEMBRIX_ANALYSE:
      return {.analyse = true};
    case OZR_TEMBRIX_ANALYSE_FACTORISE:
      return {.analyse = true, .factorise = true};
    case OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE:
      return {.analyse = true, .factorise = true, .solve = true};
    case OZR_TEMBRIX_FACTORISE:
      return {.factorise = true};
    case OZR_TEMBRIX_FACTORISE_SOLVE:
      return {.factorise = true, .solve = true};
    case OZR_TEMBRIX_SOLVE:
      return {.solve = true};
    case OZR_TEMBRIX_FORWARD:
      return {.solve = true, .stage = stage::forward};
    case OZR_TEMBRIX_DIAGONAL:
      return {.solve = true, .stage = stage::diagonal};
    case OZR_TEMBRIX_BACKWARD:
      return {.solve = true, .stage = stage::backward};
    default:
      refuse("phase: there is no %lld", phase);
  }
}

// Reads control and perm as they are at the analysis; what comes out is what later calls are
// compared with. It must run after steps, which has proved that control is there.
template <class Int>
settings door_call<Int>::chosen_settings() const {
  constexpr int types[] = {2, -2, 11, 4, -4, 6, 13};
  if (std::ranges::count(types, type) == 0) refuse("type: there is no %lld", type);
  require(n >= 1, "n is less than 1");
  require(factors_kept >= 1, "factors_kept is less than 1");
  const Int partial = control[control::partial_solve], schur = control[control::schur];
  const int64_t blocks = control[control::blocks];
  require(within(partial, 0, 3), "control[OZR_TEMBRIX_PARTIAL_SOLVE] isn't between 0 and 3");
  require(within(schur, 0, 2), "control[OZR_TEMBRIX_SCHUR] isn't between 0 and 2");

  settings chosen{.type = type, .n = n, .factors_kept = factors_kept};
  chosen.single = control[control::single_precision] != 0;
  chosen.zero_based = control[control::zero_based] != 0;
  chosen.out_of_core = control[control::out_of_core] == 2;
  // A positive number is the size of the blocks, while 0 and below mean single rows. A negative
  // one may also set the similarity: -80 gives size 1 and similarity 80, and -500 is cut to 101.
  chosen.block_size = std::max<int64_t>(blocks, 1);
  // Beyond 100 percent no two rows are alike.
  if (blocks < 0 && !chosen.unsymmetric() && !chosen.out_of_core)
    chosen.similarity = -std::max<int64_t>(blocks, -101);
  if (partial != 0 || schur != 0) {
    // perm can't be both the marks and a list of changed rows, which may be shorter.
    require(perm, "perm is null, and so marks no rows for the Schur block or partial solves");
    require(!(steps().factorise && control[control::low_rank] == 1),
            "perm can't both mark rows and list the changed ones");
    // Only entries equal to 1 mark a row. If there are none, a Schur block that was asked for is
    // dropped without an error and the matrix is treated as a whole.
    chosen.marked_rows = std::count(perm, perm + n, 1);
    if (chosen.marked_rows > 0) chosen.schur_mode = schur;
  }
  // Matching is a wish that gives way silently: a definite type, marked rows or blocks switch it
  // off.
  chosen.matching =
      control[control::matching] > 0 && !chosen.definite() && chosen.marked_rows == 0 && !chosen.has_blocks();
  require(!chosen.out_of_core || (chosen.marked_rows == 0 && chosen.block_size == 1 && factors_kept == 1),
          "control[OZR_TEMBRIX_OUT_OF_CORE] doesn't go with marked rows, a block order or several factors");
  return chosen;
}

// Tests the row starts before any column, since the loop below trusts them as bounds for ja. Here
// rows may be a part of the matrix that begins at first_row; ia counts within that part, while
// columns and messages go by the whole matrix.
template <class Int>
void door_call<Int>::check_pattern(const settings& chosen, int64_t first_row, int64_t rows) const {
  const Int base = chosen.zero_based ? 0 : 1;
  require(ia, "ia is null");
  if (ia[0] != base)
    refuse("ia begins with %lld, not with %lld: see control[OZR_TEMBRIX_ZERO_BASED]", ia[0], base);
  // The search stops at the first start that is smaller than the one before. For ia = 1, 4, 3 it
  // stops at index 2, so fall - ia - 1 is 1, and with base 1 the message names row 2, which begins
  // at 4 and ends at 3.
  if (const Int* const fall = std::is_sorted_until(ia, ia + rows + 1); fall != ia + rows + 1)
    refuse("ia: row %lld ends before it begins", first_row + (fall - ia - 1) + base);
  // A pattern without entries needs no ja.
  require(ja || ia[rows] == base, "ja is null");
  for (int64_t i = 0; i < rows; ++i) {
    const int64_t row = first_row + i + base;
    for (int64_t k = ia[i] - base; k < ia[i + 1] - base; ++k) {
      if (!within(ja[k], base, chosen.n - 1 + base))
        refuse("ja: row %lld has column %lld, which isn't in the matrix", row, ja[k]);
      if (!chosen.unsymmetric() && ja[k] < row)
        refuse("ja: row %lld has column %lld, below the diagonal: symmetric types take the upper triangle",
               row, ja[k]);
    }
  }
}

// The marks belong to the analysis, so this looks at its marked rows and not at the perm of this
// call. The tests on right sides and stages apply only to calls that solve.
template <class Int>
void door_call<Int>::check_against(const settings& analysed) const {
  const phase_steps runs = steps();
  require(type == analysed.type, "type isn't that of the analysis");
  require(n == analysed.n, "n isn't that of the analysis");
  // Both numbers limit it: with 4 factors at the analysis and factors_kept 2 in this call, only 1
  // and 2 pass.
  require(within(factor_number, 1, std::min<int64_t>(factors_kept, analysed.factors_kept)),
          "factor_number isn't between 1 and factors_kept");
  if (runs.factorise)
    require(control[control::low_rank] != 1 || analysed.marked_rows == 0,
            "control[OZR_TEMBRIX_CHANGED_ROWS] doesn't go with marked rows");
  if (!runs.solve) return;
  require(nrhs >= 0, "nrhs is negative");
  require(within(control[control::solve_op], 0, 2), "control[OZR_TEMBRIX_OPERATION] isn't between 0 and 2");
  require(within(control[control::partial_solve], 0, 3),
          "control[OZR_TEMBRIX_PARTIAL_SOLVE] isn't between 0 and 3");
  // The Schur block goes where the solution would, and without its factor only the outer stages work.
  require(analysed.schur_mode == 0 || !runs.factorise,
          "phase: x takes the Schur block, so solve in another call");
  require(analysed.schur_mode != 1 || runs.stage == stage::forward || runs.stage == stage::backward,
          "phase: the Schur block has no factor, so only the first and the last stage of a solve work");
}

// Asks only for arrays that the steps of this call use, and, through held, only for those this
// process has. An analysis needs values just for the matching, and with nrhs 0 both b and x may be
// null.
template <class Int>
void door_call<Int>::check_arrays(const settings& analysed, int64_t entries, held_arrays held) const {
  const phase_steps runs = steps();
  if (runs.factorise || (runs.analyse && analysed.matching)) require(a || entries == 0, "a is null");
  if (runs.factorise && analysed.schur_mode != 0) require(x || !held.schur_block, "x is null");
  if (!runs.solve || nrhs == 0) return;
  require(b || !held.b, "b is null");
  require(x || !held.x, "x is null");
  // The solve writes x while b is still needed for residuals, so they can't share storage.
  require(b != x || !held.b || !held.x, "b and x are one array");
}

// The members are defined in this source file, so both integer widths must be instantiated here
// for other sources to link.
template struct door_call<int64_t>;
template struct door_call<int32_t>;

}  // namespace ozr::tembrix::door
