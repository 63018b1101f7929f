// Balanced cuts, empty lines, and the preparation of a matrix for products with dense vectors.

#include "src/graph/services.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "common/work_time.h"
#include "src/runtime/budget.h"

namespace ozr::graph {
namespace {

// Parts of one product are finer than one a thread: threads of a shared machine run at unequal speeds.
constexpr std::int64_t parts_per_thread = 8;

// The core's answer, 0 for success.
std::int32_t balance(std::int64_t lines, std::int64_t parts, const void* pointers, type_code pointer_type,
                     std::int64_t* bounds, std::int64_t* empty_lines) {
  // Any other type gives -1, which callers see as a failure like a nonzero answer of the core.
  if (!is_index(pointer_type)) return -1;
  return kernel_for(core::graph::compute_work_balancing, pointer_type, type_code::int64, type_code::int64)(
      lines, parts, pointers, bounds, empty_lines);
}

// Products read these instead of 64-bit indices.
status copy_indices_to_32_bits(const compressed_form& form) {
  constexpr std::int64_t limit = std::numeric_limits<std::int32_t>::max();
  // A copy that is already there is kept, so repeated calls don't narrow the indices again.
  if (form.indices.type() != type_code::int64 || form.narrow_indices) return status::success;
  // Indices are below the width, so the casts further down can't overflow once this has passed. A
  // matrix too large for that is no error: it just gets no copy.
  if (form.lines() >= limit || form.width() >= limit) return status::success;
  // The first pointer may be above zero. The copy keeps every entry at its old position, so the
  // same pointers serve both arrays: with pointers 2, 5, 9 it has nine places, of which 2 to 8 are
  // written.
  const std::int64_t first = form.start(0), end = form.start(form.lines());
  workspace<std::int32_t> narrow(end, array_alignment);
  if (!narrow) return status::no_memory;
  const auto* const wide = form.indices.as<std::int64_t>();
  std::transform(wide + first, wide + end, narrow.data() + first,
                 [](std::int64_t index) { return static_cast<std::int32_t>(index); });
  form.narrow_indices.adopt(narrow.release_to_owner(), type_code::int32);
  return status::success;
}

// After a failure, whatever was finished before it stays with the matrix.
status prepare(matrix& of) {
  for (const compressed_form& form : {rows(of), columns(of)}) {
    // Beside a side with arrays, one without entries may have none.
    if (!form.complete() || (!form.pointers && form.other_side().pointers)) continue;
    if (form.side == compressed_form::by_rows) {
      const status copied = copy_indices_to_32_bits(form);
      if (copied != status::success) return copied;
    }
    // Drops an earlier cut, because balance_lines returns at once when it finds bounds.
    form.balance = {};
    const status balanced = balance_lines(form);
    if (balanced != status::success) return balanced;
  }
  return status::success;
}

}  // namespace

status balance_lines(const compressed_form& form) {
  if (form.balance.bounds) return status::success;
  const bool is_shared = is_worth_threads(lines_time(form.lines(), form.of().entries));
  // A small matrix gets 8 parts, and one shared by 16 threads gets 128. Each part ends where the
  // next begins, hence one bound more than parts.
  const std::int64_t parts = parts_per_thread * (is_shared ? thread_budget() : 1);
  workspace<std::int64_t> bounds(parts + 1, array_alignment);
  if (!bounds) return status::no_memory;
  std::int64_t empty_lines = 0;
  if (balance(form.lines(), parts, form.pointers.data(), form.pointers.type(), bounds.data(), &empty_lines) !=
      0) {
    return status::failed;
  }
  // The matrix changes only after the core has succeeded, so a failed cut leaves no bounds that a
  // later call would take for finished ones.
  form.balance.bounds.reset(bounds.release_to_owner());
  form.balance.parts = parts;
  form.empty_lines = empty_lines;
  return status::success;
}

status count_empty_lines(const compressed_form& form) {
  // A count of -1 means that nobody has counted yet.
  if (form.pointers && form.empty_lines != -1) return status::success;
  if (form.pointers) {
    form.empty_lines = 0;
    for (std::int64_t i = 0; i < form.lines(); ++i) form.empty_lines += form.start(i) == form.start(i + 1);
    return status::success;
  }
  const compressed_form other = form.other_side();
  return with_index_type(other.pointers.type(), [&]<class P>() {
    const std::int64_t lines = form.lines();
    workspace<P> pointers(lines + 1, array_alignment);
    if (!pointers) return status::no_memory;
    std::fill(pointers.begin(), pointers.end(), P{0});
    with_index_type(other.indices.type(), [&]<class I>() {
      const I* const indices = other.indices.as<I>();
      // Counts go one place up, so that the running sums become the starts of the lines. For three
      // lines and indices 0, 2, 2 the array is 0, 1, 0, 2 and then 0, 1, 1, 3.
      for (std::int64_t k = other.start(0); k < other.start(other.lines()); ++k) ++pointers[indices[k] + 1];
    });
    // Has to come before the sums, which hide the zeros. Place 0 belongs to no line and is
    // skipped.
    form.empty_lines = std::count(pointers.begin() + 1, pointers.end(), P{0});
    std::partial_sum(pointers.begin(), pointers.end(), pointers.begin());
    form.pointers.adopt(pointers.release_to_owner(), code_of<P>);
    // Only the pointers exist now; this side still has no indices or values from here.
    form.was_made = true;
    return status::success;
  });
}

}  // namespace ozr::graph

int ozr_graph_create_balancing_thr(int64_t lines, int64_t parts, const void* pointers, int32_t pointer_type,
                                   int64_t* bounds, int64_t* empty_lines) {
  return ozr::graph::balance(lines, parts, pointers, ozr::graph::type_code{pointer_type}, bounds,
                             empty_lines);
}

// Needs a matrix that isn't null, which ozr_graph_optimize_mxv_internal checks first.
int ozr_graph_optimize_mxv_thr(void*, void*, ozr_graph_matrix* matrix, void*, void*, void*) {
  return answer(ozr::graph::prepare(*matrix));
}

int ozr_graph_optimize_mxv_internal(void* first, void* second, ozr_graph_matrix* matrix, void* fourth,
                                    void* fifth, void* sixth) {
  // The fourth argument matters only here, where it picks the error for a null matrix.
  if (!matrix) return fourth ? OZR_GRAPH_UNSUPPORTED : OZR_GRAPH_NULL_HANDLE;
  return ozr_graph_optimize_mxv_thr(first, second, matrix, fourth, fifth, sixth);
}
