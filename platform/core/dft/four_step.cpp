// Long lines as matrices, so that both the columns and the rows fit into a cache. The layer runs the steps:
//
//   x[j1 * length + j2]  ->  X[q + p * rows] = sum over j2 of W(rows * length, j2 q) W(length, j2 p)
//                                              (sum over j1 of W(rows, j1 q) x[j1 * length + j2]),
//
// with W(n, k) = e^(-2 pi i k / n). The first steps compute the inner sum and multiply it by the
// first factor.
#include <algorithm>
#include <cmath>

#include "common/crowded_lines.h"
#include "platform/core/core.h"
#include "platform/core/dft/node.h"

using namespace ozr;
using namespace ozr_core;

namespace ozr_core {
namespace {

template <class R>
struct four_steps : dft_four_step_plan {
  workspace<std::complex<R>> buffer;
  // W(n, k) is fine[k % fine_count] * coarse[k / fine_count].
  static constexpr int64_t fine_count = 1024;
  workspace<std::complex<R>> fine, coarse;

  std::complex<R> turn(int64_t k) const { return fine[k % fine_count] * coarse[k / fine_count]; }
};

template <class R>
workspace<std::complex<R>> turns(int64_t count, int64_t step, int64_t n) {
  workspace<std::complex<R>> made(count);
  for (int64_t k = 0; made && k < count; ++k) made[k] = half_turns<R>(2 * k * step, n);
  return made;
}

// The largest divisor up to the square root.
int64_t rows_for(int64_t n) {
  int64_t rows = static_cast<int64_t>(std::sqrt(static_cast<double>(n)));
  while (n % rows != 0) --rows;
  return rows;
}

template <class R>
dft_node* new_line(int64_t length) {
  fft_node<R>* const node = new_node<R>();
  if (!node) return nullptr;
  node->length = length;
  if (prepare_line(*node) == 0) return node;
  free_nodes(node);
  return nullptr;
}
}  // namespace

template <class R>
void free_four_steps(fft_node<R>& root) {
  auto* const plan = static_cast<four_steps<R>*>(root.four_step);
  if (!plan) return;
  free_nodes(plan->column_line);
  free_nodes(plan->row_line);
  std::destroy_at(plan);
  ozr_serv_free(plan);
  root.four_step = nullptr;
}

template <class R>
int32_t plan_four_steps(fft_node<R>& root) {
  free_four_steps(root);
  const bool plain =
      root.rank == 1 && root.domain == OZR_DFT_COMPLEX && root.strides[0] == 1 && root.strides[1] == 1;
  constexpr int64_t cached_bytes = 8 << 20;  // with a larger work array, whole lines fall out of the cache
  const int64_t work_bytes = static_cast<int64_t>(root.workspace_bytes);
  if (!plain || work_bytes <= tuned("work bytes of whole lines", cached_bytes)) return 0;
  const int64_t rows = rows_for(root.length), length = root.length / rows;
  if (rows < 2) return 0;

  void* const block = ozr_serv_malloc(sizeof(four_steps<R>), 0);
  if (!block) return OZR_DFT_NO_MEMORY;
  auto* const plan = new (block) four_steps<R>();
  root.four_step = plan;
  plan->rows = rows;
  plan->length = length;
  plan->row_distance = length + neighbour_lines<std::complex<R>>;  // or the rows would crowd
  plan->column_line = new_line<R>(rows);
  plan->row_line = new_line<R>(length);
  plan->buffer = workspace<std::complex<R>>(rows * plan->row_distance);
  plan->rows_buffer = plan->buffer.data();
  plan->fine = turns<R>(four_steps<R>::fine_count, 1, root.length);
  plan->coarse =
      turns<R>(root.length / four_steps<R>::fine_count + 1, four_steps<R>::fine_count, root.length);
  if (plan->column_line && plan->row_line && plan->buffer && plan->fine && plan->coarse) return 0;
  free_four_steps(root);
  return OZR_DFT_NO_MEMORY;
}

template int32_t plan_four_steps(fft_node<float>&);
template int32_t plan_four_steps(fft_node<double>&);
template void free_four_steps(fft_node<float>&);
template void free_four_steps(fft_node<double>&);

namespace {

// Where element i of line j stands in a matrix.
struct places {
  int64_t element_step, line_step;
  int64_t of(int64_t i, int64_t j) const { return i * element_step + j * line_step; }
};

// Transforms lines of a matrix that lie side by side, a cache line of neighbours at a time. factor(i, j)
// multiplies element i of line j afterwards.
template <class R, class Factor>
int32_t transform_neighbours(int64_t lines, dft_line_function* run, const dft_node& line, void* work,
                             const std::complex<R>* from, places from_places, std::complex<R>* to,
                             places to_places, const Factor& factor) {
  constexpr int64_t neighbours = neighbour_lines<std::complex<R>>;
  const int64_t n = line.length;
  const workspace<std::complex<R>> values(neighbours * n);
  if (!values) return OZR_DFT_NO_MEMORY;
  for (int64_t first = 0; first < lines; first += neighbours) {
    const int64_t count = std::min(neighbours, lines - first);
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < count; ++j) values[i + j * n] = from[from_places.of(i, first + j)];
    for (int64_t j = 0; j < count; ++j)
      if (const int32_t status = run(&values[j * n], &values[j * n], &line, work)) return status;
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < count; ++j)
        to[to_places.of(i, first + j)] = values[i + j * n] * factor(i, first + j);
  }
  return 0;
}

// Without a target, the columns follow one another in the source and stay there.
template <class R>
int32_t first_steps(std::complex<R>* source, std::complex<R>* target, dft_line_function* run, void* work,
                    const dft_four_step_plan& plan, int64_t direction) {
  const auto& steps = static_cast<const four_steps<R>&>(plan);
  const places one_after_another{1, plan.rows}, as_rows{plan.length, 1}, as_buffer_rows{plan.row_distance, 1};
  const bool buffered = plan.meet == dft_four_step_plan::buffer;
  return transform_neighbours(plan.length, run, *plan.column_line, work, source,
                              target ? as_rows : one_after_another, target ? target : source,
                              buffered ? as_buffer_rows : one_after_another, [&](int64_t i, int64_t j) {
                                const std::complex<R> turn = steps.turn(i * j);
                                return direction > 0 ? turn : std::conj(turn);
                              });
}

}  // namespace
}  // namespace ozr_core

#define OZR_FOUR_STEPS(p, T, q, R)                                                                           \
  OZR_API int32_t ozr_dft_x##p##_4step_1_2(const dft_node*, int64_t, int64_t, T* source, T* target,          \
                                           dft_line_function* run, int64_t, void* work,                      \
                                           const dft_four_step_plan* plan, int64_t, int64_t direction) {     \
    return first_steps<R>(source, target, run, work, *plan, direction);                                      \
  }                                                                                                          \
  OZR_API int32_t ozr_dft_x##p##_4step_3(T* data, int64_t rows, int64_t, int64_t, dft_line_function* run,    \
                                         int64_t, const dft_node* line, void* work, R scale) {               \
    const places side_by_side{rows, 1};                                                                      \
    return transform_neighbours<R>(rows, run, *line, work, data, side_by_side, data, side_by_side,           \
                                   [&](int64_t, int64_t) { return scale; });                                 \
  }                                                                                                          \
  OZR_API void ozr_dft_dft_##q##scal(const int64_t* count, const R* by, T* data, const int64_t* increment) { \
    for (int64_t i = 0; i < *count; ++i) data[i * *increment] *= *by;                                        \
  }                                                                                                          \
  /* Element j of row i goes to target[i + j * target_distance]. */                                          \
  OZR_API void ozr_dft_scatter_##p##_##p(int64_t length, int64_t rows, const T* source,                      \
                                         int64_t row_distance, T* target, int64_t target_distance,           \
                                         int64_t) {                                                          \
    for (int64_t j = 0; j < length; ++j)                                                                     \
      for (int64_t i = 0; i < rows; ++i) target[i + j * target_distance] = source[i * row_distance + j];     \
  }

extern "C" {
OZR_FOUR_STEPS(c, ozr_complex8, cs, float)
OZR_FOUR_STEPS(z, ozr_complex16, zd, double)
}
