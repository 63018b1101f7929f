// What is done to a sparse matrix before it is used.
#pragma once

#include <cstdint>

namespace ozr {

// The values of the first three are the codes by which sparse handles know them. The last one stands in no
// interface: kernels alone are asked for it.
enum class operation : std::int32_t { plain = 10, transposed = 11, conj_transposed = 12, conjugated = 13 };

}  // namespace ozr
