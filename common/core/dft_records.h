// Records of Fourier transforms. The core makes and frees them; the layer fills them at commit and reads them
// at compute. Both sides include this file, and the places of the fields are fixed. Gaps, and what the layer
// only copies, belong to the core.
#pragma once

#include <cstddef>
#include <cstdint>

namespace ozr {

struct dft_node;

// Transforms one line. The workspace is as large as the node says. Source and destination may be the same. With
// the root of real data, one side has `length` real elements and the other `half_length` complex ones, and the
// destination has room for either.
using dft_line_function = std::int32_t(const void* source, void* destination, const dft_node* line,
                                       void* workspace);

// How to compute a long line as a matrix of `rows` rows with `length` elements each.
struct dft_four_step_plan {
  // Where the steps meet. `buffer`: in a buffer. `transposed`: in the result, from data that are transposed
  // first. `direct`: in the result, from data in their own order; in place it is the same as `transposed`.
  enum meeting : std::int32_t { transposed = -1, buffer = 0, direct = 1 };

  std::int64_t rows;
  std::int64_t length;
  char gap_16[8];
  std::int64_t row_distance;  // between the rows of the buffer, in elements
  dft_node* column_line;
  dft_node* row_line;
  char gap_48[8];
  meeting meet;
  std::int32_t lock;  // guards `in_use`
  std::int32_t in_use;
  char gap_68[4];
  void* rows_buffer;
};
static_assert(offsetof(dft_four_step_plan, row_distance) == 24 && offsetof(dft_four_step_plan, meet) == 56);
static_assert(offsetof(dft_four_step_plan, rows_buffer) == 72);

struct dft_dimension {
  std::int64_t length;
  std::int64_t strides[2];
  std::int64_t gap_24[2];
};
static_assert(sizeof(dft_dimension) == 40);

// A descriptor is a chain of nodes, one for each dimension. The first, the root, also holds what counts for
// the whole.
struct dft_node {
  static constexpr std::int32_t in_place = 43;  // a placement
  static constexpr std::int32_t single_precision = 35, double_precision = 36;
  static constexpr std::uint8_t uncommitted = 0x10;  // a flag

  char gap_0[32];
  void* context;  // of the caller, null for most
  char gap_40[12];
  std::uint8_t flags;
  char gap_53[47];
  std::int32_t committed_rank;
  std::int32_t rank;
  char gap_108[4];
  const dft_dimension* dimensions;
  char gap_120[8];
  const std::int64_t* words;  // five, for every node
  std::int32_t (*prepare)(dft_node* root);
  char gap_144[16];
  void** thread_services;  // functions, one for each dft_thread_service
  char gap_168[16];
  std::int32_t domain;
  std::int32_t precision;
  std::int64_t word_0;
  std::int32_t settings_200[3];
  std::int32_t placement;
  std::int32_t setting_216;
  char gap_220[4];
  std::int64_t strides[2];
  char gap_240[4];
  std::int32_t settings_244[2];
  char gap_252[4];
  std::int64_t index;  // of the node's dimension
  std::int64_t length;
  std::int64_t half_length;  // of the transform of real elements; the length itself in all nodes but the root
  char gap_280[40];
  double forward_scale, backward_scale;
  float forward_scale_single, backward_scale_single;
  double whole_forward_scale, whole_backward_scale;  // of the descriptor
  std::int64_t length_log2;
  char gap_368[16];
  std::int64_t words_1_2[2];
  std::int32_t no_power_of_two;
  char gap_404[4];
  std::int64_t elements;       // up to this dimension; in the root, of all
  std::int64_t half_elements;  // the same with the root's half length
  dft_node* previous;
  dft_node* next;
  dft_line_function *backward_single, *forward_single, *backward_double, *forward_double;
  char gap_472[176];
  std::int64_t longest;  // length of all dimensions
  std::int32_t word_656;
  char gap_660[68];
  std::uint64_t workspace_bytes;
  char gap_736[24];
  std::int32_t setting_760;
  std::int32_t word_764;
  char gap_768[4];
  std::int32_t setting_772;
  char gap_776[16];
  dft_four_step_plan* four_step;
  char gap_800[8];
  std::int32_t word_808;
  char gap_812[20];
  std::int64_t word_3;
  char gap_840[8];
  std::int64_t word_4;
};
static_assert(offsetof(dft_node, context) == 32 && offsetof(dft_node, flags) == 52);
static_assert(offsetof(dft_node, committed_rank) == 100 && offsetof(dft_node, dimensions) == 112);
static_assert(offsetof(dft_node, words) == 128 && offsetof(dft_node, thread_services) == 160);
static_assert(offsetof(dft_node, domain) == 184 && offsetof(dft_node, settings_200) == 200);
static_assert(offsetof(dft_node, strides) == 224 && offsetof(dft_node, settings_244) == 244);
static_assert(offsetof(dft_node, index) == 256 && offsetof(dft_node, forward_scale) == 320);
static_assert(offsetof(dft_node, whole_forward_scale) == 344 && offsetof(dft_node, length_log2) == 360);
static_assert(offsetof(dft_node, words_1_2) == 384 && offsetof(dft_node, elements) == 408);
static_assert(offsetof(dft_node, previous) == 424 && offsetof(dft_node, backward_single) == 440);
static_assert(offsetof(dft_node, longest) == 648 && offsetof(dft_node, workspace_bytes) == 728);
static_assert(offsetof(dft_node, setting_760) == 760 && offsetof(dft_node, setting_772) == 772);
static_assert(offsetof(dft_node, four_step) == 792 && offsetof(dft_node, word_808) == 808);
static_assert(offsetof(dft_node, word_3) == 832 && offsetof(dft_node, word_4) == 848);

// Entries of a node's table, by which the core runs its work on the layer's threads. `core_own` is
// the core's.
enum class dft_thread_service {
  adjusts_threads,
  set_threads,
  max_threads,
  cores_per_cpu,
  cpus,
  core_own,
  run_parts_checked,
  run_parts,
  run_whole,
  run_whole_again,
  run_whole_extended,
  free_plan,
  in_parallel,
  run_with_null,
  count
};

// A part of the work. The largest positive answer of all parts comes back; of a single part, its own answer.
using dft_part_function = std::int64_t(std::int64_t part, std::int64_t parts, void* argument);

}  // namespace ozr
