// Element types of arrays: from the codes in handles to typed code and to kernels of the core.
#pragma once

#include <cstdint>

#include "common/core/graph.h"
#include "ozr/graph.h"

namespace ozr::graph {

enum class status : std::int32_t {
  success = OZR_GRAPH_SUCCESS,
  null_handle = OZR_GRAPH_NULL_HANDLE,
  no_memory = OZR_GRAPH_NO_MEMORY,
  invalid = OZR_GRAPH_INVALID,
  failed = OZR_GRAPH_FAILED,
  unsupported = OZR_GRAPH_UNSUPPORTED
};

constexpr int answer(status result) { return static_cast<int>(result); }

enum class type_code : std::int32_t {
  unset = -1,
  boolean = OZR_GRAPH_BOOL,
  int32 = OZR_GRAPH_INT32,
  int64 = OZR_GRAPH_INT64,
  fp32 = OZR_GRAPH_FP32,
  fp64 = OZR_GRAPH_FP64
};

template <class T>
inline constexpr type_code code_of = type_code::unset;
template <>
inline constexpr type_code code_of<core::graph::bl> = type_code::boolean;
template <>
inline constexpr type_code code_of<core::graph::i32> = type_code::int32;
template <>
inline constexpr type_code code_of<core::graph::i64> = type_code::int64;
template <>
inline constexpr type_code code_of<core::graph::fp32> = type_code::fp32;
template <>
inline constexpr type_code code_of<core::graph::fp64> = type_code::fp64;

// Whether pointers and indices may have this type.
constexpr bool is_index(type_code type) { return type == type_code::int32 || type == type_code::int64; }

// Bytes of an element.
constexpr std::int64_t size_of(type_code type) {
  if (type == type_code::boolean) return 1;
  return type == type_code::int64 || type == type_code::fp64 ? 8 : 4;
}

// Calls function.operator()<T>() for the type. Whoever lets arrays in checks their codes: what isn't int64
// counts as int32 here.
template <class Function>
decltype(auto) with_index_type(type_code type, const Function& function) {
  if (type == type_code::int64) return function.template operator()<core::graph::i64>();
  return function.template operator()<core::graph::i32>();
}

// Codes of values are stored as callers give them: unknown ones count as int32.
template <class Function>
decltype(auto) with_value_type(type_code type, const Function& function) {
  switch (type) {
    case type_code::boolean:
      return function.template operator()<core::graph::bl>();
    case type_code::int64:
      return function.template operator()<core::graph::i64>();
    case type_code::fp32:
      return function.template operator()<core::graph::fp32>();
    case type_code::fp64:
      return function.template operator()<core::graph::fp64>();
    default:
      return function.template operator()<core::graph::i32>();
  }
}

// The same for code that only moves values: one type for each width.
template <class Function>
decltype(auto) with_moved_type(type_code type, const Function& function) {
  if (size_of(type) == 1) return function.template operator()<std::uint8_t>();
  if (size_of(type) == 8) return function.template operator()<std::uint64_t>();
  return function.template operator()<std::uint32_t>();
}

// The kernel for arrays of these types.
template <class Kernel>
constexpr Kernel* kernel_for(const core::graph::kernel_table<Kernel>& table, type_code pointers,
                             type_code indices, type_code values) {
  constexpr auto place_of_value = [](type_code type) {
    switch (type) {
      case type_code::int64:
        return 1;
      case type_code::fp32:
        return 2;
      case type_code::fp64:
        return 3;
      case type_code::boolean:
        return 4;
      default:
        return 0;
    }
  };
  return table[10 * (pointers == type_code::int32) + 5 * (indices == type_code::int64) +
               place_of_value(values)];
}

}  // namespace ozr::graph
