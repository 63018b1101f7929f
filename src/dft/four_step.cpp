// Computes a long one-dimensional transform as one of two dimensions. With the line as a matrix of rows, the
// core transforms across the rows and turns each element by its angle; then every row is transformed, and
// element j of row q is result q + j * rows.
//
// Runs on the calling thread. Calls on the same descriptor may run at once.
#include <algorithm>
#include <atomic>
#include <complex>
#include <cstdint>
#include <optional>

#include "common/core/dft.h"
#include "common/core/services.h"
#include "common/crowded_lines.h"
#include "ozr/types.h"
#include "src/dft/memory.h"
#include "src/dft/steps.h"

namespace {

using namespace ozr;
using plan_type = dft_four_step_plan;

constexpr std::int32_t no_memory = 1;

enum class direction { forward = 1, backward = -1 };

float scale_of(const dft_node& node, direction way, float) {
  return way == direction::forward ? node.forward_scale_single : node.backward_scale_single;
}
double scale_of(const dft_node& node, direction way, double) {
  return way == direction::forward ? node.forward_scale : node.backward_scale;
}

// The plan's buffer while one call holds it; another call that comes meanwhile gets a block of its own.
class row_buffer {
 public:
  row_buffer(plan_type& plan, std::uint64_t bytes)
      : plan_(plan), claimed_(plan.rows_buffer && claim()), own_(claimed_ ? 0 : bytes, 64) {}
  ~row_buffer() {
    if (claimed_) set_in_use(0);
  }
  row_buffer(const row_buffer&) = delete;
  row_buffer& operator=(const row_buffer&) = delete;

  explicit operator bool() const { return bool(own_); }
  void* data() const { return claimed_ ? plan_.rows_buffer : own_.data(); }

 private:
  // Looks first, so that nobody waits for a buffer that is taken.
  bool claim() {
    return std::atomic_ref(plan_.in_use).load(std::memory_order_relaxed) == 0 && set_in_use(1) == 0;
  }
  std::int32_t set_in_use(std::int32_t value) {
    core_ozr_serv_lock(&plan_.lock);
    const std::int32_t before = std::atomic_ref(plan_.in_use).exchange(value, std::memory_order_relaxed);
    core_ozr_serv_unlock(&plan_.lock);
    return before;
  }

  plan_type& plan_;
  const bool claimed_;
  dft::scratch own_;
};

// Transforms the rows and writes them to the columns of the result, a cache line of neighbours at a time.
template <class R>
std::int32_t finish_rows(const plan_type& plan, std::complex<R>* rows, std::complex<R>* result,
                         dft_line_function* line, void* workspace, R scale) {
  constexpr std::int64_t block = neighbour_lines<std::complex<R>>;
  for (std::int64_t first = 0; first < plan.rows; first += block) {
    const std::int64_t count = std::min(block, plan.rows - first);
    std::complex<R>* const start = rows + first * plan.row_distance;
    for (std::int64_t i = 0; i < count; ++i) {
      std::complex<R>* const row = start + i * plan.row_distance;
      if (const std::int32_t status = line(row, row, plan.row_line, workspace)) return status;
      if (scale != 1) core::scale(plan.length, scale, row);
    }
    core::scatter(plan.length, count, start, plan.row_distance, result + first, plan.rows);
  }
  return 0;
}

template <class R>
std::int32_t transform(std::complex<R>* input, std::complex<R>* output, const dft_node& node, direction way) {
  plan_type& plan = *node.four_step;
  const bool in_place = node.placement == dft_node::in_place;
  std::complex<R>* const result = in_place ? input : output;

  std::optional<row_buffer> buffer;
  std::complex<R>*source = input, *target = nullptr;
  if (plan.meet == plan_type::buffer) {
    buffer.emplace(plan, plan.rows * plan.row_distance * sizeof(std::complex<R>));
    if (!*buffer) return no_memory;
    target = static_cast<std::complex<R>*>(buffer->data());
  } else if (in_place) {
    core::transpose_matrix(plan.length, plan.rows, input);
  } else if (plan.meet == plan_type::transposed) {
    core::transpose_matrix(plan.length, plan.rows, input, output);
    source = output;
  } else {
    target = output;
  }

  constexpr std::uint64_t page = 4096;
  {
    const dft::scratch workspace(plan.column_line->workspace_bytes, page);
    if (!workspace) return no_memory;
    dft_line_function* const line = dft::line_function<R>(*plan.column_line, way == direction::forward);
    const std::int32_t status =
        core::first_steps(node, plan, source, target, line, workspace.data(), static_cast<int>(way));
    if (status != 0) return status;
  }
  const dft::scratch workspace(plan.row_line->workspace_bytes, page);
  if (!workspace) return no_memory;
  dft_line_function* const line = dft::line_function<R>(*plan.row_line, way == direction::forward);
  const R scale = scale_of(node, way, R());
  return buffer ? finish_rows(plan, target, result, line, workspace.data(), scale)
                : core::last_steps(plan, result, line, workspace.data(), scale);
}

}  // namespace

template <class R>
std::int32_t dft::transform_by_four_steps(std::complex<R>* from, std::complex<R>* to, const dft_node& node,
                                          bool forward) {
  return transform(from, to, node, forward ? direction::forward : direction::backward);
}
template std::int32_t dft::transform_by_four_steps(std::complex<float>*, std::complex<float>*,
                                                   const dft_node&, bool);
template std::int32_t dft::transform_by_four_steps(std::complex<double>*, std::complex<double>*,
                                                   const dft_node&, bool);

#define OZR_EXPORT_FOUR_STEP(p, T)                                                      \
  extern "C" OZR_API std::int32_t ozr_dft_##p##1d_via_2d_f(T * input, T * output,       \
                                                           const ozr::dft_node* node) { \
    return transform(input, output, *node, direction::forward);                         \
  }                                                                                     \
  extern "C" OZR_API std::int32_t ozr_dft_##p##1d_via_2d_b(T * input, T * output,       \
                                                           const ozr::dft_node* node) { \
    return transform(input, output, *node, direction::backward);                        \
  }
OZR_FOR_COMPLEX_TYPES(OZR_EXPORT_FOUR_STEP)
