// Fills the block of a Poisson or Helmholtz problem as a solver of the core would, and runs its stages. The
// benchmark uses it too.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <map>
#include <numbers>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <vector>

#include "ozr/pdepl.h"

namespace ozr::test {

using stage = int64_t (*)(const int64_t*);

// By its name behind the precision, such as "ft_2d_dd".
template <class T>
stage find_stage(const std::string& name) {
// The key joins the precision to the name: p = d and ft_2d_dd give "dft_2d_dd", the form in which
// the lookup below asks for it.
#define OZR_ENTRY(p, name) {#p #name, ozr_pdepl_##p##_##name},
#define OZR_TRANSFORMS(p, T, family, ends) \
  OZR_ENTRY(p, ft_##family##_##ends) OZR_ENTRY(p, inv_ft_##family##_##ends)
#define OZR_SOLVE(p, T, family, ends) OZR_ENTRY(p, lu_##family##_##ends)
  static const std::map<std::string, stage> stages = {OZR_PDEPL_FOR_TRANSFORMS(OZR_TRANSFORMS)
                                                          OZR_PDEPL_FOR_SOLVES(OZR_SOLVE)};
#undef OZR_SOLVE
#undef OZR_TRANSFORMS
#undef OZR_ENTRY
  // An unknown name throws std::out_of_range here.
  return stages.at((std::is_same_v<T, float> ? "s" : "d") + name);
}

// Of two things, the one for the precision.
template <class T, class Single, class Double>
constexpr auto for_type(Single for_float, Double for_double) {
  // The two may differ in type, as functions on float and on double do, so a plain conditional
  // expression would not compile.
  if constexpr (std::is_same_v<T, float>) {
    return for_float;
  } else {
    return for_double;
  }
}

// One direction of a grid.
struct extent {
  // The last place of the line, which has n + 1 places from 0 on.
  int64_t n;
  std::string ends;
  int64_t extension = 0;

  // A fixed end is no unknown unless the line is extended: with n = 8, "dd" has the unknowns 1 to
  // 7, or 0 to 8 with extension 1.
  int64_t first_unknown() const { return ends[0] == 'd' ? 1 - extension : 0; }
  int64_t last_unknown() const { return ends[1] == 'n' ? n : n - 1 + extension; }
  // Steps from end to end.
  int64_t length() const {
    // With n = 8 and no extension this is 6 + 2 for "dd", 8 + 0 for "nn" and 7 + 1 for "dn" and
    // "pp". Extension 1 makes "dd" 10 and "pp" 9.
    return last_unknown() - first_unknown() + (ends == "dd" ? 2 : ends == "nn" ? 0 : 1);
  }

  // What the mode in place i of a transformed line adds to the diagonal. Places without a mode get 1.
  double eigenvalue(int64_t i) const {
    // The modes of "dd" lie in the places of its unknowns. Those of other ends start at place 0,
    // even for "dn", whose unknowns start at 1.
    const int64_t first = ends == "dd" ? first_unknown() : 0, m = i - first;
    if (m < 0 || m > last_unknown() - first_unknown()) return 1;
    // For "dd" with n = 2, place 1 has m = 0: one half wave over length 2 gives 2 - 2 cos(pi / 2)
    // = 2. The constant mode of "nn" and "pp" gives 0.
    const double half_waves = ends == "dd" ? m + 1 : ends == "nn" ? m : ends == "pp" ? 2 * m : m + 0.5;
    return 2 - 2 * std::cos(half_waves * std::numbers::pi / length());
  }
};

// The equations are -(second differences) + term u = f. The steps are 1, or along x the reciprocals of
// `inverse_steps` where those are given.
template <class T>
struct grid_problem {
  std::vector<extent> extents;
  double term;
  std::vector<T> inverse_steps;
  std::vector<T> grid, reals;
  std::vector<T> modes[2];
  std::vector<int64_t> integers = std::vector<int64_t>(OZR_PDEPL_INVERSE_STEPS + 1);
  // Beside sizes and flags this holds addresses of the vectors above, as integers, so a vector
  // must not reallocate after its address is entered.
  std::array<int64_t, OZR_PDEPL_WORDS> block = {};
  std::vector<stage> forward, inverse;
  stage solve;

  grid_problem(const std::vector<extent>& directions, double term, int64_t extension = 0,
               const std::vector<T>& inverse_steps = {})
      : extents(directions), term(term), inverse_steps(inverse_steps), reals(OZR_PDEPL_NONUNIFORM_TERM + 1) {
    const bool flat = extents.size() == 2, uniform = inverse_steps.empty();
    int64_t points = 1;
    for (size_t d = 0; d < extents.size(); ++d) {
      const bool fixed_period = uniform && d == 2 && extents[d].ends == "pp";
      // Unknowns are extended in single precision and 3-D alone, and not along a periodic z that
      // is solved instead of transformed. The block gets the extension in any case.
      if (std::is_same_v<T, float> && !flat && !fixed_period) extents[d].extension = extension;
      block[OZR_PDEPL_NX + d] = extents[d].n;
      points *= extents[d].n + 1;
    }
    grid.resize(points);
    block[OZR_PDEPL_EXTENSION] = extension;

    if (flat) {
      // The 2 is the diagonal of the second difference along y, the direction left to the solve.
      add_transform(0, "2d", OZR_PDEPL_MODES_D, 2 + term);
      solve = find_stage<T>("lu_2d_" + extents[1].ends);
    } else if (uniform) {
      add_transform(0, "3d_x", OZR_PDEPL_X_MODES_D, 2 + term);
      // The 2 and the term came in with x, and the solve adds both coefficients, so y brings its
      // eigenvalues alone.
      add_transform(1, "3d_y", OZR_PDEPL_Y_MODES_D, 0);
      solve = find_stage<T>("lu_3d_" + extents[2].ends);
    } else {
      // The uneven x is left to the solve, so z takes the words of x, and the term travels in
      // reals instead of in the modes.
      add_transform(2, "3d_z", OZR_PDEPL_X_MODES_D, 0);
      add_transform(1, "3d_y", OZR_PDEPL_Y_MODES_D, 0);
      solve = find_stage<T>("lu_nonuniform_3d_" + extents[0].ends);
      reals[OZR_PDEPL_NONUNIFORM_TERM] = term;
      integers[OZR_PDEPL_INVERSE_STEPS] = reals.size();
      reals.insert(reals.end(), inverse_steps.begin(), inverse_steps.end());
    }
    // This has to wait until here, since prepare() and the insertion of the steps make reals grow
    // and may move it.
    set_array(OZR_PDEPL_GRID_D, grid);
    set_array(OZR_PDEPL_REALS_D, reals);
    block[OZR_PDEPL_INTEGERS] = reinterpret_cast<int64_t>(integers.data());
  }
  // A copy's block would still point into the vectors of the original.
  grid_problem(const grid_problem&) = delete;

  void set_array(int double_word, const std::vector<T>& array) {
    block[double_word + std::is_same_v<T, float>] = reinterpret_cast<int64_t>(array.data());
  }

  // These return the sum of the stages' results.
  int64_t run(const std::vector<stage>& stages) const {
    int64_t sum = 0;
    for (const stage next : stages) sum += next(block.data());
    return sum;
  }
  int64_t run_all() const {
    // A failed stage doesn't stop the later ones. The initializers run from left to right, so the
    // solve follows the forward transforms.
    const int64_t before = run(forward), middle = solve(block.data());
    return before + middle + run(inverse);
  }

 private:
  void add_transform(int d, const std::string& family, int modes_word, double shift) {
    const extent& line = extents[d];
    // The number of transforms so far picks the vector, so this must come before forward grows.
    std::vector<T>& coefficients = modes[forward.size()];
    for (int64_t i = 0; i <= line.n; ++i) coefficients.push_back(shift + line.eigenvalue(i));
    set_array(modes_word, coefficients);
    forward.push_back(find_stage<T>("ft_" + family + "_" + line.ends));
    // Inserting in front undoes the transforms in reverse: x, y forward becomes y, x back.
    inverse.insert(inverse.begin(), find_stage<T>("inv_ft_" + family + "_" + line.ends));

    const int kind = line.ends == "dd"   ? OZR_PDETT_SINE
                     : line.ends == "nn" ? OZR_PDETT_COSINE
                     : line.ends == "pp" ? OZR_PDETT_PERIODIC_ODD
                                         : OZR_PDETT_STAGGERED_COSINE;
    const bool y = d == 1;
    prepare(kind, line.length(), y ? OZR_PDEPL_Y_PLAN : OZR_PDEPL_X_PLAN,
            y ? OZR_PDEPL_Y_TABLES : OZR_PDEPL_X_TABLES);
    if (line.ends == "pp")
      prepare(OZR_PDETT_PERIODIC_EVEN, line.length(), y ? OZR_PDEPL_Y_EVEN_PLAN : OZR_PDEPL_X_EVEN_PLAN,
              y ? OZR_PDEPL_Y_EVEN_TABLES : OZR_PDEPL_X_EVEN_TABLES);
  }

  void prepare(int kind, int64_t length, int plan, int tables) {
    const int64_t start = reals.size();
    // The tables' places count from 1: after 10 numbers the new table starts at index 10, and 11
    // is entered.
    integers[tables] = start + 1;
    reals.resize(start + for_type<T>(ozr_pdett_s_real_count, ozr_pdett_d_real_count)(kind, length));
    int64_t handle, status;
    for_type<T>(ozr_pdett_s_prepare, ozr_pdett_d_prepare)(kind, length, &handle, &integers[plan],
                                                          reals.data() + start, &status);
    if (status != 0) throw std::invalid_argument("no such transform");
  }
};

}  // namespace ozr::test
