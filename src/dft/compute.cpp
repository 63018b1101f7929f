// Computes a committed descriptor, as callers of the records do. Missing data are refused.
#include <cstdint>

#include "common/core/dft_records.h"
#include "ozr/types.h"

namespace {

// The wrappers return this for null data before they follow the handle or call a transform.
constexpr std::int32_t no_data = 3;

}  // namespace

// A wrapper takes the address of a node pointer and calls a transform that takes the node itself,
// hence the one dereference. With forward and c, ozr_dft_compute_forward_c_out_par calls
// ozr_dft_xcforward_out. word_0 is one of the settings that the commit gives each node.
#define OZR_COMPUTE_OUT_OF_PLACE(direction, p)                                                               \
  extern "C" {                                                                                               \
  OZR_API std::int32_t ozr_dft_x##p##direction##_out(const ozr::dft_node*, const void*, void*, std::int64_t, \
                                                     void*);                                                 \
  OZR_API std::int32_t ozr_dft_compute_##direction##_##p##_out_par(ozr::dft_node* const* handle,             \
                                                                   const void* input, void* output,          \
                                                                   void* extra) {                            \
    if (!input || !output) return no_data;                                                                   \
    return ozr_dft_x##p##direction##_out(*handle, input, output, (*handle)->word_0, extra);                  \
  }                                                                                                          \
  }

// Brings the out-of-place wrapper along, so each use at the end of the file exports two. The
// transforms are declared here by hand and have C linkage, so a change of their parameters in
// transform.cpp would still link and must be repeated here.
#define OZR_COMPUTE(direction, p)                                                                        \
  OZR_COMPUTE_OUT_OF_PLACE(direction, p)                                                                 \
  extern "C" {                                                                                           \
  OZR_API std::int32_t ozr_dft_x##p##direction(const ozr::dft_node*, void*, std::int64_t, void*);        \
  OZR_API std::int32_t ozr_dft_compute_##direction##_##p##_par(ozr::dft_node* const* handle, void* data, \
                                                               void* extra) {                            \
    return data ? ozr_dft_x##p##direction(*handle, data, (*handle)->word_0, extra) : no_data;            \
  }                                                                                                      \
  }

// Between real and complex elements. In place there is a second pointer, which may be null.
#define OZR_COMPUTE_MIXED(direction, p)                                                                  \
  OZR_COMPUTE_OUT_OF_PLACE(direction, p)                                                                 \
  extern "C" {                                                                                           \
  OZR_API std::int32_t ozr_dft_x##p##direction(const ozr::dft_node*, void*, void*, std::int64_t, void*); \
  OZR_API std::int32_t ozr_dft_compute_##direction##_##p##_par(ozr::dft_node* const* handle, void* data, \
                                                               void* second, void* extra) {              \
    return data ? ozr_dft_x##p##direction(*handle, data, second, (*handle)->word_0, extra) : no_data;    \
  }                                                                                                      \
  }

// In the transforms behind these, forward s reads float elements and writes complex ones, as sc
// does, and backward s does the reverse, as cs does; d, dz and zd are the same in double
// precision. What sets the two-letter names apart is the second pointer of their in-place form, so
// the two macros cannot be swapped.
OZR_COMPUTE(forward, c)
OZR_COMPUTE(forward, z)
OZR_COMPUTE(forward, s)
OZR_COMPUTE(forward, d)
OZR_COMPUTE(backward, c)
OZR_COMPUTE(backward, z)
OZR_COMPUTE(backward, s)
OZR_COMPUTE(backward, d)
OZR_COMPUTE_MIXED(forward, sc)
OZR_COMPUTE_MIXED(forward, dz)
OZR_COMPUTE_MIXED(backward, cs)
OZR_COMPUTE_MIXED(backward, zd)
