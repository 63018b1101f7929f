// Commits a descriptor: makes a node for each dimension, and fills the chain with what the core's transforms
// want to know.
#include <algorithm>
#include <bit>
#include <cstdint>

#include "common/core/dft.h"
#include "ozr/dft.h"
#include "src/dft/memory.h"
#include "src/dft/steps.h"

extern "C" {
OZR_API void** ozr_dft_bless_node_thr(ozr::dft_node* node);
decltype(ozr_dft_create_descriptor_d_1d) core_ozr_dft_create_descriptor_d_1d;
decltype(ozr_dft_free_descriptor) core_ozr_dft_free_descriptor;
}

namespace {

using namespace ozr;

// add_nodes gives this when a chain already hangs from the root. A descriptor of one dimension has
// no chain and is not stopped by it.
constexpr std::int32_t already_committed = 7;

// The root is itself the node of dimension 0, so the loop starts at 1 and rank 1 adds nothing.
// last stays at the tail of the chain, whose next must be null before a node is hung there.
std::int32_t add_nodes(dft_node& root) {
  dft_node* last = &root;
  for (std::int32_t k = 1; k < root.rank; ++k, last = last->next) {
    if (last->next) return already_committed;
    const std::int32_t status = core_ozr_dft_create_node(&last->next, root.precision, root.domain, 1,
                                                         &root.dimensions[k], root.context);
    if (status != 0) return status;
    last->next->previous = last;
  }
  return 0;
}

// Needs the full chain from add_nodes, as it follows next for each dimension. The products run up
// in the root, and each later node keeps the value reached at its turn: for 8 x 5 x 3 the second
// node gets 40 elements, the third 120, and the root ends with the total of 120.
void describe_dimensions(dft_node& root) {
  root.elements = root.half_elements = 1;
  dft_node* node = &root;
  for (std::int32_t k = 0; k < root.rank; ++k, node = node->next) {
    const dft_dimension& dimension = root.dimensions[k];
    const std::int64_t n = dimension.length;
    node->committed_rank = root.rank;
    node->index = k;
    node->length = n;
    node->half_length = k == 0 ? n / 2 + 1 : n;
    std::copy_n(dimension.strides, 2, node->strides);
    // A power of two shares no bit with the number below it: 8 & 7 is 0, but 12 & 11 is 8.
    node->no_power_of_two = (n & (n - 1)) != 0;
    // The logarithm is rounded down: 12 has 4 bits and gives 3. The cap keeps it at 31 or less.
    node->length_log2 = std::bit_width(std::min<std::uint64_t>(n, 0xffffffff)) - 1;
    node->word_656 = 0;
    node->elements = root.elements *= n;
    node->half_elements = root.half_elements *= node->half_length;
  }
}

// One node applies the scales of the whole: the shortest one that has work to do.
dft_node& scaling_node(dft_node& root) {
  dft_node* chosen = &root;
  for (dft_node* node = &root; node; node = node->next) {
    // The strict comparison keeps the first of equal lengths, and a chosen length of 1 gives way
    // to any longer one: 1 x 16 x 8 picks 8. If all are 1, the root stays.
    if (node->length > 1 && (chosen->length == 1 || node->length < chosen->length)) chosen = node;
  }
  return *chosen;
}

void set_scales(dft_node& node, double forward, double backward) {
  node.forward_scale = forward;
  node.backward_scale = backward;
  node.forward_scale_single = static_cast<float>(forward);
  node.backward_scale_single = static_cast<float>(backward);
}

void copy_settings(const dft_node& root, dft_node& node) {
  node.word_0 = root.words[0];
  std::copy_n(root.words + 1, 2, node.words_1_2);
  node.word_3 = root.words[3];
  node.word_4 = root.words[4];
  std::copy_n(root.settings_200, 3, node.settings_200);
  node.placement = root.placement;
  node.setting_216 = root.setting_216;
  std::copy_n(root.settings_244, 2, node.settings_244);
  node.setting_760 = root.setting_760;
  node.setting_772 = root.setting_772;
}

std::int32_t commit(dft_node& root, std::int32_t (*core_commit)(dft_node*)) {
  dft::choose_allocators(root.context);
  if (root.prepare) {
    root.prepare(&root);
  } else {  // as in the core's own nodes
    ozr_dft_bless_node_thr(&root);
  }
  // describe_dimensions sets this again for each node, but for rank 0 its loop does not run and
  // this is the only store.
  root.committed_rank = root.rank;
  if (const std::int32_t status = add_nodes(root)) return status;
  describe_dimensions(root);
  std::int64_t longest = 1;
  for (dft_node* node = &root; node && root.rank > 0; node = node->next)
    longest = std::max(longest, node->length);
  for (dft_node* node = &root; node; node = node->next) {
    node->longest = longest;
    // All scales start at 1, so that the factor of the whole, set on a single node after this
    // loop, is applied once and not once for each dimension.
    set_scales(*node, 1, 1);
    copy_settings(root, *node);
  }
  set_scales(scaling_node(root), root.whole_forward_scale, root.whole_backward_scale);
  root.word_764 = root.word_808 = 1;
  const std::int32_t status = core_commit(&root);
  // A failed commit leaves the flag as it was, and computing is refused while it is set.
  if (status == 0) root.flags &= ~dft_node::uncommitted;
  return status;
}

}  // namespace

#define OZR_EXPORT_COMMIT(kind)                                            \
  extern "C" {                                                             \
  std::int32_t core_ozr_dft_commit_descriptor_core_##kind(dft_node* root); \
  OZR_API std::int32_t ozr_dft_commit_node_##kind##_omp(dft_node* root) {  \
    return commit(*root, core_ozr_dft_commit_descriptor_core_##kind);      \
  }                                                                        \
  }
OZR_EXPORT_COMMIT(d_c2c_1d)
OZR_EXPORT_COMMIT(d_c2c_md)
OZR_EXPORT_COMMIT(d_r2c_1d)
OZR_EXPORT_COMMIT(d_r2c_md)
OZR_EXPORT_COMMIT(s_c2c_1d)
OZR_EXPORT_COMMIT(s_c2c_md)
OZR_EXPORT_COMMIT(s_r2c_1d)
OZR_EXPORT_COMMIT(s_r2c_md)

extern "C" OZR_API std::int32_t ozr_dft_commit_descriptor(ozr_dft_descriptor* descriptor) {
  dft_node& root = *reinterpret_cast<dft_node*>(descriptor);
  const bool several = root.rank != 1;
  if (root.precision == root.single_precision) {
    if (root.domain == OZR_DFT_REAL)
      return several ? ozr_dft_commit_node_s_r2c_md_omp(&root) : ozr_dft_commit_node_s_r2c_1d_omp(&root);
    return several ? ozr_dft_commit_node_s_c2c_md_omp(&root) : ozr_dft_commit_node_s_c2c_1d_omp(&root);
  }
  if (root.domain == OZR_DFT_REAL)
    return several ? ozr_dft_commit_node_d_r2c_md_omp(&root) : ozr_dft_commit_node_d_r2c_1d_omp(&root);
  return several ? ozr_dft_commit_node_d_c2c_md_omp(&root) : ozr_dft_commit_node_d_c2c_1d_omp(&root);
}

bool dft::transform_forward(std::int64_t length, std::complex<double>* line) {
  ozr_dft_descriptor* descriptor = nullptr;
  if (core_ozr_dft_create_descriptor_d_1d(&descriptor, OZR_DFT_COMPLEX, length) != 0) return false;
  const bool done =
      ozr_dft_commit_descriptor(descriptor) == 0 && ozr_dft_compute_forward(descriptor, line) == 0;
  // Reached whether or not the commit or the transform worked, so the descriptor made here does
  // not outlive the call.
  core_ozr_dft_free_descriptor(&descriptor);
  return done;
}
