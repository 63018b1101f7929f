#include "common/tembrix/builds.h"
#include "platform/core/tembrix/roads.h"

namespace ozr_core::tembrix {

template <class T, class Int>
void factorise_in_core(const problem<T, Int>& given, kept_factor<T, Int>& kept, T* schur_block) {
  given.make_room(kept);
  const workspace<T> by_blocks = given.values_by_blocks(kept);
  const workspace<Int> factored = needed<Int>(given.structure.supernode_count, 0);
  Int error = 0;
  factor_arguments<T, Int> arguments = given.arguments(kept, by_blocks);
  arguments.factored = factored.data();
  arguments.error = &error;
  arguments.schur_mode = static_cast<Int>(given.chosen.schur_mode);
  arguments.schur_size = static_cast<Int>(given.structure.trailing_size);
  arguments.schur_block = schur_block;

  const auto launch = [&]<class Launcher>(Launcher, const char* form) {
    Launcher::call(layer_step<typename Launcher::function>("ozr_pds_%s%sblkl_ll_%s%s", width_mark<Int>,
                                                           precision_mark<T>, form, field_mark<T>),
                   arguments);
  };
  if (given.structure.vbsr_point_start) {
    launch(vbsr_queue_launcher<T, Int>{}, "vbsr_");
  } else {
    launch(queue_launcher<T, Int>{}, "");
  }
  fail_unless(error == 0, error_of_launcher(error));
}

template <class T, class Int>
void solve_in_core(const problem<T, Int>& given, const kept_factor<T, Int>& kept,
                   const solve_request<T>& request) {
  const analysis<Int>& s = given.structure;
  const factor_view<const T, Int> factor = given.view(kept).read_only();
  const int64_t n = given.order();
  const workspace<T> work = needed<T>(n * request.columns);
  const workspace<T> scratch = needed<T>(factor.most_rows_below(factor.all()) * request.columns);
  const ozr::operation op = solve_operation(kept.form, op_of_control(request.op));
  const solve_steps runs = steps_of(request.stage);

  // The caller's row at a position, and its factor, on the side of the matrix's rows or of its columns.
  const auto side = [&](bool of_rows, bool scaled, int64_t k) {
    const int64_t column = s.scalar_perm[k],
                  i = of_rows && s.aids.matched_row ? s.aids.matched_row[column] : column;
    return std::pair(i, scaled && given.scaling ? given.scaling[of_rows ? n + i : i] : 1);
  };
  const bool cut = runs.forward && cuts_forward(request.partial_mode);
  const int64_t first = cut ? factor.first_row(s.trailing().first) : 0;
  for (int64_t j = 0; j < request.columns; ++j) {
    for (int64_t k = 0; k < n; ++k) {
      const auto [i, scale] = side(runs.forward && !transposes(op), runs.forward, k);
      work[k + j * n] = k < first ? T(0) : request.b[i + j * n] * scale;
    }
  }
  const auto run = [&](int which, supernode_range of) {
    solve_stage(factor, kept.form, op, which, of, vectors<T>{work.data(), n, request.columns},
                scratch.data());
  };
  if (given.chosen.schur_mode == 0 || request.stage == stage::whole) {
    run(request.stage, factor.all());
  } else if (request.stage == stage::diagonal) {
    run(stage::whole, s.trailing());
  } else {
    run(request.stage, {1, s.trailing().first - 1});
    if (runs.forward) run(stage::diagonal, {1, s.trailing().first - 1});
  }
  for (int64_t j = 0; j < request.columns; ++j) {
    for (int64_t k = 0; k < n; ++k) {
      const auto [i, scale] = side(runs.backward && transposes(op), runs.backward, k);
      request.x[i + j * n] = work[k + j * n] * scale;
    }
  }
}

#define OZR_INSTANTIATE(mark, field, Int, T)                                         \
  template void factorise_in_core(const problem<T, Int>&, kept_factor<T, Int>&, T*); \
  template void solve_in_core(const problem<T, Int>&, const kept_factor<T, Int>&, const solve_request<T>&);
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr_core::tembrix
