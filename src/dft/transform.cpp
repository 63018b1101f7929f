// Computes committed Fourier descriptors: all lines along one dimension, then along the next. Threads share
// the lines of a dimension.
//
// Forward, data have the first strides of each dimension and results the second; backward it is the other way
// round. Strides count in elements of their own side, so that the transform of real data, which has n / 2 + 1
// complex elements along the first dimension, can lie in place.
#include <algorithm>
#include <array>
#include <atomic>
#include <complex>
#include <cstdint>
#include <type_traits>

#include "common/crowded_lines.h"
#include "common/share.h"
#include "common/workspace.h"
#include "ozr/dft.h"
#include "src/dft/steps.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::dft {
namespace {

using std::int64_t;

// Sizes the arrays of strides. compute refuses a larger rank before strides_of writes by node
// index.
constexpr int most_dimensions = 7;
using strides = std::array<int64_t, most_dimensions>;

strides strides_of(const dft_node& root, int side) {
  strides found{};
  for (const dft_node* node = &root; node; node = node->next) found[node->index] = node->strides[side];
  return found;
}

template <class T>
void load(const T* from, int64_t stride, int64_t count, T* line) {
  for (int64_t i = 0; i < count; ++i) line[i] = from[i * stride];
}
template <class T, class R>
void store(const T* line, int64_t count, R scale, T* to, int64_t stride) {
  for (int64_t i = 0; i < count; ++i) to[i * stride] = scale * line[i];
}

// Calls work(part, parts) for all parts, on several threads where there is much to do. Returns a status.
template <class Work>
int32_t share_work(const dft_node& root, int64_t most_parts, const Work& work) {
  constexpr int64_t elements_per_part = 1 << 14;
  // At least one part, and no more than there are lines or threads allowed. 100000 elements in 500
  // lines with a budget of 8 make 100000 / 16384 = 6 parts; under 16384 elements the quotient is 0
  // and the clamp makes it 1. The budget must be at least 1, as clamp needs ordered bounds.
  const int64_t parts =
      std::clamp<int64_t>(std::min(most_parts, root.elements / elements_per_part), 1, thread_budget());
  std::atomic<int32_t> failed{0};  // the region orders it
  parallel_run(parts, [&](int64_t part) {
    // A failure does not stop the other parts. When several fail, the status stored last is
    // returned.
    if (const int32_t status = work(part, parts)) failed.store(status, std::memory_order_relaxed);
  });
  return failed;
}

// All lines along one dimension. Real data come from or go to the first one.
template <class R, bool forward, class From, class To>
int32_t transform_lines(const dft_node& root, const dft_node& along, const From* from,
                        const strides& from_strides, To* to, const strides& to_strides) {
  // A line goes through up to three steps: load into a packed copy, transform, store with the
  // scale. Either copy is left out where the core can work on the caller's elements directly.
  dft_line_function* const run = line_function<R>(along, forward);
  const int64_t n = along.length, axis = along.index;
  const bool real = root.domain == OZR_DFT_REAL;
  const int64_t stored = real ? along.half_length : n;  // the rest is a mirror image
  // Counts the lines as the product of the other dimensions. For real 8 x 3, half_elements is 5 *
  // 3 = 15: along the first dimension 15 / 5 = 3 lines, along the second 15 / 3 = 5.
  const int64_t lines = (real ? root.half_elements : root.elements) / stored;
  const R scale = static_cast<R>(forward ? along.forward_scale : along.backward_scale);
  const int64_t from_step = from_strides[axis], to_step = to_strides[axis];
  // Elements that follow one another need no copy, but real results would lack room.
  const bool reads = from_step == 1, writes = to_step == 1 && scale == 1 && std::is_same_v<From, To>;
  // A real side has all n elements of a line, a complex side the stored part: in a real transform
  // n = 8 means 8 reals on one side and 5 complex elements on the other. A count of 0 turns the
  // copying off.
  const int64_t loaded = reads ? 0 : std::is_same_v<From, R> ? n : stored;
  const int64_t kept = writes ? 0 : std::is_same_v<To, R> ? n : stored;
  const bool crowded = crowds(n, from_step * sizeof(From)) || crowds(n, to_step * sizeof(To));
  constexpr int64_t most = neighbour_lines<std::complex<R>>;
  return share_work(root, lines, [&](int64_t part, int64_t parts) -> int32_t {
    const range own = share(part, parts, lines);
    // Crowded lines are copied several at a time, but no more than the part owns; others go
    // singly.
    const int64_t together = crowded ? std::min(most, own.size()) : 1;
    const int64_t distance = stored + most;  // or the copies would crowd
    // Made inside the part, so that threads share no buffer. A line of 8 reals fits in the 5
    // complex places of its copy, which hold 10.
    const workspace<std::complex<R>> values(together * distance);
    const workspace<std::byte> work(static_cast<int64_t>(along.workspace_bytes));
    if (!values || !work) return OZR_DFT_NO_MEMORY;
    for (int64_t first = own.begin; first < own.end; first += together) {
      const int64_t count = std::min(together, own.end - first);
      const From* sources[most];
      To* targets[most];
      for (int64_t j = 0; j < count; ++j) {
        sources[j] = from;
        targets[j] = to;
        int64_t rest = first + j;
        for (const dft_node* other = &root; other; other = other->next) {
          if (other == &along) continue;
          const int64_t length = real ? other->half_length : other->length;
          sources[j] += rest % length * from_strides[other->index];
          targets[j] += rest % length * to_strides[other->index];
          rest /= length;
        }
      }
      // The cast comes before part.begin is added, so real elements count as reals and lie packed
      // in the complex buffer.
      copy_together(count, loaded, [&](int64_t j, range part) {
        load(sources[j] + part.begin * from_step, from_step, part.size(),
             reinterpret_cast<From*>(&values[j * distance]) + part.begin);
      });
      for (int64_t j = 0; j < count; ++j) {
        void* const line = &values[j * distance];
        const int32_t status =
            run(reads ? sources[j] : line, writes ? targets[j] : line, &along, work.data());
        if (status != 0) return status;
      }
      // This is the one place where the scale is applied, which is why a scale other than 1 rules
      // out writing directly.
      copy_together(count, kept, [&](int64_t j, range part) {
        store(reinterpret_cast<const To*>(&values[j * distance]) + part.begin, part.size(), scale,
              targets[j] + part.begin * to_step, to_step);
      });
    }
    return 0;
  });
}

// All dimensions but the first, in place.
template <class R, bool forward>
int32_t transform_others(const dft_node& root, std::complex<R>* data, const strides& places) {
  for (const dft_node* node = root.next; node; node = node->next)
    if (const int32_t status = transform_lines<R, forward>(root, *node, data, places, data, places))
      return status;
  return 0;
}

template <bool forward, class R>
int32_t transform(const dft_node& root, const std::complex<R>* from, std::complex<R>* to) {
  const bool in_place = from == to;
  // The four steps read the placement from the node and not from the pointers, so in a call of the
  // other kind they would put the result on the wrong side. Such calls go line by line instead.
  if (root.four_step && in_place == (root.placement == dft_node::in_place))
    return transform_by_four_steps(const_cast<std::complex<R>*>(from), to, root, forward);
  // Data in place have one set of strides.
  const strides from_places = strides_of(root, in_place || forward ? 0 : 1);
  // Out of place, forward reads with the first strides and writes with the second, backward the
  // other way round; in place both sides use the first.
  const strides to_places = strides_of(root, in_place || !forward ? 0 : 1);
  const int32_t status = transform_lines<R, forward>(root, root, from, from_places, to, to_places);
  return status != 0 ? status : transform_others<R, forward>(root, to, to_places);
}

template <bool forward, class R>
int32_t transform(const dft_node& root, const R* from, std::complex<R>* to) {
  // Unlike complex data, real data keep both sets of strides even in place, since the two sides
  // count in different elements. The remaining dimensions then run over the n / 2 + 1 complex
  // columns of the result.
  const strides places = strides_of(root, 1);
  const int32_t status = transform_lines<R, true>(root, root, from, strides_of(root, 0), to, places);
  return status != 0 ? status : transform_others<R, true>(root, to, places);
}

// Real elements leave no room for what stands before the last step, and the input must stay as it is.
template <bool forward, class R>
int32_t transform(const dft_node& root, const std::complex<R>* from, R* to) {
  const strides from_places = strides_of(root, 1), to_places = strides_of(root, 0);
  if (!root.next) return transform_lines<R, false>(root, root, from, from_places, to, to_places);
  const workspace<std::complex<R>> between(root.half_elements);
  if (!between) return OZR_DFT_NO_MEMORY;
  // The copy between is dense: for 8 x 4 x 3 the strides are 1, 5 and 20, and 60 elements fill it.
  strides places{1};
  for (const dft_node* node = &root; node->next; node = node->next)
    places[node->next->index] = places[node->index] * node->half_length;
  // The input is only read here, by the second dimension. Later ones follow within the copy, and
  // the first comes last, as it alone turns complex elements into real ones.
  int32_t status = transform_lines<R, false>(root, *root.next, from, from_places, between.data(), places);
  for (const dft_node* node = root.next->next; node && status == 0; node = node->next)
    status = transform_lines<R, false>(root, *node, between.data(), places, between.data(), places);
  return status != 0 ? status : transform_lines<R, false>(root, root, between.data(), places, to, to_places);
}

template <bool forward, class From, class To>
int32_t compute(const ozr::dft_node* root, const void* from, void* to) {
  // The chain and the lengths are made by the commit, so this test comes before anything walks
  // them.
  if (root->flags & dft_node::uncommitted) return OZR_DFT_NOT_COMMITTED;
  if (root->rank > most_dimensions) return OZR_DFT_INVALID;
  // The types of the two pointers pick the overload: complex to complex, real to complex or
  // complex to real.
  return transform<forward>(*root, static_cast<const From*>(from), static_cast<To*>(to));
}

template <bool forward, class R>
int32_t compute_in_place(const ozr::dft_node* root, void* data) {
  if (root->domain != OZR_DFT_REAL)
    return compute<forward, std::complex<R>, std::complex<R>>(root, data, data);
  return forward ? compute<forward, R, std::complex<R>>(root, data, data)
                 : compute<forward, std::complex<R>, R>(root, data, data);
}

template <bool forward>
int32_t compute_in_place(ozr_dft_descriptor* descriptor, void* data) {
  const dft_node* const root = reinterpret_cast<dft_node*>(descriptor);
  if (!data) return OZR_DFT_INVALID;
  return root->precision == root->single_precision ? compute_in_place<forward, float>(root, data)
                                                   : compute_in_place<forward, double>(root, data);
}

}  // namespace
}  // namespace ozr::dft

extern "C" {

OZR_API int32_t ozr_dft_compute_forward(ozr_dft_descriptor* descriptor, void* data) {
  return ozr::dft::compute_in_place<true>(descriptor, data);
}
OZR_API int32_t ozr_dft_compute_backward(ozr_dft_descriptor* descriptor, void* data) {
  return ozr::dft::compute_in_place<false>(descriptor, data);
}

// These have no use for their last arguments.
#define OZR_OUT_OF_PLACE(name, way, From, To)                                                           \
  OZR_API int32_t ozr_dft_x##name##_out(const ozr::dft_node* root, const void* from, void* to, int64_t, \
                                        void*) {                                                        \
    return ozr::dft::compute<way, From, To>(root, from, to);                                            \
  }
#define OZR_COMPUTE(name, way, From, To)                                                   \
  OZR_OUT_OF_PLACE(name, way, From, To)                                                    \
  OZR_API int32_t ozr_dft_x##name(const ozr::dft_node* root, void* data, int64_t, void*) { \
    return ozr::dft::compute<way, From, To>(root, data, data);                             \
  }
#define OZR_COMPUTE_MIXED(name, way, From, To)                                                    \
  OZR_OUT_OF_PLACE(name, way, From, To)                                                           \
  OZR_API int32_t ozr_dft_x##name(const ozr::dft_node* root, void* data, void*, int64_t, void*) { \
    return ozr::dft::compute<way, From, To>(root, data, data);                                    \
  }

// The name fixes the element types here, and they are not compared with the precision or domain of
// the node, so callers must choose the name that fits the descriptor. ozr_dft_compute_forward and
// ozr_dft_compute_backward read both from the node instead.
OZR_COMPUTE(cforward, true, ozr_complex8, ozr_complex8)
OZR_COMPUTE(zforward, true, ozr_complex16, ozr_complex16)
OZR_COMPUTE(sforward, true, float, ozr_complex8)
OZR_COMPUTE(dforward, true, double, ozr_complex16)
OZR_COMPUTE_MIXED(scforward, true, float, ozr_complex8)
OZR_COMPUTE_MIXED(dzforward, true, double, ozr_complex16)
OZR_COMPUTE(cbackward, false, ozr_complex8, ozr_complex8)
OZR_COMPUTE(zbackward, false, ozr_complex16, ozr_complex16)
OZR_COMPUTE(sbackward, false, ozr_complex8, float)
OZR_COMPUTE(dbackward, false, ozr_complex16, double)
OZR_COMPUTE_MIXED(csbackward, false, ozr_complex8, float)
OZR_COMPUTE_MIXED(zdbackward, false, ozr_complex16, double)
}
