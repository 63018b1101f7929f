// The core's graph kernels by the types of their arrays, and the semirings that they share with the layer.
// What each kernel takes stands in common/graph/kernels.h.
#pragma once

#include <array>

#include "common/graph/kernels.h"
#include "common/graph/semirings.h"

namespace ozr::core::graph {

using namespace ozr_core::graph;

// One operation for every combination of types, 64-bit pointers and 32-bit indices first, and of the values
// int32, int64, fp32, fp64, bool.
template <class Kernel>
using kernel_table = std::array<Kernel*, 20>;

// Defines the table of each operation under its own name.
#define OZR_CORE_NAME(operation, p, i, v) core_ozr_graph_##operation##_def_##p##_##i##_##v
#define OZR_DECLARE(p, i, v, kernel, operation) extern "C" kernel OZR_CORE_NAME(operation, p, i, v);
#define OZR_ADDRESS(p, i, v, operation) OZR_CORE_NAME(operation, p, i, v),
#define OZR_TABLE(kernel, operation, ...)         \
  OZR_GRAPH_TYPES(OZR_DECLARE, kernel, operation) \
  inline constexpr kernel_table<kernel> operation = {OZR_GRAPH_TYPES(OZR_ADDRESS, operation)};
OZR_GRAPH_KERNELS(OZR_TABLE)
#undef OZR_TABLE
#undef OZR_ADDRESS
#undef OZR_DECLARE
#undef OZR_CORE_NAME

}  // namespace ozr::core::graph
